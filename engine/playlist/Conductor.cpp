#include "playlist/Conductor.h"

#include <chrono>
#include <utility>

#include "packer/IZPackerImpl.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

bool Conductor::Entry::IsOver() const { return record && seeks != record->seeks; }

HRESULT Conductor::Tell(Fact fact, IUnknown* source, Step step) {
    if (list_.locks.IsInStep()) return step();
    const std::shared_ptr<Shared> shared = shared_;
    const std::shared_ptr<Entry> entry = Put(fact, source, std::move(step));
    Hold hold(shared->lock);
    while (!entry->answer) {
        shared->answered.wait_for(hold, std::chrono::milliseconds(1));
        if (entry->answer) break;
        if (IsDeliveryAwaited() || list_.owner.Output().IsStopping()) return entry->isConfirmed ? S_OK : E_ABORT;
    }
    return *entry->answer;
}

void Conductor::TellOnly(Fact fact, IUnknown* source, Step step) { Put(fact, source, std::move(step)); }

std::shared_ptr<Conductor::Entry> Conductor::Put(Fact fact, IUnknown* source, Step step) {
    const ItemList::Item playing = list_.GetPlayingItem(true);
    const std::shared_ptr<ObjectRecord> record = playing ? playing->Record() : nullptr;
    const uint64_t seeks = record ? record->seeks.load() : 0;
    auto isKnown = [&](const std::shared_ptr<Entry>& known) {
        return known && known->fact == fact && known->record == record && known->seeks == seeks &&
               IsSameObject(known->source.Get(), source);
    };
    Hold hold(shared_->lock);
    if (isKnown(shared_->taken)) return shared_->taken;
    for (const std::shared_ptr<Entry>& known : shared_->facts)
        if (isKnown(known)) return known;
    auto entry = std::make_shared<Entry>(Entry{fact, ComPtr<IUnknown>(source), record, seeks, std::move(step)});
    shared_->facts.push_back(entry);
    if (!std::exchange(shared_->runs, true)) QueueWork(list_.UnlessGone([this] { Run(); }));
    return entry;
}

void Conductor::Run() {
    HRESULT answer = S_OK;
    while (const std::shared_ptr<Entry> entry = shared_->TakeNext(answer))
        answer = entry->IsOver() ? E_ABORT : ComCall(entry->step);
}

void Conductor::Confirm() {
    Hold hold(shared_->lock);
    if (shared_->taken) shared_->taken->isConfirmed = true;
}

void Conductor::Forget() {
    std::deque<std::shared_ptr<Entry>> lapsed;    // last references go with the lock free
    Hold hold(shared_->lock);
    std::swap(lapsed, shared_->facts);
    for (const std::shared_ptr<Entry>& entry : lapsed) entry->answer = E_ABORT;
    shared_->answered.notify_all();
}

// Also answers the fact that was taken before.
std::shared_ptr<Conductor::Entry> Conductor::Shared::TakeNext(HRESULT answer) {
    std::shared_ptr<Entry> before;
    Hold hold(lock);
    if ((before = std::exchange(taken, nullptr))) {
        before->answer = answer;
        answered.notify_all();
    }
    runs = !facts.empty();
    if (!runs) return nullptr;
    taken = facts.front();
    facts.pop_front();
    return taken;
}

}    // namespace nolvaret
