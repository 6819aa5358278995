/*
 * Asks an object for IZFFrame and reads its format, sample addresses or time through that
 * interface, starting from zeroed records.
 */
#include "formats/FrameProps.h"

#include <nolvaret/ComPtr.h>

namespace nolvaret {

Z_AV_PROPS FrameAVPropsGet(IUnknown* object, int32_t* audioSamples, uint8_t** video, uint8_t** audio, bool* isFrame) {
    Z_AV_PROPS props{};
    ComPtr<IZFFrame> frame = QueryFor<IZFFrame>(object);
    if (isFrame) *isFrame = frame != nullptr;
    // Without a frame, audioSamples and both addresses stay as the caller left them.
    if (!frame) return props;
    int32_t size = 0;
    frame->ZFAVPropsGet(&props, audioSamples);
    if (video) frame->ZFVideoGetBytes(&size, video);
    if (audio) frame->ZFAudioGetBytes(&size, audio);
    return props;
}

Z_TIME FrameTimeGet(IUnknown* object) {
    Z_TIME time{};
    if (ComPtr<IZFFrame> frame = QueryFor<IZFFrame>(object)) frame->ZFTimeGet(&time);
    return time;
}

}    // namespace nolvaret
