// What an object does to the sound of a frame on its way out.
#include "output/ProxyStages.h"

namespace nolvaret {

HRESULT IZProxyImpl2::PutThroughTracks_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    if (!stages_->audioEnabled.Get()) return IZProxyImpl2::ReceiverPutFrame_I(channel, source, frame);
    ComPtr<IZFFrame_I> mixed(frame);
    // A frame that the step can't take goes on with the sound that it has: that is better than a gap.
    const bool isMixed = Audio_Process(&mixed, Formats().GetAudio(eZFT_Convert).nChannels < 0) == S_OK;
    const HRESULT hr = IZProxyImpl2::ReceiverPutFrame_I(channel, source, mixed.Get());
    const bool isRefused = hr == OUTPUT_E_OFF_AIR || hr == PACKER_E_NO_RECEIVER || hr == E_ABORT;
    if (isMixed && isRefused) Audio_Rewind();
    return hr;
}

}    // namespace nolvaret
