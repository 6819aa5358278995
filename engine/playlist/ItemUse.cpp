/*
 * Keeps use and closing of an item apart: users are counted, and a nonzero plan number marks a
 * closing, which starters wait out or call off.
 */
#include "playlist/ItemUse.h"

#include <chrono>

#include "playlist/History.h"

namespace nolvaret {

bool ItemUse::Begin(bool hasFrame) {
    const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    Hold hold(lock_);
    while (plan_ != 0) {
        if (closer_ == std::this_thread::get_id()) return false;
        if (!hasFrame) {
            closed_.wait(hold);
        } else if (closer_ == std::thread::id()) {
            // Whoever planned it still holds the old number, so BeginClose refuses it.
            plan_ = 0;
            closed_.notify_all();
        } else if (closed_.wait_until(hold, latest) == std::cv_status::timeout) {
            // This caller isn't counted in users_, so no End may follow.
            return false;
        }
    }
    ++users_;
    return true;
}

void ItemUse::End() {
    Hold hold(lock_);
    --users_;
}

uint64_t ItemUse::PlanClose() {
    Hold hold(lock_);
    if (users_ > 0 || plan_ != 0) return 0;
    // EndClose leaves the last closer here, and Begin on that thread would fail instead of
    // waiting.
    closer_ = {};
    return plan_ = History::Now();
}

bool ItemUse::BeginClose(uint64_t plan) {
    Hold hold(lock_);
    if (plan != plan_) return false;
    closer_ = std::this_thread::get_id();
    return true;
}

void ItemUse::EndClose(uint64_t plan) {
    Hold hold(lock_);
    // A plan called off meanwhile must not end a newer one.
    if (plan != plan_) return;
    plan_ = 0;
    closed_.notify_all();
}

bool ItemUse::IsClosing() {
    Hold hold(lock_);
    return plan_ != 0 && closer_ != std::this_thread::get_id();
}

}    // namespace nolvaret
