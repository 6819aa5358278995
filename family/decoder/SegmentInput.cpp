#include "family/decoder/SegmentInput.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <thread>
#include <utility>

#include "family/decoder/FileInput.h"

namespace nolvaret {

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kLongestPlaylist = 1 << 20;
constexpr std::chrono::milliseconds kAskAgain{500}, kLookAgain{20};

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

// Nothing has been read yet.
void KeepAll(AVIOContext& playlist) {
    auto* buffer = static_cast<uint8_t*>(av_malloc(kLongestPlaylist));
    if (!buffer) return;
    av_free(playlist.buffer);
    playlist.buffer = playlist.buf_ptr = playlist.buf_end = playlist.checksum_ptr = buffer;
    playlist.buffer_size = kLongestPlaylist;
}

bool IsInterrupted(const AVFormatContext& feed) {
    return feed.interrupt_callback.callback(feed.interrupt_callback.opaque);
}

}    // namespace

SegmentInput::SegmentInput(AVFormatContext& feed, std::chrono::milliseconds longestWait)
    : open_(feed.io_open), close_(feed.io_close2), longestWait_(longestWait) {
    feed.opaque = this;
    feed.io_open = Open;
    feed.io_close2 = Close;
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

// One connection may bring many segments, and this isn't called for each. But all that FFmpeg reads passes through the
// connection's checksum.
int SegmentInput::Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    const bool isHls = feed->iformat && std::strcmp(feed->iformat->name, "hls") == 0;
    const bool isSegment = isHls && !std::strstr(url, ".m3u");
    const AVDictionaryEntry *from = nullptr, *to = nullptr;    // of a segment that is a part of a file
    if (isSegment) {
        from = av_dict_get(*options, "offset", nullptr, 0);
        to = av_dict_get(*options, "end_offset", nullptr, 0);
    }
    const int64_t size = from && to ? std::atoll(to->value) - std::atoll(from->value) : INT64_MAX;
    const int error = isSegment ? input.OpenSegment(feed, place, url, flags, *options)
                                : input.open_(feed, place, url, flags, options);
    if (error >= 0 && !input.answeredAt_) {
        input.answeredAt_ = Clock::now();
        // An HTTP connection doesn't use it any more, but FFmpeg gives it to those for segments and new playlists.
        if (std::string_view(url).starts_with("http"))
            av_opt_set_int(*place, "rw_timeout", std::chrono::microseconds(input.longestWait_).count(),
                           AV_OPT_SEARCH_CHILDREN);
    }
    if (error >= 0 && !feed->iformat && std::strstr(url, ".m3u")) KeepAll(**place);
    if (error < 0 || !isHls) return error;
    AVIOContext& bytes = **place;
    Connection& connection = input.connections_[&bytes] = {&input, &bytes, &input.tables_[place], bytes.pos, url};
    bytes.checksum = reinterpret_cast<unsigned long>(&connection);
    bytes.checksum_ptr = bytes.buf_ptr;
    bytes.update_checksum = BeforeRefill;
    if (isSegment) input.CorrectTimes(*feed, place, url, size);
    return error;
}

void SegmentInput::CorrectTimes(AVFormatContext& feed, AVIOContext** place, const char* url, int64_t size) {
    if (!std::exchange(hasSegments_, true)) {
        ReadNew();
        ReadFirstPlaylist(feed);
        if (times_.BeginAnew()) av_opt_set_int(feed.priv_data, "http_persistent", 0, 0);
    }
    int64_t isKept = 0;    // and brings the next segments unseen
    av_opt_get_int(feed.priv_data, "http_persistent", 0, &isKept);
    if (times_.MayBeginAnew() && !(isKept && std::strstr(url, "http"))) times_.Open(place, url, size);
}

// FFmpeg has opened and read it before it knew the format.
void SegmentInput::ReadFirstPlaylist(AVFormatContext& feed) {
    AVIOContext* bytes = feed.pb;
    if (!bytes) return;
    std::string text;
    if (feed.flags & AVFMT_FLAG_CUSTOM_IO) {
        text = ReadText(*bytes);
    } else if (bytes->pos == bytes->buf_end - bytes->buffer) {
        text.assign(bytes->buffer, bytes->buf_end);
    }
    times_.ReadPlaylist(text, AddressOf(*bytes, feed.url));
}

// FFmpeg would leave it out, and all others while its server fails.
int SegmentInput::OpenSegment(AVFormatContext* feed, AVIOContext** place, const char* url, int flags,
                              const AVDictionary* options) {
    std::optional<Clock::time_point> end;
    for (;;) {
        AVDictionary* own = nullptr;    // what is used is taken out
        av_dict_copy(&own, options, 0);
        const int error = open_(feed, place, url, flags, &own);
        av_dict_free(&own);
        if (!HasServerFailed(error)) return error;
        if (!end) end = Clock::now() + longestWait_;
        for (const auto next = Clock::now() + kAskAgain; Clock::now() < next; std::this_thread::sleep_for(kLookAgain))
            if (Clock::now() > *end || IsInterrupted(*feed)) return error;
    }
}

int SegmentInput::Close(AVFormatContext* feed, AVIOContext* connection) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    input.ReadNew();
    connection = SegmentTimes::Close(connection);
    // One that was to bring another playlist doesn't tell that this one has ended.
    if (const auto last = input.connections_.extract(connection); last && !last.mapped().playlist.empty())
        input.times_.ReadPlaylist(last.mapped().playlist, last.mapped().address);
    return input.close_(feed, connection);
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
            if (!playlist.empty()) times_.ReadPlaylist(playlist, connection.address);
            playlist = text.substr(begin);
            connection.address = AddressOf(bytes, connection.address);
        } else if (!playlist.empty()) {
            playlist += text;
        }
    }
    if (bytes.eof_reached && !playlist.empty()) ReadPlaylist(std::exchange(playlist, {}), connection.address);
}

void SegmentInput::ReadPlaylist(const std::string& text, const std::string& address) {
    times_.ReadPlaylist(text, address);
    hasEnded_ |= text.find("\n#EXT-X-ENDLIST") != text.npos;
    constexpr std::string_view kNumber = "\n#EXT-X-MEDIA-SEQUENCE:";
    const size_t number = text.find(kNumber);
    if (number == text.npos) return;
    const int64_t first = std::atoll(text.c_str() + number + kNumber.size());
    int64_t end = first;
    for (size_t at = 0; (at = text.find("\n#EXTINF:", at)) != text.npos; ++at) ++end;
    if (end == first || !address.starts_with("http")) return;    // a file may be read while it's written
    // One that is only a little older comes from a slow cache.
    const int64_t behind = std::max(first, end / 2);
    if (behind_.size() > kMostPlaylists) behind_.clear();
    const auto before = behind_.try_emplace(address, behind).first;
    hasBegunAnew_ |= end <= before->second;
    before->second = behind;
}

}    // namespace nolvaret
