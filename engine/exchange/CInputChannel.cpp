/*
 * Keeps a receiver's link to the sender it takes frames from, and during a transition also to the
 * sender before. Connect shifts the pair along and then asks a new sender for a channel under id_,
 * Disconnect empties both places or only the previous one, and SideOf tells which place a sender
 * has. References are copied or swapped into locals under lock_, so that senders are called and
 * let go with the lock free.
 */
#include "exchange/CInputChannel.h"

#include <nolvaret/BStr.h>

#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

std::optional<std::string> NameOf(const ComPtr<IZSender_I>& sender) {
    if (!sender) return {};
    BStr name;
    sender->SenderNameGet_I(name.Put());
    return name.Utf8();
}

}    // namespace

// reservation_ is declared before id_, so its name exists when an empty id needs it.
CInputChannel::CInputChannel(std::u16string_view id) : id_(id.empty() ? ToUtf16(reservation_.Get()) : id) {}

CInputChannel::Side CInputChannel::SideOf(IUnknown* sender) const {
    ComPtr<IZSender_I> current, previous;
    {
        Hold hold(lock_);
        current = current_;
        previous = previous_;
    }
    if (current && IsSameObject(current.Get(), sender)) return Side::Current;
    return previous && IsSameObject(previous.Get(), sender) ? Side::Previous : Side::None;
}

HRESULT CInputChannel::Connect(IZSender_I* sender, IUnknown* receiver, const char16_t* params, bool* isNew,
                               const std::function<void()>& endTransition) {
    XMLParse::XMLNodePtr options = XMLParse::CreateNode("ch-props");
    if (params) XMLParse::ParseAttributes(options, ToUtf8(params));
    double transition = GetNodeAttribute(options, "transition_time", 0.0);
    bool isSameSender = SideOf(sender) == Side::Current, inTransition;
    {
        Hold hold(lock_);
        inTransition = static_cast<bool>(previous_);
    }
    if (inTransition && !(isSameSender && transition != 0)) endTransition();
    Disconnect(!isSameSender, transition > 0);
    ComPtr<IZSender_I> dropped;
    {
        ComPtr<IZSender_I> next(sender);
        Hold hold(lock_);
        // With A current and B arriving, a transition ends as B with A as previous; without one,
        // Disconnect has already removed A and previous_ stays null. dropped and next are declared
        // before the lock, so they release what they hold after it.
        std::swap(dropped, previous_);
        std::swap(previous_, current_);
        std::swap(current_, next);
        params_ = XMLParse::SaveToStream(options);
    }
    if (isNew) *isNew = false;
    if (isSameSender) return S_OK;    // its channel to us is there
    int32_t streaming = 0;
    // The sender is already current_ here, so SideOf knows it if it calls back before returning.
    if (HRESULT hr = sender->SenderChannelAdd_I(receiver, id_.c_str(), params, &streaming); FAILED(hr)) {
        Disconnect(false, false);
        return hr;
    }
    if (isNew) *isNew = !streaming;
    return S_OK;
}

HRESULT CInputChannel::Disconnect(bool tellSenders, bool keepCurrent) {
    ComPtr<IZSender_I> current, previous;
    {
        Hold hold(lock_);
        if (!current_) return S_FALSE;
        std::swap(previous, previous_);
        if (!keepCurrent) std::swap(current, current_);
    }
    // With keepCurrent, current is still null, so only the previous sender is told.
    if (tellSenders)
        for (const ComPtr<IZSender_I>& sender : {current, previous})
            if (sender) sender->SenderChannelRemove_I(id_.c_str());
    return S_OK;
}

CInputChannel::Description CInputChannel::Describe() const {
    ComPtr<IZSender_I> current, previous;
    Description description;
    {
        Hold hold(lock_);
        current = current_;
        previous = previous_;
        description.params = params_;
    }
    description.sender = NameOf(current);
    description.previousSender = NameOf(previous);
    return description;
}

}    // namespace nolvaret
