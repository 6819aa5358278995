#include "family/decoder/ClockRepair.h"

namespace nolvaret {
namespace {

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
    jump_ = 0;
    latest_ = kNoTime;
}

void ClockRepair::SetTime(int64_t time, int64_t told) {
    jump_ = time - told;
    latest_ = time;
    for (Line& line : lines_) line = {jump_};
    source_.mayJump = true;
}

void ClockRepair::Correct(AVPacket& packet, int stream, int mainStream, AVRational base, bool fileGrows) {
    const int64_t time = DecodeTime(packet, base);
    if (time == kNoTime) return;
    if (!source_.mayJump) return RemoveImpossible(packet, time, base, fileGrows);

    Line& line = lines_[stream];
    if (source_.onlyMainJumps && stream != mainStream)
        line.offset = lines_[mainStream].offset;
    else
        CloseJump(line, time);
    latest_ = line.last = time + line.offset;
    line.duration = FromStreamTime(packet.duration, base);
    AddTime(packet, ToStreamTime(line.offset, base));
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

// Transport streams are cut and joined, and their clocks restart: a jump of 10 s or more is closed.
void ClockRepair::CloseJump(Line& line, int64_t time) {
    const bool isFirst = line.last == kNoTime;
    const int64_t last = isFirst ? latest_ : line.last;    // all streams of a program have one clock
    const auto fits = [&](int64_t offset, int64_t back, int64_t ahead) {
        const int64_t step = time + offset - last;
        return step > -back && step < ahead;
    };
    const int64_t back = isFirst ? kLongestPause : kSecond / 2;
    if (last != kNoTime && !fits(line.offset, back, kLongestPause)) {
        // The other streams jumped by the same, or it was only one wrong time: then sound and picture stay together.
        int64_t offset = last + line.duration - time;
        for (int64_t known : {jump_, int64_t{0}})
            if (fits(known, back, isFirst ? kLongestPause : kSecond)) offset = known;
        line.offset = jump_ = offset;
    } else if (!isFirst && line.offset != 0 && !fits(line.offset, back, kSecond) && fits(0, back, kSecond)) {
        line.offset = jump_ = 0;    // some times lay too early, and now they are right again
    }
}

}    // namespace nolvaret
