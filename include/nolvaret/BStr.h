// A text that a call gives out, and its way to and from UTF-8.
#pragma once
#include <utility>

#include <nolvaret/Com.h>
#include <nolvaret/Text.h>

namespace nolvaret {

class BStr {
public:
    BStr() = default;
    BStr(std::u16string_view text) : text_(SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()))) {}
    BStr(const char16_t* text) : text_(SysAllocString(text)) {}
    BStr(std::string_view utf8) : BStr(std::u16string_view(ToUtf16(utf8))) {}
    BStr(const char* utf8) : BStr(std::string_view(utf8 ? utf8 : "")) {}
    BStr(const BStr& other) : BStr() {
        if (other.text_) text_ = SysAllocStringLen(other.text_, SysStringLen(other.text_));
    }
    BStr(BStr&& other) noexcept : text_(other.Detach()) {}
    ~BStr() { SysFreeString(text_); }
    BStr& operator=(BStr other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }

    // For a call that gives out a text: file->FileNameGet(name.Put())
    BSTR* Put() {
        SysFreeString(std::exchange(text_, nullptr));
        return &text_;
    }
    // Gives the text to the caller, who frees it.
    [[nodiscard]] BSTR Detach() { return std::exchange(text_, nullptr); }

    BSTR Get() const { return text_; }
    operator const char16_t*() const { return text_; }
    std::u16string_view View() const { return {text_ ? text_ : u"", SysStringLen(text_)}; }
    std::string Utf8() const { return ToUtf8(View()); }
    explicit operator bool() const { return text_ != nullptr; }

private:
    BSTR text_ = nullptr;
};

}    // namespace nolvaret
