// The stream that a client brings to IPersistStream.
#pragma once
#include <string>

#include "platform/com/Object.h"
#include "platform/com/Stream.h"

namespace nolvaret {

// Empty at first. It can't be positioned outside its bytes.
class MemoryStream final : public ComObject<MemoryStream, IStream> {
public:
    using Exposes = Interfaces<IStream>;

    // At the end it reads 0 bytes and still answers S_OK, so a caller must look at the count.
    HRESULT Read(void* bytes, uint32_t count, uint32_t* read) override {
        if (!bytes) return E_POINTER;
        const size_t copied = bytes_.copy(static_cast<char*>(bytes), count, position_);
        position_ += copied;
        if (read) *read = static_cast<uint32_t>(copied);
        return S_OK;
    }

    // Overwrites what is there and grows past the end: four bytes at position 8 of 10 make it 12
    // long.
    HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) override {
        if (!bytes) return E_POINTER;
        return ComCall([&] {
            bytes_.replace(position_, count, static_cast<const char*>(bytes), count);
            position_ += count;
            if (written) *written = count;
            return S_OK;
        });
    }

    // Both limits are compared before anything is added, so a huge move can't overflow. In 10
    // bytes at position 4, moves of -4 to 6 from there are accepted; a refused one leaves the
    // position alone.
    HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) override {
        const auto from = static_cast<int64_t>(origin == kStart ? 0 : origin == kCurrent ? position_ : bytes_.size());
        if (origin > kEnd || move < -from || move > std::ssize(bytes_) - from) return E_INVALIDARG;
        position_ = static_cast<size_t>(from + move);
        if (position) *position = position_;
        return S_OK;
    }

private:
    std::string bytes_;
    // At most bytes_.size(), or copy and replace would throw.
    size_t position_ = 0;
};

}    // namespace nolvaret
