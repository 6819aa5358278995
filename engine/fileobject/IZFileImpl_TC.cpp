/*
 * Answers the timecode calls of IZFile by converting to seconds and calling the half that counts
 * in seconds, which the derived class supplies. The conversions share timecodes_, and
 * WithTimecodes gives it the present frame rate before each use, so a rate that becomes known
 * later takes effect at the next call. FileInOutSet and FileInOutSetTC also note in
 * inOutByTimecode_ which kind of points came last.
 */
#include "fileobject/IZFileImpl_TC.h"

#include <algorithm>
#include <cmath>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

bool IsGiven(const Z_TIMECODE* timecode) { return timecode && IsValidTimecode(*timecode); }

}    // namespace

template <class Body>
auto IZFileImpl_TC::WithTimecodes(Body body) {
    // Asked for before lock_ is taken, since the derived class answers it and may need locks of
    // its own.
    const double rate = TimecodeRate();
    Hold hold(lock_);
    timecodes_.SetRate(rate);
    return body(timecodes_);
}

double IZFileImpl_TC::TimecodeToSeconds(const Z_TIMECODE* timecode, double otherwise) {
    return WithTimecodes([&](TimecodeState& state) { return state.TimecodeToSeconds(timecode, otherwise); });
}

Z_TIMECODE IZFileImpl_TC::TimeToTimecode(double seconds) {
    return WithTimecodes([&](TimecodeState& state) { return state.TimeToTimecode(seconds); });
}

void IZFileImpl_TC::ParseTimecodeText(std::string_view text, bool fromUser, DropFrame drop) {
    WithTimecodes([&](TimecodeState& state) { state.SetStart(text, fromUser, drop); });
}

void IZFileImpl_TC::StampTimecode(Z_TIME* time, bool isRelayed) {
    WithTimecodes([&](TimecodeState& state) { state.StampFrame(*time, isRelayed); });
}

// A time inside the frame: rounding must not lead to the one before.
HRESULT IZFileImpl_TC::FrameFind_I(const Z_TIMECODE* timecode, double* seconds) {
    return ComCall([&] {
        constexpr double kInside = 0.003;
        const double fps = TimecodeRate();
        // A missing or invalid timecode isn't an error: it gives 0 seconds, whatever the rate.
        if (IsGiven(timecode) && fps <= 0) return FILE_E_WRONG_STATE;
        *seconds = TimecodeToSeconds(timecode, 0);
        // At 29.97 frames per second frame 1 begins at about 0.0334, and the result is 0.0364,
        // still well before frame 2 at 0.0667. A whole rate such as 25 gets nothing added.
        if (IsGiven(timecode) && fps - std::floor(fps) > 0.001) *seconds += kInside;
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::TimecodeGet_I(double seconds, Z_TIMECODE* timecode) {
    return ComCall([&] {
        *timecode = TimeToTimecode(seconds);
        return S_OK;
    });
}

double IZFileImpl_TC::TimecodePreroll() { return Tree().Get("file::tc_preroll", 1.0); }

HRESULT IZFileImpl_TC::FileInOutSet(double in, double out) {
    // The std::max below would let NaN through, as every comparison with it is false.
    if (std::isnan(in) || std::isnan(out)) return E_INVALIDARG;
    return ComCall([&] {
        HRESULT hr = FileInOutSet_I(std::max(in, 0.0), out);
        inOutByTimecode_ = false;
        return hr;
    });
}

HRESULT IZFileImpl_TC::FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    return ComCall([&] {
        // Without a rate the points can't become seconds, so they go to KeepInOutTC as timecodes,
        // with null for one that is missing or invalid.
        if (TimecodeRate() <= 0 && (IsGiven(in) || IsGiven(out))) {
            const HRESULT hr = KeepInOutTC(IsGiven(in) ? in : nullptr, IsGiven(out) ? out : nullptr);
            if (SUCCEEDED(hr)) inOutByTimecode_ = true;
            return hr;
        }
        double inNow = 0, outNow = 0;
        FileInOutGet(&inNow, &outNow, nullptr);
        // A point that isn't given falls back to the present one: with 2 and 8 set, a lone out at
        // 5 seconds gives 2 and 5. FileInOutSet would clear inOutByTimecode_, so it is passed by.
        FileInOutSet_I(TimecodeToSeconds(in, inNow), TimecodeToSeconds(out, outNow));
        if (IsGiven(in) || IsGiven(out)) inOutByTimecode_ = true;
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::KeepInOutTC(const Z_TIMECODE*, const Z_TIMECODE*) { return FILE_E_WRONG_STATE; }

HRESULT IZFileImpl_TC::FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) {
    return ComCall([&] {
        double inNow = 0, outNow = 0, duration = 0;
        FileInOutGet(&inNow, &outNow, &duration);
        // An out at or before in counts as none: with in 3, out 0 and a duration of 60,
        // outSpecified is 0 and out becomes the timecode of 60 seconds.
        const bool hasOut = inNow < outNow;
        if (outSpecified) *outSpecified = hasOut;
        if (in) *in = TimeToTimecode(inNow);
        if (out) *out = TimeToTimecode(hasOut ? outNow : duration);
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::FilePosSetTC(const Z_TIMECODE* position) {
    return ComCall([&] {
        double seconds = 0;
        const HRESULT hr = FrameFind_I(position, &seconds);
        // Without a frame rate a given timecode has failed by now, and the position stays where it
        // is.
        return FAILED(hr) ? hr : FilePosSet(seconds, TimecodePreroll());
    });
}

HRESULT IZFileImpl_TC::FilePosGetTC(Z_TIMECODE* position) {
    if (!position) return E_POINTER;
    return ComCall([&] {
        double seconds = 0;
        FilePosGet(&seconds);
        *position = TimeToTimecode(seconds);
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) {
    return ComCall([&] {
        double seconds = 0;
        const HRESULT hr = FrameFind_I(position, &seconds);
        return FAILED(hr) ? hr : FileFrameGet(seconds, TimecodePreroll(), frame);
    });
}

}    // namespace nolvaret
