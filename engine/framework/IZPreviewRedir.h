// IZPreview of an object that shows nothing itself: every call goes on to the one that does.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

namespace nolvaret {

class IZPreviewRedir : public IZPreview {
public:
    HRESULT PreviewEnable(const char16_t* channel, int32_t audio, int32_t video) override;
    HRESULT PreviewWindowSet(const char16_t* channel, int64_t window) override;
    HRESULT PreviewFullScreen(const char16_t* channel, int32_t fullScreen, int32_t display) override;
    HRESULT PreviewIsFullScreen(const char16_t* channel, int32_t* fullScreen, int32_t* display) override;
    HRESULT PreviewAudioVolumeSet(const char16_t* channel, int32_t audioChannel, double volume) override;
    HRESULT PreviewAudioVolumeGet(const char16_t* channel, int32_t audioChannel, double* volume) override;
    HRESULT PreviewSetCursor(const char16_t* channel, eZCursorType cursor) override;
    HRESULT PreviewIsEnabled(const char16_t* channel, int32_t* audio, int32_t* video) override;
    HRESULT PreviewWindowSetVB6(const char16_t* channel, int32_t window) override;

protected:
    // The preview object, or the object that an item plays. Without one every method is E_NOINTERFACE and writes
    // nothing.
    virtual ComPtr<IUnknown> PreviewObject() = 0;
};

}    // namespace nolvaret
