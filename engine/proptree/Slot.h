// What a bound handle and the attribute that it shows share.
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

// All accesses are sequentially consistent: a handle stores its value and then asks `direct`, the tree clears `direct`
// and then takes the value, so that one of the two sees the other.
struct Slot {
    std::atomic<uint64_t> value{0};     // of a text: how often it changed
    std::atomic<bool> direct{false};    // a number stored here is the attribute's
    XMLParse::ValueType type = XMLParse::ValueType::Text;
    uint64_t absent = 0;    // the value while there is no attribute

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
