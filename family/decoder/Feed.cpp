#include "family/decoder/Feed.h"

#include <algorithm>
#include <cstring>

namespace nolvaret {

Feed::Feed(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info)
    : OpenMedia(reading, std::move(connection), std::move(info)) {
    if (std::strcmp(Media().iformat->name, "mpjpeg") == 0) arrivals_.emplace();
}

void Feed::FindStart(const SeekTo& to) {
    if (to.rewind) tape_.Rewind(to.rewind == SeekTo::Beginning::Release);
    Finish(FindKey());
}

std::optional<OpenMedia::Result> Feed::Judge(Attempt& now) {
    static constexpr Fault<Feed> kFaults[] = {
        {&Feed::IsSilent, nullptr, Result::Silent},    // it is called anew
        {&Feed::IsAtJoint, &Feed::OpenNextStretch, Result::Changed},
        {&Feed::LacksPlaylist, &Feed::AwaitPlaylist, Result::Broken},    // while there is enough in the buffer
        {&Feed::HasEnded, nullptr, Result::End},
        {&Feed::IsBroken, nullptr, Result::Broken},
        {&Feed::SendsOther, nullptr, Result::Changed},    // another codec, or other streams
    };
    return FindFault(*this, kFaults, now);
}

OpenMedia::Result Feed::Read(AVPacket* packet, bool mayWait) {
    if (HasOverflowed()) tape_.Erase();
    return !reading_.time.IsInterrupted() && tape_.Play(packet) ? Result::Packet : OpenMedia::Read(packet, mayWait);
}

bool Feed::Take(AVPacket& packet) {
    const bool isLate = lateStreams_.Learn(Media(), packet), areOthers = lateStreams_.HasOtherPrograms(Media());
    if (areOthers && !isLate) AwaitPlayed();
    if (isLate || areOthers) ReadInfoAgain(isLate ? packet.stream_index : -1);
    const int streamIndex = packet.stream_index;
    if (arrivals_) packet.pts = packet.dts = arrivals_->Next((NowMs() - openedAt_) * kMillisecond);
    // Of later streams that aren't known yet there is nothing in the info.
    if (streamIndex >= std::ssize(places_) || packet.size <= 0 || CameBefore(packet)) return false;
    const AVStream& stream = *Media().streams[streamIndex];
    clock_.Correct(packet, streamIndex, main_, stream.time_base, false, ArrivalOf(stream));
    tape_.Record(packet);
    return true;
}

bool Feed::HasOverflowed() {
    Hold hold(reading_.lock);
    return reading_.queues.IsDropping();
}

// ---- What may happen ----

// What came all the same came too late.
bool Feed::IsSilent(const Attempt&) { return reading_.time.IsOver(); }

// A live HLS stream ends where its playlist says so. All else is a fault of its server or its encoder.
bool Feed::LacksPlaylist(const Attempt& now) {
    return now.error < 0 && now.error != AVERROR(EAGAIN) && info_->bringsSegments && !RepeatsSegments() &&
           !connection_.segments->HasEnded();
}

// What is buffered plays on meanwhile. It may be pictures without their sound, which isn't read on either.
bool Feed::AwaitPlaylist(Attempt& now) {
    SegmentInput& segments = *connection_.segments;
    if (now.askedSince == 0) now.askedSince = NowMs();
    if (reading_.Buffered() <= 0 || NowMs() - now.askedSince > LongestRead()) return false;
    if (segments.HasStalled() && reading_.IsAwaited()) return false;
    RestBeforeAsking();
    return true;
}

// Broken data is passed over, a broken connection is not.
bool Feed::IsBroken(const Attempt& now) {
    return now.error < 0 && now.error != AVERROR(EAGAIN) && now.error != AVERROR_INVALIDDATA;
}

// It has to be opened anew. First what has been read is played to its end.
bool Feed::SendsOther(const Attempt& now) { return now.error >= 0 && connection_.feed && HasOtherStreams(); }

// A feed has changed a codec on air, or sends its pictures in another stream or programme. One that only leaves out its
// pictures goes on: they may come back. A stream that changed while nobody wanted it counts once it's chosen.
bool Feed::HasOtherStreams() {
    using Change = StreamTables::Change;
    const StreamTables& tables = connection_.feed->Tables();
    const int place = reading_.options->program.Get();
    const MediaProgram& program = info_->Program(place);
    // One that was there beside it would be another channel.
    const bool hasNewNumber = info_->hasPrograms && tables.IsReplaced(program.number, place);
    const auto changeOf = [&](int streamIndex) { return tables.ChangeOf(info_->streams[streamIndex].id); };
    const bool hasPictures =
        std::ranges::any_of(program.pictures, [&](int streamIndex) { return changeOf(streamIndex) != Change::Gone; });
    Hold hold(reading_.lock);
    for (int i = 0; i < std::ssize(info_->streams); ++i) {
        if (!reading_.queues.IsWanted(i) && !WillJoinIn(program, i)) continue;
        const Change change = changeOf(i);
        const bool isPicture = reading_.queues.IsVideo(i);
        if (change == Change::OtherCodec || (change == Change::Gone && (hasNewNumber || (isPicture && hasPictures))))
            return true;
    }
    return false;
}

// It is chosen, and nothing of it has come yet.
bool Feed::WillJoinIn(const MediaProgram& program, int streamIndex) const {
    if (HasFormat(*info_->streams[streamIndex].codec)) return false;
    const auto isIn = [&](const std::vector<int>& streams) {
        return std::ranges::find(streams, streamIndex) != streams.end();
    };
    const ReaderOptions& options = *reading_.options;
    if (isIn(program.announced)) return program.pictures.empty() && options.videoTrack.Get() >= 0;
    return std::ranges::any_of(ParseTracks(options.audioTrack.Get()), [&](int number) {
        return number >= 0 && number < std::ssize(program.sound) && isIn(program.sound[number].streams);
    });
}

// The decoders choose once for each change of the streams, and would never play what two in their buffer lie around.
// Only a sender that can't wait, or a decoder that needs more, has the next one at once.
void Feed::AwaitPlayed() {
    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    while (!reading_.time.IsInterrupted() && !info_->isUnstoppable && !queues.IsPlayed() && !queues.IsAwaited())
        reading_.wanted.wait(hold);
}

Arrival Feed::ArrivalOf(const AVStream& stream) {
    const AVMediaType type = stream.codecpar->codec_type;
    if (type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO) return {};
    const int64_t now = NowMs() * kMillisecond;
    Hold hold(reading_.lock);
    const bool isLive = main_ >= 0 && reading_.queues.Pace().IsLive(now);
    return {type == AVMEDIA_TYPE_VIDEO, isLive ? now : kNoTime,
            type == AVMEDIA_TYPE_AUDIO && !info_->bringsSegments ? kLongestLag : kEndOfTime};
}

}    // namespace nolvaret
