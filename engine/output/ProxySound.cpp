// What an object does to the sound of a frame on its way out.
#include "output/ProxyStages.h"

namespace nolvaret {

ZExtAudioImpl& IZProxyImpl2::ExternalAudio() { return stages_->externalAudio; }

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

ComPtr<IZFFrame_I> IZProxyImpl2::InsertCapturedSound(IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> result(frame);
    // After a failure the frame goes on without them.
    ExternalAudio().MixInsertedAudio(&result, [this] { return IsStopping() || IsDeliveryRecalled(); });
    return result;
}

}    // namespace nolvaret
