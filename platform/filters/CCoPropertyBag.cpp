/*
 * Stores named values in a vector and hands out copies, converted on the way out if the reader
 * asks for another type. Read looks the entry up and passes it through Convert, which gets its
 * numbers from NumberOf. Write copies the value first, then swaps it in for an entry of the same
 * name. Both touch the vector only under the lock.
 */
#include "platform/filters/CCoPropertyBag.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <optional>

namespace nolvaret {

namespace {

// A text is copied by its stored length, so zero characters inside it survive. Anything else is
// copied as it stands, and an object gets one more reference for the copy.
Variant Copy(const VARIANT& source) {
    if (source.vt == VT_BSTR) {
        BStr text(std::u16string_view(source.bstrVal, SysStringLen(source.bstrVal)));
        if (!text) throw std::bad_alloc();
        return Variant(std::move(text));
    }
    Variant copy;
    static_cast<VARIANT&>(copy) = source;
    if ((copy.vt == VT_UNKNOWN || copy.vt == VT_DISPATCH) && copy.punkVal) copy.punkVal->AddRef();
    return copy;
}

// The whole text must be a number: "12" gives 12, while "12 px" and an empty text give nothing.
std::optional<double> NumberOf(const VARIANT& value) {
    if (value.vt == VT_I4) return value.lVal;
    if (value.vt == VT_R8) return value.dblVal;
    if (value.vt != VT_BSTR) return std::nullopt;
    const std::string text = ToUtf8(value.bstrVal);
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

// VT_EMPTY asks for the value as it is stored. Past the first line a wanted VT_BSTR can only come
// from a number.
std::optional<Variant> Convert(const VARIANT& value, uint16_t type) {
    if (type == VT_EMPTY || type == value.vt) return Copy(value);
    const std::optional<double> number = NumberOf(value);
    if (!number) return std::nullopt;
    Variant converted;
    if (type == VT_BSTR) {
        char text[32];
        const char* end = value.vt == VT_I4 ? std::to_chars(text, std::end(text), value.lVal).ptr
                                            : std::to_chars(text, std::end(text), value.dblVal).ptr;
        return Variant(BStr(std::string_view(text, static_cast<size_t>(end - text))));
    } else if (type == VT_R8) {
        converted.dblVal = *number;
    } else if (type == VT_I4 && *number >= INT32_MIN && *number <= INT32_MAX) {
        // The range test comes before the cast, and NaN fails it. In the default rounding mode
        // halves go to the even neighbour: 2.5 becomes 2, 3.5 becomes 4.
        converted.lVal = static_cast<int32_t>(std::nearbyint(*number));
    } else {
        return std::nullopt;
    }
    converted.vt = type;
    return converted;
}

}    // namespace

std::vector<CCoPropertyBag::Entry>::iterator CCoPropertyBag::Find(const char16_t* name) {
    return std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) { return entry.name == name; });
}

HRESULT CCoPropertyBag::Read(const char16_t* name, VARIANT* value, IErrorLog*) {
    if (!name || !value) return E_POINTER;
    return ComCall([&] {
        Hold hold(lock_);
        const auto entry = Find(name);
        if (entry == entries_.end()) return E_INVALIDARG;
        std::optional<Variant> converted = Convert(entry->value, value->vt);
        if (!converted) return E_FAIL;
        *value = std::exchange(static_cast<VARIANT&>(*converted), VARIANT{});
        return S_OK;
    });
}

HRESULT CCoPropertyBag::Write(const char16_t* name, const VARIANT* value) {
    if (!name || !value) return E_POINTER;
    return ComCall([&] {
        Entry entry{name, Copy(*value)};
        Variant former;    // an object goes with the lock free
        Hold hold(lock_);
        if (const auto old = Find(name); old != entries_.end()) {
            former = std::move(old->value);
            // Erasing keeps the vector's capacity, so the push_back of a replacement needs no new
            // memory that could fail.
            entries_.erase(old);
        }
        entries_.push_back(std::move(entry));
        return S_OK;
    });
}

}    // namespace nolvaret
