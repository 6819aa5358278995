// Shows a player's frames on a screen and plays their sound. The player pushes them through its channel "_preview_", or
// has them pulled.
#pragma once
#include <memory>
#include <optional>

#include "family/preview/FramePuller.h"
#include "family/preview/PreviewScreen.h"
#include "family/preview/PreviewSound.h"
#include "framework/IZObjectPlain.h"
#include "framework/IZPropsImpl.h"
#include "packer/PackerInterfaces.h"
#include "platform/com/Object.h"
#include "proptree/Option.h"

namespace nolvaret {

// Any thread may call. The channel of IZPreview is ignored. What was set outlasts a close of the player.
class ZPreview final : public ComObject<ZPreview, IZPropsImpl, IZObjectPlain, IZPreview, IZPacker_I, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZObject, IZProps, IZPreview, IZPacker_I, IZObject_I, IZReceiver_I>;

    ZPreview();

    // ---- IZPreview ----
    // Opens and closes at once. A half that fails doesn't keep the other from being on.
    HRESULT PreviewEnable(const char16_t*, int32_t audio, int32_t video) override;
    HRESULT PreviewIsEnabled(const char16_t*, int32_t* audio, int32_t* video) override;
    // While the picture is on, a place that can't be had is refused and the old one stays. A picture that went with the
    // client's window comes back in the place that is set now.
    HRESULT PreviewWindowSet(const char16_t*, int64_t window) override;
    HRESULT PreviewWindowSetVB6(const char16_t*, int32_t window) override { return PreviewWindowSet(nullptr, window); }
    HRESULT PreviewFullScreen(const char16_t*, int32_t fullScreen, int32_t display) override;
    HRESULT PreviewIsFullScreen(const char16_t*, int32_t* fullScreen, int32_t* display) override;
    HRESULT PreviewSetCursor(const char16_t*, eZCursorType cursor) override;
    // A negative channel sets both, and reads the left one.
    HRESULT PreviewAudioVolumeSet(const char16_t*, int32_t audioChannel, double volume) override;
    HRESULT PreviewAudioVolumeGet(const char16_t*, int32_t audioChannel, double* volume) override;

    // ---- IZPacker_I: the player opens us, and closes or releases us before it goes. We hold no reference to it ----
    HRESULT PackerOpen_I(IUnknown* player) override;
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown*, uint32_t) override { return E_NOTIMPL; }
    HRESULT PackerFormatGet_I(Z_VID_PROPS*, Z_AUD_PROPS*) override { return E_NOTIMPL; }
    HRESULT PackerReceiverGet_I(eZState*, IUnknown**) override { return E_NOTIMPL; }
    HRESULT PackerCurrentSourceSet_I(int32_t, IUnknown*, IUnknown*, const char16_t*) override { return E_NOTIMPL; }
    HRESULT PackerFormatSet_I(const char16_t*, IUnknown*, const Z_AV_PROPS*) override { return E_NOTIMPL; }

    // ---- IZObject ----
    // With "pull_mode", pulls from the player that opened us; E_INVALIDARG for any other source.
    HRESULT ObjectStart(IUnknown* source) override;
    HRESULT ObjectClose() override { return PackerClose_I(); }
    HRESULT ObjectStateGet(eZState* state) override;

    // ---- IZReceiver_I ----
    // S_OK: the sound card has set the pace. EXCHANGE_S_NO_AUDIO: the player has to.
    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I* frame) override;
    HRESULT ReceiverPutEOS_I(const char16_t*, IUnknown*, uint32_t) override;
    // A flush comes with every new item of a list. Emptying the card there would cut off the end of the item before,
    // and the list would gain that much time: so what is queued is still seen and heard.
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }

    // ---- IZProps: the list of devices and the statistics are looked up on request ----
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;

private:
    void FinalRelease() override { PackerClose_I(); }
    HRESULT OnPropsSet(std::string_view path, std::string_view value) override;

    HRESULT OpenSound() REQUIRES(control_);
    HRESULT OpenScreen(const WindowPlace& place) REQUIRES(control_);
    HRESULT MoveTo(const WindowPlace& place) REQUIRES(control_);
    HRESULT RestartPuller() REQUIRES(playerLock_);
    std::shared_ptr<PreviewScreen> Screen();    // null while the picture is off
    void SetScreen(std::shared_ptr<PreviewScreen> screen);
    bool Present(IZFFrame_I* frame, bool mayWait);

    Bound<std::string> maintainAspect_, soundDevice_;
    Bound<bool> deinterlace_;
    Bound<int32_t> soundBufferMs_;

    // Held while devices open and close, which may take seconds. Neither frames nor the player take it.
    Lock control_;    // > playerLock_ > screenLock_, the locks of sound_
    WindowPlace place_ GUARDED_BY(control_);
    std::string title_ GUARDED_BY(control_);
    std::optional<eZCursorType> cursor_ GUARDED_BY(control_);
    bool wantsSound_ GUARDED_BY(control_) = false;      // also while there is no card for it
    bool wantsPicture_ GUARDED_BY(control_) = false;    // also while its window is lost

    Lock playerLock_;
    IZSource* player_ GUARDED_BY(playerLock_) = nullptr;
    bool pulls_ GUARDED_BY(playerLock_) = false;
    std::optional<FramePuller> puller_ GUARDED_BY(playerLock_);

    PreviewSound sound_;
    Lock screenLock_;
    std::shared_ptr<PreviewScreen> screen_ GUARDED_BY(screenLock_);
};

}    // namespace nolvaret
