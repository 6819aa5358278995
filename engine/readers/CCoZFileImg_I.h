// The reader of still pictures, colour bars and colours.
#pragma once
#include <string>

#include "formats/IZFormatImpl.h"
#include "framework/IZPropsImpl.h"
#include "packer/IZPackerImpl.h"
#include "readers/CImageSrc.h"

namespace nolvaret {

// Uses the options of the file object that it serves. Whoever lets go of a reader closes it first.
class CCoZFileImg_I final : public ComObject<CCoZFileImg_I, IZFile, IZPropsImpl, IZPackerImpl, IZFormatImpl> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZPacker_I, IZObject_I, IZReceiver_I, IZFormat>;

    // `ownerRoot`: the root of the file object's properties.
    explicit CCoZFileImg_I(const XMLParse::XMLNodePtr& ownerRoot);

    // ---- IZFile ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    HRESULT FilePlayStart() override;
    HRESULT FilePlayPause(double) override { return E_NOTIMPL; }
    HRESULT FilePlayStop(double) override { return S_OK; }
    HRESULT FileStateGet(eZState*, double*) override { return E_NOTIMPL; }
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FilePosGet(double*) override { return E_NOTIMPL; }
    HRESULT FileInOutSet(double, double) override { return E_NOTIMPL; }
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;    // only the duration
    HRESULT FileRateSet(double rate) override;
    HRESULT FileRateGet(double*) override { return E_NOTIMPL; }
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;
    HRESULT FilePosSetTC(const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FilePosGetTC(Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutSetTC(const Z_TIMECODE*, const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutGetTC(Z_TIMECODE*, Z_TIMECODE*, int32_t*) override { return E_NOTIMPL; }
    HRESULT FileFrameGetByTC(const Z_TIMECODE*, IZFrame**) override { return E_NOTIMPL; }

    // ---- IZPacker_I ----
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

private:
    void FinalRelease() override;
    bool OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) override;
    bool OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) override;
    CImageSrc::Order ReadOrder(const std::string& target);
    std::string Name();

    Lock opening_;    // one at a time > nameLock_
    Lock nameLock_;
    std::string name_ GUARDED_BY(nameLock_);
    CImageSrc source_;
};

}    // namespace nolvaret
