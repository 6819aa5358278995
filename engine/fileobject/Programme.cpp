#include "fileobject/Programme.h"

#include <algorithm>
#include <utility>

#include "proptree/Merge.h"

namespace nolvaret {
namespace {

bool IsQueued(const WaitingTarget& target) { return !target.interruptedAt; }

}    // namespace

std::optional<WaitingTarget> Programme::Next() const {
    Hold hold(lock_);
    return waiting_.empty() ? std::nullopt : std::optional(waiting_.front());
}

std::optional<WaitingTarget> Programme::Own() const {
    Hold hold(lock_);
    const auto queued = std::ranges::find_if(waiting_, IsQueued);
    return queued == waiting_.begin() ? std::nullopt : std::optional(*std::prev(queued));
}

bool Programme::IsInterrupted() const {
    Hold hold(lock_);
    return !waiting_.empty() && !IsQueued(waiting_.front());
}

bool Programme::HasNext() const {
    Hold hold(lock_);
    return !waiting_.empty();
}

std::vector<WaitingTarget> Programme::Interrupted() const {
    Hold hold(lock_);
    return {waiting_.begin(), std::ranges::find_if(waiting_, IsQueued)};
}

void Programme::Interrupt(WaitingTarget present) {
    Hold hold(lock_);
    waiting_.insert(waiting_.begin(), std::move(present));
}

void Programme::ReplaceEnded(WaitingTarget present) {
    Hold hold(lock_);
    waiting_.insert(waiting_.begin(), std::move(present));
    DropFirst();
}

void Programme::Queue(WaitingTarget target) {
    Hold hold(lock_);
    if (!waiting_.empty() && IsQueued(waiting_.back())) waiting_.pop_back();
    waiting_.push_back(std::move(target));
}

void Programme::SetPlace(const WaitingTarget& target, double position) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->interruptedAt->position = position;
}

void Programme::SetPlace(const WaitingTarget& target, const WaitingTarget::Place& place) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->interruptedAt = place;
}

WaitingTarget* Programme::Find(const WaitingTarget& target) {
    const auto found = std::ranges::find(waiting_, target.file, &WaitingTarget::file);
    return found != waiting_.end() ? &*found : nullptr;
}

void Programme::MarkRenewed(const WaitingTarget& target) {
    Hold hold(lock_);
    if (WaitingTarget* const waits = Find(target)) waits->isRenewed = true;
}

void Programme::MarkAtEnd(uint64_t stretch) {
    Hold hold(lock_);
    for (WaitingTarget& target : waiting_)
        if (target.interruptedAt && target.interruptedAt->stretch == stretch) target.interruptedAt->isAtEnd = true;
}

void Programme::Take(const WaitingTarget& target) {
    Hold hold(lock_);
    if (!waiting_.empty() && waiting_.front().file == target.file) waiting_.erase(waiting_.begin());
}

void Programme::LeaveOut(const WaitingTarget& target) {
    Hold hold(lock_);
    if (!waiting_.empty() && waiting_.front().file == target.file) DropFirst();
}

void Programme::EndInterruptions() {
    Hold hold(lock_);
    while (waiting_.size() > 1 && !IsQueued(waiting_[1])) DropFirst();
}

// Each has kept only what its own interruption has changed: the one behind it brings back the rest.
void Programme::DropFirst() {
    if (waiting_.size() > 1 && !IsQueued(waiting_[1])) {
        const XMLParse::XMLNodePtr settings = XMLParse::CreateNode("file");
        XMLParse::MergeNodes(waiting_[1].settings, settings, false, eZUT_Update);
        XMLParse::MergeAttributes(waiting_[0].settings, settings, eZUT_AddNew, kOfTheObject);
        waiting_[1].settings = settings;
    }
    waiting_.erase(waiting_.begin());
}

std::optional<WaitingTarget> Programme::TakeQueued() {
    Hold hold(lock_);
    if (waiting_.empty() || !IsQueued(waiting_.back())) return std::nullopt;
    std::optional<WaitingTarget> queued = std::move(waiting_.back());
    waiting_.pop_back();
    return queued;
}

void Programme::Clear() {
    Hold hold(lock_);
    waiting_.clear();
}

}    // namespace nolvaret
