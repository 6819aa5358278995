/*
 * Splits one frame into several that share its picture by reference, each with its own stretch of
 * time and sound. The content is read once, then a single format record is adjusted and stored in
 * part after part. Cut and sound positions advance together, so a part begins where the one before
 * ended.
 */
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
    // Halved in samples, not bytes, so that none is torn: of 1601 samples the first frame gets
    // 800, the second 801.
    const auto half = static_cast<int32_t>(AudioPropsSamplesToBytes(&format, samples / 2));
    if (HRESULT hr = first->FrameAudioSet_I(half, input.audio); FAILED(hr)) return hr;
    return second->FrameAudioSet_I(input.audioBytes - half, input.audio + half);
}

// `ends` must ascend. After a failure the parts made so far stay in `parts`.
HRESULT CutFrame(IZFFrame_I* frame, const std::vector<int64_t>& ends, double rate,
                 std::deque<ComPtr<IZFFrame_I>>* parts) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame); FAILED(hr)) return hr;
    content.props.vidProps.dblRate = rate;
    content.props.vidProps.eVideoFormat = eZVF_Custom;
    const bool hasFields = GetFieldOrder(&content.props.vidProps) != 0;
    const Z_AUD_PROPS& format = content.props.audProps;
    const int64_t samples = AudioPropsBytesToSamples(&format, content.audioBytes);
    int64_t start = 0, heard = 0;
    for (const int64_t end : ends) {
        ComPtr<IZFFrame_I> part;
        if (HRESULT hr = CloneFrame(frame, part.Put(), eZFC_Reference); FAILED(hr)) return hr;
        Z_TIME time = content.time;
        if (time.eFFlags & eZFF_Reverse) {    // begins with its end
            // A reversed frame from 0 to 400 with ends 200 and 400 gives 200 to 400 first, then 0
            // to 200.
            time.rtStartTime = content.time.rtEndTime - end;
            time.rtEndTime = content.time.rtEndTime - start;
        } else {
            time.rtStartTime = content.time.rtStartTime + start;
            time.rtEndTime = content.time.rtStartTime + end;
        }
        if (end != ends.back()) time.eFFlags &= ~eZFF_Last;
        if (start > 0) {
            time.eFFlags &= ~eZFF_Break;
            RemoveCaptionsAndCues(part.Get());
        }
        part->FrameTimeSet(&time);
        if (hasFields) {
            // The middle of the part decides: with ends 200 and 400, 0 + 200 < 400 gives the first
            // field, 200 + 400 the second.
            const bool isFirst = start + end < ends.back();
            content.props.vidProps.eInterlace = isFirst ? eZI_DeinterlaceF1 : eZI_DeinterlaceF2;
            part->FrameAVPropsSet(&content.props);
            content.props.vidProps.eInterlace = eZI_Progressive;
        }
        part->FrameAVPropsSet(&content.props);
        if (content.audioBytes > 0) {
            // Counted from the frame's start, so that rounding errors don't add up over the parts.
            const int64_t until = AudioPropsSamplesToBytes(&format, samples * end / ends.back());
            HRESULT hr = part->FrameAudioSet_I(static_cast<int32_t>(until - heard), content.audio + heard);
            if (FAILED(hr)) return hr;
            heard = until;
        }
        parts->push_back(std::move(part));
        start = end;
    }
    return S_OK;
}

}    // namespace nolvaret
