/*
 * Clones the picture for its video and writes onto the clone what it reads from the other frame. A
 * failed HRESULT returns at once and leaves `result` as it was.
 */
#include "video/ReplacePicture.h"

#include <utility>

#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"
#include "video/FrameContent.h"

namespace nolvaret {

HRESULT ReplacePicture(IZFFrame_I* frame, IZFFrame_I* picture, ComPtr<IZFFrame_I>* result) {
    FrameContent content;
    Z_AV_PROPS ofPicture{};
    ComPtr<IZFFrame_I> made;
    if (HRESULT hr = content.Read(frame); FAILED(hr)) return hr;
    if (HRESULT hr = picture->FrameAVPropsGet(&ofPicture); FAILED(hr)) return hr;
    if (HRESULT hr = CloneFrame(picture, made.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    // The properties are set as one structure, so its video part is exchanged first; otherwise the
    // clone would claim the format of `frame`.
    content.props.vidProps = ofPicture.vidProps;
    if (HRESULT hr = made->FrameAVPropsSet(&content.props); FAILED(hr)) return hr;
    if (HRESULT hr = made->FrameAudioSet_I(content.audioBytes, content.audio); FAILED(hr)) return hr;
    if (HRESULT hr = made->FrameTimeSet(&content.time); FAILED(hr)) return hr;
    CopyAttachments(frame, made.Get());
    *result = std::move(made);
    return S_OK;
}

}    // namespace nolvaret
