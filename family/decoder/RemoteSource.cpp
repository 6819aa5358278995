/*
 * Has a server process open and decode media, by messages over a link. Open, Next, WaitForBuffer
 * and Close all go through Ask, which sends a numbered request and takes in status messages until
 * the answer comes. They hold listening_ all that time, while Stop, Interrupt and OptionsChanged
 * take only lock_ and so can speak to the server in the middle of a request. When a request fails,
 * Kill marks the source broken, and later requests fail at once. Open comes first and only once,
 * since it gives the prepared message away.
 */
#include "family/decoder/RemoteSource.h"

#include <fcntl.h>

#include <utility>

#include "family/decoder/MediaMessages.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr auto kLookEvery = 100ms;    // at the limits, while an answer is awaited
constexpr auto kCloseWait = 1s;
constexpr int kMostMessages = 1000;    // messages read between two requests: more than a full socket holds

}    // namespace

// Nothing is sent yet. wasUsed_ is read from the lease before server_ takes it over, which holds
// only while the header declares the two in this order.
RemoteSource::RemoteSource(ServerLease server, std::shared_ptr<const ReaderHost> host, const std::string& target,
                           std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted, bool waitsForGrowth,
                           const LiveEdge::Known& known)
    : host_(std::move(host)),
      options_(std::move(options)),
      wasUsed_(server->openings > 1),
      opening_(MediaMessage::Open),
      server_(std::move(server)) {
    opening_.PutText(target);
    opening_.Put(wanted);
    opening_.PutFlag(waitsForGrowth);
    opening_.Put(known);
    PutOptions(options_->ToList(), opening_);
    // Taken now, so that a later change of the working directory doesn't matter. O_PATH asks for
    // no right to read the directory.
    opening_.descriptor = Descriptor(open(".", O_PATH | O_DIRECTORY | O_CLOEXEC));    // for relative names
}

// ---- Requests ----

HRESULT RemoteSource::Open() {
    Hold hold(listening_);
    Message answer;
    if (!Ask(std::move(opening_), &answer)) return Z_E_PEER_FAILED;
    const auto result = answer.Take<HRESULT>();
    if (answer.IsTakenWhole()) return result;
    Kill();
    return Z_E_PEER_FAILED;
}

ReadStatus RemoteSource::Next(const Steering& steering, ReadyFrame* next) {
    Hold hold(listening_);
    Message request(MediaMessage::Next), answer;
    server_->frames->PutReturns(request);
    PutSteering(steering, request);
    if (!Ask(std::move(request), &answer)) return ReadStatus::End;

    const auto status = answer.Take<ReadStatus>();
    // The number comes from another process and may be none of the enumeration. Only Ok brings a
    // frame; the others must lie behind Ok and not beyond NoMemory, so the order of ReadStatus
    // matters here.
    const bool isValid =
        status == ReadStatus::Ok ? TakeFrame(answer, next) : status > ReadStatus::Ok && status <= ReadStatus::NoMemory;
    // Only a watched host makes this a break; otherwise the caller gets Unreadable as a plain
    // status.
    isUnreadable_ = status == ReadStatus::Unreadable && host_->IsWatched();
    if (isValid && answer.IsTakenWhole() && !isUnreadable_) return status;
    Kill();
    *next = {};
    return ReadStatus::End;
}

bool RemoteSource::TakeFrame(Message& answer, ReadyFrame* next) {
    if (FAILED(server_->frames->TakeFrame(answer, next->frame.Put()))) return false;
    Z_TIME time{};
    next->frame->FrameTimeGet(&time);
    next->start = time.rtStartTime;
    next->end = time.rtEndTime;
    next->isLast = time.eFFlags & eZFF_Last;
    next->isFiller = answer.TakeFlag();
    next->isOld = answer.TakeFlag();
    // A frame without both times counts as nonsense, and Next then kills the server.
    return next->start != kNoTime && next->end != kNoTime;
}

void RemoteSource::WaitForBuffer(int64_t duration) {
    Hold hold(listening_);
    Message request(MediaMessage::Buffer), answer;
    request.Put(duration);
    Ask(std::move(request), &answer);    // a failure shows at the next frame
}

bool RemoteSource::Close() {
    // Sets the time limit before listening_ is waited for, so that a request still under way on
    // another thread gives the lock up.
    Stop();
    ServerLease leaves;    // with the locks free
    Hold listening(listening_);
    if (!server_) return true;
    Message request(MediaMessage::Close), answer;
    server_->frames->PutReturns(request);
    const bool isClosed = Ask(std::move(request), &answer);
    server_->isFitForMore =
        isClosed && answer.TakeFlag() && SUCCEEDED(server_->frames->TakeGiveUp(answer)) && answer.IsTakenWhole();
    Hold hold(lock_);
    // Kill needs only lock_, so it may have struck after the answer was read. Once server_ is
    // swapped out, it finds nothing to kill.
    if (isBroken_) server_->isFitForMore = false;    // killed just now
    leaves.swap(server_);
    return isClosed;
}

bool RemoteSource::Ask(Message request, Message* answer) {
    const uint32_t number = request.number = ++requests_;
    const HRESULT hr = ComCall([&]() NO_THREAD_SAFETY_ANALYSIS {
        return SendRequest(std::move(request)) && AwaitAnswer(number, answer) ? S_OK : E_FAIL;
    });
    // Kill takes lock_ itself and so comes before the Hold.
    if (FAILED(hr)) Kill();
    Hold hold(lock_);
    isAsking_ = false;
    return SUCCEEDED(hr);
}

// What was said before the request is said again behind it.
bool RemoteSource::SendRequest(Message request) {
    if (isBroken_) return false;
    const bool closes = request.Is(MediaMessage::Close);
    // One hold covers the request and what follows it. A Stop on another thread thus either finds
    // isAsking_ set and sends its message, or has left closeBy_ to be seen here; none is lost.
    Hold hold(lock_);
    Tell(std::move(request));
    // A closing request doesn't count as asking, so no Stop or Interrupt is sent behind it from
    // here.
    isAsking_ = !closes;
    hasBegun_ = true;
    if (earlyOptions_) Tell(*std::exchange(earlyOptions_, std::nullopt));
    if (isAsking_ && closeBy_) Tell(Message(MediaMessage::Stop));
    if (isAsking_ && interrupt_) Tell(Message(MediaMessage::Interrupt));
    return true;
}

bool RemoteSource::AwaitAnswer(uint32_t number, Message* answer) {
    for (Clock::time_point lastStep = Clock::now();;) {
        const uint64_t stepsBefore = steps_;
        switch (server_->link.Receive(answer, kLookEvery)) {
            case Link::Received::Ended:
                return false;
            case Link::Received::Nothing:
                // Its end of the link stays open when a forked process has it too.
                if (server_->process.HasEnded()) return false;
                break;
            case Link::Received::Message:
                // An answer too begins with a status, which must be taken out first so that the
                // caller finds the answer's own fields next.
                if (!NoteStatus(*answer)) return false;
                if (answer->Is(MediaMessage::Answer)) return answer->number == number;
                if (!answer->Is(MediaMessage::Status)) return false;
        }
        // Only a changed step count proves progress. With a limit of 10000 ms, a server that
        // reports the same count every second is still overdue after 10 s.
        if (steps_ != stepsBefore) lastStep = Clock::now();
        if (IsOverdue(lastStep)) return false;
    }
}

bool RemoteSource::IsOverdue(Clock::time_point lastStep) {
    const Clock::time_point now = Clock::now();
    const std::chrono::milliseconds limit(host_->HangLimit());
    // A limit below 1 ms turns this check off. Running past closeBy_ also ends the wait, but isn't
    // noted as a hang.
    if (limit >= 1ms && now - lastStep > limit) return hasHung_ = true;
    Hold hold(lock_);
    return closeBy_ && now > *closeBy_;
}

bool RemoteSource::NoteStatus(Message& message) {
    MediaStatus status;
    if (!TakeStatus(message, &steps_, &status)) return false;
    wasHeard_ = true;
    Hold hold(lock_);
    // The steps were taken over above even so, since the watch for a hang goes on while closing.
    if (closeBy_) return true;    // what was known stays
    isNetwork_ = status.isNetwork != 0;
    status_ = std::move(status);
    return true;
}

// ---- Any thread ----

void RemoteSource::Tell(Message message) {
    if (server_) server_->link.Send(std::move(message));
}

void RemoteSource::Stop() {
    Hold hold(lock_);
    // The first call fixes the limit; later ones, that of Close included, don't extend it.
    if (closeBy_) return;
    closeBy_ = Clock::now() + kCloseWait;
    if (isAsking_) Tell(Message(MediaMessage::Stop));
}

void RemoteSource::Interrupt(bool interrupt) {
    Hold hold(lock_);
    // Only the change from off to on is sent. Switching off just clears the flag, so that the next
    // request goes out without an Interrupt behind it.
    if (interrupt && !interrupt_ && hasBegun_) Tell(Message(MediaMessage::Interrupt));
    interrupt_ = interrupt;
}

void RemoteSource::OptionsChanged() {
    Message message(MediaMessage::Options);
    PutOptions(options_->ToList(), message);
    Hold hold(lock_);
    // Each message holds the whole list, so of several changes before the first request only the
    // last is kept.
    if (hasBegun_)
        Tell(std::move(message));
    else
        earlyOptions_ = std::move(message);
}

void RemoteSource::Kill() {
    Hold hold(lock_);
    if (!server_) return;    // it may serve another reader by now
    isBroken_ = true;
    server_->process.Kill();
    server_->link.Shutdown();
}

void RemoteSource::CatchUp() {
    // When the lock is taken, a request is open and its thread reads the statuses itself; reading
    // here too could take its answer away.
    if (isBroken_ || !listening_.try_lock()) return;
    const HRESULT hr = ComCall([&]() NO_THREAD_SAFETY_ANALYSIS {
        Message message;
        for (int i = 0; server_ && i < kMostMessages; ++i) {
            const Link::Received received = server_->link.Receive(&message, 0ms);
            // The link is empty, so all is well unless the process has ended meanwhile.
            if (received == Link::Received::Nothing) return server_->process.HasEnded() ? E_FAIL : S_OK;
            // Between requests only statuses may come; even an answer is a break here.
            if (received == Link::Received::Ended || !message.Is(MediaMessage::Status) || !NoteStatus(message))
                return E_FAIL;
        }
        return S_OK;
    });
    if (FAILED(hr)) Kill();
    listening_.unlock();
}

MediaStatus RemoteSource::Status() {
    CatchUp();
    Hold hold(lock_);
    return status_;
}

bool RemoteSource::IsBroken() {
    CatchUp();
    return isBroken_;
}

uint32_t RemoteSource::ProcessId() {
    CatchUp();
    Hold hold(lock_);
    // The id is withheld after a break, as the killed process no longer stands for this source.
    return server_ && !isBroken_ ? static_cast<uint32_t>(server_->process.Id()) : 0;
}

}    // namespace nolvaret
