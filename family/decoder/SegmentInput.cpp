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

constexpr std::chrono::milliseconds kLookForInterrupt{20};
constexpr int kMostInVain = 6;         // readings of a playlist: FFmpeg gives it up at the next one
constexpr int kSegmentsToBegin = 3;    // behind the sender of a live stream, unless the client says otherwise

// Also by hanging up in place of an answer.
bool HasServerFailed(int error) {
    constexpr int kFailures[] = {AVERROR_HTTP_SERVER_ERROR, AVERROR_EOF,        AVERROR(ECONNREFUSED),
                                 AVERROR(ECONNRESET),       AVERROR(ETIMEDOUT), AVERROR(EIO)};
    return std::ranges::find(kFailures, error) != std::end(kFailures);
}

// "": it isn't told.
std::string TextOf(AVIOContext& connection, const char* option) {
    uint8_t* told = nullptr;
    if (av_opt_get(&connection, option, AV_OPT_SEARCH_CHILDREN, &told) < 0 || !told) return "";
    const std::string text = reinterpret_cast<const char*>(told);
    av_free(told);
    return text;
}

AVIOContext* OpenText(const std::string& text) {
    auto* buffer = static_cast<uint8_t*>(av_memdup(text.data(), text.size()));
    AVIOContext* bytes =
        buffer ? avio_alloc_context(buffer, int(text.size()), 0, nullptr, nullptr, nullptr, nullptr) : nullptr;
    if (!bytes) av_free(buffer);
    return bytes;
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

// Of web radio that is joined in the middle of an MP3 frame FFmpeg wants hundreds of frames, which take seconds. Where
// the server says that it is MP3, a few show whether it's something else after all. Null: FFmpeg has to find out.
const AVInputFormat* FindMp3(AVIOContext& connection) {
    constexpr unsigned kEnoughBytes = 4096;
    const std::string type = TextOf(connection, "mime_type") + ";";
    if (!type.starts_with("audio/mpeg;") || avio_size(&connection) > 0) return nullptr;
    const AVInputFormat* format = nullptr;
    av_probe_input_buffer2(&connection, &format, "", nullptr, 0, kEnoughBytes);
    return format ? format : av_find_input_format("mp3");    // silence and tones look like several formats
}

bool IsInterrupted(const AVFormatContext& feed) {
    return feed.interrupt_callback.callback(feed.interrupt_callback.opaque);
}

}    // namespace

SegmentInput::SegmentInput(Reading& reading) : reading_(reading), longestWait_(reading.options->readUrlWait.Get()) {}

void SegmentInput::Attach(AVFormatContext& feed) {
    tables_.clear();
    open_ = feed.io_open;
    feed.opaque = this;
    feed.io_open = Open;
    feed.interrupt_callback = {EndsWait, this};
}

void SegmentInput::GoOn(const SegmentInput& before, bool isLost) {
    playlists_ = before.playlists_;
    variants_ = before.variants_;
    hasOwnSound_ = before.hasOwnSound_;
    if (!isLost) stretch_ = before.Stretch();
    for (auto& [address, playlist] : playlists_) {
        if (!isLost && !begin_) begin_ = playlist.list.BeginOf(*stretch_);
        playlist.from.reset();
        playlist.hasStalled |= playlist.readInVain >= kMostInVain;
        playlist.readInVain = -1;    // the opening reads it too
        playlist.isLeftBehind = false;
    }
}

int SegmentInput::EndsWait(void* self) {
    auto& input = *static_cast<SegmentInput*>(self);
    return input.reading_.time.IsOver() || input.EndsHere() || input.HasStalled() || input.reading_.edge.EndsOpening();
}

bool SegmentInput::HasEnded() const {
    return std::ranges::any_of(playlists_, [](const auto& playlist) { return !playlist.second.list.isLive; });
}

bool SegmentInput::HasStalled() const {
    return hasOwnSound_ && std::ranges::any_of(playlists_, [](const auto& playlist) {
               const Playlist& it = playlist.second;
               return it.readInVain >= kMostInVain && !it.isLeftBehind;
           });
}

// ---- What FFmpeg opens ----

int SegmentInput::Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    const bool isHls = feed->iformat && std::strcmp(feed->iformat->name, "hls") == 0;
    const bool isHttp = std::string_view(url).starts_with("http");
    if (const auto kept = isHls ? input.Kept(url) : std::nullopt) {
        av_opt_set_int(feed->priv_data, "http_persistent", 0, 0);    // it would make another request through this
        return (*place = OpenText(*kept)) ? 0 : AVERROR(ENOMEM);
    }
    if (isHls) input.AddOptions(options);
    const int error = isHls && !std::strstr(url, ".m3u") ? input.OpenSegment(feed, place, url, flags, *options)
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
    if (isHttp) input.cookies_ = TextOf(**place, "cookies");
    const bool isPlaylist = input.TakePlaylist(**place, url);
    if (!isHls && !isPlaylist) feed->iformat = FindMp3(**place);
    if (!isHls) return error;
    // A live playlist has to pass through here each time.
    if (input.Length() == 0) av_opt_set_int(feed->priv_data, "http_persistent", 0, 0);
    // Behind pictures that were reordered it doesn't believe that others are decoded when they are shown. It would take
    // that time from them, and read them all before the sound from another playlist.
    if (input.hasOwnSound_) av_opt_set(feed->priv_data, "seg_format_options", "fflags=+nofillin", 0);
    if (isPlaylist || !input.BeginsOther(place, url)) return error;
    feed->io_close2(feed, std::exchange(*place, nullptr));
    return AVERROR_EXIT;
}

// A playlist that can't have changed isn't fetched for each stretch. What it names is told from its address.
std::optional<std::string> SegmentInput::Kept(const std::string& url) const {
    if (!variants_.empty() && url == address_) return KeepVariant(variants_, variant_);
    const auto known = playlists_.find(variants_.empty() && url == address_ ? "" : url);
    if (known == playlists_.end() || known->second.list.isLive || known->second.isMoved) return std::nullopt;
    return known->second.list.TextOf(Stretch(), known->second.from.value_or(0));
}

// FFmpeg passes on those with which a playlist was fetched, but not from one stretch to the next.
void SegmentInput::AddOptions(AVDictionary** options) const {
    for (const auto& [name, value] : reading_.options->FFmpegOptions())
        av_dict_set(options, name.c_str(), value.c_str(), AV_DICT_DONT_OVERWRITE);
    if (!cookies_.empty()) av_dict_set(options, "cookies", cookies_.c_str(), AV_DICT_DONT_OVERWRITE);
    av_dict_set_int(options, "rw_timeout", std::chrono::microseconds(longestWait_).count(), AV_DICT_DONT_OVERWRITE);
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
        for (const auto next = Clock::now() + kLongRest; Clock::now() < next;
             std::this_thread::sleep_for(kLookForInterrupt))
            if (Clock::now() > *end || IsInterrupted(*feed)) return error;
    }
}

// FFmpeg would keep the codecs of the one before. The tables stand at its beginning, which has come by now.
bool SegmentInput::BeginsOther(AVIOContext** place, const std::string& url) {
    const AVIOContext& bytes = **place;
    StreamTables& tables = tables_[place];
    tables.Read(bytes.buf_ptr, bytes.buf_end - bytes.buf_ptr);
    if (!tables.HasOtherCodec()) return false;
    for (auto& [address, playlist] : playlists_) playlist.list.CutAt(url);
    return true;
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
    const std::string told = TextOf(bytes, "location"), address = told.empty() ? url : told;
    if (address_.empty()) address_ = address;
    PutBack(bytes, Take(ReadToEnd(bytes), url));
    if (const auto own = playlists_.find(url); own != playlists_.end()) own->second.isMoved = address != url;
    return true;
}

// ---- Its playlists ----

std::string SegmentInput::Take(const std::string& told, const std::string& url) {
    SegmentList list(told);
    hasOwnSound_ |= list.namesSound;
    if (told.find("#EXT-X-STREAM-INF:") != told.npos) variants_ = told;
    const bool isHls = told.find("#EXT-X-") != told.npos;    // else it may be a list of radio stations
    if (list.segments.empty() || !isHls) return KeepVariant(told, variant_);

    // A file may be read while it's written.
    const bool isWeb = url.starts_with("http") && list.tellsNumbers;
    const auto [place, isNew] = playlists_.try_emplace(variants_.empty() ? "" : url, Playlist{list});
    Playlist& known = place->second;
    const bool hasNew = !list.isLive || isNew || list.End() != known.list.End();
    known.readInVain = hasNew ? 0 : known.readInVain + 1;
    if (hasNew) known.hasStalled = known.isLeftBehind = false;
    if (hasNew)
        for (auto& [address, playlist] : playlists_) playlist.isLeftBehind |= playlist.hasStalled;
    if (!isNew) list.GoOnFrom(known.list, isWeb && list.End() <= known.behind);
    known.list = std::move(list);
    if (isWeb) known.behind = std::max(known.list.first, known.list.End() / 2);
    if (isWeb && known.list.isLive) {
        const int64_t longest = std::ranges::max(known.list.segments, {}, &SegmentList::Segment::duration).duration;
        reading_.edge.Read(known.list.End(), longest / kMillisecond, NowMs());
    }
    if (!known.from) known.from = BeginOf(known.list);
    return known.list.TextOf(*stretch_, *known.from);
}

int64_t SegmentInput::BeginOf(SegmentList& list) {
    if (!list.isLive) {
        if (!stretch_) stretch_ = list.segments[0].stretch;
        return list.first;
    }
    int64_t index = -kSegmentsToBegin;
    for (const auto& [name, value] : reading_.options->FFmpegOptions())
        if (name == "live_start_index") index = std::atoi(value.c_str());
    const int64_t count = std::ssize(list.segments);
    int64_t number = list.first + (index < 0 ? std::max<int64_t>(count + index, 0) : std::min(index, count - 1));
    if (list.Has(reading_.edge.SeenTo())) number = std::max(number, reading_.edge.SeenTo());
    // One playlist may be read a little later than another.
    if (!begin_) begin_ = number;
    if (list.Has(*begin_) && std::abs(*begin_ - number) < kSegmentsToBegin) number = *begin_;
    const int stretch = list.segments[number - list.first].stretch;
    if (!stretch_) stretch_ = stretch;
    if (!list.tellsStretches)
        for (SegmentList::Segment& segment : list.segments) segment.stretch += *stretch_ - stretch;
    const bool isIn = list.segments[number - list.first].stretch == *stretch_;
    return isIn ? number : list.BeginOf(*stretch_).value_or(number);
}

// ---- Stretches ----

void SegmentInput::GoTo(int stretch, int variant, int64_t time) {
    stretch_ = stretch;
    variant_ = variant;
    for (auto& [address, playlist] : playlists_) playlist.from = playlist.list.NumberAt(stretch, time);
}

bool SegmentInput::EndsHere() const {
    return std::ranges::any_of(tables_, [](const auto& tables) { return tables.second.HasOtherCodec(); });
}

std::optional<int> SegmentInput::Next() const {
    std::optional<int> next;
    for (const auto& [address, playlist] : playlists_)
        for (const SegmentList::Segment& segment : playlist.list.segments)
            if (segment.stretch > Stretch() && (!next || segment.stretch < *next)) next = segment.stretch;
    return next;
}

int SegmentInput::StretchAt(int64_t time) const {
    const SegmentList& list = playlists_.begin()->second.list;
    const auto next = std::ranges::upper_bound(list.segments, time, {}, &SegmentList::Segment::start);
    return next == list.segments.begin() ? next->stretch : std::prev(next)->stretch;
}

int64_t SegmentInput::StartOf(int stretch, int64_t time) const {
    const SegmentList& list = playlists_.begin()->second.list;
    const int64_t number = list.NumberAt(stretch, time);
    return list.Has(number) ? list.segments[number - list.first].start : 0;
}

bool SegmentInput::HasFragments() const {
    const std::vector<SegmentList::Segment>& segments = playlists_.begin()->second.list.segments;
    return (segments.front().lines + segments.back().before).find("#EXT-X-MAP") != std::string::npos;
}

int64_t SegmentInput::Length() const {
    int64_t longest = 0;
    for (const auto& [address, playlist] : playlists_) {
        if (playlist.list.isLive) return 0;
        const SegmentList::Segment& last = playlist.list.segments.back();
        longest = std::max(longest, last.start + last.duration);
    }
    return longest;
}

}    // namespace nolvaret
