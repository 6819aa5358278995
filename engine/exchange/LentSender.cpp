#include "exchange/LentSender.h"

#include <nolvaret/BStr.h>

#include <atomic>

#include "exchange/ExchangeInterfaces.h"
#include "exchange/FrameRoute.h"
#include "foundation/TextTools.h"
#include "platform/com/Weak.h"

namespace nolvaret {
namespace {

class LentSender final : public ComObject<LentSender, IZSender_I, IZSource, IZStandIn_I> {
public:
    using Exposes = Interfaces<IZSender_I, IZSource, IZStandIn_I>;

    // The queried references are released at once, so the three pointers own nothing. name_ must
    // stay the last of these members: PresentName already calls through link_ and sender_.
    LentSender(IUnknown* sender, ComPtr<IZLink_I> link)
        : link_(std::move(link)),
          identity_(QueryFor<IUnknown>(sender).Get()),
          sender_(QueryFor<IZSender_I>(sender).Get()),
          source_(QueryFor<IZSource>(sender).Get()),
          name_(PresentName()) {}

    // ---- IZSender_I ----
    HRESULT SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                               int32_t* streaming) override {
        return Ask(sender_, &IZSender_I::SenderChannelAdd_I, receiver, channel, params, streaming);
    }
    HRESULT SenderChannelRemove_I(const char16_t* channel) override {
        return Ask(sender_, &IZSender_I::SenderChannelRemove_I, channel);
    }
    HRESULT SenderChannelGetCount_I(int32_t* count) override {
        return Ask(sender_, &IZSender_I::SenderChannelGetCount_I, count);
    }
    HRESULT SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) override {
        return Ask(sender_, &IZSender_I::SenderChannelGetByIndex_I, index, channel, params);
    }
    HRESULT SenderNameGet_I(BSTR* name) override { return Ask(sender_, &IZSender_I::SenderNameGet_I, name); }
    HRESULT SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override {
        return Ask(sender_, &IZSender_I::SenderFormatGet_I, video, audio);
    }
    HRESULT SenderPluginAdd_I(IUnknown* plugin, int64_t userData) override {
        return Ask(sender_, &IZSender_I::SenderPluginAdd_I, plugin, userData);
    }
    HRESULT SenderPluginRemove_I(IUnknown* plugin) override {
        return Ask(sender_, &IZSender_I::SenderPluginRemove_I, plugin);
    }

    // ---- IZSource ----
    HRESULT SourceFrameGet(int64_t maxWait, IZFrame** frame, int32_t flags) override {
        return Ask(source_, &IZSource::SourceFrameGet, maxWait, frame, flags);
    }
    HRESULT SourceFrameGetEx(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags) override {
        // After an end, a sender that has begun anew as something else counts as ended still,
        // while one with its old name is read on. Remove passes in any case, so that a reader can
        // still be taken out.
        if (hasEnded_ && flags != eFGT_Remove && !HasItsName_I()) return Z_E_END_OF_MEDIA;
        const HRESULT hr = Ask(source_, &IZSource::SourceFrameGetEx, reader, maxWait, frame, flags);
        // Also set when the sender could not be borrowed, and not reset afterwards.
        if (hr == Z_E_END_OF_MEDIA) hasEnded_ = true;
        // The borrowing is over here, so identity_ serves as a mark and must not be called
        // through.
        if (frame && *frame) AddToRoute(**frame, identity_);
        return hr;
    }

    IZLink_I* Sender_I() override { return link_.Get(); }
    int64_t Unanswered_I() override { return 0; }
    // Not the opposite of IsGone_I. Lent as "News": under "news" it has its name and isn't gone;
    // under "Other" it lacks it and is gone; closed, with no name, it counts as having its name
    // and as gone.
    bool HasItsName_I() override {
        const std::string now = PresentName();
        return now.empty() || EqualNoCase(now, name_);
    }
    bool IsGone_I() override { return !EqualNoCase(PresentName(), name_); }

private:
    std::string PresentName() {    // none while it is closed
        BStr name;
        SenderNameGet_I(name.Put());
        return name.Utf8();
    }
    template <class Interface, class... Arguments>
    HRESULT Ask(Interface* target, HRESULT (Interface::*method)(Arguments...), Arguments... arguments) {
        // Held until the method has returned, which is what makes the plain target pointer valid.
        // It is checked before target, so a sender that is gone gives the end of media and not
        // E_NOINTERFACE.
        const Borrowed sender(link_.Get());
        if (!sender) return Z_E_END_OF_MEDIA;
        return target ? (target->*method)(arguments...) : E_NOINTERFACE;
    }

    const ComPtr<IZLink_I> link_;
    const IUnknown* const identity_;
    IZSender_I* const sender_;    // these two only while it is borrowed
    IZSource* const source_;
    const std::string name_;
    std::atomic<bool> hasEnded_{false};    // once: it may have begun anew under another name
};

}    // namespace

ComPtr<IUnknown> LendSender(IUnknown* sender) {
    ComPtr<IZLink_I> link = QueryFor<IZStandIn_I>(sender) ? nullptr : QueryFor<IZLink_I>(sender);
    return link ? ComPtr<IUnknown>(MakeObject<LentSender>(sender, std::move(link))->Identity()) : nullptr;
}

bool StandsFor(IUnknown* lent, IUnknown* sender) {
    const auto standIn = QueryFor<IZStandIn_I>(lent);
    return standIn && standIn->Sender_I() && ComPtr<IZLink_I>(standIn->Sender_I()) == QueryFor<IZLink_I>(sender);
}

}    // namespace nolvaret
