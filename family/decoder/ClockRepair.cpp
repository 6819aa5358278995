#include "family/decoder/ClockRepair.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kLongestDelay = 3 * kSecond;

void AddTime(AVPacket& packet, int64_t offset) {
    if (packet.pts != AV_NOPTS_VALUE) packet.pts += offset;
    if (packet.dts != AV_NOPTS_VALUE) packet.dts += offset;
}

}    // namespace

void ClockRepair::Open(const Source& source) {
    source_ = source;
    lines_.resize(source.streams);
    Restart();
}

void ClockRepair::Restart() {
    lines_.assign(lines_.size(), {});
    jump_ = aside_ = 0;
    jumpByte_ = -1;
    latest_ = passedAt_ = kNoTime;
    told_.reset();
}

void ClockRepair::Begin(int64_t offset) {
    Restart();
    jump_ = offset;
    for (Line& line : lines_) line = {offset};
}

void ClockRepair::Place(int stream, int64_t offset, int64_t byte) {
    told_ = offset;
    if (lines_[stream].last != kNoTime) return;    // behind a seek it takes that as it is
    lines_[stream].offset = jump_ = offset;
    jumpByte_ = byte;
}

void ClockRepair::SetTime(int64_t time, int64_t told) {
    jump_ = time - told;
    latest_ = time;
    for (Line& line : lines_) line = {jump_};
    source_.mayJump = true;
}

void ClockRepair::Correct(AVPacket& packet, int stream, int mainStream, AVRational base, bool fileGrows,
                          const Arrival& arrival) {
    const int64_t time = DecodeTime(packet, base);
    if (time == kNoTime) return;
    if (!source_.mayJump) return RemoveImpossible(packet, time, base, fileGrows);

    Line& line = lines_[stream];
    if (line.last == kNoTime) line.firstByte = packet.pos;
    const Line before = line;
    // What a feed has paused for doesn't come before its time: then its clock was set on.
    const bool isEarly = arrival.cameAt != kNoTime && line.ahead != kNoTime &&
                         time + line.offset - arrival.cameAt > line.ahead + kSecond / 2;
    if (source_.onlyMainJumps && stream != mainStream)
        line.offset = lines_[mainStream].offset;
    else    // a webcam in the dark sends a picture a second
        CloseJump(line, time, packet.pos,
                  isEarly || arrival.isJoined ? std::max(kSecond, line.duration) * 5 / 4 : kLongestPause);
    const bool isJoint = line.offset != before.offset && before.last != kNoTime && before.duration > 0;
    if (arrival.isPicture && isJoint && stream == mainStream) {
        const int64_t step = time + line.offset - before.last - aside_;
        aside_ = std::llround(double(step) / double(before.duration)) * before.duration - step;
    }
    // The last pictures before a pause only come out when the next one begins, and say nothing about the distance.
    const int64_t mostBehind = line.last == kNoTime ? kEndOfTime : line.behind + 20 * kMillisecond;
    line.last = time + line.offset;
    if (!source_.onlyMainJumps || stream == mainStream) latest_ = std::max(latest_, line.last);
    line.behind = std::min(latest_ - line.last, mostBehind);
    if (line.behind > arrival.longestLag && !source_.onlyMainJumps) {
        line.offset += latest_ - line.last;
        line.last = latest_;
        line.behind = 0;
    }
    line.duration = FromStreamTime(packet.duration, base);
    // A sender whose clock runs slow falls behind what it once was.
    if (line.ahead != kNoTime) line.ahead -= std::max<int64_t>(0, line.last - before.last) / 50;
    if (arrival.cameAt != kNoTime) line.ahead = std::max(line.ahead, line.last - arrival.cameAt);
    AddTime(packet, ToStreamTime(line.offset + aside_, base));
    // A picture waits some frames until it is shown, not hours.
    const int64_t wait = packet.pts == AV_NOPTS_VALUE ? 0 : FromStreamTime(packet.pts, base) - line.last;
    if (wait < -kSecond || wait > kLongestPause) packet.pts = AV_NOPTS_VALUE;
}

void ClockRepair::RemoveImpossible(AVPacket& packet, int64_t time, AVRational base, bool fileGrows) const {
    if (source_.duration <= 0) return;
    const int64_t first = source_.start - kLongestPause, last = source_.start + source_.duration + kLongestPause;
    const auto isImpossible = [&](int64_t told) {
        return told != kNoTime && (told < first || (told > last && !fileGrows));
    };
    if (isImpossible(time) || isImpossible(FromStreamTime(packet.pts, base))) packet.pts = packet.dts = AV_NOPTS_VALUE;
}

// Transport streams are cut and joined, and their clocks restart: a jump of 10 s or more is closed. All streams of a
// program have one clock. One that pauses meanwhile comes back by the clock of those that went on, at the same distance
// to them as before.
void ClockRepair::CloseJump(Line& line, int64_t time, int64_t byte, int64_t longestPause) {
    if (latest_ == kNoTime) return;
    const bool isFirst = line.last == kNoTime;
    const int64_t expected = latest_ - line.behind;
    const int64_t ownStep = isFirst ? 0 : time + line.offset - line.last;
    // Near the limit one stream would let the way back pass, and the next one close it.
    const bool hasPassed = passedAt_ != kNoTime && latest_ < passedAt_ + kSecond / 2;
    const int64_t back = isFirst ? (line.joins ? kSecond : kLongestPause) : hasPassed ? kSecond * 3 / 4 : kSecond / 2;
    const auto misses = [&](int64_t offset) { return std::abs(time + offset - expected); };
    const auto follows = [&](int64_t last, int64_t offset, int64_t ahead) {
        const int64_t step = time + offset - last;
        return step > -back && step < ahead;
    };
    const bool isFromBefore = byte >= 0 && byte < jumpByte_ && ownStep >= 0;
    const int64_t least = isFirst || ownStep < 0 ? 0 : kSecond / 2;
    const bool isLeftBehind = !isFromBefore && misses(line.offset) > std::max(least, misses(jump_));
    if (!isLeftBehind && follows(isFirst ? expected : line.last, line.offset, longestPause)) {
        if (ownStep < -kSecond / 4) passedAt_ = latest_;
        // Some times lay too early, and now they are right again. A clock that has run on for a while only pauses.
        const bool isNew = line.since != kNoTime && line.last - line.since < kSecond;
        if (isNew && line.offset != 0 && !follows(line.last, line.offset, kSecond) && follows(line.last, 0, kSecond))
            SetOffset(line, 0, byte);
        return;
    }
    // The other streams jumped by the same, or it was only one wrong time: then sound and picture stay together.
    for (int64_t known : {line.offset, jump_, int64_t{0}}) {
        if (isLeftBehind && known == line.offset) continue;
        // Sound may be sent long after the pictures of its time, and more so than before the jump.
        const bool isLate = known != line.offset && known == jump_ && misses(known) < kLongestDelay;
        if (!isLate && !follows(expected, known, isFirst ? kLongestPause : kSecond)) continue;
        if (known != line.offset) SetOffset(line, known, byte);
        return;
    }
    const int64_t offset = (isFirst ? expected : std::max(expected, line.last + line.duration)) - time;
    // Soon after a seek the times before the joint may be a little wrong.
    const bool isTold = told_ && std::abs(offset - *told_) < kSecond / 4;
    SetOffset(line, isTold ? *told_ : offset, byte);
}

void ClockRepair::SetOffset(Line& line, int64_t offset, int64_t byte) {
    if (offset != jump_) jumpByte_ = byte;
    // What has begun behind the jump had that clock from its first packet on.
    for (Line& other : lines_)
        if (byte >= 0 && other.firstByte > byte) other.last += offset - std::exchange(other.offset, offset);
    line.offset = jump_ = offset;
    line.since = line.last;
}

}    // namespace nolvaret
