#include "fileobject/IZFileImpl_TC.h"

#include <cmath>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

bool IsGiven(const Z_TIMECODE* timecode) { return timecode && IsValidTimecode(*timecode); }

}    // namespace

double IZFileImpl_TC::TimecodeToSeconds(const Z_TIMECODE* timecode, double otherwise) {
    const double rate = InputRate();
    Hold hold(lock_);
    return timecodes_.TimecodeToSeconds(timecode, rate, otherwise);
}

Z_TIMECODE IZFileImpl_TC::TimeToTimecode(double seconds) {
    const double rate = InputRate();
    Hold hold(lock_);
    return timecodes_.TimeToTimecode(seconds, rate);
}

void IZFileImpl_TC::ParseTimecodeText(std::string_view text, bool fromUser, DropFrame drop) {
    const double rate = InputRate();
    Hold hold(lock_);
    timecodes_.SetStart(text, fromUser, rate, drop);
}

void IZFileImpl_TC::StampTimecode(Z_TIME* time) {
    const double rate = InputRate();
    Hold hold(lock_);
    timecodes_.StampFrame(*time, rate);
}

double IZFileImpl_TC::TimecodePreroll() { return Tree().Get("file::tc_preroll", 1.0); }

HRESULT IZFileImpl_TC::FileInOutSet(double in, double out) {
    if (std::isnan(in) || std::isnan(out)) return E_INVALIDARG;
    return ComCall([&] {
        HRESULT hr = FileInOutSet_I(in, out);
        inOutByTimecode_ = false;
        return hr;
    });
}

HRESULT IZFileImpl_TC::FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    return ComCall([&] {
        double inNow = 0, outNow = 0;
        FileInOutGet(&inNow, &outNow, nullptr);
        FileInOutSet_I(TimecodeToSeconds(in, inNow), TimecodeToSeconds(out, outNow));
        if (IsGiven(in) || IsGiven(out)) inOutByTimecode_ = true;
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) {
    return ComCall([&] {
        double inNow = 0, outNow = 0, duration = 0;
        FileInOutGet(&inNow, &outNow, &duration);
        const bool hasOut = inNow < outNow;
        if (outSpecified) *outSpecified = hasOut;
        if (in) *in = TimeToTimecode(inNow);
        if (out) *out = TimeToTimecode(hasOut ? outNow : duration);
        return S_OK;
    });
}

HRESULT IZFileImpl_TC::FilePosSetTC(const Z_TIMECODE* position) {
    return ComCall([&] { return FilePosSet(TimecodeToSeconds(position, 0), TimecodePreroll()); });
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
    return ComCall([&] { return FileFrameGet(TimecodeToSeconds(position, 0), TimecodePreroll(), frame); });
}

}    // namespace nolvaret
