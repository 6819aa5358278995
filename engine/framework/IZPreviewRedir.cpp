#include "framework/IZPreviewRedir.h"

#include <nolvaret/BStr.h>

namespace nolvaret {
namespace {

template <class... Parameters, class... Arguments>
HRESULT Forward(const ComPtr<IUnknown>& object, HRESULT (IZPreview::*method)(Parameters...), Arguments... arguments) {
    auto preview = object.As<IZPreview>();
    return preview ? (preview.Get()->*method)(arguments...) : E_NOINTERFACE;
}

}    // namespace

// The channel's name is the title of its window.
HRESULT IZPreviewRedir::PreviewEnable(const char16_t* channel, int32_t audio, int32_t video) {
    BStr name(channel);
    if (const auto player = name.View().empty() ? QueryFor<IZObject>(this) : nullptr) player->ObjectNameGet(name.Put());
    return Forward(PreviewObject(), &IZPreview::PreviewEnable, name.Get(), audio, video);
}
HRESULT IZPreviewRedir::PreviewWindowSet(const char16_t* channel, int64_t window) {
    return Forward(PreviewObject(), &IZPreview::PreviewWindowSet, channel, window);
}
HRESULT IZPreviewRedir::PreviewFullScreen(const char16_t* channel, int32_t fullScreen, int32_t display) {
    return Forward(PreviewObject(), &IZPreview::PreviewFullScreen, channel, fullScreen, display);
}
HRESULT IZPreviewRedir::PreviewIsFullScreen(const char16_t* channel, int32_t* fullScreen, int32_t* display) {
    return Forward(PreviewObject(), &IZPreview::PreviewIsFullScreen, channel, fullScreen, display);
}
HRESULT IZPreviewRedir::PreviewAudioVolumeSet(const char16_t* channel, int32_t audioChannel, double volume) {
    return Forward(PreviewObject(), &IZPreview::PreviewAudioVolumeSet, channel, audioChannel, volume);
}
HRESULT IZPreviewRedir::PreviewAudioVolumeGet(const char16_t* channel, int32_t audioChannel, double* volume) {
    return Forward(PreviewObject(), &IZPreview::PreviewAudioVolumeGet, channel, audioChannel, volume);
}
HRESULT IZPreviewRedir::PreviewSetCursor(const char16_t* channel, eZCursorType cursor) {
    return Forward(PreviewObject(), &IZPreview::PreviewSetCursor, channel, cursor);
}
HRESULT IZPreviewRedir::PreviewIsEnabled(const char16_t* channel, int32_t* audio, int32_t* video) {
    return Forward(PreviewObject(), &IZPreview::PreviewIsEnabled, channel, audio, video);
}
HRESULT IZPreviewRedir::PreviewWindowSetVB6(const char16_t* channel, int32_t window) {
    return PreviewWindowSet(channel, window);    // the sign is kept
}

}    // namespace nolvaret
