/*
 * Writes frames as uncompressed packets into a Matroska file. The constructor opens it, the first
 * Write makes the streams and the header from that frame's format, and each Write adds up to one
 * packet per stream and then moves the time on. Close must follow the last Write, because it
 * writes the trailer; the destructor only releases. There is no lock here, so the caller must keep
 * calls from overlapping.
 */
#include "Recorder.h"

#include <nolvaret/ComPtr.h>

#include "Check.h"

using namespace nolvaret;

namespace {

// 20 and 24 bits share the three-byte format; a depth not listed is taken as 32-bit float.
AVCodecID PcmOf(int32_t bits) {
    switch (bits) {
        case 16:
            return AV_CODEC_ID_PCM_S16LE;
        case 20:
        case 24:
            return AV_CODEC_ID_PCM_S24LE;
        case 32:
            return AV_CODEC_ID_PCM_S32LE;
        default:
            return AV_CODEC_ID_PCM_F32LE;
    }
}

// Frame rate, interlacing and aspect aren't compared, so a change in them doesn't stop the
// recording.
bool IsSame(const Z_AV_PROPS& a, const Z_AV_PROPS& b) {
    return a.vidProps.nWidth == b.vidProps.nWidth && a.vidProps.nHeight == b.vidProps.nHeight &&
           a.audProps.nChannels == b.audProps.nChannels && a.audProps.nSamplesPerSec == b.audProps.nSamplesPerSec &&
           a.audProps.nBitsPerSample == b.audProps.nBitsPerSample;
}

}    // namespace

Recorder::Recorder(const std::string& path) : path_(path) {
    CheckAv(avformat_alloc_output_context2(&file_, nullptr, "matroska", path.c_str()), path);
    const int error = avio_open(&file_->pb, path.c_str(), AVIO_FLAG_WRITE);
    if (error < 0) avformat_free_context(file_);    // no destructor runs after the throw
    CheckAv(error, path);
}

// avio_closep accepts null and leaves null behind, so this also works after Close. The streams
// belong to the context and go with it.
Recorder::~Recorder() {
    if (file_) avio_closep(&file_->pb);
    avformat_free_context(file_);
}

void Recorder::Write(IZFFrame* frame) {
    // A copy of its own has no gaps between the rows.
    ComPtr<IZFFrame> copy;
    Check(frame->ZFClone(copy.Put(), eZFC_Video | eZFC_Audio, eZFCC_UYVY), "converting a frame for " + path_);
    Z_AV_PROPS format{};
    Z_TIME time{};
    uint8_t *pixels = nullptr, *samples = nullptr;
    int32_t videoSize = 0, audioSize = 0;
    copy->ZFAVPropsGet(&format, nullptr);
    copy->ZFTimeGet(&time);
    copy->ZFVideoGetBytes(&videoSize, &pixels);
    copy->ZFAudioGetBytes(&audioSize, &samples);

    if (!video_ && !audio_) Start(format);
    // Raw packets don't carry their format; a player would read them by the header of the first
    // frame.
    if (!IsSame(format, format_)) throw std::runtime_error(path_ + ": the format changes; choose one with -f and -a");
    if (pixels) WritePacket(video_, pixels, videoSize);
    if (samples) WritePacket(audio_, samples, audioSize);
    // Comes after both packets, so that the picture and sound of a frame get the same time stamp.
    time_ += time.rtEndTime - time.rtStartTime;
}

void Recorder::Start(const Z_AV_PROPS& format) {
    format_ = format;
    if (format.vidProps.nWidth > 0) AddVideo(format.vidProps);
    if (format.audProps.nChannels > 0) AddAudio(format.audProps);
    // Needs all streams to be there already, and may change their time bases.
    CheckAv(avformat_write_header(file_, nullptr), path_);
}

void Recorder::AddVideo(const Z_VID_PROPS& format) {
    video_ = avformat_new_stream(file_, nullptr);
    AVCodecParameters& codec = *video_->codecpar;
    codec.codec_type = AVMEDIA_TYPE_VIDEO;
    codec.codec_id = AV_CODEC_ID_RAWVIDEO;
    // Raw video in Matroska is recognized by this four-character code.
    codec.codec_tag = format.fccType;
    codec.format = AV_PIX_FMT_UYVY422;
    codec.width = format.nWidth;
    codec.height = format.nHeight;
    codec.field_order = format.eInterlace == eZI_Field1First   ? AV_FIELD_TT
                        : format.eInterlace == eZI_Field2First ? AV_FIELD_BB
                                                               : AV_FIELD_PROGRESSIVE;
    if (format.nAspectX > 0 && format.nAspectY > 0) {
        const AVRational display{format.nAspectX, format.nAspectY}, size{codec.width, codec.height};
        // The shape of a pixel is the display's aspect divided by the size: 16:9 at 720x576 gives
        // 64:45.
        codec.sample_aspect_ratio = video_->sample_aspect_ratio = av_div_q(display, size);
    }
    video_->avg_frame_rate = av_d2q(format.dblRate, 100000);
}

void Recorder::AddAudio(const Z_AUD_PROPS& format) {
    audio_ = avformat_new_stream(file_, nullptr);
    AVCodecParameters& codec = *audio_->codecpar;
    codec.codec_type = AVMEDIA_TYPE_AUDIO;
    codec.codec_id = PcmOf(format.nBitsPerSample);
    codec.sample_rate = format.nSamplesPerSec;
    // Taken from the codec and not from the frame: 20-bit sound counts as 24 here, so two channels
    // make blocks of 2 * 24 / 8 = 6 bytes.
    codec.bits_per_coded_sample = av_get_bits_per_sample(codec.codec_id);
    codec.block_align = format.nChannels * codec.bits_per_coded_sample / 8;
    av_channel_layout_default(&codec.ch_layout, format.nChannels);
}

// The packet borrows the bytes and frees none of them, so they must stay valid until
// av_write_frame returns. The copy held in Write sees to that.
void Recorder::WritePacket(AVStream* stream, uint8_t* data, int size) {
    const Packet packet(av_packet_alloc());
    packet->data = data;
    packet->size = size;
    packet->stream_index = stream->index;
    packet->flags = AV_PKT_FLAG_KEY;
    // With a time base of 1/1000, 400000 becomes 40. Nothing is reordered, so both stamps are
    // equal.
    packet->pts = packet->dts = av_rescale_q(time_, {1, 10'000'000}, stream->time_base);
    CheckAv(av_write_frame(file_, packet.get()), path_);
}

void Recorder::Close() {
    // Without streams no header was written, and a trailer can't be written without one.
    if (!video_ && !audio_) return;
    CheckAv(av_write_trailer(file_), path_);
    CheckAv(avio_closep(&file_->pb), path_);
}
