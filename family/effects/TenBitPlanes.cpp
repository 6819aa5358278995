/*
 * Converts between packed v210 and the three planes of ten-bit words that FFmpeg's filters work
 * on, row by row. Both directions use a RowPath whose words hold the samples kWordFraction bits
 * higher than FFmpeg does, so they are shifted down after unpacking and up before packing.
 */
#include "family/effects/TenBitPlanes.h"

#include <new>

#include "family/RowStripes.h"
#include "video/PixelPaths.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

constexpr int kPixelGroup = 6;

// Rows are handed out in stripes, so convert may write to no row but its own.
void ForRows(int rows, auto&& convert) {
    ForStripes(rows, [&](int begin, int end) {
        for (int row = begin; row < end; ++row) convert(row);
    });
}

uint16_t* Row(const AVFrame& picture, int plane, int row) {
    // linesize counts bytes, so the step is made before the cast to words.
    return reinterpret_cast<uint16_t*>(picture.data[plane] + ptrdiff_t{picture.linesize[plane]} * row);
}
// 4:2:2 halves the width of the chroma planes, rounded up: 5 pixels have 3 samples.
int SamplesOf(int width, int plane) { return plane == 0 ? width : (width + 1) / 2; }

}    // namespace

FilterFramePtr MakeTenBitPlanes(const ImageView& v210) {
    FilterFramePtr picture = NewFilterFrame();
    picture->format = AV_PIX_FMT_YUV422P10;
    picture->width = v210.width + kPixelGroup;    // whole groups are written
    picture->height = v210.height;
    if (av_frame_get_buffer(picture.get(), 0) < 0) throw std::bad_alloc();
    // The extra width only made room in memory; the filters must see the true one.
    picture->width = v210.width;
    const RowPath path = RowPath::ToPlanes(KindOf(v210), PixelFamily::Yuv, v210.matrix, SampleSize::Word);
    ForRows(v210.height, [&](int row) {
        const RowPointers from{{v210.planes[0].data + v210.planes[0].pitch * row}};
        RowPointers to;
        for (int i = 0; i < 3; ++i) to.planes[i] = reinterpret_cast<uint8_t*>(Row(*picture, i, row));
        path.Run(from, to, v210.width);
        for (int i = 0; i < 3; ++i) {
            uint16_t* samples = Row(*picture, i, row);
            for (int x = 0; x < SamplesOf(v210.width, i); ++x) samples[x] >>= kWordFraction;
        }
    });
    return picture;
}

void PackTenBitPlanes(const AVFrame& planes, const ImageView& v210) {
    const RowPath path = RowPath::FromPlanes(PixelFamily::Yuv, v210.matrix, KindOf(v210), SampleSize::Word);
    // Room for whole groups: 1280 pixels fill 213 groups and part of another, which ends at 1284,
    // within the 1286 words that a plane has here.
    const int width = v210.width, room = width + kPixelGroup;
    ForRows(v210.height, [&](int row) {
        auto* words = reinterpret_cast<uint16_t*>(ThreadScratch(size_t(room) * 3 * sizeof(uint16_t)));
        RowPointers from;
        for (int i = 0; i < 3; ++i, words += room) {
            const uint16_t* samples = Row(planes, i, row);
            for (int x = 0; x < SamplesOf(width, i); ++x) words[x] = static_cast<uint16_t>(samples[x] << kWordFraction);
            from.planes[i] = reinterpret_cast<uint8_t*>(words);
        }
        path.Run(from, {{v210.planes[0].data + v210.planes[0].pitch * row}}, width);
    });
}

}    // namespace nolvaret
