#include "playlist/PlaylistTimecode.h"

#include <algorithm>
#include <cstring>

#include "foundation/DataTag.h"
#include "foundation/FrameFlags.h"
#include "output/OutputOptions.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

// Here a list whose option was removed counts as one that converts.
constexpr Undeclared<int32_t> kActiveFrc{output_options::kActiveFrc.path, output_options::kActiveFrc.declared};

constexpr uint32_t kListTime = DataTag("PLRT");

// The time in the item's media, which a source may know better than the frame's own times say.
int64_t MediaTime(const Z_TIME& time, IZFFrame_I* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (FAILED(frame->FrameDataGet(kSourceTimeTag, &size, &data)) || size != sizeof(Z_TIME) || !data)
        return time.rtStartTime;
    Z_TIME source;
    std::memcpy(&source, data, sizeof source);
    return source.rtStartTime;
}

void Move(Z_TIME* time, int64_t by) {
    time->rtStartTime += by;
    time->rtEndTime += by;
}

}    // namespace

void PlaylistTimecode::Bind(PropertyTree& options) {
    overrides_.Bind(options, list_options::kOverrideTimecode, "object");
    start_.Bind(options, list_options::kStartTimecode, "object");
    activeFrc_.Bind(options, kActiveFrc);
    out_.Bind(options, list_options::kOut);
}

HRESULT PlaylistTimecode::ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) {
    auto isOffAir = [&] { return source && !list_.PlaylistContainsItem(source); };
    ListHold hold(list_.locks, LockMode::Read, "ApplyPlaylistTimecode", isOffAir);
    if (!hold || isOffAir()) return PassOldFrame(time);
    const int64_t before = time->rtStartTime;
    if (list_.IsPlaying() && list_.items.Current()) MoveOnToList(source, time, frame);
    if (source) moved_ = time->rtStartTime - before;
    return S_OK;
}

// The converter's thread may still have a frame of the item that was left.
HRESULT PlaylistTimecode::PassOldFrame(Z_TIME* time) {
    if (overrides_.Get()) time->tcFrame = last_;
    if (list_.owner.Output().GetInternalReceiver() != 0 || activeFrc_.Get() == 0) return PACKER_E_NOT_NOW;
    Move(time, moved_);
    time->eFFlags = WithBreak(time->eFFlags);
    list_.items.MarkJump();
    return S_FALSE;
}

void PlaylistTimecode::MoveOnToList(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) {
    const ItemList::Item playing = GetHeldItem(list_.items.Current());
    if (source) {
        const int64_t listTime = playing->ItemTimeWithBreaks(MediaTime(*time, frame), true);
        listTime_ = std::max<int64_t>(listTime, 0);
    }
    const int64_t listTime = listTime_;
    frame->FrameDataSet(kListTime, sizeof listTime, &listTime);

    const bool isMadeHere = !source || list_.owner.Output().GetInternalReceiver() != 0;
    Move(time, isMadeHere ? listTime - time->rtStartTime : playing->ListOffset());
    if (out_.Get() > 0) Move(time, list_.items.LoopTime());
    if (list_.items.TakeJump() && !IsPauseRepeat(time->eFFlags)) time->eFFlags = WithBreak(time->eFFlags);
    if (overrides_.Get()) time->tcFrame = last_ = OwnTimecode();
}

Z_TIMECODE PlaylistTimecode::OwnTimecode() {
    const double rate = list_.owner.Output().Formats().GetVideo(eZFT_Input).dblRate;
    timecodes_.SetRate(rate > 0 ? rate : 30 / 1.001);
    if (std::string start = start_.Get(); start != startText_) {
        timecodes_.SetStart(start, true);
        startText_ = std::move(start);
    }
    Z_TIMECODE own = timecodes_.TimeToTimecode(ToSeconds(listTime_));
    own.nHours %= 24;    // a list may run for days
    own.eTCFlags |= eZTCF_UserTC;
    return own;
}

}    // namespace nolvaret
