// One picture with its sound, time, format record and attachments.
#pragma once
#include <array>
#include <vector>

#include "family/frames/Buffer.h"
#include "family/frames/IZFSideDataImpl.h"
#include "family/frames/Picture.h"
#include "family/frames/Pool.h"
#include "family/frames/Sound.h"
#include "foundation/FrameInterfaces.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Each call is atomic. What a getter gave the address of stays in memory as long as the frame, also when it is
// replaced.
class Frame final : public ComObject<Frame, IZFFrame_I, IZFFrame, IZFSideDataImpl> {
public:
    using Exposes = Interfaces<IZFFrame_I, IZFrame, IZFFrame, IZFSideData, IZFSideDataImpl>;

    // Frames come and go with every picture shown.
    static void* operator new(size_t bytes) { return PoolTake(bytes); }
    static void operator delete(void* frame, size_t bytes) { PoolGive(frame, bytes); }

    explicit Frame(Picture picture = {});
    // What a clone has of another frame; the picture is shared.
    Frame(const Frame& from, uint32_t kind);
    ~Frame() = default;

    // IZFrame
    HRESULT FrameAVPropsGet(Z_AV_PROPS* props) override;
    HRESULT FrameAVPropsSet(const Z_AV_PROPS* props) override;
    HRESULT FrameTimeGet(Z_TIME* time) override;
    HRESULT FrameTimeSet(const Z_TIME* time) override;
    HRESULT FrameVideoGetBytes(int32_t* size, uint8_t** video) override;
    HRESULT FrameAudioGetBytes(int32_t* size, uint8_t** audio) override;
    HRESULT FrameDataGet(uint32_t tag, int32_t* size, const uint8_t** data) override;
    HRESULT FrameDataGetByIndex(int32_t index, uint32_t* tag, int32_t* size, const uint8_t** data) override;
    HRESULT FrameDataSet(uint32_t tag, int32_t size, const void* data) override;
    HRESULT FrameClone(IZFrame** clone, uint32_t kind, eZFCC format) override;
    HRESULT FrameCut(IZFrame** cut, int32_t field, const Z_RECT* rect) override;

    // IZFFrame_I
    HRESULT FrameAudioSet_I(int32_t size, const void* audio) override;
    HRESULT FrameAllGet_I(Z_TIME* time, Z_AV_PROPS* props, int32_t* audioSize, uint8_t** audio, int32_t* videoSize,
                          uint8_t** video) override;
    HRESULT FrameDataTake_I(IZFrame* from) override;
    HRESULT FrameVideoIdGet_I(int64_t* id) override;
    HRESULT FrameLend_I() override;
    HRESULT FrameTakeBack_I(bool keepsChanges) override;

    // IZFFrame
    HRESULT ZFAllGet(ZF_FRAME_INFO* info) override;
    HRESULT ZFAVPropsGet(Z_AV_PROPS* props, int32_t* audioSamples) override;
    HRESULT ZFAVPropsSet(const Z_AV_PROPS* props, const char16_t* channelMap) override;
    HRESULT ZFTimeGet(Z_TIME* time) override;
    HRESULT ZFTimeSet(const Z_TIME* time) override;
    HRESULT ZFVideoGetBytes(int32_t* size, uint8_t** video) override;
    HRESULT ZFAudioGetBytes(int32_t* size, uint8_t** audio) override;
    HRESULT ZFAudioSet(const Z_AUD_PROPS* format, int32_t size, const void* audio) override;
    HRESULT ZFAudioAlloc(const Z_AUD_PROPS* format, int32_t samples) override;
    HRESULT ZFAudioChannelGetBytes(int32_t channel, int32_t* size, uint8_t** samples) override;
    HRESULT ZFAudioChannelsUpdate() override;
    HRESULT ZFAudioGain(const char16_t* channels, double startDb, double endDb) override;
    HRESULT ZFDataGet(uint32_t tag, int32_t* size, int64_t* value) override;
    HRESULT ZFDataSet(uint32_t tag, int32_t size, int64_t value) override;
    HRESULT ZFClone(IZFFrame** clone, uint32_t kind, eZFCC format) override;
    HRESULT ZFConvert(IZFFrame** converted, const Z_AV_PROPS* target) override;
    HRESULT ZFOverlay(IZFFrame* overlay, IZFFrame* mask, double x, double y, double alpha, const char16_t* props,
                      const char16_t* audioBuffer) override;
    HRESULT ZFPrint(const char16_t* text, double size, const ZF_RECT* rect, uint32_t flags,
                    const char16_t* props) override;
    HRESULT ZFGetProcessID(uint32_t* process) override;

    // IZFSideData has data calls of the same names.
    using IZFSideDataImpl::ZFDataGet;
    using IZFSideDataImpl::ZFDataSet;

private:
    using Buffers = std::vector<ComPtr<Buffer>, PoolAllocator<ComPtr<Buffer>>>;
    struct ChannelPlane {
        ComPtr<Buffer> memory;
        bool isOpen = false;    // asked for since the last update
    };

    bool DataWorkOut(std::u16string_view name, int64_t* value) override;
    HRESULT Clone(uint32_t kind, eZFCC format, ComPtr<Frame>* clone);
    template <class Interface>
    HRESULT GiveClone(Interface** clone, uint32_t kind, eZFCC format);
    Picture TakePicture();    // shared with the caller

    HRESULT PrepareToLendPicture();    // its address, to a client who may write there

    HRESULT DrawLayer(const ImageView& layer, int x, int y);

    HRESULT SetProps(const Z_AV_PROPS& props) REQUIRES(lock_);
    void SetPicture(Picture picture) REQUIRES(lock_);
    HRESULT TakeOwnPicture() REQUIRES(lock_);    // for whoever changes its pixels
    size_t Samples() const REQUIRES(lock_);
    void SetSound(ComPtr<Buffer> sound, int64_t size) REQUIRES(lock_);
    void CopySound(int64_t size, const void* sound) REQUIRES(lock_);
    void RemapSound(const Z_AUD_PROPS& old, const std::vector<int>& map) REQUIRES(lock_);
    bool ConvertSound(const Z_AUD_PROPS& target) REQUIRES(lock_);    // false: it has another sample rate
    void DropPlanes() REQUIRES(lock_);

    mutable Lock lock_;
    Z_TIME time_ GUARDED_BY(lock_);
    Z_AV_PROPS props_ GUARDED_BY(lock_);    // of a picture: its format
    Picture picture_ GUARDED_BY(lock_);
    ComPtr<Buffer> sound_ GUARDED_BY(lock_);    // never shared
    int32_t soundSize_ GUARDED_BY(lock_) = 0;
    std::vector<ChannelPlane, PoolAllocator<ChannelPlane>> planes_ GUARDED_BY(lock_);
    bool pictureLent_ GUARDED_BY(lock_) = false;    // a caller was given its address
    bool soundLent_ GUARDED_BY(lock_) = false;
    Buffers lent_ GUARDED_BY(lock_);            // replaced, but may still be read
    ComPtr<Frame> before_ GUARDED_BY(lock_);    // while a client may change this one
    ModuleLock module_;
};

}    // namespace nolvaret
