/*
 * Takes each frame of a sending object along a fixed course: readers of the source, plug-ins,
 * output channels, and last the clock that paces the sender. Deliver does this work and PutFrame
 * wraps it with timing statistics, while repeating, awaiting a receiver and pacing alone use parts
 * of the same course. The frame's flags, its internalReceiver and the rate control's mode decide
 * how far it goes and who sets the pace.
 */
#include "exchange/Sender.h"

#include "exchange/FrameSource.h"

namespace nolvaret {
namespace {

bool HasReceiver(IUnknown* object) {
    ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(object);
    return packer && packer->PackerReceiverGet_I(nullptr, nullptr) == S_OK;
}

}    // namespace

// The header builds channels_ from rate_, so rate_ has to stay declared before it.
Sender::Sender(FrameSource& source, PropertyTree& tree) : source_(source), tree_(tree), rate_(tree) {}

HRESULT Sender::PutFrame(const Frame& frame) {
    if (!frame.frame) return E_UNEXPECTED;
    deliveries_.ReadLapTime();
    HRESULT hr = Deliver(frame);
    deliveries_.TimeStatsAddInterval();
    SetNodeAttribute(tree_.GetStatisticsNode("stat"), "out_time", FormatTimingStats(deliveries_, true));
    return hr;
}

HRESULT Sender::Deliver(const Frame& frame) {
    int32_t mode = frame.internalReceiver > 0 ? RateControl::Off : rate_.GetMode();
    OutputChannels::Delivery delivery{frame.object, frame.frame, {}, frame.toPreview, frame.toOthers};
    frame.frame->FrameTimeGet(&delivery.time);
    const uint32_t flags = delivery.time.eFFlags;
    const bool live = flags & eZFF_Live;
    const bool paced = frame.toOthers && !live && !(frame.internalReceiver != 0 && HasReceiver(frame.object));
    if (frame.toOthers) {
        using Wait = FrameSource::Wait;
        const bool hasPace = frame.internalReceiver != 0 || RateControl::SetsPace(mode);
        // The first condition that fits wins, so a negative internalReceiver waits for a reader
        // whatever the mode is.
        source_.Put(frame.frame,
                    frame.internalReceiver < 0            ? Wait::ForReader
                    : mode & RateControl::kWaitForReaders ? Wait::ForReceiver
                    : mode == RateControl::Direct         ? Wait::ForPlayer
                    : hasPace                             ? Wait::Shortly
                                                          : Wait::ForSync,
                    hasPace, [this, mode] { return rate_.HasReceiver() || rate_.GetMode() != mode; });
        if (frame.internalReceiver < 0) return S_OK;
        // They may all have stopped taking frames.
        if (!hasPace && !source_.IsPaced() && (mode != RateControl::Off || source_.HasPlayers()))
            mode = RateControl::Clock;
    }
    if (frame.onRead) frame.onRead();
    if (stopped_) return E_ABORT;
    // Admit stands first so that the clock hears of each frame that gets here, but its refusal
    // drops only one with an internal receiver. With internalReceiver 0 a refused frame goes on.
    if (!rate_.Admit(flags & eZFF_Break) && frame.internalReceiver != 0) return S_FALSE;

    ComPtr<IZFFrame_I> current(frame.frame);
    // Plug-ins may put another frame into current. Channels and clock then use that one, while the
    // readers have had the original and delivery.time still comes from it. Any result but S_OK,
    // S_FALSE included, ends the delivery here.
    if (HRESULT hr = plugins_.PutFrame(frame.owner, &current); hr != S_OK) return hr;
    delivery.frame = current.Get();
    streaming_ = true;

    if (HRESULT hr = channels_.PutFrame(delivery); hr != S_OK) return hr;

    if (!frame.toOthers) return S_OK;
    // The wait comes after the channels have the frame. Where the preview took the audio, there is
    // no wait here.
    if (paced && mode != RateControl::Direct && !delivery.previewTookAudio)
        return rate_.RateControlWait(current.Get(), mode);
    const char* const pacing = live ? "live_in" : delivery.previewTookAudio ? "audio_out" : "off";
    if (paced && mode == RateControl::Direct)
        rate_.ShowPacing(pacing);    // the clock that AwaitReceiver waits for goes on
    else
        rate_.Skip(pacing);
    return S_OK;
}

void Sender::RepeatFrame(IUnknown* object, IZFFrame_I* frame) {
    source_.Put(frame, FrameSource::Wait::Shortly);
    OutputChannels::Delivery delivery{object, frame, {}, false, true};
    frame->FrameTimeGet(&delivery.time);
    channels_.PutFrame(delivery);
}

HRESULT Sender::AwaitReceiver(IZFFrame_I* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    if (rate_.GetMode() != RateControl::Direct || (time.eFFlags & eZFF_Live)) return S_OK;
    rate_.Admit(time.eFFlags & eZFF_Break);
    return rate_.RateControlWait(frame, RateControl::Direct);
}

HRESULT Sender::PaceFrame(IZFFrame_I* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    rate_.Admit(time.eFFlags & eZFF_Break);
    return time.eFFlags & eZFF_Live ? S_OK : rate_.RateControlWait(frame, rate_.GetMode());
}

HRESULT Sender::PutEOS(IUnknown* object, IUnknown* source, uint32_t flags, bool tellPlugins) {
    // A plug-in can hold the end back: on anything but S_OK the channels hear nothing and
    // streaming_ stays set.
    if (source && tellPlugins)
        if (HRESULT hr = plugins_.PutEnd(source, flags); hr != S_OK) return hr;
    channels_.PutEOS(object, flags);
    rate_.Flush();
    streaming_ = false;
    return S_OK;
}

void Sender::PutFlush(IUnknown* object) {
    rate_.Flush();    // first: the players that the source tells of want what comes behind the flush
    source_.Flush();
    channels_.PutFlush(object);
}

void Sender::SetOver(bool isOver) {
    source_.SetOver(isOver);
    channels_.SetOver(isOver);
}

void Sender::Stop() {
    // Set before the source is stopped, so that a Deliver coming back from source_.Put finds it
    // and ends with E_ABORT instead of going on to the plug-ins.
    stopped_ = true;
    source_.Stop();
    rate_.Stop();
    channels_.Stop();
}

void Sender::Wake() {
    source_.Wake();
    rate_.Wake();
    channels_.Wake();
}

void Sender::Start() {
    SetOver(false);
    source_.Start();
    source_.WatchPlayers([this](bool isPulled) { rate_.SetPulled(isPulled); });
    rate_.Start();
    channels_.Start();
    stopped_ = false;
}

void Sender::Close(IUnknown* object) {
    Stop();
    source_.Close();
    // Straight to the channels: the plug-ins aren't asked, so none can hold back this end.
    channels_.PutEOS(object, 1);
    plugins_.Clear();
}

}    // namespace nolvaret
