#include "playlist/ItemCue.h"

namespace nolvaret {

void ItemCue::MoveTo(Place place) {
    place_ = place;
    ++changes_;
}

uint64_t ItemCue::Changes() {
    Hold hold(lock_);
    return changes_;
}

bool ItemCue::ToStart(const std::function<void()>& sendThere) {
    Hold hold(lock_);
    if (place_ != Anywhere) return place_ == AtStart;
    sendThere();
    MoveTo(AtStart);
    return true;
}

void ItemCue::MarkAtStart(uint64_t changesBefore) {
    Hold hold(lock_);
    if (place_ == Anywhere && changes_ == changesBefore) MoveTo(AtStart);
}

void ItemCue::MarkMoved() {
    Hold hold(lock_);
    if (place_ != OnAir) MoveTo(Anywhere);
}

void ItemCue::MarkClosed() {
    Hold hold(lock_);
    if (place_ == AtStart) MoveTo(Anywhere);
}

void ItemCue::MarkSeeked() {
    Hold hold(lock_);
    if (place_ != OnAir) MoveTo(Sought);
}

void ItemCue::GoesOnAir() {
    Hold hold(lock_);
    MoveTo(OnAir);
}

void ItemCue::LeavesAir() {
    Hold hold(lock_);
    MoveTo(Anywhere);
}

}    // namespace nolvaret
