// What an object does to the sound of a frame on its way out.
#include "audio/ZExtAudioImpl.h"
#include "formats/FrameProps.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "output/ProxyStages.h"
#include "packer/Passage.h"
#include "transitions/TransitionSlot.h"

namespace nolvaret {

namespace {

// A transition begins with a Break, and so does an edited list's next frame: what was heard before goes on in it.
bool BeginsOtherSound(IZFFrame_I* frame) {
    return StartsStretch(FrameTimeGet(frame).eFFlags) && !SideDataGet(frame, kBeginsTransition) &&
           !HasMark(frame, kFollowsTag);
}

}    // namespace

HRESULT IZProxyImpl2::PutThroughTracks(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    if (!GetStages().audioEnabled.Get()) {
        // "audio_gain" and "audio_channels" change the frame in place, and would act twice on one that is offered
        // again.
        ComPtr<IZFFrame_I> clone;
        if (HRESULT hr = CloneFrame(frame, clone.Put(), eZFC_Reference); FAILED(hr)) return hr;
        return PassOn(channel, source, clone.Get());
    }
    if (BeginsOtherSound(frame)) EndShortRamps();
    ComPtr<IZFFrame_I> mixed(frame);
    // A frame that the step can't take goes on with the sound that it has: that is better than a gap.
    const bool isMixed = Audio_Process(&mixed, Formats().GetAudio(eZFT_Convert).nChannels < 0) == S_OK;
    struct Gains final : Passage {
        Gains(IZProxyImpl2& object, bool isMixed) : object(object), isMixed(isMixed) {}
        bool HasNewLook() override { return isMixed && object.HasNewGains(); }
        void OnShown() override {
            object.EndShortRamps();    // its sound repeats
            wasShown = true;
        }
        IZProxyImpl2& object;
        const bool isMixed;
        bool wasShown = false;
    } passed(*this, isMixed);
    const HRESULT hr = PassOn(channel, source, mixed.Get());
    const bool isRefused = hr == PACKER_E_NOT_NOW || hr == PACKER_E_NO_RECEIVER || hr == E_ABORT;
    if (isMixed && isRefused && !passed.wasShown) Audio_Rewind();
    return hr;
}

bool IZProxyImpl2::TreatsChannelsAlike() {
    Stages& stages = GetStages();
    return stages.loudness.TreatsChannelsAlike() && (!stages.audioEnabled.Get() || IZAudioImpl::TreatsChannelsAlike());
}

void IZProxyImpl2::KeepHeardTracks(const void* leaving, ComPtr<IZFFrame_I>* frame) {
    if (GetStages().audioEnabled.Get()) IZAudioImpl::KeepHeardTracks(leaving, frame);
}

ComPtr<IZFFrame_I> IZProxyImpl2::InsertCapturedSound(IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> result(frame);
    // After a failure the frame goes on without the captured channels.
    ExternalAudio().MixInsertedAudio(&result, [this] { return IsStopping() || IsDeliveryRecalled(); });
    return result;
}

}    // namespace nolvaret
