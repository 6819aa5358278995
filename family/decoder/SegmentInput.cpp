#include "family/decoder/SegmentInput.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <thread>
#include <utility>

namespace nolvaret {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kLookAgain{20};

// Also by hanging up in place of an answer.
bool HasServerFailed(int error) {
    constexpr int kFailures[] = {AVERROR_HTTP_SERVER_ERROR, AVERROR_EOF,        AVERROR(ECONNREFUSED),
                                 AVERROR(ECONNRESET),       AVERROR(ETIMEDOUT), AVERROR(EIO)};
    return std::ranges::find(kFailures, error) != std::end(kFailures);
}

// Several playlists may come through one connection, which tells the last one's.
std::string AddressOf(AVIOContext& bytes, const std::string& opened) {
    uint8_t* told = nullptr;
    if (av_opt_get(&bytes, "location", AV_OPT_SEARCH_CHILDREN, &told) < 0 || !told) return opened;
    const std::string address = reinterpret_cast<const char*>(told);
    av_free(told);
    return address;
}

std::string ReadToEnd(AVIOContext& bytes) {
    std::string text;
    char part[1 << 12];
    for (int got = 0; (got = avio_read(&bytes, reinterpret_cast<uint8_t*>(part), sizeof part)) > 0;)
        text.append(part, got);
    return text;
}

// As if that came next, and then the end.
void PutBack(AVIOContext& bytes, const std::string& text) {
    const size_t size = std::max<size_t>(text.size(), bytes.buffer_size);
    auto* buffer = static_cast<uint8_t*>(av_malloc(size));
    if (!buffer) return;
    av_free(bytes.buffer);
    bytes.buffer = bytes.buf_ptr = bytes.checksum_ptr = buffer;
    bytes.buf_end = std::copy(text.begin(), text.end(), buffer);
    bytes.buffer_size = static_cast<int>(size);
    bytes.pos = std::ssize(text);
    bytes.eof_reached = 0;
}

bool IsInterrupted(const AVFormatContext& feed) {
    return feed.interrupt_callback.callback(feed.interrupt_callback.opaque);
}

}    // namespace

SegmentInput::SegmentInput(AVFormatContext& feed, Reading& reading)
    : open_(feed.io_open), close_(feed.io_close2), reading_(reading), longestWait_(reading.options->readUrlWait.Get()) {
    feed.opaque = this;
    feed.io_open = Open;
    feed.io_close2 = Close;
    feed.interrupt_callback = {EndsWait, this};
}

int SegmentInput::EndsWait(void* self) {
    auto& input = *static_cast<SegmentInput*>(self);
    return input.reading_.time.IsOver() || input.HasBegunAnew() || input.HasStalled() ||
           input.reading_.edge.EndsOpening();
}

bool SegmentInput::HasOtherCodec() {
    ReadNew();
    return std::ranges::any_of(tables_, [](const auto& playlist) { return playlist.second.HasOtherCodec(); });
}

bool SegmentInput::HasEnded() {
    ReadNew();
    return hasEnded_;
}

bool SegmentInput::HasBegunAnew() {
    ReadNew();
    return hasBegunAnew_;
}

bool SegmentInput::HasStalled() {
    ReadNew();
    return times_.HasStalled();
}

// One connection may bring many segments, and this isn't called for each. But all that FFmpeg reads passes through the
// connection's checksum.
int SegmentInput::Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    const bool isHls = feed->iformat && std::strcmp(feed->iformat->name, "hls") == 0;
    const bool isHttp = std::string_view(url).starts_with("http");
    Part part = input.PartOf(url, options ? *options : nullptr);
    const int error = isHls && !std::strstr(url, ".m3u") ? input.OpenSegment(feed, place, url, flags, *options, part)
                                                         : input.open_(feed, place, url, flags, options);
    if (error >= 0 && !input.answeredAt_) {
        input.answeredAt_ = Clock::now();
        // Of others the first packets tell that.
        if (std::string_view(url).starts_with("srt") && input.reading_.answeredAt == 0)
            input.reading_.answeredAt = NowMs();
        // An HTTP connection doesn't use it any more, but FFmpeg gives it to those for segments and new playlists.
        if (isHttp)
            av_opt_set_int(*place, "rw_timeout", std::chrono::microseconds(input.longestWait_).count(),
                           AV_OPT_SEARCH_CHILDREN);
    }
    if (error < 0 || !(isHls || (isHttp && !feed->iformat))) return error;
    const bool isPlaylist = input.TakePlaylist(**place, url);
    if (!isHls) return error;
    if (!input.hasSegments_) input.Prepare(*feed);
    input.hasSegments_ |= !isPlaylist;
    if (!isPlaylist) input.ConvertFragments(*feed, place, part);
    AVIOContext& bytes = **place;
    const int64_t readTo = isPlaylist ? bytes.pos : avio_tell(&bytes);
    Connection& connection = input.connections_[&bytes] = {&input, &bytes, &input.tables_[place], readTo, url};
    bytes.checksum = reinterpret_cast<unsigned long>(&connection);
    bytes.checksum_ptr = bytes.buf_ptr;
    bytes.update_checksum = BeforeRefill;
    if (!isPlaylist && input.times_.MayBeginAnew()) input.times_.Open(place, part.name, part.size);
    return error;
}

SegmentInput::Part SegmentInput::PartOf(std::string_view url, const AVDictionary* options) const {
    if (url.starts_with("crypto")) url.remove_prefix(7);
    const AVDictionaryEntry* from = av_dict_get(options, "offset", nullptr, 0);
    const AVDictionaryEntry* to = av_dict_get(options, "end_offset", nullptr, 0);
    Part part{SegmentList::NameOf(std::string(url), from ? from->value : nullptr)};
    part.isHttp = url.starts_with("http");
    if (!from || !to) return part;
    part.offset = std::atoll(from->value);
    part.size = times_.SizeOf(part.name).value_or(std::atoll(to->value) - part.offset);
    return part;
}

bool SegmentInput::TakePlaylist(AVIOContext& bytes, const std::string& url) {
    constexpr std::string_view kBegin = "#EXTM3U";
    char begin[kBegin.size()];
    const int got = std::max(avio_read(&bytes, reinterpret_cast<uint8_t*>(begin), sizeof begin), 0);
    if (got <= bytes.buf_ptr - bytes.buffer)
        bytes.buf_ptr -= got;
    else    // it has come in pieces, and the buffer keeps only the last one
        PutBack(bytes, std::string(begin, got).append(bytes.buf_ptr, bytes.buf_end));
    if (std::string_view(begin, got) != kBegin) return false;
    const std::string told = ReadToEnd(bytes), address = AddressOf(bytes, url);
    SegmentList list(told, address);
    // What is named before the stop has played already. Parts of a file may only tell where the one before ends.
    const int64_t seenTo = reading_.edge.SeenTo();
    const bool hasParts = !list.segments.empty() && list.segments.back().size;
    if (list.isLive && !hasParts && list.first && seenTo > *list.first &&
        seenTo < *list.first + std::ssize(list.segments))
        list = SegmentList(told, address, seenTo);
    PutBack(bytes, list.text);
    Take(list);
    return true;
}

// Before the first segment: later on FFmpeg would lose some.
void SegmentInput::Prepare(const AVFormatContext& feed) {
    ReadNew();
    if (times_.MayBeginAnew() || times_.HasFragments()) av_opt_set_int(feed.priv_data, "http_persistent", 0, 0);
    av_opt_get_int(feed.priv_data, "extension_picky", 0, &isPicky_);
    // Behind pictures that were reordered it doesn't believe that others are decoded when they are shown. It would take
    // that time from them, and read them all before the sound from another playlist.
    if (times_.HasOwnSound()) av_opt_set(feed.priv_data, "seg_format_options", "fflags=+nofillin", 0);
}

void SegmentInput::ConvertFragments(const AVFormatContext& feed, AVIOContext** place, Part& part) {
    TransportSegment::Header& header = headers_[place];
    const bool isHeader = times_.NamesHeader(part.name);
    if (!isHeader && header.bytes.empty()) return;
    if (!part.isHttp) avio_seek(*place, part.offset, SEEK_SET);
    *place = isHeader ? TransportSegment::OpenHeader(*place, part.size, header, feed.interrupt_callback)
                      : TransportSegment::Open(*place, part.size, header, feed.interrupt_callback);
    part.size = INT64_MAX;    // which ends by itself
    // FFmpeg refuses transport streams that are named as films. These can't be anything else.
    av_opt_set_int(feed.priv_data, "extension_picky", isPicky_ && !header.isConverted, 0);
}

// FFmpeg would leave it out, and all others while its server fails.
int SegmentInput::OpenSegment(AVFormatContext* feed, AVIOContext** place, const char* url, int flags,
                              const AVDictionary* options, const Part& part) {
    std::optional<Clock::time_point> end;
    for (;;) {
        AVDictionary* own = nullptr;    // what is used is taken out
        av_dict_copy(&own, options, 0);
        if (part.size != INT64_MAX) av_dict_set_int(&own, "end_offset", part.offset + part.size, 0);
        const int error = open_(feed, place, url, flags, &own);
        av_dict_free(&own);
        if (!HasServerFailed(error)) return error;
        if (!end) end = Clock::now() + longestWait_;
        for (const auto next = Clock::now() + kLongRest; Clock::now() < next; std::this_thread::sleep_for(kLookAgain))
            if (Clock::now() > *end || IsInterrupted(*feed)) return error;
    }
}

int SegmentInput::Close(AVFormatContext* feed, AVIOContext* connection) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    input.ReadNew();
    connection = SegmentTimes::Close(connection);
    // One that was to bring another playlist doesn't tell that this one has ended.
    if (const auto last = input.connections_.extract(connection); last && !last.mapped().playlist.empty())
        input.times_.Read({last.mapped().playlist, last.mapped().address});
    return input.close_(feed, TransportSegment::Close(connection));
}

unsigned long SegmentInput::BeforeRefill(unsigned long connection, const uint8_t*, unsigned) {
    Connection& from = *reinterpret_cast<Connection*>(connection);
    from.input->ReadNew(from);
    return connection;
}

void SegmentInput::ReadNew() {
    for (auto& [bytes, connection] : connections_) ReadNew(connection);
}

void SegmentInput::ReadNew(Connection& connection) {
    AVIOContext& bytes = *connection.bytes;
    const int64_t size = std::min<int64_t>(bytes.pos - connection.readTo, bytes.buf_end - bytes.buffer);
    connection.readTo = bytes.pos;
    std::string& playlist = connection.playlist;
    if (size > 0) {
        const uint8_t* first = bytes.buf_end - size;
        connection.tables->Read(first, size);
        const std::string_view text(reinterpret_cast<const char*>(first), size);
        const size_t begin = text.rfind("#EXTM3U");
        if (begin != text.npos) {
            if (!playlist.empty()) times_.Read({playlist, connection.address});
            playlist = text.substr(begin);
            connection.address = AddressOf(bytes, connection.address);
        } else if (!playlist.empty()) {
            playlist += text;
        }
    }
    if (bytes.eof_reached && !playlist.empty()) Take({std::exchange(playlist, {}), connection.address});
}

void SegmentInput::Take(const SegmentList& list) {
    times_.Read(list);
    hasEnded_ |= !list.isLive;
    // A file may be read while it's written.
    if (!list.first || list.segments.empty() || !list.address.starts_with("http")) return;
    const int64_t end = *list.first + std::ssize(list.segments);
    if (list.isLive) {
        const int64_t longest = std::ranges::max(list.segments, {}, &SegmentList::Segment::duration).duration;
        const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch());
        reading_.edge.Read(end, longest * 1000 / SegmentList::kTicks, now.count());
    }
    // One that is only a little older comes from a slow cache.
    const int64_t behind = std::max(*list.first, end / 2);
    if (behind_.size() > kMostPlaylists) behind_.clear();
    const auto before = behind_.try_emplace(list.address, behind).first;
    hasBegunAnew_ |= end <= before->second;
    before->second = behind;
}

}    // namespace nolvaret
