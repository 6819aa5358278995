/*
 * Makes frames and packets and hands them out through COM interfaces, all from one object that
 * serves the whole process. The calls that build a frame go through GiveOut, which clears the
 * caller's pointer, runs a lambda that puts the frame together and passes ownership on only when
 * that succeeded. Cloning and converting build nothing here: they ask the given object for
 * IZFFrame and let it do the work. Text is tried as a colour first and as a picture path after
 * that.
 */
#include "family/frames/FrameFactory.h"

#include "family/frames/Draw.h"
#include "family/frames/Frame.h"
#include "family/frames/FrameMessages.h"
#include "family/frames/Packet.h"
#include "family/frames/PictureFile.h"
#include "family/frames/RuntimeConfig.h"
#include "family/frames/RuntimeProps.h"
#include "formats/VideoFormats.h"
#include "foundation/ColorText.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

class Factory final : public IZFFactory,
                      public IZFBuffersAllocator,
                      public IZFHelper_I,
                      public IZFTransfer_I,
                      public IZFSideDataImpl,
                      public RuntimeConfig,
                      public RuntimeProps {
public:
    using Exposes = Interfaces<IZFFactory, IZFBuffersAllocator, IZFHelper_I, IZFTransfer_I, IZFSideData,
                               IZFSideDataImpl, IZFProps, IZProps, IZFConfig>;

    // It lives as long as the process, whatever its reference count.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        // No reference is added for the pointer given out, because the count is a constant.
        if (!object) return E_POINTER;
        *object = Exposes::Find(this, id);
        return *object ? S_OK : E_NOINTERFACE;
    }
    // Neither call counts anything, and Release never reports zero, so extra or missing releases
    // cannot end the object.
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }

    HRESULT ZFFrameCreatePlain(int32_t videoSize, IZFFrame** frame) override;
    HRESULT ZFFrameCreateFromFile(const char16_t* path, IZFFrame** frame, const char16_t* params) override;
    HRESULT ZFFrameCreateFromMem(const Z_AV_PROPS* props, const void* video, int32_t audioSamples, const void* audio,
                                 IZFFrame** frame, const char16_t* params) override;
    HRESULT ZFFrameClone(IUnknown* frame, IZFFrame** clone, uint32_t kind, eZFCC format) override;
    HRESULT ZFFrameMakeLocal(IUnknown* object, IZFFrame** frame, int32_t alwaysClone) override;

    HRESULT ZFBufferTransferIPC(IZFBuffer* remote, IZFBuffer** local, uint32_t flags) override;
    HRESULT ZFBufferAllocPacket(const Z_STREAM_INFO* stream, const Z_PACKET_INFO* packet, IZFPacket** result) override;

    HRESULT FrameConvert_I(IUnknown* frame, const Z_AV_PROPS* target, IZFFrame** converted) override;
    HRESULT FrameCreateFromText_I(const char16_t* text, IZFFrame** frame, const char16_t* params) override;
    HRESULT PicturesExpect_I(IZFFrame_I* like) override;

    std::unique_ptr<FrameExporter> ExporterCreate_I() override { return CreateExporter(); }
    std::unique_ptr<FrameImporter> ImporterCreate_I() override { return CreateImporter(); }
};

// Gives the frame out that `make` puts together; nothing when it fails.
template <class Make>
HRESULT GiveOut(IZFFrame** frame, Make&& make) {
    // `made` owns the frame until Detach, so when `make` fails halfway the unfinished frame is
    // released and the caller is left with null.
    if (!frame) return E_POINTER;
    *frame = nullptr;
    return ComCall([&] {
        ComPtr<Frame> made;
        if (HRESULT hr = make(&made); FAILED(hr)) return hr;
        *frame = made.Detach();
        return S_OK;
    });
}

HRESULT Factory::ZFFrameCreatePlain(int32_t videoSize, IZFFrame** frame) {
    return GiveOut(frame, [&](ComPtr<Frame>* made) {
        // Zero is allowed and gives a frame with an empty picture; MakePicture is called for
        // positive sizes only.
        if (videoSize < 0) return E_INVALIDARG;
        *made = MakeObject<Frame>(videoSize ? MakePicture(videoSize) : Picture());
        return S_OK;
    });
}

HRESULT Factory::ZFFrameCreateFromMem(const Z_AV_PROPS* props, const void* video, int32_t audioSamples,
                                      const void* audio, IZFFrame** frame, const char16_t*) {
    return GiveOut(frame, [&](ComPtr<Frame>* made) {
        if (!props || audioSamples < 0) return E_INVALIDARG;
        Picture picture;
        // Without a defined video format the frame gets no picture and `video` is not read, which
        // allows frames with sound alone.
        if (IsVideoPropsDefined(&props->vidProps)) {
            if (HRESULT hr = MakePicture(props->vidProps, &picture); FAILED(hr)) return hr;
            // Describes the caller's memory, which may have other row lengths than the new
            // picture. If the picture's rows take 7680 bytes and the caller states 8192, the
            // source is read in steps of 8192 and written in steps of 7680. A stated zero means
            // the picture's own row length.
            Z_VID_PROPS given = picture.format;
            if (props->vidProps.nRowBytes) given.nRowBytes = props->vidProps.nRowBytes;
            HRESULT hr = video ? ConvertImage(MakeImageView(given, video), picture.View())
                               : FillImage(picture.View(), kOpaqueBlack);
            if (FAILED(hr)) return hr;
        }
        *made = MakeObject<Frame>(std::move(picture));
        // The props go in before the sound, so that the frame knows the audio format when the
        // bytes arrive.
        if (HRESULT hr = (*made)->FrameAVPropsSet(props); FAILED(hr)) return hr;
        // Kept in 64 bits until checked, since the frame takes an int32_t size. At 4 bytes a
        // sample, 536870911 samples make 2147483644 bytes and pass; one more makes 2147483648 and
        // is refused.
        const int64_t bytes = AudioPropsSamplesToBytes(&props->audProps, audioSamples);
        if (bytes > INT32_MAX) return E_OUTOFMEMORY;
        return (*made)->FrameAudioSet_I(int32_t(bytes), audio);
    });
}

HRESULT Factory::ZFFrameCreateFromFile(const char16_t* path, IZFFrame** frame, const char16_t*) {
    return GiveOut(frame, [&](ComPtr<Frame>* made) {
        Picture picture;
        if (HRESULT hr = ReadPictureFile(ToUtf8(path), &picture); FAILED(hr)) return hr;
        *made = MakeObject<Frame>(std::move(picture));
        return S_OK;
    });
}

HRESULT Factory::FrameCreateFromText_I(const char16_t* text, IZFFrame** frame, const char16_t* params) {
    const std::string name = ToUtf8(text);
    // Parsed twice with different fallbacks to learn whether the text is a colour at all. A real
    // colour gives the same value both times, even 0 or 0xFFFFFFFF; other text gives 0 and then
    // 0xFFFFFFFF, and the mismatch sends it on as a path.
    const uint32_t colour = ParseColorText(name, 0);
    if (colour != ParseColorText(name, ~uint32_t(0))) return ZFFrameCreateFromFile(text, frame, params);
    return GiveOut(frame, [&](ComPtr<Frame>* made) {
        Picture picture;
        if (HRESULT hr = MakeArgbPicture(16, 16, &picture); FAILED(hr)) return hr;
        FillLayer(picture.View(), colour);
        *made = MakeObject<Frame>(std::move(picture));
        return S_OK;
    });
}

// The frame is only an example: its video format is passed on and no reference to it is kept.
HRESULT Factory::PicturesExpect_I(IZFFrame_I* like) {
    Z_AV_PROPS props{};
    if (!like) return E_POINTER;
    if (HRESULT hr = like->FrameAVPropsGet(&props); FAILED(hr)) return hr;
    return ComCall([&] {
        ExpectPictures(props.vidProps);
        return S_OK;
    });
}

HRESULT Factory::ZFFrameClone(IUnknown* frame, IZFFrame** clone, uint32_t kind, eZFCC format) {
    if (!clone) return E_POINTER;
    *clone = nullptr;
    if (!frame) return E_INVALIDARG;
    auto source = QueryFor<IZFFrame>(frame);
    return source ? source->ZFClone(clone, kind, format) : E_NOINTERFACE;
}

// With `alwaysClone` the caller gets a frame made by ZFClone. Otherwise it gets one more reference
// to the same object, so changes made through it show for every other holder.
HRESULT Factory::ZFFrameMakeLocal(IUnknown* object, IZFFrame** frame, int32_t alwaysClone) {
    if (alwaysClone) return ZFFrameClone(object, frame, eZFC_Full, eZFCC_Default);
    if (!frame) return E_POINTER;
    *frame = nullptr;
    if (!object) return E_INVALIDARG;
    return object->QueryInterface(IID_IZFFrame, reinterpret_cast<void**>(frame));
}

HRESULT Factory::FrameConvert_I(IUnknown* frame, const Z_AV_PROPS* target, IZFFrame** converted) {
    if (!converted) return E_POINTER;
    *converted = nullptr;
    if (!frame) return E_INVALIDARG;
    auto source = QueryFor<IZFFrame>(frame);
    return source ? source->ZFConvert(converted, target) : E_NOINTERFACE;
}

// A frame of another process is one of ours when it arrives (FrameMessages.h), so no buffer is ever remote.
HRESULT Factory::ZFBufferTransferIPC(IZFBuffer*, IZFBuffer** local, uint32_t) {
    if (!local) return E_POINTER;
    *local = nullptr;
    return E_NOTIMPL;
}

HRESULT Factory::ZFBufferAllocPacket(const Z_STREAM_INFO* stream, const Z_PACKET_INFO* packet, IZFPacket** result) {
    if (!result) return E_POINTER;
    *result = nullptr;
    // A size of zero needs no address, a positive one needs a nonzero address, and a negative one
    // is refused.
    auto isMemory = [](int32_t size, int64_t address) { return size == 0 || (size > 0 && address); };
    if (!stream || !packet || !isMemory(stream->cbCodecData, stream->lpCodecData) ||
        !isMemory(packet->cbPacketData, packet->lpPacketData))
        return E_INVALIDARG;
    return ComCall([&] {
        *result = MakeObject<Packet>(*stream, *packet).Detach();
        return S_OK;
    });
}

}    // namespace

// Allocated once and never deleted, so it can still be used while other statics are destroyed at
// exit. The cast names one base because several of them lead to IUnknown.
IUnknown* FrameFactory() {
    static Factory& factory = *new Factory;
    return static_cast<IZFFactory*>(&factory);
}

// Aggregation is refused; otherwise each call gives an interface of the same shared object, not a
// new factory.
HRESULT CreateFrameFactory(IUnknown* outer, const GUID& id, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return outer ? E_INVALIDARG : FrameFactory()->QueryInterface(id, object);
}

}    // namespace nolvaret
