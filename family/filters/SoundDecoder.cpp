/*
 * Turns sound packets into an unbroken run of PCM blocks. SendAll() decodes to the next block's
 * end, and SendUpTo() copies from sent_ to there into one or more samples. All positions are
 * sample counts from media time 0, and times are derived from them afresh for each block, so
 * rounding doesn't add up. Restart() must set sent_ before anything is sent in a new segment.
 */
#include "family/filters/SoundDecoder.h"

#include <algorithm>
#include <cstring>

#include "family/decoder/MediaResults.h"
#include "family/decoder/PictureTimeline.h"
#include "formats/AudioProps.h"

namespace nolvaret {

HRESULT SoundDecoder::Open() {
    if (!AudioPropsIsValid(&Stream().audio)) return MEDIA_E_NOT_PLAYABLE;
    const HRESULT hr = sound_.Open(*Stream().options);
    return FAILED(hr) ? hr : Reserve(static_cast<int32_t>(AudioPropsTimeToBytes(&Stream().audio, kSoundBlock)));
}

void SoundDecoder::Restart(const StreamPosition& position) {
    sound_.Restart();
    sound_.SetOrigin(position.origin);
    sent_ = SampleAt(position.soundFrom);
}

int64_t SoundDecoder::SampleAt(int64_t time) const { return AudioTimeToSamplesExact(time, &Stream().audio, false); }

// What lies before the segment goes as one block: the sink drops those that end too early.
int64_t SoundDecoder::BlockEnd() const {
    const int64_t block = SampleAt(kSoundBlock);
    // At 48 kHz a block is 1920 samples. With sent_ at 5000 the next end is (2 + 1) * 1920 = 5760;
    // if the segment's start plus kEarly is sample 10000, it is 5 * 1920 = 9600 instead.
    return std::max(sent_ / block + 1, SampleAt(Position().start + kEarly) / block) * block;
}

HRESULT SoundDecoder::SendAll(int64_t reached) {
    for (;;) {
        const int64_t end = BlockEnd();
        const ReadStatus status = sound_.DecodeTo(end);
        sound_.DropBefore(sent_);
        if (status == ReadStatus::End) return SendUpTo(sound_.End());
        // A block that isn't fully decoded waits until reached has come to its end, then goes out
        // as it is. A negative reached counts as 0.
        if (status != ReadStatus::Ok && SampleAt(std::max<int64_t>(reached, 0)) < end) return S_OK;
        if (HRESULT hr = SendUpTo(end); hr != S_OK) return hr;
    }
}

HRESULT SoundDecoder::SendUpTo(int64_t end) {
    const Z_AUD_PROPS& format = Stream().audio;
    const int32_t width = AudioBlockAlign(&format);
    while (sent_ < end) {
        ComPtr<IMediaSample> sample;
        uint8_t* bytes = nullptr;
        if (HRESULT hr = GetSample(static_cast<int32_t>((end - sent_) * width), &sample); FAILED(hr)) return hr;
        if (HRESULT hr = sample->GetPointer(&bytes); FAILED(hr)) return hr;
        const int64_t from = sent_, count = std::min<int64_t>(end - from, sample->GetSize() / width);
        // A buffer too small for one sample of all channels would keep this loop from ever moving
        // on.
        if (count == 0) return VFW_E_BUFFER_OVERFLOW;
        // Whatever Copy() doesn't fill stays zero.
        std::memset(bytes, 0, count * width);
        sound_.Copy(from, from + count, bytes, width);
        // Moved on before the send because the stop time is computed from it. A block that Send()
        // refuses is therefore not repeated.
        sent_ += count;
        // Rounded up, so that rounding down gives the same sample again.
        const HRESULT hr =
            Send(*sample, static_cast<int32_t>(count * width), AudioSamplesToTimeExact(from, &format, true),
                 AudioSamplesToTimeExact(sent_, &format, true));
        if (hr != S_OK) return hr;
    }
    return S_OK;
}

}    // namespace nolvaret
