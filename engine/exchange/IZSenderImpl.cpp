#include "exchange/IZSenderImpl.h"

#include <nolvaret/BStr.h>

#include "exchange/ExchangeOptions.h"
#include "exchange/Sender.h"
#include "exchange/SenderName.h"
#include "platform/com/Object.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

IZSenderImpl::IZSenderImpl() : sender_(std::make_unique<Sender>(Source())), name_(std::make_unique<SenderName>()) {}

IZSenderImpl::~IZSenderImpl() = default;

void IZSenderImpl::InitSender() {
    InitSource();
    sender_->Bind(Tree());
}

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
        auto options = std::make_shared<const COutputChannel::Options>(params, pacesByDefault);
        sender_->Channels().Add(Identity(), channel ? channel : u"", receiver, options);
        sender_->Wake();    // a frame may wait for its first receiver
        if (streaming) *streaming = sender_->IsStreaming();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderChannelRemove_I(const char16_t* channel) {
    return sender_->Channels().Remove(channel ? channel : u"");
}

HRESULT IZSenderImpl::SenderChannelGetCount_I(int32_t* count) {
    if (!count) return E_POINTER;
    *count = sender_->Channels().GetCount();
    return S_OK;
}

HRESULT IZSenderImpl::SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) {
    return ComCall([&] {
        std::shared_ptr<COutputChannel> found = sender_->Channels().GetByIndex(index);
        if (!found) return E_INVALIDARG;
        if (channel) *channel = BStr(std::u16string_view(found->Id())).Detach();
        if (params) *params = BStr(std::string_view(found->GetOptions()->Text())).Detach();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderNameGet_I(BSTR* name) {
    if (!name) return E_POINTER;
    return ComCall([&] {
        *name = BStr(std::string_view(name_->Get())).Detach();
        return S_OK;
    });
}

HRESULT IZSenderImpl::SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    Z_AV_PROPS format{};
    OutputFormat(&format);
    if (video) *video = format.vidProps;
    if (audio) *audio = format.audProps;
    return S_OK;
}

HRESULT IZSenderImpl::SenderPluginAdd_I(IUnknown* plugin, int64_t userData) {
    return ComCall([&] { return sender_->Plugins().Add(plugin, userData); });
}

HRESULT IZSenderImpl::SenderPluginRemove_I(IUnknown* plugin) { return sender_->Plugins().Remove(plugin); }

HRESULT IZSenderImpl::SenderNameSet_I(std::string* name, bool exact) { return name_->Set(name, exact); }

HRESULT IZSenderImpl::SenderRegister_I(bool registered) {
    if (!registered) return name_->Revoke();
    const OfferedSender offered{this, this, QueryFor<IZObject>(Identity()).Get(), &Tree(), {}};
    return name_->Register(Identity(), ReadOption(Tree(), exchange_options::kPrefix), offered);
}

HRESULT IZSenderImpl::ChannelsPutFrame_I(IUnknown* owner, IZFFrame_I* frame, Serve serve, int32_t internalReceiver) {
    return sender_->PutFrame({Identity(), owner, frame, serve != Serve::AllButPreview, serve != Serve::OnlyPreview,
                              internalReceiver, [this] { OnFrameRead(); }});
}

HRESULT IZSenderImpl::PaceFrame_I(IZFFrame_I* frame, int32_t internalReceiver) {
    return internalReceiver != 0 ? S_OK : sender_->PaceFrame(frame);
}

void IZSenderImpl::RestartClock_I() { sender_->RestartClock(); }

HRESULT IZSenderImpl::ChannelsPutEOS_I(IUnknown* source, uint32_t flags, bool tellPlugins) {
    return sender_->PutEOS(Identity(), source, flags, tellPlugins);
}

HRESULT IZSenderImpl::ChannelsPutFlush_I() {
    sender_->PutFlush(Identity());
    return S_OK;
}

void IZSenderImpl::SenderOpen_I() { sender_->Start(); }

void IZSenderImpl::SenderStop_I() { sender_->Stop(); }

void IZSenderImpl::SenderWake_I() { sender_->Wake(); }

void IZSenderImpl::SenderClose_I() {
    name_->Revoke();
    sender_->Close(Identity());
}

}    // namespace nolvaret
