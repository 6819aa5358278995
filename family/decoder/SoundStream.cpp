#include "family/decoder/SoundStream.h"

#include <algorithm>
#include <cstring>

#include "audio/SampleRows.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/VideoReader.h"
#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

// Times in files are rounded, or wander a little. So far the samples just follow each other.
constexpr int64_t kMaxDrift = 20 * kMillisecond;

AVSampleFormat FormatFor(const Z_AUD_PROPS& format) {
    switch (InterleavedType(format)) {
        case SampleType::Int16:
            return AV_SAMPLE_FMT_S16;
        case SampleType::Float:
            return AV_SAMPLE_FMT_FLT;
        default:
            return AV_SAMPLE_FMT_S32;
    }
}

// The layout of that many channels, and where the number fits the very one of `source`, so that nothing is mixed.
struct Layout {
    Layout(const AVChannelLayout& source, int channels) {
        if (source.nb_channels == channels && source.order != AV_CHANNEL_ORDER_UNSPEC)
            av_channel_layout_copy(&value, &source);
        else
            av_channel_layout_default(&value, channels);
    }
    ~Layout() { av_channel_layout_uninit(&value); }
    Layout(const Layout&) = delete;
    Layout& operator=(const Layout&) = delete;

    AVChannelLayout value{};
};

}    // namespace

SoundStream::SoundStream(PacketSource& source, int streamIndex, const Z_AUD_PROPS& format)
    : source_(source), streamIndex_(streamIndex), format_(format), info_(source.Info()) {}

HRESULT SoundStream::Open(const ReaderOptions& options) {
    codec_ = OpenDecoder(info_->streams[streamIndex_], options);
    return codec_ ? S_OK : MEDIA_E_NOT_PLAYABLE;
}

void SoundStream::Restart() {
    avcodec_flush_buffers(codec_.get());
    resampler_.reset();    // with what it held back
    fromFormat_ = AV_SAMPLE_FMT_NONE;
    blocks_.clear();
    end_ = kNoTime;
    isDrained_ = false;
}

ReadStatus SoundStream::FindStart(int64_t time, int64_t* origin) {
    SoundPtr frame(av_frame_alloc());
    if (!frame) return ReadStatus::End;
    for (;;) {
        const int error = avcodec_receive_frame(codec_.get(), frame.get());
        if (error == 0) break;
        if (error == AVERROR_EOF) return ReadStatus::End;
        if (ReadStatus status = DecodePacket(kNoTime); status != ReadStatus::Ok) return status;
    }
    const int64_t first = FromStreamTime(frame->best_effort_timestamp, info_->streams[streamIndex_].timeBase);
    *origin = origin_ = (first == kNoTime ? 0 : first) - time;
    Take(*frame);
    return ReadStatus::Ok;
}

ReadStatus SoundStream::DecodeTo(int64_t end) {
    SoundPtr frame(av_frame_alloc());
    if (!frame) return ReadStatus::End;
    const int64_t until = origin_ + AudioSamplesToTimeExact(end, &format_, true);
    while (end_ == kNoTime || end_ < end) {
        const int error = avcodec_receive_frame(codec_.get(), frame.get());
        if (error == 0) Take(*frame);
        if (error == AVERROR_EOF) return ReadStatus::End;
        if (error != AVERROR(EAGAIN)) continue;
        if (ReadStatus status = DecodePacket(until); status != ReadStatus::Ok) return status;
    }
    return ReadStatus::Ok;
}

ReadStatus SoundStream::DecodePacket(int64_t until) {
    if (isDrained_) return ReadStatus::End;
    MediaPacket packet;
    const ReadStatus status = source_.Read(streamIndex_, &packet, until);
    if (status == ReadStatus::End) {
        isDrained_ = true;
        avcodec_send_packet(codec_.get(), nullptr);
        return ReadStatus::Ok;
    }
    if (status == ReadStatus::Ok) avcodec_send_packet(codec_.get(), packet.packet.get());    // a failure leaves a gap
    return status;
}

void SoundStream::Take(const AVFrame& frame) {
    if (frame.nb_samples <= 0 || frame.ch_layout.nb_channels <= 0 || !Configure(frame)) return;
    Append(frame, FromStreamTime(frame.best_effort_timestamp, info_->streams[streamIndex_].timeBase));
}

// The stream may change its format at any time, ours stays.
bool SoundStream::Configure(const AVFrame& frame) {
    const int channels = frame.ch_layout.nb_channels;
    if (frame.format == fromFormat_ && frame.sample_rate == fromRate_ && channels == fromChannels_) return true;
    resampler_.reset();
    fromFormat_ = AV_SAMPLE_FMT_NONE;
    Layout from(frame.ch_layout, channels), to(frame.ch_layout, format_.nChannels);
    SwrContext* made = nullptr;
    const int error = swr_alloc_set_opts2(&made, &to.value, FormatFor(format_), format_.nSamplesPerSec, &from.value,
                                          AVSampleFormat(frame.format), frame.sample_rate, 0, nullptr);
    resampler_.reset(made);
    if (error < 0 || swr_init(made) < 0) return false;
    fromFormat_ = AVSampleFormat(frame.format);
    fromRate_ = frame.sample_rate;
    fromChannels_ = channels;
    return true;
}

void SoundStream::Append(const AVFrame& frame, int64_t time) {
    const int channels = format_.nChannels, room = swr_get_out_samples(resampler_.get(), frame.nb_samples);
    const AVSampleFormat type = FormatFor(format_);
    const size_t sampleBytes = av_get_bytes_per_sample(type);
    if (room <= 0) return;
    converted_.resize(size_t(room) * channels * sampleBytes);
    uint8_t* output = converted_.data();
    const int count = swr_convert(resampler_.get(), &output, room, const_cast<const uint8_t**>(frame.extended_data),
                                  frame.nb_samples);
    if (count <= 0) return;

    int64_t at = end_;
    if (time != kNoTime) {
        const int64_t told = av_rescale(time - origin_, format_.nSamplesPerSec, kSecond);
        if (end_ == kNoTime || std::abs(told - end_) > av_rescale(kMaxDrift, format_.nSamplesPerSec, kSecond))
            at = told;
    }
    if (at == kNoTime) at = 0;
    // Sound that came already isn't played twice.
    const int64_t skipped = end_ == kNoTime ? 0 : std::clamp<int64_t>(end_ - at, 0, count);
    end_ = std::max(end_, at + count);
    if (skipped == count) return;

    Block block{at + skipped, count - skipped, {}};
    const size_t values = size_t(block.count) * channels, first = size_t(skipped) * channels * sampleBytes;
    const SampleType wanted = InterleavedType(format_);
    block.samples.resize(values * SampleBytes(wanted));
    if (wanted == SampleType::Int24)
        ConvertRow(SampleType::Int32, output + first, wanted, block.samples.data(), values, FullScale::PowerOfTwo);
    else
        std::memcpy(block.samples.data(), output + first, block.samples.size());
    blocks_.push_back(std::move(block));
}

void SoundStream::Copy(int64_t from, int64_t to, uint8_t* output, size_t stride) const {
    const size_t own = AudioBlockAlign(&format_);
    for (const Block& block : blocks_) {
        const int64_t begin = std::max(from, block.at), end = std::min(to, block.at + block.count);
        if (begin >= end) continue;
        const uint8_t* source = block.samples.data() + (begin - block.at) * own;
        uint8_t* target = output + (begin - from) * stride;
        if (own == stride) {
            std::memcpy(target, source, (end - begin) * own);
            continue;
        }
        for (int64_t i = begin; i < end; ++i, source += own, target += stride) std::memcpy(target, source, own);
    }
}

void SoundStream::DropBefore(int64_t sample) {
    while (!blocks_.empty() && blocks_.front().at + blocks_.front().count <= sample) blocks_.pop_front();
}

}    // namespace nolvaret
