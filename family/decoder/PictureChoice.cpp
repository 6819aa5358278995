/*
 * Holds two stream indexes, the pictures shown and those to come, and decides how a new wish can
 * be met. WayTo only judges; Open, Await and Take change the state, and Join turns the coming
 * pictures into the shown ones.
 */
#include "family/decoder/PictureChoice.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace nolvaret {

int PictureChoice::Find(const Wish& wish) const {
    const std::vector<int>& pictures = info_->Program(wish.program).pictures;
    if (wish.pictures < 0 || pictures.empty()) return -1;
    // A number past the last one means the last: with 2 pictures, wish 5 finds the second.
    return pictures[std::min(wish.pictures, static_cast<int>(pictures.size()) - 1)];
}

void PictureChoice::Open(std::shared_ptr<const MediaInfo> info, const Wish& wish) {
    *this = {};
    info_ = std::move(info);
    program_ = wish.program;
    shown_ = Find(wish);
}

// The streams of a feed lie side by side: those that play go on until others join in. Another program may be silent.
PictureChoice::Way PictureChoice::WayTo(const Wish& wish, const std::function<int64_t(int)>& endOf) const {
    const bool isOther = IsOtherProgram(wish);
    if (info_->bringsSegments && isOther) return Way::Reconnect;
    const int next = Find(wish);
    if (info_->canSeek || !hasBegun_ || next < 0) return Way::OpenAnew;
    if (!isOther || next == shown_) return Way::TakeAtOnce;
    const int64_t end = endOf(next), playing = shown_ < 0 ? kNoTime : endOf(shown_);
    // Both ends must be known, so with nothing shown the answer is OpenAnew.
    const bool isLevel = end != kNoTime && playing != kNoTime && std::abs(end - playing) < kSecond;
    return isLevel ? Way::AwaitPictures : Way::OpenAnew;
}

void PictureChoice::Await(const Wish& wish) {
    const int next = Find(wish);
    // Wishing for what is shown calls off an earlier wait.
    coming_ = next == shown_ ? -1 : next;
}

void PictureChoice::Take(std::shared_ptr<const MediaInfo> info, const Wish& wish) {
    info_ = std::move(info);
    program_ = wish.program;
    Await(wish);
}

void PictureChoice::TakeLate(std::shared_ptr<const MediaInfo> info, const Wish& wish) {
    info_ = std::move(info);
    program_ = wish.program;
    if (shown_ < 0 && coming_ < 0 && !info_->canSeek) coming_ = Find(wish);
}

void PictureChoice::Lose() {
    // Pictures already awaited go before the lost ones. This must come before shown_ is cleared.
    if (coming_ < 0) coming_ = shown_;
    shown_ = -1;
}

void PictureChoice::Join() { shown_ = std::exchange(coming_, -1); }

void PictureChoice::GiveUp(int streamIndex) {
    if (shown_ == streamIndex) shown_ = -1;
    if (coming_ == streamIndex) coming_ = -1;
}

}    // namespace nolvaret
