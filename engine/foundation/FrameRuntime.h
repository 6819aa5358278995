// Frames: the one factory that makes them, clones, and the named things attached to frames and to the process.
// Without a frame factory all of it fails in the told way; the engine goes on.
#pragma once
#include <nolvaret/ComPtr.h>

#include <span>
#include <string>
#include <string_view>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// Lent: they live as long as the process. Null when there is no frame factory; the next call tries again.
IZFFactory* GetZFFactory();
IZFHelper_I* GetRuntimeHelper();

// ---- Making frames. Each gives a frame on success ----

// Copies picture and samples; none of them means black and silence. E_UNEXPECTED without a factory.
HRESULT FactoryCreateFrameFromMem(const Z_AV_PROPS& props, const void* video, int32_t audioSamples, const void* audio,
                                  IZFFrame_I** frame, const char16_t* params = nullptr);
// A frame with that many bytes for a picture, whose content is undefined. CO_E_CLASS_CREATE_FAILED without a factory.
HRESULT CreatePlainFrame(int32_t videoSize, IZFFrame_I** frame);
HRESULT FactoryAllocPacket(const Z_STREAM_INFO& stream, const Z_PACKET_INFO& packet, IZFPacket** result);

// kind: eZFrameClone. A reference clone shares the picture, which is read-only from then on.
HRESULT CloneFrame(IUnknown* frame, IZFFrame_I** clone, uint32_t kind, eZFCC format = eZFCC_Default);
HRESULT CloneFrame(IUnknown* frame, IZFFrame** clone, uint32_t kind, eZFCC format = eZFCC_Default);

// A frame of this process: the object itself when it is one, else a copy; always a copy when asked.
HRESULT MakeFrameLocal(IUnknown* object, IZFFrame** frame, bool alwaysClone = false);
// The same for a client's buffer object.
HRESULT MakeBufferLocal(IUnknown* object, IZFBuffer** buffer, bool alwaysClone = false);
// Either of the two, as the steps for each frame need it.
HRESULT MakeLocalFrameObject(IUnknown* object, IZFFrame_I** frame, bool alwaysClone = false);

// ---- Properties of any object, the factory's when there is none ----

HRESULT PropsGetAny(IUnknown* object, std::string_view name, std::string* value);
HRESULT PropsSetAny(IUnknown* object, std::string_view name, std::string_view value);

// How many of the named properties were there and went over. Without names everything that is no node, and 0.
int CopyProps(IUnknown* source, IUnknown* target, std::span<const std::string_view> names = {});

// ---- Side data of a frame, the process's when there is none ----

struct SideData {
    int64_t value = 0;    // the value itself when the size is 0, else the address of the data
    int32_t size = -1;    // -1: no such name
    explicit operator bool() const { return size >= 0; }
};
SideData SideDataGet(IUnknown* object, std::string_view name);

// A value, or a copy of a block. The block's address stays valid until its name is set again or the object ends.
HRESULT SideDataSet(IUnknown* object, std::string_view name, int64_t value);
HRESULT SideDataSet(IUnknown* object, std::string_view name, const void* data, int32_t size);
HRESULT SideObjSet(IUnknown* object, std::string_view name, IUnknown* attached);    // null removes

}    // namespace nolvaret
