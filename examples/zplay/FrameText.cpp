/*
 * Describes a frame by asking it for its times, its properties and, if it offers side data, a
 * checksum, and joins three formatted parts into one line. The variables start at zero, so a frame
 * without side data prints crc=00000000.
 */
#include "FrameText.h"

#include <nolvaret/ComPtr.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

using namespace nolvaret;

namespace {

// Holds 199 characters; snprintf cuts off the rest. The values go through C varargs, so a
// std::string must be passed as c_str().
template <class... Values>
std::string Format(const char* format, Values... values) {
    char text[200];
    std::snprintf(text, sizeof(text), format, values...);
    return text;
}

std::string NameOf(eZFCC format) {
    switch (format) {
        case eZFCC_RGB8:
            return "RGB8";
        case eZFCC_RGB24:
            return "RGB24";
        case eZFCC_RGB32:
            return "RGB32";
        case eZFCC_ARGB32:
            return "ARGB32";
        default: {    // the others are four characters
            // The fifth byte stays zero and ends the string.
            char name[5] = {};
            std::memcpy(name, &format, 4);
            return name;
        }
    }
}

}    // namespace

std::string DescribeFrame(IZFFrame* frame) {
    Z_TIME time{};
    Z_AV_PROPS props{};
    int32_t samples = 0, crcSize = 0;
    int64_t crc = 0;
    frame->ZFTimeGet(&time);
    frame->ZFAVPropsGet(&props, &samples);
    if (auto data = QueryFor<IZFSideData>(frame))
        data->ZFDataGet(u"__crc32_", &crcSize, &crc);    // of the visible pixels

    const Z_VID_PROPS& video = props.vidProps;
    const Z_AUD_PROPS& audio = props.audProps;
    // Times count 100 ns, so 400000 prints as 0.040. The height's sign only tells the order of the
    // rows, so it is dropped.
    return Format("start=%.3f stop=%.3f flags=0x%02X", static_cast<double>(time.rtStartTime) / 1e7,
                  static_cast<double>(time.rtEndTime) / 1e7, time.eFFlags) +
           Format(" video=%dx%d/%s/%.4g", video.nWidth, std::abs(video.nHeight), NameOf(video.fccType).c_str(),
                  video.dblRate) +
           Format(" audio=%d/%d/%d/%d crc=%08X", audio.nChannels, audio.nSamplesPerSec, audio.nBitsPerSample, samples,
                  static_cast<unsigned>(crc));
}
