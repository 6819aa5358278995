/*
 * Presents a packer to other objects and joins its two halves: what arrives through the
 * ReceiverPut calls goes to the intake, and what leaves goes through the outlet, which also keeps
 * the receiver, the source and the flush state. Both halves are shared blocks, so a call in
 * progress can outlive the packer's object. The free functions tell a thread about the deliveries
 * it is inside, or wait for client calls that still have an object's frames. Those waits poll and
 * have time limits, so a client that keeps a frame can delay them but not hold them for ever.
 */
#include "packer/IZPackerImpl.h"

#include <algorithm>
#include <chrono>

#include "packer/FrameDelivery.h"
#include "packer/FrameIntake.h"
#include "packer/FrameOutlet.h"
#include "platform/system/Thread.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

constexpr std::chrono::seconds kClientWait{1};
constexpr std::chrono::milliseconds kFrameWait{100};    // some frames: a client's call may wait for this
constexpr std::chrono::milliseconds kOfferEndEvery{10};

// The identities of what is being closed in this process, once for each scope. An object also closes at its last
// release, and a reference that somebody else took from here could outlive it.
struct Closings {
    static Closings& All() {
        static Closings& all = *new Closings;    // objects may be closed while the process ends
        return all;
    }
    Lock lock;
    std::vector<IUnknown*> objects GUARDED_BY(lock);
};

// Of an object that the caller has.
IUnknown* IdentityOf(IUnknown* object) { return QueryFor<IUnknown>(object).Get(); }

// Of an object that stays so until something flushes it.
struct OwnEnd {
    std::shared_ptr<FrameOutlet> outlet;
    ComPtr<IZLink_I> object;
    std::function<bool()> isOver;
    uint64_t flushes;
};

// Makes one offer, and queues the next only if the receiver answers PACKER_E_NOT_NOW; any other
// result ends the series. The queued work holds a link and no reference, so it does not keep the
// packer alive between offers. The series also stops when the link gives no object, isOver says
// no, or a flush has moved the count.
void OfferEnd(OwnEnd end) {
    const ComPtr<IUnknown> self = ComPtr<IUnknown>::Attach(end.object->LinkedObject_I());
    if (!self || !end.isOver() || end.outlet->Flushes() != end.flushes) return;
    if (end.outlet->PutEOS(self.Get(), self.Get(), 0, FrameOutlet::EndWaits::Never) == PACKER_E_NOT_NOW)
        QueueWorkAfter(kOfferEndEvery, [end = std::move(end)] { OfferEnd(end); });
}

// Until the calls that are under way now, and that the test picks, have returned. False: one lasts longer.
template <class Test>
bool AwaitCalls(Test isAwaited, std::chrono::milliseconds longest) {
    // Calls that begin after this moment are ignored, so a client that calls again and again
    // cannot prolong the wait. With a limit of 100 ms, a call that returns after 60 ms gives true,
    // and one that takes 150 ms gives false soon after 100. A limit below zero allows a single
    // look.
    const auto now = std::chrono::steady_clock::now();
    auto isUnderWay = [&](const ClientCall& call) { return call.BeganBefore(now) && isAwaited(call); };
    while (ClientCall::AnyOther(isUnderWay)) {
        if (std::chrono::steady_clock::now() > now + longest) return false;
        SleepMillisecond();
    }
    return true;
}

}    // namespace

// A receiver may release this object, and with it `outlet_` and `intake_`: calls that reach one copy the pointer first.

IZPackerImpl::IZPackerImpl()
    : outlet_(std::make_shared<FrameOutlet>()), intake_(std::make_shared<FrameIntake>(outlet_)) {}

IZPackerImpl::~IZPackerImpl() = default;

void IZPackerImpl::InitPacker(bool singleInput) { intake_->Init(Tree(), singleInput); }

// A null channel becomes the empty name. The local copy of the pointer keeps the intake alive if a
// receiver releases this object during the call.
HRESULT IZPackerImpl::ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) {
    if (!frame) return E_INVALIDARG;
    std::shared_ptr<FrameIntake> intake = intake_;
    return ComCall([&] { return intake->PutFrame(channel ? channel : u"", sender, Identity(), frame); });
}

HRESULT IZPackerImpl::ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) {
    std::shared_ptr<FrameIntake> intake = intake_;
    return intake->PutEOS(channel ? channel : u"", sender, Identity(), flags);
}

HRESULT IZPackerImpl::ReceiverPutFlush_I(const char16_t* channel, IUnknown*, uint32_t flags) {
    std::shared_ptr<FrameIntake> intake = intake_;
    return intake->PutFlush(channel ? channel : u"", Identity(), flags);
}

// Without a receiver the packer still runs, and blocking senders wait until PackerReceiverSet_I
// brings one.
HRESULT IZPackerImpl::PackerOpen_I(IUnknown* receiver) {
    outlet_->Open();
    if (receiver) outlet_->SetReceiver(receiver, true);
    return S_OK;
}

HRESULT IZPackerImpl::PackerClose_I() {
    std::shared_ptr<FrameOutlet> outlet = outlet_;
    std::shared_ptr<FrameIntake> intake = intake_;
    // Close comes first, so that nothing more goes out while the intake drops its channels.
    // WaitIdle comes last, because it waits for deliveries that only end once Close has stopped
    // them.
    outlet->Close();
    intake->Reset();
    outlet->WaitIdle();
    return S_OK;
}

HRESULT IZPackerImpl::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    std::shared_ptr<FrameOutlet> outlet = outlet_;
    // Flags other than zero disconnect the old receiver without sending it an end of stream.
    return outlet->SetReceiver(receiver, flags == 0);
}

HRESULT IZPackerImpl::PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    Z_AV_PROPS format = intake_->Format();
    if (video) *video = format.vidProps;
    if (audio) *audio = format.audProps;
    return S_OK;
}

// The state is filled in even when the result is S_FALSE; `receiver` is then left untouched.
// Otherwise the caller owns the reference it gets.
HRESULT IZPackerImpl::PackerReceiverGet_I(eZState* state, IUnknown** receiver) {
    if (state) *state = outlet_->Stopped() ? eZS_Stopped : eZS_Running;
    ComPtr<IZReceiver_I> connected = outlet_->Receiver();
    if (!connected) return S_FALSE;
    if (receiver) *receiver = connected.As<IUnknown>().Detach();
    return S_OK;
}

HRESULT IZPackerImpl::PackerCurrentSourceSet_I(int32_t flag, IUnknown* owner, IUnknown* source, const char16_t* name) {
    intake_->SetJoinsSingle(flag != 0);
    // The object names itself as owner; a reference to itself would keep it alive for ever.
    outlet_->SetSource(IsSameObject(owner, Identity()) ? nullptr : owner, source, name);
    return S_OK;
}

HRESULT IZPackerImpl::PackerFormatSet_I(const char16_t* channel, IUnknown*, const Z_AV_PROPS* props) {
    if (!props) return E_POINTER;
    HRESULT hr = ComCall([&] { return intake_->SetFormat(channel ? channel : u"", *props); });
    // S_FALSE, for a record that was taken whole, is turned into S_OK, so callers see only success
    // or the failure.
    return FAILED(hr) ? hr : S_OK;
}

bool IZPackerImpl::PackerIsBusy_I() { return outlet_->IsWithReceiver(); }

// The outputs are written only with S_OK. A caller that passes newlyConnected takes the mark away
// from the outlet: PackerDeliverFrame_I will then not add the break, and the caller has to see to
// it. The references handed out are the caller's to release.
HRESULT IZPackerImpl::PackerReceiverWait_I(bool noWait, IUnknown* caller, IZReceiver_I** receiver, IUnknown** owner,
                                           bool* newlyConnected) {
    std::shared_ptr<FrameOutlet> outlet = outlet_;
    FrameOutlet::Target target;
    HRESULT hr = outlet->Wait(noWait, caller, Identity(), &target, newlyConnected);
    if (hr != S_OK) return hr;
    if (receiver) *receiver = ComPtr<IZReceiver_I>(target.receiver.Get()).Detach();
    if (owner) *owner = target.owner.Detach();
    return S_OK;
}

HRESULT IZPackerImpl::PackerDeliverFrame_I(IUnknown* source, IZFFrame_I* frame) {
    std::shared_ptr<FrameOutlet> outlet = outlet_;
    return outlet->PutFrame(source, Identity(), frame);
}

// noWait concerns only a missing receiver. One that is connected but answers PACKER_E_NOT_NOW is
// still asked again until it takes the end or the delivery is aborted.
HRESULT IZPackerImpl::PackerDeliverEOS_I(IUnknown* source, uint32_t flags, bool noWait) {
    std::shared_ptr<FrameOutlet> outlet = outlet_;
    return outlet->PutEOS(source, Identity(), flags,
                          noWait ? FrameOutlet::EndWaits::UntilTaken : FrameOutlet::EndWaits::ForReceiver);
}

// The first offer is made at once on the calling thread. The flush count is taken here, so a flush
// at any later time cancels the offers that remain.
void IZPackerImpl::PackerOfferEOS_I(std::function<bool()> isOver) {
    OfferEnd({outlet_, QueryFor<IZLink_I>(Identity()), std::move(isOver), outlet_->Flushes()});
}

bool IZPackerImpl::PackerIsCurrentSource_I(IUnknown* object) { return outlet_->IsSource(object); }

bool IZPackerImpl::PackerSourceAbort_I(IUnknown* source) { return outlet_->AbortSource(source); }

// Ends the waits under way and nothing else: frames already downstream stay valid, and later
// deliveries may wait again.
void IZPackerImpl::PackerDeliveriesAbort_I() { outlet_->AbortWaits(); }

// Starts a flush and does not end it, so blocking deliveries get E_ABORT until the outlet's
// EndFlush or Open.
void IZPackerImpl::PackerFramesRecall_I() { outlet_->BeginFlush(); }

ComPtr<IUnknown> IZPackerImpl::PackerOwnerGet_I() { return outlet_->Owner(); }

std::u16string IZPackerImpl::PackerSourceNameGet_I() { return outlet_->SourceName(); }

void IZPackerImpl::PackerSourceRename_I(const char16_t* name) { outlet_->RenameSource(name); }

bool IZPackerImpl::PackerWaitsForReceiver_I() { return outlet_->IsAwaitingReceiver(); }

void IZPackerImpl::PackerNonBlockingSet_I(bool nonBlocking) { outlet_->SetNonBlocking(nonBlocking); }

void IZPackerImpl::PackerCourierSet_I(std::shared_ptr<FrameCourier> courier) {
    intake_->SetCourier(std::move(courier));
}

bool IsDeliveringThread(IUnknown* object) { return FrameOutlet::IsThreadDelivering(IdentityOf(object)); }

bool IsDeliveryRecalled() { return FrameOutlet::IsThreadRecalled(); }

std::function<bool()> WatchForFlush() { return FrameOutlet::WatchThreadsFlush(); }

// Only the address is kept, so the function must outlive the scope. The pointer belongs to the
// thread and goes back to null, not to an earlier value, so scopes must end on their own thread
// and must not be nested.
KeptFrameScope::KeptFrameScope(const std::function<bool()>& isFlushed) { FrameOutlet::isKeptFrameFlushed = &isFlushed; }
KeptFrameScope::~KeptFrameScope() { FrameOutlet::isKeptFrameFlushed = nullptr; }

bool IsDeliveryAwaited() { return FrameOutlet::IsThreadAwaited(); }

bool IsDeliveryClosedOn() {
    // Spares threads outside a delivery the lock that the whole process shares.
    if (!IsDeliveringThread()) return false;
    Closings& closings = Closings::All();
    Hold hold(closings.lock);
    return FrameOutlet::IsThreadClosedOn(closings.objects);
}

ClientCallScope::ClientCallScope(IUnknown* identity) : call_(std::make_unique<ClientCall>(identity)) {}
ClientCallScope::~ClientCallScope() = default;

// Calls that last long are not waited for, but make the result false. They are looked for after
// the wait, so one that came to count as long in the meantime is found too. A thread that is
// itself in a client's call waits 100 ms instead of a second.
bool AwaitClients(IUnknown* object) {
    auto hasFrame = [own = IdentityOf(object)](const ClientCall& call) {
        return call.IsOf(own) || call.HasFrameOf(own);
    };
    auto isKept = [&](const ClientCall& call) { return call.LastsLong() && hasFrame(call); };
    auto isAwaited = [&](const ClientCall& call) { return !call.LastsLong() && hasFrame(call); };
    return AwaitCalls(isAwaited, ClientCall::IsInOne() ? kFrameWait : kClientWait) && !ClientCall::AnyOther(isKept);
}

// `begin` is when the caller started to wait, and the time since then comes off the second
// allowed: after 300 ms, 700 remain. Rounding up keeps the sum within the limit. A thread inside a
// client's call does not wait at all.
void AwaitOwnClients(IUnknown* object, std::chrono::steady_clock::time_point begin) {
    auto isOwn = [own = IdentityOf(object)](const ClientCall& call) { return call.IsOf(own); };
    const auto spent = std::chrono::ceil<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
    if (!ClientCall::IsInOne()) AwaitCalls(isOwn, kClientWait - spent);
}

bool IsKeptByClient(IUnknown* object) {
    AwaitOwnClients(object);
    auto hasFrame = [own = IdentityOf(object)](const ClientCall& call) {
        return call.IsOf(own) || call.HasFrameOf(own);
    };
    // This also finds calls of the object's own that outlasted the first wait, along with those of
    // other objects that have its frame.
    return !AwaitCalls(hasFrame, kFrameWait);
}

// The two waits have limits of their own, so together they can take about two seconds. An object
// that is no packer skips the first.
void AwaitReturn(IUnknown* object) {
    const ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(object);
    const auto latest = std::chrono::steady_clock::now() + kClientWait;
    while (packer && packer->PackerIsBusy_I() && std::chrono::steady_clock::now() < latest) SleepMillisecond();
    AwaitClients(object);
}

// True at once when a client call of another object has the frame. Otherwise the packer's receiver
// and the object's own clients get 100 ms: if they are done after 30, the answer is false; if one
// is still busy after that time, it is true.
bool IsStillOut(IUnknown* object) {
    const ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(object);
    const auto latest = std::chrono::steady_clock::now() + kFrameWait;
    const IUnknown* const own = IdentityOf(object);
    auto isElsewhere = [own](const ClientCall& call) { return !call.IsOf(own) && call.HasFrameOf(own); };
    auto isOwn = [own](const ClientCall& call) { return call.IsOf(own); };
    while (!ClientCall::AnyOther(isElsewhere)) {
        if (!(packer && packer->PackerIsBusy_I()) && !ClientCall::AnyOther(isOwn)) return false;
        if (std::chrono::steady_clock::now() > latest) break;
        SleepMillisecond();
    }
    return true;
}

ClosingScope::ClosingScope(std::vector<ComPtr<IUnknown>> objects) : objects_(std::move(objects)) {
    std::erase_if(objects_, [](const ComPtr<IUnknown>& object) { return !object; });
    for (ComPtr<IUnknown>& object : objects_) object = object.As<IUnknown>();
    Closings& closings = Closings::All();
    Hold hold(closings.lock);
    // With the room reserved, push_back cannot throw halfway. A constructor that throws gets no
    // destructor call, and pointers already added would stay in the list.
    closings.objects.reserve(closings.objects.size() + objects_.size());
    for (const ComPtr<IUnknown>& object : objects_) closings.objects.push_back(object.Get());
}

ClosingScope::~ClosingScope() {
    Closings& closings = Closings::All();
    Hold hold(closings.lock);
    // Removes one entry for each object, so an object that two scopes are closing stays listed
    // until the second one ends. The references in objects_ are released after this body, when the
    // lock is free again.
    for (const ComPtr<IUnknown>& object : objects_)
        closings.objects.erase(std::ranges::find(closings.objects, object.Get()));
}

}    // namespace nolvaret
