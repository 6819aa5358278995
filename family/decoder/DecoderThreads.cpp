#include "family/decoder/DecoderThreads.h"

#include <algorithm>
#include <cmath>

#include "family/decoder/PacketHead.h"
#include "platform/system/ParallelFor.h"

namespace nolvaret {
namespace {

constexpr int kMostThreads = 8;
// What one thread surely decodes in a second: half of 1080p25, or so many bits.
constexpr double kPixelsPerThread = 1920 * 1088 * 25 / 2, kBitsPerThread = 15e6;
constexpr int kPicturesToJudge = 12;    // more than are decoded ahead at once
constexpr int kUsualSeeks = 3;          // to the in point, and once more
// The exchange holds up the pictures for a moment, so a reader that only catches up, as when many lists start at once,
// must not cause it. The reader has to be ahead of the clock, or to wait through so many runs of pictures.
constexpr std::chrono::milliseconds kClearLead(500);
constexpr int kSlowRunsToGrow = 10;
// So early in a group of pictures, which may last ten seconds, decoding it again is quicker than waiting for the next.
constexpr int kMostPacketsAgain = 32;

bool IsIntraOnly(const AVCodecParameters& codec) {
    const AVCodecDescriptor* kind = avcodec_descriptor_get(codec.codec_id);
    return kind && (kind->props & AV_CODEC_PROP_INTRA_ONLY);
}

bool Can(const AVCodecParameters& codec, int capability) {
    const AVCodec* decoder = avcodec_find_decoder(codec.codec_id);
    return decoder && (decoder->capabilities & capability);
}

int ThreadsForRealTime(const MediaStream& stream, int most) {
    const AVCodecParameters& codec = *stream.codec;
    if (stream.rate.num <= 0) return most;
    const double needed = std::max({2.0, av_q2d(stream.rate) * codec.width * codec.height / kPixelsPerThread,
                                    static_cast<double>(codec.bit_rate) / kBitsPerThread});
    return static_cast<int>(std::min<double>(std::ceil(needed), most));
}

}    // namespace

DecoderThreads::DecoderThreads(const MediaStream& stream)
    : codec_(*stream.codec), frameDuration_(ToDuration(std::clamp<int64_t>(stream.FrameDuration(), 0, kSecond))) {
    const int cores = std::min(kMostThreads, ParallelThreads());
    const int usual = codec_.height > 1152 ? cores : std::min(4, cores);
    chosen_ = most_ = {cores, !Can(codec_, AV_CODEC_CAP_FRAME_THREADS)};
    if (most_.onlySlices) return;
    if (IsIntraOnly(codec_))
        chosen_ = {usual, Can(codec_, AV_CODEC_CAP_SLICE_THREADS)};
    else if (codec_.codec_id == AV_CODEC_ID_H264)
        chosen_.count = ThreadsForRealTime(stream, usual);
    else
        chosen_.count = most_.count = usual;    // we can't tell where such a decoder may be exchanged
}

bool DecoderThreads::DecodeEachAlone() const { return chosen_.onlySlices && IsIntraOnly(codec_); }

void DecoderThreads::NotePicture(Clock::time_point now) {
    due_ = due_.value_or(now) + frameDuration_;
    isAhead_ = *due_ - now > kClearLead;
    if (pictures_ == kPicturesToJudge) {
        slowRuns_ = 2 * waited_ > now - since_ ? std::min(slowRuns_ + 1, kSlowRunsToGrow) : 0;
        pictures_ = 0;
    }
    if (pictures_++ > 0) return;
    since_ = now;
    waited_ = {};
}

void DecoderThreads::NoteSeek() {
    pictures_ = packets_ = 0;
    mayGoBack_ = true;
    due_.reset();
    if (seeks_ <= kUsualSeeks) ++seeks_;
}

DecoderThreads::Growth DecoderThreads::GrowsAt(const AVPacket& packet) {
    if (chosen_ == most_) return Growth::None;
    const bool isClean = IsCleanStart(packet);
    if (mayGoBack_) {
        const bool isFirst = packets_++ == 0;
        mayGoBack_ = isClean == isFirst && packet.pts != AV_NOPTS_VALUE && packets_ <= kMostPacketsAgain;
    }
    // Seeks need no more where threads share each picture: with one for each thread the first would come later.
    const bool seeksOften = seeks_ > kUsualSeeks && !chosen_.onlySlices;
    const bool isWanted = slowRuns_ >= (isAhead_ ? 1 : kSlowRunsToGrow) || seeksOften;
    if (!isWanted || !(isClean || mayGoBack_)) return Growth::None;
    chosen_ = most_;
    return isClean ? Growth::AtThisPacket : Growth::AtFirstPacket;
}

bool DecoderThreads::IsCleanStart(const AVPacket& packet) {
    hadParameters_ |= av_packet_get_side_data(&packet, AV_PKT_DATA_NEW_EXTRADATA, nullptr) != nullptr;
    // Without their own times the pictures take them from packets further on, how much further the decoder decides.
    const bool isKey = (packet.flags & AV_PKT_FLAG_KEY) && packet.pts != AV_NOPTS_VALUE;
    if (codec_.codec_id != AV_CODEC_ID_H264) return isKey && !hadParameters_;
    const PacketHead head = ReadHead(packet, codec_);
    hadParameters_ |= head.hasSequence || head.hasPictureSet;
    return isKey && head.isIdr && (!hadParameters_ || (head.hasSequence && head.hasPictureSet));
}

}    // namespace nolvaret
