#include "video/Scaler.h"

namespace nolvaret {
namespace {

// Fields of fewer rows than this have nothing to be scaled from.
constexpr int kLeastInterlacedRows = 4;

}    // namespace

HRESULT ScaleLines(const ImageView& source, const ImageView& target, Resampling how, Lines lines) {
    if (!source || !target) return E_INVALIDARG;
    const bool sourceHasFields = source.fieldOrder != 0 && source.height >= kLeastInterlacedRows;
    const bool targetHasFields = target.fieldOrder != 0 && target.height >= kLeastInterlacedRows;
    if (sourceHasFields && targetHasFields) {
        const bool turns = source.fieldOrder != target.fieldOrder;    // what is first is to stay first
        auto scaler = [&](int field) {
            const ImageView from = FieldView(source, field);
            ImageView to = FieldView(target, turns ? 1 - field : field);
            if (source.height == target.height) to.field = field;    // a row higher or lower is as sharp as it was
            return Scaler(from, to, how, lines);
        };
        const Scaler fields[] = {scaler(0), scaler(1)};
        return fields[0] ? RunScalers(fields, 2) : VIDEO_E_NO_CONVERSION;
    }
    const Scaler scaler(sourceHasFields ? FieldView(source, source.fieldOrder > 0 ? 0 : 1) : source, target, how,
                        lines);
    return scaler ? RunScalers(&scaler, 1) : VIDEO_E_NO_CONVERSION;
}

HRESULT ScaleImage(const ImageView& source, const ImageView& target, Resampling how) {
    return ScaleLines(source, target, how, Lines::Sharp);
}

}    // namespace nolvaret
