// An output of the splitter. Seeking on any of them is that of the whole file.
#pragma once
#include "family/filters/SplitFile.h"
#include "platform/filters/BasePin.h"

namespace nolvaret {

class Splitter;

// Only media time, absolute positions and rate 1 are served; a stream always plays to its end.
class SplitterPin final : public PinObject<SplitterPin, OutputPin, IMediaSeeking> {
public:
    using Exposes = Interfaces<IPin, IMediaSeeking>;

    SplitterPin(Splitter& splitter, const SplitStream& stream);
    const SplitStream& Stream() const { return stream_; }

    HRESULT GetCapabilities(uint32_t* capabilities) override;
    HRESULT CheckCapabilities(uint32_t* capabilities) override;
    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT QueryPreferredFormat(GUID* format) override { return GetTimeFormat(format); }
    HRESULT GetTimeFormat(GUID* format) override;
    HRESULT IsUsingTimeFormat(const GUID* format) override { return IsFormatSupported(format); }
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT GetDuration(int64_t* duration) override;    // E_FAIL when it isn't known
    HRESULT GetStopPosition(int64_t* stop) override { return GetDuration(stop); }
    HRESULT GetCurrentPosition(int64_t* current) override;
    HRESULT ConvertTimeFormat(int64_t* target, const GUID* targetFormat, int64_t source,
                              const GUID* sourceFormat) override;
    HRESULT SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) override;
    HRESULT GetPositions(int64_t* current, int64_t* stop) override;
    HRESULT GetAvailable(int64_t* earliest, int64_t* latest) override;
    HRESULT SetRate(double rate) override { return rate == 1.0 ? S_OK : E_INVALIDARG; }
    HRESULT GetRate(double* rate) override;
    HRESULT GetPreroll(int64_t* preroll) override;

private:
    std::vector<CAMMediaType> OfferedTypes() override { return {type_}; }

    Splitter& splitter_;
    const SplitStream& stream_;    // the splitter's file holds it
    const CAMMediaType type_;
};

}    // namespace nolvaret
