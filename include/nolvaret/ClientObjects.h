// Bases for the objects that a client writes: event sinks, plug-ins and callbacks.
//
//   class Log : public nolvaret::EventSink {
//       void OnEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown*) override {
//           std::cout << event << ' ' << param << '\n';
//       }
//   };
//   ComPtr<Log> log = MakeObject<Log>();
//   playlist.As<IConnectionPointContainer>()->FindConnectionPoint(IID_IZEvents, point.Put());
//   point->Advise(log.Get(), &cookie);
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>
#include <nolvaret/Interfaces.h>
#include <nolvaret/Text.h>

#include <atomic>
#include <string>

namespace nolvaret {

// What a client's code throws must not pass through the engine that calls it.
template <class Call>
HRESULT CallWithoutThrowing(Call call) {
#if __cpp_exceptions
    try {
        return call();
    } catch (...) {
        return E_FAIL;
    }
#else
    return call();
#endif
}

// A counted object that answers one interface. Make it with MakeObject.
template <class Interface>
class ClientObject : public Interface {
public:
    ClientObject() = default;
    ClientObject(const ClientObject&) = delete;
    ClientObject& operator=(const ClientObject&) = delete;
    virtual ~ClientObject() = default;

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object) return E_POINTER;
        *object = id == IID_IUnknown || id == IdOf<Interface>() ? static_cast<Interface*>(this) : nullptr;
        if (!*object) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return references_.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t Release() override {
        uint32_t left = references_.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) delete this;
        return left;
    }

private:
    std::atomic<uint32_t> references_{1};
};

// Hears the events and gets the frames of an object that it is advised to. Called on the object's threads; frames and
// objects are lent for the call.
class EventSink : public ClientObject<IZEvents> {
public:
    virtual void OnEvent(std::string_view /*channel*/, std::string_view /*event*/, std::string_view /*param*/,
                         IUnknown* /*object*/) {}
    virtual void OnFrame(std::string_view /*channel*/, IUnknown* /*frame*/) {}

    HRESULT QueryInterface(const GUID& id, void** object) override {
        return ClientObject::QueryInterface(id == IID_IDispatch ? IID_IZEvents : id, object);
    }
    HRESULT GetTypeInfoCount(uint32_t* count) override { return count ? (*count = 0, S_OK) : E_POINTER; }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const GUID&, char16_t**, uint32_t, uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT Invoke(int32_t method, const GUID&, uint32_t, uint16_t, DISPPARAMS* arguments, VARIANT*, EXCEPINFO*,
                   uint32_t*) override {
        const uint32_t count = method == kOnEvent ? 4 : method == kOnFrame ? 2 : 0;
        if (count == 0) return E_NOTIMPL;
        if (!arguments || arguments->cArgs != count) return E_INVALIDARG;
        auto text = [&](uint32_t index) {    // the last argument stands first
            const VARIANT& value = arguments->rgvarg[count - 1 - index];
            return value.vt == VT_BSTR && value.bstrVal
                       ? ToUtf8(std::u16string_view(value.bstrVal, SysStringLen(value.bstrVal)))
                       : std::string();
        };
        const VARIANT& last = arguments->rgvarg[0];
        IUnknown* object = last.vt == VT_UNKNOWN || last.vt == VT_DISPATCH ? last.punkVal : nullptr;
        return CallWithoutThrowing([&] {
            if (method == kOnEvent)
                OnEvent(text(0), text(1), text(2), object);
            else
                OnFrame(text(0), object);
            return S_OK;
        });
    }
};

// Sees the frames of an object on their way, and its events, as far as it wants them.
class Plugin : public ClientObject<IZPlugin> {
public:
    enum Wants { Frames = 1, Events = 2, FramesAndEvents = 3 };
    explicit Plugin(Wants wants) : wants_(wants) {}

    // Changes the frame itself, or leaves it and puts another one into newFrame, which is never null here. userData is
    // what PluginsAdd was given.
    HRESULT OnMediaReceive(int64_t /*userData*/, IUnknown* /*sender*/, IUnknown* /*frame*/,
                           IUnknown** /*newFrame*/) override {
        return S_OK;
    }
    HRESULT OnMediaEnd(int64_t /*userData*/, IUnknown* /*sender*/, uint32_t /*flags*/) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t /*userData*/, IUnknown* /*sender*/, uint32_t /*flags*/) override { return S_OK; }
    virtual HRESULT OnEvent(std::string_view /*channel*/, std::string_view /*event*/, std::string_view /*param*/,
                            IUnknown* /*object*/) {
        return S_OK;
    }

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object) return E_POINTER;
        if (id == IID_IZCallback && (wants_ & Events))
            *object = static_cast<IZCallback*>(&callback_);
        else if (id == IID_IZPlugin || (id == IID_IZFProcess && (wants_ & Frames)))    // which has no methods of its own
            *object = static_cast<IZPlugin*>(&calls_);
        else
            return ClientObject::QueryInterface(id, object);
        AddRef();
        return S_OK;
    }

private:
    // A part of the plug-in, counted with it.
    template <class Interface>
    struct PluginPart : Interface {
        explicit PluginPart(Plugin* plugin) : owner(plugin) {}
        HRESULT QueryInterface(const GUID& id, void** object) override { return owner->QueryInterface(id, object); }
        uint32_t AddRef() override { return owner->AddRef(); }
        uint32_t Release() override { return owner->Release(); }
        Plugin* owner;
    };

    struct PluginCalls final : PluginPart<IZPlugin> {
        using PluginPart::PluginPart;
        HRESULT OnMediaReceive(int64_t userData, IUnknown* sender, IUnknown* frame, IUnknown** newFrame) override {
            if (!newFrame) return E_POINTER;    // then the engine calls again, with a place for it
            return owner->OnMediaReceive(userData, sender, frame, newFrame);
        }
        HRESULT OnMediaEnd(int64_t userData, IUnknown* sender, uint32_t flags) override {
            return owner->OnMediaEnd(userData, sender, flags);
        }
        HRESULT OnMediaFlush(int64_t userData, IUnknown* sender, uint32_t flags) override {
            return owner->OnMediaFlush(userData, sender, flags);
        }
    };

    struct Callback final : PluginPart<IZCallback> {
        using PluginPart::PluginPart;
        HRESULT OnEvent(int64_t, const char16_t* channel, const char16_t* event, const char16_t* param,
                        IUnknown* object) override {
            return CallWithoutThrowing(
                [&] { return owner->OnEvent(ToUtf8(channel), ToUtf8(event), ToUtf8(param), object); });
        }
        HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override { return S_OK; }
    };

    const Wants wants_;
    PluginCalls calls_{this};
    Callback callback_{this};
};

}    // namespace nolvaret
