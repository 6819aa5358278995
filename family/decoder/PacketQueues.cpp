/*
 * Holds the packets that were read of each stream until a decoder takes them, and tells the reader
 * whether to go on and a decoder whether to wait. Put gives a packet its time, checks pictures of
 * a feed for losses, and then queues it, or leaves it out if it isn't needed or has no room. Take
 * hands it on, and taking from the main stream also trims the streams that are kept but not
 * wanted. The main stream is the measure for the rest: its length and newest time decide when
 * reading pauses and when another stream has nothing more to come. Open and Select have to come
 * before packets are put in, since both index and main stream are used unchecked.
 */
#include "family/decoder/PacketQueues.h"

#include <algorithm>

#include "family/decoder/ClockRepair.h"

namespace nolvaret {
namespace {

// Sound may lie so much later in a file than the pictures of its time. What hasn't come by then isn't there.
constexpr int64_t kInterleave = 3 * kSecond, kNetInterleave = kSecond;
constexpr int64_t kLongestWithoutPicture = kSecond / 2;    // of a live feed whose sound goes on
constexpr int64_t kMostInDecoder = kSecond;    // pictures that were taken from their queue and aren't shown yet
// The most that is read ahead, whatever the options say. The second limit holds while a decoder starves, since its
// stream may lie far behind the others in the file.
constexpr int64_t kMaxBytes = 64 << 20, kMaxBytesWaiting = 256 << 20;

bool IsKeyPacket(const MediaPacket& packet) { return packet.packet->flags & AV_PKT_FLAG_KEY; }

}    // namespace

// The time from the first packet to the newest, less what was dropped between them. Packets at 0,
// 40 and 540 ms, the last with a gap of 500, make 40 ms. The first packet's own gap lies before
// the span, so it isn't taken off.
int64_t PacketQueues::Stream::Length() const {
    if (packets.empty()) return 0;
    int64_t length = newest - packets.front().time;
    for (auto packet = packets.begin() + 1; packet != packets.end(); ++packet) length -= packet->gap;
    return length;
}

// The packet at that byte is marked even if it is a key frame; the next key frame after it ends
// the run. Marks from earlier losses stay. If the packet has left the queue already, nothing is
// marked here.
void PacketQueues::Stream::MarkTorn(int64_t from) {
    bool isTorn = false;
    for (MediaPacket& each : packets) {
        isTorn = each.packet->pos == from || (isTorn && !IsKeyPacket(each));
        each.isTorn |= isTorn;
    }
}

// ---- Streams ----

void PacketQueues::Open(std::shared_ptr<const MediaInfo> info, const SenderPace& pace) {
    info_ = std::move(info);
    // New streams, not only cleared ones: Clear keeps what is wanted and awaited, and that belongs
    // to the old indexes.
    streams_ = std::deque<Stream>(info_->streams.size());
    main_ = -1;
    pace_ = pace;
    end_ = End::Ahead;
    Clear();
}

void PacketQueues::SetInfo(std::shared_ptr<const MediaInfo> info) {
    info_ = std::move(info);
    streams_.resize(info_->streams.size());
}

bool PacketQueues::Select(const std::vector<int>& streamIndexes) {
    // The list must not be empty.
    const int main = streamIndexes.front(), before = std::exchange(main_, main);
    // Has to be asked before the loop below overwrites what is wanted.
    const bool isReadAlready = main == before || IsWanted(main);
    for (int i = 0; i < std::ssize(streams_); ++i) {
        const bool wasWanted = std::exchange(streams_[i].isWanted, std::ranges::count(streamIndexes, i) > 0);
        if (IsFeed() && IsVideo(i) && IsWanted(i) && !wasWanted) BeginAtKey(streams_[i]);
    }
    if (!isReadAlready && IsVideo(main))    // else it would have a hole
        while (!streams_[main].packets.empty()) DropFirst(streams_[main]);
    DropUnneeded();
    return isReadAlready;
}

bool PacketQueues::WantsSound() const {
    for (int i = 0; i < std::ssize(streams_); ++i)
        if (IsWanted(i) && TypeOf(i) == AVMEDIA_TYPE_AUDIO) return true;
    return false;
}

// The pictures of another program are chosen in the middle of a group.
void PacketQueues::BeginAtKey(Stream& stream) {
    while (!stream.packets.empty() && !IsKeyPacket(stream.packets.front())) DropFirst(stream);
    if (stream.packets.empty()) stream.losses.BeginAnew();
}

// The sound of a feed and its other cameras, for when they are chosen.
bool PacketQueues::IsKept(int streamIndex) const {
    // A file keeps nothing of what isn't wanted.
    if (!IsFeed()) return false;
    if (TypeOf(streamIndex) == AVMEDIA_TYPE_AUDIO) return true;
    const std::vector<int>& cameras = info_->Program(options_->program.Get()).pictures;
    return std::ranges::find(cameras, streamIndex) != cameras.end();
}

// Of what isn't wanted: it is kept from the time that plays on, and pictures from the key frame before.
void PacketQueues::DropUnneeded() {
    const std::deque<MediaPacket>& main = streams_[main_].packets;
    // Decoded pictures may still wait to be shown, so the time that plays can be a second behind
    // the queue: with the first packet at 10 s, others are kept from 9 s.
    const int64_t from = main.empty() ? kNoTime : main.front().time - (IsVideo(main_) ? kMostInDecoder : 0);
    for (int i = 0; i < std::ssize(streams_); ++i) {
        const std::deque<MediaPacket>& packets = streams_[i].packets;
        if (IsWanted(i) || packets.empty()) continue;
        // Stays at the end for a stream that isn't kept, so that all of it goes.
        auto first = packets.end();
        if (IsKept(i)) first = std::ranges::find_if(packets, [=](auto& packet) { return packet.time >= from; });
        if (IsKept(i) && IsVideo(i)) {
            while (first != packets.begin() && (first == packets.end() || !IsKeyPacket(*first))) --first;
            // No key frame was found going back, so the stream begins at the first one after;
            // without any, all its packets go.
            first = std::find_if(first, packets.end(), IsKeyPacket);
        }
        for (auto unneeded = first - packets.begin(); unneeded > 0; --unneeded) DropFirst(streams_[i]);
    }
}

// ---- Packets ----

void PacketQueues::Put(MediaPacket packet, int streamIndex, const StreamTables* tables, int64_t now) {
    Stream& stream = streams_[streamIndex];
    const MediaStream& kind = info_->streams[streamIndex];
    const AVPacket& data = *packet.packet;
    const bool isMain = streamIndex == main_;
    int64_t time = DecodeTime(data, kind.timeBase);
    // Each segment of a playlist counts its packets anew, and comes whole or not at all.
    const bool mayBeTorn = IsFeed() && !info_->bringsSegments && IsVideo(streamIndex) && time != kNoTime;
    if (mayBeTorn && tables)
        if (const int64_t from = stream.losses.FindLoss(data, time - packet.added, kind, *tables); from >= 0)
            stream.MarkTorn(from);
    packet.isTorn = mayBeTorn && stream.losses.IsTorn(data, time, kind);
    // A packet without a time follows on where the one before ended; the first gets 0.
    if (time == kNoTime) time = stream.end == kNoTime ? 0 : stream.end;
    packet.time = time;
    // Comes before anything is left out, so the rates cover all that was read, and before `newest`
    // moves on, from which the step in time is measured.
    Count(data, streamIndex, time);

    if (!stream.isWanted && !IsKept(streamIndex)) {
        stream.soundBefore = newestSound_;    // else its pictures would seem to be missing when it is chosen
        return;
    }
    // The main stream is still let in, as the others are measured by it.
    if (IsOverfull() && !isMain) return;
    // Drops may change this, and the gap is only known from the state before.
    const bool wasDropping = isDropping_;
    if (Drops(data, streamIndex)) return;
    // Set on the key packet that ends the dropping, so that Length doesn't count the time that was
    // left out.
    packet.gap = wasDropping && isMain ? std::max<int64_t>(1, time - stream.newest) : 0;
    // Never goes back, even if a packet's time does.
    stream.newest = stream.newest == kNoTime ? time : std::max(time, stream.newest);
    stream.lag = streams_[main_].newest == kNoTime ? 0 : streams_[main_].newest - time;
    if (isMain) pace_.Add(stream.newest, now);
    stream.end = stream.newest + FromStreamTime(data.duration, kind.timeBase);
    if (stream.isWanted && TypeOf(streamIndex) == AVMEDIA_TYPE_AUDIO) newestSound_ = std::max(newestSound_, time);
    // Has to come before `soundBefore` is renewed below. If the sound was at 10 s with the last
    // packet and is at 10.7 s now, the stream is slow.
    stream.isSlow = stream.soundBefore != kNoTime && newestSound_ - stream.soundBefore > kLongestWithoutPicture;
    // Other streams only get a value if they had none: their wait for a packet is counted from the
    // first sound on.
    for (Stream& each : streams_)
        if (&each == &stream || each.soundBefore == kNoTime) each.soundBefore = newestSound_;
    bytes_ += data.size;
    stream.packets.push_back(std::move(packet));
    // What a thread waits for is there, or won't come: else we would read on until it gets to run.
    if (isSearching_) return;
    stream.isStarving = false;
    for (int i = 0; i < std::ssize(streams_); ++i)
        if (IsPassed(i, streams_[i].until)) EndWait(i);
}

void PacketQueues::Count(const AVPacket& packet, int streamIndex, int64_t time) {
    Stream& stream = streams_[streamIndex];
    const MediaStream& kind = info_->streams[streamIndex];
    const AVMediaType type = TypeOf(streamIndex);
    (type == AVMEDIA_TYPE_VIDEO ? read_.video : type == AVMEDIA_TYPE_AUDIO ? read_.audio : read_.data) += packet.size;
    // A jump back adds nothing and a jump ahead at most a second, so a break in the times can't
    // spoil the average rates.
    if (streamIndex == main_ && stream.newest != kNoTime)
        readTime_ += std::clamp<int64_t>(time - stream.newest, 0, kSecond);
    const int64_t shown = packet.pts == AV_NOPTS_VALUE ? time : FromStreamTime(packet.pts, kind.timeBase);
    const int64_t told = FromStreamTime(packet.duration, kind.timeBase);
    stream.shownTo = std::max(stream.shownTo, shown + (told > 0 ? told : kind.FrameDuration()));
}

bool PacketQueues::Drops(const AVPacket& packet, int streamIndex) {
    if (!info_->isUnstoppable) return false;
    const bool hasRoom = streams_[main_].Length() < ToRefTime(options_->netBufferMax.Get());
    // The packet that finds no room is the first to go. From then on those of all streams are
    // dropped.
    if (!isDropping_) return isDropping_ = !hasRoom;
    // Only a key packet of the main stream ends it, and is let in itself; room alone isn't enough,
    // since what follows could refer to dropped pictures.
    isDropping_ = !(hasRoom && streamIndex == main_ && (packet.flags & AV_PKT_FLAG_KEY));
    return isDropping_;
}

const MediaPacket* PacketQueues::Next(int streamIndex) const {
    const std::deque<MediaPacket>& packets = streams_[streamIndex].packets;
    return packets.empty() ? nullptr : &packets.front();
}

MediaPacket PacketQueues::Take(int streamIndex) {
    // The queue must not be empty.
    MediaPacket packet = std::move(streams_[streamIndex].packets.front());
    bytes_ -= packet.packet->size;
    streams_[streamIndex].packets.pop_front();
    // The time that plays has moved on, so older packets of the kept streams can go.
    if (streamIndex == main_) DropUnneeded();
    return packet;
}

void PacketQueues::DropFirst(Stream& stream) {
    bytes_ -= stream.packets.front().packet->size;
    stream.packets.pop_front();
}

// Only the packet and its bytes are taken back; the stream's times and the counts stay as Put left
// them.
bool PacketQueues::TakeBackLast(int streamIndex) {
    std::deque<MediaPacket>& packets = streams_[streamIndex].packets;
    if (packets.empty()) return false;
    bytes_ -= packets.back().packet->size;
    packets.pop_back();
    return true;
}

void PacketQueues::Clear() {
    // What is wanted and who waits outlive this, so a thread that waits gets its answer from the
    // packets that come next.
    for (Stream& stream : streams_) {
        const Stream before = std::exchange(stream, {});
        stream.isWanted = before.isWanted;
        stream.isStarving = before.isStarving;
        stream.until = before.until;
    }
    newestSound_ = kNoTime;
    bytes_ = 0;
    isDropping_ = isFull_ = false;
}

void PacketQueues::SetEnd(End end) {
    end_ = end;
    // Otherwise Answer would go on telling threads to wait, as it looks at the search first.
    if (end != End::Ahead) isSearching_ = false;
}

// ---- How much is there ----

// Without pictures a feed goes on all the same.
int64_t PacketQueues::Length() const {
    if (main_ < 0) return 0;
    int64_t longest = streams_[main_].Length();
    if (LacksPictures(main_))
        for (const Stream& stream : streams_)
            if (stream.isWanted) longest = std::max(longest, stream.Length());
    return longest;
}

int64_t PacketQueues::LengthOf(AVMediaType type) const {
    int64_t longest = 0;
    for (int i = 0; i < std::ssize(streams_); ++i)
        if (IsWanted(i) && TypeOf(i) == type) longest = std::max(longest, streams_[i].Length());
    return longest;
}

bool PacketQueues::IsOverfull() const { return bytes_ > kMaxBytesWaiting; }

bool PacketQueues::IsFull(int64_t now) {
    // A feed that can't wait is never full, it drops instead. Nor is the queue full while the main
    // decoder starves, whatever its bytes.
    if (info_->isUnstoppable || streams_[main_].isStarving) return isFull_ = false;
    if (IsStarving()) return isFull_ = IsOverfull();
    const int64_t most = ToRefTime(IsFeed() ? options_->netBufferMax.Get() : options_->fileBufferMax.Get());
    // Once full, it stays so down to three quarters. With a limit of 8 s reading stops at 8 s and
    // goes on below 6 s; in bytes, at 64 MB and below 48 MB.
    const int64_t share = isFull_ ? 3 : 4;
    isFull_ = streams_[main_].Length() * 4 >= most * share || bytes_ * 4 >= kMaxBytes * share;
    if (isFull_ && !info_->bringsSegments) pace_.HoldUp(now);
    return isFull_;
}

PacketQueues::Rates PacketQueues::AverageRates() const {
    // Nothing was measured yet, and the division needs a time above 0.
    if (readTime_ <= 0) return {};
    const double seconds = ToSeconds(readTime_);
    return {read_.video / seconds, read_.audio / seconds, read_.data / seconds};
}

// ---- Those who wait ----

std::optional<ReadStatus> PacketQueues::Answer(int streamIndex, int64_t until) const {
    // The order of the tests matters: packets still in the queue are given out even after reading
    // has ended, and the end is only told once they are gone.
    const Stream& stream = streams_[streamIndex];
    if (isSearching_) return std::nullopt;
    if (!stream.packets.empty()) return ReadStatus::Ok;
    // Its newest packet, already taken, lies behind that time, so none before it is to be
    // expected.
    const bool isAhead = streamIndex != main_ && stream.newest > until;
    const bool isOnlyHeard = IsVideo(streamIndex) && newestSound_ > until && (isAhead || LacksPictures(streamIndex));
    if (until != kNoTime && (!stream.isWanted || isOnlyHeard)) return ReadStatus::Nothing;
    if (end_ != End::Ahead) return ReadStatus::End;
    // While the queues are overfull, Put refuses packets of all but the main stream, so waiting
    // for one would be in vain.
    if (IsPassed(streamIndex, until) || (IsOverfull() && streamIndex != main_)) return ReadStatus::Nothing;
    return std::nullopt;
}

void PacketQueues::Await(int streamIndex, int64_t until) {
    streams_[streamIndex].isStarving = true;
    streams_[streamIndex].until = until;
}

bool PacketQueues::IsStarving() const { return std::ranges::any_of(streams_, &Stream::isStarving); }

bool PacketQueues::IsAwaited() const { return main_ < 0 || isSearching_ || Length() < fillsTo_ || IsStarving(); }

// What was read is so much later that the stream has nothing up to that time.
bool PacketQueues::IsPassed(int streamIndex, int64_t until) const {
    const int64_t newest = streams_[main_].newest, lag = streams_[streamIndex].lag;
    // The main stream is never passed, and without a time limit nobody is.
    if (until == kNoTime || newest == kNoTime || streamIndex == main_) return false;
    // Half a second is added to the usual lag. With a lag of 0.8 s a stream is given up once the
    // main one is 1.3 s past the time; with none, or one of 5 s and more, after 1 s.
    const int64_t lateInFeed = std::max(kNetInterleave, lag < kLongestLag ? lag + kSecond / 2 : 0);
    return newest > until + (IsFeed() ? lateInFeed : kInterleave);
}

// A feed sends only its sound.
bool PacketQueues::LacksPictures(int streamIndex) const {
    // Slow pictures count as lacking too, even right after one came, until two follow within half
    // a second of sound. Before any sound was heard, this can't be told.
    const Stream& stream = streams_[streamIndex];
    return IsFeed() && stream.soundBefore != kNoTime &&
           (stream.isSlow || newestSound_ - stream.soundBefore > kLongestWithoutPicture);
}

}    // namespace nolvaret
