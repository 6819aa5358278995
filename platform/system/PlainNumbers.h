// For FFmpeg, which reads numbers as the client's user interface writes them, perhaps with a decimal comma.
#pragma once
#include <locale.h>

namespace nolvaret {

// While it lives, the calling thread knows numbers only with a decimal point.
class PlainNumbers {
public:
    PlainNumbers() : before_(uselocale(Plain())) {}
    ~PlainNumbers() { uselocale(before_); }
    PlainNumbers(const PlainNumbers&) = delete;
    PlainNumbers& operator=(const PlainNumbers&) = delete;

private:
    static locale_t Plain() {
        static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
        return plain;
    }

    const locale_t before_;
};

}    // namespace nolvaret
