/*
 * Takes an object from start to close, keeps its name among the senders and passes its events and
 * frames to listeners. ObjectStart_I and ObjectClose_I keep state_ and leave the class's own work
 * to ObjectStartBody and ObjectCloseBody; OpenOutput and CloseOutput are the steps for the sender,
 * its name and the packer, in an order that matters. The name has a lock of its own, apart from
 * the object lock, and state_ is atomic. Each frame that FireFrame passes on is also kept, for
 * ObjectFrameGet and RepeatLastFrame.
 */
#include "fileobject/IZObjectImpl.h"

#include <nolvaret/BStr.h>
#include <unistd.h>

#include <optional>

#include "exchange/SenderEnd.h"
#include "fileobject/ObjectCommands.h"
#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "framework/HeardEvent.h"
#include "graph/VirtualDevices.h"
#include "output/OutputOptions.h"
#include "output/ZCSAnalyzer.h"
#include "packer/PackerInterfaces.h"
#include "platform/com/ClassTable.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"

namespace nolvaret {
namespace {

// The object that plays an item stands for it as a receiver.
ComPtr<IUnknown> InnerOf(IUnknown* peer) {
    ComPtr<IUnknown> inner(peer);
    if (QueryFor<IZSender_I>(peer)) return inner;
    if (auto item = QueryFor<IZItem>(peer)) item->ItemInnerGet(inner.Put());
    return inner;
}

// Whether what the receiver puts out comes to that object, at once or through others.
bool LeadsTo(ComPtr<IUnknown> receiver, IUnknown* object) {
    // Follows the chain of receivers: if this object is to feed B and B feeds this object, the
    // second step finds it. A receiver without IZPacker_I leaves next empty, which ends the walk.
    for (ComPtr<IUnknown> next; receiver; receiver = std::move(next)) {
        if (IsSameObject(receiver.Get(), object)) return true;
        if (const auto packer = receiver.As<IZPacker_I>()) packer->PackerReceiverGet_I(nullptr, next.Put());
    }
    return false;
}

}    // namespace

IZObjectImpl::IZObjectImpl() = default;

// ---- Name and state ----

std::string IZObjectImpl::ObjectName() {
    Hold hold(nameLock_);
    return name_;
}

HRESULT IZObjectImpl::ObjectNameSet(const char16_t* name) {
    return ComCall([&] {
        // Before TakeName has run, the name is only stored here, and the start picks it up. An
        // empty one is stored too, but a sender that is already named keeps its old name.
        std::string text = ToUtf8(name);
        Hold hold(nameLock_);
        name_ = std::move(text);
        // An item is opened when its list needs it, which its client doesn't know.
        if (isNamed_ && !name_.empty() && Output().GetInternalReceiver() != 0) Output().SenderNameSet_I(&name_, false);
        return S_OK;
    });
}

HRESULT IZObjectImpl::ObjectNameGet(BSTR* name) {
    if (!name) return E_POINTER;
    return ComCall([&] {
        *name = BStr(ObjectName()).Detach();
        return S_OK;
    });
}

HRESULT IZObjectImpl::ObjectStateGet(eZState* state) {
    if (state) *state = state_;
    return S_OK;
}

// ---- Start and close ----

HRESULT IZObjectImpl::ObjectStart_I(IUnknown* peer) {
    return ComCall([&] {
        if (state_ >= eZS_Stopped) return S_FALSE;
        ComPtr<IUnknown> receiver = InnerOf(peer);
        if (LeadsTo(receiver, Identity())) receiver = nullptr;    // else its frames went round for ever
        events_.ClearStop();
        HRESULT hr = ComCall([&] { return ObjectStartBody(receiver.Get()); });
        if (FAILED(hr)) {
            state_ = hr == E_ABORT ? eZS_Closed : eZS_Error;    // a client has ended it, and nothing failed
            return hr;
        }
        // The body may have gone beyond stopped already, and that state stays.
        if (state_ < eZS_Stopped) state_ = eZS_Stopped;
        return hr;
    });
}

HRESULT IZObjectImpl::ObjectClose_I(bool pluginsLeave) {
    return ComCall([&] {
        events_.SignalStop(true);
        RemoveVirtualDevices(Tree().GetPropsNode());
        ObjectCloseBody(pluginsLeave);
        {
            LockGuard hold(objectLock_, "ObjectClose");
            // An error outlasts the close, so that clients can still see it in ObjectStateGet.
            if (state_ != eZS_Error) state_ = eZS_Closed;
        }
        events_.SignalStop(false);
        // Comes after the body, because frames that are delivered until the output ends are still
        // stored as the last one.
        lastFrame_.Clear();
        return S_OK;
    });
}

void IZObjectImpl::OpenOutput(IUnknown* peer, const std::string& defaultName) {
    IZProxyImpl2& output = Output();
    output.SenderOpen_I();
    TakeName(defaultName);
    output.StatsReset();
    output.OpenChecksums();
    // Comes last, so that name, statistics and checksums are ready when the receiver is connected.
    output.PackerOpen_I(peer);
}

void IZObjectImpl::TakeName(const std::string& defaultName) {
    IZProxyImpl2& output = Output();
    {
        Hold hold(nameLock_);
        // The default becomes the object's name for good: ObjectNameGet gives it from now on, and
        // a later start finds name_ filled.
        if (name_.empty()) name_ = defaultName;
        output.SenderNameSet_I(&name_, false);
        isNamed_ = true;
    }
    // OfferName takes nameLock_ itself, so the block above has to end first.
    OfferName();
}

void IZObjectImpl::OfferName() {
    IZProxyImpl2& output = Output();
    const bool isOffered = ReadOption(Tree(), output_options::kExternalAccess, "object");
    Hold hold(nameLock_);
    output.SenderRegister_I(isOffered);
    BStr claimed;    // another program may have had the name
    if (isOffered && output.SenderNameGet_I(claimed.Put()) == S_OK && !claimed.View().empty()) name_ = claimed.Utf8();
}

void IZObjectImpl::LeaveName() {
    {
        Hold hold(nameLock_);
        // Cleared before the sender's name is freed: an ObjectNameSet that comes in between then
        // only stores its text and doesn't rename a sender that is going. The name itself stays
        // for the next start.
        isNamed_ = false;
    }
    Output().SenderNameFree_I();
}

void IZObjectImpl::CloseOutput(bool pluginsLeave) {
    IZProxyImpl2& output = Output();
    preview_.Disconnect(output);
    output.SenderStop_I();
    EndSender(output);
    output.PackerClose_I();    // first, because the pacing thread may sit in a client's call
    // From here on that thread no longer runs, so the checksums can be closed and the plug-ins
    // removed without it using them.
    output.StopOutputThread();
    output.CloseChecksums(!QueryFor<IZPlaylist>(Identity()));    // a file is closed between its passes too
    if (pluginsLeave) output.PluginsRemove(nullptr);
    LeaveName();
}

// ---- Listeners ----

bool IZObjectImpl::UsesEventsWindow() { return ReadOption(Tree(), output_options::kEventsWindow, "object"); }

HRESULT IZObjectImpl::ObjectCallbackSet(IZCallback* callback, int64_t userData) {
    return ComCall([&] {
        events_.CallbackSet(callback, userData);
        return S_OK;
    });
}

HRESULT IZObjectImpl::ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    return ComCall([&] {
        events_.CallbackSetFunc(onEvent, onFrame, userData);
        return S_OK;
    });
}

HRESULT IZObjectImpl::FireEvent(std::string_view channel, std::string_view event, std::string_view param,
                                IUnknown* object, bool sync, PluginList* plugins) {
    // A close doesn't wait for ever for a handler that keeps the frame with which this thread has come.
    std::optional<ClientCallScope> client;
    if (IsDeliveringThread()) client.emplace(Identity());
    // Lives until the listeners have been called, so that ObjectCommandExecute can tell when a
    // handler sends the same command again from inside its event.
    const HeardEvent heard(object, event, param);
    (plugins ? *plugins : Output().Plugins()).NotifyEvent(channel, event, param, object);
    // The last argument is false while this thread owns the object lock or is in step: a listener
    // on another thread may need that lock, and waiting for it would block both.
    events_.FireEvent(channel, event, param, object, sync, objectLock_.GetOwnerThreadId() != gettid() && !IsInStep());
    return S_OK;
}

void IZObjectImpl::FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) {
    // Stored first, so a listener that asks for the last frame from inside its call can get this
    // one.
    SetLastFrame_I(frame);
    events_.FireFrame(channel, frame, sync, data);
}

// ---- Commands ----

HRESULT IZObjectImpl::ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                           BSTR*) {
    if (!command || !*command) return E_INVALIDARG;
    return ComCall([&] {
        // Listeners hear of the command before it is executed. A handler that repeats it with the
        // same name and value causes no second event, else the two would call each other without
        // end.
        const std::string name = ToUtf8(command), value = ToUtf8(param);
        // Its handler may execute it once more.
        if (!HeardEvent::IsHere(Identity(), name, value))
            FireEvent("command-execute", name, value, Identity(),
                      ReadOption(Tree(), output_options::kEventSync, "object"));
        return ExecuteObjectCommand(Identity(), name, value, paramObject);
    });
}

HRESULT IZObjectImpl::ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) {
    return ComCall([&] {
        const XMLParse::XMLNodePtr options = Tree().GetPropsNode();
        return create ? PublishVirtualDevices(options, ObjectName(), ToUtf8(name), ToUtf8(params))
                      : WithdrawVirtualDevices(options, ToUtf8(name), ToUtf8(params));
    });
}

HRESULT IZObjectImpl::ObjectGetInternal(const char16_t* classId, IUnknown** object) {
    if (!classId || !*classId) return E_NOTIMPL;
    return ComCall([&] {
        const GUID id = ParseGuidText(ToUtf8(classId));
        // An id that reads as the zero GUID gives S_FALSE before object is looked at, so even a
        // null object isn't an error then.
        if (id == GUID{}) return S_FALSE;
        if (!object) return E_POINTER;
        return CoCreateInstance(id, nullptr, 0, IID_IUnknown, reinterpret_cast<void**>(object));
    });
}

// ---- The last frame ----

void IZObjectImpl::SetLastFrame_I(IUnknown* frame) { lastFrame_.Set(frame); }

void IZObjectImpl::RepeatLastFrame() {
    ComPtr<IZFrame> last;
    // With no frame to be had at once, nothing is repeated.
    if (FAILED(lastFrame_.Get(last.Put(), u"max_wait=0 pixel_format=default"))) return;
    const auto frame = last.As<IZFFrame_I>();
    Z_TIME time{};
    int32_t size = 0;
    frame->FrameTimeGet(&time);
    time.eFFlags |= eZFF_Pause;
    frame->FrameTimeSet(&time);
    // The null buffer asks for the size alone. The audio is then set again at that size without
    // samples, so the repeated picture keeps its length of sound but is silent.
    frame->FrameAudioGetBytes(&size, nullptr);
    if (size > 0) frame->FrameAudioSet_I(size, nullptr);
    Output().RepeatFrame_I(frame.Get());
}

HRESULT IZObjectImpl::ObjectFrameGet(IZFrame** frame, const char16_t* params) { return lastFrame_.Get(frame, params); }

}    // namespace nolvaret
