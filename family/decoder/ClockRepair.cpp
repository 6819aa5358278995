#include "family/decoder/ClockRepair.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kLongestDelay = 3 * kSecond;
constexpr int64_t kMostReordered = 16;    // pictures

void AddTime(AVPacket& packet, int64_t offset) {
    if (packet.pts != AV_NOPTS_VALUE) packet.pts += offset;
    if (packet.dts != AV_NOPTS_VALUE) packet.dts += offset;
}

}    // namespace

void ClockRepair::Open(const Source& source) {
    source_ = source;
    clocks_.clear();
    lines_.clear();
    SetStreams(source.streams);
}

void ClockRepair::SetStreams(const std::vector<int>& clocks) {
    for (size_t i = lines_.size(); i < clocks.size(); ++i) {
        const auto same = std::ranges::find(clocks, clocks[i]);
        const size_t first = same - clocks.begin();
        lines_.push_back({first < i ? lines_[first].clock : &clocks_.emplace_back()});
    }
}

void ClockRepair::Restart(int64_t offset) {
    for (Clock& clock : clocks_) clock = {offset};
    for (Line& line : lines_) line = {line.clock, offset};
}

void ClockRepair::Place(int stream, int64_t offset, int64_t byte) {
    Line& line = lines_[stream];
    line.clock->told = offset;
    if (line.last != kNoTime) return;    // behind a seek it takes that as it is
    line.offset = line.clock->jump = offset;
    line.clock->jumpByte = byte;
}

void ClockRepair::SetTime(int64_t time, int64_t told) {
    Restart(time - told);
    for (Clock& clock : clocks_) clock.latest = time;
    source_.mayJump = true;
}

void ClockRepair::Correct(AVPacket& packet, int stream, int mainStream, AVRational base, bool fileGrows,
                          const Arrival& arrival) {
    const int64_t time = DecodeTime(packet, base);
    if (time == kNoTime) return;
    if (!source_.mayJump) return RemoveImpossible(packet, base, fileGrows);

    Line& line = lines_[stream];
    Clock& clock = *line.clock;
    if (source_.isFeed && clock.latest == kNoTime) BeginBeside(line, time);
    if (line.last == kNoTime) line.firstByte = packet.pos;
    const Line before = line;
    // What a feed has paused for doesn't come before its time: then its clock was set on.
    const bool isEarly = arrival.cameAt != kNoTime && line.ahead != kNoTime &&
                         time + line.offset - arrival.cameAt > line.ahead + kSecond / 2;
    if (source_.onlyMainJumps && stream != mainStream)
        line.offset = lines_[mainStream].offset;
    else    // a webcam in the dark sends a picture a second
        CloseJump(line, time, packet.pos, isEarly ? std::max(kSecond, line.duration) * 5 / 4 : kLongestPause);
    const bool isJoint = line.offset != before.offset && before.last != kNoTime && before.duration > 0;
    if (arrival.isPicture && isJoint && stream == mainStream) {
        const int64_t step = time + line.offset - before.last - clock.aside;
        clock.aside = std::llround(double(step) / double(before.duration)) * before.duration - step;
    }
    // The last pictures before a pause only come out when the next one begins, and say nothing about the distance.
    const int64_t mostBehind = line.last == kNoTime ? kEndOfTime : line.behind + 20 * kMillisecond;
    line.last = time + line.offset;
    const int64_t reached = clock.latest;
    if (!source_.onlyMainJumps || stream == mainStream) clock.latest = std::max(clock.latest, line.last);
    if (before.last == kNoTime && reached != kNoTime)    // the first one had none to lie behind
        for (Line& other : lines_)
            if (&other != &line && other.clock == &clock && other.last == reached)
                other.behind = clock.latest - reached;
    line.behind = std::min(clock.latest - line.last, mostBehind);
    if (line.behind > arrival.longestLag && !source_.onlyMainJumps) {
        line.offset += clock.latest - line.last;
        line.last = clock.latest;
        line.behind = 0;
    }
    line.duration = FromStreamTime(packet.duration, base);
    // A sender whose clock runs slow falls behind what it once was.
    if (line.ahead != kNoTime) line.ahead -= std::max<int64_t>(0, line.last - before.last) / 50;
    if (arrival.cameAt != kNoTime) line.ahead = std::max(line.ahead, line.last - arrival.cameAt);
    AddTime(packet, ToStreamTime(line.offset + clock.aside, base));
    // A picture waits some frames until it is shown, not hours. Those of a slide show are long.
    const int64_t wait = packet.pts == AV_NOPTS_VALUE ? 0 : FromStreamTime(packet.pts, base) - line.last;
    if (wait < -kSecond || wait > std::max(kLongestPause, kMostReordered * line.duration)) packet.pts = AV_NOPTS_VALUE;
}

// When it is decoded says nothing: that may be long before.
void ClockRepair::RemoveImpossible(AVPacket& packet, AVRational base, bool fileGrows) const {
    if (source_.duration <= 0) return;
    const int64_t shown = FromStreamTime(packet.pts != AV_NOPTS_VALUE ? packet.pts : packet.dts, base);
    const int64_t first = source_.start - kLongestPause, last = source_.start + source_.duration + kLongestPause;
    if (shown < first || (shown > last && !fileGrows)) packet.pts = packet.dts = AV_NOPTS_VALUE;
}

// A program's first packet gets the time that the others have reached, so that one can take over from another.
void ClockRepair::BeginBeside(const Line& first, int64_t time) {
    int64_t latest = kNoTime;
    for (const Clock& clock : clocks_) latest = std::max(latest, clock.latest);
    if (latest == kNoTime || std::abs(time + first.offset - latest) < kSecond / 2) return;
    first.clock->jump = latest - time;
    for (Line& line : lines_)
        if (line.clock == first.clock) line.offset = latest - time;
}

// Transport streams are cut and joined, and their clocks restart: a jump of 10 s or more is closed. All streams of a
// program have one clock. One that pauses meanwhile comes back by the clock of those that went on, at the same distance
// to them as before.
void ClockRepair::CloseJump(Line& line, int64_t time, int64_t byte, int64_t longestPause) {
    Clock& clock = *line.clock;
    if (clock.latest == kNoTime) return;
    const bool isFirst = line.last == kNoTime;
    const int64_t expected = clock.latest - line.behind;
    const int64_t ownStep = isFirst ? 0 : time + line.offset - line.last;
    // Near the limit one stream would let the way back pass, and the next one close it.
    const bool hasPassed = clock.passedAt != kNoTime && clock.latest < clock.passedAt + kSecond / 2;
    const int64_t back = isFirst ? (line.joins ? kSecond : kLongestPause) : hasPassed ? kSecond * 3 / 4 : kSecond / 2;
    const auto misses = [&](int64_t offset) { return std::abs(time + offset - expected); };
    const auto follows = [&](int64_t last, int64_t offset, int64_t ahead) {
        const int64_t step = time + offset - last;
        return step > -back && step < ahead;
    };
    const bool isFromBefore = byte >= 0 && byte < clock.jumpByte && ownStep >= 0;
    const int64_t least = isFirst || ownStep < 0 ? 0 : kSecond / 2;
    const bool isLeftBehind = !isFromBefore && misses(line.offset) > std::max(least, misses(clock.jump));
    if (!isLeftBehind && follows(isFirst ? expected : line.last, line.offset, longestPause)) {
        if (ownStep < -kSecond / 4) clock.passedAt = clock.latest;
        // Some times lay too early, and now they are right again. A clock that has run on for a while only pauses.
        const bool isNew = line.since != kNoTime && line.last - line.since < kSecond;
        if (isNew && line.offset != 0 && !follows(line.last, line.offset, kSecond) && follows(line.last, 0, kSecond))
            SetOffset(line, 0, byte);
        return;
    }
    // The other streams jumped by the same, or it was only one wrong time: then sound and picture stay together.
    for (int64_t known : {line.offset, clock.jump, int64_t{0}}) {
        if (isLeftBehind && known == line.offset) continue;
        // Sound may be sent long after the pictures of its time, and more so than before the jump.
        const bool isLate = known != line.offset && known == clock.jump && misses(known) < kLongestDelay;
        if (!isLate && !follows(expected, known, isFirst ? kLongestPause : kSecond)) continue;
        if (known != line.offset) SetOffset(line, known, byte);
        return;
    }
    const int64_t offset = (isFirst ? expected : std::max(expected, line.last + line.duration)) - time;
    // Soon after a seek the times before the joint may be a little wrong.
    const bool isTold = clock.told && std::abs(offset - *clock.told) < kSecond / 4;
    SetOffset(line, isTold ? *clock.told : offset, byte);
}

void ClockRepair::SetOffset(Line& line, int64_t offset, int64_t byte) {
    Clock& clock = *line.clock;
    const bool isFirst = line.last == kNoTime;    // then it's another clock, and none that has jumped
    if (offset != clock.jump) clock.jumpByte = byte;
    // What has begun behind the jump, or has joined just before it was met, had that clock from its first packet on.
    for (Line& other : lines_) {
        const bool hasJustJoined =
            &other != &line && other.joinedAt != kNoTime && clock.latest < other.joinedAt + kSecond / 2;
        if (!isFirst && other.clock == &clock && (hasJustJoined || (byte >= 0 && other.firstByte > byte)))
            other.last += offset - std::exchange(other.offset, offset);
    }
    line.offset = clock.jump = offset;
    line.since = line.last;
}

}    // namespace nolvaret
