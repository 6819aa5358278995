#include "output/CActiveAVConverter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/TrackSplit.h"
#include "exchange/FrameTimeline.h"
#include "formats/AudioProps.h"
#include "formats/FormatSlots.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/SourceTime.h"
#include "foundation/TimeStats.h"
#include "framework/VideoGeometry.h"
#include "output/BoundPictureOptions.h"
#include "output/CaptionQueue.h"
#include "output/CropOnce.h"
#include "output/FrameTimes.h"
#include "output/OutputFeeder.h"
#include "output/OutputOptions.h"
#include "output/SoundBlocks.h"
#include "packer/IZPackerImpl.h"
#include "packer/Passage.h"
#include "packer/ReceiverAnswer.h"
#include "platform/system/Thread.h"
#include "proptree/PropertyTree.h"
#include "proptree/TypedAccess.h"
#include "transitions/TransitionSlot.h"

namespace nolvaret {
namespace {

using namespace frame_times;
using Clock = OutputFeeder::Clock;
using Mode = OutputFeeder::Mode;
using Picture = FramePlanner::Picture;

constexpr int64_t kLiveTolerance = 10 * kMillisecond;    // a larger jump in live times is a discontinuity
constexpr double kCrawl = 0.1;         // below this playback rate a picture stands for so long that a new rate ends it
constexpr int32_t kTooFewBytes = 4;    // a picture of this size or less counts as missing
constexpr std::string_view kUnconverted = "no_conversion";    // the statistic "active_frc"
constexpr std::string_view kPictureStatistics[] = {"video.convert_frame", "video.convert_field", "video.flushed",
                                                   "video.skipped"};

bool IsLive(const Z_TIME& time) { return time.eFFlags & eZFF_Live; }
bool IsDisabled(const Z_AV_PROPS& output) { return output.vidProps.eVideoFormat == eZVF_Disabled; }

bool HaveSamePicture(IZFFrame_I* a, IZFFrame_I* b) {
    int64_t first = 0, second = 0;
    a->FrameVideoIdGet_I(&first);
    b->FrameVideoIdGet_I(&second);
    return first == second;
}

}    // namespace

// The delivering thread's side of the converter. All that it shares with the pacing thread is in the feeder.
class CActiveAVConverter::State {
public:
    State(ConverterOwner& owner, Player player)
        : feeder(std::make_shared<OutputFeeder>(owner, player == Player::File)),
          owner_(owner),
          isFile_(player == Player::File),
          options_(owner.Tree()) {
        activeFrc_.Bind(owner.Tree(), output_options::kActiveFrc);
        variableRate_.Bind(owner.Tree(), output_options::kVariableRate, "object");
    }

    HRESULT ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame, TakenBack* takenBack);
    // What waits for the next input goes out without it. Does nothing on other threads than the delivering one.
    void Finish();
    void FinishBeforeMix();
    void DropWaiting() { dropsWaiting_ = true; }    // on any thread: a flush has begun, or nothing is on air

    const std::shared_ptr<OutputFeeder> feeder;

private:
    struct Input : FrameContent {
        const char16_t* channel;
        IUnknown* sender;
        IZFFrame_I* frame;
        Z_AV_PROPS output{};
        double rate = 1;          // of playback
        bool isFeed = false;      // see RunsOn
        bool standsIn = false;    // see kStandsInTag
        XMLParse::XMLNodePtr statistics{};
        bool follows = false;    // see kFollowsTag: its Break is only for the output
        bool isHeld = false;     // in a pause: one frame, whatever the rate
        SoundSeam seam{};
        Mode mode = Mode::OnInput;
        struct {
            bool mayTakeBack = false;                                  // what hasn't been sent when it begins
            OnAir onAir = OnAir::Nothing, waiting = OnAir::Nothing;    // of this input: was taken, and was put last
            TakenBack back{};
        } pause{};

        // An item with a speed of its own has converted the frame before.
        Z_TIME TimeInFilm() const { return SourceTimeOf(frame).value_or(time); }
        FilmMarks Marks() const {
            return {.nestedShift = SideDataGet(frame, kNestedShift),
                    .isAtSpeed = HasMark(frame, kAtSpeedTag),
                    .standsIn = standsIn,
                    .isNews = HasMark(frame, kNewsTag)};
        }
        bool HasPicture() const { return video && videoBytes > kTooFewBytes; }
        bool HasSound() const { return audio && audioBytes > 0 && AudioPropsIsValid(&props.audProps); }
    };
    // An input that is needed after its call.
    struct KeptInput {
        explicit KeptInput(const Input& from)
            : frame(from.frame), sender(from.sender), channel(from.channel ? from.channel : u""), input(from) {}
        Input& Get() {
            input.channel = channel.c_str();
            input.pause = {};
            return input;
        }

        ComPtr<IZFFrame_I> frame;
        ComPtr<IUnknown> sender;
        std::u16string channel;
        Input input;
    };

    void RetimeLive(Input* input);
    bool NeedsConversion(const Input& input, bool formatChanges);
    bool HasOddLengths(const Input& input);
    // The output has a frame rate of its own.
    bool HasSteadyRate() { return owner_.Formats().GetVideo(eZFT_Convert).dblRate > 0; }
    void WriteInputStatistics(const XMLParse::XMLNodePtr& statistics);

    HRESULT Convert(Input& input);
    HRESULT SendKept();
    void FollowRate(const Input& input);
    void ChooseMode(Input* input);
    Clock::time_point StartBudget(const Input& input);
    HRESULT RepeatLastPicture(Input& input, Clock::time_point budget);
    HRESULT RunJobs(Input& input, const FramePlanner::Plan& plan, Clock::time_point budget);
    bool EndsEarly(const Input& input);
    HRESULT PutOutputFrame(Input& input, const FramePlanner::Job& job, bool reusePicture, bool isComplete,
                           Clock::time_point budget);
    HRESULT Release(Mode mode, const Z_TIME* next = nullptr);
    HRESULT WaitForRoom(Input& input, const Z_TIME& time, Clock::time_point budget);
    HRESULT WaitTaken(Input& input, const OutputFeeder::Deadline& until = {});
    HRESULT MakePicture(const Input& input, const FramePlanner::Job& planned, AVConvertContext* next);

    HRESULT PassThrough(Input& input);
    HRESULT SendSoundOnly(const Input& input);
    HRESULT SendBlocks(const Input& input, bool isEnd);
    void SendSoundRest();
    HRESULT SendFrame(Input& input);

    double SoundSpeed(const Input& input) {
        const bool follows = variableRate_.Get() && !input.isHeld;
        return follows ? std::clamp(std::abs(input.rate), 0.05, 8.0) : 1;
    }
    XMLParse::XMLNodePtr Statistics() { return owner_.Tree().GetStatisticsNode("stat"); }
    void WriteModeStatistic(const XMLParse::AttributeValue& mode) {
        SetNodeAttribute(owner_.Tree().GetStatisticsNode(), "active_frc", mode);
    }

    ConverterOwner& owner_;
    const bool isFile_;
    Bound<int32_t> activeFrc_;
    Bound<bool> variableRate_;
    BoundPictureOptions options_;

    RebaseState liveTimeline_;
    ZAverageTime inputTiming_, frameTiming_, pictureTiming_;
    struct Signal {
        const IUnknown* sender = nullptr;    // only to compare
        double rate = 0;                     // of its pictures
    } signal_;                               // that came last
    double rate_ = 1;                        // at which it played when it was converted last
    bool hasOddLengths_ = false;
    uint32_t nextInputIs_ = 0;    // flags: the one before was skipped, or has left out the rest of its time
    Clock::time_point lastInput_;
    struct Line {    // of the output
        FramePlanner planner;
        CaptionQueue captions;
        bool breakNext = false;    // the next output is a Break frame
    } line_;
    std::unique_ptr<KeptInput> firstField_;    // gives the first field of the next output frame
    GeometryCache lastConverted_;              // what the feeder's picture was made of

    struct SoundOnly {
        SoundBlocks blocks;
        Z_AV_PROPS format{};    // of its frames
        double length = 0;      // and how long they are
    };
    std::unique_ptr<SoundOnly> soundOnly_;    // since sound came without pictures
    std::unique_ptr<KeptInput> soundRest_;    // its last input, some of which may still wait

    struct Unsent {
        ComPtr<IZFFrame_I> frame;
        Line before;                                  // as it found that
        std::vector<ComPtr<IZFFrame_I>> leftOut{};    // have come since, and gave none
    };
    std::optional<Unsent> unsent_;    // gave the last output frame, its only one, which waits for the rest of its time

    std::atomic<std::thread::id> deliveringThread_;
    std::atomic<bool> dropsWaiting_{false};
};

HRESULT CActiveAVConverter::State::ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame,
                                                         TakenBack* takenBack) {
    if (!frame) return E_INVALIDARG;
    deliveringThread_ = std::this_thread::get_id();
    if (dropsWaiting_.exchange(false)) {
        line_.planner.Reset();
        line_.captions.Clear();
        firstField_.reset();
        soundRest_.reset();
        unsent_.reset();
        feeder->DropIncomplete();
    }
    Input input{{}, channel, sender, frame};
    if (HRESULT hr = input.Read(frame); FAILED(hr)) return hr;
    if (isFile_ && IsLive(input.time)) RetimeLive(&input);
    const uint32_t flags = std::exchange(nextInputIs_, 0);
    input.time.eFFlags |= flags & eZFF_SkippedFrame;
    if ((flags & eZFF_Break) && !LeavesTimeline(input.time.eFFlags)) input.time.eFFlags = WithBreak(input.time.eFFlags);
    frame->FrameTimeSet(&input.time);

    const int changes =
        owner_.Formats().ResolveOutputFormat(&input.props, &input.output, ToCorrect(frame, owner_.Identity()));
    Z_AUD_PROPS& sound = input.output.audProps;
    if (sound.nTrackSplitBits == 0) sound.nTrackSplitBits = input.props.audProps.nTrackSplitBits;
    sound.nTrackSplitBits = int32_t(SplitBitsWithin(uint32_t(sound.nTrackSplitBits), sound.nChannels));
    frame->FrameAVPropsSet(&input.props);
    if (feeder->IsFlushing()) return S_OK;

    const Signal before = std::exchange(signal_, {sender, input.props.vidProps.dblRate});
    const bool isNewSender = before.sender != sender;
    // What a live source sends at another rate is another signal, also to the sound.
    if (isNewSender || before.rate != signal_.rate) feeder->sound.BeginNext();
    input.follows = !isNewSender && StartsStretch(input.time.eFFlags) && HasMark(frame, kFollowsTag);
    if (input.follows) input.time.eFFlags = WithoutBreak(input.time.eFFlags);
    if (const SideData begins = SideDataGet(frame, kBeginsTransition); begins && StartsStretch(input.time.eFFlags))
        input.seam = {.splices = true, .bringsRest = begins.value == kBringsRest};
    if (const SideData heard = SideDataGet(frame, kHeardSound); heard && heard.value > 0) {
        input.seam.heard = static_cast<int32_t>(heard.value);
        SideDataSet(frame, kHeardSound, 0);    // it may go on into another list
    }
    input.statistics = Statistics();
    WriteInputStatistics(input.statistics);
    input.isFeed = RunsOn(*frame, input.time.eFFlags);
    input.standsIn = HasMark(frame, kStandsInTag);
    input.rate = HasOwnPace(input.time) ? 1 : owner_.ConversionRate();
    input.isHeld = IsPauseRepeat(input.time.eFFlags) || (!takenBack && owner_.IsPausing());
    input.mode = static_cast<Mode>(std::clamp<int32_t>(activeFrc_.Get(), Mode::Direct, Mode::Steady));
    // What it answers is for the reader: a frame that it doesn't take comes again.
    if (input.mode == Mode::OnInput && owner_.FeedsList()) input.mode = Mode::Direct;
    if (StartsStretch(input.time.eFFlags)) SendSoundRest();    // of what is interrupted, which goes on behind it
    if (!NeedsConversion(input, changes & FormatSlots::kVideoChanged)) return PassThrough(input);
    if (StartsStretch(input.time.eFFlags) && feeder->sound.DropsRest(input, input.seam)) {
        const FramePlanner planned = line_.planner;
        if (HRESULT hr = SendKept(); hr == E_ABORT && IsDeliveryRecalled()) {
            line_.planner = planned;
            return hr;
        }
    }
    input.pause.mayTakeBack = takenBack;
    const HRESULT hr = Convert(input);
    if (takenBack) *takenBack = std::move(input.pause.back);
    return hr;
}

void CActiveAVConverter::State::RetimeLive(Input* input) {
    if (StartsStretch(input->time.eFFlags)) feeder->MarkBreak();
    input->time = RebaseFrameTime(liveTimeline_, &input->props.vidProps, input->time, kLiveTolerance);
}

void CActiveAVConverter::State::WriteInputStatistics(const XMLParse::XMLNodePtr& statistics) {
    inputTiming_.TimeStatsAddInterval();
    SetNodeAttribute(statistics, "avg_input", FormatTimingStats(inputTiming_, true));
    SetNodeAttribute(statistics, "fps_input", TimeStatsGetRate(inputTiming_, true));
}

// Whether frames come that last longer or shorter than the output's, as in films from phones: from the first of them to
// the end of the stretch.
bool CActiveAVConverter::State::HasOddLengths(const Input& input) {
    const double rate = owner_.Formats().GetVideo(eZFT_Convert).dblRate;
    const int64_t length = input.time.rtEndTime - input.time.rtStartTime;
    const bool isOdd = std::abs(length - FpsToFrameDuration(rate, length)) > kTimesRounding;
    const bool saysLength = !IsLive(input.time) || SideDataGet(input.frame, kPartOfFrame);    // others come unevenly
    hasOddLengths_ =
        rate > 0 && saysLength &&
        ((isOdd && !IsPauseRepeat(input.time.eFFlags)) || (hasOddLengths_ && !StartsStretch(input.time.eFFlags)));
    return hasOddLengths_;
}

bool CActiveAVConverter::State::NeedsConversion(const Input& input, bool formatChanges) {
    if (!IsVideoPropsDefined(&input.props.vidProps) || IsDisabled(input.output) || HasAttachedObject(input.frame))
        return false;
    const PictureOptions& options = options_.Get();
    return HasOddLengths(input) || formatChanges || !options.crop.empty() || options.mirror || options.rotate ||
           input.mode == Mode::Steady || input.rate != 1;
}

// ---- Conversion: the picture or the frame rate changes ----

HRESULT CActiveAVConverter::State::Convert(Input& input) {
    soundRest_.reset();
    ChooseMode(&input);
    FollowRate(input);
    const Clock::time_point budget = StartBudget(input);
    Unsent own{ComPtr<IZFFrame_I>(input.frame), line_};
    if (std::abs(input.rate) != 1 && !variableRate_.Get()) {    // too little or too much for the pictures: silence
        input.audio = nullptr;
        input.audioBytes = 0;
    }
    Z_TIME time = input.time;
    const bool begins = input.HasPicture() && std::exchange(line_.breakNext, false);
    if (begins || input.follows) time.eFFlags = WithBreak(time.eFFlags);
    const double rate = input.isHeld ? 1 : input.rate;
    FramePlanner::Plan plan;
    Z_VID_PROPS output = input.output.vidProps;
    // Without a rate of our own each input is one frame, as at normal speed: the pictures of a phone's film have many
    // lengths, and say another rate than they have.
    if (std::abs(rate) == 1 && input.mode != Mode::Steady && !HasSteadyRate()) output.dblRate = 0;
    if (input.isHeld && !IsPauseRepeat(time.eFFlags)) line_.planner.RestartNext();    // a step, which is to be seen
    if (input.HasPicture())
        plan = line_.planner.ScheduleOutputFrames(time, input.props.vidProps, output, rate, input.follows && !begins);
    if (plan.endsFrame) feeder->MarkLast();
    if (plan.keepsInput || input.mode != Mode::OnInput) input.pause.mayTakeBack = false;

    if (feeder->sound.DropsRest(input, input.seam)) {
        Release(input.mode);
        // The frame that waits still needs its sound. This one comes again.
        if (HRESULT hr = feeder->WaitTaken(); hr == E_ABORT && IsDeliveryRecalled()) {
            line_ = own.before;
            return hr;
        }
    }
    feeder->sound.Put(input, input.output, SoundSpeed(input), plan.end, input.statistics, input.seam);
    if (StartsStretch(input.time.eFFlags)) line_.captions.EndFilm();
    line_.captions.Push(input.frame);
    HRESULT hr = S_FALSE;
    if (!input.HasPicture() || plan.endsStretch || plan.endsFrame || plan.fillsLast)
        hr = Release(input.mode, &input.time);
    if (!input.HasPicture()) {
        hr = RepeatLastPicture(input, budget);
    } else if (!plan.jobs.empty() || plan.keepsInput) {
        frameTiming_.ReadLapTime();
        hr = RunJobs(input, plan, budget);
        frameTiming_.TimeStatsAddInterval();
        SetNodeAttribute(Statistics(), "video.convert_frame", FormatTimingStats(frameTiming_, true));
    }
    // Back-pressure: the reader waits until the pacing thread has taken the frame.
    const auto& [mayTakeBack, onAir, waiting, back] = input.pause;
    if (input.mode == Mode::OnInput && hr != E_OUTOFMEMORY && !back.frame) WaitTaken(input);
    const bool isUnsent = waiting != OnAir::Nothing && onAir == OnAir::Nothing && feeder->HasIncomplete();
    if (back.frame && back.onAir == OnAir::Nothing)
        line_ = back.frame == input.frame ? own.before : unsent_->before;
    else if (!back.frame && UnderstandAnswer(hr, false) == ReceiverAnswer::NotTaken)
        line_ = own.before;
    if (isUnsent)
        unsent_ = std::move(own);
    else if (unsent_ && !back.frame)
        unsent_->leftOut.push_back(std::move(own.frame));
    return hr;
}

// At another speed the frames' times run on by the output's. Back at the normal one they are the media's again.
void CActiveAVConverter::State::FollowRate(const Input& input) {
    const bool hasChanged = std::exchange(rate_, input.rate) != input.rate;
    if (!hasChanged || std::abs(input.rate) != 1 || LeavesTimeline(input.time.eFFlags)) return;
    Finish();
    feeder->WaitTaken();
    line_.planner.Reset();
}

// The frame that waits for the rest of its time has it, or won't get it. next: of the input that is on its way behind
// it. S_FALSE: none waits.
HRESULT CActiveAVConverter::State::Release(Mode mode, const Z_TIME* next) {
    const std::optional<Z_TIME> last = feeder->Release();
    if (!last) return S_FALSE;
    if (mode != Mode::Direct) return S_OK;
    if (!next) return feeder->SendNext();
    // A pause of the list may hold it.
    Passage::TellHeldBefore(next->rtStartTime - last->rtStartTime, last->rtEndTime - last->rtStartTime);
    const HRESULT hr = feeder->SendNext();
    return Passage::TellFollows() ? hr : E_ABORT;
}

void CActiveAVConverter::State::FinishBeforeMix() {
    feeder->sound.EndBeforeMix();
    deliveringThread_ = std::this_thread::get_id();
    Finish();
    feeder->WaitTaken();
}

// The frame that waits for its second field gets no other one. It goes to the feeder before another stretch brings its
// sound.
HRESULT CActiveAVConverter::State::SendKept() {
    const std::optional<FramePlanner::Job> kept = line_.planner.FinishKept();
    if (!kept || !firstField_) return S_OK;
    return RunJobs(firstField_->Get(), {{*kept}}, Clock::now() + std::chrono::seconds(1));
}

void CActiveAVConverter::State::Finish() {
    if (deliveringThread_ != std::this_thread::get_id() || dropsWaiting_) return;
    SendKept();
    Release(feeder->RunningMode().value_or(Mode::OnInput));
    unsent_.reset();
    SendSoundRest();
}

// A locked live source sets the pace itself, unless frames are to come at any price; for an unlocked one the pacing
// thread does.
void CActiveAVConverter::State::ChooseMode(Input* input) {
    if (IsLive(input->time) && input->mode == Mode::OnInput && !input->props.bLocked) input->mode = Mode::Steady;
    WriteModeStatistic(static_cast<int32_t>(input->mode));
    if (!feeder->ActiveFrcStart(&input->mode)) return;
    if (StartsStretch(input->time.eFFlags) && !input->seam.splices) feeder->sound.Reset();
    line_.planner.Reset();
    firstField_.reset();
    lastConverted_ = {};
    lastInput_ = Clock::now();
}

// The deadline for converting this frame, if it is live.
Clock::time_point CActiveAVConverter::State::StartBudget(const Input& input) {
    const Clock::time_point now = Clock::now(), last = std::exchange(lastInput_, now);
    if (input.mode != Mode::Steady) return now + std::chrono::seconds(1);
    const auto frame = ToDuration(FpsToFrameDuration(input.props.vidProps.dblRate, 0));
    return std::max(last + 2 * frame, now + frame / 2);
}

// The input has sound but no picture: the last picture goes out with that sound.
HRESULT CActiveAVConverter::State::RepeatLastPicture(Input& input, Clock::time_point budget) {
    input.time.eFFlags = WithBreak(input.time.eFFlags);
    HRESULT hr = PutOutputFrame(input, {Picture::Whole, input.time}, true, true, budget);
    line_.breakNext = true;
    return input.mode == Mode::Direct ? feeder->SendNext() : hr;
}

HRESULT CActiveAVConverter::State::RunJobs(Input& input, const FramePlanner::Plan& plan, Clock::time_point budget) {
    const bool isConverted = ReadVideoGeometryOptions(&lastConverted_, input.frame, &input.output.vidProps,
                                                      owner_.Tree().FindPropsNode("object"));
    struct Copies final : Passage {
        explicit Copies(size_t left) : left(left) {}
        bool ComesAgain() override { return left > 0; }
        size_t left;
    } copies(plan.jobs.size());
    std::optional<Picture> last;
    for (FramePlanner::Job job : plan.jobs) {
        --copies.left;
        if (last && EndsEarly(input)) {
            line_.planner.Reset();
            nextInputIs_ |= eZFF_Break;
            return S_OK;
        }
        const bool usesKept = job.picture == Picture::Joined || job.picture == Picture::Kept;
        if (job.picture == Picture::Joined && HaveSamePicture(firstField_->frame.Get(), input.frame))
            job.picture = Picture::Whole;
        const bool reusePicture = job.picture == last || (isConverted && !usesKept);
        const bool isFirst = !std::exchange(last, job.picture);
        const bool isComplete = job.time.rtEndTime <= plan.end + kTimesRounding || (job.time.eFFlags & eZFF_Last);
        HRESULT hr = PutOutputFrame(input, job, reusePicture, isComplete, budget);
        if (hr == E_OUTOFMEMORY) return hr;
        if (FAILED(hr) || usesKept) lastConverted_ = {};
        if (input.pause.back.frame) return hr;
        if (hr == E_ABORT && isFirst && IsDeliveryRecalled()) return hr;    // nothing of it is out: it comes again
        const HRESULT sent = input.mode == Mode::Direct && isComplete ? feeder->SendNext() : S_OK;
        if (FAILED(sent) && isFirst) return sent;
    }
    if (plan.keepsInput) {
        firstField_ = std::make_unique<KeptInput>(input);
        lastConverted_ = {};
    }
    return S_OK;
}

// A slow picture stands for up to four seconds. What is to come meanwhile doesn't wait for its rest.
bool CActiveAVConverter::State::EndsEarly(const Input& input) {
    const double rate = std::abs(input.rate);
    if (rate >= 1 || input.isHeld) return false;
    const bool hasNewRate = rate < kCrawl && std::abs(owner_.ConversionRate()) >= kCrawl;
    return hasNewRate || IsDeliveryRecalled() || (owner_.IsPausing() && !input.pause.mayTakeBack);
}

// Hands one output frame to the feeder. `reusePicture`: it shows the picture of the frame before.
HRESULT CActiveAVConverter::State::PutOutputFrame(Input& input, const FramePlanner::Job& job, bool reusePicture,
                                                  bool isComplete, Clock::time_point budget) {
    Release(input.mode);
    if (input.mode != Mode::Direct) {
        const bool isLate = IsLive(job.time) && !StartsStretch(input.time.eFFlags) && Clock::now() >= budget;
        if (isLate && !reusePicture) {
            reusePicture = true;
            lastConverted_ = {};
        }
        if (HRESULT hr = WaitForRoom(input, job.time, budget); FAILED(hr)) return hr;
    }
    AVConvertContext next;
    if (!reusePicture)
        if (HRESULT hr = MakePicture(input, job, &next); FAILED(hr)) return hr;
    if (input.pause.mayTakeBack && owner_.IsPausing()) {    // which began while the picture was being made
        input.pause.back = {ComPtr<IZFFrame_I>(input.frame), input.pause.waiting};
        return E_ABORT;
    }
    next.time = job.time;
    next.inputTime = input.time;
    next.isFeed = input.isFeed;
    next.marks = input.Marks();
    next.marks.time = input.TimeInFilm();
    next.marks.isAtSpeed |= input.rate != 1;
    if (input.channel) next.channel = input.channel;
    next.sender = input.sender;
    next.captions = line_.captions.Take();
    const HRESULT hr = feeder->Put(std::move(next), isComplete);
    const OnAir shows = job.picture == Picture::SecondField ? OnAir::SecondField : OnAir::FirstField;
    if (FAILED(hr)) return hr;
    input.pause.onAir = std::exchange(input.pause.waiting, shows);
    unsent_.reset();
    return hr;
}

// Returns when the last frame has been taken, also by a pause that begins.
HRESULT CActiveAVConverter::State::WaitTaken(Input& input, const OutputFeeder::Deadline& until) {
    auto& [mayTakeBack, onAir, waiting, back] = input.pause;
    const bool isEarlier = waiting == OnAir::Nothing;
    const bool isElsewhere = isEarlier && StartsStretch(input.time.eFFlags);    // it may be another item's: it goes out
    const HRESULT hr = feeder->WaitTaken(until, mayTakeBack && !isElsewhere);
    if (hr != S_FALSE) return hr;
    if (isEarlier && unsent_)
        back = {unsent_->frame, onAir, unsent_->leftOut};
    else
        back = {ComPtr<IZFFrame_I>(input.frame), onAir};
    return E_ABORT;
}

// A live source can't wait: rather than falling behind, it loses a frame.
HRESULT CActiveAVConverter::State::WaitForRoom(Input& input, const Z_TIME& time, Clock::time_point budget) {
    OutputFeeder::Deadline until;
    if (IsLive(time)) {
        const auto frame = ToDuration(FpsToFrameDuration(input.props.vidProps.dblRate, kFallbackDuration));
        until = std::min(budget, Clock::now() + 2 * frame);
    }
    HRESULT hr = WaitTaken(input, until);
    const bool isTakenBack = input.pause.back.frame.Get();
    if (hr == E_ABORT && input.pause.waiting != OnAir::Nothing && !isTakenBack && !feeder->IsFlushing()) {
        // Its item is being left in the middle of this picture, and may go on later: with the next one. So the rest of
        // this one goes out too, unless somebody waits for this thread.
        const auto latest = Clock::now() + std::chrono::seconds(1);
        const auto isOver = [&] { return Clock::now() > latest || owner_.IsStopping() || IsDeliveryClosedOn(); };
        if (TryUntil([&] { return feeder->IsTaken(); }, isOver)) hr = S_OK;
    }
    if (hr == E_ABORT && !isTakenBack) IncrementNodeAttribute(Statistics(), "video.flushed");
    if (hr == Z_E_TIMEOUT) {
        IncrementNodeAttribute(Statistics(), "video.skipped");
        nextInputIs_ |= eZFF_SkippedFrame;
        line_.breakNext = true;
        feeder->sound.LeaveOut(time);
    }
    return hr;
}

HRESULT CActiveAVConverter::State::MakePicture(const Input& input, const FramePlanner::Job& planned,
                                               AVConvertContext* next) {
    PictureJob job{planned.picture, input.frame, {}};
    if (planned.picture == Picture::Joined)
        job = {planned.picture, firstField_->frame, ComPtr<IZFFrame_I>(input.frame), planned.ofKeptSecond,
               planned.ofInputSecond};
    if (planned.picture == Picture::Kept)
        job = {planned.ofKeptSecond ? Picture::SecondField : Picture::Whole, firstField_->frame, {}};
    PictureOptions options = options_.Get();
    const auto isCropped = [&](const ComPtr<IZFFrame_I>& frame) {
        return frame && IsCropped(frame.Get(), owner_.Identity());
    };
    if (isCropped(job.frame) || isCropped(job.second)) {    // perhaps only one: a transition may end between them
        for (ComPtr<IZFFrame_I>* frame : {&job.frame, &job.second})
            *frame = CropOnce(*frame, options.crop, owner_.Identity());
        options.crop.clear();
    }
    pictureTiming_.ReadLapTime();
    HRESULT hr =
        MakeOutputPicture(job, input.output.vidProps, owner_.Formats().HasOutputSize(), options, &next->picture);
    if (FAILED(hr)) return hr;
    if (next->picture.frame != input.frame) {
        pictureTiming_.TimeStatsAddInterval();
        SetNodeAttribute(Statistics(), "video.convert_field", FormatTimingStats(pictureTiming_, true));
    }
    if (ComPtr<IZFSideData> objects = QueryFor<IZFSideData>(input.frame))
        objects->ZFObjGet(u"mask", next->mask.Put(), true);
    return S_OK;
}

// ---- Pass-through: the picture goes out as it is ----

HRESULT CActiveAVConverter::State::PassThrough(Input& input) {
    if (feeder->RunningMode()) {
        Finish();
        feeder->WaitShown();
    }
    if (feeder->Stop() && StartsStretch(input.time.eFFlags) && !input.seam.splices) feeder->sound.Reset();
    if (GetNodeAttribute(owner_.Tree().GetStatisticsNode(), "active_frc", "") != kUnconverted) {
        for (std::string_view name : kPictureStatistics) XMLParse::RemoveNodeAttribute(Statistics(), name);
        WriteModeStatistic(kUnconverted);
    }
    if (input.follows) feeder->MarkBreak();

    const bool hasPicture =
        IsVideoPropsDefined(&input.props.vidProps) && !(IsDisabled(input.output) && input.rate != 1);
    return !hasPicture && input.HasSound() && AudioPropsIsValid(&input.output.audProps) ? SendSoundOnly(input)
                                                                                        : SendFrame(input);
}

// Cuts the sound into frames of the output's length.
HRESULT CActiveAVConverter::State::SendSoundOnly(const Input& input) {
    if (!soundOnly_) soundOnly_ = std::make_unique<SoundOnly>();
    Z_AV_PROPS& format = soundOnly_->format = input.output;
    if (!IsVideoPropsDefined(&format.vidProps)) format.vidProps = {};
    const double rate = format.vidProps.dblRate;
    soundOnly_->length = FrameDurationFromRate(rate > 0 ? rate : input.props.vidProps.dblRate, kFallbackDuration);
    soundOnly_->blocks.Put(input, format.audProps, SoundSpeed(input));
    if (StartsStretch(input.time.eFFlags)) line_.captions.EndFilm();
    line_.captions.Push(input.frame);
    soundRest_.reset();
    const bool isLast = input.time.eFFlags & eZFF_Last;
    const HRESULT hr = SendBlocks(input, isLast);
    if (isLast) return hr;
    soundRest_ = std::make_unique<KeptInput>(input);
    uint32_t& flags = soundRest_->input.time.eFFlags;
    flags = WithoutBreak(flags);
    return hr;
}

void CActiveAVConverter::State::SendSoundRest() {
    if (std::unique_ptr<KeptInput> rest = std::move(soundRest_)) SendBlocks(rest->Get(), true);
}

// isEnd: no more sound follows.
HRESULT CActiveAVConverter::State::SendBlocks(const Input& input, bool isEnd) {
    uint32_t flags = input.time.eFFlags & ~eZFF_Last;
    auto& [blocks, format, length] = *soundOnly_;
    if (isEnd) blocks.End();
    HRESULT hr = S_OK;
    for (;;) {
        const int32_t samples = feeder->sound.NextSamples(format.audProps, length);
        if (!blocks.Has(isEnd ? 1 : samples)) break;
        ComPtr<IZFFrame_I> frame;
        Z_TIME time = input.time;
        if (FAILED(FactoryCreateFrameFromMem(format, nullptr, 0, nullptr, frame.Put())) ||
            !blocks.Take(samples, length, frame.Get(), &time))
            return E_OUTOFMEMORY;
        SetNodeAttribute(Statistics(), "audio.buffer_msec", blocks.Milliseconds());
        if (feeder->TakeBreakMark() || std::exchange(line_.breakNext, false)) flags = WithBreak(flags);
        if ((input.time.eFFlags & eZFF_Last) && !blocks.Has(1)) flags |= eZFF_Last;
        time.eFFlags = flags;
        frame->FrameAVPropsSet(&format);
        frame->FrameTimeSet(&time);
        FilmMarks marks = input.Marks();
        marks.isAtSpeed |= SoundSpeed(input) != 1 || (time.eFFlags & eZFF_Reverse);
        if (marks.isAtSpeed) marks.time = input.TimeInFilm();
        marks.Attach(frame.Get());
        line_.captions.Take().Attach(frame.Get());
        feeder->sound.JoinSilence(time.eFFlags, input.isFeed, input.standsIn, format.audProps, frame.Get());
        if (ComPtr<IZFFrame> meters = frame.As<IZFFrame>()) meters->ZFAudioGain(nullptr, 0, 0);
        if (hr = owner_.OutputFrame(input.channel, input.sender, frame.Get()); FAILED(hr)) return hr;
        feeder->sound.CountSamples(format.audProps, length);
        flags = WithoutBreak(flags);
    }
    if (StartsStretch(flags)) line_.breakNext = true;    // the sound was too short for a frame
    return hr;
}

HRESULT CActiveAVConverter::State::SendFrame(Input& input) {
    soundRest_.reset();
    line_.captions.Clear();
    Z_AV_PROPS& output = input.output;
    ComPtr<IZFFrame_I> frame(input.frame);
    if (IsDisabled(output)) {
        constexpr auto kAllButPicture = static_cast<eZFrameClone>(eZFC_Reference & ~eZFC_VideoRef);
        if (HRESULT hr = CloneFrame(input.frame, frame.Put(), kAllButPicture); FAILED(hr)) return hr;
        output.vidProps = {};
    }
    if (!IsVideoPropsDefined(&input.props.vidProps) && IsVideoPropsDefined(&output.vidProps)) {    // black
        Z_AV_PROPS props{};
        props.vidProps = output.vidProps;
        if (HRESULT hr = FactoryCreateFrameFromMem(props, nullptr, 0, nullptr, frame.Put()); FAILED(hr)) return hr;
        frame->FrameAudioSet_I(input.audioBytes, input.audio);
    }
    line_.breakNext = false;
    // A repeat in a pause says how long its sound is.
    const bool isSteady = HasSteadyRate();
    if (isSteady && IsPauseRepeat(input.time.eFFlags))
        input.time.rtEndTime = input.time.rtStartTime + FpsToFrameDuration(output.vidProps.dblRate, kFallbackDuration);
    feeder->sound.Convert(input, input.seam, isSteady, frame.Get(), &output, input.statistics);
    if (HasAttachedObject(frame.Get())) {
        output.vidProps.fccType = input.props.vidProps.fccType;
        output.vidProps.nRowBytes = 0;
    }
    frame->FrameAVPropsSet(&output);
    if (feeder->TakeBreakMark()) input.time.eFFlags = WithBreak(input.time.eFFlags);
    frame->FrameTimeSet(&input.time);
    feeder->sound.JoinSilence(input.time.eFFlags, input.isFeed, input.standsIn, output.audProps, frame.Get());
    const HRESULT hr = owner_.OutputFrame(input.channel, input.sender, frame.Get());
    if (FAILED(hr)) feeder->sound.PutBack();
    return hr;
}

// ---- CActiveAVConverter ----

CActiveAVConverter::CActiveAVConverter(ConverterOwner& owner, Player player) : owner_(owner), player_(player) {}

CActiveAVConverter::~CActiveAVConverter() { StopOutputThread(); }

HRESULT CActiveAVConverter::ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame,
                                                  TakenBack* takenBack) {
    const bool isFirst = !state_.Made();
    State& state = state_.Get(owner_, player_);
    if (isFirst) state.feeder->Wake();    // the owner may just have stopped
    return state.ConvertAndOutputFrame(channel, sender, frame, takenBack);
}

bool CActiveAVConverter::Flush(uint32_t flags) {
    State* state = state_.Made();
    if (!state) return false;
    OutputFeeder& feeder = *state->feeder;
    if (flags != 0) state->DropWaiting();
    const std::optional<Mode> mode = feeder.RunningMode();
    if (mode || flags == 0) feeder.SetFlushing(flags != 0);
    return mode == Mode::Steady;
}

void CActiveAVConverter::EndStretch() {
    State* state = state_.Made();
    if (!state) return;
    state->DropWaiting();
    if (state->feeder->RunningMode().value_or(Mode::Direct) != Mode::Direct) state->feeder->Release();
}

bool CActiveAVConverter::StopOutputThread() {
    State* state = state_.Made();
    return state && state->feeder->Stop();
}
bool CActiveAVConverter::IsRunning() {
    State* state = state_.Made();
    return state && state->feeder->RunningMode();
}
void CActiveAVConverter::Wake() {
    if (State* state = state_.Made()) state->feeder->Wake();
}
void CActiveAVConverter::MarkShown() {
    if (State* state = state_.Made()) state->feeder->MarkShown();
}
void CActiveAVConverter::Finish() {
    if (State* state = state_.Made()) state->Finish();
}
void CActiveAVConverter::FinishBeforeMix() {
    if (State* state = state_.Made()) state->FinishBeforeMix();
}
void CActiveAVConverter::WaitShown() {
    if (State* state = state_.Made()) state->feeder->WaitShown();
}

int64_t CActiveAVConverter::MadeUpSound() {
    State* state = state_.Made();
    return state ? state->feeder->sound.MadeUp() : 0;
}

bool CActiveAVConverter::StandsInSilence() {
    State* state = state_.Made();
    return state && state->feeder->sound.StandsInSilence();
}

}    // namespace nolvaret
