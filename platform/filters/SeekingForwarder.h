// IMediaSeeking of an object without a time line of its own: a decoder's output, the sink, the graph.
#pragma once
#include <nolvaret/ComPtr.h>

#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {

// Every call goes to SeekingTarget as it is; E_NOTIMPL while there is none.
class SeekingForwarder : public IMediaSeeking {
public:
    // This and the methods below add no checks of their own: null pointers and bad values go on to
    // the target, and its result comes back unchanged. Without a target, the caller's output
    // variables are not written.
    HRESULT GetCapabilities(uint32_t* flags) override { return Forward(&IMediaSeeking::GetCapabilities, flags); }
    HRESULT CheckCapabilities(uint32_t* flags) override { return Forward(&IMediaSeeking::CheckCapabilities, flags); }
    HRESULT IsFormatSupported(const GUID* id) override { return Forward(&IMediaSeeking::IsFormatSupported, id); }
    HRESULT QueryPreferredFormat(GUID* id) override { return Forward(&IMediaSeeking::QueryPreferredFormat, id); }
    HRESULT GetTimeFormat(GUID* id) override { return Forward(&IMediaSeeking::GetTimeFormat, id); }
    HRESULT IsUsingTimeFormat(const GUID* id) override { return Forward(&IMediaSeeking::IsUsingTimeFormat, id); }
    HRESULT SetTimeFormat(const GUID* id) override { return Forward(&IMediaSeeking::SetTimeFormat, id); }
    HRESULT GetDuration(int64_t* duration) override { return Forward(&IMediaSeeking::GetDuration, duration); }
    HRESULT GetStopPosition(int64_t* stop) override { return Forward(&IMediaSeeking::GetStopPosition, stop); }
    HRESULT GetCurrentPosition(int64_t* time) override { return Forward(&IMediaSeeking::GetCurrentPosition, time); }
    HRESULT ConvertTimeFormat(int64_t* target, const GUID* targetFormat, int64_t source,
                              const GUID* sourceFormat) override {
        return Forward(&IMediaSeeking::ConvertTimeFormat, target, targetFormat, source, sourceFormat);
    }
    // The pointers themselves are passed on, so whatever the target writes to current or stop
    // reaches the caller directly.
    HRESULT SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) override {
        return Forward(&IMediaSeeking::SetPositions, current, currentFlags, stop, stopFlags);
    }
    HRESULT GetPositions(int64_t* current, int64_t* stop) override {
        return Forward(&IMediaSeeking::GetPositions, current, stop);
    }
    HRESULT GetAvailable(int64_t* earliest, int64_t* latest) override {
        return Forward(&IMediaSeeking::GetAvailable, earliest, latest);
    }
    HRESULT SetRate(double rate) override { return Forward(&IMediaSeeking::SetRate, rate); }
    HRESULT GetRate(double* rate) override { return Forward(&IMediaSeeking::GetRate, rate); }
    HRESULT GetPreroll(int64_t* preroll) override { return Forward(&IMediaSeeking::GetPreroll, preroll); }

protected:
    // Not public, so nobody can delete an object through this class; its lifetime is the business
    // of the deriving class.
    ~SeekingForwarder() = default;

    // Returns a reference of its own, or null when there is nothing to seek in. Nothing is kept
    // between calls, so a changed target takes effect with the next one.
    virtual ComPtr<IMediaSeeking> SeekingTarget() = 0;    // asked anew for every call

private:
    // The argument types are deduced from the method and from the values alike, and the two must
    // agree exactly. An int for a uint32_t parameter would not compile.
    template <class... Arguments>
    HRESULT Forward(HRESULT (IMediaSeeking::*method)(Arguments...), Arguments... arguments) {
        // This reference keeps the target alive until the call returns, even if it is disconnected
        // meanwhile.
        const ComPtr<IMediaSeeking> target = SeekingTarget();
        return target ? (target.Get()->*method)(arguments...) : E_NOTIMPL;
    }
};

}    // namespace nolvaret
