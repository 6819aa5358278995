#include "readers/CCoZFileSink_I.h"

#include <nolvaret/BStr.h>

#include "exchange/ExchangeOptions.h"
#include "exchange/FrameRoute.h"
#include "exchange/LentSender.h"
#include "exchange/RateControl.h"
#include "exchange/SenderEnd.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kListenEvery{200};

}    // namespace

CCoZFileSink_I::CCoZFileSink_I(const XMLNodePtr& ownerRoot, const XMLNodePtr& target)
    : ownerRoot_(ownerRoot), target_(target) {
    InitPacker(true);
    InitReceiver();
    PackerNonBlockingSet_I(true);    // a sender never stands still for a reader that isn't on air yet
}

// ---- IZFile ----

HRESULT CCoZFileSink_I::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        if (!IsObjectUrl(ToUtf8(path))) return E_INVALIDARG;
        if (params) ParseAttributes(Tree().GetPropsNode(), ToUtf8(params));
        return ReaderFile::FileNameSet(path, nullptr);
    });
}

HRESULT CCoZFileSink_I::FilePosSet(double position, double) {
    TimelineReset_I(ToRefTime(position));
    return S_OK;
}

HRESULT CCoZFileSink_I::FileInOutGet(double* in, double* out, double* duration) {
    if (in) *in = Tree().Get("in", 0.0);
    if (out) *out = Tree().Get("out", 0.0);
    if (duration) *duration = ReadOption(Tree(), exchange_options::kDuration);
    return S_OK;
}

HRESULT CCoZFileSink_I::FileFrameGet(double, double, IZFrame** frame) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    return ComCall([&] {
        ComPtr<IUnknown> sender;
        if (std::string name; IsObjectUrl(FileTarget(), &name)) Senders().SendersGet(name, sender.Put());
        const auto object = sender.As<IZObject>();
        return object ? object->ObjectFrameGet(frame, nullptr) : E_NOINTERFACE;
    });
}

// ---- IZPacker_I ----

HRESULT CCoZFileSink_I::PackerOpen_I(IUnknown* receiver) {
    return ComCall([&] {
        if (receiver && !QueryFor<IZReceiver_I>(receiver)) return E_NOINTERFACE;
        TimelineReset_I();
        if (HRESULT hr = SetupPullModeSource(true); FAILED(hr)) return hr;
        IZPackerImpl::PackerOpen_I(nullptr);
        PackerCurrentSourceSet_I(1, nullptr, nullptr, InputTarget().c_str());
        return receiver ? PackerReceiverSet_I(receiver, 0) : S_OK;
    });
}

HRESULT CCoZFileSink_I::PackerClose_I() {
    IZPackerImpl::ReceiverPutFlush_I(nullptr, nullptr, 1);
    ReaderReleaseSource();
    ReceiverClose_I();    // senders that clients have connected
    return IZPackerImpl::PackerClose_I();
}

HRESULT CCoZFileSink_I::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    return ComCall([&] {
        const bool connects = QueryFor<IZReceiver_I>(receiver) != nullptr;
        if (connects)
            if (HRESULT hr = SetupPullModeSource(false); FAILED(hr)) return hr;
        const HRESULT hr = IZPackerImpl::PackerReceiverSet_I(receiver, flags);
        // The caller may hold what the sender's thread waits for.
        if (!connects) QueueWork([ending = ReaderReleaseSource()] {});
        return hr;
    });
}

HRESULT CCoZFileSink_I::PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    if (auto sender = QueryFor<IZSender_I>(Sender().Get())) return sender->SenderFormatGet_I(video, audio);
    return IZPackerImpl::PackerFormatGet_I(video, audio);
}

// ---- From the sender ----

// On air we set the sender's pace. Off air its frames are dropped on their way, and it must keep its own.
HRESULT CCoZFileSink_I::ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) {
    if (!frame) return E_INVALIDARG;
    const ComPtr<IUnknown> connected = AsConnected(sender);
    const auto lent = IsOver() ? connected.As<IZStandIn_I>() : nullptr;
    if (lent && !lent->HasItsName_I()) return Z_E_END_OF_MEDIA;    // it begins anew under another one
    ComPtr<IZFFrame_I> pushed;
    if (HRESULT hr = CloneFrame(frame, pushed.Put(), eZFC_Reference); FAILED(hr)) return hr;
    AddToRoute(*pushed.Get(), QueryFor<IUnknown>(sender).Get());
    if (HasComeBack_I(*pushed.Get())) return EXCHANGE_S_OFF_AIR;
    SetMark(pushed.Get(), kPushedTag);
    const HRESULT hr = InputPutFrame_I(channel, connected.Get(), pushed.Get());
    const bool ends = hr == Z_E_END_OF_MEDIA || hr == Z_E_PEER_GONE;
    return hr == S_OK || ends ? hr : EXCHANGE_S_OFF_AIR;
}

// With a frame or a connection.
void CCoZFileSink_I::Begin() {
    Hold hold(lock_);
    state_ = SenderState::Sends;
    heard_.Begin(Clock::now());
}

// Pushed or pulled.
HRESULT CCoZFileSink_I::PutFrame_I(IZFFrame_I* frame) {
    const auto begun = Clock::now();
    Begin();    // the sender may end while this frame is on its way
    {
        Hold hold(lock_);
        ++framesHere_;
    }
    const HRESULT hr = IZReceiverImpl::PutFrame_I(frame);
    bool wasLast;
    {
        Hold hold(lock_);
        heard_.Took(begun, Clock::now(), hr == S_OK);
        wasLast = --framesHere_ == 0 && state_ != SenderState::Sends;
    }
    if (wasLast) ListenSoon();
    return hr;
}

int64_t CCoZFileSink_I::SilenceGet_I() {
    Hold hold(lock_);
    if (framesHere_ > 0) return 0;
    return state_ == SenderState::Sends ? heard_.Silence(Clock::now()).count() / 100 : kEndOfTime;
}

bool CCoZFileSink_I::HasLostSender_I() {
    const auto sender = QueryFor<IZStandIn_I>(Sender().Get());
    const bool isGone = sender && sender->IsGone_I();
    Hold hold(lock_);
    return state_ == SenderState::HasSuccessor || (state_ == SenderState::HasEnded && isGone);
}

HRESULT CCoZFileSink_I::ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) {
    constexpr uint32_t kLeaves = 2;
    const uint32_t action = flags & 3;
    // A list tells an end whenever it goes from one item to the next.
    if (flags == 0 && QueryFor<IZPlaylist>(sender)) return S_OK;
    if (flags == 0 || action >= kLeaves) return InputPutEOS_I(channel, AsConnected(sender).Get(), action);
    if (action != 0)
        if (HRESULT hr = InputPutEOS_I(channel, AsConnected(sender).Get(), kLeaves); FAILED(hr)) return hr;
    // The sender holds locks of its own, or is in its last Release, and our list takes its next step in here.
    SourceIsOver_I();
    ListenSoon();
    return S_OK;
}

// What our channel knows a sender as that we have found by its name.
ComPtr<IUnknown> CCoZFileSink_I::AsConnected(IUnknown* sender) {
    ComPtr<IUnknown> connected = Sender();
    return StandsFor(connected.Get(), sender) ? connected : ComPtr<IUnknown>(sender);
}

std::u16string CCoZFileSink_I::InputTarget() { return ToUtf16(FileTarget()); }

// ---- The sender ----

ComPtr<IUnknown> CCoZFileSink_I::Sender() {
    Hold hold(lock_);
    return sender_;
}

HRESULT CCoZFileSink_I::SetupPullModeSource(bool isOpening) {
    Hold connecting(connecting_);
    uint64_t releases;
    {
        Hold hold(lock_);
        if (sender_) return S_OK;
        releases = releases_;
    }
    std::string name;
    if (!IsObjectUrl(FileTarget(), &name)) return E_INVALIDARG;
    const XMLNodePtr root = Tree().GetPropsNode();
    MergeAttributes(ownerRoot_, root, eZUT_Update);
    MergeAttributes(target_ ? target_ : GetNode(ownerRoot_, "file"), root, eZUT_Update);
    // The file object is found by it too.
    if (const std::string prefix = ReadOption(Tree(), exchange_options::kPrefix); !prefix.empty())
        SetNodeAttribute(ownerRoot_, exchange_options::kPrefix.path, prefix);
    Begin();

    std::function<bool()> waits;
    if (isOpening)
        waits = [&,
                 until = Clock::now() + std::chrono::milliseconds(ReadOption(Tree(), target_options::kOpenUrlWait))] {
            return IsConnectedSince(releases) && Clock::now() < until;
        };
    ComPtr<IUnknown> sender;
    if (HRESULT hr = Senders().SendersGet(name, sender.Put(), waits); FAILED(hr))
        return IsConnectedSince(releases) ? hr : E_ABORT;
    std::string duration;
    if (QueryFor<IZProps>(sender.Get()) && SUCCEEDED(PropsGetAny(sender.Get(), "duration", &duration)) &&
        !duration.empty())
        SetNodeAttribute(root, "duration", duration);
    std::string pace;
    leadsSender_ = QueryFor<IZProps>(sender.Get()) && SUCCEEDED(PropsGetAny(sender.Get(), "rate_control", &pace)) &&
                   !RateControl::SetsPace(ParseIntOrBool(pace, RateControl::Clock));
    if (ComPtr<IUnknown> lent = LendSender(sender.Get())) sender = std::move(lent);
    const HRESULT hr = Connect(sender, releases);
    if (SUCCEEDED(hr)) ListenLater(releases);
    return hr;
}

// We always pull from another program's sender. It can't tell whether we are on air, and might go as fast as its frames
// are taken; one that pulls keeps its pace.
HRESULT CCoZFileSink_I::Connect(const ComPtr<IUnknown>& sender, uint64_t releases) {
    Begin();    // again: one that hung may have been waited for
    const auto standIn = sender.As<IZStandIn_I>();
    const bool isRemote = standIn && !standIn->Sender_I();
    const bool isPushed = !isRemote && Tree().Get("rate_control", false);
    SetNodeAttribute(Tree().GetPropsNode(), exchange_options::kPullMode.path, !isPushed);
    const std::string parameters = SaveToStream(Tree().GetPropsNode());
    BStr channel;
    if (HRESULT hr = ReceiverChannelAdd(sender.Get(), channel.Put(), ToUtf16(parameters).c_str()); FAILED(hr))
        return hr;
    {
        Hold hold(lock_);
        sender_ = sender;
        channel_ = channel.View();
        if (releases == releases_) return S_OK;
    }
    ReaderReleaseSource();    // closed meanwhile
    return E_ABORT;
}

void CCoZFileSink_I::ListenSoon() {
    QueueWork([this, self = ComPtr<IUnknown>(Identity())] { Listen(); });
}

// A sender that pushes may hang. Then its stream has ended, as it has for a reader that pulls. Off air an end is told
// only at our turn: by then the sender may play again.
void CCoZFileSink_I::ListenLater(uint64_t releases) {
    QueueWorkAfter(kListenEvery, [this, releases, link = QueryFor<IZLink_I>(Identity())] {
        const ComPtr<IUnknown> self = ComPtr<IUnknown>::Attach(link->LinkedObject_I());
        if (!self || !IsConnectedSince(releases) || ReadOption(Tree(), exchange_options::kPullMode)) return;
        Listen();
        ListenLater(releases);
    });
}

bool CCoZFileSink_I::IsConnectedSince(uint64_t releases) {
    Hold hold(lock_);
    return releases == releases_;
}

// Meanwhile frames may come, which have an end of their own.
void CCoZFileSink_I::Listen() {
    const bool takesEnd = TakesEnd_I();
    bool mayLook;
    {
        Hold hold(lock_);
        if (!takesEnd) heard_.AwaitsTurn(Clock::now());
        if (framesHere_ > 0) return;
        mayLook = state_ != SenderState::Sends && heard_.MayLook(takesEnd, Clock::now());
    }
    if ((mayLook && GoOnWithSuccessor()) || !takesEnd) return;
    const bool hasHung = HasHung_I();
    const std::chrono::milliseconds longest = MaxSilence_I();
    uint64_t end;
    {
        Hold hold(lock_);
        const bool isOver = state_ != SenderState::Sends || hasHung || heard_.Silence(Clock::now()) > longest;
        if (framesHere_ > 0 || !isOver || heard_.IsEndTold()) return;
        end = heard_.TellEnd();
    }
    if (PutEnd_I() != E_ABORT) return;
    Hold hold(lock_);
    heard_.TellAgain(end);
}

// Of a sender that pushes.
bool CCoZFileSink_I::GoOnWithSuccessor() {
    Hold connecting(connecting_);
    if (!IsOver()) return true;    // another thread has found it
    std::u16string ended;
    uint64_t releases;
    {
        Hold hold(lock_);
        releases = releases_;
        ended = channel_;
    }
    const ComPtr<IUnknown> successor = FindSuccessor_I();
    if (!successor) return false;
    ReceiverChannelRemove_I(ended.c_str(), false);
    return SUCCEEDED(Connect(successor, releases));
}

bool CCoZFileSink_I::HasHung_I() {
    const auto sender = QueryFor<IZStandIn_I>(Sender().Get());
    return sender && sender->Unanswered_I() > MaxSilence_I().count() * kMillisecond;
}

// One that has the name now, when ours has ended before we were on air, or in a pause.
ComPtr<IZSource> CCoZFileSink_I::FindSuccessor_I() {
    std::string name;
    ComPtr<IUnknown> found;
    const ComPtr<IUnknown> present = Sender();
    if (!present || !IsObjectUrl(FileTarget(), &name) || FAILED(Senders().SendersGet(name, found.Put())))
        return nullptr;
    if (StandsFor(present.Get(), found.Get())) return nullptr;
    if (ComPtr<IUnknown> lent = LendSender(found.Get())) found = std::move(lent);
    Hold hold(lock_);
    if (sender_ != present) return nullptr;
    std::swap(sender_, found);
    state_ = SenderState::HasSuccessor;
    return sender_.As<IZSource>();
}

std::shared_ptr<void> CCoZFileSink_I::ReaderReleaseSource() {
    struct Ending {
        ComPtr<IUnknown> sender;
        std::shared_ptr<void> pull;
    };
    auto ending = std::make_shared<Ending>();
    std::u16string channel;
    {
        Hold hold(lock_);
        ++releases_;
        std::swap(ending->sender, sender_);
        channel.swap(channel_);
    }
    ending->pull = PullDetach_I();
    if (!channel.empty()) ReceiverChannelRemove_I(channel.c_str(), false);
    return ending;
}

}    // namespace nolvaret
