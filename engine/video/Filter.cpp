/*
 * Tables for resampling are computed here: for each target sample the first source sample and the
 * fixed-point weights of those that follow it. GetFilter takes its kernel from the Resampling
 * value, while GetLineFilter weighs the lines of frames and fields by a bell curve or linearly.
 * Both ask a cache first and build a table only if its key is unknown. The weights of each target
 * sample add up exactly to kOne, or to 255 in byte tables, so flat areas keep their level.
 */
#include "video/Filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <numbers>
#include <numeric>
#include <utility>

#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

// 1.0 in the tables. An int16_t holds almost twice that, which leaves room for centre weights
// above 1 where others are negative.
constexpr int kOne = 16384;

// ---- Own filters ----

// The family of cubics that b and c span.
double CubicAt(double x, double b, double c) {
    // With b = 0 this is 1 at distance 0 and 0 at 1, so samples that are hit exactly stay
    // unchanged. With b = 1 it is 2/3 and 1/6, which blurs.
    if (x < 1) return ((12 - 9 * b - 6 * c) * x * x * x + (-18 + 12 * b + 6 * c) * x * x + 6 - 2 * b) / 6;
    if (x < 2)
        return ((-b - 6 * c) * x * x * x + (6 * b + 30 * c) * x * x + (-12 * b - 48 * c) * x + 8 * b + 24 * c) / 6;
    return 0;
}

// The formula would divide 0 by 0 at the centre, where the limit is 1.
double Sinc(double x) { return x < 1e-9 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

// How far the kernel extends to each side, before it is stretched for a smaller picture. WeightAt
// must be 0 beyond it.
double Reach(Resampling how) {
    switch (how) {
        case Resampling::Nearest:
        case Resampling::Average:
            return 0.5;
        case Resampling::Linear:
            return 1;
        case Resampling::Lanczos:
            return 3;
        default:
            return 2;
    }
}

// The weight of a sample at this distance, in target samples when the picture shrinks.
double WeightAt(Resampling how, double x) {
    // Nearest and Average don't come here: MakeFilter handles them itself. The default is plain
    // Cubic.
    switch (how) {
        case Resampling::Linear:
            return std::max(0.0, 1 - x);
        case Resampling::SoftCubic:
            return CubicAt(x, 1, 0);
        case Resampling::SharpCubic:
            return CubicAt(x, 0.5, 0.3);
        case Resampling::Lanczos:
            return x < 3 ? Sinc(x) * Sinc(x / 3) : 0;
        case Resampling::CatmullRom:
            return CubicAt(x, 0, 0.5);
        default:
            return CubicAt(x, 0, 0.6);
    }
}

// How much of the sample at `distance` lies within half a target sample.
double Overlap(double distance, double scale) { return std::clamp((scale + 1) / 2 - distance, 0.0, 1.0); }

// Rounds shares to whole numbers with the right sum: each takes over what rounding left of those before.
void Quantise(const std::vector<double>& shares, int16_t* weights) {
    const double sum = std::accumulate(shares.begin(), shares.end(), 0.0);
    double wanted = 0;
    int given = 0;
    for (size_t i = 0; i < shares.size(); ++i) {
        // Rounding the running sum instead of each share keeps the total exact: three equal shares
        // become 5461, 5462 and 5461, together 16384.
        wanted += shares[i] / sum * kOne;
        weights[i] = static_cast<int16_t>(std::lround(wanted) - given);
        given += weights[i];
    }
}

FilterTable MakeFilter(Resampling how, const SampleRange& source, const SampleRange& target) {
    // `step` is in source samples for each target sample. The kernel is stretched only when the
    // picture shrinks, so that no source sample is skipped.
    const double step = source.extent / target.extent, scale = std::max(1.0, step);
    if (how == Resampling::Average && step <= 1) how = Resampling::Cubic;
    const double reach = how == Resampling::Average ? (scale + 1) / 2 : Reach(how) * scale;
    // Equal ranges need no filter: one tap copies each sample.
    const bool isNearest = how == Resampling::Nearest || source == target;

    FilterTable table;
    // Cubic at half the size has scale 2 and reach 4, so 8 taps. A short source has fewer.
    table.taps = isNearest ? 1 : std::min(source.count, static_cast<int32_t>(std::ceil(2 * reach)));
    table.first.resize(target.count);
    table.weights.resize(size_t(target.count) * table.taps);
    std::vector<double> shares(table.taps);
    for (int32_t i = 0; i < target.count; ++i) {
        // The target sample's position in source samples. With offsets of 0.5 and step 2, sample 0
        // lies at 0.5, between the first two.
        const double centre = (i + target.offset) * step - source.offset;
        int16_t* weights = &table.weights[size_t(i) * table.taps];
        if (isNearest) {
            table.first[i] = std::clamp(static_cast<int32_t>(std::floor(centre + 0.5)), 0, source.count - 1);
            *weights = kOne;
            continue;
        }
        // The first sample inside the reach. It may be negative near the left edge.
        const int32_t begin = static_cast<int32_t>(std::floor(centre - reach)) + 1;
        // The window is pushed back into the source, so whoever applies the table never reads
        // outside it.
        const int32_t first = std::clamp(begin, 0, source.count - table.taps);
        std::fill(shares.begin(), shares.end(), 0.0);
        for (int32_t at = begin; at <= centre + reach; ++at) {
            const double distance = std::abs(at - centre);
            const double share =
                how == Resampling::Average ? Overlap(distance, scale) : WeightAt(how, distance / scale);
            // Samples beyond an edge add their share to the outermost tap, as if the edge sample
            // were repeated.
            shares[std::clamp(at - first, 0, table.taps - 1)] += share;
        }
        table.first[i] = first;
        Quantise(shares, weights);
    }
    return table;
}

// ---- Lines of interlaced pictures ----

struct Tap {
    // Counted in the whole frame, even when only one field is read.
    int32_t line;
    double weight;
    int share = 0;
};

int LineStep(int field) { return field < 0 ? 1 : 2; }    // from one line to the next

// Lines nearest to the centre first, alternating between the sides, as far as the field has them.
std::vector<Tap> NearestLines(const LineFilter& filter, double centre, int taps) {
    const int sourceStep = LineStep(filter.sourceField), parity = std::max(filter.sourceField, 0);
    std::vector<Tap> lines;
    const auto nearest = static_cast<int32_t>(std::lround(centre));
    // The side on which the centre lies goes first: 10.3 gives 10, 11, 9, 12, and in the even
    // field 10, 12, 8.
    const int side = centre >= nearest ? 1 : -1;
    // The limit ends the search when the field has fewer lines than wanted.
    for (int i = 0; i <= taps * sourceStep * 2 && static_cast<int>(lines.size()) < taps; ++i) {
        const int32_t line = nearest + (i % 2 ? side : -side) * ((i + 1) / 2);
        if (line >= parity && line < filter.sourceLines && (line - parity) % sourceStep == 0)
            lines.push_back({line, 0});
    }
    return lines;
}

// Shares of `whole`, of which the first line takes what rounding leaves.
void ShareOut(int whole, std::vector<Tap>* lines) {
    double sum = 0;
    for (const Tap& tap : *lines) sum += tap.weight;
    int total = 0;
    for (Tap& tap : *lines) {
        // The minimum keeps rounding from giving away too much: two equal weights of 255 become
        // 128 and 127.
        if (sum > 0) tap.share = std::min(whole - total, static_cast<int>(std::lround(tap.weight / sum * whole)));
        total += tap.share;
    }
    // The first line is the nearest. It also takes everything if all weights are 0.
    lines->front().share += whole - total;
}

int CountTaps(const LineFilter& filter, double softness) {
    // Two taps interpolate linearly. A negative softness, or as many lines in the source as in the
    // target, takes only the nearest line.
    if (softness == 0) return 2;
    if (softness < 0 ||
        filter.sourceLines / LineStep(filter.sourceField) == filter.targetLines / LineStep(filter.targetField))
        return 1;
    // More lines when shrinking: 1080 to 270 gives 7 before softness, which is then limited to 3
    // to 12.
    const int lines = filter.targetLines < filter.sourceLines
                          ? std::max(5, static_cast<int>(1.5 * filter.sourceLines / filter.targetLines + 1))
                          : 4;
    return std::clamp(static_cast<int>(std::lround(lines * softness)), 3, 12);
}

FilterTable MakeLineFilter(const LineFilter& filter) {
    const bool oneField = filter.sourceField >= 0 && filter.targetField < 0;
    const int sourceStep = LineStep(filter.sourceField), targetStep = LineStep(filter.targetField);
    const int parity = std::max(filter.sourceField, 0), firstRow = std::max(filter.targetField, 0);
    const bool sameSize = filter.sourceLines == filter.targetLines;
    const double softness = filter.softness * (sameSize ? 0.75 : oneField ? 1.5 : 1);
    const double ratio = static_cast<double>(filter.sourceLines) / filter.targetLines;
    // The spread of the bell curve, in lines of the source frame.
    double width = ratio > 1 ? ratio * softness / 1.2 : ratio * softness * 1.5;
    if (filter.targetField < 0) width /= 2;

    FilterTable table;
    table.inBytes = filter.inBytes;
    // Rounded up, so the even field has the extra line of an odd height: 1081 lines are 541 and
    // 540.
    const int32_t fieldLines = (filter.sourceLines - parity + sourceStep - 1) / sourceStep;
    table.taps = std::min<int32_t>(CountTaps(filter, softness), fieldLines);
    const int32_t rows = (filter.targetLines - firstRow + targetStep - 1) / targetStep;
    table.first.resize(rows);
    table.weights.resize(size_t(rows) * table.taps);
    for (int32_t row = 0; row < rows; ++row) {
        // Lines are compared by their middles: from 1080 to 540, row 0 lies at 0.5.
        const double centre = (row * targetStep + firstRow + 0.5) * ratio - 0.5;
        std::vector<Tap> lines = NearestLines(filter, centre, table.taps);
        int32_t first = filter.sourceLines;
        for (Tap& tap : lines) {
            const double distance = std::abs(tap.line - centre);
            tap.weight = softness > 0 ? std::exp(-distance * distance / (2 * width * width))
                                      : std::max(sourceStep - distance, 0.0);
            first = std::min(first, tap.line);
        }
        // 255 is the most that a weight of one byte can hold.
        ShareOut(filter.inBytes ? 255 : kOne, &lines);
        table.first[row] = std::min((first - parity) / sourceStep, fieldLines - table.taps);
        for (const Tap& tap : lines)
            table.weights[size_t(row) * table.taps + (tap.line - parity) / sourceStep - table.first[row]] =
                static_cast<int16_t>(tap.share);
    }
    return table;
}

// ---- The latest tables ----

template <class Key>
class FilterCache {
public:
    template <class Make>
    FilterPtr Get(const Key& key, Make make) {
        {
            Hold hold(lock_);
            for (const auto& [known, table] : tables_)
                if (known == key) return table;
        }
        // Built without the lock, so a slow table holds up nobody. Two threads may build the same
        // one; both results are equal.
        FilterPtr table = std::make_shared<const FilterTable>(make());
        Hold hold(lock_);
        tables_.emplace_front(key, table);
        // The oldest entry goes, even if it was used lately, as a hit doesn't move it. Who still
        // holds that table keeps it alive.
        if (tables_.size() > kKept) tables_.pop_back();
        return table;
    }

private:
    static constexpr size_t kKept = 64;
    Lock lock_;
    std::deque<std::pair<Key, FilterPtr>> tables_ GUARDED_BY(lock_);
};

// Holds everything that MakeFilter depends on. A new parameter must go in here too, or the cache
// would return tables made for another value.
struct FilterKey {
    Resampling how;
    SampleRange source, target;
    friend bool operator==(const FilterKey&, const FilterKey&) = default;
};

}    // namespace

FilterPtr GetFilter(Resampling how, SampleRange source, SampleRange target) {
    // Never deleted, so threads that still run at exit find it intact.
    static FilterCache<FilterKey>& cache = *new FilterCache<FilterKey>;
    return cache.Get({how, source, target}, [&] { return MakeFilter(how, source, target); });
}

// The LineFilter is its own key, so its comparison has to cover each field that MakeLineFilter
// reads.
FilterPtr GetLineFilter(const LineFilter& filter) {
    static FilterCache<LineFilter>& cache = *new FilterCache<LineFilter>;
    return cache.Get(filter, [&] { return MakeLineFilter(filter); });
}

}    // namespace nolvaret
