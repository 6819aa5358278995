#include "playlist/PlaylistTimecode.h"

#include <algorithm>
#include <cmath>

#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/SourceTime.h"
#include "foundation/TimecodeState.h"
#include "output/OutputOptions.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

// Here a list whose option was removed counts as one that converts.
constexpr Undeclared<int32_t> kActiveFrc{output_options::kActiveFrc.path, output_options::kActiveFrc.declared};

constexpr uint32_t kListTime = DataTag("PLRT");

constexpr double kUneven = 0.6;         // frames, by which the list's time may jump more than a whole picture
constexpr double kSamePicture = 0.6;    // frames: its second field too

void Move(Z_TIME* time, int64_t by) {
    time->rtStartTime += by;
    time->rtEndTime += by;
}

// A nested list may have been edited since this frame left it, as in a pause.
int64_t MovedSince(IZFFrame_I* frame, const ItemList::Item& playing) {
    const NestedList nested(playing);
    const SideData then = nested ? SideDataGet(frame, kNestedShift) : SideData();
    return then ? nested->items.Shift() - then.value : 0;
}

// A break comes behind the picture of its item in which its time lies, unless that is the item's in point.
int64_t RestOfPicture(const ItemList::Item& item) {
    if (!item->IsInBreak()) return 0;
    constexpr int64_t kRounded = 1000;
    const PlayRange::Values range = item->Range();
    const int64_t place = item->Breaks().PlayingKey();
    if (range.inputRate <= 0 || place < range.in + kRounded) return 0;
    const double rate = ExactRate(range.inputRate);
    const int64_t next = ToRefTime((std::floor(ToSeconds(place + kRounded) * rate) + 1) / rate);
    return std::max<int64_t>(std::min(next, range.out) - place, 0);
}

}    // namespace

void PlaylistTimecode::Bind(PropertyTree& options) {
    overrides_.Bind(options, list_options::kOverrideTimecode, "object");
    start_.Bind(options, list_options::kStartTimecode, "object");
    activeFrc_.Bind(options, kActiveFrc);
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
    if (list_.owner.Output().GetInternalReceiver() != 0 || activeFrc_.Get() == 0) return PACKER_E_NOT_NOW;
    if (!IsPauseRepeat(time->eFFlags)) {
        ++last_.place;
        ++last_.number;
    }
    if (overrides_.Get()) time->tcFrame = OwnTimecode();
    Move(time, moved_);
    if (!LeavesTimeline(time->eFFlags)) time->eFFlags = WithBreak(time->eFFlags);
    list_.items.MarkJump();
    return S_FALSE;
}

void PlaylistTimecode::MoveOnToList(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) {
    const ItemList::Item playing = WithoutCommand(list_.items.Current());
    int64_t start = listTime_;
    if (source) {
        Z_TIME inMedia = SourceTimeOf(frame).value_or(*time);
        const int64_t moved = MovedSince(frame, ActiveForm(playing));
        Move(&inMedia, moved);
        Move(time, moved);
        const int64_t mediaTime = inMedia.rtStartTime;
        const bool isNews = HasMark(frame, kNewsTag), isOver = isNews && !ActiveForm(playing)->IsInterrupted();
        if (!isOver) start = playing->ItemTimeWithBreaks(mediaTime, !HasMark(frame, kStandsInTag), isNews);
        listTime_ = std::max(start, playing->ListOffset());
        if (overrides_.Get()) CountFrame(source, isNews, *time, inMedia, HasMark(frame, kAtSpeedTag));
    }
    const int64_t listTime = listTime_;
    frame->FrameDataSet(kListTime, sizeof listTime, &listTime);
    if (list_.owner.Output().GetInternalReceiver() != 0) SideDataSet(frame, kNestedShift, list_.items.Shift());

    const bool isMadeHere = !source || list_.owner.Output().GetInternalReceiver() != 0;
    Move(time, isMadeHere ? start - time->rtStartTime : playing->ListOffset());
    if (list_.items.OutPoint() > 0) Move(time, list_.items.LoopTime());
    if (list_.items.TakeJump() && !LeavesTimeline(time->eFFlags)) {
        time->eFFlags = WithBreak(time->eFFlags);
        SetMark(frame, kFollowsTag);
    }
    if (overrides_.Get()) time->tcFrame = OwnTimecode();
}

// Each frame has the next number, though few items last a whole number of the output's frames. Where the list's time
// jumps, and at another speed, the number is that of the time. News count from the film's last picture and not from its
// end, so the time steps by its length there; news that interrupt others begin beside the first ones. A picture that a
// pause holds keeps its number, also when it then goes on.
void PlaylistTimecode::CountFrame(IUnknown* source, bool isNews, const Z_TIME& time, const Z_TIME& inMedia,
                                  bool isAtSpeed) {
    const Counted before = last_;
    const double given = list_.owner.Output().Formats().GetSlot(eZFT_Output).vidProps.dblRate;
    last_.rate = given > 0 ? given : 30 / 1.001;
    last_.source = source;
    last_.isNews = isNews;
    last_.isHeld = IsPauseRepeat(time.eFFlags);
    const bool sameRate = last_.rate == before.rate, sameSource = source == before.source && isNews == before.isNews;
    const double picture = ToSeconds(listTime_) * last_.rate;
    if ((last_.isHeld || before.isHeld) && sameRate && std::abs(picture - before.picture) < kSamePicture) return;
    last_.picture = picture;
    last_.length = std::max(1.0, ToSeconds(inMedia.rtEndTime - inMedia.rtStartTime) * last_.rate);
    last_.isAtSpeed = isAtSpeed;
    const int64_t late = time.rtStartTime - inMedia.rtStartTime;    // than its picture begins
    const int64_t listTime = listTime_ + RestOfPicture(WithoutCommand(list_.items.Current()));
    const double seconds = ToSeconds(listTime + (isAtSpeed || std::abs(late) > kSecond ? 0 : late));
    last_.place = seconds * last_.rate;
    const double step = last_.place - before.place, jump = std::max(last_.length, before.length) + kUneven;
    const bool isSteady = !before.isAtSpeed && !isAtSpeed, isStart = sameSource && StartsStretch(time.eFFlags);
    if (isNews && sameSource && sameRate && isSteady) {
        if (!isStart) last_.place = before.place + 1;    // it may have been on its way when others interrupted it
        last_.number += isStart ? std::llround(step) : 1;
        return;
    }
    const bool isNext = sameRate && isSteady && std::abs(step - 1) < jump && !isStart;
    last_.number = isNext ? before.number + 1 : FrameNumberAt(seconds, last_.rate);
}

Z_TIMECODE PlaylistTimecode::OwnTimecode() const {
    TimecodeState timecodes;
    timecodes.SetRate(last_.rate);
    timecodes.SetStart(start_.Get(), true);
    Z_TIMECODE own = timecodes.TimeToTimecode(static_cast<double>(last_.number) / ExactRate(last_.rate));
    own.nHours %= 24;    // a list may run for days
    own.eTCFlags |= eZTCF_UserTC;
    return own;
}

}    // namespace nolvaret
