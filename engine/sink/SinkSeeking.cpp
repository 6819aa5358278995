/*
 * Passes seeking calls to the pins upstream. Questions go to the first pin; a time format or rate
 * goes to one pin after another until one fails; a position goes to them in order and succeeds
 * when one takes it. Each change asks UpstreamPins anew, so connections may differ from call to
 * call.
 */
#include "sink/SinkSeeking.h"

#include <algorithm>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

template <class Change>
HRESULT ChangeAll(const std::vector<ComPtr<IPin>>& pins, Change change) {
    // The first failure ends the loop, and pins already changed stay changed. No pins at all is
    // S_OK.
    for (const ComPtr<IPin>& pin : pins) {
        const ComPtr<IMediaSeeking> seeking = pin.As<IMediaSeeking>();
        if (HRESULT hr = seeking ? change(*seeking) : E_NOTIMPL; FAILED(hr)) return hr;
    }
    return S_OK;
}

}    // namespace

ComPtr<IMediaSeeking> SinkSeeking::SeekingTarget() {
    const Upstream upstream = UpstreamPins();
    return upstream.pins.empty() ? nullptr : upstream.pins.front().As<IMediaSeeking>();
}

HRESULT SinkSeeking::IsUsingTimeFormat(const GUID* format) {
    if (!format) return E_POINTER;
    return *format == TIME_FORMAT_MEDIA_TIME ? S_OK : SeekingForwarder::IsUsingTimeFormat(format);
}

HRESULT SinkSeeking::SetTimeFormat(const GUID* format) {
    return ComCall(
        [&] { return ChangeAll(UpstreamPins().pins, [&](IMediaSeeking& pin) { return pin.SetTimeFormat(format); }); });
}

// The sound first: it is what refuses a rate.
HRESULT SinkSeeking::SetRate(double rate) {
    return ComCall([&] {
        auto [pins, hasVideo] = UpstreamPins();
        // Video, Audio 1, Audio 2 becomes Audio 1, Audio 2, Video. hasVideo must imply at least
        // one pin.
        if (hasVideo) std::rotate(pins.begin(), pins.begin() + 1, pins.end());
        return ChangeAll(pins, [&](IMediaSeeking& pin) { return pin.SetRate(rate); });
    });
}

HRESULT SinkSeeking::SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) {
    return ComCall([&] {
        const Upstream upstream = UpstreamPins();
        Hold hold(seekLock_);
        HRESULT result = VFW_E_NOT_CONNECTED;
        int64_t ownCurrent = current ? *current : 0, ownStop = stop ? *stop : 0;
        for (const ComPtr<IPin>& pin : upstream.pins) {
            const ComPtr<IMediaSeeking> seeking = pin.As<IMediaSeeking>();
            if (!seeking) return E_NOTIMPL;
            // A pin may write back where it really went; the next one gets the caller's values again.
            if (current) ownCurrent = *current;
            if (stop) ownStop = *stop;
            const HRESULT hr = seeking->SetPositions(current ? &ownCurrent : nullptr, currentFlags,
                                                     stop ? &ownStop : nullptr, stopFlags);
            // One success outweighs failures before or after it. Without one, the last failure is
            // returned, or VFW_E_NOT_CONNECTED when there are no pins.
            if (result != S_OK) result = SUCCEEDED(hr) ? S_OK : hr;
            // The sound pins are still tried if the pictures' pin refused.
            if (result == S_OK && upstream.hasVideo && pin == upstream.pins.front() && !SeeksAudio()) break;
        }
        // The caller gets the values left by the last pin called.
        if (current) *current = ownCurrent;
        if (stop) *stop = ownStop;
        return result;
    });
}

}    // namespace nolvaret
