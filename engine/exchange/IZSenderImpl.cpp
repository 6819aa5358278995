/*
 * Turns the calls of an object's sending side into calls on two parts: a Sender with the channels,
 * plug-ins and clock, and a SenderName that another object may share. The Sender is made on
 * demand. Calls that need one get it from GetSender; those that matter just to somebody already
 * served, such as a flush, a repeat or a stop, ask SenderInUse and do nothing when it is null.
 */
#include "exchange/IZSenderImpl.h"

#include <nolvaret/BStr.h>

#include "exchange/ExchangeOptions.h"
#include "exchange/Sender.h"
#include "exchange/SenderName.h"
#include "platform/com/Object.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

IZSenderImpl::IZSenderImpl() : name_(std::make_shared<SenderName>()) {}

// The derived object is gone by now, so Identity() and Tree() can't be called any more. What needs
// them belongs in SenderClose_I.
IZSenderImpl::~IZSenderImpl() { name_->Free(this); }

// Source() is evaluated first, so the frame source exists before the Sender does. SenderInUse
// relies on that.
Sender& IZSenderImpl::GetSender() { return sender_.Get(Source(), Tree()); }

// Tests the source, not the Sender: a reader that has asked for a frame has made just the source,
// and then this call makes the Sender for it.
Sender* IZSenderImpl::SenderInUse() { return HasSource() ? &GetSender() : nullptr; }

HRESULT IZSenderImpl::SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                                         int32_t* streaming) {
    ComPtr<IZReceiver_I> target = QueryFor<IZReceiver_I>(receiver);
    if (!target) return E_NOINTERFACE;
    return AddChannel(target.Get(), channel, params, streaming, true);
}

HRESULT IZSenderImpl::ChannelAdd_I(IZReceiver_I* receiver, const char16_t* channel, const char16_t* params,
                                   int32_t* streaming) {
    return AddChannel(receiver, channel, params, streaming, false);
}

HRESULT IZSenderImpl::AddChannel(IZReceiver_I* receiver, const char16_t* channel, const char16_t* params,
                                 int32_t* streaming, bool pacesByDefault) {
    return ComCall([&] {
        // Built before anything else: if this throws, no channel has been added.
        auto options = std::make_shared<const COutputChannel::Options>(params, pacesByDefault);
        Sender& sender = GetSender();
        sender.Channels().Add(Identity(), channel ? channel : u"", receiver, options);
        // After Add, so that a frame woken here finds the new channel.
        sender.Wake();    // a frame may wait for its first receiver
        if (streaming) *streaming = sender.IsStreaming();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderChannelRemove_I(const char16_t* channel) {
    return GetSender().Channels().Remove(channel ? channel : u"");
}

HRESULT IZSenderImpl::SenderChannelGetCount_I(int32_t* count) {
    if (!count) return E_POINTER;
    *count = GetSender().Channels().GetCount();
    return S_OK;
}

HRESULT IZSenderImpl::SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) {
    return ComCall([&] {
        // The shared pointer keeps the channel alive while its texts are copied, even if another
        // thread removes it meanwhile.
        std::shared_ptr<COutputChannel> found = GetSender().Channels().GetByIndex(index);
        if (!found) return E_INVALIDARG;
        if (channel) *channel = BStr(std::u16string_view(found->Id())).Detach();
        if (params) *params = BStr(std::string_view(found->GetOptions()->Text())).Detach();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderNameGet_I(BSTR* name) {
    if (!name) return E_POINTER;
    return ComCall([&] {
        *name = BStr(std::string_view(name_->Get(this))).Detach();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    // Zeroed, so that whatever OutputFormat leaves alone reaches the caller as 0.
    Z_AV_PROPS format{};
    OutputFormat(&format);
    if (video) *video = format.vidProps;
    if (audio) *audio = format.audProps;
    return S_OK;
}

HRESULT IZSenderImpl::SenderPluginAdd_I(IUnknown* plugin, int64_t userData) {
    return ComCall([&] { return GetSender().Plugins().Add(plugin, userData); });
}

HRESULT IZSenderImpl::SenderPluginRemove_I(IUnknown* plugin) { return GetSender().Plugins().Remove(plugin); }

HRESULT IZSenderImpl::SenderNameSet_I(std::string* name, bool exact) { return name_->Set(this, name, exact); }

HRESULT IZSenderImpl::SenderRegister_I(bool registered) {
    if (!registered) return name_->Revoke(this);
    const OfferedSender offered{this, this, QueryFor<IZObject>(Identity()).Get(), &Tree(), {}};
    return name_->Register(Identity(), ReadOption(Tree(), exchange_options::kPrefix), offered);
}

void IZSenderImpl::SenderNameFree_I() { name_->Free(this); }

HRESULT IZSenderImpl::AwaitReceiver_I(IZFFrame_I* frame, int32_t internalReceiver) {
    // Negative values skip the wait as well as positive ones.
    return internalReceiver != 0 ? S_OK : GetSender().AwaitReceiver(frame);
}

HRESULT IZSenderImpl::ChannelsPutFrame_I(IUnknown* owner, IZFFrame_I* frame, Serve serve, int32_t internalReceiver) {
    // The two flags stand for the preview channel and for all the rest: OnlyPreview gives true,
    // false; AllButPreview false, true; All true, true. The callback holds a plain `this`, so it
    // may run only while this object lives.
    return GetSender().PutFrame({Identity(), owner, frame, serve != Serve::AllButPreview, serve != Serve::OnlyPreview,
                                 internalReceiver, [this] { OnFrameRead(); }});
}

void IZSenderImpl::RepeatFrame_I(IZFFrame_I* frame) {
    if (Sender* sender = SenderInUse()) sender->RepeatFrame(Identity(), frame);
}

HRESULT IZSenderImpl::PaceFrame_I(IZFFrame_I* frame, int32_t internalReceiver) {
    return internalReceiver != 0 ? S_OK : GetSender().PaceFrame(frame);
}

void IZSenderImpl::RestartClock_I() { GetSender().RestartClock(); }

HRESULT IZSenderImpl::ChannelsPutEOS_I(IUnknown* source, uint32_t flags, bool tellPlugins) {
    Sender* sender = SenderInUse();
    return sender ? sender->PutEOS(Identity(), source, flags, tellPlugins) : S_OK;
}

HRESULT IZSenderImpl::ChannelsPutFlush_I() {
    if (Sender* sender = SenderInUse()) sender->PutFlush(Identity());
    return S_OK;
}

// Without a Sender the state is not kept for one that is made later.
void IZSenderImpl::ProgrammeSetOver_I(bool isOver) {
    if (Sender* sender = SenderInUse()) sender->SetOver(isOver);
}

// Makes the Sender if need be, so from here on SenderInUse finds one.
void IZSenderImpl::SenderOpen_I() { GetSender().Start(); }

void IZSenderImpl::SenderStop_I() {
    if (Sender* sender = SenderInUse()) sender->Stop();
}

void IZSenderImpl::SenderWake_I() {
    if (Sender* sender = SenderInUse()) sender->Wake();
}

void IZSenderImpl::SenderClose_I() {
    // Taken out first, so that nobody finds the sender by name while its receivers are being told
    // that it leaves.
    name_->Revoke(this);
    if (Sender* sender = SenderInUse()) sender->Close(Identity());
}

}    // namespace nolvaret
