#include "video/RowCopies.h"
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
        const bool sameHeight = source.height == target.height;    // then a whole row further up or down is sharper
        const bool turns = !sameHeight && source.fieldOrder != target.fieldOrder;    // what is first is to stay first
        const auto scaler = [&](int field) {
            return Scaler(FieldView(source, field), FieldView(target, turns ? 1 - field : field), how, lines);
        };
        const Scaler fields[] = {scaler(0), scaler(1)};
        if (!fields[0]) return VIDEO_E_NO_CONVERSION;
        if (HRESULT hr = RunScalers(fields, 2); FAILED(hr)) return hr;
        if (sameHeight) MoveFieldsFrom(source.fieldOrder, target);
        return S_OK;
    }
    const Scaler scaler(sourceHasFields ? FieldView(source, source.fieldOrder > 0 ? 0 : 1) : source, target, how,
                        lines);
    return scaler ? RunScalers(&scaler, 1) : VIDEO_E_NO_CONVERSION;
}

HRESULT ScaleImage(const ImageView& source, const ImageView& target, Resampling how) {
    return ScaleLines(source, target, how, Lines::Sharp);
}

}    // namespace nolvaret
