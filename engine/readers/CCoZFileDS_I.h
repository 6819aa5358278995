// The reader that plays a media file through a filter graph.
#pragma once
#include <memory>
#include <optional>
#include <stop_token>

#include "framework/IZPropsImpl.h"
#include "packer/IZPackerImpl.h"
#include "packer/ReaderHost.h"
#include "readers/ReaderFile.h"

namespace nolvaret {

class GraphPlayback;

// The sink's pins are the channels of its packer, which joins them. It plays forwards only, and grabs no frames. Any
// thread may call, a streaming thread too from inside a delivery; VFW_E_WRONG_STATE for what needs it open, or closed.
class CCoZFileDS_I final : public ComObject<CCoZFileDS_I, ReaderFile, IZPropsImpl, IZPackerImpl, IZSignal_I> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZPacker_I, IZObject_I, IZReceiver_I, IZSignal_I>;

    CCoZFileDS_I();

    // ---- IZFile ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;    // params: see graph/GraphOptions.h
    HRESULT FilePlayStart() override;
    HRESULT FilePlayStop(double seconds) override;    // holds the frames back; it can start again
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;    // only the duration
    HRESULT FileRateSet(double) override { return S_OK; }                        // the file object skips or repeats
    HRESULT FileRateGet(double*) override { return S_OK; }
    HRESULT FileFrameGet(double, double, IZFrame**) override { return E_NOTIMPL; }

    // ---- IZPacker_I ----
    HRESULT PackerOpen_I(IUnknown* receiver) override;    // S_FALSE: open already; E_ABORT: closed meanwhile
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;
    HRESULT PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override;

    // ---- IZSignal_I ----
    StreamSignal SignalGet_I() override;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

private:
    void FinalRelease() override { PackerClose_I(); }
    void OwnersGone() override { PackerClose_I(); }    // streaming threads wait in here

    HRESULT Open(const std::string& path);
    std::shared_ptr<GraphPlayback> Current();

    Lock lock_;    // never held while a graph is built or stopped
    std::shared_ptr<GraphPlayback> playback_ GUARDED_BY(lock_);
    std::optional<std::stop_source> openings_ GUARDED_BY(lock_);    // since the last close; the next one aborts them
};

}    // namespace nolvaret
