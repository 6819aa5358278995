/*
 * Switches a preview's picture and sound on and off, moves its window, and hands each frame to
 * both halves. Frames are pushed through ReceiverPutFrame_I or fetched by puller_, and both ways
 * meet in Present. Control calls take control_, then playerLock_, then screenLock_; Present takes
 * neither of the first two, so frames go on while a device opens. The puller ends by itself once
 * picture and sound are both off, so calls that may bring one back finish with RestartPuller.
 */
#include "family/preview/ZPreview.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/TextTools.h"
#include "framework/PreviewOptions.h"

namespace nolvaret {

using namespace preview_options;

namespace {

constexpr int32_t kShortestBufferMs = 40, kLongestBufferMs = 1000;

// Case doesn't matter, and any text but "none" and "crop" gives the letter box.
eZScaleType ScaleTypeOf(std::string_view maintainAspect) {
    if (EqualNoCase(maintainAspect, "none")) return eZST_IgnoreAR;
    return EqualNoCase(maintainAspect, "crop") ? eZST_Crop : eZST_LetterBox;
}

// The default comes first and is skipped in the loop, so it appears once: with devices A and B the
// list is the default followed by "|A|B".
std::string SoundDeviceList() {
    std::string list(kDefaultSoundDevice);
    for (const std::string& name : ListSoundDevices(SoundDirection::Playback))
        if (name != kDefaultSoundDevice) list += '|' + name;
    return list;
}

}    // namespace

ZPreview::ZPreview() {
    maintainAspect_.Bind(Tree(), kMaintainAspect);
    deinterlace_.Bind(Tree(), kDeinterlace);
    soundDevice_.Bind(Tree(), kSoundDevice);
    soundBufferMs_.Bind(Tree(), kSoundBufferMs);
}

// ---- On and off ----

HRESULT ZPreview::PreviewEnable(const char16_t* channel, int32_t audio, int32_t video) {
    return ComCall([&] {
        Hold hold(control_);
        // Set before OpenScreen, which reads it. A screen that is already on keeps its old title.
        title_ = ToUtf8(channel);
        // The wishes are kept even if opening fails below, so that a later change of device or
        // window can try again.
        wantsSound_ = audio != 0;
        wantsPicture_ = video != 0;
        if (!audio) sound_.Close();
        if (!video) SetScreen(nullptr);
        const HRESULT ofPicture = video && !Screen() ? OpenScreen(place_) : S_OK;
        const HRESULT ofSound = audio && !sound_.IsOn() ? OpenSound() : S_OK;
        // Taken only now, so that the player's calls needn't wait while devices open.
        Hold player(playerLock_);
        const HRESULT ofPuller = RestartPuller();
        // Both halves and the puller have been tried by now; only the first failure is reported.
        return FAILED(ofPicture) ? ofPicture : FAILED(ofSound) ? ofSound : ofPuller;
    });
}

// Tells what is on now, not what was asked for: a lost device counts as off. Both pointers may be
// null, as RestartPuller passes them.
HRESULT ZPreview::PreviewIsEnabled(const char16_t*, int32_t* audio, int32_t* video) {
    const bool hasSound = sound_.IsOn(), hasPicture = Screen() != nullptr;
    if (audio) *audio = hasSound;
    if (video) *video = hasPicture;
    return hasSound || hasPicture ? S_OK : S_FALSE;
}

HRESULT ZPreview::OpenSound() {
    // A setting of 10 opens with 40 ms, one of 5000 with 1000 ms.
    const int32_t bufferMs = std::clamp(soundBufferMs_.Get(), kShortestBufferMs, kLongestBufferMs);
    return sound_.Open(soundDevice_.Get(), std::chrono::milliseconds(bufferMs));
}

HRESULT ZPreview::OpenScreen(const WindowPlace& place) {
    std::shared_ptr<PreviewScreen> screen;
    // The old screen is replaced only once the new one is open, so a failure leaves it showing.
    if (HRESULT hr = PreviewScreen::Open(place, title_, &screen); FAILED(hr)) return hr;
    if (cursor_) screen->SetCursor(*cursor_);
    SetScreen(std::move(screen));
    return S_OK;
}

// The caller's share keeps the screen alive even if SetScreen replaces it meanwhile.
std::shared_ptr<PreviewScreen> ZPreview::Screen() {
    Hold hold(screenLock_);
    return screen_ && screen_->IsOn() ? screen_ : nullptr;
}

void ZPreview::SetScreen(std::shared_ptr<PreviewScreen> screen) {
    {
        Hold hold(screenLock_);
        std::swap(screen_, screen);
    }
    screen.reset();    // the old one waits for its thread, with the lock free
}

// ---- The window ----

HRESULT ZPreview::PreviewWindowSet(const char16_t*, int64_t window) {
    return ComCall([&] {
        Hold hold(control_);
        return MoveTo({window, place_.fullScreen, place_.display});
    });
}

HRESULT ZPreview::PreviewFullScreen(const char16_t*, int32_t fullScreen, int32_t display) {
    return ComCall([&] {
        Hold hold(control_);
        // The parent is kept, so leaving full screen leads back to the client's window.
        return MoveTo({place_.parent, fullScreen != 0, display});
    });
}

HRESULT ZPreview::MoveTo(const WindowPlace& place) {
    const bool isOn = Screen() != nullptr;
    // A client's window goes when the client rebuilds it. One of our own was closed by the viewer, and stays closed.
    const bool isLost = wantsPicture_ && !isOn && place_.parent != 0 && !place_.fullScreen;
    // A lost picture is reopened even in the same place. One that is off for another reason only
    // has its place remembered for the next PreviewEnable.
    if (isLost || (isOn && place != place_))
        if (HRESULT hr = OpenScreen(place); FAILED(hr)) return hr;
    place_ = place;
    if (!isLost) return S_OK;
    Hold player(playerLock_);
    return RestartPuller();    // it ends when nothing is on
}

HRESULT ZPreview::PreviewIsFullScreen(const char16_t*, int32_t* fullScreen, int32_t* display) {
    Hold hold(control_);
    if (fullScreen) *fullScreen = place_.fullScreen;
    if (display) *display = place_.display;
    return S_OK;
}

HRESULT ZPreview::PreviewSetCursor(const char16_t*, eZCursorType cursor) {
    if (!PreviewScreen::IsCursor(cursor)) return E_INVALIDARG;
    Hold hold(control_);
    // Kept for screens opened later, too.
    cursor_ = cursor;
    if (const std::shared_ptr<PreviewScreen> screen = Screen()) screen->SetCursor(cursor);
    return S_OK;
}

// ---- Volume ----

HRESULT ZPreview::PreviewAudioVolumeSet(const char16_t*, int32_t audioChannel, double volume) {
    if (audioChannel >= PreviewSound::kChannels || std::isnan(volume)) return E_INVALIDARG;
    // Channel -1 sets both, 1 only the second; 2 was refused above.
    for (int channel = 0; channel < PreviewSound::kChannels; ++channel)
        if (audioChannel < 0 || audioChannel == channel) sound_.SetVolume(channel, volume);
    return S_OK;
}

HRESULT ZPreview::PreviewAudioVolumeGet(const char16_t*, int32_t audioChannel, double* volume) {
    if (!volume) return E_POINTER;
    if (audioChannel >= PreviewSound::kChannels) return E_INVALIDARG;
    *volume = sound_.GetVolume(std::max(audioChannel, 0));
    return S_OK;
}

// ---- The player ----

HRESULT ZPreview::PackerOpen_I(IUnknown* player) {
    const ComPtr<IZSource> source = QueryFor<IZSource>(player);
    Hold hold(playerLock_);
    puller_.reset();
    pulls_ = false;
    // Null if the player has no IZSource. ObjectStart then refuses, but pushed frames still work,
    // as they don't need player_.
    player_ = source.Get();
    return S_OK;
}

HRESULT ZPreview::PackerClose_I() {
    Hold hold(playerLock_);
    // Goes before player_ is cleared, because it was given that pointer. The screen and the sound
    // device stay open for the next player.
    puller_.reset();
    pulls_ = false;
    player_ = nullptr;
    sound_.Drop();
    return S_OK;
}

HRESULT ZPreview::ObjectStart(IUnknown* source) {
    return ComCall([&] {
        if (!Tree().Get("pull_mode", false)) return S_FALSE;
        const ComPtr<IZSource> frames = QueryFor<IZSource>(source);
        Hold hold(playerLock_);
        if (!frames || frames.Get() != player_) return E_INVALIDARG;
        // Stays set while nothing is on, so that a later PreviewEnable starts the pulling.
        pulls_ = true;
        return RestartPuller();
    });
}

HRESULT ZPreview::ObjectStateGet(eZState* state) {
    if (!state) return E_POINTER;
    Hold hold(playerLock_);
    *state = player_ ? eZS_Running : eZS_Closed;
    return S_OK;
}

// The player keeps the pace of pulled frames, so a wait for the card would only lose some of them.
HRESULT ZPreview::RestartPuller() {
    puller_.reset();
    if (!pulls_ || PreviewIsEnabled(nullptr, nullptr, nullptr) != S_OK) return S_OK;
    // The callback must not take playerLock_: whoever resets the puller holds it.
    puller_.emplace(player_, [this](IZFFrame_I* frame) {
        Present(frame, false);
        return PreviewIsEnabled(nullptr, nullptr, nullptr) == S_OK;
    });
    return puller_->Start();
}

// ---- Frames ----

HRESULT ZPreview::ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I* frame) {
    if (!frame) return E_INVALIDARG;
    return Present(frame, true) ? S_OK : EXCHANGE_S_NO_AUDIO;
}

HRESULT ZPreview::ReceiverPutEOS_I(const char16_t*, IUnknown*, uint32_t) {
    sound_.PlayOut();
    return S_OK;
}

// True when the card has set the pace. No failure may pass for that, or the player would run away.
bool ZPreview::Present(IZFFrame_I* frame, bool mayWait) {
    const HRESULT paced = ComCall([&] {
        FrameContent content;
        if (HRESULT hr = content.Read(frame); FAILED(hr)) return hr;
        // Delay is asked before Play queues this frame's sound, so the picture falls due when that
        // sound is heard: with a delay of 200 ms, 200 ms from now.
        if (const std::shared_ptr<PreviewScreen> screen = content.video ? Screen() : nullptr)
            screen->Put({ComPtr<IZFFrame_I>(frame), std::chrono::steady_clock::now() + sound_.Delay(),
                         ScaleTypeOf(maintainAspect_.Get()), deinterlace_.Get()});
        // A live or locked frame is never held back for the card, so even when pushed it yields
        // false.
        const bool hasOwnPace = (content.time.eFFlags & eZFF_Live) || content.props.bLocked;
        return sound_.Play(content, mayWait && !hasOwnPace) ? S_OK : S_FALSE;
    });
    return paced == S_OK;
}

// ---- Options ----

HRESULT ZPreview::PropsGet(const char16_t* name, BSTR* value) {
    return ComCall([&] {
        const std::string path = ToUtf8(name);
        // The values are put into the tree first, where the base class then finds them. Listing
        // devices is left to requests for that very name.
        if (EqualNoCase(path, kSoundDeviceList)) Tree().Set(kSoundDeviceList, SoundDeviceList());
        if (const std::shared_ptr<PreviewScreen> screen = Screen()) {
            const PreviewScreen::Counts counts = screen->GetCounts();
            Tree().Set("stat::pictures.shown", counts.shown);
            Tree().Set("stat::pictures.dropped", counts.dropped);
        }
        return IZPropsImpl::PropsGet(name, value);
    });
}

HRESULT ZPreview::OnPropsSet(std::string_view path, std::string_view) {
    if (!EqualNoCase(path, kSoundDevice.path) && !EqualNoCase(path, kSoundBufferMs.path)) return S_OK;
    Hold hold(control_);
    if (!wantsSound_) return S_OK;
    // Reopens even a device that is on, since both settings take effect only in Open. This may
    // also bring back sound that had no card, hence the restart below.
    if (HRESULT hr = OpenSound(); FAILED(hr)) return hr;
    Hold player(playerLock_);
    return RestartPuller();
}

}    // namespace nolvaret
