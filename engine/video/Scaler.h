// Scales one picture, or one field of it, in bands of rows that are independent of each other.
#pragma once
#include <optional>

#include "video/Filter.h"
#include "video/SampleReader.h"

namespace nolvaret {

// Softer lines, for pictures that are interlaced or become so.
enum class Lines { Sharp, Soft };

class Scaler {
public:
    // Not usable (false) when the formats have no conversion.
    Scaler(const ImageView& source, const ImageView& target, Resampling how, Lines lines = Lines::Sharp);
    Scaler(const SamplePlanes& source, const ImageView& target, Resampling how);
    explicit operator bool() const { return static_cast<bool>(store_); }

    int Bands() const;
    void Run(int band) const;    // any thread

private:
    struct PlanePlan {
        FilterPtr lines, columns;
        int32_t sourceWidth = 0, targetWidth = 0, targetHeight = 0;
    };
    struct Range {
        int32_t begin = 0, end = 0;
    };
    struct Band;

    void PlanPlanes(int count, Resampling how, Lines lines);
    void PlanPlane(int index, Resampling how, Lines lines);
    int SampleBytes() const { return static_cast<int>(source_.Planes().size); }
    int32_t Pitch(int32_t samples) const;    // from one row to the next, in bytes
    Range TargetRows(int plane, int band) const;
    Range SourceRows(int plane, Range target) const;
    void LayOut(Band* band) const;
    void ScalePlane(int plane, const Band& band) const;
    void ChangeColours(const Band& band) const;
    void Store(const Band& band) const;

    SampleReader source_;
    ImageView target_;
    RowPath store_ = RowPath::None();
    std::optional<MatrixChange> change_;    // of a planar target, which is stored without a path
    int planes_ = 0;
    PlanePlan plans_[4];
};

// ScaleImage with a choice of how lines are blended.
HRESULT ScaleLines(const ImageView& source, const ImageView& target, Resampling how, Lines lines);

// Runs all bands of several scalers.
HRESULT RunScalers(const Scaler* scalers, int count);

}    // namespace nolvaret
