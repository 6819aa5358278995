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

constexpr size_t kMostPlaylists = 100;    // a server may send each request to another address
constexpr std::chrono::milliseconds kAskAgain{500}, kLookAgain{20};

// Also by hanging up in place of an answer.
bool HasServerFailed(int error) {
    constexpr int kFailures[] = {AVERROR_HTTP_SERVER_ERROR, AVERROR_EOF,        AVERROR(ECONNREFUSED),
                                 AVERROR(ECONNRESET),       AVERROR(ETIMEDOUT), AVERROR(EIO)};
    return std::ranges::find(kFailures, error) != std::end(kFailures);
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
    const int error = isSegment ? input.OpenSegment(feed, place, url, flags, *options)
                                : input.open_(feed, place, url, flags, options);
    if (error >= 0 && !input.answeredAt_) {
        input.answeredAt_ = Clock::now();
        // An HTTP connection doesn't use it any more, but FFmpeg gives it to those for segments and new playlists.
        if (std::string_view(url).starts_with("http"))
            av_opt_set_int(*place, "rw_timeout", std::chrono::microseconds(input.longestWait_).count(),
                           AV_OPT_SEARCH_CHILDREN);
    }
    if (error < 0 || !isHls) return error;
    AVIOContext& bytes = **place;
    Connection& connection = input.connections_[&bytes] = {&input, &bytes, &input.tables_[place], bytes.pos};
    bytes.checksum = reinterpret_cast<unsigned long>(&connection);
    bytes.checksum_ptr = bytes.buf_ptr;
    bytes.update_checksum = BeforeRefill;
    return error;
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
    input.connections_.erase(connection);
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
    const AVIOContext& bytes = *connection.bytes;
    const int64_t size = std::min<int64_t>(bytes.pos - connection.readTo, bytes.buf_end - bytes.buffer);
    connection.readTo = bytes.pos;
    std::string& playlist = connection.playlist;
    if (size > 0) {
        const uint8_t* first = bytes.buf_end - size;
        connection.tables->Read(first, size);
        const std::string_view text(reinterpret_cast<const char*>(first), size);
        const size_t begin = text.rfind("#EXTM3U");
        if (begin != text.npos)
            playlist = text.substr(begin);
        else if (!playlist.empty())
            playlist += text;
    }
    if (bytes.eof_reached && !playlist.empty()) ReadPlaylist(std::exchange(playlist, {}), *connection.bytes);
}

void SegmentInput::ReadPlaylist(const std::string& text, AVIOContext& bytes) {
    hasEnded_ |= text.find("\n#EXT-X-ENDLIST") != text.npos;
    constexpr std::string_view kNumber = "\n#EXT-X-MEDIA-SEQUENCE:";
    const size_t number = text.find(kNumber);
    if (number == text.npos) return;
    const int64_t first = std::atoll(text.c_str() + number + kNumber.size());
    int64_t end = first;
    for (size_t at = 0; (at = text.find("\n#EXTINF:", at)) != text.npos; ++at) ++end;
    uint8_t* address = nullptr;    // several playlists may come through one connection
    if (end == first || av_opt_get(&bytes, "location", AV_OPT_SEARCH_CHILDREN, &address) < 0) return;
    // One that is only a little older comes from a slow cache.
    const int64_t behind = std::max(first, end / 2);
    if (behind_.size() > kMostPlaylists) behind_.clear();
    const auto before = behind_.try_emplace(reinterpret_cast<const char*>(address), behind).first;
    av_free(address);
    hasBegunAnew_ |= end <= before->second;
    before->second = behind;
}

}    // namespace nolvaret
