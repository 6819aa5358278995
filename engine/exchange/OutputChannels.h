// All receivers of one sender: the table of channels, and one frame, end or flush to each of them.
#pragma once
#include <atomic>
#include <vector>

#include "exchange/COutputChannel.h"

namespace nolvaret {

class RateControl;

class OutputChannels {
public:
    explicit OutputChannels(RateControl& rate) : rate_(rate) {}

    // An id that is there already gets the new receiver; the old one is told with the new "disconnect-type".
    void Add(IUnknown* sender, std::u16string_view id, IZReceiver_I* receiver,
             std::shared_ptr<const COutputChannel::Options> options);
    HRESULT Remove(std::u16string_view id);
    int GetCount();
    std::shared_ptr<COutputChannel> GetByIndex(int index);    // null: no such

    struct Delivery {
        IUnknown* sender;
        IZFFrame_I* frame;
        Z_TIME time;    // as the frame had it when it came to the sender
        bool toPreview, toOthers;
        bool previewTookAudio = false;    // out: so the preview sets the pace
    };
    // Every channel at the same time; returns when all have answered. Receivers that have ended lose their channels.
    HRESULT PutFrame(Delivery& delivery);
    // flags: see IZReceiver_I. The channels leave the sender when that leaves them.
    void PutEOS(IUnknown* sender, uint32_t flags);
    void PutFlush(IUnknown* sender);
    void SetOver(bool isOver);    // see Sender::SetOver

    void Stop() { answers_->Stop(); }    // no more waits for answers until Start
    void Start() { answers_->Start(); }
    void Wake() { answers_->Wake(); }

private:
    using Channel = std::shared_ptr<COutputChannel>;

    std::vector<Channel> Snapshot();
    std::vector<Channel>::iterator Find(std::u16string_view id) REQUIRES(lock_);
    void RemoveEnded(const Channel& channel, const ComPtr<IZReceiver_I>& receiver);
    void UpdatePace() REQUIRES(lock_);

    RateControl& rate_;
    Lock lock_;    // > the lock of the answers, > that of the rate
    std::vector<Channel> channels_ GUARDED_BY(lock_);
    std::atomic<bool> isOver_{false};
    const std::shared_ptr<Answers> answers_ = std::make_shared<Answers>();
};

}    // namespace nolvaret
