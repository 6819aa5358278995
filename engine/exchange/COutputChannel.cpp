/*
 * Delivers a sender's frames to a receiver on the channel's own thread, and lets the sender wait
 * for several such channels at once. Answers::Begin makes a round, Start leaves it with the frame
 * for the thread, and WaitAll returns once the last holder has let go; Answer then collects the
 * result. A channel whose receiver is still in its call counts as off air and takes no further
 * frame. The shared state lies under the one lock in Answers, which the end of a round takes too,
 * so rounds must be let go with that lock free.
 */
#include "exchange/COutputChannel.h"

#include <nolvaret/Text.h>

#include "foundation/FrameFlags.h"
#include "packer/IZPackerImpl.h"
#include "packer/Passage.h"
#include "platform/system/ComCall.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

// Shared by the channel and its thread, so it outlives a channel that closes while the receiver is
// still in its call.
struct COutputChannel::Post {
    explicit Post(std::u16string_view id, std::shared_ptr<Answers> answers) : id(id), answers(std::move(answers)) {}

    void Deliver();
    // Ends only the waiting: busy stays true, so Start refuses frames until the receiver returns.
    void GiveUp() {
        Answers::Round unanswered;    // goes with the lock free
        Hold hold(answers->lock_);
        std::swap(unanswered, round);
    }

    const std::u16string id;
    const std::shared_ptr<Answers> answers;    // its lock guards all that follows
    ComPtr<IZReceiver_I> receiver;
    std::shared_ptr<const Options> options;
    uint32_t unstarted = kVideo | kAudio;

    ComPtr<IZFFrame_I> frame;    // not yet taken by the thread
    ComPtr<IUnknown> sender;
    uint32_t media = 0;
    Answers::Round round;
    bool busy = false;
    HRESULT result = E_FAIL;
    ComPtr<IZReceiver_I> answeredBy;
};

void COutputChannel::Post::Deliver() {
    ComPtr<IZReceiver_I> to;
    ComPtr<IZFFrame_I> what;
    ComPtr<IUnknown> from;
    {
        Hold hold(answers->lock_);
        if (!frame) return;
        to = receiver;
        std::swap(what, frame);
        std::swap(from, sender);
    }
    struct Held final : Passage {    // by a pause, which may last
        explicit Held(Post& post) : post(post) {}
        void OnHeld() override { post.GiveUp(); }
        Post& post;
    } passed(*this);
    // An answer must come in any case: the sender waits for it.
    HRESULT hr =
        to ? ComCall([&] { return to->ReceiverPutFrame_I(id.c_str(), from.Get(), what.Get()); }) : E_NOINTERFACE;
    what.Reset();
    from.Reset();             // perhaps the last reference, when the sender has given up waiting
    Answers::Round answer;    // when we return
    Hold hold(answers->lock_);
    // The round is let go on return, after the lock. By then result and busy are set, so a sender
    // that this wakes from WaitAll finds them in Answer.
    std::swap(answer, round);
    std::swap(answeredBy, to);
    result = hr;
    busy = false;
    // Success counts only for the receiver that is still set. A video frame (1) turns 3 into 2,
    // which leaves audio unstarted; a receiver set during the call keeps its full 3.
    if ((hr == S_OK || hr == EXCHANGE_S_NO_AUDIO) && answeredBy == receiver) unstarted &= ~media;
}

Answers::Round Answers::Begin(std::chrono::nanoseconds patience) {
    uint64_t number;
    {
        Hold hold(lock_);
        isOpen_ = true;
        latest_ = std::chrono::steady_clock::now() + patience;
        // The number tells rounds apart: when round 5 is let go after 6 has begun, 6 stays open.
        number = ++round_;
    }
    // With the lock free: a round for which there is no memory ends here.
    return {nullptr, [self = shared_from_this(), round = number](void*) {
                Hold hold(self->lock_);
                if (round != self->round_) return;    // given up
                self->isOpen_ = false;
                self->arrived_.notify_all();
            }};
}

bool Answers::WaitAll() {
    Hold hold(lock_);
    // Running out of patience also gives true. With 40 ms of it and a receiver that takes 60, the
    // wait ends at 40, Answer reports off air, and Start refuses frames until the call is over.
    while (isOpen_ && !stopped_ && !IsDeliveryRecalled())
        if (arrived_.wait_until(hold, latest_) == std::cv_status::timeout) return true;
    return !isOpen_;
}

void Answers::Stop() {
    Hold hold(lock_);
    stopped_ = true;
    arrived_.notify_all();
}

void Answers::Start() {
    Hold hold(lock_);
    stopped_ = false;
    // Rounds from before the stop no longer match this number, so letting go of them can't close a
    // later one.
    ++round_;
    isOpen_ = false;
}

// Changes no state; it makes WaitAll test IsDeliveryRecalled again. Taking the lock keeps a recall
// made before this call from slipping between that test and the wait.
void Answers::Wake() {
    Hold hold(lock_);
    arrived_.notify_all();
}

COutputChannel::Options::Options(const char16_t* text, bool pacesByDefault) : all(XMLParse::CreateNode("ch-props")) {
    if (text) XMLParse::ParseAttributes(all, ToUtf8(text));
    video = GetNodeAttribute(all, "video", true);
    audio = GetNodeAttribute(all, "audio", true);
    paces = GetNodeAttribute(all, "rate_control", pacesByDefault);
    endFlags = static_cast<uint32_t>(GetNodeAttribute(all, "disconnect-type", 1));
}

std::string COutputChannel::Options::Text() const { return XMLParse::SaveToStream(all); }

COutputChannel::COutputChannel(std::u16string_view id, std::shared_ptr<Answers> answers)
    : post_(std::make_shared<Post>(id, std::move(answers))) {}

COutputChannel::~COutputChannel() {
    bool busy;
    {
        Hold hold(post_->answers->lock_);
        busy = post_->busy;
    }
    // The receiver may be closing us from inside its call: the thread then ends when that returns.
    thread_.Stop(busy ? 0 : kForever);
}

const std::u16string& COutputChannel::Id() const { return post_->id; }

ComPtr<IZReceiver_I> COutputChannel::SetReceiver(IZReceiver_I* receiver,
                                                 const std::shared_ptr<const Options>& options) {
    ComPtr<IZReceiver_I> next(receiver);
    std::shared_ptr<const Options> old = options;    // the ones before go with the lock free
    Hold hold(post_->answers->lock_);
    std::swap(post_->receiver, next);
    std::swap(post_->options, old);
    post_->unstarted = kVideo | kAudio;
    return next;
}

void COutputChannel::GiveUp() { post_->GiveUp(); }

ComPtr<IZReceiver_I> COutputChannel::Receiver() const {
    Hold hold(post_->answers->lock_);
    return post_->receiver;
}

std::shared_ptr<const COutputChannel::Options> COutputChannel::GetOptions() const {
    Hold hold(post_->answers->lock_);
    return post_->options;
}

bool COutputChannel::IsOffAir() const {
    Hold hold(post_->answers->lock_);
    return post_->result == EXCHANGE_S_OFF_AIR;
}

uint32_t COutputChannel::Unstarted() const {
    Hold hold(post_->answers->lock_);
    return post_->unstarted;
}

HRESULT COutputChannel::Start(IUnknown* sender, IZFFrame_I* frame, uint32_t media, Answers::Round round) {
    {
        Hold hold(post_->answers->lock_);
        if (post_->busy) {
            // The refused round goes with the parameter, so WaitAll isn't held up by this channel.
            post_->result = EXCHANGE_S_OFF_AIR;
            return E_UNEXPECTED;
        }
        if (!post_->receiver) return E_NOINTERFACE;
        post_->frame = frame;
        post_->sender = sender;
        post_->media = media;
        post_->round.swap(round);
        post_->busy = true;
    }
    if (thread_.Signal()) return S_OK;
    HRESULT hr = thread_.Start("channel", [post = post_](ThreadControl& thread) {
        do post->Deliver();
        while (thread.Wait());
    });
    if (SUCCEEDED(hr)) return S_OK;
    Hold hold(post_->answers->lock_);
    post_->frame = nullptr;    // neither is the last reference
    post_->sender = nullptr;
    // Takes the round back, to be let go after the lock; left in the post, it would keep WaitAll
    // waiting for a frame that no thread delivers.
    post_->round.swap(round);
    post_->busy = false;
    return hr;
}

HRESULT COutputChannel::Answer(ComPtr<IZReceiver_I>* receiver) {
    Hold hold(post_->answers->lock_);
    if (post_->busy) return post_->result = EXCHANGE_S_OFF_AIR;
    std::swap(*receiver, post_->answeredBy);
    return post_->result;
}

}    // namespace nolvaret
