// What an item has played since it was seeked last.
#pragma once
#include <cstdint>
#include <memory>

#include "playlist/CCoZItem.h"

namespace nolvaret {

// Taken when an end or a break is told, to see at the step that follows whether that still holds. Any thread may call.
class Stretch {
public:
    Stretch() = default;
    explicit Stretch(const ComPtr<CCoZItem>& item);
    // Also when it has ended since, or was stopped behind its end.
    bool operator==(const Stretch& other) const { return record_ == other.record_ && seeks_ == other.seeks_; }
    bool IsOf(const ComPtr<CCoZItem>& item) const { return item && record_ == item->Record(); }

    // The item was seeked and plays from there, or had ended and plays something else now; one that was turned round
    // there still ends. A seek to its very end may be counted only after that has been told.
    bool IsOver() const;

private:
    std::shared_ptr<ObjectRecord> record_;
    uint64_t seeks_ = 0;
    uint64_t ended_ = 0;    // as its object counts; 0: it hadn't ended
    bool isBackwards_ = false;
};

}    // namespace nolvaret
