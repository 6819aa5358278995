/*
 * Joins two running streams of frames into one transition. The outgoing side hands in frames with
 * PutOutgoing, the incoming side has its own mixed by MixIncoming, and as each may wait for the
 * other they need different threads. They meet at lock_, wake_ and next_: MixIncoming asks for
 * more, PutOutgoing delivers and waits for the next request. Outgoing pictures queue in coming_
 * and are timed against the sound in sound_; when that side stalls or ends, its last picture
 * stands still. Pictures are converted and mixed with lock_ released, so that this work doesn't
 * block the other side.
 */
#include "transitions/RunningTransition.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "audio/IZAudioImpl.h"
#include "formats/FrameDuration.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/SourceTime.h"
#include "packer/IZPackerImpl.h"
#include "transitions/TransitionSlot.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kRecallInterval{10};    // a packer that recalls a frame can't wake us
constexpr std::chrono::seconds kLongestStallUnclocked{1};
constexpr int64_t kTimeTolerance = 10 * kMillisecond;
constexpr int64_t kRounding = kMillisecond / 10;
constexpr int64_t kShortestPart = 2 * kMillisecond;    // of a frame

// Both fields of a picture that stands still would flicker. And a still sets no pace: it isn't live.
ComPtr<IZFFrame_I> StillOf(IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> still;
    FrameContent content;
    if (!frame || FAILED(content.Read(frame)) || !HasPicture(content)) return nullptr;
    // Fields and flags are changed on a clone, so the frame passed in keeps its own.
    if (FAILED(CloneFrame(frame, still.Put(), eZFC_Reference))) return nullptr;
    if (GetFieldOrder(&content.props.vidProps) != 0) content.props.vidProps.eInterlace = eZI_DeinterlaceF1;
    content.props.bLocked = 0;
    content.time.eFFlags &= ~eZFF_Live;
    still->FrameAVPropsSet(&content.props);
    still->FrameTimeSet(&content.time);
    return still;
}

// What an item without pictures leaves behind.
ComPtr<IZFFrame_I> BlackPicture(const Z_VID_PROPS& video) {
    ComPtr<IZFFrame_I> black;
    Z_AV_PROPS props{};
    props.vidProps = video;
    if (IsVideoPropsDefined(&video)) FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, black.Put());
    return black;
}

// The sound format goes over together with the samples; the rest of the record of `to` is read
// back and stays. If `from` can't be read, `to` keeps its own sound.
void CopySound(IZFFrame_I* from, IZFFrame_I* to) {
    FrameContent sound;
    if (FAILED(sound.Read(from))) return;
    Z_AV_PROPS props = FrameAVPropsGet(to);
    props.audProps = sound.props.audProps;
    to->FrameAVPropsSet(&props);
    to->FrameAudioSet_I(sound.audioBytes, sound.audio);
    CopyHeardMark(from, to);
}

}    // namespace

// pictures_ reads the type from description_, as the parameter has been moved from by then, so
// description_ has to be initialised first.
RunningTransition::RunningTransition(TransitionDescription description, bool mutesOutgoing, OnFirst onFirstOutgoing)
    : description_(std::move(description)),
      pictures_(description_.Type()),
      mutesOutgoing_(mutesOutgoing),
      onFirstOutgoing_(std::move(onFirstOutgoing)) {}

// ComesTooLate is final: AskForMore acts only on Waits, and PutOutgoing resets only IsWanted. A
// MixIncoming that waits then finishes with S_FALSE, and the next PutOutgoing returns false.
void RunningTransition::End() {
    Hold hold(lock_);
    next_ = Next::ComesTooLate;
    wake_.notify_all();
}

bool RunningTransition::HasBegun() {
    Hold hold(lock_);
    return HasMixed();
}

// From here on, a frame that comes again has its sound mixed anew. A copy from the earlier mix
// would still have the outgoing sound in it.
void RunningTransition::StopOutgoingSound() {
    Hold hold(lock_);
    sound_.StopOutgoing();
    isOutgoingBack_ = true;
}

double RunningTransition::OutgoingVolume() {
    Hold hold(lock_);
    return mutesOutgoing_ ? 0 : mix_.outgoingVolume;
}

double RunningTransition::IncomingVolume() {
    Hold hold(lock_);
    return mix_.incomingVolume;
}

// `bit` counts in the mask as the outgoing side handed it over, before FindHeard shifts it.
bool RunningTransition::IsHeard(int bit) {
    Hold hold(lock_);
    return !HasMixed() || !(sound_.OutgoingHeard().silent >> bit & 1);
}

SoundFade::Heard RunningTransition::FindHeard() const {
    const SoundFade::Heard& below = sound_.OutgoingHeard();
    const bool hasEnded = sound_.HasIncomingEnded();
    const double outgoing = mutesOutgoing_ ? 0 : mix_.outgoingVolume * below.volume;
    return {std::min(outgoing + (hasEnded ? 0 : mix_.incomingVolume), 1.0), below.silent << 1 | uint32_t{hasEnded}};
}

void RunningTransition::StartIncomingSoundAt(double volume, int bit) {
    Hold hold(lock_);
    sound_.StartIncomingAt(volume, bit);
}

ComPtr<IZFFrame_I> RunningTransition::FrozenPicture() {
    Hold hold(lock_);
    return HasOutgoingEnded() ? outgoing_.frame : nullptr;
}

// ---- The outgoing side ----

std::optional<MixOutput> RunningTransition::AwaitTurn() {
    Hold hold(lock_);
    if (!WaitUntilWanted(hold)) return std::nullopt;
    MixOutput output = output_;
    output.late = 0;    // which is that of our own next mix
    return output;
}

bool RunningTransition::PutOutgoing(IZFFrame_I* frame, SoundFade::Heard heard) {
    FrameContent content;
    // An unreadable frame is dropped and the side may go on; false tells it to stop.
    if (FAILED(content.Read(frame))) return true;

    Hold hold(lock_);
    // Only the first frame waits here, to learn the formats.
    if (!WaitUntilWanted(hold) || HasOutgoingEnded()) return false;
    // The callback runs once, with lock_ held, for the first frame that isn't a pause repeat.
    if (!IsPauseRepeat(content.time.eFFlags))
        if (const OnFirst onFirst = std::exchange(onFirstOutgoing_, {}))
            onFirst(content.time.rtStartTime, SourceTimeOf(frame).value_or(content.time).rtStartTime);
    if (HasPicture(content)) {
        // The picture begins where the earlier ones end. outgoingEnd_ grows only further down, in
        // the same hold as the sound in sound_, because FindField takes the difference of the two.
        coming_.push_back({ComPtr<IZFFrame_I>(frame), outgoingEnd_});
        if (const ComPtr<IZFFrame_I> shown = coming_[CountPassed()].frame; shown != outgoing_.frame) {
            const MixFormat format = FormatWith(shown.Get());
            // Converting here, without the lock, spares the mix that work. The other side may move
            // on meanwhile, so the result is kept only if this picture is still due and isn't in
            // place already.
            hold.unlock();
            OutgoingPicture picture{shown, FitToMixFormat(shown.Get(), format)};
            hold.lock();
            if (HasOutgoingEnded()) return false;    // meanwhile
            if (coming_[CountPassed()].frame == shown && outgoing_.frame != shown) outgoing_ = std::move(picture);
        }
    }
    outgoing_.source = OutgoingPicture::Comes;
    sound_.PutOutgoing(content, mutesOutgoing_, heard, SideDataGet(frame, kHeardSound).value);
    outgoingEnd_ += PlayedDuration(content);
    nextOutgoing_ = Clock::now() + ToDuration(PlayedDuration(content));
    // Only a request is used up; ComesTooLate has to stay.
    if (next_ == Next::IsWanted) next_ = Next::Waits;
    wake_.notify_all();
    WaitUntilWanted(hold);
    return true;
}

// The one that is nearest to its own time, as where the film is shown alone.
RunningTransition::Field RunningTransition::FindField(bool forSecond) {
    // coming_ mustn't be empty. A result of coming_.size() means that the picture for that time
    // hasn't come yet.
    const Z_VID_PROPS left = FrameAVPropsGet(coming_.front().frame.Get()).vidProps,
                      mix = FormatWith(coming_.front().frame.Get()).video;
    const bool hasFields = GetFieldOrder(&left) != 0, byTime = TakesFieldsByTime(left, mix);
    // `time` is where the next mix begins on the outgoing side's own time line: the end of what
    // came, less the sound still ahead, less what the output is late.
    int64_t shownFor = FpsToFrameDuration(mix.dblRate, 0), time = outgoingEnd_ - sound_.OutgoingAhead() - output_.late;
    if (byTime && GetFieldOrder(&mix) != 0) {
        shownFor /= 2;
        if (forSecond) time += shownFor;
    }
    Field field;
    for (; field.picture < coming_.size(); ++field.picture) {
        // The centre of what is shown decides. With pictures of 20 ms and mix frames of 40 ms,
        // `reached` is 22.1 ms at a time of 12: past the first picture, so the second one, 8 ms
        // away, is taken rather than the first, 12 ms away. At 8 ms it is 18.1 and the first one
        // stays.
        const int64_t begin = coming_[field.picture].begin,
                      end = field.picture + 1 < coming_.size() ? coming_[field.picture + 1].begin : outgoingEnd_,
                      middle = (begin + end) / 2, lasts = byTime && hasFields ? middle - begin : end - begin,
                      reached = time + std::min(shownFor, lasts) / 2 + kRounding;
        field.isSecond = byTime && hasFields && reached >= middle;
        if (reached < end) break;
    }
    return field;
}

// Stays on the last picture when the next hasn't come, so erasing this many leaves at least one.
size_t RunningTransition::CountPassed() { return std::min(FindField(false).picture, coming_.size() - 1); }

bool RunningTransition::WaitUntilWanted(Hold& hold) {
    while (next_ == Next::Waits && !IsDeliveryRecalled()) wake_.wait_for(hold, kRecallInterval);
    return next_ == Next::IsWanted;
}

void RunningTransition::FreezeOutgoing(IZFFrame_I* lastFrame) {
    Hold hold(lock_);
    Freeze(lastFrame, OutgoingPicture::HasEnded);
    wake_.notify_all();
}

void RunningTransition::StallOutgoing(IZFFrame_I* lastFrame) {
    Hold hold(lock_);
    // A side that stands already is left alone, or an end would turn back into a stall.
    if (!outgoing_.StandsStill()) Freeze(lastFrame, OutgoingPicture::Stalls);
}

void RunningTransition::Freeze(IZFFrame_I* lastFrame, OutgoingPicture::Source source) {
    // A still that is in place is kept and only the reason changes, so the picture doesn't jump
    // when a stall becomes the end. Otherwise the newest picture is taken, even if its time hasn't
    // come, and the new value also clears `fitted`, `next` and the late flags.
    const bool stands = outgoing_.StandsStill() && outgoing_.frame;
    const ComPtr<IZFFrame_I> last = coming_.empty() ? ComPtr<IZFFrame_I>(lastFrame) : coming_.back().frame;
    if (!stands) outgoing_ = {StillOf(last.Get())};
    outgoing_.source = source;
}

// ---- The incoming side ----

HRESULT RunningTransition::MixIncoming(ComPtr<IZFFrame_I>* frame, const MixOutput& output, SoundFade::Heard* heard) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame->Get()); FAILED(hr)) return hr;

    Hold hold(lock_);
    // `before` is the earlier mix of this same frame, handed back by TakeBack. Such a frame reuses
    // the time line, outgoing picture and volumes of that mix, so the outgoing side doesn't move
    // on twice.
    const ComPtr<IZFFrame_I> before = ComesAgain(frame->Get()) ? mix_.back : nullptr;
    const bool replaces = IsReplaced(frame->Get());
    mix_.back = nullptr;
    if (replaces) line_ = mix_.lineBefore;
    if (replaces && !mix_.outgoing.StandsStill()) sound_.PutBackOutgoing();
    const int64_t ownTime = content.time.rtStartTime;
    const RebaseState lineBefore = before ? mix_.lineBefore : line_;
    // A copy, written to line_ only once the frame is sure to be mixed. An abort leaves the line
    // as it was.
    RebaseState line = lineBefore;
    content.time = RebaseFrameTime(line, &content.props.vidProps, content.time, kTimeTolerance);
    const std::optional<TransitionPositions> positions =
        description_.PositionsAt(content.time.rtStartTime, content.time.rtEndTime);
    // Both have to be set before WaitForOutgoing, which wakes the outgoing side: AwaitTurn and
    // FormatWith read them there.
    incoming_ = *frame;
    output_ = output;
    if (!before) sound_.UseFormatOf(content, output.sound);
    if (!HasOutgoing() && !HasMixed()) sound_.SkipOutgoing(std::max<int64_t>(output.madeUp, 0));
    FrameContent last;
    // Until the outgoing side delivers for itself, the last frame on air speaks for it: its sound
    // is carried on, and a silent output mutes that side.
    const bool follows =
        !HasMixed() && !HasOutgoing() && output.lastFrame && SUCCEEDED(last.Read(output.lastFrame.Get()));
    if (follows) mutesOutgoing_ |= output.isSilent;
    if (follows && !mutesOutgoing_ && output.madeUp <= 0) sound_.GoOnFrom(last, -output.madeUp);

    if (positions && !before && !WaitForOutgoing(hold, content)) return E_ABORT;
    if (follows && !HasOutgoing()) sound_.NoteOutgoing(last, mutesOutgoing_);
    if (!positions || next_ == Next::ComesTooLate) {
        sound_.Finish(frame->Get(), content);
        return S_FALSE;
    }
    mix_.time = ownTime;
    mix_.lineBefore = lineBefore;
    line_ = line;
    // An untouched line means the first frame of the transition. When that frame comes again,
    // lineBefore is the one of its earlier mix, so it gets the mark again.
    if (lineBefore == RebaseState())
        SideDataSet(frame->Get(), kBeginsTransition, sound_.BringsRest() ? kBringsRest : 1);
    if (before && isOutgoingBack_) {    // its sound would be heard twice
        sound_.MixAnew(frame->Get(), content, *positions);
    } else if (before) {
        CopySound(before.Get(), frame->Get());
    } else {
        if (outgoing_.StandsStill() && !outgoing_.frame)
            outgoing_.frame = StillOf(BlackPicture(output.props.vidProps).Get());
        // Has to come before the sound is mixed, since FindField measures from the sound that is
        // still ahead.
        ChooseFields(FormatWith(outgoing_.frame.Get()));
        sound_.Mix(frame->Get(), content, *positions, outgoing_.StandsStill());
        mix_.outgoingVolume = sound_.OutgoingVolumeAt(positions->fadeOut.atEnd);
        mix_.incomingVolume = sound_.IncomingVolumeAt(positions->fadeIn.atEnd);
        mix_.outgoing = outgoing_;
        // Asked now rather than in the next call, so the outgoing side can deliver while this
        // picture is mixed.
        if (!sound_.OutgoingLasts(content)) AskForMore();
    }
    // Copied under the lock, as the outgoing side may replace outgoing_ once it is released.
    const OutgoingPicture outgoing = mix_.outgoing;
    const MixFormat format = FormatWith(outgoing.frame.Get());
    if (heard) *heard = FindHeard();
    hold.unlock();

    MixPicture(frame, outgoing, positions->video, format);
    return S_OK;
}

// News in a nested list begin at the time of the picture that they interrupt.
bool RunningTransition::ComesAgain(IZFFrame_I* incoming) const {
    return mix_.back && FrameTimeGet(incoming).rtStartTime == mix_.time &&
           HasMark(incoming, kNewsTag) == HasMark(mix_.back.Get(), kNewsTag);
}

void RunningTransition::TakeBack(IZFFrame_I* mixed, bool wasShown) {
    Hold hold(lock_);
    // Counts for the next MixIncoming only, which clears it.
    mix_.back = ComPtr<IZFFrame_I>(mixed);
    mix_.wasShown = wasShown;
}

// Gives the ends of the parts into which the incoming frame is to be cut, counted from its start;
// empty means that it is mixed whole. The time line is worked on as a copy, so line_ doesn't move.
std::vector<int64_t> RunningTransition::FindParts(IZFFrame_I* incoming, MixOutput* output) {
    const Z_TIME ownTime = FrameTimeGet(incoming);
    const Z_VID_PROPS& shown = output->props.vidProps;
    Z_VID_PROPS video = FrameAVPropsGet(incoming).vidProps;
    if (!IsVideoPropsDefined(&video) && ownTime.rtEndTime > ownTime.rtStartTime)    // sound alone, which gets black
        video.dblRate = static_cast<double>(kSecond) / static_cast<double>(ownTime.rtEndTime - ownTime.rtStartTime);
    Hold hold(lock_);
    // What was on air before the first mix was the outgoing side.
    const ComPtr<IZFFrame_I> outgoing = HasMixed() ? outgoing_.frame : output->lastFrame;
    if (next_ == Next::ComesTooLate || !outgoing || !(video.dblRate > 0) || !(shown.dblRate > 0)) return {};
    const Z_VID_PROPS left = FrameAVPropsGet(outgoing.Get()).vidProps;
    const bool hasFields = GetFieldOrder(&video) != 0, leavesFields = GetFieldOrder(&left) != 0,
               showsFields = GetFieldOrder(&shown) != 0;
    // A mix with the fields of one side would take half the rows of the other one.
    const bool splitsFields = hasFields != leavesFields && !showsFields && HasTwiceTheRate(shown, video);
    const bool losesFields = hasFields || (leavesFields && !showsFields && !HasTwiceTheRate(shown, left));
    const bool isInStep = outgoing_.StandsStill() || HaveSameRate(video, left) || HasMultipleOfRate(video, shown);
    // 24 progressive against 60 in an output of 60 is cut, and so is 25 interlaced against 25
    // progressive in an output of 50 progressive. 25 against 25, both progressive, stays whole.
    if (!splitsFields && (losesFields || isInStep)) return {};

    RebaseState line = ComesAgain(incoming) || IsReplaced(incoming) ? mix_.lineBefore : line_;
    const Z_TIME time = RebaseFrameTime(line, &video, ownTime, kTimeTolerance);
    const int64_t start = time.rtStartTime, length = time.rtEndTime - start;
    if (length > kSecond) return {};    // a picture that stands
    // An output frame shows the picture that begins nearest to it, as before and behind the transition.
    const double frame = FrameDurationFromRate(shown.dblRate, 0);
    const int64_t reach = std::min(RoundToInt64(frame), length) / 2 + kRounding;
    // The 2 ms let a picture that starts just short of a boundary count for the output frame
    // behind it.
    double n = std::floor(static_cast<double>(start + kShortestPart) / frame);
    const int64_t late = start - RoundToInt64(n * frame);
    if (late > 0 && late <= reach) output->late = late;
    std::vector<int64_t> ends;
    // With 24 pictures in an output of 60, the first is cut at 16.67 ms and ends at 41.67; the
    // boundary at 33.33 is only half an output frame from the end and is dropped. The next one
    // starts 8.33 ms late and has ends at 8.33, 25 and 41.67. Multiplying n by the exact duration
    // keeps rounding from adding up.
    for (;;) {
        const int64_t end = RoundToInt64(++n * frame) - start;
        if (end + reach >= length) break;
        ends.push_back(end);
    }
    ends.push_back(length);
    return ends;
}

HRESULT RunningTransition::MixRepeated(ComPtr<IZFFrame_I>* frame, SoundFade::Heard* heard) {
    Hold hold(lock_);
    const ComPtr<IZFFrame_I> last = incoming_;
    const MixOutput output = output_;
    sound_.EndIncoming();
    // MixIncoming takes lock_ itself. It also makes the still the new incoming_, so a further
    // repeat goes on from there.
    hold.unlock();
    *frame = StillOf(last.Get());
    if (!*frame) return S_FALSE;
    Z_TIME time = FrameTimeGet(frame->Get());
    // The repeat lies right behind the last frame and is as long: 40 to 80 ms becomes 80 to 120.
    time.rtStartTime = std::exchange(time.rtEndTime, 2 * time.rtEndTime - time.rtStartTime);
    time.eFFlags &= ~(eZFF_Dup | eZFF_Pause | eZFF_Last);
    (*frame)->FrameTimeSet(&time);
    // The last mix put its sound into the frame that incoming_ holds. Those samples mustn't be
    // mixed again, so only their size is kept.
    int32_t sound = 0;
    if (SUCCEEDED((*frame)->FrameAudioGetBytes(&sound, nullptr)) && sound > 0)
        (*frame)->FrameAudioSet_I(sound, nullptr);
    return MixIncoming(frame, output, heard);
}

bool RunningTransition::WaitForOutgoing(Hold& hold, const FrameContent& incoming) {
    std::chrono::milliseconds patience = longestStall;
    if (!output_.isClocked) patience = std::max<std::chrono::milliseconds>(patience, kLongestStallUnclocked);
    // What was on air before the first mix was the outgoing side.
    FrameContent last;
    if (!HasMixed() && !HasOutgoing() && output_.lastFrame && SUCCEEDED(last.Read(output_.lastFrame.Get())))
        if (RunsOn(*output_.lastFrame, last.time.eFFlags))
            nextOutgoing_ = Clock::now() + ToDuration(PlayedDuration(last));
    // This frame may last for several outgoing ones. Each is due behind the one before it, however long that took.
    const Clock::time_point begin = Clock::now();
    // The later of the two times counts: a frame due in the future gets its full patience from
    // then on, and one long overdue gets it from the start of this call.
    const auto isLate = [&]() REQUIRES(lock_) { return Clock::now() >= std::max(begin, nextOutgoing_) + patience; };
    // Also drops the pictures that are passed, so that the front of coming_ is the one to show.
    const auto lacksPicture = [&]() REQUIRES(lock_) {    // a part of a frame may need the sound of one picture only
        if (coming_.empty()) return !HasOutgoing();      // what is left of its sound may last for this frame
        coming_.erase(coming_.begin(), coming_.begin() + static_cast<ptrdiff_t>(CountPassed()));
        return FindField(true).picture == coming_.size();
    };
    // AskForMore is repeated, as each delivery sets next_ back to Waits. A freeze ends the loop
    // too, because the side then stands still.
    while (next_ != Next::ComesTooLate && !outgoing_.StandsStill()) {
        if (sound_.OutgoingLasts(incoming) && !lacksPicture()) break;
        AskForMore();
        if (IsDeliveryRecalled()) return false;
        if (isLate() && !IsFitting())
            Freeze(output_.lastFrame.Get(), OutgoingPicture::Stalls);
        else
            wake_.wait_for(hold, kRecallInterval);
    }
    if (!outgoing_.StandsStill() && !coming_.empty() && coming_.front().frame != outgoing_.frame)
        outgoing_ = {coming_.front().frame};
    return true;
}

// Needs incoming_, so the outgoing side may call it only after it has been asked for a frame.
MixFormat RunningTransition::FormatWith(IZFFrame_I* outgoing) {
    const Z_VID_PROPS left = outgoing ? FrameAVPropsGet(outgoing).vidProps : Z_VID_PROPS{};
    MixFormat format = TransitionGetMixFormat(FrameAVPropsGet(incoming_.Get()).vidProps, left, output_.props.vidProps);
    format.scalingQuality = output_.scalingQuality;
    return format;
}

void RunningTransition::ChooseFields(const MixFormat& format) {
    if (!outgoing_.frame || outgoing_.StandsStill() || coming_.empty() || coming_.front().frame != outgoing_.frame)
        return;
    const Z_VID_PROPS left = FrameAVPropsGet(outgoing_.frame.Get()).vidProps;
    const Field first = FindField(false), second = FindField(true);
    // Whole means that both fields come from the front picture in their usual order. If one field
    // of it is due twice, `next` is that same picture.
    const bool isWhole = second.picture == 0 && (GetFieldOrder(&left) == 0 || (!first.isSecond && second.isSecond));
    ComPtr<IZFFrame_I> next;
    if (GetFieldOrder(&format.video) != 0 && TakesFieldsByTime(left, format.video) && !isWhole &&
        second.picture < coming_.size())
        next = coming_[second.picture].frame;
    const bool isNextLate = next && second.isSecond;
    // A picture fitted from other fields would still pass the format test in TransitionMixFrames,
    // so it is dropped here.
    if (first.isSecond != outgoing_.isLate || next != outgoing_.next || isNextLate != outgoing_.isNextLate)
        outgoing_.fitted = nullptr;
    outgoing_.isLate = first.isSecond;
    outgoing_.next = next;
    outgoing_.isNextLate = isNextLate;
}

void RunningTransition::AskForMore() {
    if (next_ != Next::Waits) return;
    next_ = Next::IsWanted;
    wake_.notify_all();
}

// A picture that can't be mixed goes on as it is, with the mixed sound.
void RunningTransition::MixPicture(ComPtr<IZFFrame_I>* frame, OutgoingPicture outgoing, double position,
                                   const MixFormat& format) {
    // PictureMix takes one thread at a time. This lock comes before lock_, which MixIncoming has
    // released by now; taking them the other way round elsewhere could deadlock.
    Hold mixing(pictureLock_);
    ComPtr<IZFFrame_I> mixed;
    if (pictures_.TransitionMixFrames(frame->Get(), &outgoing, position, description_.Type(), format, &mixed) == S_OK)
        *frame = std::move(mixed);
    Hold hold(lock_);
    // outgoing_ may have moved on to another picture while lock_ was free.
    if (outgoing_.frame == outgoing.frame) outgoing_.fitted = outgoing.fitted;    // it may be shown again
}

}    // namespace nolvaret
