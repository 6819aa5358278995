// The reader of still pictures, colour bars and colours.
#pragma once
#include "formats/IZFormatImpl.h"
#include "framework/IZPropsImpl.h"
#include "packer/IZPackerImpl.h"
#include "readers/CImageSrc.h"
#include "readers/ReaderFile.h"

namespace nolvaret {

// Uses the options of the file object that it serves. That object closes it before the last release. No call waits for
// the thread that makes it.
class CCoZFileImg_I final : public ComObject<CCoZFileImg_I, ReaderFile, IZPropsImpl, IZPackerImpl, IZFormatImpl> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZPacker_I, IZObject_I, IZReceiver_I, IZFormat>;

    // `ownerRoot`: the root of the file object's properties. `target`: the options of its target until it is connected;
    // from then on, and without any, those of the object's present one.
    CCoZFileImg_I(const XMLParse::XMLNodePtr& ownerRoot, const XMLParse::XMLNodePtr& target);

    // ---- IZFile ----
    HRESULT FilePlayStart() override;
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;    // only the duration
    HRESULT FileRateSet(double rate) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;

    // ---- IZPacker_I ----
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;

    // The file object has stored it for this target. At its root it would count for the next one too.
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

private:
    void FinalRelease() override { PackerClose_I(); }
    bool OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) override;
    bool OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) override;
    CImageSrc::Order ReadOrder(const std::string& target);

    Lock opening_;    // one at a time; a closing doesn't wait for it
    Lock targetLock_;
    XMLParse::XMLNodePtr target_ GUARDED_BY(targetLock_);
    CImageSrc source_;
};

}    // namespace nolvaret
