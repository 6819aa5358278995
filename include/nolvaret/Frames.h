// Frames: one picture with the sound that belongs to it, a time, a format record and named attachments. Sizes are in
// bytes; an address that goes out points into the frame and lives as long as that.
#pragma once
#include <nolvaret/Interfaces.h>

#define Z_RESERVED(slot) virtual HRESULT Reserved##slot() { return E_NOTIMPL; }    // keeps the next slots in place

struct IZFrame : IUnknown {
    virtual HRESULT FrameAVPropsGet(Z_AV_PROPS* props) = 0;
    virtual HRESULT FrameAVPropsSet(const Z_AV_PROPS* props) = 0;    // replaces all of them
    virtual HRESULT FrameTimeGet(Z_TIME* time) = 0;
    virtual HRESULT FrameTimeSet(const Z_TIME* time) = 0;
    virtual HRESULT FrameVideoGetBytes(int32_t* size, uint8_t** video) = 0;
    virtual HRESULT FrameAudioGetBytes(int32_t* size, uint8_t** audio) = 0;
    // Data items go by a four-character tag ("C608", "C708", "GA94" captions, "SRMT" the source's Z_TIME).
    virtual HRESULT FrameDataGet(uint32_t tag, int32_t* size, const uint8_t** data) = 0;
    virtual HRESULT FrameDataGetByIndex(int32_t index, uint32_t* tag, int32_t* size, const uint8_t** data) = 0;
    virtual HRESULT FrameDataSet(uint32_t tag, int32_t size, const void* data) = 0;    // copies; no data removes the item
    // kind: eZFrameClone. Another format than the frame's converts the picture.
    virtual HRESULT FrameClone(IZFrame** clone, uint32_t kind, eZFCC format) = 0;
    // A frame over the same memory. field: 1, 2, or -1 for both; null rect: the whole picture.
    virtual HRESULT FrameCut(IZFrame** cut, int32_t field, const Z_RECT* rect) = 0;
};

// The same frame, with more to do on it.
struct IZFFrame : IUnknown {
    virtual HRESULT ZFAllGet(ZF_FRAME_INFO* info) = 0;
    virtual HRESULT ZFAVPropsGet(Z_AV_PROPS* props, int32_t* audioSamples) = 0;
    // channelMap "1, 0": new channel i takes the old one named there. Either may be null.
    virtual HRESULT ZFAVPropsSet(const Z_AV_PROPS* props, const char16_t* channelMap) = 0;
    virtual HRESULT ZFTimeGet(Z_TIME* time) = 0;
    virtual HRESULT ZFTimeSet(const Z_TIME* time) = 0;
    virtual HRESULT ZFVideoGetBytes(int32_t* size, uint8_t** video) = 0;
    virtual HRESULT ZFAudioGetBytes(int32_t* size, uint8_t** audio) = 0;    // interleaved
    virtual HRESULT ZFAudioSet(const Z_AUD_PROPS* format, int32_t size, const void* audio) = 0;    // null audio: silence
    virtual HRESULT ZFAudioAlloc(const Z_AUD_PROPS* format, int32_t samples) = 0;                  // silence
    // One channel by itself, made when missing: int16_t for 16 bits, else float. Update puts the changes into the frame.
    virtual HRESULT ZFAudioChannelGetBytes(int32_t channel, int32_t* size, uint8_t** samples) = 0;
    virtual HRESULT ZFAudioChannelsUpdate() = 0;
    virtual HRESULT ZFAudioGain(const char16_t* channels, double startDb, double endDb) = 0;    // null channels: all
    // The data items of IZFrame. Size 0: the value itself, else its address.
    virtual HRESULT ZFDataGet(uint32_t tag, int32_t* size, int64_t* value) = 0;
    virtual HRESULT ZFDataSet(uint32_t tag, int32_t size, int64_t value) = 0;
    virtual HRESULT ZFClone(IZFFrame** clone, uint32_t kind, eZFCC format) = 0;
    virtual HRESULT ZFConvert(IZFFrame** converted, const Z_AV_PROPS* target) = 0;
    virtual HRESULT ZFOverlay(IZFFrame* overlay, IZFFrame* mask, double x, double y, double alpha, const char16_t* props,
                              const char16_t* audioBuffer) = 0;    // draws onto this frame
    virtual HRESULT ZFPrint(const char16_t* text, double size, const ZF_RECT* rect, uint32_t flags,
                            const char16_t* props) = 0;            // eZFTextFlags
    virtual HRESULT ZFGetProcessID(uint32_t* process) = 0;
};

// Named things on a frame, or process-wide on the factory. A value has size 0, a block its size and address.
// ZFObjGet and ZFObjSet without a name hand over everything that is attached.
struct IZFSideData : IUnknown {
    virtual HRESULT ZFDataGetByIndex(int32_t index, BSTR* name, int32_t* size, int64_t* value) = 0;
    virtual HRESULT ZFDataGet(const char16_t* name, int32_t* size, int64_t* value) = 0;    // slot 4. Size -1: no such
    virtual HRESULT ZFDataSet(const char16_t* name, int32_t size, int64_t value) = 0;      // slot 5. Size -1 removes
    virtual HRESULT ZFObjGetByIndex(int32_t index, BSTR* name, IUnknown** object, int32_t makeLocal) = 0;
    virtual HRESULT ZFObjGet(const char16_t* name, IUnknown** object, int32_t makeLocal) = 0;
    virtual HRESULT ZFObjSet(const char16_t* name, IUnknown* object) = 0;    // slot 8. Null object removes
    virtual HRESULT ZFStrGetByIndex(int32_t index, BSTR* name, BSTR* text) = 0;
    virtual HRESULT ZFStrGet(const char16_t* name, BSTR* text) = 0;
    virtual HRESULT ZFStrSet(const char16_t* name, const char16_t* text) = 0;    // null text removes
};

struct IZFProps : IZProps {};    // the same methods in the same slots

struct IZFFactory : IUnknown {
    virtual HRESULT ZFFrameCreatePlain(int32_t videoSize, IZFFrame** frame) = 0;    // 0: no video
    virtual HRESULT ZFFrameCreateFromFile(const char16_t* path, IZFFrame** frame, const char16_t* params) = 0;
    // Slot 5. Copies; null video is black, null audio silence.
    virtual HRESULT ZFFrameCreateFromMem(const Z_AV_PROPS* props, const void* video, int32_t audioSamples,
                                         const void* audio, IZFFrame** frame, const char16_t* params) = 0;
    virtual HRESULT ZFFrameClone(IUnknown* frame, IZFFrame** clone, uint32_t kind, eZFCC format) = 0;
    virtual HRESULT ZFFrameMakeLocal(IUnknown* object, IZFFrame** frame, int32_t alwaysClone) = 0;
};

struct IZFPacket : IUnknown {    // one compressed packet
    virtual HRESULT PacketInfoGet(Z_PACKET_INFO* info) = 0;
    virtual HRESULT PacketTimeGet(Z_TIME* time) = 0;
    virtual HRESULT PacketStreamInfoGet(Z_STREAM_INFO* info) = 0;
};

struct IZFBuffer : IUnknown {
    virtual HRESULT BufferSharedIdGet(int64_t* sharedId, uint32_t* process, uint32_t* flags) = 0;
};

struct IZFBuffersAllocator : IUnknown {
    Z_RESERVED(3)
    virtual HRESULT ZFBufferTransferIPC(IZFBuffer* remote, IZFBuffer** local, uint32_t flags) = 0;    // eZFTransferFlags
    virtual HRESULT ZFBufferAllocPacket(const Z_STREAM_INFO* stream, const Z_PACKET_INFO* packet,
                                        IZFPacket** result) = 0;    // slot 5. Copies the packet's data
};

struct IZFConfig : IUnknown {    // option values kept elsewhere than in the settings store; a list of name=value pairs
    virtual HRESULT LoadSettings(const char16_t* key, BSTR* list) = 0;    // S_FALSE: nothing kept here
    virtual HRESULT SaveSettings(const char16_t* key, const char16_t* list) = 0;
};

struct IZFProcess : IUnknown {};    // only a mark: this plug-in wants frames

// ---- Optional classes ----

struct IZFrameConverter : IUnknown {
    // Without a source it gives the next of the frames that are still to come.
    virtual HRESULT Convert(int32_t reserved, IZFFrame* source, const Z_AV_PROPS* target, IZFFrame** result,
                            int32_t* stillToCome, const char16_t* settings) = 0;
};
struct IZDelay : IUnknown {    // frames pass through its IZPlugin
    virtual HRESULT DelayCheck() = 0;      // a failure: the delay can't run
    virtual HRESULT DelayRangeGet(int64_t* first, int64_t* last) = 0;
    virtual HRESULT DelayClose() = 0;
};
struct IZPacketDecoder : IUnknown {
    Z_RESERVED(3)
    virtual HRESULT PacketDecode(IZFPacket* packet, int32_t maxWait, int32_t reserved, IZFFrame** frame,
                                 const char16_t* hints) = 0;
    virtual HRESULT DecoderClose() = 0;
};

#undef Z_RESERVED
