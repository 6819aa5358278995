#include <nolvaret/Com.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// The length in bytes stands in the 4 bytes before the text; 8 keep the text aligned for those that pack other data.
constexpr size_t kHead = 8;

uint32_t& ByteLength(BSTR text) { return reinterpret_cast<uint32_t*>(text)[-1]; }

}    // namespace

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) {
    size_t bytes = size_t(length) * sizeof(char16_t);
    if (bytes > UINT32_MAX) return nullptr;
    void* block = std::calloc(1, kHead + bytes + sizeof(char16_t));
    if (!block) return nullptr;
    BSTR copy = reinterpret_cast<BSTR>(static_cast<char*>(block) + kHead);
    ByteLength(copy) = static_cast<uint32_t>(bytes);
    if (text) std::memcpy(copy, text, bytes);
    return copy;
}

BSTR SysAllocString(const char16_t* text) {
    if (!text) return nullptr;
    size_t length = std::char_traits<char16_t>::length(text);
    return length > UINT32_MAX ? nullptr : SysAllocStringLen(text, static_cast<uint32_t>(length));
}

uint32_t SysStringLen(BSTR text) { return text ? ByteLength(text) / sizeof(char16_t) : 0; }

void SysFreeString(BSTR text) {
    if (text) std::free(reinterpret_cast<char*>(text) - kHead);
}
