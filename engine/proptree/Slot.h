// What a bound handle (Option.h) and the attribute that it shows share.
//
// While a number has one handle, it lives here: `direct` is set, the handle stores without a lock, and the attribute
// looks here before it answers (XMLAttribute::Pull). With a second handle, or once the attribute goes, all write
// through the tree. The attribute then clears `direct` first and takes the value after that, while a handle stores
// first and asks `direct` after that. All accesses are sequentially consistent, so a write in between is either taken
// or repeated.
#pragma once
#include <atomic>
#include <cstdint>

namespace nolvaret {

namespace XMLParse {
enum class ValueType : uint8_t {
    Text,
    Bool,
    Int,
    HexInt,
    Int64,
    Double,
    FourCC,
    Color,
    Elapsed,    // the seconds since a reading of ProcessClock()
};
}    // namespace XMLParse

struct Slot {
    std::atomic<uint64_t> value{0};     // of a text: how often it changed
    std::atomic<bool> direct{false};    // a number stored here is the attribute's
    XMLParse::ValueType type = XMLParse::ValueType::Text;
    uint64_t shown = 0;      // what the attribute put here: another number was written by the handle
    uint64_t absent = 0;     // the value while there is no attribute
    Slot* next = nullptr;    // of the same attribute, which guards it

    void ShowAbsent() {
        direct.store(false);
        if (type == XMLParse::ValueType::Text) {
            value.fetch_add(1);
        } else {
            value.store(absent);
        }
    }
};

}    // namespace nolvaret
