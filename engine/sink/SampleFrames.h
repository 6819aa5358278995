// The bytes of a sample as a frame. A sample may be shorter than its format says: nothing is read past its end.
#pragma once
#include <nolvaret/ComPtr.h>

#include <span>
#include <vector>

#include "foundation/AutoObj.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/RingBuffer.h"

namespace nolvaret {

using SampleData = std::span<const uint8_t>;

// Always a whole picture: what the bytes don't cover is black. `holder`: the frame in which the bytes lie, or null; it
// becomes the result when they are exactly one picture.
HRESULT MakePictureFrame(const Z_VID_PROPS& format, SampleData bytes, IZFFrame_I* holder, ComPtr<IZFFrame_I>* frame);

// Frames carry no 8-bit sound. The result lies in `wide`.
SampleData WidenTo16Bits(SampleData bytes, std::vector<int16_t>* wide);

// Holds the sound of one pin back. For the pin's streaming thread.
class AudioDelayLine {
public:
    // A frame as long as the whole samples among the bytes, with the sound of `delay` seconds before; silence until
    // there is that much.
    HRESULT MakeSoundFrame(const Z_AUD_PROPS& format, SampleData bytes, double delay, ComPtr<IZFFrame_I>* frame);
    void Clear() { ring_.Skip(ring_.GetLength()); }

private:
    CRingBuffer ring_;
};

// The decoding object for MJPEG input, made when it is first needed. Any thread may call.
class MjpegDecoder {
public:
    bool IsAvailable() { return static_cast<bool>(Get()); }
    // The picture with its packet attached; empty when the bytes give none.
    ComPtr<IZFFrame_I> Decode(const Z_VID_PROPS& format, SampleData bytes, const Z_TIME& time);
    void Close();

private:
    ComPtr<IZPacketDecoder> Get();

    CAutoObj<IZPacketDecoder> decoder_;
};

}    // namespace nolvaret
