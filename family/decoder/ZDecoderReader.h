// The media reader: opens any file or stream through FFmpeg and delivers finished frames to the object that plays them.
#pragma once
#include <memory>

#include "family/decoder/Playback.h"
#include "formats/IZFormatImpl.h"
#include "framework/IZPropsImpl.h"
#include "packer/IZPackerImpl.h"
#include "packer/ReaderHost.h"
#include "platform/com/Object.h"

namespace nolvaret {

// Any thread may call, the delivery thread too from inside a put. The threads and everything that belongs to one
// opening live in Playback. With a host only reading and decoding move into a server: no call-back crosses.
class ZDecoderReader final
    : public ComObject<ZDecoderReader, IZPackerImpl, IZFile, IZPropsImpl, IZFormatImpl, IZHosted_I> {
public:
    using Exposes = Interfaces<IZPacker_I, IZObject_I, IZFile, IZProps, IZFormat, IZSignal_I, IZHosted_I>;

    ZDecoderReader();
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }

    // ---- IZPacker_I ----
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;

    // ---- IZFile ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    HRESULT FilePlayStart() override;
    HRESULT FilePlayStop(double seconds) override;
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;
    HRESULT FileRateSet(double rate) override;
    HRESULT FileRateGet(double* rate) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;

    // The object that plays us does all that itself.
    HRESULT FilePlayPause(double) override { return E_NOTIMPL; }
    HRESULT FileStateGet(eZState*, double*) override { return E_NOTIMPL; }
    HRESULT FilePosGet(double*) override { return E_NOTIMPL; }
    HRESULT FileInOutSet(double, double) override { return E_NOTIMPL; }
    HRESULT FilePosSetTC(const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FilePosGetTC(Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutSetTC(const Z_TIMECODE*, const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutGetTC(Z_TIMECODE*, Z_TIMECODE*, int32_t*) override { return E_NOTIMPL; }
    HRESULT FileFrameGetByTC(const Z_TIMECODE*, IZFrame**) override { return E_NOTIMPL; }

    // ---- IZProps: what changes while a file plays is looked up on request ----
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;

    // ---- IZHosted_I ----
    HRESULT HostSet_I(std::shared_ptr<ReaderHost> host) override;
    HRESULT ServerGet_I(uint32_t* process) override;
    HRESULT ServerKill_I() override;
    HRESULT PendingPositionGet_I(double* position) override;
    HRESULT NextPositionGet_I(double* position) override;
    HRESULT AtEndGet_I() override;
    StreamSignal SignalGet_I() override;
    int64_t SilenceGet_I() override;
    bool HasJustBegun_I() override;
    bool IsRewritten_I() override;
    HRESULT CompanionCheck_I(std::string_view option) override;
    HRESULT StreamEnd_I() override;
    HRESULT SuccessorCreate_I(IZPacker_I** reader) override;

private:
    class LiveEdges;
    class Output;
    struct Opening;

    void FinalRelease() override;
    HRESULT OnPropsSet(std::string_view path, std::string_view value) override;

    std::shared_ptr<Playback> Current();
    WantedFormat Wanted();
    std::shared_ptr<Playback> CurrentOrOpening();
    bool IsBroken();
    HRESULT Open(Opening& opening);
    std::shared_ptr<Playback> MakePlayback(const Opening& opening, ServerLease server);
    HRESULT Grab(double position, IZFrame** frame) REQUIRES(grabLock_);
    void DescribeMedia(Playback& playback);    // into "info"
    void RefreshProps();

    const std::shared_ptr<ReaderOptions> options_;

    Lock lock_;
    std::string target_ GUARDED_BY(lock_);
    std::shared_ptr<ReaderHost> host_ GUARDED_BY(lock_);
    bool needsServer_ GUARDED_BY(lock_) = false;            // the target may have killed one
    const Opening* opening_ GUARDED_BY(lock_) = nullptr;    // under way; a close clears it
    double rate_ GUARDED_BY(lock_) = 1.0;
    std::shared_ptr<Playback> playback_ GUARDED_BY(lock_);
    std::weak_ptr<Playback> grabbing_ GUARDED_BY(lock_);    // the grabs' own, also while it opens
    uint64_t closes_ GUARDED_BY(lock_) = 0;
    bool isOpen_ GUARDED_BY(lock_) = false;
    bool hasReceiver_ GUARDED_BY(lock_) = false;

    Lock grabLock_;    // held for a whole grab
    std::shared_ptr<Playback> grabber_ GUARDED_BY(grabLock_);
};

}    // namespace nolvaret
