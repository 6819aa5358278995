#include "family/decoder/SoundStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "audio/ChannelMaps.h"
#include "audio/SampleRows.h"
#include "family/FrameMarks.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/VideoReader.h"
#include "formats/AudioProps.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

namespace nolvaret {
namespace {

// Times in files are rounded, or wander a little. So far the samples just follow each other, unless another stream
// begins: it would stay that far beside its pictures.
constexpr int64_t kMaxDrift = 20 * kMillisecond;
// Times that wander farther away are followed: the sound's clock is slower or faster than that of the pictures.
constexpr int64_t kLikelyDrift = 8 * kMillisecond;

// Wide samples stay so at first: FFmpeg would cut off what 16 bits don't hold.
AVSampleFormat FormatFor(const Z_AUD_PROPS& format, AVSampleFormat from) {
    switch (InterleavedType(format)) {
        case SampleType::Int16:
            return av_get_packed_sample_fmt(from) == AV_SAMPLE_FMT_S32 ? AV_SAMPLE_FMT_S32 : AV_SAMPLE_FMT_S16;
        case SampleType::Float:
            return AV_SAMPLE_FMT_FLT;
        default:
            return AV_SAMPLE_FMT_S32;
    }
}

// Without this, FFmpeg lowers everything so that the sum can't clip. Mono becomes the mean of what stereo would be.
void FoldFully(SwrContext* resampler, int channels, int target) {
    std::vector<double> matrix(size_t(target) * channels);
    const int sums = std::max(target, 2);
    const auto add = [&](int from, int to) { matrix[size_t(to % target) * channels + from] += target == 1 ? 0.5 : 1; };
    for (int c = 0; c < std::min(channels, sums); ++c) add(c, c);
    if (channels == 1) add(0, 1);
    FoldChannels(channels, sums, add);
    swr_set_matrix(resampler, matrix.data(), channels);
}

// FFmpeg 5 decodes only the first frame of AMR in a packet, and phones put several there.
int FirstFrameBytes(AVCodecContext& codec, const AVPacket& packet) {
    if (codec.codec_id != AV_CODEC_ID_AMR_NB && codec.codec_id != AV_CODEC_ID_AMR_WB) return packet.size;
    const ParserPtr parser(av_parser_init(codec.codec_id));
    uint8_t* frame = nullptr;
    int size = 0;
    const int used = parser ? av_parser_parse2(parser.get(), &codec, &frame, &size, packet.data, packet.size,
                                               AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0)
                            : 0;
    return used > 0 ? used : packet.size;
}

}    // namespace

SoundStream::SoundStream(PacketSource& source, int streamIndex, const Z_AUD_PROPS& format)
    : source_(source), streamIndex_(streamIndex), format_(format), info_(source.Info()) {}

HRESULT SoundStream::Open(const ReaderOptions& options) {
    options_ = &options;
    CodecPtr codec = OpenDecoder(info_->streams[streamIndex_], options);
    if (!codec) return MEDIA_E_NOT_PLAYABLE;
    codec_ = std::move(codec);
    codec_->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    return S_OK;
}

bool SoundStream::GivesSameAs(const SoundStream& other) const {
    return streamIndex_ == other.streamIndex_ && std::memcmp(&format_, &other.format_, sizeof format_) == 0;
}

void SoundStream::SetOrigin(int64_t origin) { origin_ = origin - info_->streams[streamIndex_].lateBy; }

void SoundStream::Restart() {
    avcodec_flush_buffers(codec_.get());
    // FFmpeg lets this one go on from what it has heard.
    if (codec_->codec_id == AV_CODEC_ID_ADPCM_G722) Open(*options_);
    resampler_.reset();    // with what it held back
    fromFormat_ = AV_SAMPLE_FMT_NONE;
    blocks_.clear();
    rest_.reset();
    end_ = kNoTime;
    toSkip_ = 0;
    beginsAt_ = counted_ = kNoTime;
    late_ = 0;
    follows_ = false;
    hasFadedOut_ = false;
    heard_ = {};
    copiedTo_ = 0;
}

ReadStatus SoundStream::FindStart(int64_t time, int64_t* origin) {
    SoundPtr frame(av_frame_alloc());
    if (!frame) return ReadStatus::End;
    Filling filling;
    for (;;) {
        const int error = avcodec_receive_frame(codec_.get(), frame.get());
        if (error == 0) filling = FindFilling(*frame);
        if (error == 0 && filling.before < frame->nb_samples) break;
        if (error == AVERROR_EOF) return ReadStatus::End;
        if (error != AVERROR(EAGAIN)) continue;
        if (ReadStatus status = DecodePacket(kNoTime); status != ReadStatus::Ok) return status;
    }
    const int64_t first = TimeOf(*frame);
    origin_ = (first == kNoTime ? 0 : first) + av_rescale(filling.before, kSecond, frame->sample_rate) - time;
    *origin = origin_ + info_->streams[streamIndex_].lateBy;
    Take(*frame, filling);
    return ReadStatus::Ok;
}

ReadStatus SoundStream::DecodeTo(int64_t end) {
    SoundPtr frame(av_frame_alloc());
    if (!frame) return ReadStatus::End;
    const int64_t until = origin_ + AudioSamplesToTimeExact(end, &format_, true);
    while (end_ == kNoTime || end_ < end) {
        const int error = avcodec_receive_frame(codec_.get(), frame.get());
        if (error == 0) Take(*frame, FindFilling(*frame));
        if (error == AVERROR_EOF) return ReadStatus::End;
        if (error != AVERROR(EAGAIN)) continue;
        if (ReadStatus status = DecodePacket(until); status != ReadStatus::Ok) return status;
    }
    return ReadStatus::Ok;
}

ReadStatus SoundStream::DecodePacket(int64_t until) {
    if (rest_) {
        Send(std::move(rest_));
        return ReadStatus::Ok;
    }
    MediaPacket packet;
    const ReadStatus status = source_.Read(streamIndex_, &packet, until);
    if (status == ReadStatus::End) {
        avcodec_send_packet(codec_.get(), nullptr);
        return ReadStatus::Ok;
    }
    if (status != ReadStatus::Ok) return status;
    const AVPacket& coded = *packet.packet;
    if (HasOtherCodec(packet, streamIndex_, *info_)) {
        info_ = packet.streams;
        Open(*options_);    // a failure leaves a gap, too
    }
    const bool isOther = std::exchange(added_, packet.added) != packet.added;
    if (isOther) beginsAt_ = packet.time;
    const bool isCounted = coded.dts == counted_ || coded.dts == counted_ + 1;    // lengths are rounded down
    if (isOther || !isCounted) tooEarly_ = 0;
    counted_ = coded.dts + coded.duration;
    Send(std::move(packet.packet));
    return status;
}

void SoundStream::Send(PacketPtr packet) {
    const int first = FirstFrameBytes(*codec_, *packet);
    if (first < packet->size) rest_.reset(av_packet_clone(packet.get()));
    if (rest_) {
        rest_->data += first;
        rest_->size -= first;
        rest_->pts = rest_->dts = AV_NOPTS_VALUE;    // it follows
        packet->size = first;
    }
    avcodec_send_packet(codec_.get(), packet.get());    // a failure leaves a gap
}

int64_t SoundStream::TimeOf(const AVFrame& frame) const {
    return FromStreamTime(frame.best_effort_timestamp, info_->streams[streamIndex_].timeBase);
}

int64_t SoundStream::ToldLength(const AVFrame& frame) const {
    return FromStreamTime(LengthOf(frame), info_->streams[streamIndex_].timeBase);
}

void SoundStream::Take(const AVFrame& frame, const Filling& filling) {
    if (frame.nb_samples > 0 && frame.ch_layout.nb_channels > 0 && Configure(frame)) Append(frame, filling);
}

// FFmpeg would take it off by itself, but also from the first frame that a new decoder gets in the middle of a file.
SoundStream::Filling SoundStream::FindFilling(const AVFrame& frame) {
    const int64_t time = TimeOf(frame), start = info_->streams[streamIndex_].firstPacket;
    const bool isFirst = time == kNoTime || start == kNoTime ||
                         time - start < av_rescale(frame.nb_samples, kSecond, std::max(1, frame.sample_rate));
    Filling filling;
    const AVFrameSideData* told = av_frame_get_side_data(&frame, AV_FRAME_DATA_SKIP_SAMPLES);
    if (told && told->size >= 8) {
        if (isFirst) toSkip_ = std::max<int64_t>(toSkip_, AV_RL32(told->data));
        filling.after = static_cast<int>(std::min<uint32_t>(AV_RL32(told->data + 4), frame.nb_samples));
    }
    const bool isDiscarded = frame.flags & AV_FRAME_FLAG_DISCARD;
    filling.before = isDiscarded ? frame.nb_samples : static_cast<int>(std::min<int64_t>(toSkip_, frame.nb_samples));
    toSkip_ = std::max<int64_t>(0, toSkip_ - frame.nb_samples);
    return filling;
}

// The stream may change its format at any time, ours stays.
bool SoundStream::Configure(const AVFrame& frame) {
    const int channels = frame.ch_layout.nb_channels;
    if (frame.format == fromFormat_ && frame.sample_rate == fromRate_ && channels == fromChannels_) return true;
    resampler_.reset();
    fromFormat_ = AV_SAMPLE_FMT_NONE;
    AVChannelLayout from{}, to{};
    av_channel_layout_default(&from, channels);
    av_channel_layout_default(&to, format_.nChannels);
    SwrContext* made = nullptr;
    const int error =
        swr_alloc_set_opts2(&made, &to, FormatFor(format_, AVSampleFormat(frame.format)), format_.nSamplesPerSec, &from,
                            AVSampleFormat(frame.format), frame.sample_rate, 0, nullptr);
    resampler_.reset(made);
    if (error < 0) return false;
    if (channels != format_.nChannels) FoldFully(made, channels, format_.nChannels);
    if (swr_init(made) < 0) return false;
    fromFormat_ = AVSampleFormat(frame.format);
    fromRate_ = frame.sample_rate;
    fromChannels_ = channels;
    return true;
}

void SoundStream::Append(const AVFrame& frame, const Filling& filling) {
    const int channels = format_.nChannels, room = swr_get_out_samples(resampler_.get(), frame.nb_samples);
    const AVSampleFormat type = FormatFor(format_, fromFormat_);
    const size_t sampleBytes = av_get_bytes_per_sample(type);
    if (room <= 0) return;
    converted_.resize(size_t(room) * channels * sampleBytes);
    uint8_t* output = converted_.data();
    int64_t count = swr_convert(resampler_.get(), &output, room, const_cast<const uint8_t**>(frame.extended_data),
                                frame.nb_samples);
    const auto convert = [&](int samples) { return av_rescale(samples, format_.nSamplesPerSec, frame.sample_rate); };
    count -= convert(filling.after);
    if (count <= 0) return;

    int64_t at = end_;
    bool begins = false;
    const int64_t time = TimeOf(frame);
    if (time != kNoTime) {
        const int64_t told = PlaceOf(frame, time) + tooEarly_;
        begins = beginsAt_ != kNoTime && time >= beginsAt_;
        if (begins) beginsAt_ = kNoTime;
        if (begins || end_ == kNoTime || std::abs(told - end_) > av_rescale(kMaxDrift, format_.nSamplesPerSec, kSecond))
            at = told;
        Follow(told - at, frame.nb_samples);
    }
    if (at == kNoTime) at = 0;
    // Sound that came already isn't played twice. What follows it keeps its place, too.
    if (end_ != kNoTime && at + count <= end_) beginsAt_ = time;
    const int64_t skipped =
        std::clamp<int64_t>(std::max(end_ == kNoTime ? 0 : end_ - at, convert(filling.before)), 0, count);
    const int64_t before = std::exchange(end_, std::max(end_, at + count));
    if (time != kNoTime && IsMiscounted(frame)) tooEarly_ = end_ - PlaceOf(frame, time + ToldLength(frame));
    if (skipped == count) return;

    Block block{at + skipped, count - skipped, {}};
    const size_t values = size_t(block.count) * channels, first = size_t(skipped) * channels * sampleBytes;
    const SampleType wanted = InterleavedType(format_);
    block.samples.resize(values * SampleBytes(wanted));
    if (type == AV_SAMPLE_FMT_S32)
        ConvertRow(SampleType::Int32, output + first, wanted, block.samples.data(), values, FullScale::PowerOfTwo);
    else
        std::memcpy(block.samples.data(), output + first, block.samples.size());
    if (source_.IsNetwork()) Join(&block, before, begins);
    blocks_.push_back(std::move(block));
}

// Spreads what is missing or left over, so that nobody hears it.
void SoundStream::Follow(int64_t late, int samples) {
    const int rate = format_.nSamplesPerSec;
    late_ += (static_cast<double>(late) - late_) * std::min(1.0, double(samples) / fromRate_);
    follows_ |= std::abs(late_) > static_cast<double>(av_rescale(kLikelyDrift, rate, kSecond));
    if (follows_) swr_set_compensation(resampler_.get(), static_cast<int>(std::lround(late_ / 2)), rate);
}

// What doesn't follow the sound before it, or comes when that has faded out already, begins as it would have gone on.
void SoundStream::Join(Block* block, int64_t end, bool begins) {
    const int64_t from = std::max(block->at, copiedTo_), left = block->at + block->count - from;
    if (left <= 0) return;
    const int64_t stride = AudioBlockAlign(&format_);
    uint8_t* const samples = block->samples.data() + (from - block->at) * stride;
    const bool follows = end == kNoTime || (block->at == end && !begins && !hasFadedOut_);
    ZAudioBuffer2 sound;
    if (!follows) sound = FadeOut(end, std::min<int64_t>(from - end, SoundEnd::FadeSamples(format_)));
    const int32_t begin = sound.GetLengthSamples();
    sound.PutInterleaved(&format_, samples, left * stride, true, false);
    if (!follows) {
        SpliceSound(sound, 0, begin);
        sound.Remove(begin);
        sound.ReadSamples(&format_, samples);
    }
    hasFadedOut_ = false;
    heard_.Note(sound, sound.GetLengthSamples());
}

// A few milliseconds of sound behind its end, unless it has them already, and then silence. So many samples of that are
// heard; returns what follows them.
ZAudioBuffer2 SoundStream::FadeOut(int64_t end, int64_t heard) {
    const int64_t stride = AudioBlockAlign(&format_), fade = SoundEnd::FadeSamples(format_);
    ZAudioBuffer2 rest;
    rest.PutInterleaved(&format_, nullptr, 2 * fade * stride, true, false);
    if (std::exchange(hasFadedOut_, true)) return rest;
    heard_.FadeOut(rest, 0);
    Block block{end, heard, std::vector<uint8_t>(heard * stride), true};
    rest.ReadSamples(&format_, block.samples.data(), static_cast<int32_t>(heard));
    rest.Remove(static_cast<int32_t>(heard));
    blocks_.push_back(std::move(block));
    return rest;
}

// FFmpeg counts the times that AAC doesn't tell, and goes on with the length of its first frames when that changes.
bool SoundStream::IsMiscounted(const AVFrame& frame) const {
    const AVCodecParameters& first = *info_->streams[streamIndex_].codec;
    const auto lasts = [&](int samples, int rate) {
        return rate > 0 && std::abs(ToldLength(frame) - av_rescale(samples, kSecond, rate)) < kMillisecond;
    };
    return lasts(first.frame_size, first.sample_rate) && !lasts(frame.nb_samples, frame.sample_rate);
}

// Where a frame's first sample belongs. Many files round their times to milliseconds: those that lie that close to a
// whole number of frames from the first packet are taken for that, so that it doesn't matter where decoding began.
int64_t SoundStream::PlaceOf(const AVFrame& frame, int64_t time) const {
    const MediaStream& stream = info_->streams[streamIndex_];
    const int rate = format_.nSamplesPerSec;
    const int64_t told = av_rescale(time - origin_, rate, kSecond);
    if (frame.sample_rate != rate || stream.firstPacket == kNoTime) return told;
    if (stream.codec->codec_id == AV_CODEC_ID_VORBIS) return told;    // its frames have many lengths
    const int64_t first = av_rescale(stream.firstPacket - origin_, rate, kSecond), length = frame.nb_samples;
    const int64_t tick = av_rescale(rate, stream.timeBase.num, stream.timeBase.den) + 1;
    const int64_t even = first + av_rescale(told - first, 1, length) * length;
    return std::abs(even - told) <= std::min(tick, length / 8) ? even : told;
}

bool SoundStream::Copy(int64_t from, int64_t to, uint8_t* output, size_t stride) {
    if (source_.IsNetwork() && end_ != kNoTime && end_ < to) FadeOut(end_, SoundEnd::FadeSamples(format_));
    copiedTo_ = to;
    const size_t own = AudioBlockAlign(&format_);
    bool isAny = false;
    for (const Block& block : blocks_) {
        const int64_t begin = std::max(from, block.at), end = std::min(to, block.at + block.count);
        if (begin >= end) continue;
        isAny |= !block.isMadeUp;
        const uint8_t* source = block.samples.data() + (begin - block.at) * own;
        uint8_t* target = output + (begin - from) * stride;
        if (own == stride) {
            std::memcpy(target, source, (end - begin) * own);
            continue;
        }
        for (int64_t i = begin; i < end; ++i, source += own, target += stride) std::memcpy(target, source, own);
    }
    return isAny;
}

void SoundStream::DropBefore(int64_t sample) {
    while (!blocks_.empty() && blocks_.front().at + blocks_.front().count <= sample) blocks_.pop_front();
}

}    // namespace nolvaret
