/*
 * Serves the seeking interface of one output pin. Position, duration and the ability to seek
 * belong to the whole file, so they are asked of the splitter, and SetPositions() hands a new
 * position to its Seek(). The pin itself keeps only its stream and the single media type it
 * offers, both fixed when it is made. Formats other than media time are refused, so no time is
 * ever converted.
 */
#include "family/filters/SplitterPin.h"

#include "family/filters/Splitter.h"

namespace nolvaret {
namespace {

// Results go out through this, so that a null pointer from the caller becomes E_POINTER.
template <class T>
HRESULT Give(const T& value, T* result) {
    if (!result) return E_POINTER;
    *result = value;
    return S_OK;
}

// No format means the one in use.
bool IsMediaTime(const GUID* format) { return !format || *format == TIME_FORMAT_MEDIA_TIME; }

}    // namespace

// The type must match what the run sends: PCM streams get a decoder and offer the decoded type,
// all others offer their packets.
SplitterPin::SplitterPin(Splitter& splitter, const SplitStream& stream)
    : PinObject(splitter, stream.name),
      splitter_(splitter),
      stream_(stream),
      type_(stream.description.IsPcm() ? DecodedType(stream.description) : PacketType(stream.description)) {}

HRESULT SplitterPin::GetCapabilities(uint32_t* capabilities) {
    constexpr uint32_t kSeeks = AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanSeekForwards | AM_SEEKING_CanSeekBackwards;
    int64_t duration;
    // Only success matters here; the value itself isn't used.
    const bool hasDuration = SUCCEEDED(GetDuration(&duration));
    return Give((splitter_.CanSeek() ? kSeeks : 0) | (hasDuration ? AM_SEEKING_CanGetDuration : 0), capabilities);
}

// Leaves those that it has. S_FALSE: only some.
HRESULT SplitterPin::CheckCapabilities(uint32_t* capabilities) {
    if (!capabilities) return E_POINTER;
    const uint32_t asked = *capabilities;
    // This overwrites the caller's flags, hence the copy in asked. If absolute seeking and the
    // duration are asked of a network stream of known length, only the duration flag is left and
    // the result is S_FALSE.
    GetCapabilities(capabilities);
    *capabilities &= asked;
    return *capabilities == asked ? S_OK : *capabilities != 0 ? S_FALSE : E_FAIL;
}

HRESULT SplitterPin::IsFormatSupported(const GUID* format) {
    // Null is caught first, because IsMediaTime() would take it for the format in use.
    return !format ? E_POINTER : IsMediaTime(format) ? S_OK : S_FALSE;
}

HRESULT SplitterPin::GetTimeFormat(GUID* format) { return Give(TIME_FORMAT_MEDIA_TIME, format); }

HRESULT SplitterPin::SetTimeFormat(const GUID* format) {
    const HRESULT hr = IsFormatSupported(format);
    // S_FALSE counts as success in an HRESULT, so a format that isn't served has to become a real
    // failure.
    return hr == S_FALSE ? E_INVALIDARG : hr;
}

HRESULT SplitterPin::ConvertTimeFormat(int64_t* target, const GUID* targetFormat, int64_t source,
                                       const GUID* sourceFormat) {
    // With media time on both sides the value passes through unchanged.
    return IsMediaTime(targetFormat) && IsMediaTime(sourceFormat) ? Give(source, target) : E_INVALIDARG;
}

HRESULT SplitterPin::GetDuration(int64_t* duration) {
    return ComCall([&] {
        const int64_t known = splitter_.Duration();
        // The splitter's 0 for an unknown length becomes a failure, which GetCapabilities() relies
        // on to leave out the duration flag.
        return known > 0 ? Give(known, duration) : E_FAIL;
    });
}

HRESULT SplitterPin::GetCurrentPosition(int64_t* current) { return Give(splitter_.Position(), current); }

HRESULT SplitterPin::SetPositions(int64_t* current, uint32_t currentFlags, int64_t*, uint32_t stopFlags) {
    const uint32_t how = currentFlags & AM_SEEKING_PositioningBitsMask;
    // The positioning values run from none (0) through absolute (1) to relative and incremental,
    // so anything above absolute is refused. So is any attempt to set a stop position.
    if (how > AM_SEEKING_AbsolutePositioning || (stopFlags & AM_SEEKING_PositioningBitsMask)) return E_NOTIMPL;
    // Nothing is to move, so current may be null here.
    if (how == AM_SEEKING_NoPositioning) return S_OK;
    return current ? ComCall([&] { return splitter_.Seek(*this, *current); }) : E_POINTER;
}

HRESULT SplitterPin::GetPositions(int64_t* current, int64_t* stop) {
    if (current) *current = splitter_.Position();
    // Either pointer may be null. If the duration isn't known, the call fails although current has
    // been filled in.
    return stop ? GetDuration(stop) : S_OK;
}

HRESULT SplitterPin::GetAvailable(int64_t* earliest, int64_t* latest) {
    if (earliest) *earliest = 0;
    return latest ? GetDuration(latest) : S_OK;
}

HRESULT SplitterPin::GetRate(double* rate) { return Give(1.0, rate); }

HRESULT SplitterPin::GetPreroll(int64_t* preroll) { return Give(int64_t{0}, preroll); }

}    // namespace nolvaret
