/*
 * Scales a picture in bands of 32 target rows that can run side by side. The constructors plan
 * ahead: a down filter and an across filter for each plane, a row path for packed targets and,
 * between differing YUV matrices, a change of colours. Run then works out which source rows its
 * band needs, divides scratch memory, reads the planes that have no address, scales plane by plane
 * and stores the band. It leaves the plans alone and keeps its own state in a Band.
 */
#include "video/Scaler.h"

#include <algorithm>
#include <cstring>

#include "platform/system/ParallelFor.h"
#include "video/PlaneLoops.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

// Small enough for the second cache; a multiple of 16, which transposing needs.
constexpr int kBandRows = 32;

// Whole blocks of 64 samples: 720 becomes 768. This also meets the multiple of 16 that transposing
// needs.
int32_t PadRow(int32_t value) { return (value + 63) / 64 * 64; }

bool HasPairs(const ImageView& image) { return IsPlanar(image) && !image.planes[2].data; }    // Cb with Cr

PixelFamily CommonFamily(eZFCC source, eZFCC target) {
    const PixelFamily a = FamilyOf(source), b = FamilyOf(target);
    if (a == PixelFamily::None || b == PixelFamily::None) return PixelFamily::None;
    // A grey target needs luma alone. RGB stays as it is only between two RGB formats; other
    // mixtures meet in YUV.
    if (b == PixelFamily::Grey) return b;
    return a == PixelFamily::Rgb && b == PixelFamily::Rgb ? a : PixelFamily::Yuv;
}

// Without a loss only from ten bits to ten.
SampleSize CommonSize(eZFCC source, eZFCC target) {
    return HasTenBits(source) && HasTenBits(target) ? SampleSize::Word : SampleSize::Byte;
}

int CountPlanes(PixelFamily family, bool withAlpha) {
    return family == PixelFamily::Grey ? 1 : family == PixelFamily::Rgb && withAlpha ? 4 : 3;
}

// Of a plane that has `count` samples where the first one has `luma`: the same, or one for two. The chroma rows of an
// interlaced picture lie as evenly as those of a progressive one, so a field's are offset by half a row too.
SampleRange RangeOf(int32_t count, int32_t luma, int field) {
    // The first sample lies at 0.5 in a frame, at 0.25 in field 0 and at 0.75 in field 1. Two
    // chroma samples under five of luma count as 2.5, so that chroma is scaled by the same ratio
    // as luma and doesn't drift against it.
    return {count, field < 0 ? 0.5 : 0.25 + 0.5 * field, count < luma ? luma / 2.0 : count};
}

double Softness(Resampling how) {
    switch (how) {
        case Resampling::Nearest:
            return -1;
        case Resampling::Linear:
            return 0.5;
        case Resampling::Cubic:
            return 0.75;
        case Resampling::SoftCubic:
            return 0.8;
        case Resampling::CatmullRom:
            return 0.85;
        case Resampling::SharpCubic:
            return 0.9;
        default:
            return 1;
    }
}

LineFilter SoftLines(int32_t source, int sourceField, int32_t target, int targetField, double softness,
                     SampleSize size) {
    // Fields are counted in lines of their frame: a field of 240 rows stands for 480.
    const auto wholeLines = [](int32_t lines, int field) { return field < 0 ? lines : 2 * lines; };
    return {wholeLines(source, sourceField), wholeLines(target, targetField), sourceField, targetField, softness,
            size == SampleSize::Byte};
}

// Hands out parts of one block.
class Parts {
public:
    explicit Parts(uint8_t* block) : next_(block) {}
    uint8_t* Take(size_t bytes) {
        uint8_t* part = next_;
        // Parts keep the alignment of the block to 64 bytes. The block must have room for the
        // rounded sizes, as LayOut reckons them.
        next_ += (bytes + 63) / 64 * 64;
        return part;
    }

private:
    uint8_t* next_;
};

}    // namespace

// The state of one Run. `rows`, `columns` and `scaledColumns` hold the steps between scaling down
// and scaling across, and are reused from plane to plane.
struct Scaler::Band {
    Range target[4], source[4];
    PlaneIn in[4];         // from the first row of the source
    PlaneOut out[4];       // from the first row of the band
    RowPointers loaded;    // the first rows of planes that have to be made
    uint8_t *rows, *columns, *scaledColumns;
};

Scaler::Scaler(const ImageView& source, const ImageView& target, Resampling how, Lines lines)
    : source_(source, CommonFamily(source.format, target.format), target.matrix,
              CommonSize(source.format, target.format)),
      target_(target) {
    if (!source_) return;
    // Alpha is scaled only if both sides have it; otherwise Store fills it in.
    const bool withAlpha = source.format == eZFCC_ARGB32 && target.format == eZFCC_ARGB32;
    PlanPlanes(CountPlanes(source_.Planes().family, withAlpha), how, lines);
}

Scaler::Scaler(const SamplePlanes& source, const ImageView& target, Resampling how) : source_(source), target_(target) {
    // RGB in bytes has to come with alpha as a fourth plane here, which is how RotateImage loads
    // it.
    PlanPlanes(CountPlanes(source.family, source.size == SampleSize::Byte), how, Lines::Sharp);
}

void Scaler::PlanPlanes(int count, Resampling how, Lines lines) {
    planes_ = count;
    const SamplePlanes& samples = source_.Planes();
    store_ = RowPath::FromPlanes(samples.family, samples.matrix, KindOf(target_), samples.size);
    // The first constructor has RGB turned into YUV in the target's matrix already, so there only
    // a YUV source can differ.
    if (IsPlanar(target_) && samples.family == PixelFamily::Yuv && samples.matrix != target_.matrix)
        change_ = MakeMatrixChange(samples.matrix, target_.matrix);
    for (int i = 0; i < count; ++i) PlanPlane(i, how, lines);
}

void Scaler::PlanPlane(int index, Resampling how, Lines lines) {
    const SamplePlanes& samples = source_.Planes();
    const bool isChroma = samples.family == PixelFamily::Yuv && index > 0;
    const ImagePlane &from = samples.planes[index], &luma = samples.planes[0];
    const ImagePlane to = PlaneShape(target_, samples.family, index);
    const SampleRange sourceLines = RangeOf(from.height, luma.height, samples.field),
                      targetLines = RangeOf(to.height, target_.height, target_.field);
    PlanePlan& plan = plans_[index];
    plan = {nullptr, nullptr, from.rowBytes, to.rowBytes, to.height};

    if (lines == Lines::Soft) {
        const double softness = Softness(how) * (isChroma && from.rowBytes != to.rowBytes ? 0.5 : 1);
        const LineFilter soft = SoftLines(from.height, samples.field, to.height, target_.field, softness, samples.size);
        // Larger pictures don't flicker, and this filter would repeat their lines.
        if (soft.targetLines <= soft.sourceLines) plan.lines = GetLineFilter(soft);
    }
    // std::min goes by the order of the enumerators: whatever ranks after Linear becomes Linear
    // for chroma. The soft filter above has to see the original choice.
    if (isChroma) how = std::min(how, Resampling::Linear);
    if (!plan.lines) plan.lines = GetFilter(how, sourceLines, targetLines);
    plan.columns = GetFilter(how, RangeOf(from.rowBytes, luma.rowBytes, samples.columnField),
                             RangeOf(to.rowBytes, target_.width, -1));
}

int32_t Scaler::Pitch(int32_t samples) const { return PadRow(samples) * SampleBytes(); }

int Scaler::Bands() const { return (target_.height + kBandRows - 1) / kBandRows; }

Scaler::Range Scaler::TargetRows(int plane, int band) const {
    const int32_t begin = band * kBandRows, end = std::min(target_.height, begin + kBandRows);
    const int32_t height = plans_[plane].targetHeight;
    if (height == target_.height) return {begin, end};
    // Band 2 has luma rows 64 to 96 and chroma rows 32 to 48. The last band takes chroma to its
    // end, whichever way an odd height was halved. With 65 rows of luma and 32 of chroma, its
    // chroma range is 32 to 32, which is empty.
    return {std::min(begin / 2, height), end == target_.height ? height : end / 2};
}

Scaler::Range Scaler::SourceRows(int plane, Range target) const {
    // An empty range must not reach the filter table, where `begin` may lie past the last row.
    if (target.begin >= target.end) return {};
    const FilterTable& lines = *plans_[plane].lines;
    // The last target row reaches furthest: if it starts at source row 60 and has 4 taps, the
    // range ends at 64. This needs first rows that don't decrease.
    return {lines.first[target.begin], lines.first[target.end - 1] + lines.taps};
}

void Scaler::LayOut(Band* band) const {
    // Plane 0 is the widest, so its pitches serve for the others too.
    const size_t sourcePitch = Pitch(plans_[0].sourceWidth), targetPitch = Pitch(plans_[0].targetWidth);
    int32_t sourceRows = 0;
    for (const Range& rows : band->source) sourceRows = std::max(sourceRows, rows.end - rows.begin);
    // This sum must match the parts taken below: four loaded planes, `rows` and `columns` at the
    // source's pitch, `scaledColumns` and four outputs at the target's. The fourth output is
    // needed even for three planes, as Store puts alpha there.
    Parts parts(ThreadScratch(sourcePitch * (4 * sourceRows + 2 * kBandRows) + targetPitch * 5 * kBandRows));

    band->rows = parts.Take(sourcePitch * kBandRows);
    band->columns = parts.Take(sourcePitch * kBandRows);
    band->scaledColumns = parts.Take(targetPitch * kBandRows);
    for (int i = 0; i < 4; ++i) {
        band->out[i] = {parts.Take(targetPitch * kBandRows), static_cast<ptrdiff_t>(targetPitch)};
        const ImagePlane& plane = source_.Planes().planes[i];
        band->in[i] = {plane.data, plane.pitch};
        if (plane.data) continue;
        const auto pitch = static_cast<ptrdiff_t>(sourcePitch);
        band->loaded.planes[i] = parts.Take(sourcePitch * sourceRows);
        // The address is moved back so that rows keep their numbers in the picture: if the band
        // starts at source row 60, row 60 falls on the first loaded one. Rows before it must not
        // be touched.
        band->in[i] = {band->loaded.planes[i] - band->source[i].begin * pitch, pitch};
    }
}

void Scaler::ScalePlane(int index, const Band& band) const {
    const bool hasWords = source_.Planes().size == SampleSize::Word;
    const PlaneLoops& loops = hasWords ? FastPlanes().words : FastPlanes().bytes;
    const PlanePlan& plan = plans_[index];
    const Range rows = band.target[index];
    const PlaneOut out = band.out[index];
    // With equal widths a single blend goes straight to the output.
    if (plan.sourceWidth == plan.targetWidth)
        return loops.blend(*plan.lines, rows.begin, rows.end, band.in[index], out, plan.sourceWidth);

    const int sourcePitch = Pitch(plan.sourceWidth), columnPitch = kBandRows * SampleBytes();
    loops.blend(*plan.lines, rows.begin, rows.end, band.in[index], {band.rows, sourcePitch}, plan.sourceWidth);
    // A full 32 rows are transposed even if the band has fewer; the surplus is leftover scratch
    // that Store doesn't copy.
    loops.transpose({band.rows, sourcePitch}, {band.columns, columnPitch}, PadRow(plan.sourceWidth), kBandRows);
    // Each column is now a row of 32 samples, so the loop that blends rows scales across.
    loops.blend(*plan.columns, 0, plan.targetWidth, {band.columns, columnPitch}, {band.scaledColumns, columnPitch},
                kBandRows);
    loops.transpose({band.scaledColumns, columnPitch}, out, kBandRows, PadRow(plan.targetWidth));
}

// Two rows of luma share one of chroma.
void Scaler::ChangeColours(const Band& band) const {
    // Gains count in 1/512, and 256 rounds: with `ofCb` at 512, a Cb of 138 adds 10. Grey, with
    // both at 128, adds nothing.
    const auto gain = [](const MatrixChange::Gain& of, int cb, int cr) {
        return (of.ofCb * (cb - 128) + of.ofCr * (cr - 128) + 256) >> 9;
    };
    const auto add = [](uint8_t& sample, int more) {
        // Keeps results from 1 to 254, so that 0 and 255 don't occur.
        sample = static_cast<uint8_t>(std::clamp(sample + more, 1, 254));
    };
    const int pairs = target_.width / 2;
    const int rows = band.target[0].end - band.target[0].begin, chromaRows = band.target[1].end - band.target[1].begin;
    for (int row = 0; row < chromaRows; ++row) {
        uint8_t *cb = band.out[1].data + band.out[1].pitch * row, *cr = band.out[2].data + band.out[2].pitch * row;
        // The last chroma row serves what luma is left: with 31 rows over 15, it covers rows 28 to
        // 30.
        const int end = row == chromaRows - 1 ? rows : 2 * row + 2;
        for (int lumaRow = 2 * row; lumaRow < end; ++lumaRow) {
            uint8_t* y = band.out[0].data + band.out[0].pitch * lumaRow;
            // Luma comes first because it needs the old chroma, which the loop further down
            // overwrites.
            for (int x = 0; x < pairs * 2; ++x) add(y[x], gain(change_->y, cb[x / 2], cr[x / 2]));
            // An odd last column has no pair of its own and borrows the one before: in a width of
            // 5, y[4] goes with cb[1].
            if (target_.width % 2) add(y[2 * pairs], gain(change_->y, cb[pairs - 1], cr[pairs - 1]));
        }
        for (int x = 0; x < pairs; ++x) {
            // Both changes are worked out before either is added, since each depends on the old Cb
            // and Cr.
            const int ofCb = gain(change_->cb, cb[x], cr[x]), ofCr = gain(change_->cr, cb[x], cr[x]);
            add(cb[x], ofCb);
            add(cr[x], ofCr);
        }
    }
}

void Scaler::Store(const Band& band) const {
    RowPointers from;
    for (int i = 0; i < 4; ++i) from.planes[i] = band.out[i].data;
    // One row is enough, because `next` moves only the first three planes on.
    if (planes_ == 3) std::memset(from.planes[3], 255, target_.width);    // alpha, the same for all rows
    auto next = [&](int first, int end) {
        for (int i = first; i < end; ++i) from.planes[i] += band.out[i].pitch;
    };
    auto place = [&](int plane, int32_t row) { return target_.planes[plane].data + target_.planes[plane].pitch * row; };
    if (!IsPlanar(target_)) {
        for (int32_t row = band.target[0].begin; row < band.target[0].end; ++row, next(0, planes_))
            store_.Run(from, {{place(0, row)}}, target_.width);
        return;
    }
    // The colours change in scratch memory, after scaling, so the source stays untouched.
    if (change_) ChangeColours(band);
    for (int32_t row = band.target[0].begin; row < band.target[0].end; ++row, next(0, 1))
        std::memcpy(place(0, row), from.planes[0], target_.width);
    // Chroma has its own range of rows and so its own loop; luma has moved only its own pointer.
    for (int32_t row = band.target[1].begin; row < band.target[1].end; ++row, next(1, 3)) {
        if (HasPairs(target_)) {
            FastRows().mergePairs({{from.planes[1], from.planes[2]}}, {{place(1, row)}}, target_.width / 2);
            continue;
        }
        for (int i = 1; i < 3; ++i) std::memcpy(place(i, row), from.planes[i], target_.width / 2);
    }
}

void Scaler::Run(int index) const {
    Band band{};
    for (int i = 0; i < planes_; ++i) {
        band.target[i] = TargetRows(i, index);
        band.source[i] = SourceRows(i, band.target[i]);
    }
    // A path makes all planes from the same source row, so they have to share one range that
    // covers what each filter needs. Empty ranges end at 0 and are left out, or they would pull
    // the start to row 0.
    if (source_.ReadsAllPlanes()) {
        Range all = band.source[0];
        for (const Range& rows : band.source)
            if (rows.end > 0) all = {std::min(all.begin, rows.begin), std::max(all.end, rows.end)};
        std::fill(band.source, band.source + 4, all);
    }
    LayOut(&band);
    // Range 1 fits both cases: it is the shared one if all planes are read, and that of the chroma
    // rows if only pairs are split.
    source_.Read(band.source[1].begin, band.source[1].end, band.loaded, band.in[1].pitch);
    for (int i = 0; i < planes_; ++i) ScalePlane(i, band);
    Store(band);
}

HRESULT RunScalers(const Scaler* scalers, int count) {
    int bands = 0;
    for (int i = 0; i < count; ++i) bands += scalers[i].Bands();
    return ParallelFor(bands, [&](int band) {
        const Scaler* scaler = scalers;
        // Bands are numbered through all scalers: with two fields of 240 rows, 8 bands each, band
        // 10 is band 2 of the second. Fields can thus be worked on at the same time.
        for (; band >= scaler->Bands(); ++scaler) band -= scaler->Bands();
        scaler->Run(band);
        return S_OK;
    });
}

}    // namespace nolvaret
