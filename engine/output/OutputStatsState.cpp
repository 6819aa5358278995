/*
 * Turns the frames that go out into counters, averages and texts in one property node.
 * StatsCollect holds lock_ throughout, finds the node, reads the frame into a Sample and passes it
 * through a row of steps that write as they go. The order matters: the flags may clear
 * run_.previous, the gaps compare with it and set syncClock_, the totals look at it once more, and
 * then the frame takes its place. Reset starts a new run, on request or when the picture or sound
 * rate changes.
 */
#include "output/OutputStatsState.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <string>

#include "formats/AudioProps.h"
#include "formats/FormatText.h"
#include "formats/FrameDuration.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Timecode.h"
#include "output/FrameTimes.h"
#include "output/OutputOptions.h"
#include "platform/system/LocalTime.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

// "reset" has to be among these: StatsCollect looks at it for each frame, and a request that
// stayed set would start a new run every time.
constexpr std::string_view kRemovedAtReset[] = {"live",          "video",      "audio",       "reset",
                                                "video.missed",  "vt_sync",    "av_sync",     "audio_time",
                                                "audio_samples", "video_time", "video_frames"};

constexpr int64_t kMaxTimeGap = 100 * kMillisecond;

double ToMs(double time) { return time / kMillisecond; }
double ToMs(int64_t time) { return static_cast<double>(time) / kMillisecond; }

// Where the last `length` zero bytes in a row begin; -1: nowhere.
int32_t FindLastZeros(const uint8_t* data, int32_t size, int32_t length) {
    // Goes from the back and skips what can't match. With 8 bytes, a length of 4 and one sounding
    // byte at 5, the window 4 to 7 moves the end to 5, and the window 1 to 4 gives 1.
    for (int32_t end = size; end >= length;) {
        const uint8_t* begin = data + end - length;
        const uint8_t* sounding = std::find_if(begin, data + end, [](uint8_t byte) { return byte != 0; });
        if (sounding == data + end) return end - length;
        end = static_cast<int32_t>(sounding - data);    // no run reaches over this byte
    }
    return -1;
}

std::string_view StreamWord(eZFMediaType type) {
    switch (static_cast<int>(type)) {
        case 1:
            return "video";
        case 2:
            return "audio";
        case 4:
            return "sub";
        case 8:
            return "data";
        default:
            return "";
    }
}

// Compressed data that travels with a frame.
void CountPacket(const XMLParse::XMLNodePtr& node, IUnknown* object) {
    ComPtr<IZFPacket> packet = QueryFor<IZFPacket>(object);
    if (!packet) return;
    // Both start as zeros, so a call that fills nothing in leads to the return below and counts no
    // packet.
    Z_PACKET_INFO info{};
    Z_STREAM_INFO stream{};
    packet->PacketInfoGet(&info);
    packet->PacketStreamInfoGet(&stream);
    const std::string tag = ToUtf8(stream.bsCodecNameOrTag);
    // The string is freed here, ahead of the early return, so that packets that aren't counted
    // don't leak it. `tag` has its own copy.
    SysFreeString(stream.bsCodecNameOrTag);
    if (!stream.eMediaType || info.cbPacketData < 1) return;

    const std::string type(StreamWord(stream.eMediaType));
    node->ChangeAttribute("packets." + type, XMLParse::ValueType::Int, true, [](uint64_t count) { return count + 1; });
    node->ChangeAttribute("packets.bytes_" + type, XMLParse::ValueType::Int64, true,
                          [&](uint64_t bytes) { return bytes + info.cbPacketData; });
    if (!tag.empty()) node->SetAttributeT("packets.tag_" + type, tag);
}

void WriteAttachedObjects(const XMLParse::XMLNodePtr& node, IZFFrame_I* frame) {
    ComPtr<IZFSideData> attached = QueryFor<IZFSideData>(frame);
    if (!attached) return;
    for (int32_t index = 0;; ++index) {
        BStr name;
        ComPtr<IUnknown> object;
        // The number of objects isn't asked for; the first index that fails or gives no object
        // ends the list.
        if (FAILED(attached->ZFObjGetByIndex(index, name.Put(), object.Put(), 0)) || !object) return;
        bool isFrame = false;
        const Z_AV_PROPS props = FrameAVPropsGet(object.Get(), nullptr, nullptr, nullptr, &isFrame);
        const std::string video = name.Utf8() + ".video", audio = name.Utf8() + ".audio";
        // An object may keep its name and lose its picture or sound. The text of an earlier frame
        // is removed then, or it would go on describing something that isn't there.
        if (IsVideoPropsDefined(&props.vidProps))
            node->SetAttributeT(video, VideoPropsText(&props.vidProps));
        else
            node->RemoveAttribute(video);
        if (AudioPropsIsValid(&props.audProps))
            node->SetAttributeT(audio, AudioPropsToText(&props.audProps));
        else
            node->RemoveAttribute(audio);
        if (!isFrame) CountPacket(node, object.Get());
    }
}

bool IsNextTimecode(const Z_TIMECODE& previous, Z_TIMECODE timecode) {
    // At 25 frames a second 23:59:59:24 is frame 2,159,999, so 2,160,000 is expected. 0:00:00:00
    // gives 0, and 2,160,000 once it has 24 hours added. `timecode` is a copy, so the caller's
    // stays as it is.
    const int64_t next = int64_t{TimecodeToFrames(previous, 0)} + 1;
    if (TimecodeToFrames(timecode, 0) == next) return true;
    timecode.nHours += 24;    // at midnight
    return TimecodeToFrames(timecode, 0) == next;
}

// The stamps on frames count from 1601.
int64_t SystemTime() {
    constexpr int64_t kUnixEpoch = 116'444'736'000'000'000;
    // Nanoseconds since 1970 become units of 100 ns, and the constant moves them to 1601. One
    // second into 1970 gives 116,444,736,010,000,000.
    return WallNow().time_since_epoch().count() / 100 + kUnixEpoch;
}

}    // namespace

// `node` is a view of path_, so a set of handles is good only as long as that text stays
// unchanged; FindNode makes a new set with each new path. `cleared` points at members of the same
// object, which therefore must not be copied or moved.
struct OutputStatsState::Handles {
    Handles(PropertyTree& tree, std::string_view node) : tree(tree), node(node) {}

    enum AtReset { Clears, Stays };
    struct Counter : Bound<int32_t> {
        Counter(Handles& all, std::string_view name, AtReset atReset = Clears)
            : Bound(all.tree, Undeclared<int32_t>{name}, all.node) {
            if (atReset == Clears) all.cleared.push_back(this);
        }
        void Count() { Set(Get() + 1); }
    };
    struct Value : Bound<double> {
        Value(Handles& all, std::string_view name) : Bound(all.tree, Undeclared<double>{name}, all.node) {}
    };

    PropertyTree& tree;
    const std::string_view node;
    // Has to be declared ahead of the counters: members are built in the order of their
    // declaration, and the counters add themselves here while they are built.
    std::vector<Counter*> cleared;

    Counter breaks{*this, "breaks"}, dups{*this, "dups"}, pauses{*this, "pauses"}, skipped{*this, "skipped"};
    Counter added{*this, "added"}, timecodeBreaks{*this, "tc_breaks"}, audioBreaks{*this, "audio_breaks"};
    Counter timeBreaks{*this, "time_breaks"}, over200{*this, "time_over_200"}, over166{*this, "time_over_166"};
    Counter over133{*this, "time_over_133"}, less50{*this, "time_less_50"};
    // These two aren't in `cleared`, so they go on counting over resets.
    Counter hardwareBreaks{*this, "hw_breaks", Stays}, delayX4{*this, "delay_x4", Stays};

    Value videoTime{*this, "video_time"}, audioTime{*this, "audio_time"}, statPerf{*this, "stat_perf"};
    Value avSync{*this, "av_sync"}, vtSync{*this, "vt_sync"}, vhSync{*this, "vh_sync"};
    Value fpsAverage{*this, "fps_avg"}, fpsDesired{*this, "fps_desired"}, jitter{*this, "jitter"};
    Value longest{*this, "max_time"}, shortest{*this, "min_time"};
    Value syncAverage{*this, "avg_sync_offset"}, syncDeviation{*this, "stddev_sync_offset"};
    Value syncMost{*this, "max_time_offset"}, syncLeast{*this, "min_time_offset"};
    Value delayAverage{*this, "delay_avg"}, delayDeviation{*this, "delay_stddev"};
    Value delayLeast{*this, "delay_min"}, delayMost{*this, "delay_max"};

    Bound<bool> reset{tree, Undeclared<bool>{"reset"}, node};
    Bound<int64_t> frames{tree, Undeclared<int64_t>{"video_frames"}, node};
    Bound<int64_t> samples{tree, Undeclared<int64_t>{"audio_samples"}, node};
};

// One frame's values, read once and handed to the steps. A `hardwareTime` below 0 and a `created`
// of 0 mean that the frame has no such stamp.
struct OutputStatsState::Sample {
    FrameContent frame;
    int32_t audioSamples;
    int64_t hardwareTime, created;
};

OutputStatsState::OutputStatsState(PropertyTree& tree) : tree_(tree) {
    nodePath_.Bind(tree, WithoutDeclaring(output_options::kStatistics), "object");
}

// Stands here because the unique_ptr can delete Handles only where that type is complete.
OutputStatsState::~OutputStatsState() = default;

bool OutputStatsState::FindNode() {
    // path_ takes the new text before the handles are made, since they look into it. The node
    // itself is fetched on each call. True means that both node_ and handles_ can be used; the
    // other private methods rely on that.
    if (std::string path = nodePath_.Get(); path != path_) {
        path_ = std::move(path);
        handles_ = path_.empty() ? nullptr : std::make_unique<Handles>(tree_, path_);
    }
    node_ = path_.empty() ? nullptr : tree_.GetPropsNode(path_);
    return node_ != nullptr;
}

void OutputStatsState::StatsReset() {
    Hold hold(lock_);
    if (FindNode()) Reset();
}

void OutputStatsState::Reset() {
    // Leaves no previous frame and no arrival time, so the next frame is compared with nothing.
    // silent_ and the last format with its texts aren't part of the run and stay.
    run_ = {};
    syncClock_.SetTime(0);
    arrivalClock_.SetTime(0);
    for (ZAverageCalc* window : {&intervals_, &syncOffsets_, &delays_, &starts_}) window->Reset();

    IncrementNodeAttribute(node_, "reset_counter");
    node_->RemoveAttributes(kRemovedAtReset);
    node_->SetAttributeT("live", false);
    bool overflows = false;
    GetNodeAttribute(node_, "buffer.overflow", 0, &overflows);
    if (overflows) node_->SetAttributeT("buffer.overflow", 0);
    for (Handles::Counter* counter : handles_->cleared) counter->Set(0);
}

void OutputStatsState::StatsCollect(IZFFrame_I* frame) {
    Hold hold(lock_);
    if (!FindNode()) return;
    ZClock duration;
    Sample sample{};
    sample.frame.Read(frame);
    const Z_AV_PROPS& props = sample.frame.props;
    sample.audioSamples = static_cast<int32_t>(AudioPropsBytesToSamples(&props.audProps, sample.frame.audioBytes));
    sample.hardwareTime = SideDataGet(frame, "hwtm").value;
    sample.created = SideDataGet(frame, "crtm").value;

    // Rates less than 0.01 apart count as the same: 29.97 and 29.97003 go on in one run, 29.97 and
    // 30 don't. A new picture size alone doesn't end a run. This has to come before WriteFormat,
    // which overwrites the format compared with here.
    const bool otherRate = std::abs(video_.dblRate - props.vidProps.dblRate) >= 0.01 ||
                           audio_.nSamplesPerSec != props.audProps.nSamplesPerSec;
    if (otherRate || handles_->reset.Get()) Reset();

    CountSilence(sample);
    WriteFormat(sample);
    WriteAttachedObjects(node_, frame);
    CountFlags(sample);
    CountGaps(sample);
    const int64_t start = CountTotals(sample);
    // Above 0 when the frame goes out ahead of its time: a start of 400 ms while the clock reads
    // 390 ms gives 10 ms. CountGaps must have set the clock by now.
    const int64_t syncOffset = sample.frame.time.rtStartTime - syncClock_.GetTime();
    handles_->vtSync.Set(ToMs(syncOffset));
    run_.previous = sample.frame.time;
    CountHardwareGaps(sample);
    StatsTimingReport(start, syncOffset, sample.created ? SystemTime() - sample.created : kNoTime);
    handles_->statPerf.Set(ToMs(duration.GetTime()));
}

void OutputStatsState::CountSilence(const Sample& sample) {
    const FrameContent& frame = sample.frame;
    // Four samples of zeros make a gap, or fewer if the frame is shorter than that. In 16-bit
    // stereo that is a run of 16 bytes.
    const auto run =
        static_cast<int32_t>(AudioPropsSamplesToBytes(&frame.props.audProps, std::min(sample.audioSamples, 4)));
    const int32_t zeros = run > 0 && frame.audio ? FindLastZeros(frame.audio, frame.audioBytes, run) : -1;
    if (zeros < 0) {
        silent_ = false;
    } else if (silent_) {
        // While it is silent, only a buffer of zeros from end to end keeps it so. A long silence
        // is thus counted once, where it began.
        silent_ = FindLastZeros(frame.audio, frame.audioBytes, frame.audioBytes) == 0;
    } else {
        handles_->audioBreaks.Count();
        // Silence goes on into the next frame only if the run found is the very end: 7,664 in a
        // buffer of 7,680 bytes with a run of 16. A gap in the middle is counted, but the sound
        // has come back.
        silent_ = zeros == frame.audioBytes - run;
    }
}

void OutputStatsState::WriteFormat(const Sample& sample) {
    const Z_AV_PROPS& props = sample.frame.props;
    // The texts are made again only when a byte of the format differs, and not for each frame. The
    // format kept here also gives CountLateness its frame rate.
    if (videoText_.empty() || std::memcmp(&video_, &props.vidProps, sizeof props.vidProps) != 0)
        videoText_ = VideoPropsText(&props.vidProps);
    if (audioText_.empty() || std::memcmp(&audio_, &props.audProps, sizeof props.audProps) != 0)
        audioText_ = AudioPropsToText(&props.audProps);
    video_ = props.vidProps;
    audio_ = props.audProps;
    SetNodeAttributeElapsed(node_, "elapsed", 0, true, 1);
    const bool live = sample.frame.time.eFFlags & eZFF_Live;
    node_->SetAttributeT("live", !live ? "false" : props.bLocked ? "locked" : "true");
    node_->SetAttributeT("video", videoText_);
    node_->SetAttributeT("audio", audioText_);
}

void OutputStatsState::CountFlags(const Sample& sample) {
    const uint32_t flags = sample.frame.time.eFFlags;
    // A frame is counted under one heading at most, the first that fits. Clearing the previous
    // frame makes CountGaps take this one for a first: the clock is set anew and the jump isn't a
    // time break.
    if (StartsStretch(flags)) {
        handles_->breaks.Count();
        run_.previous = {};
    } else if (IsDuplicate(flags)) {
        handles_->dups.Count();
    } else if (IsPauseRepeat(flags)) {
        handles_->pauses.Count();
    } else if (flags & eZFF_SkippedFrame) {
        handles_->skipped.Count();
    } else if (flags & eZFF_AddedFrame) {
        handles_->added.Count();
    }
}

void OutputStatsState::CountGaps(const Sample& sample) {
    const Z_TIME& time = sample.frame.time;
    if (IsValidTimecode(run_.previous.tcFrame) && IsValidTimecode(time.tcFrame) &&
        !IsNextTimecode(run_.previous.tcFrame, time.tcFrame))
        handles_->timecodeBreaks.Count();
    const bool isFirst = run_.previous.rtStartTime < 1 && run_.previous.rtEndTime == run_.previous.rtStartTime;
    // During a pause the clock runs on while the repeats keep their time. Without setting it
    // again, the length of the pause would stay in every later offset.
    if (isFirst || IsPauseRepeat(run_.previous.eFFlags)) syncClock_.SetTime(time.rtStartTime);
    // The times have to meet exactly: after a frame that ends at 400,000, a start at 400,001 is
    // already a break.
    if (!isFirst && run_.previous.rtEndTime != time.rtStartTime) handles_->timeBreaks.Count();
}

int64_t OutputStatsState::CountTotals(const Sample& sample) {
    const Z_AV_PROPS& props = sample.frame.props;
    Z_TIME time = sample.frame.time;
    // The first frame after a pause has the time of its repeats, which have moved the timeline on.
    if (IsPauseRepeat(run_.previous.eFFlags)) time.eFFlags |= eZFF_Break;
    const Z_TIME output = RebaseFrameTime(run_.timeline, &props.vidProps, time, kMaxTimeGap);
    handles_->frames.Set(++run_.frames);
    handles_->videoTime.Set(ToSeconds(output.rtEndTime));
    handles_->samples.Set(run_.samples += sample.audioSamples);
    const bool sounds = AudioPropsIsValid(&props.audProps) && props.audProps.nSamplesPerSec >= 1;
    // One division serves the whole run because another sample rate starts a new one.
    const double audioTime = sounds ? static_cast<double>(run_.samples) / props.audProps.nSamplesPerSec : 0;
    handles_->audioTime.Set(audioTime);
    // Above 0 when there has been more sound than picture. After 100 frames at 25 a second,
    // 191,040 samples at 48 kHz make 3,980 ms against 4,000, so -20.
    handles_->avSync.Set(audioTime * 1000 - ToMs(output.rtEndTime));
    return output.rtStartTime;
}

void OutputStatsState::CountHardwareGaps(const Sample& sample) {
    if (sample.hardwareTime < 0) return;
    const Z_TIME& time = sample.frame.time;
    handles_->vhSync.Set(ToMs(time.rtStartTime - sample.hardwareTime));
    // The limit is 1.9 frames: 76 ms at 25 frames a second, so a step of 80 ms counts and the
    // usual 40 ms doesn't. A frame without a stamp leaves the last one in place, and the next
    // stamp is measured from there.
    if (run_.hardwareTime != kNoTime &&
        sample.hardwareTime - run_.hardwareTime > (time.rtEndTime - time.rtStartTime) * 19 / 10)
        handles_->hardwareBreaks.Count();
    run_.hardwareTime = sample.hardwareTime;
}

void OutputStatsState::StatsTimingReport(int64_t start, int64_t syncOffset, int64_t delay) {
    const int64_t now = arrivalClock_.GetTime(), last = std::exchange(run_.arrival, now);
    starts_.Add(static_cast<double>(start));
    // The first frame of a run has no interval yet, but its start is already in starts_. Past this
    // line there are at least two starts, so the division by count - 1 below can't be by zero.
    if (last == kNoTime) return;

    using Value = Handles::Value;
    auto write = [](const ZAverageCalc::Stats& stats, Value* mean, Value& deviation, Value& most, Value& least) {
        if (mean) mean->Set(ToMs(stats.mean));
        deviation.Set(ToMs(stats.deviation));
        most.Set(ToMs(stats.maximum));
        least.Set(ToMs(stats.minimum));
    };
    Handles& to = *handles_;
    intervals_.Add(static_cast<double>(now - last));
    syncOffsets_.Add(static_cast<double>(syncOffset));
    if (ZAverageCalc::Stats stats = intervals_.ComputeStats(); stats.count > 1) {
        handles_->fpsAverage.Set(stats.mean > 0 ? kSecond / stats.mean : -1);
        // The mean interval has no value of its own, as fps_avg already tells it: a mean of
        // 400,000 gives 25.
        write(stats, nullptr, to.jitter, to.longest, to.shortest);
        CountLateness(now - last);
        write(syncOffsets_.ComputeStats(), &to.syncAverage, to.syncDeviation, to.syncMost, to.syncLeast);
    }
    if (delay >= 0) {
        delays_.Add(static_cast<double>(delay));
        if (ZAverageCalc::Stats stats = delays_.ComputeStats(); stats.count > 1) {
            write(stats, &to.delayAverage, to.delayDeviation, to.delayMost, to.delayLeast);
            // The mean includes this delay, so it needs enough others to stand out. After 16
            // delays of 10 ms, one of 100 ms makes the mean 15.3, and 100 is over 61.2.
            if (stats.count > 16 && static_cast<double>(delay) > 4 * stats.mean) handles_->delayX4.Count();
        }
    }
    const ZAverageCalc::Range range = starts_.GetRange();
    // The mean distance of the starts on the continuous timeline, whatever the arrival times were:
    // 11 starts from 0 to 4,000,000 give 400,000, which is 25 frames a second.
    const int64_t step = (range.last - range.first) / (range.count - 1);
    handles_->fpsDesired.Set(step > 0 ? static_cast<double>(kSecond) / static_cast<double>(step) : -1);
}

void OutputStatsState::CountLateness(int64_t interval) {
    const int64_t frame = FpsToFrameDuration(video_.dblRate, 0);
    auto times = [frame](double factor) { return RoundToInt64(factor * static_cast<double>(frame)); };
    // The widest limit comes first, so an interval is counted once. With frames of 40 ms the
    // limits are 80, about 66.7 and about 53.3 ms, and 20 ms or less counts as short; what lies
    // between 20 and 53.3 isn't counted.
    if (interval >= 2 * frame)
        handles_->over200.Count();
    else if (interval >= times(1.66666))
        handles_->over166.Count();
    else if (interval >= times(1.3333))
        handles_->over133.Count();
    else if (interval <= frame / 2)
        handles_->less50.Count();
}

}    // namespace nolvaret
