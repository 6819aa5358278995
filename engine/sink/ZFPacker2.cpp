/*
 * Evens out live pictures that come at irregular times. PutVideo queues them on the streaming
 * thread, and once more than the minimum are waiting it starts a run and wakes the worker. For
 * each period the worker sleeps until it is due, takes the front picture or repeats the last,
 * stamps time, rate and sound on it and hands it to the client. Both sides share the queue under
 * lock_, and another rate ends the run.
 */
#include "sink/ZFPacker2.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "formats/AudioProps.h"
#include "formats/FormatText.h"
#include "formats/FrameDuration.h"
#include "formats/FrameProps.h"
#include "foundation/FrameRuntime.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

constexpr Option<double> kBufferMin{"packer.buffer_min", 10.0, 0.0};     // ms
constexpr Option<double> kBufferMax{"packer.buffer_max", 100.0, 0.0};    // ms; its fraction sets the phase of a run
constexpr Undeclared<bool> kRepeats{"packer.dup_frames", true};
constexpr std::string_view kSync = "packer.sync";    // true: start on the grid of all sinks; 2: and ignore requests
constexpr std::string_view kSyncPoint = "packer.sync_point";    // process-wide

constexpr std::string_view kQueued = "packer.vid_frames", kRepeated = "packer.dup_out", kSkipped = "packer.skip_in";

constexpr int64_t kLeastSound = 20 * kMillisecond, kSoundBeyondPictures = 30 * kMillisecond;
constexpr int64_t kShortestSleep = kMillisecond / 2;
constexpr double kSlowestRate = 10.0;

// The clock that the sinks of a process share.
int64_t SyncTime() { return std::chrono::steady_clock::now().time_since_epoch() / ToDuration(1); }

int64_t SyncPoint() {
    const SideData point = SideDataGet(nullptr, kSyncPoint);
    return point ? point.value : 0;
}

double FrameDurationGet(IZFFrame& frame) {
    const Z_TIME time = FrameTimeGet(&frame);
    const double rate = FrameAVPropsGet(&frame).vidProps.dblRate;
    const double duration = FrameDurationFromRate(rate, double(time.rtEndTime - time.rtStartTime));
    return duration > 0 ? duration : kSecond / 25.0;
}

// Rounds towards zero: with 40 ms pictures, limits of 10 and 100 ms give 0 and 2 frames. NaN is
// caught first because clamp lets it through and its cast is undefined. The clamp leaves room for
// the caller's minFrames + 1.
int32_t WholeFrames(double milliseconds, double duration) {
    const double frames = milliseconds * kMillisecond / duration;
    return std::isnan(frames) ? 0 : static_cast<int32_t>(std::clamp(frames, -1e9, 1e9));
}

void AddFlag(IZFFrame& frame, uint32_t flag) {
    Z_TIME time = FrameTimeGet(&frame);
    time.eFFlags |= flag;
    frame.ZFTimeSet(&time);
}

}    // namespace

// The limits are only declared once the packer is used.
ZFPacker2::ZFPacker2(PropertyTree& tree, Deliver deliver)
    : tree_(tree),
      deliver_(std::move(deliver)),
      bufferMinMs_(tree, WithoutDeclaring(kBufferMin)),
      bufferMaxMs_(tree, WithoutDeclaring(kBufferMax)),
      repeats_(tree, kRepeats),
      sound_(tree) {}

void ZFPacker2::Open() {
    for (const Option<double>& option : {kBufferMin, kBufferMax})
        SetNodeAttribute(tree_.FindPropsNode(), option.path, option.declared, true, true);
    const double minimum = bufferMinMs_.Get() * kMillisecond, maximum = bufferMaxMs_.Get() * kMillisecond;
    // Limits of 10 and 100 ms become 20 and 130 ms of sound.
    sound_.SetLimits(std::max(RoundToInt64(minimum), kLeastSound), RoundToInt64(maximum + kSoundBeyondPictures));
    Hold hold(lock_);
    isOpen_ = true;
}

// A picture may still be on its way in, and must not start the worker again.
void ZFPacker2::Close() {
    {
        Hold hold(lock_);
        isOpen_ = false;
    }
    ResetVideo();
}

void ZFPacker2::ResetVideo() {
    // The worker is stopped without holding lock_, which it may be waiting for in TakeFrame; with
    // the lock held here, the two would wait for each other. The emptied run_ makes a later
    // PutVideo start a new run.
    worker_.Stop();
    sound_.ResetAudio();
    Hold hold(lock_);
    queue_.clear();
    run_ = {};
    skipped_ = repeated_ = 0;
    const XMLParse::XMLNodePtr stats = tree_.FindPropsNode("stat");
    for (std::string_view name : {kQueued, kRepeated, kSkipped}) RemoveNodeAttribute(stats, name);
}

// ---- The streaming thread ----

HRESULT ZFPacker2::PutVideo(IUnknown* object) {
    const ComPtr<IZFFrame> frame = QueryFor<IZFFrame>(object);
    if (!frame) return E_POINTER;
    SetNodeAttributeElapsed(Stats(), "latest_video");
    const double duration = FrameDurationGet(*frame), rate = ChooseRate(kSecond / duration);
    if (rate <= 0) return E_INVALIDARG;
    const int32_t minFrames = WholeFrames(bufferMinMs_.Get(), duration);
    const int32_t maxFrames = std::max(WholeFrames(bufferMaxMs_.Get(), duration), minFrames + 1);
    MeasureInput(minFrames, maxFrames);

    Hold hold(lock_);
    if (!isOpen_) return S_FALSE;
    // The drop comes before the push, so the new picture is kept. With limits 0 and 2, a picture
    // that finds two waiting pushes both out and is then alone in the queue.
    if (std::ssize(queue_) >= maxFrames) DropOverflow(minFrames, *frame);
    SetNodeAttribute(Stats(), kQueued, static_cast<int32_t>(queue_.size()));
    queue_.push_back({frame, clock_.GetTime()});
    if (std::ssize(queue_) <= minFrames) return S_OK;
    if (run_.duration == 0) Start(*frame, rate);
    worker_.Signal();
    return S_OK;
}

// Another rate ends the run. A very slow picture is taken for a late one of the run; without a run it has no rate.
double ZFPacker2::ChooseRate(double frameRate) {
    // Only the read needs the lock. It is released before ResetVideo, which takes it again and
    // waits for the worker.
    Hold hold(lock_);
    const double running = run_.rate;
    hold.unlock();
    if (frameRate <= kSlowestRate) return running;
    // The tolerance absorbs small differences in the rate, yet 29.97 against 30 differs by 0.03
    // and ends the run.
    if (running > 0 && std::abs(running - frameRate) >= 0.01) ResetVideo();
    return frameRate;
}

void ZFPacker2::MeasureInput(int32_t minFrames, int32_t maxFrames) {
    inputIntervals_.TimeStatsAddInterval();
    const XMLParse::XMLNodePtr stats = Stats();
    SetNodeAttribute(stats, "packer.video_min", minFrames);
    SetNodeAttribute(stats, "packer.video_max", maxFrames);
    SetNodeAttribute(stats, "packer.vid_input", FormatTimingStats(inputIntervals_, true));
    SetNodeAttribute(stats, "packer.input_fps", TimeStatsGetRate(inputIntervals_, true));
}

void ZFPacker2::DropOverflow(int32_t minFrames, IZFFrame& next) {
    // The bound at 0 matters for a negative minimum, which would otherwise pop from an empty
    // queue.
    for (; std::ssize(queue_) > std::max(minFrames, 0); ++skipped_) queue_.pop_front();
    SetNodeAttribute(Stats(), kSkipped, skipped_);
    AddFlag(next, eZFF_SkippedFrame);
}

void ZFPacker2::Start(IZFFrame& frame, double rate) {
    const Run run{rate, FrameDurationFromRate(rate, 0), FrameTimeGet(&frame).rtStartTime,
                  FrameAVPropsGet(&frame).vidProps.eInterlace};
    skipped_ = repeated_ = 0;
    // Put times move along when the clock goes back to 0: 500 with the clock at 520 becomes -20,
    // so the 20 already waited still count.
    const int64_t before = clock_.GetTime();
    clock_.SetTime(0);
    for (Queued& queued : queue_) queued.putTime -= before;
    // Without a thread the next picture tries again.
    if (SUCCEEDED(worker_.Start("sink packer", [this, run](ThreadControl& thread) { WorkerThread(thread, run); })))
        run_ = run;
}

// ---- The worker ----

void ZFPacker2::WorkerThread(ThreadControl& thread, const Run& run) {
    UsePreciseWaits();
    const Deliver deliver = deliver_;    // the packer may end inside the call
    int64_t lastIndex = -1, putTime = 0;
    while (thread.Wait()) {
        Period period;
        period.index = WaitForPeriod(thread, run, lastIndex);
        if (!thread.Runs()) return;
        TakeFrame(&period, &putTime);
        // Without a frame lastIndex stays, so the next frame sent shows the gap and is flagged as
        // following a skip.
        if (period.frame) {
            Stamp(period, run, lastIndex);
            lastIndex = period.index;
            thread.WakeEvent().Set();    // only a period without a frame waits for the next put
        }
        outputIntervals_.TimeStatsAddInterval();
        SetNodeAttribute(Stats(), "packer.vid_delay", double(clock_.GetTime() - putTime) / kMillisecond);
        SetNodeAttribute(Stats(), "packer.output", FormatTimingStats(outputIntervals_, true));
        // This comes last in the loop because the client may destroy the packer here: up to the
        // next Wait no member is touched.
        if (period.frame) deliver(period.frame.Get());
    }
}

// Returns the index of the period that has begun. A worker that is late jumps to the period that is due.
int64_t ZFPacker2::WaitForPeriod(ThreadControl& thread, const Run& run, int64_t lastIndex) {
    const int64_t now = clock_.GetTime();
    const double periods = double(now) / run.duration;
    if (lastIndex < 0 && periods < 0.5) {
        if (tree_.Get(kSync, false)) WaitForSyncPoint(thread, run);
        // The first frame leaves at once and all others that much later, which lets the queue fill.
        double whole;
        // A maximum of 100 gives phase 1 and 100.75 gives 0.25: frame 1 is due one period plus
        // that part after frame 0. The floor of 0.1 keeps some slack when the fraction is close to
        // 1.
        const double phase = std::max(0.1, 1 - std::modf(bufferMaxMs_.Get(), &whole));
        clock_.SetTime(-static_cast<int64_t>(run.duration * phase));
        return 0;
    }
    // With 40 ms frames, lastIndex 3 and the clock at 170 ms, 4.25 periods have passed: index 4 is
    // passed over, and the worker sleeps 30 ms until 5. Comparing with lastIndex keeps a worker
    // that wakes slightly early from using an index twice.
    const int64_t index = std::max(static_cast<int64_t>(periods), lastIndex) + 1;
    if (const int64_t wait = run.StartOf(index) - now; wait > kShortestSleep) thread.Sleep(wait);
    return index;
}

void ZFPacker2::WaitForSyncPoint(ThreadControl& thread, const Run& run) {
    int64_t point = SyncPoint();
    if (point <= 0) {
        point = SyncTime();
        SideDataSet(nullptr, kSyncPoint, point);
    }
    // At 12.75 frames past the point the wait is a quarter of a frame. Up to 2 % after a grid line
    // counts as on it, which saves waiting almost a whole frame.
    const double frames = double(SyncTime() - point) / run.duration, part = frames - std::trunc(frames);
    const int64_t wait = part > 0.02 ? RoundToInt64((1 - part) * run.duration) : 0;
    if (wait > kShortestSleep) thread.Sleep(wait);
    SetNodeAttribute(Stats(), "packer.sync_offset", frames);
}

void ZFPacker2::TakeFrame(Period* period, int64_t* putTime) {
    Hold hold(lock_);
    if (queue_.empty()) {
        SetNodeAttribute(Stats(), kRepeated, ++repeated_);
        period->isRepeat = true;
        // The clone doesn't ask for sound, since Stamp attaches that of the new period.
        if (lastFrame_)
            lastFrame_->ZFClone(period->frame.Put(), eZFC_VideoRef | eZFC_Data | eZFC_Objects, eZFCC_Default);
        return;
    }
    // Served before the front is taken, because a request may change which picture that is.
    if (PropsGetIntByName(tree_.FindPropsNode(), kSync, 0) != 2) ServeSyncRequests();
    period->frame = std::move(queue_.front().frame);
    *putTime = queue_.front().putTime;
    queue_.pop_front();
    if (repeats_.Get()) lastFrame_ = period->frame;
    if (TakeRequest("packer.flush_frames")) {
        IncrementNodeAttribute(Stats(), "packer.flush_frames", static_cast<int32_t>(queue_.size()));
        queue_.clear();
    }
    period->queued = std::ssize(queue_);
}

// A controller outside shifts this sink by a frame against the others.
void ZFPacker2::ServeSyncRequests() {
    // One picture must remain, as TakeFrame takes the front right after this. The request is
    // removed before the size is tested, so with a single picture queued it lapses.
    if (TakeRequest("packer.sync_skip_frame") && queue_.size() > 1) {
        queue_.pop_front();
        IncrementNodeAttribute(Stats(), "packer.sync_skip");
    } else if (TakeRequest("packer.sync_dup_frame")) {
        Queued twin{nullptr, queue_.front().putTime};
        if (FAILED(CloneFrame(queue_.front().frame.Get(), twin.frame.Put(), eZFC_Reference))) return;
        AddFlag(*twin.frame, eZFF_AddedFrame);
        queue_.push_front(std::move(twin));
        IncrementNodeAttribute(Stats(), "packer.sync_dup");
    }
}

// A frame that can't take a stamp or its sound still leaves on time.
void ZFPacker2::Stamp(const Period& period, const Run& run, int64_t lastIndex) {
    IZFFrame& frame = *period.frame;
    Z_TIME time = FrameTimeGet(&frame);
    // Both ends come from StartOf, so a frame ends exactly where the next index starts and
    // rounding doesn't add up. At 30000/1001 frames a second the starts are 0, 333667, 667333 and
    // 1001000.
    time.rtStartTime = run.timeBase + run.StartOf(period.index);
    time.rtEndTime = run.timeBase + run.StartOf(period.index + 1);
    if (period.isRepeat)    // a discontinuity was that of its first showing
        time.eFFlags = (time.eFFlags & ~(eZFF_Break | eZFF_SkippedFrame)) | eZFF_AddedFrame;
    else if (period.index != lastIndex + 1)
        time.eFFlags |= eZFF_SkippedFrame;
    frame.ZFTimeSet(&time);

    Z_AV_PROPS props = FrameAVPropsGet(&frame);
    props.vidProps.dblRate = run.rate;
    props.vidProps.eInterlace = run.interlace;
    props.bLocked = 1;
    frame.ZFAVPropsSet(&props, nullptr);
    // The time must be set by now, as it decides which samples the frame gets.
    sound_.AttachAudio(lastIndex < 0, frame);

    props = FrameAVPropsGet(&frame);
    SetNodeAttribute(Stats(), "packer.video", VideoPropsText(&props.vidProps));
    SetNodeAttribute(Stats(), "packer.audio", AudioPropsToText(&props.audProps));
    SideDataSet(&frame, "zfpacker.deq", period.queued);
    // In thousandths of a frame: 12.75 frames past the point gives 12750.
    if (const int64_t point = SyncPoint(); point > 0)
        SideDataSet(&frame, "zfpacker.sync_idx", RoundToInt64(double(SyncTime() - point) / run.duration * 1000));
}

}    // namespace nolvaret
