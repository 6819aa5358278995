/*
 * Writes one frame as a PNG file. TakePicture has the frame converted to 32-bit RGB and copies the
 * pixels into an FFmpeg picture; WritePicture sends that through an encoder opened for this one
 * picture and stores the resulting packet as the file.
 */
#include "PictureFile.h"

#include <nolvaret/ComPtr.h>

#include <cstdlib>
#include <fstream>

#include "Check.h"
#include "FFmpeg.h"

using namespace nolvaret;

namespace {

// The picture as the encoder wants it: from the top, red first.
Picture TakePicture(IZFFrame* frame) {
    ComPtr<IZFFrame> rgb;
    Check(frame->ZFClone(rgb.Put(), eZFC_Video, eZFCC_RGB32), "converting a picture");
    Z_AV_PROPS props{};
    uint8_t* pixels = nullptr;
    rgb->ZFAVPropsGet(&props, nullptr);
    rgb->ZFVideoGetBytes(nullptr, &pixels);
    if (!pixels) throw std::runtime_error("the frame has no picture");

    const int width = props.vidProps.nWidth, height = std::abs(props.vidProps.nHeight);
    const bool isBottomUp = props.vidProps.nHeight > 0;
    Picture picture(av_frame_alloc());
    picture->format = AV_PIX_FMT_RGB24;
    picture->width = width;
    picture->height = height;
    CheckAv(av_frame_get_buffer(picture.get(), 0), "a picture's memory");
    for (int y = 0; y < height; ++y) {
        // With 1080 rows stored bottom-up, y = 0 reads row 1079. Each side steps by its own row
        // size, since rows may be padded.
        const uint8_t* from = pixels + int64_t(isBottomUp ? height - 1 - y : y) * props.vidProps.nRowBytes;
        uint8_t* to = picture->data[0] + int64_t(y) * picture->linesize[0];
        // Source pixels take four bytes with blue first; the order is turned round and the fourth
        // byte dropped.
        for (int x = 0; x < width; ++x, from += 4, to += 3) to[0] = from[2], to[1] = from[1], to[2] = from[0];
    }
    return picture;
}

}    // namespace

void WritePicture(IZFFrame* frame, const std::string& path) {
    const Picture picture = TakePicture(frame);
    const AVCodec* png = avcodec_find_encoder(AV_CODEC_ID_PNG);
    const CodecContext encoder(avcodec_alloc_context3(png));
    encoder->pix_fmt = AV_PIX_FMT_RGB24;
    encoder->width = picture->width;
    encoder->height = picture->height;
    // The encoder doesn't open without a time base, though a single picture has no timing.
    encoder->time_base = {1, 1};
    CheckAv(avcodec_open2(encoder.get(), png, nullptr), path);
    CheckAv(avcodec_send_frame(encoder.get(), picture.get()), path);
    const Packet packet(av_packet_alloc());
    // PNG compresses each picture by itself, so the packet is ready after one frame.
    CheckAv(avcodec_receive_packet(encoder.get(), packet.get()), path);

    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(packet->data), packet->size);
    // Buffered bytes may fail only when they are flushed. The stream's state also still holds a
    // failed open or write.
    if (!file.flush()) throw std::runtime_error("can't write " + path);
}
