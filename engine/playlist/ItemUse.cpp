#include "playlist/ItemUse.h"

namespace nolvaret {

bool ItemUse::Begin(bool closeWaitsForUs) {
    Hold hold(lock_);
    while (closing_) {
        if (closeWaitsForUs) return false;
        closed_.wait(hold);
    }
    ++users_;
    return true;
}

void ItemUse::End() {
    Hold hold(lock_);
    --users_;
}

bool ItemUse::BeginClose() {
    Hold hold(lock_);
    if (users_ > 0 || closing_) return false;
    closing_ = true;
    return true;
}

void ItemUse::EndClose() {
    Hold hold(lock_);
    closing_ = false;
    closed_.notify_all();
}

}    // namespace nolvaret
