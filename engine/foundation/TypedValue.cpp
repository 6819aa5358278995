/*
 * Turns a text into one field of a Value and back, where the type picks both the parser or
 * formatter and the field. Neither function records or checks the type, so a caller has to format
 * with the type it parsed with.
 */
#include "foundation/Clock.h"
#include "foundation/ColorText.h"
#include "foundation/DateTime.h"
#include "foundation/PixelFormatText.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"

namespace nolvaret {

void ParseValueText(std::string_view text, ValueType type, Value& value) {
    // An empty text resets the whole value, while any other text writes just the field of its
    // type.
    if (text.empty()) {
        value = Value();
        return;
    }
    switch (type) {
        case ValueType::Bool: value.flag = ParseBoolText(text); break;
        case ValueType::Int:
        case ValueType::HexInt: value.int32 = ParseInt(text); break;
        case ValueType::Int64:
        case ValueType::HexInt64: value.int64 = ParseInt64(text); break;
        case ValueType::Size: value.size = ParseSizeWithUnit(text); break;
        case ValueType::Double: value.real = ParseDouble(text); break;
        case ValueType::Guid: value.guid = ParseGuidText(text); break;
        case ValueType::FourCC: value.uint32 = ParsePixelFormatName(text); break;
        case ValueType::Color: value.uint32 = ParseColorText(text, 0); break;
        case ValueType::Time: value.time = ParseTimeValueText(text); break;
        // Elapsed, for one, has no parser: the value stays as it was.
        default: break;
    }
}

std::string FormatValueText(ValueType type, const Value& value) {
    switch (type) {
        case ValueType::Bool: return value.flag ? "true" : "false";
        case ValueType::Int: return std::to_string(value.int32);
        // Parsing wrote int32, so both fields have to share their storage. -1 comes out as
        // 0xFFFFFFFF.
        case ValueType::HexInt: return FormatText("0x%08X", value.uint32);
        case ValueType::Int64: return std::to_string(value.int64);
        case ValueType::HexInt64: return FormatText("0x%016llX", static_cast<unsigned long long>(value.uint64));
        case ValueType::Size: return FormatSizeWithUnit(value.size);
        case ValueType::Double: return FormatDouble(value.real);
        case ValueType::Guid: return FormatGuid(value.guid);
        case ValueType::FourCC: return FormatPixelFormatCode(value.uint32);
        case ValueType::Color: return FormatColor(value.uint32);
        case ValueType::Time: return FormatTimeValueText(value.time);
        // int64 holds a moment of the process clock, and the text gives the seconds since then, so
        // it changes from call to call.
        case ValueType::Elapsed: return FormatDouble(ToSeconds(ProcessClock().GetTime() - value.int64));
        default: return {};
    }
}

}    // namespace nolvaret
