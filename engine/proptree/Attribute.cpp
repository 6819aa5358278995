/*
 * Keeps a value as 64 bits with a type, or as a text, and holds the slots of its handles in step
 * with it. Reads first pull in what a lone number slot was given directly, then convert by way of
 * the text: a double asked for as an integer is written out and parsed again. Writes replace the
 * value and show it to the whole chain of slots. Attaching and detaching decide whether a slot may
 * be written directly, which holds only while a single number slot is chained.
 */
#include "proptree/Attribute.h"

#include <cstdio>
#include <utility>

#include "foundation/Clock.h"
#include "foundation/ColorText.h"
#include "foundation/PixelFormatText.h"
#include "foundation/ValueText.h"

namespace nolvaret::XMLParse {
namespace {

std::string FormatHex(uint32_t number) {
    // "0x", eight digits and the closing zero fill it exactly: 255 gives 0x000000FF.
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
        // The bits are a starting time in units of 100 ns, so one that lies 25000000 units back
        // reads as 2.5.
        case ValueType::Elapsed:
            return FormatDouble((ProcessClock().GetTime() - FromBits<int64_t>(bits)) / 1e7);
        default:
            return {};
    }
}

}    // namespace

uint64_t XMLAttribute::ParseBits(std::string_view text, ValueType type) {
    switch (type) {
        case ValueType::Bool:
            return ToBits(ParseBoolText(text));
        case ValueType::Int:
            return ToBits(ParseInt(text));
        case ValueType::HexInt:
            // Without the cast a -1 would be widened to 64 one bits; with it the upper half stays
            // zero.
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

void XMLAttribute::Set(const AttributeValue& value) {
    type_ = value.type;
    bits_ = value.bits;
    longText_.reset();
    if (type_ == ValueType::Text) {
        char* const place = reinterpret_cast<char*>(&bits_);
        // Up to seven characters fit, since the eighth byte holds their number: "10K" takes three
        // bytes and a 3 in the last. Eight characters go to longText_.
        if (value.text.size() < sizeof bits_)
            place[sizeof bits_ - 1] = static_cast<char>(value.text.copy(place, sizeof bits_));
        else
            longText_ = std::make_unique<std::string>(value.text);
    }
    // This also overwrites a number that a handle wrote and nobody has pulled yet: the later Set
    // wins.
    for (Slot* slot = slots_; slot; slot = slot->next) Show(*slot);
}

std::string XMLAttribute::GetText() {
    Pull();
    return Text();
}

std::string XMLAttribute::Text() const {
    if (type_ != ValueType::Text) return FormatBits(type_, bits_);
    const char* const place = reinterpret_cast<const char*>(&bits_);
    return longText_ ? *longText_ : std::string(place, static_cast<size_t>(place[sizeof bits_ - 1]));
}

// An elapsed time asked for as a double comes as seconds through its text; asked for as Elapsed it
// gives the raw starting time.
uint64_t XMLAttribute::GetTypedValue(ValueType type) {
    Pull();
    return Convert(type);
}

// Takes over what a handle wrote.
void XMLAttribute::Pull() {
    Slot* slot = OnlySlot();
    if (!slot || slot->type == ValueType::Text) return;
    uint64_t now = slot->value.load();
    // An unchanged number must not replace the value: "10K" shown as 10000 would otherwise turn
    // into the integer and lose its spelling.
    if (now == slot->shown) return;
    bits_ = slot->shown = now;
    type_ = slot->type;
    longText_.reset();
}

void XMLAttribute::Show(Slot& slot) {
    if (slot.type == ValueType::Text) {
        // The slot of a text holds no characters, only a count that moves on with each change.
        slot.value.fetch_add(1);
    } else {
        slot.shown = Convert(slot.type);
        slot.value.store(slot.shown);
    }
}

void XMLAttribute::Attach(Slot& slot) {
    for (const Slot* known = slots_; known; known = known->next)
        if (known == &slot) return;
    if (Slot* other =
            OnlySlot()) {    // two would not see each other's numbers: from now on they write through the tree
        other->direct.store(false);
        // This has to come before the new slot is chained: with two in the chain OnlySlot gives
        // null, and the other's last number would be lost.
        Pull();
    }
    slot.next = std::exchange(slots_, &slot);
    Show(slot);
    if (OnlySlot() && slot.type != ValueType::Text) slot.direct.store(true);
}

void XMLAttribute::Detach(Slot& slot) {
    Slot** at = &slots_;
    while (*at && *at != &slot) at = &(*at)->next;
    if (!*at) return;
    slot.direct.store(false);
    // While the slot is still chained, as its last number can't be found afterwards.
    Pull();
    *at = std::exchange(slot.next, nullptr);
    if (Slot* last = OnlySlot(); last && last->type != ValueType::Text) {
        last->shown = Convert(last->type);    // not what the slot holds: that may be a write which we don't know yet
        last->direct.store(true);
    }
}

void XMLAttribute::DetachAll() {
    while (Slot* slot = slots_) {
        slots_ = std::exchange(slot->next, nullptr);
        slot->ShowAbsent();
    }
}

// This attribute must have no slots of its own, as its chain is overwritten. The direct flags stay
// right because the chain keeps its length.
void XMLAttribute::TakeSlots(XMLAttribute& replaced) {
    slots_ = std::exchange(replaced.slots_, nullptr);
    for (Slot* slot = slots_; slot; slot = slot->next) Show(*slot);
}

}    // namespace nolvaret::XMLParse
