/*
 * Takes frames from senders that push through channels, from a source that is pulled or from
 * clients, and gives them to the packer as one continuous stream. PutFrame_I clones a frame, moves
 * its time onto the item's own line, rewrites flags and tags and delivers the clone. The channel
 * table is guarded by lock_, but channels are connected and disconnected without it; the line has
 * a lock of its own. An end of stream makes the next frame begin a new stretch at the time
 * reached.
 */
#include "exchange/IZReceiverImpl.h"

#include <nolvaret/BStr.h>

#include <algorithm>

#include "exchange/CInputChannel.h"
#include "exchange/ExchangeOptions.h"
#include "exchange/FrameRoute.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {
namespace {

using namespace exchange_options;

constexpr Undeclared<bool> kLiveFlag{"pull_mode.live_flag", true};
constexpr Undeclared<bool> kMultipleSenders{"multiple-senders", false};
constexpr Undeclared<int32_t> kAudioTrack{"audio_track", 0};    // below 0: no sound
constexpr Undeclared<int32_t> kVideoTrack{"video_track", 0};
constexpr Undeclared<int32_t> kMaxSilence{"read_url.max_wait", 3000};    // ms

constexpr int64_t kSenderJump = 100 * kMillisecond;
constexpr int64_t kLongestOffAirWait = 100 * kMillisecond;    // off air: a close waits for it

bool IsEmpty(const char16_t* text) { return !text || !*text; }

void GiveText(BSTR* out, const std::optional<std::string>& text) {
    if (out && text) *out = BStr(std::string_view(*text)).Detach();
}

}    // namespace

IZReceiverImpl::IZReceiverImpl() = default;
IZReceiverImpl::~IZReceiverImpl() = default;

void IZReceiverImpl::InitReceiver() {
    pullMode_.Bind(Tree(), kPullMode);
    liveFlag_.Bind(Tree(), kLiveFlag);
    multipleSenders_.Bind(Tree(), kMultipleSenders);
    audioTrack_.Bind(Tree(), kAudioTrack);
    videoTrack_.Bind(Tree(), kVideoTrack);
    maxSilence_.Bind(Tree(), kMaxSilence);
    duration_.Bind(Tree(), kDuration);
}

// ---- Channels ----

HRESULT IZReceiverImpl::ReceiverChannelAdd(IUnknown* object, BSTR* id, const char16_t* params) {
    return ComCall([&] {
        auto sender = QueryFor<IZSender_I>(object);
        auto source = QueryFor<IZSource>(object);
        if (!sender && !source) return E_NOINTERFACE;
        // An object that is both source and sender is pulled in pull mode and pushes otherwise;
        // one that is only a source is pulled in either case. It gets no entry in the channel
        // table.
        if (source && (pullMode_.Get() || !sender)) return pull_.Connect(source.Get(), Identity(), this);
        if (IsSameObject(object, Identity())) return EXCHANGE_E_SELF;
        if (!multipleSenders_.Get() && IsConnected(object)) return EXCHANGE_E_CONNECTED;

        std::u16string_view wanted = id && *id ? std::u16string_view(*id) : std::u16string_view();
        // A known id gives that channel the new sender; with an unknown or empty one a channel is
        // added.
        Channel channel = wanted.empty() ? nullptr : Find(wanted);
        if (channel) {
            bool isNew = false;
            HRESULT hr = channel->Connect(sender.Get(), Identity(), params, &isNew, [this] { PutEndOfStream(); });
            if (FAILED(hr)) return hr;
            if (isNew) PutEndOfStream();
        } else if (HRESULT hr = AddChannel(sender.Get(), wanted, params, &channel); FAILED(hr)) {
            return hr;
        }
        if (id) {
            // The string that came in is freed and replaced by one that the caller then owns.
            // SysFreeString accepts a null too.
            BStr name{std::u16string_view(channel->Id())};
            SysFreeString(*id);
            *id = name.Detach();
        }
        return S_OK;
    });
}

HRESULT IZReceiverImpl::AddChannel(IZSender_I* sender, std::u16string_view id, const char16_t* params, Channel* added) {
    auto channel = std::make_shared<CInputChannel>(id);
    // In the table before the sender knows it: its first frame may come from inside the call.
    {
        Hold hold(lock_);
        // The caller's Find has let go of the lock, so another call may have added the same id
        // since. This second look and the insertion share one hold.
        bool taken = std::any_of(channels_.begin(), channels_.end(),
                                 [&](const Channel& other) { return other->Id() == channel->Id(); });
        if (taken) return Z_E_EXISTS;
        channels_.push_back(channel);
    }
    HRESULT hr = channel->Connect(sender, Identity(), params, nullptr, [] {});
    if (FAILED(hr)) {
        Hold hold(lock_);
        // The table may have changed during Connect, so the entry is found by its pointer and not
        // by its place.
        std::erase(channels_, channel);
        return hr;
    }
    *added = std::move(channel);
    return S_OK;
}

HRESULT IZReceiverImpl::ReceiverChannelAddByName(const char16_t* name, BSTR* channel, const char16_t* params) {
    return ComCall([&] {
        std::string wanted = ToUtf8(name);
        // An empty name stands for the sender at index 0; if that can't be had, the error goes
        // back to the caller.
        if (wanted.empty())
            if (HRESULT hr = Senders().SendersGetByIndex(0, &wanted, nullptr, nullptr); FAILED(hr)) return hr;
        ComPtr<IUnknown> sender;
        if (HRESULT hr = Senders().SendersGet(wanted, sender.Put()); FAILED(hr)) return hr;
        return ReceiverChannelAdd(sender.Get(), channel, params);
    });
}

HRESULT IZReceiverImpl::ReceiverChannelRemove(const char16_t* channel) {
    return ReceiverChannelRemove_I(channel, true);
}

HRESULT IZReceiverImpl::ReceiverChannelRemove_I(const char16_t* id, bool sendEnd) {
    // A pulled source has no id here, so it is disconnected by each call, even one that then
    // returns E_NOTIMPL for an empty id.
    pull_.Disconnect();
    if (IsEmpty(id)) return E_NOTIMPL;
    Channel removed = Find(id);
    {
        Hold hold(lock_);
        // Of two calls that found the same channel only one still finds it here, so it is ended
        // and disconnected once. An unknown id has given a null, which isn't in the table, and
        // leads to Z_E_NO_ENTRY.
        auto found = std::find(channels_.begin(), channels_.end(), removed);
        if (found == channels_.end()) return Z_E_NO_ENTRY;
        channels_.erase(found);
    }
    if (sendEnd) PutEndOfStream();
    removed->Disconnect(true, false);
    return S_OK;
}

void IZReceiverImpl::ReceiverClose_I() {
    pull_.Disconnect();
    std::vector<Channel> channels;
    {
        Hold hold(lock_);
        // With the table emptied first, the channels are disconnected without lock_, and a sender
        // that still puts a frame gets Z_E_NO_ENTRY from FindFor.
        std::swap(channels, channels_);
    }
    for (const Channel& channel : channels) {
        PutEndOfStream();
        channel->Disconnect(true, false);
    }
}

HRESULT IZReceiverImpl::ReceiverChannelGetCount(int32_t* count) {
    if (!count) return E_POINTER;
    Hold hold(lock_);
    *count = static_cast<int32_t>(channels_.size());
    return S_OK;
}

HRESULT IZReceiverImpl::ReceiverChannelGetByIndex(int32_t index, BSTR* id, BSTR* sender, BSTR* previousSender,
                                                  BSTR* params) {
    return ComCall([&] {
        Channel channel;
        {
            Hold hold(lock_);
            if (index < 0 || index >= static_cast<int32_t>(channels_.size())) return E_INVALIDARG;
            // This shared pointer keeps the channel alive if it is removed while it is being
            // described.
            channel = channels_[index];
        }
        CInputChannel::Description description = channel->Describe();
        if (id) *id = BStr(std::u16string_view(channel->Id())).Detach();
        GiveText(sender, description.sender);
        GiveText(previousSender, description.previousSender);
        GiveText(params, description.params);
        return S_OK;
    });
}

IZReceiverImpl::Channel IZReceiverImpl::Find(std::u16string_view id) {
    Hold hold(lock_);
    auto found =
        std::find_if(channels_.begin(), channels_.end(), [&](const Channel& channel) { return channel->Id() == id; });
    return found == channels_.end() ? nullptr : *found;
}

// Works on a copy of the table, so that SideOf runs without lock_. Either side counts: a sender
// that is still the previous one in a transition is connected too.
bool IZReceiverImpl::IsConnected(IUnknown* sender) {
    std::vector<Channel> channels;
    {
        Hold hold(lock_);
        channels = channels_;
    }
    return std::any_of(channels.begin(), channels.end(),
                       [&](const Channel& channel) { return channel->SideOf(sender) != CInputChannel::Side::None; });
}

// ---- What clients put ----

HRESULT IZReceiverImpl::ReceiverPutFrame(const char16_t*, IZFrame* frame) {
    // A client's frame takes the way of a sender's, but without the check of FindFor. An object
    // that is no frame arrives as a null and gives E_POINTER.
    return PutFrame_I(QueryFor<IZFFrame_I>(frame).Get());
}

HRESULT IZReceiverImpl::ReceiverPutFlush(const char16_t*) {
    BeginStretch();
    return Packer().IZPackerImpl::ReceiverPutFlush_I(InputTarget().c_str(), Identity(), 0);
}

HRESULT IZReceiverImpl::ReceiverPutEOS(const char16_t* channel, int32_t removeChannel) {
    return removeChannel ? ReceiverChannelRemove(channel) : PutEndOfStream();
}

HRESULT IZReceiverImpl::PutEndOfStream() {
    // Comes before the end is delivered, so that a frame right behind it already gets its Break.
    BeginStretch();
    return Packer().PackerDeliverEOS_I(Identity(), 0, true);    // doesn't wait for a receiver
}

HRESULT IZReceiverImpl::PutEnd_I() {
    const HRESULT hr = PutEndOfStream();
    // After E_ABORT the mark keeps its value, so TakesEnd_I isn't changed by an end that didn't
    // get through.
    if (hr != E_ABORT) lastWasTaken_ = false;
    return hr;
}

// A player that isn't on air yet would keep the end until then, when the source may play again.
bool IZReceiverImpl::TakesEnd_I() {
    ComPtr<IUnknown> player;
    // Without a player nobody takes the end. A player that is no packer takes it; a packer does if
    // the last frame was taken or if it has a receiver itself.
    if (Packer().PackerReceiverGet_I(nullptr, player.Put()) != S_OK) return false;
    auto next = player.As<IZPacker_I>();
    return !next || lastWasTaken_ || next->PackerReceiverGet_I(nullptr, nullptr) == S_OK;
}

bool IZReceiverImpl::HasComeBack_I(IZFrame& frame) {
    ComPtr<IUnknown> player;
    // Only the direct player is looked up here; HasPassed goes on outwards from it.
    return Packer().PackerReceiverGet_I(nullptr, player.Put()) == S_OK && HasPassed(frame, player.Get());
}

// ---- What senders put ----

HRESULT IZReceiverImpl::FindFor(const char16_t* id, IUnknown* sender, Channel* found) {
    // Guards what senders call: the id must name a channel and the sender must be on one of its
    // sides, else one that was disconnected could still put frames or end the stream.
    if (!id) return E_INVALIDARG;
    if (!QueryFor<IZSender_I>(sender)) return E_NOINTERFACE;
    *found = Find(id);
    if (!*found) return Z_E_NO_ENTRY;
    return (*found)->SideOf(sender) == CInputChannel::Side::None ? EXCHANGE_E_FOREIGN_SENDER : S_OK;
}

HRESULT IZReceiverImpl::InputPutFrame_I(const char16_t* id, IUnknown* sender, IZFFrame_I* frame) {
    if (!frame) return E_INVALIDARG;
    Channel channel;
    if (HRESULT hr = FindFor(id, sender, &channel); FAILED(hr)) return hr;
    HRESULT hr = PutFrame_I(frame);
    if (hr == Z_E_END_OF_MEDIA)
        channel->Disconnect(false, true);    // the old stream is over, and the transition with it
    return hr;
}

HRESULT IZReceiverImpl::InputPutEOS_I(const char16_t* id, IUnknown* sender, uint32_t flags) {
    Channel channel;
    if (HRESULT hr = FindFor(id, sender, &channel); FAILED(hr)) return hr;
    // The two low bits choose: 0 ends the stream and keeps the connection, 1 disconnects and ends
    // the stream, 2 and 3 only disconnect.
    uint32_t action = flags & 3;
    if (action != 0) channel->Disconnect(false, channel->SideOf(sender) == CInputChannel::Side::Previous);
    if (action < 2) PutEndOfStream();
    return S_OK;
}

// Senders flush at each new item and position. Ours is one stream, which loses no frame there.
HRESULT IZReceiverImpl::InputPutFlush_I(const char16_t* id, IUnknown* sender, uint32_t) {
    Channel channel;
    return FindFor(id, sender, &channel);
}

// ---- Into the packer ----

void IZReceiverImpl::TimelineReset_I(int64_t start) {
    Hold hold(timeLock_);
    // Without an offset the next frame starts at the given time whatever its own says: with a
    // start of 2 s, a frame at 10 s gets an offset of -8 s and goes out at 2 s.
    line_ = {kNoTime, static_cast<double>(start)};
    lastWasTaken_ = false;
}

// The next frame is a Break, and its time goes on.
void IZReceiverImpl::BeginStretch() {
    Hold hold(timeLock_);
    line_.offset = kNoTime;
}

HRESULT IZReceiverImpl::PutFrame_I(IZFFrame_I* frame) {
    if (!frame) return E_POINTER;
    bool pullMode = pullMode_.Get();
    int32_t size = 0;
    int64_t hasPace = 0, hasClock = 0;
    const auto data = QueryFor<IZFFrame>(frame);
    // A frame without this tag leaves leadsSender_ as it was. The clock tag is read only where no
    // pace is given.
    if (pullMode && data && data->ZFDataGet(kPaceTag, &size, &hasPace) == S_OK) leadsSender_ = !hasPace;
    if (pullMode && data && !hasPace) data->ZFDataGet(kClockTag, &size, &hasClock);
    const bool hasPlayer = Packer().PackerReceiverGet_I(nullptr, nullptr) == S_OK;    // the file object is connected
    if (pullMode && !hasPlayer) {
        // With no player the frame isn't delivered: one that stands for a turn is refused, another
        // counts as taken. Where the clock sets the pace, the wait keeps frames from running
        // through at full speed.
        if (hasPace == kStandsForTurn) return PACKER_E_NOT_NOW;
        if (hasClock) offAirPace_.WaitFrame(frame, 0, kLongestOffAirWait);
        return S_OK;
    }
    // A negative track leaves its kind out of the clone, so the frame goes on without sound or
    // without picture.
    uint32_t kind =
        eZFC_Data | (videoTrack_.Get() >= 0 ? eZFC_VideoRef : 0u) | (audioTrack_.Get() >= 0 ? eZFC_Audio : 0u);
    ComPtr<IZFFrame_I> copy;
    if (HRESULT hr = CloneFrame(frame, copy.Put(), kind); FAILED(hr)) return hr;
    Z_AV_PROPS props;
    Z_TIME time;
    copy->FrameAllGet_I(&time, &props, nullptr, nullptr, nullptr, nullptr);

    RebaseReason reason;
    RebaseState before, after;
    double rateBefore;
    Z_TIME output;
    {
        // The states before and after are both kept, as only the delivery shows whether the frame
        // counts.
        Hold hold(timeLock_);
        // Only this copy gets the added Break: it makes the line take a new offset without
        // becoming a cut in the output.
        Z_TIME source = time;
        const bool isRepeat = IsPauseRepeat(time.eFFlags);
        // The first frame after a pause has the time of its repeats, which have moved our timeline on.
        if (std::exchange(followsGap_, isRepeat) && !isRepeat) source.eFFlags |= eZFF_Break;
        before = line_;
        output = RebaseFrameTime(line_, &props.vidProps, source, kSenderJump, &reason);
        after = line_;
        rateBefore = std::exchange(frameRate_, props.vidProps.dblRate);
    }
    // Only the times are taken over. The flags of output would report a jump as eZFF_SkippedFrame,
    // while here the sender's cuts are to leave no trace.
    time.rtStartTime = output.rtStartTime;
    time.rtEndTime = output.rtEndTime;
    // The sender's cuts and pauses are none for us, its frames come on as before: at each new stretch, and each repeat
    // is one, a change of the frame rate would round anew, and sound and pictures drift apart. Only a new rate of its
    // own begins one: else the pictures behind it could lie between two frames of our output, and beside their sound.
    time.eFFlags = WithoutBreak(time.eFFlags & ~(eZFF_Pause & ~eZFF_Break));
    if (reason == RebaseReason::First || rateBefore != props.vidProps.dblRate) time.eFFlags = WithBreak(time.eFFlags);
    time.eFFlags &= ~eZFF_Last;
    // With a duration of 100 ms, the frame from 0 to 40 is a plain one, as the next ends at 80.
    // The one from 40 to 80 is the last, since another would end at 120. A frame that itself ends
    // at 120 is marked as a pause as well.
    int64_t duration = ToRefTime(duration_.Get());
    if (duration < time.rtEndTime)
        time.eFFlags |= eZFF_Last | eZFF_Pause;
    else if (duration < 2 * time.rtEndTime - time.rtStartTime)    // the next one would be too long
        time.eFFlags |= eZFF_Last;
    // A sender without a pace of its own is led by how fast we take its frames, so those aren't
    // marked live.
    if (pullMode)
        time.eFFlags = liveFlag_.Get() && !leadsSender_ ? time.eFFlags | eZFF_Live : time.eFFlags & ~eZFF_Live;

    props.bLocked = 1;
    copy->FrameAVPropsSet(&props);
    copy->FrameTimeSet(&time);
    // The clone was made with eZFC_Data, so these entries may have come along from the sender's
    // frame; they are emptied before it goes on.
    for (uint32_t tag : {kSourceTimeTag, kAtSpeedTag, kStandsInTag, kNewsTag, kFollowsTag})
        copy->FrameDataSet(tag, 0, nullptr);
    // Pulled frames have none but that of a relay before the sender.
    if (pullMode) SetMark(copy.Get(), kPushedTag, hasClock);
    // timeLock_ is free during the delivery, so the line can be reset meanwhile, even from inside
    // the call.
    HRESULT hr = Packer().IZPackerImpl::ReceiverPutFrame_I(InputTarget().c_str(), Identity(), copy.Get());
    lastWasTaken_ = hr == S_OK;
    if (hasClock && hr == EXCHANGE_S_OFF_AIR) offAirPace_.WaitFrame(frame, 0, kLongestOffAirWait);
    // The frame counts only if a player was there before and isn't off air; in the other cases the
    // line is put back below.
    if (hr != EXCHANGE_S_OFF_AIR && hasPlayer) return hr;
    // Our time stands still while a break plays in our item, and until it starts.
    Hold hold(timeLock_);
    // A line at 200 ms that a frame of 40 ms moved to 240 returns to 200. If it no longer equals
    // after, TimelineReset_I, BeginStretch or another frame has changed it, and that stands.
    if (line_ == after) line_ = before;    // else it has been given another time
    frameRate_ = rateBefore;
    // The sender's time runs on while ours stands. This mark gives the next frame that is no pause
    // repeat a Break for the line, so it continues at the kept 200 ms even if the sender is 5 s
    // further.
    followsGap_ = true;
    return hasPace == kStandsForTurn ? PACKER_E_NOT_NOW : hr;
}

}    // namespace nolvaret
