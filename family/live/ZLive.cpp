/*
 * Turns a choice of picture and sound device into a running reader, and passes its frames on to
 * the packer. A change of choice goes through Restart, which drops the old reader and lets
 * StartReader open the new one. The reader's callbacks resolve each frame's format, keep the frame
 * as the last one and hand it to the delivery, whose own callbacks call the packer. lock_ guards
 * the choice, the reader and the delivery, while state_ is atomic because callbacks write it
 * without the lock. The reader has to go before the delivery, since its callbacks hold a plain
 * pointer to that.
 */
#include "family/live/ZLive.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <utility>

#include "family/live/LiveDelivery.h"
#include "family/live/LiveReader.h"
#include "platform/com/Weak.h"
#include "platform/system/NoCase.h"

namespace nolvaret {
namespace {

using DeviceNames = std::vector<std::string>;

constexpr std::string_view kTestSignal = "Test Signal";
constexpr char16_t kChannel[] = u"live";    // an end of stream without a channel is only a hold

// The test signal takes index 0, so the first camera has index 1. If the cameras can't be listed,
// the failure is returned before the signal is added.
HRESULT ListVideoDevices(DeviceNames* names) {
    if (HRESULT hr = VideoDevice::ListCameras(names); FAILED(hr)) return hr;
    names->emplace(names->begin(), kTestSignal);
    return S_OK;
}

HRESULT ListAudioDevices(DeviceNames* names) {
    *names = ListSoundDevices(SoundDirection::Capture);
    return S_OK;
}

int32_t IndexOf(const DeviceNames& names, std::string_view name) {
    const auto found = std::find(names.begin(), names.end(), name);
    return found == names.end() ? -1 : static_cast<int32_t>(found - names.begin());
}

// Device names come from playlist files too: no other text may reach a library.
HRESULT CheckListed(HRESULT (*list)(DeviceNames*), const std::string& name) {
    DeviceNames names;
    if (HRESULT hr = list(&names); FAILED(hr)) return hr;
    return IndexOf(names, name) >= 0 ? S_OK : Z_E_NO_ENTRY;
}

}    // namespace

// Ties a type's name to its field in Choice and to its lister, so that setting, getting, saving
// and loading share one path for picture and sound.
struct ZLive::DeviceType {
    std::string_view name;
    std::string Choice::* chosen;
    HRESULT (*list)(std::vector<std::string>*);
    std::string_view unlisted;    // valid all the same
};
const ZLive::DeviceType ZLive::kDeviceTypes[2] = {{"video", &Choice::video, ListVideoDevices, {}},
                                                  {"audio", &Choice::audio, ListAudioDevices, kDefaultSoundDevice}};

ZLive::ZLive(std::string_view testSignal) : testSignal_(testSignal) {
    Tree().Set("live", true);
    InitPacker();
}

ZLive::~ZLive() = default;

// ---- Start and close ----

HRESULT ZLive::ObjectStart(IUnknown* peer) {
    return ComCall([&] {
        // Stays S_FALSE if we already run: the reader is left alone, and the peer is connected all
        // the same.
        HRESULT hr = S_FALSE;
        {
            Hold hold(lock_);
            if (choice_.video.empty()) return FILE_E_WRONG_STATE;
            if (state_ != eZS_Running) hr = Restart(choice_);
        }
        if (peer && SUCCEEDED(hr)) PackerReceiverSet_I(peer, 0);
        return hr;
    });
}

HRESULT ZLive::ObjectClose() {
    return ComCall([&] {
        // Declared outside the lock's scope, so the delivery is destroyed only after lock_ is
        // released and PackerClose_I has returned. A put in progress may call back into us and
        // need that lock.
        std::unique_ptr<LiveDelivery> delivery;
        {
            Hold hold(lock_);
            reader_.reset();
            delivery = std::move(delivery_);
            state_ = eZS_Closed;
            lastFrame_.Clear();
        }
        return PackerClose_I();    // ends the put that the delivery thread may sit in
    });
}

HRESULT ZLive::ObjectStateGet(eZState* state) {
    if (!state) return E_POINTER;
    *state = state_;
    return S_OK;
}

// Leaves us running, in the state of error, or without a picture device closed. A receiver stays connected, and hears
// of an end unless we run.
HRESULT ZLive::Restart(const Choice& choice) {
    reader_.reset();    // first: a device may allow one user only
    lastFrame_.Clear();
    // S_FALSE stands for "no picture device" here. It leads to the closed state and is returned as
    // S_OK, so clearing the picture device counts as a success.
    const HRESULT hr =
        choice.video.empty() ? S_FALSE : ComCall([&]() NO_THREAD_SAFETY_ANALYSIS { return StartReader(choice); });
    if (hr == S_OK) return hr;
    // This also replaces the running state that StartReader has set already if the reader's Start
    // is what failed.
    state_ = FAILED(hr) ? eZS_Error : eZS_Closed;
    if (delivery_) delivery_->PutEnd();
    return FAILED(hr) ? hr : S_OK;
}

HRESULT ZLive::StartReader(const Choice& choice) {
    const bool isDrawn = choice.video == kTestSignal;
    // Looked up here as well as in DeviceSet, because names from a loaded document come straight
    // to Restart.
    if (HRESULT hr = isDrawn ? S_OK : CheckListed(ListVideoDevices, choice.video); FAILED(hr)) return hr;
    auto reader = std::make_unique<LiveReader>();
    const HRESULT opened = isDrawn ? reader->Open(VideoDevice::Kind::Drawn, testSignal_, choice.audio)
                                   : reader->Open(VideoDevice::Kind::Camera, choice.video, choice.audio);
    if (FAILED(opened)) return opened;
    // Made on the first start only. A later change of device finds it in place and keeps using it,
    // and an open that failed above has not touched it.
    if (HRESULT hr = delivery_ ? S_OK : StartDelivery(); FAILED(hr)) return hr;

    LiveDelivery* const delivery = delivery_.get();
    // Runs without lock_, which a thread may hold while it waits for the reader to go. That is why
    // the delivery is captured as a pointer instead of being read from delivery_.
    auto onFrame = [this, delivery](IZFFrame_I* frame) {
        Z_AV_PROPS input{}, output{};
        frame->FrameAVPropsGet(&input);
        Formats().ResolveOutputFormat(&input, &output);    // notes and corrects the input; the playlist converts
        frame->FrameAVPropsSet(&input);
        lastFrame_.Set(frame);
        delivery->Put(frame);
    };
    auto onFailure = [this, delivery] {
        state_ = eZS_Error;
        delivery->PutEnd();
    };
    // Set before Start, because onFailure can run from then on. Set afterwards, it could overwrite
    // the error state with the running one.
    state_ = eZS_Running;
    reader_ = std::move(reader);
    return reader_->Start({onFrame, onFailure});
}

HRESULT ZLive::StartDelivery() {
    PackerOpen_I(nullptr);
    PackerCurrentSourceSet_I(0, nullptr, nullptr, kChannel);
    // The delivery belongs to us, so a strong reference in its callbacks would form a cycle, and
    // FinalRelease, which closes us, would never come.
    const WeakPtr<ZLive> weak(this);
    auto putFrame = [weak](IZFFrame_I* frame) {
        // Whatever the answer, the next frame follows.
        if (const ComPtr<ZLive> live = weak.Lock()) live->PackerDeliverFrame_I(live->Identity(), frame);
    };
    auto putEnd = [weak] {
        const ComPtr<ZLive> live = weak.Lock();
        // False only for the answer S_FALSE. An object that has gone, or a failed call, gives
        // true.
        return !live || live->PackerDeliverEOS_I(live->Identity(), 0, true) != S_FALSE;
    };
    auto delivery = std::make_unique<LiveDelivery>();
    if (HRESULT hr = delivery->Start({putFrame, putEnd}); FAILED(hr)) return hr;
    delivery_ = std::move(delivery);
    return S_OK;
}

// ---- Devices ----

const ZLive::DeviceType* ZLive::FindDeviceType(const char16_t* name) {
    for (const DeviceType& type : kDeviceTypes)
        if (EqualNoCase(ToUtf8(name), type.name)) return &type;
    return nullptr;
}

HRESULT ZLive::ListNames(bool ofTypes, const char16_t* type, std::vector<std::string>* names) {
    if (ofTypes) {
        for (const DeviceType& each : kDeviceTypes) names->emplace_back(each.name);
        return S_OK;
    }
    const DeviceType* found = FindDeviceType(type);
    return found ? found->list(names) : E_INVALIDARG;
}

HRESULT ZLive::DeviceGetCount(int32_t enumTypes, const char16_t* type, int32_t* count) {
    if (!count) return E_POINTER;
    return ComCall([&] {
        std::vector<std::string> names;
        const HRESULT hr = ListNames(enumTypes, type, &names);
        *count = static_cast<int32_t>(names.size());
        return hr;
    });
}

HRESULT ZLive::DeviceGetByIndex(int32_t enumTypes, const char16_t* type, int32_t index, BSTR* name, BSTR* xml) {
    if (!name) return E_POINTER;
    *name = nullptr;
    if (xml) *xml = nullptr;    // there is nothing to tell but the name
    return ComCall([&] {
        std::vector<std::string> names;
        if (HRESULT hr = ListNames(enumTypes, type, &names); FAILED(hr)) return hr;
        // The devices are listed anew for each call, so an index holds only as long as the list
        // doesn't change. With two cameras 0 to 2 are valid, and 3 gives Z_E_INDEX.
        if (index < 0 || index >= static_cast<int32_t>(names.size())) return Z_E_INDEX;
        *name = BStr(names[index]).Detach();
        return S_OK;
    });
}

HRESULT ZLive::DeviceSet(const char16_t* type, const char16_t* name, const char16_t*) {
    return ComCall([&] {
        const DeviceType* found = FindDeviceType(type);
        if (!found) return E_INVALIDARG;
        const std::string device = ToUtf8(name);
        if (!device.empty() && device != found->unlisted)    // before what is on air is disturbed
            if (HRESULT hr = CheckListed(found->list, device); FAILED(hr)) return hr;

        Hold hold(lock_);
        // Works on a copy, so that choice_ still holds the old devices if the new ones fail.
        // Either type restarts both: a new sound device also reopens the picture. Without a
        // picture device, a sound device is just stored for a later start.
        Choice choice = choice_;
        choice.*found->chosen = device;
        // Read before Restart, which has dropped the old reader by the time it fails. A source
        // that ran is therefore opened again with the old choice, and one that didn't gets back
        // its former state in place of the error.
        const eZState before = state_;
        const HRESULT hr = Restart(choice);
        if (SUCCEEDED(hr))
            choice_ = std::move(choice);
        else if (before == eZS_Running)
            Restart(choice_);    // if that fails too, the state tells
        else
            state_ = before;
        return hr;
    });
}

HRESULT ZLive::DeviceGet(const char16_t* type, BSTR* name, BSTR* param, int32_t* index) {
    return ComCall([&] {
        const DeviceType* found = FindDeviceType(type);
        if (!found) return E_INVALIDARG;
        // A copy, so the listing below runs without lock_.
        const std::string device = GetChoice().*found->chosen;
        std::vector<std::string> names;
        // The index is -1 for no device, for one that isn't listed now and for a failed listing.
        // The call succeeds in all three cases, and the name is still given.
        if (index) *index = !device.empty() && SUCCEEDED(found->list(&names)) ? IndexOf(names, device) : -1;
        if (param) *param = nullptr;
        if (name) *name = BStr(device).Detach();
        return S_OK;
    });
}

ZLive::Choice ZLive::GetChoice() {
    Hold hold(lock_);
    return choice_;
}

// ---- Documents ----

HRESULT ZLive::PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string&, const XMLParse::XMLNodePtr&) {
    const Choice choice = GetChoice();
    const XMLParse::XMLNodePtr devices = XMLParse::AddNode(document, "device");
    for (const DeviceType& type : kDeviceTypes) SetNodeAttribute(devices, type.name, choice.*type.chosen);
    return S_OK;
}

HRESULT ZLive::PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string&, const XMLParse::XMLNodePtr&) {
    const XMLParse::XMLNodePtr devices = XMLParse::GetNode(document, "device");
    // Held across the loop and the restart, so no other thread sees or starts a half-loaded pair
    // of devices.
    Hold hold(lock_);
    for (const DeviceType& type : kDeviceTypes) choice_.*type.chosen = GetNodeAttribute(devices, type.name, "");
    Restart(choice_);    // a device that is missing today keeps its place in the document; the state tells
    return S_OK;
}

}    // namespace nolvaret
