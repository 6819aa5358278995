#include "proptree/Attribute.h"

#include <algorithm>
#include <cstdio>

#include "foundation/Clock.h"
#include "foundation/ColorText.h"
#include "foundation/PixelFormatText.h"
#include "foundation/ValueText.h"

namespace nolvaret::XMLParse {
namespace {

uint64_t ParseBits(std::string_view text, ValueType type) {
    switch (type) {
        case ValueType::Bool:
            return ToBits(ParseBoolText(text));
        case ValueType::Int:
            return ToBits(ParseInt(text));
        case ValueType::HexInt:
            return ToBits(static_cast<uint32_t>(ParseInt(text)));
        case ValueType::Int64:
            return ToBits(ParseInt64(text));
        case ValueType::Double:
            return ToBits(ParseDouble(text));
        case ValueType::FourCC:
            return ParsePixelFormatName(text);
        case ValueType::Color:
            return text.empty() ? 0 : ParseColorText(text, 0);
        default:
            return 0;
    }
}

std::string FormatHex(uint32_t number) {
    char text[11];
    std::snprintf(text, sizeof text, "0x%08X", number);
    return text;
}

std::string FormatBits(ValueType type, uint64_t bits) {
    switch (type) {
        case ValueType::Bool:
            return FromBits<bool>(bits) ? "true" : "false";
        case ValueType::Int:
            return std::to_string(FromBits<int32_t>(bits));
        case ValueType::HexInt:
            return FormatHex(FromBits<uint32_t>(bits));
        case ValueType::Int64:
            return std::to_string(FromBits<int64_t>(bits));
        case ValueType::Double:
            return FormatDouble(FromBits<double>(bits));
        case ValueType::FourCC:
            return FormatPixelFormatCode(FromBits<uint32_t>(bits));
        case ValueType::Color:
            return FormatColor(FromBits<uint32_t>(bits));
        case ValueType::Elapsed:
            return FormatDouble((ProcessClock().GetTime() - FromBits<int64_t>(bits)) / 1e7);
        default:
            return {};
    }
}

}    // namespace

void XMLAttribute::Set(const AttributeValue& value) {
    type_ = value.type;
    bits_ = value.bits;
    textValid_ = type_ == ValueType::Text;
    if (textValid_) text_ = value.text;
    for (Slot* slot : slots_) Show(*slot);
}

const std::string& XMLAttribute::GetText() {
    Pull();
    return Text();
}

const std::string& XMLAttribute::Text() {
    if (!textValid_) {
        text_ = FormatBits(type_, bits_);
        textValid_ = type_ != ValueType::Elapsed;
    }
    return text_;
}

uint64_t XMLAttribute::GetTypedValue(ValueType type) {
    Pull();
    uint64_t bits = Convert(type);
    if (type_ != ValueType::Elapsed) {
        type_ = type;
        bits_ = bits;
    }
    return bits;
}

// Other types through the text, which is current afterwards.
uint64_t XMLAttribute::Convert(ValueType type) { return type == type_ ? bits_ : ParseBits(Text(), type); }

// Takes over what a handle wrote.
void XMLAttribute::Pull() {
    if (slots_.size() != 1 || slots_[0]->type == ValueType::Text) return;
    uint64_t now = slots_[0]->value.load();
    if (now == shown_) return;
    bits_ = shown_ = now;
    type_ = slots_[0]->type;
    textValid_ = false;
}

void XMLAttribute::Show(Slot& slot) {
    if (slot.type == ValueType::Text) {
        slot.value.fetch_add(1);
    } else {
        shown_ = Convert(slot.type);
        slot.value.store(shown_);
    }
}

void XMLAttribute::Attach(Slot& slot) {
    if (std::find(slots_.begin(), slots_.end(), &slot) != slots_.end()) return;
    if (slots_.size() == 1) {    // two would not see each other's numbers: from now on they write through the tree
        slots_[0]->direct.store(false);
        Pull();
    }
    slots_.push_back(&slot);
    Show(slot);
    if (slots_.size() == 1 && slot.type != ValueType::Text) slot.direct.store(true);
}

void XMLAttribute::Detach(Slot& slot) {
    auto at = std::find(slots_.begin(), slots_.end(), &slot);
    if (at == slots_.end()) return;
    slot.direct.store(false);
    Pull();
    slots_.erase(at);
    if (slots_.size() == 1 && slots_[0]->type != ValueType::Text) {
        shown_ = Convert(slots_[0]->type);    // not what the slot holds: that may be a write which we don't know yet
        slots_[0]->direct.store(true);
    }
}

void XMLAttribute::DetachAll() {
    for (Slot* slot : slots_) slot->ShowAbsent();
    slots_.clear();
}

void XMLAttribute::TakeSlots(XMLAttribute& replaced) {
    slots_ = std::move(replaced.slots_);
    replaced.slots_.clear();
    for (Slot* slot : slots_) Show(*slot);
}

}    // namespace nolvaret::XMLParse
