#include "playlist/ItemCue.h"

namespace nolvaret {

void ItemCue::ToStart(const std::function<void()>& sendThere) {
    Hold hold(lock_);
    if (place_ != Anywhere) return;
    sendThere();
    place_ = AtStart;
}

void ItemCue::IsAtStart() {
    Hold hold(lock_);
    if (place_ == Anywhere) place_ = AtStart;
}

void ItemCue::HasMoved() {
    Hold hold(lock_);
    if (place_ == AtStart) place_ = Anywhere;
}

void ItemCue::GoesOnAir() {
    Hold hold(lock_);
    place_ = OnAir;
}

void ItemCue::LeavesAir() {
    Hold hold(lock_);
    place_ = Anywhere;
}

}    // namespace nolvaret
