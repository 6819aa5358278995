/*
 * Reads the captions of a separate file into memory and hands those of a given time span to
 * Captions. Open starts Read on a pool thread, which fills a Content that the decoding thread
 * leaves alone until IsThere finds the work done and moves it over. Feed needs an IsThere that
 * returned true: it takes a first entry for granted, which S_OK from Read guarantees.
 */
#include "family/decoder/CaptionFile.h"

#include <cmath>
#include <fstream>
#include <utility>

#include "family/decoder/Captions.h"
#include "family/decoder/MediaResults.h"
#include "foundation/Timecode.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

// By the first timecode: "00:00:01;00".
bool CountsDropFrame(const std::string& path) {
    std::ifstream file(path);
    // Lines without colons at places 2 and 5, such as a header, are passed over. The first
    // timecode decides for the whole file.
    for (std::string line; std::getline(file, line);)
        if (line.size() > 8 && line[2] == ':' && line[5] == ':') return line[8] == ';';
    return false;
}

// The file's timecodes are read as clock times. At 29.97 they fall behind the clock, or leave out numbers.
int64_t ToMediaTime(int64_t time, double rate, bool isDropFrame) {
    const double whole = std::round(rate);
    // Goes on for rates such as 30000/1001, where 30 / 29.97 is 1.001. At 25 the quotient is 1 and
    // the time stays as it is.
    if (std::abs(whole / rate - 1.001) > 1e-5) return time;
    // The time is turned back into the digits of its timecode, and these into a frame number. One
    // hour without dropped numbers is frame 108000, which lies at 3603.6 s; with them it is frame
    // 107892, almost exactly 3600 s.
    const Z_TIMECODE told = FpsTimeToTimecode(RoundToInt64(ToSeconds(time) * whole), whole, false);
    const int32_t frames = TimecodeToFrames(told, rate, isDropFrame ? DropFrame::Yes : DropFrame::No);
    return RoundToInt64(frames / rate * kSecond);
}

}    // namespace

void CaptionFile::Open(const std::string& path) {
    whyMissing_ = Z_E_TIMEOUT;
    coming_ = std::make_shared<Content>();
    // The job has its own share of the content and a copy of the path, so it uses nothing of this
    // object while the disk is slow.
    reading_ =
        StartWork([path, content = coming_] { content->result = ComCall([&] { return Read(path, *content); }); });
}

bool CaptionFile::IsThere(std::chrono::steady_clock::time_point latest) {
    // The default for `latest` is a moment that has passed, so this then asks without waiting.
    if (coming_ && reading_.wait_until(latest) == std::future_status::ready) {
        content_ = std::move(*coming_);
        coming_.reset();
        whyMissing_ = content_.result;
    }
    return content_.result == S_OK;
}

HRESULT CaptionFile::Read(const std::string& path, Content& content) {
    AVFormatContext* opened = nullptr;
    // The prefix keeps FFmpeg from taking a colon in the path for the end of a protocol's name.
    if (const int error = avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, nullptr); error < 0)
        return ToResult(error);
    const MediaFilePtr file(opened);
    const PacketPtr packet(av_packet_alloc());
    // An error while reading ends the loop as the file's end does, and the entries found until
    // then count.
    while (packet && av_read_frame(file.get(), packet.get()) >= 0) {
        const AVStream& stream = *file->streams[packet->stream_index];
        if (stream.codecpar->codec_id == AV_CODEC_ID_EIA_608 && packet->pts != AV_NOPTS_VALUE)
            content.entries.push_back(
                {FromStreamTime(packet->pts, stream.time_base), 0, {packet->data, packet->data + packet->size}});
        av_packet_unref(packet.get());
    }
    content.isDropFrame = CountsDropFrame(path);
    return content.entries.empty() ? MEDIA_E_NOT_PLAYABLE : S_OK;
}

void CaptionFile::Feed(int64_t from, int64_t to, int64_t start, double rate, Captions& captions) {
    // Starts from the time that the file told, so a second change of rate doesn't build on the
    // first one's rounding.
    if (std::exchange(rate_, rate) != rate)
        for (Entry& entry : content_.entries) entry.time = ToMediaTime(entry.told, rate, content_.isDropFrame);
    if (content_.entries.front().time < start) start = 0;    // it counts from the film's first frame
    // The span includes `from` but not `to`, so a caption on the border of two spans is given
    // once. With a start of 3600 s, an entry at 3605 s counts as 5 s.
    for (const Entry& entry : content_.entries)
        if (entry.time - start >= from && entry.time - start < to)
            captions.Take(entry.triplets.data(), entry.triplets.size());
}

}    // namespace nolvaret
