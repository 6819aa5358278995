#include "family/decoder/VideoReader.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "family/decoder/MediaResults.h"

namespace nolvaret {
namespace {

using Clock = DecoderThreads::Clock;

// IMX and D-10 keep 32 lines above the picture. Its shape is told with them or without.
void CutOffLinesAbove(AVFrame* picture) {
    constexpr int kLines = 32;
    const int height = picture->height - kLines;
    if (picture->format != AV_PIX_FMT_YUV422P || picture->width != 720 || (height != 576 && height != 480)) return;
    picture->crop_top = kLines;
    av_frame_apply_cropping(picture, AV_FRAME_CROP_UNALIGNED);
    const AVRational size{picture->width, height}, shape = av_mul_q(picture->sample_aspect_ratio, size);
    if (shape.num > 0)
        picture->sample_aspect_ratio = av_div_q(av_q2d(shape) < 1.55 ? AVRational{4, 3} : AVRational{16, 9}, size);
}

// Runs a call of the decoder, and notes how long that took.
template <class Call>
int Timed(DecoderThreads& threads, Call call) {
    const Clock::time_point begin = Clock::now();
    const int error = call();
    threads.NoteWait(Clock::now() - begin);
    return error;
}

}    // namespace

CodecPtr OpenDecoder(const MediaStream& stream, const ReaderOptions& options, DecoderThreads::Choice threads,
                     TornPictures* torn) {
    const AVCodec* decoder = avcodec_find_decoder(stream.codec->codec_id);
    CodecPtr codec(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    if (!codec || avcodec_parameters_to_context(codec.get(), stream.codec.get()) < 0) return nullptr;
    codec->pkt_timebase = stream.timeBase;
    codec->thread_count = threads.count;
    if (threads.onlySlices) codec->thread_type = FF_THREAD_SLICE;
    // At the end of a film the H.264 decoder holds whole pictures for broken ones. Next drops the truly broken ones.
    if (decoder->id == AV_CODEC_ID_H264) codec->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    if (torn) torn->Watch(*codec);
    AVDictionary* given = nullptr;
    for (auto& [name, value] : options.FFmpegOptions()) av_dict_set(&given, name.c_str(), value.c_str(), 0);
    const int error = avcodec_open2(codec.get(), decoder, &given);
    av_dict_free(&given);
    // The system gives no more threads: better late pictures than none.
    if (error == AVERROR(EAGAIN) && threads.count != 1) return OpenDecoder(stream, options, {.count = 1});
    return error < 0 ? nullptr : std::move(codec);
}

HRESULT VideoReader::Open(const ReaderOptions& options) {
    info_ = source_.Info();
    options_ = &options;
    if (!info_->canSeek) joints_.emplace(*Stream().codec);
    return OpenStream();
}

HRESULT VideoReader::OpenStream() {
    codec_ = OpenDecoder(Stream(), *options_, threads_.emplace(Stream()).Chosen(), &torn_);
    empty_ = MakeEmptyPacket(*Stream().codec);
    return codec_ ? S_OK : MEDIA_E_NOT_PLAYABLE;
}

HRESULT VideoReader::GoOnWithOther() {
    MediaPacket next = std::move(*other_);
    info_ = next.streams;
    if (HRESULT hr = OpenStream(); FAILED(hr)) return hr;
    Restart(showFrom_, keysOnly_);
    other_ = std::move(next);
    return S_OK;
}

void VideoReader::Restart(int64_t showFrom, bool keysOnly) {
    avcodec_flush_buffers(codec_.get());
    torn_.Clear();
    sent_.clear();
    forNextDecoder_.clear();
    other_.reset();
    lastTime_ = givenUpTo_ = kNoTime;
    threads_->NoteSeek();
    showFrom_ = showFrom;
    keysOnly_ = keysOnly;
    firstKey_ = lastKeyDecoded_ = kNoTime;
    renewal_ = {};
    key_ = Key::None;
    gapAt_ = kEndOfTime;
}

ReadStatus VideoReader::Next(DecodedPicture* next, int64_t until, bool waits) {
    for (;;) {
        if (source_.IsInterrupted()) return ReadStatus::Interrupted;    // a feed goes on from here
        PicturePtr picture = MakePicture();
        if (!picture) return ReadStatus::End;
        const int error = Timed(*threads_, [&] { return avcodec_receive_frame(codec_.get(), picture.get()); });
        if (error == AVERROR(EAGAIN)) {
            if (ReadStatus status = Feed(until, waits); status != ReadStatus::Ok) return status;
            continue;
        }
        if (error == AVERROR_EOF && !forNextDecoder_.empty()) {
            if (std::exchange(isAtJoint_, false))
                avcodec_flush_buffers(codec_.get());
            else
                ExchangeDecoder();
            continue;
        }
        if (error == AVERROR_EOF && other_) {
            if (FAILED(GoOnWithOther())) return ReadStatus::End;
            continue;
        }
        if (error == AVERROR_EOF && key_ == Key::GivenOut) {
            avcodec_flush_buffers(codec_.get());
            key_ = Key::None;
            continue;
        }
        if (error == AVERROR_EOF || error == AVERROR(ENOMEM)) return ReadStatus::End;
        if (error < 0) continue;    // broken data: what follows may be whole

        if (codec_->codec_id == AV_CODEC_ID_MPEG2VIDEO) CutOffLinesAbove(picture.get());
        // Behind a joint whose times overlap, FFmpeg's guess is when a picture was decoded.
        const bool isTold = info_->isCut && picture->pts != AV_NOPTS_VALUE;
        int64_t time = FromStreamTime(isTold ? picture->pts : picture->best_effort_timestamp, Stream().timeBase);
        // Else the guess is when the packet was decoded that has brought the picture out.
        if (time != kNoTime && !tellsShown_) time -= codec_->has_b_frames * FrameDuration() + Stream().DelayAt(time);
        if (time == kNoTime && key_ == Key::GivenOut) time = keyTime_;
        if (codec_->codec_id == AV_CODEC_ID_H264 && time != kNoTime && time < firstKey_) continue;
        if (givenUpTo_ != kNoTime && time <= givenUpTo_) continue;
        givenUpTo_ = kNoTime;
        lastTime_ = time;
        if (time >= showFrom_) threads_->NotePicture(Clock::now());
        next->picture = std::move(picture);
        next->time = time;
        next->isAfterGap = time >= gapAt_;
        if (next->isAfterGap) gapAt_ = kEndOfTime;
        next->isTorn = torn_.Contain(*next->picture);
        return ReadStatus::Ok;
    }
}

// Gives the decoder one more packet, or tells it that no more come.
ReadStatus VideoReader::Feed(int64_t until, bool waits) {
    if (!forNextDecoder_.empty()) {
        SendAndKeep(std::move(forNextDecoder_.front()));
        forNextDecoder_.pop_front();
        return ReadStatus::Ok;
    }
    if ((toFollow_ > 0 || !waits) && !isSilent_) isSilent_ = source_.IsSilent(streamIndex_);
    if (toFollow_ > 0 && isSilent_) {
        --toFollow_;
        codec_->skip_frame = AVDISCARD_NONREF;    // else a decoder complains that there is no picture
        avcodec_send_packet(codec_.get(), empty_.get());
        return ReadStatus::Ok;
    }
    if (isSilent_ && !waits) return ReadStatus::Nothing;
    MediaPacket packet;
    for (;;) {
        const ReadStatus status = other_ ? ReadStatus::Ok : source_.Read(streamIndex_, &packet, until);
        if (other_) packet = *std::exchange(other_, std::nullopt);
        if (status == ReadStatus::End) {
            if (source_.IsOverdue()) return status;
            avcodec_send_packet(codec_.get(), nullptr);
            return ReadStatus::Ok;
        }
        if (status != ReadStatus::Ok) return status;
        if (HasOtherCodec(packet, streamIndex_, *info_)) {
            other_ = std::move(packet);
            avcodec_send_packet(codec_.get(), nullptr);
            return ReadStatus::Ok;
        }
        if (!IsPassedOver(packet)) break;
        if (key_ == Key::Held && EndsKey(packet)) {
            key_ = Key::GivenOut;
            avcodec_send_packet(codec_.get(), nullptr);
            return ReadStatus::Ok;
        }
    }
    // A stream that renews its image part by part goes on from the old one.
    if (packet.gap > 0 && ReadHead(*packet.packet, *Stream().codec).refresh == 0) ForgetPictures();
    if (keysOnly_)
        Send(packet);
    else if (joints_ && joints_->IsJointAt(*packet.packet))
        BeginAnewAt(std::move(packet));
    else
        SendOrGrow(std::move(packet));
    return ReadStatus::Ok;
}

// As at an opening: else the decoder takes pictures from before the gap for those that are missing.
void VideoReader::ForgetPictures() {
    avcodec_flush_buffers(codec_.get());
    torn_.Clear();
    sent_.clear();
    firstKey_ = kNoTime;
}

// The same, but the old film's last pictures are shown.
void VideoReader::BeginAnewAt(MediaPacket packet) {
    sent_.clear();
    firstKey_ = kNoTime;
    isAtJoint_ = true;
    forNextDecoder_.push_back(std::move(packet));
    avcodec_send_packet(codec_.get(), nullptr);
}

void VideoReader::SendAndKeep(MediaPacket packet) {
    Send(packet);
    if (threads_->MayGoBack())
        sent_.push_back(std::move(packet));
    else
        sent_.clear();
}

void VideoReader::SendOrGrow(MediaPacket packet) {
    switch (threads_->GrowsAt(*packet.packet)) {
        case DecoderThreads::Growth::None:
            SendAndKeep(std::move(packet));
            break;
        case DecoderThreads::Growth::AtThisPacket:
            forNextDecoder_.push_back(std::move(packet));
            avcodec_send_packet(codec_.get(), nullptr);    // the exchange follows its last picture
            break;
        case DecoderThreads::Growth::AtFirstPacket:
            forNextDecoder_.swap(sent_);
            forNextDecoder_.push_back(std::move(packet));
            givenUpTo_ = lastTime_;
            ExchangeDecoder();
            break;
    }
}

void VideoReader::ExchangeDecoder() {
    if (CodecPtr next = OpenDecoder(Stream(), *options_, threads_->Chosen(), &torn_))
        codec_ = std::move(next);
    else
        avcodec_flush_buffers(codec_.get());    // the old one goes on
    torn_.Clear();
}

void VideoReader::Send(const MediaPacket& packet) {
    const int64_t shown = FromStreamTime(packet.packet->pts, Stream().timeBase);
    if (firstKey_ == kNoTime) firstKey_ = shown;
    // What is shown as soon as it is decoded may have both times in any file.
    tellsShown_ |=
        shown != kNoTime && (packet.packet->flags & AV_PKT_FLAG_KEY || packet.packet->pts != packet.packet->dts);
    if (packet.gap) gapAt_ = shown == kNoTime ? packet.time : shown;

    // On the way to a seek target, pictures that are no reference need no decoding. Only at a constant rate: else the
    // wanted picture may be long and begin far before the target.
    const bool isUnseen =
        showFrom_ != kNoTime && FrameDuration() > 0 && shown != kNoTime && shown + 4 * FrameDuration() < showFrom_;
    // Behind the first key frame, but shown before it: they refer to pictures that haven't been decoded.
    const bool isLost = shown != kNoTime && shown < firstKey_ && firstKey_ <= showFrom_ + kEarly;
    // A decoder that leaves out a picture may give its captions to the next one. That of H.264 doesn't.
    if ((isLost && codec_->codec_id != AV_CODEC_ID_H264) || (isUnseen && IsDisposable(*packet.packet, *Stream().codec)))
        return;
    codec_->skip_frame = isUnseen ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
    toFollow_ = empty_ && codec_->active_thread_type == FF_THREAD_FRAME ? codec_->thread_count - 1 : 0;
    isSilent_ = false;
    torn_.Send(packet, *Stream().codec);
    // A failure is broken data, which is passed over.
    Timed(*threads_, [&] { return avcodec_send_packet(codec_.get(), packet.packet.get()); });
}

bool VideoReader::IsPassedOver(const MediaPacket& packet) {
    if (!keysOnly_) return false;
    const MediaStream& stream = Stream();
    const int64_t shown = FromStreamTime(packet.packet->pts, stream.timeBase);
    if (renewal_.IsWholeAt(*packet.packet, *stream.codec)) {
        lastKeyDecoded_ = packet.time;
        key_ = Key::Held;
        keyTime_ = stream.IsCounted() ? packet.time : shown;
        return false;
    }
    if (renewal_.IsUnderWay()) {
        packet.packet->flags |= AV_PKT_FLAG_DISCARD;    // decoded, but not given out
        return false;
    }
    if (lastKeyDecoded_ == kNoTime) return true;
    // The second field of a key frame may come by itself. Pictures after it may be shown before it.
    const bool isKnown = shown != kNoTime && keyTime_ != kNoTime;
    return std::abs(isKnown ? shown - keyTime_ : packet.time - lastKeyDecoded_) >= FrameDuration() * 3 / 4;
}

// Some files don't tell when a key frame is shown: that is when the next picture is decoded that isn't shown before it.
bool VideoReader::EndsKey(const MediaPacket& packet) {
    const AVPacket& next = *packet.packet;
    const bool isBefore = next.pts != AV_NOPTS_VALUE && next.pts == next.dts;
    if (keyTime_ == kNoTime && !isBefore) keyTime_ = packet.time;
    return keyTime_ != kNoTime;
}

}    // namespace nolvaret
