// Picture conversions beside those of libswscale, 1920 x 1080. One thread each:
//   taskset -c 0 build/bench/bench_video
// Without taskset ours use all cores; libswscale never does.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "video/Convert.h"
#include "video/Geometry.h"
extern "C" {
#include <libswscale/swscale.h>
}

namespace nolvaret {
namespace {

// One conversion for both sides: "from" and "to" are our formats, the peer pair is what libswscale
// is given. The source is 1920 x 1080 throughout, so width and height are those of the target. A
// row that leaves out the last members changes the format at the same size, progressive.
struct Case {
    const char* name;
    eZFCC from, to;
    AVPixelFormat peerFrom, peerTo;
    int width = 1920, height = 1080;
    eZInterlace interlace = eZI_Progressive;
};
const Case kCases[] = {
    {"UYVY to BGRA", eZFCC_UYVY, eZFCC_ARGB32, AV_PIX_FMT_UYVY422, AV_PIX_FMT_BGRA},
    {"BGRA to UYVY", eZFCC_ARGB32, eZFCC_UYVY, AV_PIX_FMT_BGRA, AV_PIX_FMT_UYVY422},
    {"UYVY to I420", eZFCC_UYVY, eZFCC_I420, AV_PIX_FMT_UYVY422, AV_PIX_FMT_YUV420P},
    {"I420 to UYVY", eZFCC_I420, eZFCC_UYVY, AV_PIX_FMT_YUV420P, AV_PIX_FMT_UYVY422},
    {"NV12 to UYVY", eZFCC_NV12, eZFCC_UYVY, AV_PIX_FMT_NV12, AV_PIX_FMT_UYVY422},
    {"I420 to UYVY interlaced", eZFCC_I420, eZFCC_UYVY, AV_PIX_FMT_YUV420P, AV_PIX_FMT_UYVY422, 1920, 1080,
     eZI_Field1First},
    {"UYVY to I420 interlaced", eZFCC_UYVY, eZFCC_I420, AV_PIX_FMT_UYVY422, AV_PIX_FMT_YUV420P, 1920, 1080,
     eZI_Field1First},
    {"I420 to UYVY 1280 x 720 interlaced", eZFCC_I420, eZFCC_UYVY, AV_PIX_FMT_YUV420P, AV_PIX_FMT_UYVY422, 1280, 720,
     eZI_Field1First},
    // libswscale has no v210; these are its 10-bit planes.
    {"v210 to UYVY", eZFCC_v210, eZFCC_UYVY, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_UYVY422},
    {"UYVY to v210", eZFCC_UYVY, eZFCC_v210, AV_PIX_FMT_UYVY422, AV_PIX_FMT_YUV422P10},
    {"UYVY to 1280 x 720", eZFCC_UYVY, eZFCC_UYVY, AV_PIX_FMT_UYVY422, AV_PIX_FMT_UYVY422, 1280, 720},
    {"UYVY to 1280 x 720, other matrix", eZFCC_UYVY, eZFCC_HDYC, AV_PIX_FMT_UYVY422, AV_PIX_FMT_UYVY422, 1280, 720},
    {"UYVY to 3840 x 2160", eZFCC_UYVY, eZFCC_UYVY, AV_PIX_FMT_UYVY422, AV_PIX_FMT_UYVY422, 3840, 2160},
    {"UYVY to 3840 x 2160, other matrix", eZFCC_UYVY, eZFCC_HDYC, AV_PIX_FMT_UYVY422, AV_PIX_FMT_UYVY422, 3840, 2160},
    {"v210 to 1280 x 720", eZFCC_v210, eZFCC_v210, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_YUV422P10, 1280, 720},
    {"v210 to 3840 x 2160", eZFCC_v210, eZFCC_v210, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_YUV422P10, 3840, 2160},
    {"UYVY to 720 x 576 interlaced", eZFCC_UYVY, eZFCC_UYVY, AV_PIX_FMT_UYVY422, AV_PIX_FMT_UYVY422, 720, 576,
     eZI_Field1First},
};

// Source and target both get 16:9, even at 720 x 576, so they differ in size but not in the shape
// of the picture.
Z_VID_PROPS Props(eZFCC format, int width, int height, eZInterlace interlace) {
    Z_VID_PROPS props{};
    props.fccType = format;
    props.nWidth = width;
    props.nHeight = height;
    props.eInterlace = interlace;
    props.nAspectX = 16;
    props.nAspectY = 9;
    return props;
}

// Without a seed std::rand gives the same sequence in each run of the program, so results can be
// compared between runs.
std::vector<uint8_t> Noise(size_t size) {
    std::vector<uint8_t> bytes(size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(std::rand());
    return bytes;
}

// As frames are converted: the automatic quality is what playback uses.
void Ours(benchmark::State& state, const Case& c) {
    const Z_VID_PROPS from = Props(c.from, 1920, 1080, c.interlace), to = Props(c.to, c.width, c.height, c.interlace);
    const std::vector<uint8_t> in = Noise(GetVideoFrameBytes(&from));
    // Filled with zeros here, so its memory pages are already in use when the timing starts.
    std::vector<uint8_t> out(GetVideoFrameBytes(&to));
    for (auto _ : state)
        if (FitPicture(from, in.data(), to, out.data()) != S_OK) state.SkipWithError("not converted");
}

// The planes of a packed or planar picture, one after the other.
struct PeerImage {
    std::vector<uint8_t> bytes;
    uint8_t* data[4] = {};
    int pitch[4] = {};

    // Four bytes a pixel are enough for each format used. BGRA fills them, and so do the 10-bit
    // planes: two bytes for luma and two more for both chroma samples.
    PeerImage(AVPixelFormat format, int width, int height) : bytes(Noise(size_t(width) * height * 4)) {
        const bool isWide = format == AV_PIX_FMT_YUV422P10;
        const bool isPlanar = format == AV_PIX_FMT_YUV420P || format == AV_PIX_FMT_NV12 || isWide;
        data[0] = bytes.data();
        // In bytes. A width of 1920 gives 1920 for I420 and NV12, 3840 for UYVY and the 10-bit
        // luma, and 7680 for BGRA.
        pitch[0] = isPlanar ? width * (isWide ? 2 : 1) : width * (format == AV_PIX_FMT_BGRA ? 4 : 2);
        // A packed picture has one plane; the other pointers stay null and their pitches 0.
        if (!isPlanar) return;
        data[1] = data[0] + size_t(pitch[0]) * height;
        // NV12 keeps both chroma values in one plane, so its row is as long as a luma row. The
        // other planar formats have two planes with rows of half that length.
        pitch[1] = pitch[2] = format == AV_PIX_FMT_NV12 ? pitch[0] : pitch[0] / 2;
        // For I420 at 1920 x 1080 the first chroma plane starts at byte 2,073,600 and has 540 rows
        // of 960 bytes, so the second starts at 2,592,000. With the 10-bit format chroma has the
        // full height, hence no division by 2.
        if (format != AV_PIX_FMT_NV12) data[2] = data[1] + size_t(pitch[1]) * height / (isWide ? 1 : 2);
        // The odd byte is the upper one in little-endian order. Keeping its two lowest bits limits
        // a sample to 0 to 1023.
        if (isWide)    // 10 bits in 16
            for (size_t i = 1; i < bytes.size(); i += 2) bytes[i] &= 3;
    }
};

void Libswscale(benchmark::State& state, const Case& c) {
    // An interlaced picture is converted as two pictures of half the height, so that lines of
    // different moments are not mixed.
    const int fields = c.interlace == eZI_Progressive ? 1 : 2;
    const PeerImage in(c.peerFrom, 1920, 1080), out(c.peerTo, c.width, c.height);
    // Made once outside the loop, so its set-up is not timed. Both fields can share it because
    // they have the same size.
    SwsContext* scaler = sws_getContext(1920, 1080 / fields, c.peerFrom, c.width, c.height / fields, c.peerTo,
                                        SWS_BICUBIC, nullptr, nullptr, nullptr);
    for (auto _ : state)
        for (int field = 0; field < fields; ++field) {
            const uint8_t* from[4];
            uint8_t* to[4];
            int fromPitch[4], toPitch[4];
            for (int i = 0; i < 4; ++i) {
                // The second field begins one row lower, and doubled pitches skip the rows of the
                // other: a pitch of 3840 becomes 7680, which gives rows 1, 3, 5 and so on. For
                // unused planes the pitch is 0, so null stays null.
                from[i] = in.data[i] + field * in.pitch[i];
                to[i] = out.data[i] + field * out.pitch[i];
                fromPitch[i] = in.pitch[i] * fields;
                toPitch[i] = out.pitch[i] * fields;
            }
            sws_scale(scaler, from, fromPitch, 0, 1080 / fields, to, toPitch);
        }
    sws_freeContext(scaler);
}

// The table above is in the same file and defined earlier, so it is ready when this initialiser
// reads it. The two benchmarks of a case are registered next to each other to be compared in the
// output.
const bool kRegistered = [] {
    for (const Case& c : kCases) {
        benchmark::RegisterBenchmark((std::string(c.name) + ", ours").c_str(), Ours, c)
            ->Unit(benchmark::kMillisecond)
            ->UseRealTime();
        benchmark::RegisterBenchmark((std::string(c.name) + ", libswscale").c_str(), Libswscale, c)
            ->Unit(benchmark::kMillisecond)
            ->UseRealTime();
    }
    return true;
}();

}    // namespace
}    // namespace nolvaret
