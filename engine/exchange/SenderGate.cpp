/*
 * Serves a sender's frames to other processes over local sockets. The accepting thread polls the
 * listening socket, admits callers of the same user and starts a thread for each, which exchanges
 * greetings and then answers one request after another through a Visitor. The list of visits
 * belongs to the accepting thread; others touch it only after StopAccepting has ended that thread.
 * Between threads, a Visit shares atomics and a weak pointer to its link, and all visits of one
 * process share a Peer that adds up the bytes lent to it.
 */
#include "exchange/SenderGate.h"

#include <nolvaret/BStr.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include "exchange/FrameRoute.h"
#include "exchange/RateControl.h"
#include "exchange/SenderMessages.h"
#include "foundation/FrameTransfer.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// For all processes together. At this number a new caller gets in only if MakeRoom can end an idle
// link.
constexpr size_t kMostLinks = 256;
constexpr int64_t kLongestWait = 100 * kMillisecond;    // for a frame: the gate's end waits for it
constexpr uint32_t kLargestRequest = 1 << 20;
// A process that holds more gets no frames, and after that time loses its links. Our own programs stay far below it.
constexpr int64_t kMostLentBytes = 512 << 20;
// Used twice: a link with a reader counts as idle only this long after its last answer, and a
// process over the limit has this long to give frames back.
constexpr auto kPatience = 5s;
constexpr auto kLastFrames = 500ms;    // that a player has for what is still queued for it when the sender closes

// Each Visit of the process holds one reference and nobody else keeps one, so MakeRoom can read
// the use count as its number of links.
struct Peer {
    explicit Peer(pid_t process) : process(process) {}

    const pid_t process;
    std::atomic<int64_t> lentBytes{0};    // to all its links
};

}    // namespace

// The link is owned by the visit's thread alone. An expired `link` therefore means that the thread
// has finished serving, and that the visit can be removed.
struct SenderGate::Visit {
    explicit Visit(std::shared_ptr<Peer> peer) : peer(std::move(peer)) {}

    const std::shared_ptr<Peer> peer;
    std::weak_ptr<Link> link;                                   // its thread's
    std::atomic<Clock::time_point> idleSince = Clock::now();    // in the future: it is in use
    std::atomic<bool> isPlaying{false};                         // it takes frames, and hasn't come to their end
    CSimpleThread<SenderGate> thread;
};

namespace {

// One link, on its own thread.
class Visitor {
public:
    Visitor(const OfferedSender& offered, Link& link, SenderGate::Visit& visit)
        : offered_(offered), link_(link), visit_(visit), process_(static_cast<uint32_t>(visit.peer->process)) {
        offered_.source->ClientAttach(process_);
    }
    ~Visitor() {
        // The other links of this process go on counting, so this link's share has to leave the
        // common sum.
        visit_.peer->lentBytes -= lentBytes_;
        if (reader_) offered_.source->SourceReaderDetach_I(reader_);
        offered_.source->ClientDetach(process_);
    }
    Visitor(const Visitor&) = delete;
    Visitor& operator=(const Visitor&) = delete;

    // Until the link ends or brings nonsense.
    void Serve() {
        for (Message request; frames_ && !HasKeptTooMuch() && Receive(&request);) {
            Message answer(request.kind, request.number);
            if (!Answer(request, answer)) return;
            link_.Send(std::move(answer));
        }
    }

private:
    // A peer that doesn't read its answers gets no more of them.
    bool Receive(Message* request) {
        // MakeRoom passes over links whose idleSince is still to come. One with a reader that
        // starts to wait at second 10 can't be chosen before second 15; one without a reader can
        // be at once.
        visit_.idleSince = Clock::now() + (reader_ ? kPatience : 0s);    // one on air rests between two frames
        while (!link_.Flush(1h)) {
        }
        Link::Received received;
        while ((received = link_.Receive(request, 1h)) == Link::Received::Nothing) {
        }
        visit_.idleSince = Clock::time_point::max();
        return received == Link::Received::Message;
    }

    // False ends the link. That happens for an unknown kind, for a request with data left over,
    // and when a frame can't be packed.
    bool Answer(Message& request, Message& answer) {
        if (request.Is(SenderMessage::Describe)) {
            Describe(answer);
            return true;
        }
        if (request.Is(SenderMessage::TakesNone)) {
            visit_.isPlaying = false;
            if (reader_) offered_.source->SourceFrameGetEx(&reader_, 0, nullptr, kFollowsPace | kTakesNone);
            return request.IsTakenWhole();
        }
        // Returned frames stand at the front of the request, before the fields that NextFrame
        // takes, so they must be read first. They are also counted off before anything new is
        // lent; the frame of this answer is counted with the next such request.
        frames_->TakeReturns(request);
        CountLent();
        ComPtr<IZFrame> frame;
        HRESULT hr = E_NOINTERFACE;
        if (request.Is(SenderMessage::NextFrame))
            hr = NextFrame(request, frame.Put());
        else if (!request.Is(SenderMessage::CurrentFrame))
            return false;
        else if (keepsTooMuchSince_)
            hr = Z_E_TIMEOUT;
        else if (offered_.object)
            hr = offered_.object->ObjectFrameGet(frame.Put(), u"max_wait=0 pixel_format=default");
        // Nobody draws on it here, so it needs no picture of its own.
        if (const ComPtr<IZFFrame_I> shown = frame.As<IZFFrame_I>()) shown->FrameTakeBack_I(true);
        // The other end expects a frame after each success. A call that succeeds without one, as
        // with S_FALSE, is therefore reported as E_UNEXPECTED.
        answer.Put(frame ? S_OK : FAILED(hr) ? hr : E_UNEXPECTED);
        return request.IsTakenWhole() && (!frame || SUCCEEDED(frames_->PutFrame(frame.Get(), answer)));
    }

    // SenderLink::Read takes these fields in the same order, so both have to change together.
    void Describe(Message& answer) {
        BStr name;
        Z_VID_PROPS video{};
        Z_AUD_PROPS audio{};
        offered_.sender->SenderNameGet_I(name.Put());
        offered_.sender->SenderFormatGet_I(&video, &audio);
        answer.PutText(name.Utf8());
        answer.PutText(offered_.entry);
        answer.PutText(offered_.options->Get("duration", ""));
        answer.PutText(offered_.options->Get("rate_control", ""));
        answer.Put(video);
        answer.Put(audio);
    }

    HRESULT NextFrame(Message& request, IZFrame** frame) {
        // The peer's wish is only a wish: a wait of 5 s becomes 100 ms, and a negative one 0.
        const int64_t wait = std::clamp<int64_t>(request.Take<int64_t>(), 0, kLongestWait);
        const int32_t order = request.TakeFlag() ? eFGT_FlushBuffers : eFGT_Normal;
        const int32_t flags =
            order | kFollowsPace | (RateControl::SetsPace(*offered_.options) ? eFGT_Normal : eFGT_Sync);
        // Sleeps as long as a wait for a frame could have lasted, so that a peer which asks again
        // at once doesn't keep this thread spinning.
        if (keepsTooMuchSince_) {
            std::this_thread::sleep_for(ToDuration(wait));
            return Z_E_TIMEOUT;
        }
        const HRESULT hr = offered_.source->SourceFrameGetEx(&reader_, wait, frame, flags);
        // The source no longer knows this reader. With 0 the next request starts without one, and
        // the destructor has nothing to detach.
        if (hr == Z_E_NOT_FOUND) reader_ = 0;
        // A timeout says nothing about the end, so it leaves the state as it was. GiveLastFrames
        // waits for this flag to fall.
        if (hr != Z_E_TIMEOUT) visit_.isPlaying = hr == S_OK;
        if (*frame) AddToRoute(**frame, offered_.identity);
        return hr;
    }

    void CountLent() {
        const int64_t lent = frames_->LentBytes();
        // Only the change goes into the process's sum. If this link grows from 100 to 300 MiB
        // while another holds 250, the sum goes from 350 to 550, which is over 512, and the time
        // starts. Later counts above the limit keep that first moment; one at or below it clears
        // it.
        visit_.peer->lentBytes += lent - std::exchange(lentBytes_, lent);
        if (visit_.peer->lentBytes <= kMostLentBytes)
            keepsTooMuchSince_.reset();
        else if (!keepsTooMuchSince_)
            keepsTooMuchSince_ = Clock::now();
    }
    bool HasKeptTooMuch() const { return keepsTooMuchSince_ && Clock::now() - *keepsTooMuchSince_ > kPatience; }

    const OfferedSender& offered_;
    Link& link_;
    SenderGate::Visit& visit_;
    const uint32_t process_;
    int64_t lentBytes_ = 0;    // to this link
    std::optional<Clock::time_point> keepsTooMuchSince_;
    const std::unique_ptr<FrameExporter> frames_ = MakeFrameExporter();
    int64_t reader_ = 0;
};

// Until the greeting has come, idleSince stays at the moment of admission, so MakeRoom may choose
// a link that hasn't said anything yet.
void Serve(const OfferedSender& offered, Link& link, SenderGate::Visit& visit) {
    link.Send(MakeGreeting());
    Message greeting;
    if (link.Receive(&greeting, 10s) == Link::Received::Message && IsGreeting(greeting))
        Visitor(offered, link, visit).Serve();
}

}    // namespace

SenderGate::SenderGate(std::shared_ptr<NameClaim> claim, OfferedSender offered)
    : claim_(std::move(claim)), offered_(std::move(offered)), listener_(claim_->Listen()) {
    if (listener_) accepting_.Start("sender gate", this, &SenderGate::Accept);    // optional: this process has it still
}

SenderGate::~SenderGate() {
    StopAccepting();
    // All links are shut down before the first thread is waited for. A thread may be in a receive
    // of up to an hour, and this way they all end side by side.
    for (Visit& visit : visits_)
        if (const std::shared_ptr<Link> link = visit.link.lock()) link->Shutdown();
    for (Visit& visit : visits_) visit.thread.Stop();
}

void SenderGate::StopAccepting() {
    shutdown(listener_.Get(), SHUT_RDWR);    // wakes the thread
    accepting_.Stop();
}

void SenderGate::GiveLastFrames() {
    // No new players come from here on, and visits_ can be read on this thread.
    StopAccepting();
    const auto latest = Clock::now() + kLastFrames;
    auto isPlaying = [](const Visit& visit) { return visit.isPlaying && !visit.link.expired(); };
    while (std::ranges::any_of(visits_, isPlaying) && Clock::now() < latest) std::this_thread::sleep_for(1ms);
}

void SenderGate::Accept(ThreadControl& thread) {
    while (thread.Runs()) {
        pollfd listener{listener_.Get(), POLLIN, 0};
        poll(&listener, 1, -1);
        if (listener.revents & POLLHUP) return;
        Descriptor caller(accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
        // Without the pause, poll would report the same waiting caller at once and the loop would
        // spin.
        if (!caller && errno != EAGAIN) thread.Wait(100);    // out of descriptors: the caller stays in the queue
        // Finished visits are cleared only when somebody calls, and before Admit counts them
        // against the limit.
        visits_.remove_if([](Visit& visit) { return visit.link.expired() && SUCCEEDED(visit.thread.Stop()); });
        if (caller) Admit(std::move(caller));
    }
}

void SenderGate::Admit(Descriptor caller) {
    auto link = std::make_shared<Link>(std::move(caller), kLargestRequest);
    const std::optional<pid_t> process = link->PeerOfSameUser();
    // Room is made only for a caller of the same user. On return the local link goes, and the
    // connection with it.
    if (!process || (visits_.size() >= kMostLinks && !MakeRoom())) return;
    const auto other = std::find_if(visits_.begin(), visits_.end(),
                                    [&](const Visit& visit) { return visit.peer->process == *process; });
    // The thread keeps a reference to this element, which a std::list leaves valid while others
    // are added and removed.
    Visit& visit = visits_.emplace_back(other == visits_.end() ? std::make_shared<Peer>(*process) : other->peer);
    // Has to come before the thread starts, since the capture below moves the pointer away.
    visit.link = link;
    visit.thread.Start("sender link", [this, &visit, link = std::move(link)](ThreadControl&) mutable {
        if (const std::shared_ptr<Link> own = std::move(link))    // closed as soon as this returns
            Serve(offered_, *own, visit);
    });
}

// Ends the idle link that has rested longest, of the process that has the most links.
bool SenderGate::MakeRoom() {
    const Clock::time_point now = Clock::now();
    const auto rank = [&](const Visit& visit) {
        // The number of links counts first, the rest time only between equals: a link idle for 1 s
        // in a process with three goes before one idle for an hour in a process with one.
        return std::pair(visit.peer.use_count(), now - visit.idleSince.load());
    };
    auto found = visits_.end();
    for (auto visit = visits_.begin(); visit != visits_.end(); ++visit)
        if (visit->idleSince.load() <= now && (found == visits_.end() || rank(*visit) > rank(*found))) found = visit;
    if (found == visits_.end()) return false;
    // Wakes the thread from its receive, so that the Stop below doesn't wait for the peer.
    if (const std::shared_ptr<Link> link = found->link.lock()) link->Shutdown();
    found->thread.Stop();
    visits_.erase(found);
    return true;
}

}    // namespace nolvaret
