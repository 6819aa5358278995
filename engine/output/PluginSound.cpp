/*
 * Keeps the sound of frames in one format and length while plug-ins work on them. Note copies a
 * frame's sound beforehand; Fit compares the result with that copy and either returns the frame as
 * it came or passes its sound through buffer_ into a clone. Note therefore has to run before Fit
 * for each frame, and what stays in buffer_ carries over to the next.
 */
#include "output/PluginSound.h"

#include <algorithm>

#include "audio/Splice.h"
#include "formats/AudioProps.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {
namespace {

constexpr int32_t kSpare = 8;    // samples: frames of two sample rates are rounded differently

}    // namespace

// Without readable sound noted_ ends up empty, and Fit then returns its frame untouched.
void PluginSound::Note(IZFFrame_I* frame) {
    FrameContent content;
    if (FAILED(content.Read(frame)) || !content.audio) content.audioBytes = 0;
    format_ = content.props.audProps;
    noted_.assign(content.audio, content.audio + content.audioBytes);
    samples_ = static_cast<int32_t>(AudioPropsBytesToSamples(&format_, content.audioBytes));
}

bool PluginSound::IsNoted(const FrameContent& given) const {
    return AudioPropsMatch(&given.props.audProps, &format_) &&
           std::equal(noted_.begin(), noted_.end(), given.audio, given.audio + given.audioBytes);
}

ComPtr<IZFFrame_I> PluginSound::Fit(ComPtr<IZFFrame_I> given) {
    FrameContent content;
    if (noted_.empty() || FAILED(content.Read(given.Get()))) return given;
    const bool fits =
        AudioPropsMatch(&content.props.audProps, &format_) && content.audioBytes == static_cast<int32_t>(noted_.size());
    // Unchanged sound drops what earlier frames left in the buffer, so that this frame can go out
    // as it is.
    if (IsNoted(content)) buffer_.Reset(false);
    if (fits && buffer_.GetLengthSamples() == 0) return given;

    ComPtr<IZFFrame_I> fitted;
    if (FAILED(CloneFrame(given.Get(), fitted.Put(), eZFC_Reference))) return given;
    Put(content);
    return SUCCEEDED(Take(fitted.Get())) ? fitted : given;
}

// Then there is enough for the frame. A change of the sample rate holds some sound back: until the first of it comes,
// the object's own is heard.
void PluginSound::Put(const FrameContent& given) {
    buffer_.SetFormat(&format_);
    buffer_.SetFloatWidth(format_.nBitsPerSample);
    const bool begins = buffer_.GetLengthSamples() == 0;
    const auto length = static_cast<int64_t>(noted_.size());
    if (begins) buffer_.PutInterleaved(&format_, noted_.data(), length, false, true);
    if (given.audioBytes > 0)
        buffer_.PutInterleaved(&given.props.audProps, given.audio, given.audioBytes, false, true, given.sides);
    else
        buffer_.PutInterleaved(&format_, nullptr, length, false, true);
    const int32_t held = buffer_.GetLengthSamples();
    // With samples_ at 1000 and 2500 held, the second case passes 1492 as the length: all but one
    // frame and kSpare.
    if (begins)
        CutSound(buffer_, std::max(2 * samples_ - held, 0) + kSpare, samples_);
    else if (held > 2 * samples_)
        CutSound(buffer_, 0, held - samples_ - kSpare);
    else
        StretchSound(buffer_, 0, samples_ - held);
}

// The samples are removed only once they have been read; an earlier failure leaves them in the
// buffer.
HRESULT PluginSound::Take(IZFFrame_I* frame) {
    Z_AV_PROPS props{};
    uint8_t* block = nullptr;
    frame->FrameAVPropsGet(&props);
    props.audProps = format_;
    if (HRESULT hr = frame->FrameAudioSet_I(static_cast<int32_t>(noted_.size()), nullptr); FAILED(hr)) return hr;
    if (HRESULT hr = frame->FrameAudioGetBytes(nullptr, &block); FAILED(hr)) return hr;
    buffer_.ReadSamples(nullptr, block, samples_);
    buffer_.Remove(samples_);
    return frame->FrameAVPropsSet(&props);
}

}    // namespace nolvaret
