/*
 * Appends values to a body and takes them back in order. Each take passes through Advance, and
 * once one fails, isIntact_ stays false and later ones fail too.
 */
#include "platform/link/Message.h"

namespace nolvaret {

void Message::Append(const void* bytes, size_t size) {
    const auto* first = static_cast<const uint8_t*>(bytes);
    body_.insert(body_.end(), first, first + size);
}

void Message::PutBytes(const void* bytes, size_t size) {
    Put(static_cast<uint32_t>(size));
    Append(bytes, size);
}

const uint8_t* Message::Advance(size_t size) {
    // Subtracted, as a sum could overflow: with 8 of 10 bytes taken, 4 more fail because 4 > 2.
    if (size > body_.size() - taken_) isIntact_ = false;
    if (!isIntact_) return nullptr;
    taken_ += size;
    return body_.data() + (taken_ - size);
}

uint32_t Message::TakeCount() {
    const auto count = Take<uint32_t>();
    if (count > body_.size() - taken_) isIntact_ = false;
    return isIntact_ ? count : 0;
}

std::span<const uint8_t> Message::TakeBytes() {
    const uint32_t size = TakeCount();
    return {Advance(size), size};
}

std::string Message::TakeText() {
    const std::span<const uint8_t> bytes = TakeBytes();
    return {bytes.begin(), bytes.end()};
}

std::u16string Message::TakeText16() {
    const std::span<const uint8_t> bytes = TakeBytes();
    // An odd last byte is dropped: 5 bytes give 2 units.
    std::u16string text(bytes.size() / sizeof(char16_t), 0);
    if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

}    // namespace nolvaret
