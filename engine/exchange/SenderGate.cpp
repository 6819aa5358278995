#include "exchange/SenderGate.h"

#include <nolvaret/BStr.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "exchange/SenderMessages.h"
#include "foundation/FrameTransfer.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr size_t kMostLinks = 256;
constexpr int64_t kLongestWait = 100 * kMillisecond;    // for a frame: the gate's end waits for it

// One link, on its own thread.
class Visitor {
public:
    Visitor(const OfferedSender& offered, Link& link, pid_t process)
        : offered_(offered), link_(link), process_(static_cast<uint32_t>(process)) {
        offered_.source->ClientAttach(process_);
    }
    ~Visitor() {
        if (reader_) offered_.source->SourceReaderDetach_I(reader_);
        offered_.source->ClientDetach(process_);
    }
    Visitor(const Visitor&) = delete;
    Visitor& operator=(const Visitor&) = delete;

    // Until the link ends or brings nonsense.
    void Serve() {
        for (Message request; frames_ && Receive(&request);) {
            Message answer(request.kind, request.number);
            if (!Answer(request, answer)) return;
            link_.Send(std::move(answer));
        }
    }

private:
    // A peer that doesn't read its answers gets no more of them.
    bool Receive(Message* request) {
        while (!link_.Flush(1h)) {
        }
        Link::Received received;
        while ((received = link_.Receive(request, 1h)) == Link::Received::Nothing) {
        }
        return received == Link::Received::Message;
    }

    bool Answer(Message& request, Message& answer) {
        if (request.Is(SenderMessage::Describe)) {
            Describe(answer);
            return true;
        }
        frames_->TakeReturns(request);
        ComPtr<IZFrame> frame;
        HRESULT hr = E_NOINTERFACE;
        if (request.Is(SenderMessage::NextFrame))
            hr = NextFrame(request, frame.Put());
        else if (!request.Is(SenderMessage::CurrentFrame))
            return false;
        else if (offered_.object)
            hr = offered_.object->ObjectFrameGet(frame.Put(), u"max_wait=0 pixel_format=default");
        answer.Put(frame ? S_OK : FAILED(hr) ? hr : E_UNEXPECTED);
        return request.IsTakenWhole() && (!frame || SUCCEEDED(frames_->PutFrame(frame.Get(), answer)));
    }

    void Describe(Message& answer) {
        BStr name;
        Z_VID_PROPS video{};
        Z_AUD_PROPS audio{};
        offered_.sender->SenderNameGet_I(name.Put());
        offered_.sender->SenderFormatGet_I(&video, &audio);
        answer.PutText(name.Utf8());
        answer.PutText(offered_.entry);
        answer.PutText(offered_.options->Get("duration", ""));
        answer.Put(video);
        answer.Put(audio);
    }

    HRESULT NextFrame(Message& request, IZFrame** frame) {
        const int64_t wait = std::clamp<int64_t>(request.Take<int64_t>(), 0, kLongestWait);
        const int32_t flags = request.TakeFlag() ? eFGT_FlushBuffers : eFGT_Normal;
        const HRESULT hr = offered_.source->SourceFrameGetEx(&reader_, wait, frame, flags);
        if (hr == Z_E_NOT_FOUND) reader_ = 0;
        return hr;
    }

    const OfferedSender& offered_;
    Link& link_;
    const uint32_t process_;
    const std::unique_ptr<FrameExporter> frames_ = MakeFrameExporter();
    int64_t reader_ = 0;
};

void Serve(const OfferedSender& offered, Link& link) {
    const std::optional<pid_t> peer = link.PeerOfSameUser();
    if (!peer) return;
    link.Send(MakeGreeting());
    Message greeting;
    if (link.Receive(&greeting, 10s) == Link::Received::Message && IsGreeting(greeting))
        Visitor(offered, link, *peer).Serve();
}

}    // namespace

SenderGate::SenderGate(std::shared_ptr<NameClaim> claim, OfferedSender offered)
    : claim_(std::move(claim)), offered_(std::move(offered)), listener_(claim_->Listen()) {
    if (listener_) accepting_.Start("sender gate", this, &SenderGate::Accept);    // optional: this process has it still
}

SenderGate::~SenderGate() {
    shutdown(listener_.Get(), SHUT_RDWR);    // wakes the thread
    accepting_.Stop();
    for (Visit& visit : visits_)
        if (const std::shared_ptr<Link> link = visit.link.lock()) link->Shutdown();
    for (Visit& visit : visits_) visit.thread.Stop();
}

void SenderGate::Accept(ThreadControl& thread) {
    while (thread.Runs()) {
        pollfd listener{listener_.Get(), POLLIN, 0};
        poll(&listener, 1, -1);
        if (listener.revents & POLLHUP) return;
        Descriptor caller(accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!caller && errno != EAGAIN) thread.Wait(100);    // out of descriptors: the caller stays in the queue
        visits_.remove_if([](Visit& visit) { return visit.link.expired() && SUCCEEDED(visit.thread.Stop()); });
        if (!caller || visits_.size() >= kMostLinks) continue;
        auto link = std::make_shared<Link>(std::move(caller));
        Visit& visit = visits_.emplace_back();
        visit.link = link;
        visit.thread.Start("sender link", [this, link = std::move(link)](ThreadControl&) mutable {
            const std::shared_ptr<Link> own = std::move(link);    // closed as soon as this returns
            Serve(offered_, *own);
        });
    }
}

}    // namespace nolvaret
