// A live source. A playlist never starts one that it made, and passes over a closed one: so choosing a picture device
// starts it, by name, by DeviceSet or by loading, and it runs until it is closed.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "formats/IZFormatImpl.h"
#include "framework/IZObjectPlain.h"
#include "framework/IZPersistImpl.h"
#include "framework/IZPropsImpl.h"
#include "framework/LastFrame.h"
#include "packer/IZPackerImpl.h"
#include "platform/com/Object.h"

namespace nolvaret {

class LiveDelivery;
class LiveReader;

// Any thread may call, the delivery thread too from inside a put.
class ZLive final
    : public ComObject<ZLive, IZPropsImpl, IZObjectPlain, IZDevice, IZPersistImpl, IZFormatImpl, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZObject, IZProps, IZDevice, IZPersist, IZFormat, IZPacker_I, IZObject_I>;

    // The argument is the filter graph that draws the device "Test Signal".
    explicit ZLive(std::string_view testSignal = "testsrc2=s=1280x720:r=25,realtime");
    ~ZLive();
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

    // ---- IZObject: the name is that of the picture device ----
    HRESULT ObjectNameSet(const char16_t* name) override { return DeviceSet(u"video", name, nullptr); }
    HRESULT ObjectNameGet(BSTR* name) override {
        return name ? DeviceGet(u"video", name, nullptr, nullptr) : E_POINTER;
    }
    HRESULT ObjectStart(IUnknown* peer) override;    // FILE_E_WRONG_STATE without a picture device
    HRESULT ObjectClose() override;
    HRESULT ObjectStateGet(eZState* state) override;
    HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params) override { return lastFrame_.Get(frame, params); }

    // ---- IZDevice: the types are "video" and "audio" ----
    HRESULT DeviceGetCount(int32_t enumTypes, const char16_t* type, int32_t* count) override;
    HRESULT DeviceGetByIndex(int32_t enumTypes, const char16_t* type, int32_t index, BSTR* name, BSTR* xml) override;
    // No name: no device. Z_E_NO_ENTRY: not listed. After any failure the old choice stays.
    HRESULT DeviceSet(const char16_t* type, const char16_t* name, const char16_t* param) override;
    HRESULT DeviceGet(const char16_t* type, BSTR* name, BSTR* param, int32_t* index) override;
    HRESULT DeviceShowProps(const char16_t*, const char16_t*, int64_t) override { return E_NOTIMPL; }

private:
    struct Choice {
        std::string video, audio;
    };
    struct DeviceType;
    static const DeviceType kDeviceTypes[2];
    static const DeviceType* FindDeviceType(const char16_t* name);
    static HRESULT ListNames(bool ofTypes, const char16_t* type, std::vector<std::string>* names);

    void FinalRelease() override { ObjectClose(); }
    HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string&,
                          const XMLParse::XMLNodePtr&) override;
    HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string&,
                          const XMLParse::XMLNodePtr&) override;

    Choice GetChoice();
    HRESULT Restart(const Choice& choice) REQUIRES(lock_);
    HRESULT StartReader(const Choice& choice) REQUIRES(lock_);
    HRESULT StartDelivery() REQUIRES(lock_);

    const std::string testSignal_;
    LastFrame lastFrame_;
    std::atomic<eZState> state_{eZS_Closed};

    // Held while devices open and close; never while we wait for the delivery thread, and never by the reader's.
    Lock lock_;
    Choice choice_ GUARDED_BY(lock_);
    std::unique_ptr<LiveDelivery> delivery_
        GUARDED_BY(lock_);                                    // from a start to the close, through changes of device
    std::unique_ptr<LiveReader> reader_ GUARDED_BY(lock_);    // goes before the delivery
};

}    // namespace nolvaret
