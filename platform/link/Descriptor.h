// A file descriptor with an owner.
#pragma once
#include <unistd.h>

#include <utility>

namespace nolvaret {

class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}    // below 0: none
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    // `other` leaves with our old number and closes it, so assigning an empty one closes what was
    // held. A move onto itself keeps the number, which goes to `other` and comes back.
    Descriptor& operator=(Descriptor other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() {
        if (number_ >= 0) close(number_);
    }

    int Get() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_ = -1;
};

}    // namespace nolvaret
