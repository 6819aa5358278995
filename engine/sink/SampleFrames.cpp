/*
 * Turns the bytes of samples into frames: raw pictures are used in place or copied, sound is
 * copied or sent through a ring that delays it, and MJPEG is handed to a decoder. The widening of
 * 8-bit sound writes into a vector of the caller's, and its result is a view that can go on to the
 * delay line. Only the delay line and the decoder keep state between calls.
 */
#include "sink/SampleFrames.h"

#include <nolvaret/Ids.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "formats/AudioProps.h"
#include "formats/FrameProps.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "platform/com/ClassTable.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

// Filters leave anything in the fourth byte; in our frames it is always 255.
void MakeOpaque(const Z_VID_PROPS& format, uint8_t* pixels) {
    for (int32_t y = 0; y < std::abs(format.nHeight); ++y) {
        uint8_t* row = pixels + int64_t{y} * format.nRowBytes;
        for (int32_t x = 0; x < format.nWidth; ++x) row[4 * x + 3] = 255;
    }
}

}    // namespace

HRESULT MakePictureFrame(const Z_VID_PROPS& format, SampleData bytes, IZFFrame_I* holder, ComPtr<IZFFrame_I>* frame) {
    if (!GetRuntimeHelper()) return E_UNEXPECTED;
    const int64_t size = int64_t{format.nRowBytes} * std::abs(format.nHeight);
    if (size > INT32_MAX) return E_OUTOFMEMORY;
    // Only an exact fit is used without a copy; a longer sample is copied up to the size of the
    // picture. In place, the holder itself gets the new properties and the opaque pixels below.
    const bool isInPlace = holder && std::ssize(bytes) == size;
    if (isInPlace)
        *frame = holder;
    else if (HRESULT hr = CreatePlainFrame(static_cast<int32_t>(size), frame->Put()); FAILED(hr))
        return hr;
    Z_AV_PROPS props{};
    props.vidProps = format;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = (*frame)->FrameAVPropsSet(&props); FAILED(hr)) return hr;
    if (HRESULT hr = (*frame)->FrameVideoGetBytes(nullptr, &pixels); FAILED(hr)) return hr;

    // Black goes in before the copy, since it would otherwise paint over the picture. Zeros stand
    // in where FillImage fails.
    if (std::ssize(bytes) < size && FAILED(FillImage(MakeImageView(format, pixels), kOpaqueBlack)))
        std::memset(pixels, 0, size);
    if (!isInPlace) std::copy_n(bytes.begin(), std::min(std::ssize(bytes), size), pixels);
    if (format.fccType == eZFCC_RGB32) MakeOpaque(format, pixels);
    return S_OK;
}

SampleData WidenTo16Bits(SampleData bytes, std::vector<int16_t>* wide) {
    constexpr int kSilence = 128;    // 8-bit PCM is unsigned
    wide->resize(bytes.size());
    // 0 becomes -32768, 128 becomes 0 and 255 becomes 32512, so nothing overflows.
    std::transform(bytes.begin(), bytes.end(), wide->begin(),
                   [](uint8_t sample) { return static_cast<int16_t>((sample - kSilence) * 256); });
    // A view into the vector, good until that is resized or destroyed.
    return {reinterpret_cast<const uint8_t*>(wide->data()), wide->size() * sizeof(int16_t)};
}

HRESULT AudioDelayLine::MakeSoundFrame(const Z_AUD_PROPS& format, SampleData bytes, double delay,
                                       ComPtr<IZFFrame_I>* frame) {
    Z_AV_PROPS props{};
    props.audProps = format;
    const auto samples = static_cast<int32_t>(AudioPropsBytesToSamples(&format, std::ssize(bytes)));
    const int64_t size = AudioPropsSamplesToBytes(&format, samples);
    if (!(delay > 0)) return FactoryCreateFrameFromMem(props, nullptr, samples, bytes.data(), frame->Put());

    // Tested in floating point before the conversion, so that a huge delay fails here instead of
    // overflowing.
    if (delay * format.nSamplesPerSec * AudioBlockAlign(&format) > INT32_MAX) return E_OUTOFMEMORY;
    const int64_t held = AudioPropsTimeToBytes(&format, ToRefTime(delay));
    uint8_t* sound = nullptr;
    if (HRESULT hr = FactoryCreateFrameFromMem(props, nullptr, samples, nullptr, frame->Put()); FAILED(hr)) return hr;
    if (HRESULT hr = (*frame)->FrameAudioGetBytes(nullptr, &sound); FAILED(hr)) return hr;
    if (!ring_.Reserve(held + size, true)) return E_OUTOFMEMORY;
    ring_.Write(bytes.data(), size);
    // With 100 bytes held and 40 in each sample, the first two calls give -60 and -20, so silence.
    // The third has 120 in the ring: 20 are due and go to the end of the frame. From the fourth
    // on, a steady delay fills each frame with 40.
    const int64_t due = static_cast<int64_t>(ring_.GetLength()) - held;
    if (due > 0) ring_.Skip(ring_.Read(sound + size - due, due));
    return S_OK;
}

ComPtr<IZPacketDecoder> MjpegDecoder::Get() {
    if (ComPtr<IZPacketDecoder> held = decoder_.Get()) return held;
    ComPtr<IZPacketDecoder> made = CreateClass<IZPacketDecoder>(CLSID_ZPacketDecoder);
    if (made) PropsSetAny(made.Get(), "yuv.convert_jpeg_range", "false");
    // A failed creation leaves nothing behind, so the next call tries again.
    decoder_ = made;
    return made;
}

ComPtr<IZFFrame_I> MjpegDecoder::Decode(const Z_VID_PROPS& format, SampleData bytes, const Z_TIME& time) {
    char16_t codec[] = u"mjpeg";
    Z_STREAM_INFO stream{};
    stream.eMediaType = eZFMT_Video;
    stream.nWidth = format.nWidth;
    stream.nHeight = std::abs(format.nHeight);
    stream.dblRate = format.dblRate;
    stream.bsCodecNameOrTag = codec;
    Z_PACKET_INFO data{};
    data.eFlags = eZFPF_KeyFrame;
    data.cbPacketData = static_cast<int32_t>(bytes.size());
    data.lpPacketData = reinterpret_cast<int64_t>(bytes.data());
    data.rtDecodingTime = data.rtPresentationTime = time.rtStartTime;
    data.rtDuration = time.rtEndTime - time.rtStartTime;
    data.nIndexInSegment = 1;

    const ComPtr<IZPacketDecoder> decoder = Get();
    ComPtr<IZFPacket> packet;
    ComPtr<IZFFrame> frame;
    if (!decoder || FAILED(FactoryAllocPacket(stream, data, packet.Put()))) return nullptr;
    decoder->PacketDecode(packet.Get(), -1, 0, frame.Put(), u"attach_packets=true");    // a failure costs one picture
    if (!frame) return nullptr;

    // The times stay those that the decoder gave; only the timecode is the caller's.
    Z_TIME decoded = FrameTimeGet(frame.Get());
    decoded.tcFrame = time.tcFrame;
    frame->ZFTimeSet(&decoded);
    SideObjSet(frame.Get(), "video.encoded_packet", packet.Get());
    return frame.As<IZFFrame_I>();
}

void MjpegDecoder::Close() {
    // Detached first, so that a later Decode makes a new decoder and doesn't meet the closed one.
    if (ComPtr<IZPacketDecoder> decoder = decoder_.Detach()) decoder->DecoderClose();
}

}    // namespace nolvaret
