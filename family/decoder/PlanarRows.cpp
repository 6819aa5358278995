/*
 * Turns one picture's rows into 4:2:2 video range, as 8-bit planes or packed 10-bit words. Open
 * has to succeed first: it checks the pixel layout and keeps a pointer to the picture, which must
 * outlive the reads. ReadRow and ReadRowV210 then fetch luma through InDepth and colour through
 * Chroma, which fits the subsampling to one sample for two pixels. Rows that already fit are
 * passed on in place, others are built in the caller's scratch memory.
 */
#include "family/decoder/PlanarRows.h"

#include <algorithm>
#include <cstring>

#include "family/FrameMarks.h"
#include "video/FieldChroma.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace nolvaret {
namespace {

// Loops that the compiler makes vector code of.

template <class From, class To>
void Narrow(const From* in, To* out, int count, int shift) {
    // Rounding can pass the top: 1023 from 10 to 8 bits gives (1023 + 2) >> 2 = 256, so the result
    // is capped at 255.
    const int half = shift > 0 ? 1 << (shift - 1) : 0, most = sizeof(To) == 1 ? 255 : 1023;
    for (int i = 0; i < count; ++i) out[i] = static_cast<To>(std::min((in[i] + half) >> shift, most));
}

template <class From, class To>
void Widen(const From* in, To* out, int count, int shift) {
    for (int i = 0; i < count; ++i) out[i] = static_cast<To>(in[i] << shift);
}

// Weighted mean in eighths, rounded by the 4: 100 and 200 with eighths = 2 give (600 + 400 + 4) >>
// 3 = 125.
template <class Sample>
void Mix(const Sample* first, const Sample* second, int eighths, Sample* out, int count) {
    for (int i = 0; i < count; ++i)
        out[i] = static_cast<Sample>((first[i] * (8 - eighths) + second[i] * eighths + 4) >> 3);
}

// 0 to 255 becomes 16 to 235, in colours 16 to 240; in 10 bits four times that.
template <class Sample>
void ToVideoRange(Sample* samples, int count, bool isLuma) {
    const int bits = sizeof(Sample) == 1 ? 8 : 10;
    // The extra 1 in 8 bits makes up for the division that truncates: 255 * 220 + 128 is 219 * 256
    // and a rest, so white becomes 235; with 219 it would end at 234.
    const int scale = (isLuma ? 219 : 224) + (bits == 8 ? 1 : 0);    // in 1/256
    const int middle = isLuma ? 0 : 128 << (bits - 8), offset = isLuma ? 16 << (bits - 8) : middle;
    for (int i = 0; i < count; ++i)
        samples[i] = static_cast<Sample>(((samples[i] - middle) * scale + 128) / 256 + offset);
}

}    // namespace

bool PlanarRows::Open(const AVFrame& picture) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    constexpr uint64_t kOthers = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL | AV_PIX_FMT_FLAG_ALPHA |
                                 AV_PIX_FMT_FLAG_BE | AV_PIX_FMT_FLAG_HWACCEL | AV_PIX_FMT_FLAG_FLOAT |
                                 AV_PIX_FMT_FLAG_BITSTREAM;
    if (!format || format->nb_components != 3 || !(format->flags & AV_PIX_FMT_FLAG_PLANAR) || (format->flags & kOthers))
        return false;
    for (int i = 0; i < 3; ++i) {
        const AVComponentDescriptor& part = format->comp[i];
        // Each component needs a plane of its own with samples packed from the lowest bit. This
        // turns away interleaved colour such as NV12, whose Cb and Cr share a plane.
        if (part.plane != i || part.offset || part.shift || part.depth > 16 || part.step != (part.depth > 8 ? 2 : 1))
            return false;
    }
    if (format->log2_chroma_w > 2 || format->log2_chroma_h > 1) return false;
    picture_ = &picture;
    width_ = picture.width;
    depth_ = format->comp[0].depth;
    chromaX_ = format->log2_chroma_w;
    chromaY_ = format->log2_chroma_h;
    // The YUVJ formats mean full range by themselves, even where color_range isn't set.
    isFullRange_ = picture.color_range == AVCOL_RANGE_JPEG || picture.format == AV_PIX_FMT_YUVJ420P ||
                   picture.format == AV_PIX_FMT_YUVJ422P || picture.format == AV_PIX_FMT_YUVJ444P ||
                   picture.format == AV_PIX_FMT_YUVJ440P || picture.format == AV_PIX_FMT_YUVJ411P;
    return true;
}

PlanarRows::Samples PlanarRows::SamplesOf(int plane, int row) const {
    const int count = plane == 0 ? width_ : AV_CEIL_RSHIFT(width_, chromaX_);
    // The stride is widened with its sign, so pictures stored bottom-up, with a negative linesize,
    // work too.
    return {picture_->data[plane] + ptrdiff_t{picture_->linesize[plane]} * row, count};
}

template <class Sample>
const Sample* PlanarRows::InDepth(const Samples& samples, int plane, int bits, Sample* buffer) const {
    // The result may point into the picture, so callers must not write through it. Full range
    // always takes the copy, even at equal depth (a shift of 0), since ToVideoRange works in
    // place.
    if (depth_ == bits && !isFullRange_) return reinterpret_cast<const Sample*>(samples.data);
    if (depth_ > 8) {
        const auto* wide = reinterpret_cast<const uint16_t*>(samples.data);
        if (depth_ >= bits)
            Narrow(wide, buffer, samples.count, depth_ - bits);
        else
            Widen(wide, buffer, samples.count, bits - depth_);
    } else {
        Widen(samples.data, buffer, samples.count, bits - depth_);
    }
    if (isFullRange_) ToVideoRange(buffer, samples.count, plane == 0);
    return buffer;
}

// Fields have their own rows of colour.
template <class Sample>
const Sample* PlanarRows::ChromaOfField(int plane, int row, int bits, Sample* buffer) const {
    // Rows of this field in the colour plane: with 541 of them field 0 has 271 and field 1 has
    // 270.
    const int field = row % 2, rows = (AV_CEIL_RSHIFT(picture_->height, 1) + 1 - field) / 2;
    const ChromaOfRow chroma = FindChroma(field, row / 2, rows);
    const auto read = [&](int fieldRow, Sample* to) {
        return InDepth(SamplesOf(plane, 2 * fieldRow + field), plane, bits, to);
    };
    // Takes three stretches of width_ + 64 samples: the mix at the start, then one for each row
    // that needs converting.
    const Sample *nearest = read(chroma.nearest, buffer + width_ + 64),
                 *next = read(chroma.next, buffer + 2 * (width_ + 64));
    Mix(nearest, next, chroma.eighthsOfNext, buffer, AV_CEIL_RSHIFT(width_, chromaX_));
    return buffer;
}

// One sample for two pixels.
template <class Sample>
const Sample* PlanarRows::Chroma(int plane, int row, int bits, Sample* buffer) const {
    // Only vertically subsampled colour is shared between rows of a field. From a height of 4 on,
    // both fields have at least one colour row.
    const bool byFields = chromaY_ && IsInterlaced(*picture_) && picture_->height >= 4;
    const int chromaRow = std::min(row >> chromaY_, AV_CEIL_RSHIFT(picture_->height, chromaY_) - 1);
    const Sample* own =
        byFields ? ChromaOfField(plane, row, bits, buffer) : InDepth(SamplesOf(plane, chromaRow), plane, bits, buffer);
    const int pairs = (width_ + 1) / 2;
    if (chromaX_ == 0) {
        // own may be buffer itself. Going upwards is right here, as the reads at 2 * i and 2 * i +
        // 1 never fall behind the write at i.
        for (int i = 0; i < width_ / 2; ++i) buffer[i] = static_cast<Sample>((own[2 * i] + own[2 * i + 1] + 1) / 2);
        if (width_ % 2) buffer[pairs - 1] = own[width_ - 1];
        return buffer;
    }
    if (chromaX_ == 2) {
        // Downwards, because own may be buffer: upwards, writing buffer[1] would destroy own[1]
        // before buffer[2] needs it.
        for (int i = pairs; i-- > 0;) buffer[i] = own[i / 2];
        return buffer;
    }
    return own;
}

void PlanarRows::ReadRow(int row, uint8_t* scratch, RowPointers* planes) const {
    const size_t step = width_ + 64;
    planes->planes[0] = const_cast<uint8_t*>(InDepth(SamplesOf(0, row), 0, 8, scratch));
    planes->planes[1] = const_cast<uint8_t*>(Chroma(1, row, 8, scratch + step));
    // Cb may use three steps for ChromaOfField, so Cr starts at the fourth. Seven steps in all,
    // twice that in bytes for 16-bit samples, make the 14 of ScratchBytes.
    planes->planes[2] = const_cast<uint8_t*>(Chroma(2, row, 8, scratch + 4 * step));
}

void PlanarRows::ReadRowV210(int row, uint8_t* scratch, uint8_t* packed) const {
    const size_t step = width_ + 64;
    auto* buffer = reinterpret_cast<uint16_t*>(scratch);
    const uint16_t* y = InDepth(SamplesOf(0, row), 0, 10, buffer);
    const uint16_t* cb = Chroma(1, row, 10, buffer + step);
    const uint16_t* cr = Chroma(2, row, 10, buffer + 4 * step);
    // Six pixels in four words of three samples, in the order of UYVY.
    for (int x = 0; x < width_; x += 6, packed += 16) {
        uint32_t in[12];
        for (int pair = 0; pair < 3; ++pair) {
            // The last group of six is filled by repeating the edge: at width 8 its pairs are 3,
            // 3, 3. At an odd width the last pixel also serves as its own partner. So packed needs
            // 16 bytes for every six pixels begun.
            const int at = std::min(x / 2 + pair, (width_ - 1) / 2);
            in[4 * pair] = cb[at];
            in[4 * pair + 1] = y[2 * at];
            in[4 * pair + 2] = cr[at];
            in[4 * pair + 3] = y[std::min(2 * at + 1, width_ - 1)];
        }
        uint32_t out[4];
        for (int word = 0; word < 4; ++word) out[word] = in[3 * word] | in[3 * word + 1] << 10 | in[3 * word + 2] << 20;
        std::memcpy(packed, out, sizeof out);
    }
}

}    // namespace nolvaret
