/*
 * Asks a sender in another process for its description and its frames, with at most one request
 * open at a time. Ask sends a request or takes up the one left open, AwaitAnswer receives and
 * checks the messages, and Read unpacks them. A timeout keeps open_, so the next call can collect
 * the answer; an ended link or an unexpected message sets hasEnded_, which is final.
 */
#include "exchange/SenderLink.h"

#include <map>

#include "exchange/SenderMessages.h"
#include "platform/link/UserFolder.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

// What this process holds of a sender, on all its links.
std::shared_ptr<std::atomic<int64_t>> BorrowedFrom(const std::string& entry) {
    static Lock lock;
    static auto& all = *new std::map<std::string, std::weak_ptr<std::atomic<int64_t>>>;
    Hold hold(lock);
    // The map holds only weak pointers: a count lives as long as some link uses it, and its
    // leftover entry goes at the next call.
    std::erase_if(all, [](const auto& other) { return other.second.expired(); });
    std::shared_ptr<std::atomic<int64_t>> borrowed = all[entry].lock();
    if (!borrowed) all[entry] = borrowed = std::make_shared<std::atomic<int64_t>>(0);
    return borrowed;
}

}    // namespace

std::unique_ptr<SenderLink> SenderLink::Connect(const std::string& entry) {
    Descriptor socket = UserFolder(UserFolder::kLeave).Connect(entry);
    if (!socket) return nullptr;
    auto link = std::make_unique<SenderLink>(std::move(socket), entry);
    const std::optional<pid_t> peer = link->link_.PeerOfSameUser();
    if (!peer || *peer == getpid() || !link->frames_) return nullptr;
    link->frames_->CountIn(BorrowedFrom(entry));
    // Sent without waiting for the other side's greeting, which AwaitAnswer checks as the first
    // message to arrive.
    link->link_.Send(MakeGreeting());
    return link;
}

SenderLink::SenderLink(Descriptor socket, std::string entry) : link_(std::move(socket)), entry_(std::move(entry)) {}

template <class Fill>
HRESULT SenderLink::Ask(uint32_t kind, Fill fill, Deadline deadline, Answer* answer) {
    // An answer to another kind of request comes first and is thrown away, with any frame in it.
    // Only then can the new request go out.
    if (open_ && *open_ != kind) {
        Answer late;
        if (HRESULT hr = AwaitAnswer(deadline, &late); FAILED(hr)) return hr;
    }
    // A request of the same kind that is still open serves this call too. Its old parameters hold:
    // after a NextFrame that timed out, the new `wait` and `onlyNewest` aren't sent.
    if (!open_) {
        Message request(kind);
        fill(request);
        link_.Send(std::move(request));
        open_ = kind;
    }
    const HRESULT hr = AwaitAnswer(deadline, answer);
    return FAILED(hr) ? hr : answer->result;
}

HRESULT SenderLink::AwaitAnswer(Deadline deadline, Answer* answer) {
    while (!hasEnded_) {
        Message message;
        // Rounded up, so that a remainder below the unit of Link::Timeout doesn't become zero and
        // end the wait early.
        const auto left = std::chrono::ceil<Link::Timeout>(deadline - std::chrono::steady_clock::now());
        const Link::Received received = link_.Receive(&message, left);
        if (received == Link::Received::Nothing) return Z_E_TIMEOUT;
        if (received == Link::Received::Ended) break;
        if (!std::exchange(isGreeted_, true)) {
            if (IsGreeting(message)) continue;
            break;
        }
        // The answer must be of the kind that is open. With none open, no kind fits, and the link
        // ends.
        if (message.kind != std::exchange(open_, std::nullopt) || !Read(message, answer)) break;
        return S_OK;
    }
    hasEnded_ = true;
    link_.Shutdown();
    return Z_E_END_OF_MEDIA;
}

bool SenderLink::Read(Message& message, Answer* answer) {
    if (message.Is(SenderMessage::Describe)) {
        SenderDescription& told = answer->description;
        for (std::string* text : {&told.name, &told.entry, &told.duration, &told.rateControl})
            *text = message.TakeText();
        return SUCCEEDED(frames_->TakeFormats(message, &told.video, &told.audio)) && message.IsTakenWhole();
    }
    if (message.Is(SenderMessage::TakesNone)) return message.IsTakenWhole();
    // A failure comes without a frame, and the link stays usable; only a message that can't be
    // read ends it.
    answer->result = message.Take<HRESULT>();
    if (SUCCEEDED(answer->result) && FAILED(frames_->TakeFrame(message, answer->frame.Put()))) return false;
    return message.IsTakenWhole();
}

HRESULT SenderLink::Describe(Deadline deadline, SenderDescription* description) {
    Answer answer;
    const HRESULT hr = Ask(uint32_t(SenderMessage::Describe), [](Message&) {}, deadline, &answer);
    if (SUCCEEDED(hr)) *description = std::move(answer.description);
    return hr;
}

HRESULT SenderLink::CurrentFrame(Deadline deadline, IZFrame** frame) {
    Answer answer;
    const auto fill = [&](Message& request) { frames_->PutReturns(request); };
    if (HRESULT hr = Ask(uint32_t(SenderMessage::CurrentFrame), fill, deadline, &answer); FAILED(hr)) return hr;
    *frame = answer.frame.Detach();
    return S_OK;
}

HRESULT SenderLink::NextFrame(int64_t wait, bool onlyNewest, Deadline deadline, IZFrame** frame) {
    Answer answer;
    // Visitor::NextFrame takes wait and flag in this order, after the returned frames.
    const auto fill = [&](Message& request) {
        frames_->PutReturns(request);
        request.Put(wait);
        request.PutFlag(onlyNewest);
    };
    if (HRESULT hr = Ask(uint32_t(SenderMessage::NextFrame), fill, deadline, &answer); FAILED(hr)) return hr;
    *frame = answer.frame.Detach();
    return S_OK;
}

void SenderLink::TakeNone() {
    Answer later;
    // With the deadline already reached, the answer usually stays open and the next request of
    // another kind discards it. If a different request is still unanswered, nothing is sent.
    Ask(uint32_t(SenderMessage::TakesNone), [](Message&) {}, std::chrono::steady_clock::now(), &later);
}

}    // namespace nolvaret
