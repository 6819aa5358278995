/*
 * Puts the segments of all playlists on one time line, and rewrites the time stamps in MPEG-TS
 * bytes so that they run on where a segment begins another clock. Read merges each playlist into
 * what is known, and has to come before Open, which finds a segment by its name and puts a Reader
 * between FFmpeg and the connection. The Reader looks for the first picture or sound, asks
 * OffsetOf for the offset of its clock and adds that to what it hands on. It also notes where its
 * pictures end, from which the next segment at the same place goes on. Close takes the Reader away
 * again.
 */
#include "family/decoder/SegmentTimes.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>
#include <vector>

namespace nolvaret {
namespace {

// Time stamps in MPEG-TS have 33 bits and begin again at 0 after `kRound`.
constexpr int64_t kTicks = SegmentList::kTicks, kRound = int64_t{1} << 33;
// A chunk is a whole number of packets, so that the next one begins with a packet too.
constexpr size_t kPacketBytes = 188, kChunk = 174 * kPacketBytes, kMostForPicture = 32 * kChunk;
constexpr size_t kHead = 19;    // bytes of a picture's or sound's head, with both times
constexpr uint8_t kSync = 0x47;
constexpr int64_t kSoundAhead = kTicks / 20;    // of the pictures that it comes with, at most
constexpr int kMostInVain = 6;                  // readings of a playlist: FFmpeg gives it up at the next one

// The short way round.
int64_t Between(int64_t from, int64_t to) {
    // From 10 before the turn to 5 behind it this gives 15, and the other way -15. Differences of
    // half a round or more count as negative.
    const int64_t way = (to - from) & (kRound - 1);
    return way < kRound / 2 ? way : way - kRound;
}

int64_t TimeAt(const uint8_t* bytes) {
    // The 33 bits lie in groups of 3, 8, 7, 8 and 7. The lowest bits of the first, third and fifth
    // byte are markers and are masked out.
    return int64_t(bytes[0] & 0x0E) << 29 | bytes[1] << 22 | (bytes[2] & 0xFE) << 14 | bytes[3] << 7 | bytes[4] >> 1;
}

void AddAt(uint8_t* bytes, int64_t offset) {
    const int64_t time = TimeAt(bytes) + offset;
    // The markers and the upper half of the first byte stay as they are. Bits above the 33rd drop
    // out, so a sum beyond the round, or below 0, comes round by itself.
    bytes[0] = uint8_t((bytes[0] & 0xF1) | (time >> 29 & 0x0E));
    bytes[1] = uint8_t(time >> 22);
    bytes[2] = uint8_t((bytes[2] & 1) | (time >> 14 & 0xFE));
    bytes[3] = uint8_t(time >> 7);
    bytes[4] = uint8_t((bytes[4] & 1) | (time << 1 & 0xFE));
}

// The clock of a programme, which has its lowest bit elsewhere.
void AddToClock(uint8_t* bytes, int64_t offset) {
    const int64_t time =
        (int64_t(bytes[0]) << 25 | bytes[1] << 17 | bytes[2] << 9 | bytes[3] << 1 | bytes[4] >> 7) + offset;
    // The first four bytes hold the upper 32 bits, and the top bit of the fifth the lowest. Its
    // other bits belong to the finer part of the clock and stay.
    for (int i = 0; i < 4; ++i) bytes[i] = uint8_t(time >> (25 - 8 * i));
    bytes[4] = uint8_t((bytes[4] & 0x7F) | (time << 7 & 0x80));
}

// Of a picture or a piece of sound that begins in the packet, and tells its time.
uint8_t* HeadIn(uint8_t* packet) {
    // The head comes after the 4 bytes of the packet's own and the adaptation field, if there is
    // one: with a field of 7 bytes it is at 12.
    const size_t at = 4 + (packet[3] & 0x20 ? 1 + packet[4] : 0);
    // Room for all 19 bytes is checked before the head is touched, as the length of the field
    // comes from the stream. So callers can read both times without a check.
    if (packet[0] != kSync || !(packet[1] & 0x40) || !(packet[3] & 0x10) || at + kHead > kPacketBytes) return nullptr;
    uint8_t* head = packet + at;
    const uint8_t id = head[3];
    const bool hasTimes = id == 0xBD || (id >= 0xC0 && id < 0xF0) || id == 0xFD;
    const bool begins = head[0] == 0 && head[1] == 0 && head[2] == 1 && hasTimes;
    // Of the two flags for times the first has to be set. The second, for the time of decoding, is
    // looked at in Correct.
    return begins && (head[6] & 0xC0) == 0x80 && (head[7] & 0x80) ? head : nullptr;
}

bool IsPicture(const uint8_t* head) { return (head[3] & 0xF0) == 0xE0; }

}    // namespace

class SegmentTimes::Reader {
public:
    Reader(SegmentTimes& times, Playlist& playlist, Line& line, Segment segment, std::optional<int64_t> endBefore,
           AVIOContext* connection, int64_t size)
        : times_(times),
          playlist_(playlist),
          line_(line),
          segment_(std::move(segment)),
          endBefore_(endBefore),
          connection_(connection),
          left_(size) {}

    static int Read(void* self, uint8_t* buffer, int size) {
        auto& reader = *static_cast<Reader*>(self);
        // A Fill that succeeds leaves at least one byte, so this returns 0 for no request that
        // asks for some.
        if (reader.at_ == reader.chunk_.size())
            if (const int error = reader.Fill(); error < 0) return error;
        const auto part = std::min<size_t>(size, reader.chunk_.size() - reader.at_);
        std::copy_n(reader.chunk_.data() + reader.at_, part, buffer);
        reader.at_ += part;
        return static_cast<int>(part);
    }
    static int64_t Seek(void* self, int64_t byte, int whence) {
        auto& reader = *static_cast<Reader*>(self);
        // What is left of the chunk is dropped, so the next Read takes bytes from the new place.
        reader.at_ = reader.chunk_.size();
        return avio_seek(reader.connection_, byte, whence);
    }

    AVIOContext* Connection() const { return connection_; }

private:
    int Fill() {
        chunk_.clear();
        at_ = 0;
        const uint8_t* first = nullptr;
        do {
            const size_t before = chunk_.size();
            const int size = static_cast<int>(std::min<int64_t>(kChunk, left_));
            chunk_.resize(before + size);
            const int got = size > 0 ? avio_read(connection_, &chunk_[before], size) : AVERROR_EOF;
            chunk_.resize(before + std::max(got, 0));
            left_ -= std::max(got, 0);
            // An error counts only if nothing came before it. Else the bytes go out first, and the
            // next Fill meets the end or the error.
            if (got <= 0 && before == 0) return got < 0 ? got : AVERROR_EOF;
            if (!offset_ && chunk_[0] == kSync) first = FindFirst();    // anew: the bytes may have moved
            if (got <= 0) break;
        } while (!offset_ && chunk_[0] == kSync && !(first && IsPicture(first)) && chunk_.size() < kMostForPicture);
        // While only sound is found, more chunks are gathered, up to `kMostForPicture`, because a
        // picture gives the better offset. It is asked for once, and holds for all later chunks of
        // this Reader. Bytes that don't begin with a sync byte go on unchanged.
        if (!offset_ && first)
            offset_ = times_.OffsetOf(playlist_, segment_, TimeAt(first + 9), IsPicture(first), endBefore_);
        if (offset_) Correct();
        return 0;
    }

    template <class Take>
    void ForEachHead(Take take) {
        for (size_t at = 0; at + kPacketBytes <= chunk_.size(); at += kPacketBytes)
            if (uint8_t* head = HeadIn(&chunk_[at]); head && take(head, (chunk_[at + 1] & 0x1F) << 8 | chunk_[at + 2]))
                return;
    }

    // The first picture; without any, the first sound.
    const uint8_t* FindFirst() {
        // Points into the chunk, so it holds until that is resized.
        const uint8_t* first = nullptr;
        ForEachHead([&](const uint8_t* head, int) {
            if (!first || IsPicture(head)) first = head;
            return IsPicture(head);
        });
        return first;
    }

    void Correct() {
        for (size_t at = 0; at + kPacketBytes <= chunk_.size(); at += kPacketBytes) {
            uint8_t* packet = &chunk_[at];
            // A field of 7 bytes has room for its flags and the 6 bytes of the clock; the flag
            // says whether that is there.
            const bool tellsClock = (packet[3] & 0x20) && packet[4] >= 7 && (packet[5] & 0x10);
            if (packet[0] == kSync && tellsClock) AddToClock(packet + 6, *offset_);
        }
        ForEachHead([&](uint8_t* head, int stream) {
            AddAt(head + 9, *offset_);
            if (head[7] & 0x40) AddAt(head + 14, *offset_);
            // Counted after the correction, so the end lies on the common time line. Just the
            // first stream of pictures counts, as a second would spoil the average distance.
            if (IsPicture(head) && (pictures_ == 0 || stream == stream_)) Count(TimeAt(head + 9), stream);
            return false;
        });
    }

    void Count(int64_t time, int stream) {
        if (pictures_++ == 0) {
            stream_ = stream;
            first_ = time;
        }
        // Pictures come in the order of decoding, so the latest one isn't always the last to
        // arrive.
        length_ = std::max(length_, Between(first_, time));
        // The last picture is taken to last as long as the average distance. Times of 0, 10800,
        // 3600 and 7200 give a length of 10800 and an end at 10800 + 10800 / 3 = 14400. A single
        // picture gives no end.
        if (pictures_ > 1) line_.end = first_ + length_ + length_ / (pictures_ - 1);
    }

    SegmentTimes& times_;
    Playlist& playlist_;
    Line& line_;
    // A copy, since SegmentTimes::Read replaces the segments of the playlist while this may still
    // be open.
    const Segment segment_;
    const std::optional<int64_t> endBefore_;
    AVIOContext* const connection_;
    int64_t left_;
    std::optional<int64_t> offset_;
    std::vector<uint8_t> chunk_;
    size_t at_ = 0;
    int64_t pictures_ = 0, first_ = 0, length_ = 0;    // from the first to the last
    int stream_ = 0;
};

void SegmentTimes::Read(SegmentList read) {
    hasOwnSound_ |= read.namesSound;
    if (read.segments.empty()) return;
    beginAnew_ |= read.beginsAnew;
    mayBeginAnew_ |= beginAnew_ || read.isLive;
    const auto isUnused = [&](const auto& playlist) {
        // Lines point to their playlists, so one that is still pointed to has to stay.
        return std::ranges::none_of(lines_, [&](auto& line) { return line.second.playlist == &playlist.second; });
    };
    if (read.isLive && playlists_.size() > kMostPlaylists) std::erase_if(playlists_, isUnused);

    // A live one leaves out old segments, and may count its clocks from there.
    Playlist& known = playlists_[read.address];
    const int64_t first = read.first.value_or(0);
    // A live playlist has something new if the number behind its last segment has changed,
    // whatever it left out at the front.
    const bool hasNew = !read.isLive || first + std::ssize(read.segments) != known.first + std::ssize(known.segments);
    known.readInVain = hasNew ? 0 : known.readInVain + 1;
    // This one's own marks are cleared first, else the loop below would take it for one left
    // behind.
    if (hasNew) known.hasStalled = known.isLeftBehind = false;
    if (hasNew)
        for (auto& [address, playlist] : playlists_) playlist.isLeftBehind |= playlist.hasStalled;
    if (!known.segments.empty()) {
        const int64_t end = known.first + std::ssize(known.segments);
        // The new segments are placed by one whose number both lists have. If 10 to 12 began at 0,
        // 6 and 12, and 11 to 13 now begin at 0, then 11 moves to 6 and 13 to 18. Without a common
        // number the new list follows the nearest known segment.
        const int64_t common = std::clamp(first, known.first, end - 1);
        const Segment& before = known.segments[common - known.first];
        const bool isCommon = common >= first && common < first + std::ssize(read.segments);
        const Segment& same = read.segments[isCommon ? common - first : 0];
        // Both differences are taken before the loop, which changes the segment that `same` refers
        // to.
        const int64_t later = before.start + (isCommon ? 0 : before.duration) - same.start;
        const int clocks = before.clock - same.clock;
        for (Segment& segment : read.segments) {
            segment.start += later;
            segment.clock += clocks;
        }
    }
    known.first = first;
    known.segments = std::move(read.segments);
}

bool SegmentTimes::HasStalled() const {
    return hasOwnSound_ && std::ranges::any_of(playlists_, [](const auto& playlist) {
               const Playlist& it = playlist.second;
               return it.readInVain >= kMostInVain && !it.isLeftBehind;
           });
}

bool SegmentTimes::HasFragments() const {
    return std::ranges::any_of(playlists_, [](const auto& playlist) {
        return std::ranges::any_of(playlist.second.segments, [](const Segment& it) { return !it.header.empty(); });
    });
}

bool SegmentTimes::NamesHeader(const std::string& name) const {
    return std::ranges::any_of(playlists_, [&](const auto& playlist) {
        return std::ranges::any_of(playlist.second.segments, [&](const Segment& it) { return it.header == name; });
    });
}

std::optional<int64_t> SegmentTimes::SizeOf(const std::string& name) const {
    for (const auto& [address, playlist] : playlists_)
        for (const Segment& segment : playlist.segments)
            if (segment.name == name) return segment.size;
    return std::nullopt;
}

int SegmentTimes::ClockAt(int64_t time) const {
    if (!clockBegins_) return clock_;
    const int64_t since = Between(*clockBegins_, av_rescale(time, kTicks, kSecond));
    return since < kSoundAhead ? clock_ - 1 : clock_;
}

void SegmentTimes::Seek(int64_t time) {
    // From here on times count from the origin, as the starts of the segments do.
    latest_ = Between(origin_, av_rescale(time, kTicks, kSecond));
    // FFmpeg begins with the whole segment of the pictures, and all else where that begins.
    for (const auto& [address, playlist] : playlists_)
        for (const Segment& segment : playlist.segments)
            if (playlist.hasPictures && segment.LiesAt(latest_)) latest_ = segment.start;
    // Without its playlist no line has a next segment, so Open goes by `latest_` alone.
    for (auto& [place, line] : lines_) line.playlist = nullptr;
    // Offsets that rest on the lengths in a playlist are dropped, and measured anew when their
    // clock is read again.
    std::erase_if(clocks_, [](const auto& clock) { return !clock.second.isExact; });
}

void SegmentTimes::GoOn(const SegmentTimes& before) {
    *this = before;
    // The copied lines point to the playlists of `before`, and belong to the places of its
    // connections.
    lines_.clear();
    for (auto& [address, playlist] : playlists_) {
        playlist.hasStalled |= playlist.readInVain >= kMostInVain;
        // If the opening finds nothing new, it brings this to 0, and counting begins there.
        playlist.readInVain = -1;    // the opening reads it too
        playlist.isLeftBehind = false;
    }
}

void SegmentTimes::Open(AVIOContext** place, const std::string& name, int64_t size) {
    Line found;
    const Segment* segment = nullptr;
    int64_t nearest = 0;
    const auto before = lines_.find(place);
    const bool hasBefore = before != lines_.end() && before->second.playlist;
    // An advert may come several times: then the next segment, or else the one that lies nearest.
    for (auto& [address, playlist] : playlists_) {
        for (size_t i = 0; i < playlist.segments.size(); ++i) {
            const Segment& other = playlist.segments[i];
            const int64_t number = playlist.first + int64_t(i);
            const bool isNext =
                hasBefore && before->second.playlist == &playlist && number == before->second.number + 1;
            // The next segment on this connection wins with -1, then one that lies at `latest_`
            // with 0. If two of the name begin at 100 and 400 and `latest_` is 390, outside both,
            // 291 stands against 11 and the second is taken.
            const int64_t away = isNext ? -1 : other.LiesAt(latest_) ? 0 : std::abs(other.start - latest_) + 1;
            if (other.name != name || (segment && away >= nearest)) continue;
            segment = &other;
            nearest = away;
            found = {&playlist, number, isNext ? before->second.end : std::nullopt};
        }
    }
    // A name that no playlist has leaves the connection as it was.
    if (!segment) return;
    latest_ = std::max(latest_, segment->start);
    Line& line = lines_[place] = found;
    // The old end goes to the Reader, and the line is empty until that has counted two pictures.
    // So a segment without pictures hands on no end.
    const std::optional<int64_t> end = std::exchange(line.end, std::nullopt);
    auto reader = std::make_unique<Reader>(*this, *line.playlist, line, *segment, end, *place, size);
    auto* buffer = static_cast<uint8_t*>(av_malloc(kChunk));
    AVIOContext* connection =
        buffer ? avio_alloc_context(buffer, kChunk, 0, reader.get(), Reader::Read, nullptr, Reader::Seek) : nullptr;
    // The Reader goes with its pointer, and FFmpeg keeps the plain connection.
    if (!connection) return av_free(buffer);
    // From here the connection owns the Reader, until Close takes it back.
    reader.release();
    connection->direct = 1;    // else it would read up to a place that is sought
    *place = connection;
}

AVIOContext* SegmentTimes::Close(AVIOContext* connection) {
    // Recognised by its read function. Any other connection comes back as it is, and in both cases
    // the caller still has to close what is returned.
    if (connection->read_packet != Reader::Read) return connection;
    const std::unique_ptr<Reader> reader(static_cast<Reader*>(connection->opaque));
    // The context doesn't free its buffer. It is taken from there, as FFmpeg may have put another
    // in its place.
    av_freep(&connection->buffer);
    avio_context_free(&connection);
    return reader->Connection();
}

// Pieces of sound don't begin and end with the pictures, so these have the last word.
int64_t SegmentTimes::OffsetOf(Playlist& playlist, const Segment& segment, int64_t told, bool isPicture,
                               const std::optional<int64_t>& end) {
    if (clocks_.empty()) {
        // The first clock of all is the measure for the others: it keeps its times, and the origin
        // is where the first playlist would begin on it.
        clocks_[segment.clock] = {0, true, true, true};
        origin_ = told - segment.start;
    }
    Clock& clock = clocks_.try_emplace(segment.clock).first->second;
    // An offset that came from sound is replaced once a picture of the same clock tells its time.
    // Readers that have theirs already keep it.
    if (!clock.isSet || (isPicture && !clock.isFromPicture)) {
        const auto before = clocks_.find(segment.clock - 1);
        const int64_t expected = playlist.origin.value_or(origin_) + segment.start;
        const bool goesOn = end && before != clocks_.end();
        // If the segment before ended at 900000 and this one tells 0, the offset is 900000.
        // Without such an end the start in the playlist has to do, and the offset isn't exact.
        clock = {Between(told, goesOn ? *end : expected), true, isPicture, goesOn && before->second.isExact};
        // Its times may just run on, and are exact then.
        for (const auto& [number, other] : clocks_)
            if (number != segment.clock && std::abs(other.offset - clock.offset) < (goesOn ? kTicks / 50 : kTicks / 2))
                clock = other;
        // A clock with the same offset as the one before is no change, so the beginning noted for
        // ClockAt stays where it was.
        if (before == clocks_.end() || before->second.offset != clock.offset) {
            clock_ = segment.clock;
            clockBegins_ = told + clock.offset;
        }
    }
    playlist.hasPictures |= isPicture;
    // Set once for each playlist, as its sound or pictures may begin a little off from the starts
    // that it tells. Later clocks are expected with the same distance.
    if (!playlist.origin) playlist.origin = told + clock.offset - segment.start;
    return clock.offset;
}

}    // namespace nolvaret
