/*
 * Turns a picture by a quarter in three steps: its samples are loaded into planes, the planes are
 * transposed with one side read or written from below, and a Scaler fits the outcome to the
 * target. The loaded and the turned samples lie in two OwnPlanes, whose spare rows let the
 * transposing loop work in whole blocks. An interlaced picture takes this path once for each
 * field.
 */
#include <algorithm>
#include <cstring>
#include <memory>

#include "platform/system/ParallelFor.h"
#include "video/PlaneLoops.h"
#include "video/Scaler.h"

namespace nolvaret {
namespace {

constexpr int kBlock = 16;    // transposing takes whole blocks
constexpr int kRowsAtOnce = 4 * kBlock;
// Rounds up to a multiple of 16: 16 stays 16, 17 becomes 32.
int WholeBlocks(int size) { return (size + kBlock - 1) / kBlock * kBlock; }

// Planes of our own, with room around them for whole blocks.
class OwnPlanes {
public:
    OwnPlanes(const SamplePlanes& shape, int count, bool exchangeSides) : samples(shape) {
        int widest = 0;
        for (int i = 0; i < count; ++i) {
            ImagePlane& plane = samples.planes[i];
            // `rowBytes` counts samples here, so a plane of 640 by 480 simply becomes one of 480
            // by 640.
            if (exchangeSides) std::swap(plane.rowBytes, plane.height);
            widest = std::max(widest, plane.rowBytes);
        }
        pitch = WholeBlocks(widest) * int(shape.size);
        for (int i = 0; i < count; ++i) {
            ImagePlane& plane = samples.planes[i];
            // One block of rows is spare above and one below. Transposing a plane of 100 rows
            // takes 112, and when it is seen upside down the last 12 of them lie above row 0.
            blocks_[i].reset(new uint8_t[size_t(pitch) * (plane.height + 2 * kBlock)]);
            plane.data = blocks_[i].get() + pitch * kBlock;
            plane.pitch = pitch;
        }
    }

    SamplePlanes samples;
    ptrdiff_t pitch = 0;    // of all planes

private:
    std::unique_ptr<uint8_t[]> blocks_[4];
};

// Only the view changes, not the pixels: it starts at the last row and steps back through memory.
ImagePlane UpsideDown(ImagePlane plane) {
    plane.data += plane.pitch * (plane.height - 1);
    plane.pitch = -plane.pitch;
    return plane;
}

template <class Job>    // job(first row, row after the last)
HRESULT ForRows(int rows, Job job) {
    // Parts begin at multiples of 64 rows: 150 rows give 0 to 64, 64 to 128 and 128 to 150. If the
    // total is a multiple of 16, so is every part, which TurnPlane relies on.
    return ParallelFor((rows + kRowsAtOnce - 1) / kRowsAtOnce, [&](int part) {
        job(part * kRowsAtOnce, std::min(rows, (part + 1) * kRowsAtOnce));
        return S_OK;
    });
}

HRESULT Load(const SampleReader& source, int count, const OwnPlanes& to) {
    if (source.ReadsAllPlanes())
        return ForRows(to.samples.planes[0].height, [&](int begin, int end) {
            RowPointers rows;
            for (int i = 0; i < 4; ++i)
                if (i < count) rows.planes[i] = to.samples.planes[i].data + to.pitch * begin;
            source.Read(begin, end, rows, to.pitch);
        });
    RowPointers missing;
    for (int i = 0; i < count; ++i) {
        const ImagePlane &from = source.Planes().planes[i], &plane = to.samples.planes[i];
        // A plane without an address is half of a chroma pair and is left to Read; the others are
        // copied row by row, as the pitches may differ.
        if (!from.data) missing.planes[i] = plane.data;
        for (int row = 0; from.data && row < plane.height; ++row)
            std::memcpy(plane.data + to.pitch * row, from.data + from.pitch * row, plane.rowBytes);
    }
    if (missing.planes[1]) source.Read(0, to.samples.planes[1].height, missing, to.pitch);
    return S_OK;
}

// A picture is turned right by reading its rows from below, and left by writing the columns from below.
HRESULT TurnPlane(const ImagePlane& source, const ImagePlane& target, SampleSize size, bool left) {
    const PlaneLoops& loops = size == SampleSize::Word ? FastPlanes().words : FastPlanes().bytes;
    const ImagePlane from = left ? source : UpsideDown(source), to = left ? UpsideDown(target) : target;
    // Source rows become target columns, so a part starts `begin` samples to the right: row 64 of
    // words goes to byte 128. Parts thus write to separate columns.
    return ForRows(WholeBlocks(source.height), [&](int begin, int end) {
        loops.transpose({from.data + from.pitch * begin, from.pitch}, {to.data + begin * int(size), to.pitch},
                        WholeBlocks(source.rowBytes), end - begin);
    });
}

HRESULT Turn(const ImageView& source, const ImageView& target, bool left) {
    const PixelFamily family = FamilyOf(source.format);
    const SampleSize size = HasTenBits(source.format) ? SampleSize::Word : SampleSize::Byte;
    const SampleReader reader(source, family, kMatrix601, size);
    const int count = family == PixelFamily::Yuv || size == SampleSize::Word ? 3 : 4;
    const OwnPlanes straight(reader.Planes(), count, false);
    OwnPlanes turned(reader.Planes(), count, true);
    if (HRESULT hr = Load(reader, count, straight); FAILED(hr)) return hr;
    for (int i = 0; i < count; ++i)
        if (HRESULT hr = TurnPlane(straight.samples.planes[i], turned.samples.planes[i], size, left); FAILED(hr))
            return hr;

    // The turned rows were columns before and have no field offset. The columns were rows: turning
    // left keeps their order, turning right reverses it, and what lay a quarter from one end
    // (field 0) then lies three quarters from it, as field 1 does.
    turned.samples.field = -1;
    if (source.field >= 0) turned.samples.columnField = left ? source.field : 1 - source.field;
    const Scaler scaler(turned.samples, target, Resampling::Linear);
    return RunScalers(&scaler, 1);
}

}    // namespace

bool CanRotate(eZFCC format) {
    const PixelFamily family = FamilyOf(format);
    return family == PixelFamily::Yuv || family == PixelFamily::Rgb;
}

HRESULT RotateImage(const ImageView& source, const ImageView& target, bool left) {
    if (!source || !target || source.format != target.format) return E_INVALIDARG;
    if (!CanRotate(source.format)) return E_NOTIMPL;
    // Below four rows or columns a picture is turned whole, even if it is interlaced.
    if (source.fieldOrder == 0 || std::min({source.width, source.height, target.height}) < 4)
        return Turn(source, target, left);
    for (int field = 0; field < 2; ++field)
        if (HRESULT hr = Turn(FieldView(source, field), FieldView(target, field), left); FAILED(hr)) return hr;
    return S_OK;
}

}    // namespace nolvaret
