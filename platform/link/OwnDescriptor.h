// A descriptor that ends with this process.
#pragma once
#include "platform/link/Descriptor.h"

namespace nolvaret {

// The processes that a client forks get /dev/null under its number. They may outlive this one, and then its locks would
// stay taken, and its peers would wait for it.
class OwnDescriptor {
public:
    explicit OwnDescriptor(Descriptor descriptor);
    ~OwnDescriptor();
    OwnDescriptor(const OwnDescriptor&) = delete;
    OwnDescriptor& operator=(const OwnDescriptor&) = delete;

    int Get() const { return descriptor_.Get(); }
    explicit operator bool() const { return static_cast<bool>(descriptor_); }

private:
    const Descriptor descriptor_;
};

}    // namespace nolvaret
