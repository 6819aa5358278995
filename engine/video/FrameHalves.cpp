#include "video/FrameHalves.h"

#include <utility>

#include "formats/AudioProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {

HRESULT ShareSound(const FrameContent& input, IZFFrame_I* first, IZFFrame_I* second) {
    const Z_AUD_PROPS& format = input.props.audProps;
    const int64_t samples = AudioPropsBytesToSamples(&format, input.audioBytes);
    const auto half = static_cast<int32_t>(AudioPropsSamplesToBytes(&format, samples / 2));
    if (HRESULT hr = first->FrameAudioSet_I(half, input.audio); FAILED(hr)) return hr;
    return second->FrameAudioSet_I(input.audioBytes - half, input.audio + half);
}

HRESULT HalveFrame(IZFFrame_I* frame, ComPtr<IZFFrame_I>* first, ComPtr<IZFFrame_I>* second) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame); FAILED(hr)) return hr;
    content.props.vidProps.dblRate *= 2;
    content.props.vidProps.eVideoFormat = eZVF_Custom;
    Z_TIME early = content.time, late = content.time;
    early.rtEndTime = late.rtStartTime = (early.rtStartTime + early.rtEndTime) / 2;
    if (content.time.eFFlags & eZFF_Reverse) {    // begins with its end
        std::swap(early.rtStartTime, late.rtStartTime);
        std::swap(early.rtEndTime, late.rtEndTime);
    }
    early.eFFlags &= ~eZFF_Last;
    late.eFFlags &= ~eZFF_Break;
    for (const auto& [half, time] : {std::pair(first, &early), std::pair(second, &late)}) {
        if (HRESULT hr = CloneFrame(frame, half->Put(), eZFC_Reference); FAILED(hr)) return hr;
        (*half)->FrameTimeSet(time);
        (*half)->FrameAVPropsSet(&content.props);
    }
    RemoveCaptionsAndCues(second->Get());
    return content.audioBytes > 0 ? ShareSound(content, first->Get(), second->Get()) : S_OK;
}

}    // namespace nolvaret
