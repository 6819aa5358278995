#include "family/decoder/FilmFragments.h"

#include <algorithm>

namespace nolvaret {
namespace {

constexpr size_t kBoxHeadBytes = 16;

uint64_t ReadNumber(std::string_view bytes) {
    uint64_t number = 0;
    for (char byte : bytes) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
}

}    // namespace

bool FilmFragments::HaveCome(FileInput& file) {
    const int64_t size = file.Size();
    bool haveCome = false;
    for (std::string head(kBoxHeadBytes, 0);; before_ = head.substr(4, 4)) {
        // A read at the end would wait for the next one, while the last has come.
        const bool isThere = size - readTo_ >= int64_t{kBoxHeadBytes};
        if (!isThere || file.ReadAt(readTo_, head.data(), kBoxHeadBytes) < int(kBoxHeadBytes)) return haveCome;
        const uint64_t shortLength = ReadNumber(head.substr(0, 4));
        const uint64_t length = shortLength == 1 ? ReadNumber(head.substr(8)) : shortLength;
        if (length < 8 || length > static_cast<uint64_t>(size - readTo_)) return haveCome;
        haveCome |= before_ == "moof";    // its pictures and sounds follow it
        readTo_ += static_cast<int64_t>(length);
    }
}

}    // namespace nolvaret
