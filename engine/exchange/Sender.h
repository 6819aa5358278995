// What a sender does with each frame of its object.
#pragma once
#include <functional>

#include "exchange/OutputChannels.h"
#include "exchange/RateControl.h"
#include "exchange/SenderPlugins.h"

namespace nolvaret {

class FrameSource;

class Sender {
public:
    Sender(FrameSource& source, PropertyTree& tree);

    struct Frame {
        IUnknown* object;    // the sending object, as receivers know it
        IUnknown* owner;     // the same, as plug-ins know it
        IZFFrame_I* frame;
        bool toPreview, toOthers;
        int32_t internalReceiver;
        std::function<void()> onRead = nullptr;    // called when the readers have the frame
    };
    // Where a receiver sets the pace: waits for one, and for the clock until that is on air. Before anybody gets the
    // frame, since the first one is for the receiver that it has waited for.
    HRESULT AwaitReceiver(IZFFrame_I* frame);
    // Readers, plug-ins, channels, then the clock.
    HRESULT PutFrame(const Frame& frame);
    void RepeatFrame(IUnknown* object, IZFFrame_I* frame);    // readers and channels
    HRESULT PaceFrame(IZFFrame_I* frame);                     // only the clock
    void RestartClock() { rate_.Restart(); }
    HRESULT PutEOS(IUnknown* object, IUnknown* source, uint32_t flags, bool tellPlugins);
    void PutFlush(IUnknown* object);
    // The object's programme is over. What it sends until the next one, as a background, is only for the preview and
    // for those who read its frames, and not for those who play it.
    void SetOver(bool isOver);

    void Stop();
    void Start();
    void Wake();    // a PutFrame that waits with a recalled frame gives up
    void Close(IUnknown* object);

    bool IsStreaming() const { return streaming_.load(std::memory_order_relaxed); }
    OutputChannels& Channels() { return channels_; }
    SenderPlugins& Plugins() { return plugins_; }

private:
    HRESULT Deliver(const Frame& frame);

    FrameSource& source_;
    PropertyTree& tree_;
    RateControl rate_;
    OutputChannels channels_{rate_};
    SenderPlugins plugins_;
    ZAverageTime deliveries_;
    std::atomic<bool> streaming_{false};    // frames flow
    std::atomic<bool> stopped_{false};
};

}    // namespace nolvaret
