#include "family/decoder/VideoReader.h"

#include <algorithm>
#include <cstdlib>

#include "family/decoder/MediaResults.h"
#include "platform/system/ParallelFor.h"

namespace nolvaret {
namespace {

// Frame threads: more of them are no faster on pictures of 1080 lines, and each holds a picture and delays the first.
int ThreadsFor(const AVCodecParameters& codec) {
    const int most = codec.height > 1152 ? 8 : 4;
    return std::clamp(ParallelThreads(), 1, most);
}

}    // namespace

CodecPtr OpenDecoder(const MediaStream& stream, const ReaderOptions& options, int threads) {
    const AVCodec* decoder = avcodec_find_decoder(stream.codec->codec_id);
    CodecPtr codec(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    if (!codec || avcodec_parameters_to_context(codec.get(), stream.codec.get()) < 0) return nullptr;
    codec->pkt_timebase = stream.timeBase;
    codec->thread_count = threads;
    // Where each picture stands alone, the threads share it: none waits in the decoder, and each takes its memory.
    const AVCodecDescriptor* kind = avcodec_descriptor_get(decoder->id);
    if (kind && (kind->props & AV_CODEC_PROP_INTRA_ONLY) && (decoder->capabilities & AV_CODEC_CAP_SLICE_THREADS))
        codec->thread_type = FF_THREAD_SLICE;
    // At the end of a film the H.264 decoder holds whole pictures for broken ones. We know which are.
    if (decoder->id == AV_CODEC_ID_H264) codec->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    AVDictionary* given = nullptr;
    for (auto& [name, value] : options.FFmpegOptions()) av_dict_set(&given, name.c_str(), value.c_str(), 0);
    const int error = avcodec_open2(codec.get(), decoder, &given);
    av_dict_free(&given);
    return error < 0 ? nullptr : std::move(codec);
}

HRESULT VideoReader::Open(const ReaderOptions& options) {
    info_ = source_.Info();
    const MediaStream& stream = info_->streams[place_];
    codec_ = OpenDecoder(stream, options, ThreadsFor(*stream.codec));
    if (stream.rate.num > 0) frameDuration_ = av_rescale(kSecond, stream.rate.den, stream.rate.num);
    return codec_ ? S_OK : MEDIA_E_NOT_PLAYABLE;
}

void VideoReader::Restart(int64_t showFrom, bool keysOnly) {
    avcodec_flush_buffers(codec_.get());
    showFrom_ = showFrom;
    keysOnly_ = keysOnly;
    isDrained_ = false;
    firstKey_ = lastKeyDecoded_ = kNoTime;
    key_ = Key::None;
    gapAt_ = kEndOfTime;
}

ReadStatus VideoReader::Next(DecodedPicture* next) {
    for (;;) {
        PicturePtr picture = MakePicture();
        const int error = picture ? avcodec_receive_frame(codec_.get(), picture.get()) : AVERROR(ENOMEM);
        if (error == AVERROR(EAGAIN)) {
            if (ReadStatus status = Feed(); status != ReadStatus::Ok) return status;
            continue;
        }
        if (error == AVERROR_EOF && key_ == Key::GivenOut) {
            avcodec_flush_buffers(codec_.get());
            key_ = Key::None;
            continue;
        }
        if (error == AVERROR_EOF || error == AVERROR(ENOMEM)) return ReadStatus::End;
        if (error < 0) continue;    // broken data: what follows may be whole
        if (source_.IsInterrupted()) return ReadStatus::Interrupted;

        int64_t time = FromStreamTime(picture->best_effort_timestamp, info_->streams[place_].timeBase);
        if (time == kNoTime && key_ == Key::GivenOut) time = keyTime_;
        if (codec_->codec_id == AV_CODEC_ID_H264 && time != kNoTime && time < firstKey_) continue;
        next->picture = std::move(picture);
        next->time = time;
        next->isAfterGap = time >= gapAt_;
        if (next->isAfterGap) gapAt_ = kEndOfTime;
        return ReadStatus::Ok;
    }
}

// Gives the decoder one more packet, or tells it that no more come.
ReadStatus VideoReader::Feed() {
    if (isDrained_) return ReadStatus::End;
    MediaPacket packet;
    for (;;) {
        const ReadStatus status = source_.Read(place_, &packet);
        if (status == ReadStatus::End) {
            isDrained_ = true;
            avcodec_send_packet(codec_.get(), nullptr);
            return ReadStatus::Ok;
        }
        if (status != ReadStatus::Ok) return status;
        if (!IsPassedOver(packet)) break;
        if (key_ == Key::Held && EndsKey(packet)) {
            key_ = Key::GivenOut;
            avcodec_send_packet(codec_.get(), nullptr);
            return ReadStatus::Ok;
        }
    }
    const int64_t shown = FromStreamTime(packet.packet->pts, info_->streams[place_].timeBase);
    if (firstKey_ == kNoTime) firstKey_ = shown;
    if (keysOnly_ && (packet.packet->flags & AV_PKT_FLAG_KEY)) {
        key_ = Key::Held;
        keyTime_ = shown;
    }
    if (packet.gap) gapAt_ = shown == kNoTime ? packet.time : shown;

    // Nobody refers to these pictures, and they go before the first one that is shown. Only at an even rate: else the
    // wanted one may be long and begin far before.
    const bool isUnseen =
        showFrom_ != kNoTime && frameDuration_ > 0 && shown != kNoTime && shown + 4 * frameDuration_ < showFrom_;
    codec_->skip_frame = isUnseen ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
    avcodec_send_packet(codec_.get(), packet.packet.get());    // a failure is broken data, which is passed over
    return ReadStatus::Ok;
}

bool VideoReader::IsPassedOver(const MediaPacket& packet) {
    if (!keysOnly_) return false;
    if (packet.packet->flags & AV_PKT_FLAG_KEY) {
        lastKeyDecoded_ = packet.time;
        return false;
    }
    if (lastKeyDecoded_ == kNoTime) return true;
    // The second field of a key frame may come by itself. Pictures after it may be shown before it.
    const int64_t shown = FromStreamTime(packet.packet->pts, info_->streams[place_].timeBase);
    const bool isKnown = shown != kNoTime && keyTime_ != kNoTime;
    return std::abs(isKnown ? shown - keyTime_ : packet.time - lastKeyDecoded_) >= frameDuration_ * 3 / 4;
}

// Some files don't tell when a key frame is shown: that is when the next picture is decoded that isn't shown before it.
bool VideoReader::EndsKey(const MediaPacket& packet) {
    const AVPacket& next = *packet.packet;
    const bool isBefore = next.pts != AV_NOPTS_VALUE && next.pts == next.dts;
    if (keyTime_ == kNoTime && !isBefore) keyTime_ = packet.time;
    return keyTime_ != kNoTime;
}

}    // namespace nolvaret
