// The sink has no time line of its own: questions go to one pin upstream, changes to all of them.
#pragma once
#include <vector>

#include "platform/filters/SeekingForwarder.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. E_NOTIMPL where a pin upstream can't seek.
class SinkSeeking : public SeekingForwarder {
public:
    HRESULT IsUsingTimeFormat(const GUID* format) override;
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT SetRate(double rate) override;
    // S_OK when one of the pins took it.
    HRESULT SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) override;

protected:
    ~SinkSeeking() = default;

    struct Upstream {
        std::vector<ComPtr<IPin>> pins;    // those that are connected to the sink, in the order of its own
        bool hasVideo = false;             // the first is that of the pictures
    };
    virtual Upstream UpstreamPins() = 0;
    virtual bool SeeksAudio() = 0;    // also when the pictures' pin has taken the position

private:
    ComPtr<IMediaSeeking> SeekingTarget() override;

    Lock seekLock_;    // one change of position at a time; nothing else takes it
};

}    // namespace nolvaret
