// How many file objects there are in this process. A client reads the numbers in the side data of the frame factory.
#pragma once
#include <atomic>

namespace nolvaret {

// A member of the object, which is counted at most once in each number.
class ObjectCounts {
public:
    ObjectCounts();
    ~ObjectCounts();
    ObjectCounts(const ObjectCounts&) = delete;
    ObjectCounts& operator=(const ObjectCounts&) = delete;

    void SetOpen(bool open);    // started and not yet closed

private:
    std::atomic<bool> open_{false};
};

}    // namespace nolvaret
