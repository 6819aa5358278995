/*
 * Applies an object's channel map and gain to a frame and measures its loudness afterwards.
 * UpdateR128Meter is the entry for each frame: it parses the options again only if they have
 * changed, hands map and gains to the frame, and then feeds the sound as floats to a meter that
 * lives on from frame to frame. The meter's results go back into the frame's record. The const
 * queries read the options directly and leave the state of the last frame untouched.
 */
#include "audio/FrameLoudness.h"

#include <nolvaret/ComPtr.h>
#include <nolvaret/Text.h>

#include <algorithm>

#include "audio/AudioOptions.h"
#include "audio/SampleRows.h"
#include "formats/AudioProps.h"
#include "foundation/TextLists.h"
#include "platform/system/ComCall.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

constexpr size_t kBlockValues = 4096;    // floats that are measured at a time

}    // namespace

HRESULT MeasureFrameLoudness(ZEbur128& meter, IZFFrame* frame) {
    if (!frame) return E_POINTER;
    int32_t bytes = 0, samples = 0;
    uint8_t* sound = nullptr;
    Z_AV_PROPS props{};
    if (FAILED(frame->ZFAudioGetBytes(&bytes, &sound)) || FAILED(frame->ZFAVPropsGet(&props, &samples)))
        return E_UNEXPECTED;
    const Z_AUD_PROPS& format = props.audProps;
    if (!sound || samples <= 0 || !AudioPropsIsValid(&format) || AudioPropsBytesToSamples(&format, bytes) < samples)
        return E_FAIL;
    return ComCall([&] {
        const auto channels = size_t(format.nChannels), total = size_t(samples), most = kBlockValues / channels;
        // Blocks hold whole samples of all channels: with 6 channels, 4096 / 6 = 682 of each, so
        // 4092 floats. The last block takes what is left.
        for (size_t done = 0; done < total; done += most) {
            float block[kBlockValues];
            const size_t count = std::min(most, total - done);
            ConvertRow(InterleavedType(format), sound + AudioPropsSamplesToBytes(&format, int64_t(done)),
                       SampleType::Float, block, count * channels, FullScale::PowerOfTwo);
            if (HRESULT hr = meter.Process(block, channels, count, format.nSamplesPerSec); FAILED(hr)) return hr;
        }
        LoudnessSummarySet(meter.Results(), format.nChannels, props.ancData.audOriginal);
        LoudnessSummarySet(meter.Results(), format.nChannels, props.ancData.audOutput);
        return frame->ZFAVPropsSet(&props, nullptr);
    });
}

FrameLoudness::FrameLoudness(PropertyTree& tree) {
    channels_.Bind(tree, WithoutDeclaring(audio_options::kChannels), "object");
    gain_.Bind(tree, WithoutDeclaring(audio_options::kGain), "object");
    enabled_.Bind(tree, WithoutDeclaring(audio_options::kLoudness), "object");
}

int FrameLoudness::UpdateR128Meter(IUnknown* object, bool measure) {
    const ComPtr<IZFFrame> frame = QueryFor<IZFFrame>(object);
    if (!frame) return -1;
    const int changes = ApplyAudioChannelsAndGain(frame.Get());
    if (measure && enabled_.Get()) {
        if (!meter_) meter_ = std::make_unique<ZEbur128>();
        MeasureFrameLoudness(*meter_, frame.Get());    // a frame without sound just isn't measured
    }
    return changes;
}

// No gain or a single one counts as alike, "0, -6" doesn't, nor does any map. It reads the
// options, as map_ and gains_ belong to the thread of the frames.
bool FrameLoudness::TreatsChannelsAlike() const {
    return channels_.Get().empty() && ParseDoubleList(gain_.Get()).size() < 2;
}

bool FrameLoudness::HasNewOptions() const {
    // Changed() gets copies, so that asking doesn't use up the change that the next frame must
    // still see.
    uint64_t channels = channelsSeen_, gain = gainSeen_;
    return channels_.Changed(channels) || gain_.Changed(gain);
}

int FrameLoudness::ApplyAudioChannelsAndGain(IZFFrame* frame) {
    if (channels_.Changed(channelsSeen_)) map_ = ToUtf16(channels_.Get());
    if (gain_.Changed(gainSeen_)) {
        const std::string text = gain_.Get();
        hasGain_ = !text.empty();
        gains_ = ParseDoubleList(text);
    }
    int changes = 0;
    if (!map_.empty()) {
        frame->ZFAVPropsSet(nullptr, map_.c_str());
        changes |= kRemapped;
    }
    if (!hasGain_) return changes;
    // A single value goes out in one call without a channel name. A list such as "0, -6" sends 0
    // to channel "0" and -6 to channel "1"; channels past its end get no call.
    if (gains_.size() == 1)
        frame->ZFAudioGain(nullptr, gains_[0], gains_[0]);
    else
        for (size_t c = 0; c < gains_.size(); ++c)
            frame->ZFAudioGain(ToUtf16(std::to_string(c)).c_str(), gains_[c], gains_[c]);
    return changes | kGained;
}

}    // namespace nolvaret
