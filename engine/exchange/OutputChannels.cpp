/*
 * Passes each frame, end and flush of one sender on to its receivers, and tells the rate control
 * whether one of them sets the pace. Deliveries work on a copy of the table, so receivers get what
 * is sent with the lock free and channels may come and go meanwhile. PutFrame starts the channels
 * in turn, waits for their answers together, then drops those whose receiver has ended. A change
 * to the table or to the over flag has to be followed by UpdatePace under the same lock, or the
 * rate control goes by receivers that no longer count.
 */
#include "exchange/OutputChannels.h"

#include <algorithm>

#include "exchange/CPullImpl.h"
#include "exchange/RateControl.h"
#include "exchange/SenderEnd.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/Object.h"

namespace nolvaret {
namespace {

// The channel with this id is treated apart: it goes on getting frames while the sender is over,
// and gets no end when it is added then.
constexpr std::u16string_view kPreview = u"_preview_";

// Only S_OK counts as enabled: S_FALSE, or a receiver without IZPreview, means that the preview
// gets no frame.
bool IsPreviewEnabled(const COutputChannel& channel) {
    ComPtr<IZPreview> preview = channel.Receiver().As<IZPreview>();
    return preview && preview->PreviewIsEnabled(nullptr, nullptr, nullptr) == S_OK;
}

// Tells the preview that it needn't pace by its sound card.
void MarkPaced(IZFFrame_I& frame) {
    Z_AV_PROPS props;
    frame.FrameAVPropsGet(&props);
    if (props.bLocked) return;
    props.bLocked = 1;
    frame.FrameAVPropsSet(&props);
}

}    // namespace

std::vector<OutputChannels::Channel>::iterator OutputChannels::Find(std::u16string_view id) {
    return std::find_if(channels_.begin(), channels_.end(),
                        [&](const Channel& channel) { return channel->Id() == id; });
}

void OutputChannels::Add(IUnknown* sender, std::u16string_view id, IZReceiver_I* receiver,
                         std::shared_ptr<const COutputChannel::Options> options) {
    // Declared outside the block, so that the old receiver is told and released with the lock
    // free.
    ComPtr<IZReceiver_I> previous;
    {
        Hold hold(lock_);
        auto found = Find(id);
        Channel channel = found != channels_.end() ? *found : std::make_shared<COutputChannel>(id, answers_);
        if (found == channels_.end()) channels_.push_back(channel);
        previous = channel->SetReceiver(receiver, options);
        UpdatePace();
    }
    // Adding the same receiver again, say with other options, must not send it an end.
    if (previous && !IsSameObject(previous.Get(), receiver))
        previous->ReceiverPutEOS_I(std::u16string(id).c_str(), sender, options->endFlags);
    if (isOver_ && id != kPreview) receiver->ReceiverPutEOS_I(std::u16string(id).c_str(), sender, kWholeSenderEnds);
}

HRESULT OutputChannels::Remove(std::u16string_view id) {
    Channel removed;    // ends with the lock free
    Hold hold(lock_);
    auto found = Find(id);
    if (found == channels_.end()) return Z_E_NO_ENTRY;
    std::swap(removed, *found);
    channels_.erase(found);
    removed->GiveUp();    // it may be removed because its receiver doesn't return
    UpdatePace();
    return S_OK;
}

void OutputChannels::RemoveEnded(const Channel& channel, const ComPtr<IZReceiver_I>& receiver) {
    Hold hold(lock_);
    // Looked up by object, not by id: a channel that was removed and added again under the same id
    // is another one and stays.
    auto found = std::find(channels_.begin(), channels_.end(), channel);
    if (found == channels_.end() || channel->Receiver() != receiver) return;    // it has another receiver by now
    channels_.erase(found);                                                     // the caller holds it
    UpdatePace();
}

// Takes the highest of None, OffAir and OnAir, so the order of that enum matters: one pacing
// channel off air and one on air give OnAir. While the sender is over, even one on air counts as
// OffAir.
void OutputChannels::UpdatePace() {
    RateControl::Receiver receiver = RateControl::Receiver::None;
    for (const Channel& channel : channels_)
        if (channel->GetOptions()->paces)
            receiver = std::max(receiver, channel->IsOffAir() || isOver_ ? RateControl::Receiver::OffAir
                                                                         : RateControl::Receiver::OnAir);
    rate_.SetReceiver(receiver);
}

int OutputChannels::GetCount() {
    Hold hold(lock_);
    return static_cast<int>(channels_.size());
}

OutputChannels::Channel OutputChannels::GetByIndex(int index) {
    Hold hold(lock_);
    // The table may shrink between GetCount and this call, so a loop over the indices has to
    // expect null.
    return index >= 0 && index < static_cast<int>(channels_.size()) ? channels_[index] : nullptr;
}

std::vector<OutputChannels::Channel> OutputChannels::Snapshot() {
    Hold hold(lock_);
    // Newest channel first. The copy shares ownership, so a channel removed during a delivery
    // lives until that is done.
    return {channels_.rbegin(), channels_.rend()};
}

HRESULT OutputChannels::PutFrame(Delivery& delivery) {
    std::vector<Channel> channels = Snapshot(), started;
    if (channels.empty()) return S_OK;
    started.reserve(channels.size());
    int32_t audioSize = 0, videoSize = 0;
    delivery.frame->FrameAllGet_I(nullptr, nullptr, &audioSize, nullptr, &videoSize, nullptr);

    if (!answers_->WaitAll()) return E_ABORT;    // for an earlier frame, whose delivery has given up
    // An end before the start counts as no length. A frame from 400,000 to 800,000 adds 400,000
    // units to the time that the receivers have.
    const int64_t length = std::max<int64_t>(delivery.time.rtEndTime - delivery.time.rtStartTime, 0);
    Answers::Round round = answers_->Begin(kLongPut + ToDuration(length));
    for (const Channel& channel : channels) {
        bool isPreview = channel->Id() == kPreview;
        if (!(isPreview ? delivery.toPreview && IsPreviewEnabled(*channel) : delivery.toOthers && !isOver_)) continue;
        auto options = channel->GetOptions();
        // A size of 0 or 1 counts as no media, and what the options switch off is left out as
        // well.
        uint32_t media = (options->video && videoSize > 1 ? COutputChannel::kVideo : 0) |
                         (options->audio && audioSize > 1 ? COutputChannel::kAudio : 0);
        ComPtr<IZFFrame_I> clone;
        // Each channel has a clone of its own, since the Break flag and the mark set below are
        // meant for one receiver.
        if (HRESULT hr = CloneFrame(delivery.frame, clone.Put(), eZFC_Reference); FAILED(hr)) return hr;
        if (channel->Unstarted() & media) {
            Z_TIME time = delivery.time;
            time.eFFlags = WithBreak(time.eFFlags);
            clone->FrameTimeSet(&time);
        }
        if (isPreview && rate_.IsPacedByReceiver()) MarkPaced(*clone.Get());
        // One that still keeps an older frame, as in a pause, goes without.
        if (channel->Start(delivery.sender, clone.Get(), media, round) != S_OK) continue;
        started.push_back(channel);
        if (isPreview) delivery.previewTookAudio = media & COutputChannel::kAudio;
    }
    round.reset();
    answers_->WaitAll();
    for (const Channel& channel : started) {
        ComPtr<IZReceiver_I> receiver;
        HRESULT hr = channel->Answer(&receiver);
        const bool isLate = hr == EXCHANGE_S_OFF_AIR && channel->Id() == kPreview;
        // Takes back what was noted at the start: the preview had audio offered to it, but didn't
        // play it.
        if (hr == EXCHANGE_S_NO_AUDIO || isLate) delivery.previewTookAudio = false;
        if (hr == Z_E_END_OF_MEDIA || hr == Z_E_PEER_GONE) RemoveEnded(channel, receiver);
    }
    // An answer can also put a channel on or off air, so the pace is reckoned anew even when none
    // was removed.
    Hold hold(lock_);
    UpdatePace();
    return S_OK;
}

void OutputChannels::PutEOS(IUnknown* sender, uint32_t flags) {
    std::vector<Channel> channels = Snapshot();
    // They leave the table before their receivers are told, so one that adds itself again from
    // within that call keeps its new channel.
    if (flags & 3) {
        Hold hold(lock_);
        // Those that came since the copy stay.
        std::erase_if(channels_, [&](const Channel& channel) {
            return std::find(channels.begin(), channels.end(), channel) != channels.end();
        });
        UpdatePace();
    }
    for (const Channel& channel : channels)
        if (ComPtr<IZReceiver_I> receiver = channel->Receiver())
            receiver->ReceiverPutEOS_I(channel->Id().c_str(), sender, flags);
}

void OutputChannels::SetOver(bool isOver) {
    Hold hold(lock_);
    if (isOver_.exchange(isOver) != isOver) UpdatePace();
}

void OutputChannels::PutFlush(IUnknown* sender) {
    for (const Channel& channel : Snapshot())
        if (ComPtr<IZReceiver_I> receiver = channel->Receiver())
            receiver->ReceiverPutFlush_I(channel->Id().c_str(), sender, 0);
}

}    // namespace nolvaret
