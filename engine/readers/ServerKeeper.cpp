#include "readers/ServerKeeper.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <thread>

#include "platform/system/ComCall.h"
#include "platform/system/File.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr int kMostLaunches = 8;
constexpr int kMostOpenings = 50;    // what FFmpeg leaks or spoils goes with the process
constexpr auto kReadyWait = 10s, kRestAfterFailure = 10s, kIdleLife = 2s, kStopWait = 1s;
constexpr auto kRestInLack = 50ms, kLongestLack = 500ms;    // of threads, descriptors or memory
constexpr auto kAskEvery = 50ms;                            // who waits for a server may give up
constexpr auto kLookAtProcesses =
    100ms;    // no descriptor tells that a process was stopped, or that its tracer has let go

// The first touch of fresh memory is a third of an opening. So a server has one heap in huge pages, and keeps what is
// freed for the next decoder. The C library takes these settings only from the environment.
constexpr const char* kHeapSettings =
    "GLIBC_TUNABLES=glibc.malloc.hugetlb=1:glibc.malloc.arena_max=1:glibc.malloc.top_pad=0x400000:"
    "glibc.malloc.mmap_threshold=0x2000000:glibc.malloc.trim_threshold=0x4000000";

// Waiting for a stopped one would cost the whole limit.
bool IsLost(const ServerProcess& server) { return server.process.HasEnded() || server.process.IsStopped(); }

}    // namespace

ServerKeeper::ServerKeeper(std::string program, std::vector<std::string> arguments)
    : program_(std::move(program)), arguments_(std::move(arguments)) {}

// ---- Lending ----

ServerLease ServerKeeper::Lend(std::chrono::milliseconds timeout, bool unused, const std::function<bool()>& givesUp) {
    const Clock::time_point asked = Clock::now();
    Hold hold(lock_);
    Entry* entry = FindIdle(unused);
    if (!entry) {
        ++waiting_;
        waitingForUnused_ += unused;
        Clock::time_point lackedNothing = asked;
        while (!(entry = FindIdle(unused)) && !givesUp() && Clock::now() >= noStartsUntil_) {
            Wake();
            if (!isLacking_ || Count(State::Starting) > 0) lackedNothing = Clock::now();
            if (Clock::now() >= lackedNothing + kLongestLack) break;
            const Clock::time_point deadline = std::max(asked, lastReady_) + timeout;    // its turn may come later
            if (Clock::now() < deadline)
                changed_.wait_until(hold, std::min(deadline, Clock::now() + kAskEvery));
            else
                NoteFailure(true);
        }
        --waiting_;
        waitingForUnused_ -= unused;
        if (!entry) return nullptr;
    }
    entry->state = State::Lent;
    ++entry->server->openings;
    entry->server->isFitForMore = false;
    const std::shared_ptr<ServerProcess> server = entry->server;
    if (NeedsAnother()) Wake();    // the spare
    hold.unlock();
    return MakeLease(server);
}

// The one that served last has its memory at hand.
ServerKeeper::Entry* ServerKeeper::FindIdle(bool unused) {
    Entry* best = nullptr;
    const auto rank = [](const Entry& entry) { return std::pair(entry.server->openings > 0, entry.since); };
    for (Entry& entry : entries_) {
        if (entry.state != State::Idle || (unused && entry.server->openings > 0)) continue;
        if ((!best || rank(entry) > rank(*best)) && !IsLost(*entry.server)) best = &entry;
    }
    return best;
}

ServerLease ServerKeeper::MakeLease(const std::shared_ptr<ServerProcess>& server) {
    return {server.get(), [self = shared_from_this(), server](ServerProcess*) { self->TakeBack(*server); }};
}

void ServerKeeper::TakeBack(ServerProcess& server) {
    Hold hold(lock_);
    const auto entry =
        std::find_if(entries_.begin(), entries_.end(), [&](const Entry& e) { return e.server.get() == &server; });
    if (server.isFitForMore && server.openings < kMostOpenings) {
        entry->state = State::Idle;
        entry->since = Clock::now();
        changed_.notify_all();
    } else {
        StopServerProcess(*entry);
    }
    Wake();
}

void ServerKeeper::Wake() {
    if (wake_) {
        eventfd_write(wake_.Get(), 1);
        return;
    }
    wake_ = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    const auto start = [this] {
        std::thread([self = shared_from_this()] { self->Run(); }).detach();
        return S_OK;
    };
    if (wake_ && FAILED(ComCall(start))) wake_ = Descriptor();
    isLacking_ = !wake_;
}

// ---- The keeper's thread ----

void ServerKeeper::Run() {
    BeginThread("server keeper");
    Hold hold(lock_);
    while (!entries_.empty() || waiting_ > 0) {
        // Whatever goes wrong, the thread must stay: its servers would end with it.
        ComCall([this]() NO_THREAD_SAFETY_ANALYSIS {
            Round();
            return S_OK;
        });
    }
    wake_ = Descriptor();
}

void ServerKeeper::Round() {
    const Entry* spare = Spare();
    for (Entry& entry : entries_) Look(entry, spare);
    entries_.remove_if([](const Entry& entry) {
        // A lent one is reaped too, and stays until it comes back.
        return entry.server->process.Reap() && entry.state != State::Lent && entry.state != State::Starting;
    });
    if (!NeedsAnother()) return Sleep();
    lock_.unlock();
    std::shared_ptr<ServerProcess> started;
    const HRESULT hr = StartServerProcess(&started);
    const bool isLacking = hr == E_OUTOFMEMORY;
    if (isLacking) std::this_thread::sleep_for(kRestInLack);
    lock_.lock();
    isLacking_ = isLacking;
    if (SUCCEEDED(hr))
        entries_.push_back({std::move(started)});
    else if (!isLacking)
        NoteFailure(false);
}

void ServerKeeper::Look(Entry& entry, const Entry* spare) {
    const Clock::duration age = Clock::now() - entry.since;
    if (entry.state == State::Starting) {
        LookForGreeting(entry);
    } else if (entry.state == State::Idle && ((&entry != spare && age >= kIdleLife) || IsLost(*entry.server))) {
        StopServerProcess(entry);
    } else if (entry.state == State::Ending && age >= kStopWait) {
        entry.server->process.Kill();
        entry.state = State::Killed;
    }
}

void ServerKeeper::LookForGreeting(Entry& entry) {
    Message message;
    const Link::Received received = entry.server->link.Receive(&message, 0ms);
    const bool isLate = Clock::now() - entry.since >= kReadyWait;
    if (received == Link::Received::Message && IsGreeting(message)) {
        entry.state = State::Idle;
        lastReady_ = entry.since = Clock::now();
        failures_ = 0;
        changed_.notify_all();
    } else if (received != Link::Received::Nothing || isLate || IsLost(*entry.server)) {
        StopServerProcess(entry);
        NoteFailure(isLate);
    }
}

bool ServerKeeper::NeedsAnother() {
    if (Clock::now() < noStartsUntil_) return false;
    const size_t starting = Count(State::Starting);
    // Lists that switch together all open their next items at once, which would starve the decoders on air.
    if (starting >= std::max(1u, std::thread::hardware_concurrency() / 4)) return false;
    const auto unused = size_t(std::count_if(entries_.begin(), entries_.end(), [](const Entry& entry) {
        return entry.state == State::Idle && entry.server->openings == 0;
    }));
    const size_t spares = Count(State::Lent) > 0 ? 1 : 0;
    return starting + Count(State::Idle) < waiting_ + spares || starting + unused < waitingForUnused_;
}

HRESULT ServerKeeper::StartServerProcess(std::shared_ptr<ServerProcess>* server) {
    return ComCall([&] {
        Descriptor ours, theirs;
        if (!Link::MakePair(&ours, &theirs)) return ResultOfErrno(errno);
        *server = std::make_shared<ServerProcess>(std::move(ours));
        (*server)->frames = MakeFrameImporter();
        if (!(*server)->frames) return CO_E_CLASS_CREATE_FAILED;
        return (*server)->process.Start(program_, arguments_, theirs, {kHeapSettings});
    });
}

void ServerKeeper::StopServerProcess(Entry& entry) {
    entry.server->link.Shutdown();
    entry.state = State::Ending;
    entry.since = Clock::now();
}

void ServerKeeper::NoteFailure(bool endsRound) {
    const size_t openings = std::max<size_t>(waiting_, 1);    // each has its own launches
    if (size_t(++failures_) < kMostLaunches * openings && !endsRound) return;
    failures_ = 0;
    noStartsUntil_ = Clock::now() + kRestAfterFailure;
    for (Entry& entry : entries_)
        if (entry.state == State::Starting) StopServerProcess(entry);
    changed_.notify_all();
    Wake();
}

// Until a server says something, ends or is due, or the wishes change.
void ServerKeeper::Sleep() {
    if (entries_.empty() && waiting_ == 0) return;
    std::vector<pollfd> watched{{wake_.Get(), POLLIN, 0}};
    Clock::time_point due = Clock::now() + kRestAfterFailure;
    const Entry* spare = Spare();
    for (const Entry& entry : entries_) {
        const ChildProcess& process = entry.server->process;
        if (!process.HasEnded())
            watched.push_back({process.EndDescriptor(), POLLIN, 0});
        else if (entry.state != State::Lent || !process.Reap())
            due = std::min(due, Clock::now() + kLookAtProcesses);
        if (entry.state == State::Starting) {
            watched.push_back({entry.server->link.Socket(), POLLIN, 0});
            due = std::min(due, Clock::now() + kLookAtProcesses);
        }
        if (entry.state == State::Idle && &entry != spare) due = std::min(due, entry.since + kIdleLife);
        if (entry.state == State::Ending) due = std::min(due, entry.since + kStopWait);
    }
    const auto wait = std::max(0ms, std::chrono::ceil<std::chrono::milliseconds>(due - Clock::now()));
    lock_.unlock();
    poll(watched.data(), watched.size(), static_cast<int>(wait.count()));
    eventfd_t ignored;
    eventfd_read(watched[0].fd, &ignored);
    lock_.lock();
}

// The idle one that stays however long it waits: an unused one, which holds no memory of an earlier file.
const ServerKeeper::Entry* ServerKeeper::Spare() { return Count(State::Lent) > 0 ? FindIdle(true) : nullptr; }

size_t ServerKeeper::Count(State state) {
    return size_t(std::count_if(entries_.begin(), entries_.end(), [&](const Entry& e) { return e.state == state; }));
}

}    // namespace nolvaret
