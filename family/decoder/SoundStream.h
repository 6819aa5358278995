// Decodes the sound of one stream into samples that know their place in time.
#pragma once
#include <nolvaret/Records.h>

#include <deque>
#include <vector>

#include "audio/Splice.h"
#include "family/decoder/PacketSource.h"
#include "family/decoder/ReaderOptions.h"

namespace nolvaret {

// On the decoding thread. Samples are counted per channel from media time 0 on.
class SoundStream {
public:
    // `format` is what comes out, whatever the stream does later. Its channels are those of this stream alone.
    SoundStream(PacketSource& source, int streamIndex, const Z_AUD_PROPS& format);
    HRESULT Open(const ReaderOptions& options);

    int Channels() const { return format_.nChannels; }
    bool GivesSameAs(const SoundStream& other) const;
    void SetOrigin(int64_t origin);    // media time 0 in the file's time
    void Restart();                    // after a seek of the demuxer

    // Decodes until the sample before `end` is there. Nothing: it won't come, or not in time.
    ReadStatus DecodeTo(int64_t end);
    int64_t End() const { return end_; }

    // Writes those samples between the ones of other streams: `stride` bytes from one to the next. What isn't there
    // stays as it is; false: none is.
    bool Copy(int64_t from, int64_t to, uint8_t* output, size_t stride);
    void DropBefore(int64_t sample);

    // For files without pictures: the first sound that comes gets this media time, which gives the origin.
    ReadStatus FindStart(int64_t time, int64_t* origin);

private:
    struct Block {
        int64_t at;    // its first sample
        int64_t count;
        std::vector<uint8_t> samples;
        bool isMadeUp = false;    // how the sound before it fades out
    };

    struct Filling {
        int before = 0, after = 0;    // samples of a frame that the encoder only filled in
    };

    ReadStatus DecodePacket(int64_t until);
    void Send(PacketPtr packet);
    int64_t TimeOf(const AVFrame& frame) const;
    int64_t ToldLength(const AVFrame& frame) const;
    bool IsMiscounted(const AVFrame& frame) const;
    void Take(const AVFrame& frame, const Filling& filling);
    Filling FindFilling(const AVFrame& frame);
    bool Configure(const AVFrame& frame);
    void Append(const AVFrame& frame, const Filling& filling);
    void Follow(int64_t late, int samples);
    ZAudioBuffer2 FadeOut(int64_t end, int64_t heard);
    void Join(Block* block, int64_t end, bool begins);
    int64_t PlaceOf(const AVFrame& frame, int64_t time) const;

    PacketSource& source_;
    const int streamIndex_;
    const Z_AUD_PROPS format_;
    std::shared_ptr<const MediaInfo> info_;
    const ReaderOptions* options_ = nullptr;
    CodecPtr codec_;
    PacketPtr rest_;    // frames of the last packet

    ResamplerPtr resampler_;
    AVSampleFormat fromFormat_ = AV_SAMPLE_FMT_NONE;
    int fromRate_ = 0, fromChannels_ = 0;

    int64_t origin_ = kNoTime;
    int64_t end_ = kNoTime;         // the sample after the last one; no time: the next sound says where it is
    int64_t toSkip_ = 0;            // of the next frames
    int64_t added_ = 0;             // to the times of the last packet
    int64_t beginsAt_ = kNoTime;    // another stream, whose first frame hasn't come yet
    int64_t counted_ = kNoTime;     // the next packet's time if it tells none, in the stream's own unit
    int64_t tooEarly_ = 0;          // by so many samples such times are
    double late_ = 0;               // so many samples its sound lies before the told times, over the last second
    bool follows_ = false;
    std::deque<Block> blocks_;
    // Of a feed, whose sound may stop and go on at any time.
    SoundEnd heard_;
    bool hasFadedOut_ = false;
    int64_t copiedTo_ = 0;
    std::vector<uint8_t> converted_;
};

}    // namespace nolvaret
