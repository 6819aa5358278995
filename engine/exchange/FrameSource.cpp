/*
 * Hands the frames that an object puts to its readers, each with a queue of its own, and lets slow
 * readers hold the object back for a limited time. Put waits for room, queues the frame and wakes
 * the readers; Get finds or makes the reader's queue, waits for a frame and returns a tagged
 * clone. One lock guards the shared state, with one condition for readers and another for the
 * object.
 */
#include "exchange/FrameSource.h"

#include <algorithm>
#include <atomic>
#include <limits>

#include "exchange/ExchangeInterfaces.h"
#include "exchange/ExchangeOptions.h"
#include "exchange/RateControl.h"
#include "foundation/DataTag.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "packer/IZPackerImpl.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

// The lowest number stands for an option that isn't set, so that 0 and negative modes can still be
// chosen.
constexpr int32_t kAsTheCallerSays = std::numeric_limits<int32_t>::min();
enum : int32_t { kForReaders = 1, kForLive = 2, kNotForTheFirst = 4 };    // of "pull_mode.put_wait"

constexpr Undeclared<int32_t> kBuffers{"output.buffers", 3};
constexpr Undeclared<int32_t> kPutWait{"pull_mode.put_wait", kAsTheCallerSays};
constexpr Undeclared<int32_t> kOutputType{"pull_mode.output_type", 0};

// One count for all sources: an input may ask its next source with the id that the old one gave it.
int64_t NextReaderId() {
    static std::atomic<int64_t> last{0};
    return ++last;
}

}    // namespace

FrameSource::FrameSource(PropertyTree& options) {
    buffers_.Bind(options, kBuffers);
    putWait_.Bind(options, kPutWait);
    outputType_.Bind(options, kOutputType);
    lostBeforeDisconnect_.Bind(options, WithoutDeclaring(exchange_options::kLostBeforeDisconnect));
    waitTillGet_.Bind(options, WithoutDeclaring(exchange_options::kWaitTillGet));
}

HRESULT FrameSource::Get(int64_t* reader, const Request& request, ComPtr<IZFFrame>* frame) {
    if (request.flags == eFGT_Remove) return Remove(reader ? *reader : 0);
    ReaderQueue::Taken taken;
    ZClock clock;
    int64_t waited, sincePut, pace;
    {
        Hold hold(lock_);
        int64_t& number = reader ? *reader : defaultReader_;
        std::shared_ptr<ReaderQueue> queue = FindOrAdd(&number, request);
        if (!queue) return Z_E_NOT_FOUND;
        const bool followsPace = request.flags & kFollowsPace;
        // A reader may become a player, or stop being one, with any call. One that becomes it
        // while no player is on air gets the kept first frame, which was put before it came.
        if (std::exchange(queue->followsPace, followsPace) != followsPace) {
            if (followsPace && first_ && !HasPlayerOnAir()) {
                queue->Put(first_);
                queue->turn = Turn::HasFirst;
            }
            TellPlayers();
        }
        if (!frame) {
            // HoldsBack leaves out a player marked so, and the wake-up lets a waiting Put see that
            // before its time is up.
            if (request.flags & kTakesNone) {
                queue->waitedInVain = true;
                queue->awaitedSince.reset();
                room_.notify_all();
            }
            return S_OK;
        }
        // An empty queue after the first frame means that the reader has taken it and asks for
        // more: with a wait it is on air, without one it still stands before its turn.
        if (queue->turn != Turn::New && queue->IsEmpty())
            SetTurn(*queue, request.maxWait != 0 ? Turn::OnAir : Turn::HasFirst);
        // A player that doesn't wait is off air: what came before the end is over at its turn.
        if (request.maxWait == 0 && followsPace && !Serves(*queue)) taken.skipped = queue->TakeAll();
        // The number goes in by value: the wait lets go of the lock, and Remove or Close may set
        // defaultReader_ to 0 meanwhile.
        if (HRESULT hr = WaitForFrame(hold, number, queue, request.maxWait); hr != S_OK) return hr;
        taken = queue->Take(request.flags & eFGT_FlushBuffers);
        waited = clock.GetTime();
        sincePut = sincePut_.GetTime();
        pace = first_ ? kStandsForTurn : hasPace_;
        room_.notify_all();
    }
    // Each reader gets a clone, as the tags and the Break below are its own while the queues share
    // the frame.
    if (HRESULT hr = CloneFrame(taken.frame.Get(), frame->Put(), eZFC_Reference); FAILED(hr)) return hr;
    if (taken.isBreak) {
        Z_TIME time;
        (*frame)->ZFTimeGet(&time);
        time.eFFlags |= eZFF_Break;
        (*frame)->ZFTimeSet(&time);
    }
    (*frame)->ZFDataSet(DataTag("AFPT"), 0, sincePut);
    (*frame)->ZFDataSet(DataTag("WAIT"), 0, waited);
    (*frame)->ZFDataSet(kPaceTag, 0, pace);
    (*frame)->ZFDataSet(kClockTag, 0, !pace);
    return S_OK;
}

void FrameSource::WatchPlayers(std::function<void(bool)> tell) {
    Hold hold(lock_);
    tellPlayers_ = std::move(tell);
    TellPlayers();
}

void FrameSource::TellPlayers() {
    if (tellPlayers_)
        tellPlayers_(std::any_of(readers_.begin(), readers_.end(), [](const auto& reader) {
            return reader.second->followsPace && reader.second->turn != Turn::HasFirst;
        }));
}

void FrameSource::SetTurn(ReaderQueue& queue, Turn turn) {
    if (std::exchange(queue.turn, turn) != turn && queue.followsPace) TellPlayers();
}

bool FrameSource::HasPlayerOnAir() const {
    return std::ranges::any_of(
        readers_, [](const auto& reader) { return reader.second->followsPace && reader.second->turn == Turn::OnAir; });
}

std::shared_ptr<ReaderQueue> FrameSource::FindOrAdd(int64_t* reader, const Request& request) {
    if (auto found = readers_.find(*reader); found != readers_.end()) return found->second;
    // An unknown number is refused, so a removed reader doesn't come back to life. Only 0, or the
    // default reader, makes a new one.
    if (*reader != 0 && reader != &defaultReader_) return nullptr;
    bool sync = request.flags & eFGT_Sync;
    // The caller's number goes first, then 1 for eFGT_Sync, then the option, where 0 is raised to
    // 1.
    int buffers = request.buffers > 0 ? request.buffers : sync ? 1 : std::max(buffers_.Get(), 1);
    auto queue = std::make_shared<ReaderQueue>(buffers, sync);
    *reader = NextReaderId();
    readers_.emplace(*reader, queue);
    // A reader that joins after a flush waits for frames and doesn't get E_ABORT at once.
    aborted_ = false;
    room_.notify_all();
    return queue;
}

HRESULT FrameSource::WaitForFrame(Hold& hold, int64_t reader, const std::shared_ptr<ReaderQueue>& queue,
                                  int64_t maxWait) {
    // With a wait of 0 the time is up at once: the checks below run one time and end with
    // Z_E_TIMEOUT if nothing is there.
    auto until = std::chrono::steady_clock::now() + ToDuration(maxWait < 0 ? kSecond : maxWait);
    for (;;) {
        // The order counts. What is queued comes before the states of the source, so frames from
        // before a flush are still read. The number is looked up in each round, as the reader may
        // be removed during the wait.
        if (queue->TakeEnd()) return Z_E_END_OF_MEDIA;
        if (!queue->IsEmpty()) return S_OK;
        if (!Serves(*queue)) return Z_E_END_OF_MEDIA;
        if (aborted_ || !readers_.contains(reader)) return E_ABORT;
        if (ended_) return Z_E_END_OF_MEDIA;
        if (std::chrono::steady_clock::now() >= until) return Z_E_TIMEOUT;
        frames_.wait_until(hold, until);
    }
}

HRESULT FrameSource::Remove(int64_t reader) {
    std::shared_ptr<ReaderQueue> removed;    // its frames go with the lock free
    Hold hold(lock_);
    // Numbers begin at 1, so without a default reader the 0 finds nothing.
    auto found = readers_.find(reader ? reader : defaultReader_);
    if (found == readers_.end()) return Z_E_NOT_FOUND;
    if (found->first == defaultReader_) defaultReader_ = 0;
    removed = std::move(found->second);
    readers_.erase(found);
    TellPlayers();
    frames_.notify_all();
    room_.notify_all();
    return S_FALSE;
}

HRESULT FrameSource::Put(IUnknown* object, Wait wait, bool hasPace, const std::function<bool()>& pushes) {
    ComPtr<IZFFrame> frame = QueryFor<IZFFrame>(object);
    Z_TIME time{};
    if (frame) frame->ZFTimeGet(&time);
    // Locals are destroyed in reverse order, so this has to be declared before hold.
    std::vector<ComPtr<IZFFrame>> lost;    // released after the lock
    Hold hold(lock_);
    // A frame that begins a stretch lifts a flush or an end. Until then, or until a new reader
    // comes after a flush, frames of the old stretch are turned away.
    if (StartsStretch(time.eFFlags))
        aborted_ = ended_ = false;
    else if (aborted_ || ended_)
        return EXCHANGE_E_CLOSED;
    hasPace_ = hasPace;
    // Each Put replaces the kept first frame, and one with another kind of wait just drops it, so
    // a late player can't get a frame that is past.
    lost.push_back(std::exchange(first_, wait == Wait::ForPlayer ? frame : nullptr));
    WaitForReaders(hold, time, wait, pushes);
    if (aborted_) return EXCHANGE_E_CLOSED;    // it would take the place of one that still counts
    sincePut_.SetTime(0);
    // A player may be half a frame late. While one is later than that, the others go on a little slower than by the
    // clock, so that it catches up.
    const int64_t length = std::max<int64_t>(time.rtEndTime - time.rtStartTime, 0);
    const auto now = std::chrono::steady_clock::now();
    // If this frame goes out before the last limit, the next may be half a length late: 40 ms give
    // 60 ms. At or past the limit only a fiftieth is added, which gives 40.8 ms.
    latest_ = now + ToDuration(length + length / (now < latest_ ? 2 : 50));
    if (readers_.empty()) return S_FALSE;
    if (!frame) return S_OK;
    for (auto& [number, queue] : readers_) {
        if (!Serves(*queue)) continue;
        std::ranges::move(queue->Put(frame), std::back_inserter(lost));
        if (queue->turn == Turn::New) SetTurn(*queue, Turn::HasFirst);
    }
    frames_.notify_all();
    return S_OK;
}

bool FrameSource::HasPlayers() {
    Hold hold(lock_);
    return std::ranges::any_of(readers_, [](const auto& reader) { return reader.second->followsPace; });
}

// The rule of WaitForReaders without its look at free room: a reader that has lost as many frames
// as the patience allows no longer counts.
bool FrameSource::IsPaced() {
    const int32_t patience = lostBeforeDisconnect_.Get();
    Hold hold(lock_);
    return std::ranges::any_of(readers_, [&](const auto& reader) REQUIRES(lock_) {
        return HoldsBack(*reader.second) && reader.second->Lost() < patience;
    });
}

void FrameSource::WaitForReaders(Hold& hold, const Z_TIME& time, Wait wait, const std::function<bool()>& pushes) {
    // The option, once set, overrules the caller. Otherwise ForSync becomes 4, ForReceiver and
    // ForReader become 1, the rest 0.
    int32_t mode = putWait_.Get();
    if (mode == kAsTheCallerSays)
        mode = wait <= Wait::ForPlayer ? 0 : wait == Wait::ForSync ? kNotForTheFirst : kForReaders;
    bool live = time.eFFlags & eZFF_Live, pause = IsPauseRepeat(time.eFFlags);
    if (live && outputType_.Get() > 1) mode |= kForLive;
    // Mode 1 alone doesn't hold live frames back; with an output type above 1 it has become 3 and
    // goes on.
    if (live && mode <= 1) return;
    int32_t patience = lostBeforeDisconnect_.Get();
    if (patience <= 0 && mode <= 0) return;

    // Lost frames use up the patience: with a limit of 3 a full reader is waited for while it has
    // lost 0, 1 or 2. In a pause the count doesn't matter.
    auto isAwaited = [&](const auto& reader) REQUIRES(lock_) {
        const ReaderQueue& queue = *reader.second;
        return HoldsBack(queue) && queue.IsFull() && (queue.Lost() < patience || pause);
    };
    if (std::ranges::any_of(readers_, isAwaited)) {
        // For a frame of 40 ms this is 26.7 ms; a mode above 0 adds the option's wait, so 100
        // there makes 126.7 ms.
        int64_t span = RoundToInt64(static_cast<double>(time.rtEndTime - time.rtStartTime) * 2 / 3);
        if (mode > 0) span += waitTillGet_.Get() * kMillisecond;
        const auto patient = ToDuration(std::max<int64_t>(span, 0));
        for (auto& [number, queue] : readers_)    // a player is waited for only so long in all
            if (!queue->followsPace) queue->awaitedSince.reset();
        while (!aborted_ && !stopped_) {
            const auto now = std::chrono::steady_clock::now();
            auto until = now;
            for (const auto& reader : readers_) {
                if (!isAwaited(reader)) continue;
                ReaderQueue& queue = *reader.second;
                if (!queue.awaitedSince) queue.awaitedSince = now;
                const auto end = *queue.awaitedSince + patient;
                // Past its time a player no longer holds back, which takes it out of isAwaited in
                // the next round.
                queue.waitedInVain = now >= end;
                // The reader with the most time left decides. One with spare room is waited for no
                // longer than latest_, so that the frame goes out nearly on time.
                until = std::max(until, queue.HasSpareRoom() ? std::min(end, latest_) : end);
            }
            // True when no full reader is left, or none of them has time left.
            if (until == now) return;
            room_.wait_until(hold, until);
        }
    } else if (mode > 0 && !live && !(mode & kNotForTheFirst)) {
        auto mayGoOut = [&]() REQUIRES(lock_) {
            return !readers_.empty() || (wait == Wait::ForReceiver && pushes && pushes());
        };
        // Each sleep is short, as the answer of pushes may change without a signal on room_.
        while (!mayGoOut() && !aborted_ && !ended_ && !stopped_ && !IsDeliveryRecalled())
            room_.wait_for(hold, RateControl::kLook);
    }
}

// What follows has a first frame of its own, for which the object waits again.
void FrameSource::ForgetFirst() {
    // The turns are set directly, so the watcher is told once for all of them.
    for (auto& [number, queue] : readers_)
        if (queue->turn == Turn::HasFirst) queue->turn = Turn::New;
    TellPlayers();
}

void FrameSource::Flush() {
    ReaderQueue::Frame first;    // released after the lock
    Hold hold(lock_);
    std::swap(first, first_);
    ForgetFirst();
    // This ends a wait in Put too, which then returns EXCHANGE_E_CLOSED and doesn't queue its
    // frame behind the old ones.
    aborted_ = true;
    ended_ = false;
    frames_.notify_all();
    room_.notify_all();
}

void FrameSource::End() {
    Hold hold(lock_);
    ended_ = true;
    // The mark in each queue keeps the end behind the frames already there, while ended_ tells
    // readers that join later.
    for (auto& [number, queue] : readers_) queue->PutEnd();
    ForgetFirst();
    frames_.notify_all();
    room_.notify_all();
}

void FrameSource::SetOver(bool isOver) {
    Hold hold(lock_);
    isOver_ = isOver;
    frames_.notify_all();
}

void FrameSource::Stop() {
    Hold hold(lock_);
    // Only waits are cut short: a Put still queues its frame while this is set.
    stopped_ = true;
    room_.notify_all();
}

void FrameSource::Wake() {
    Hold hold(lock_);
    room_.notify_all();
}

void FrameSource::Start() {
    Hold hold(lock_);
    stopped_ = false;
}

void FrameSource::Close() {
    ReaderQueue::Frame first;    // released after the lock
    Readers readers;
    Hold hold(lock_);
    aborted_ = stopped_ = true;
    std::swap(readers, readers_);
    std::swap(first, first_);
    // The table is empty by now, so the watcher hears false. A reader still waiting in Get holds
    // its queue by a pointer of its own.
    TellPlayers();
    defaultReader_ = 0;
    frames_.notify_all();
    room_.notify_all();
}

}    // namespace nolvaret
