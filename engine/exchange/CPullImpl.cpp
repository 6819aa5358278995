#include "exchange/CPullImpl.h"

#include "foundation/FrameFlags.h"
#include "packer/Passage.h"

namespace nolvaret {
namespace {

constexpr int64_t kMaxWait = 100 * kMillisecond;
constexpr uint32_t kPauseMs = 20;                        // before a source without frames is asked again
constexpr uint32_t kLookMs = 2;                          // whether it is the turn of a frame that is kept
constexpr std::chrono::milliseconds kOfferEvery{100};    // off air: the player may be new, and shows it to its list

void MarkBreak(IZFrame& frame) {
    Z_TIME time;
    frame.FrameTimeGet(&time);
    time.eFFlags = WithBreak(time.eFFlags);
    frame.FrameTimeSet(&time);
}

// What the source knows us by; leaves it at the end.
struct Reader {
    explicit Reader(ComPtr<IZSource> source) : source(std::move(source)) {}
    ~Reader() {
        if (id) source->SourceFrameGetEx(&id, 0, nullptr, eFGT_Remove);
    }

    ComPtr<IZSource> source;
    int64_t id = 0;
};

// On its way to the owner's receiver a pause may hold the frame: then the source goes on without us.
struct Held final : Passage {
    Held(Reader& reader, int32_t flags) : reader(reader), flags(flags) {}
    void OnHeld() override {
        if (reader.source.As<IZSender_I>())    // a client's own source may not know this flag
            reader.source->SourceFrameGetEx(&reader.id, 0, nullptr, flags | kTakesNone);
    }

    Reader& reader;
    const int32_t flags;
};

}    // namespace

struct CPullImpl::Link {
    Link(IZSource* source, IUnknown* object, Owner* owner)
        : source(source), object(QueryFor<IZLink_I>(object)), owner(owner), readerFlags(owner->ReaderFlags_I()) {}

    ComPtr<IZSource> Source() {
        Hold hold(lock);
        return source;
    }

    // For a caller that holds the owner's object. Returns the one before, to be released with every lock free.
    ComPtr<IZSource> Replace(ComPtr<IZSource> next) {
        readerFlags = owner->ReaderFlags_I();
        Hold hold(lock);
        std::swap(source, next);
        return next;
    }

    Lock lock;
    ComPtr<IZSource> source GUARDED_BY(lock);
    const ComPtr<IZLink_I> object;    // whose part the owner is
    Owner* const owner;
    std::atomic<int32_t> readerFlags;    // while the thread waits for a frame the owner may go
};

HRESULT CPullImpl::Connect(IZSource* source, IUnknown* object, Owner* owner) {
    if (!source) {
        Disconnect();
        return S_OK;
    }
    ComPtr<IZSource> next(source);
    {
        Hold hold(lock_);
        if (connection_) next = connection_->link->Replace(std::move(next));
        if (connection_ && connection_->thread.Signal()) return S_OK;
    }
    auto fresh = std::make_shared<Connection>();
    fresh->link = std::make_shared<Link>(source, object, owner);
    HRESULT hr = fresh->thread.Start("pull input",
                                     [link = fresh->link](ThreadControl& thread) { InputThreadProc(*link, thread); });
    if (FAILED(hr)) return hr;
    Hold hold(lock_);
    std::swap(connection_, fresh);
    return S_OK;
}

std::shared_ptr<void> CPullImpl::Detach() {
    std::shared_ptr<Connection> connection;
    Hold hold(lock_);
    std::swap(connection, connection_);
    return connection;
}

void CPullImpl::InputThreadProc(Link& link, ThreadControl& thread) {
    std::unique_ptr<Reader> reader;
    bool isFirst = true, hasHung = false;
    bool asksAgain = false;    // behind a pause: what has ended in it may play anew, or have a successor
    ComPtr<IZFrame> kept;      // for our turn, until the source has a newer one
    HeardSender heard;
    heard.Begin(std::chrono::steady_clock::now());
    while (thread.Runs()) {
        if (ComPtr<IZSource> source = link.Source(); !reader || reader->source != source)
            reader = std::make_unique<Reader>(source);
        ComPtr<IZFrame> frame;
        const int64_t wait = hasHung || kept ? 0 : kMaxWait;    // its end is due as soon as its turn comes
        HRESULT hr = reader->source->SourceFrameGetEx(&reader->id, wait, frame.Put(), link.readerFlags);
        if (hr != Z_E_TIMEOUT) kept.Reset();
        if (hr == Z_E_NOT_FOUND) {    // the source has forgotten us
            reader->id = 0;
            continue;
        }
        if (hr == Z_E_END_OF_MEDIA && std::exchange(asksAgain, false)) {
            heard.MayLookAtEnd();
            continue;
        }
        ComPtr<IUnknown> object = ComPtr<IUnknown>::Attach(link.object->LinkedObject_I());
        if (!object) return;
        const auto now = std::chrono::steady_clock::now();
        if (frame && link.owner->HasComeBack_I(*frame.Get())) {
            frame.Reset();
            isFirst = true;
            hr = Z_E_TIMEOUT;
        }
        hasHung = !frame && link.owner->HasHung_I();
        if (kept && !hasHung) {
            if (!link.owner->TakesEnd_I() && heard.Silence(now) < kOfferEvery) {
                object.Reset();
                thread.Wait(kLookMs);
                continue;
            }
            frame = kept;
        }
        if (!frame) {
            const bool takesEnd = link.owner->TakesEnd_I();
            if (!takesEnd) heard.AwaitsTurn(now);
            const bool isOver = hr == Z_E_END_OF_MEDIA || hasHung || heard.Silence(now) > link.owner->MaxSilence_I();
            if (isOver) {
                link.owner->SourceIsOver_I();
                ComPtr<IZSource> successor;
                if (heard.MayLook(takesEnd, now) && !hasHung)    // one that hangs still has its name
                    successor = link.owner->FindSuccessor_I();
                if (successor) {
                    link.Replace(std::move(successor));
                } else if (takesEnd && !heard.IsEndTold()) {
                    const uint64_t end = heard.TellEnd();
                    if (link.owner->PutEnd_I() == E_ABORT) heard.TellAgain(end);
                }
            }
            object.Reset();
            if (hr == Z_E_TIMEOUT) continue;
            isFirst = true;
            thread.Wait(kPauseMs);
            continue;
        }
        heard.Begin(now);
        if (std::exchange(isFirst, false)) MarkBreak(*frame);
        {
            const Held passed(*reader, link.readerFlags);
            hr = link.owner->PutFrame_I(frame.As<IZFFrame_I>().Get());
        }
        const auto put = std::chrono::steady_clock::now();
        heard.Took(now, put, hr == S_OK);
        asksAgain |= put - now >= kLongPut;
        object.Reset();
        if (hr == Z_E_END_OF_MEDIA) thread.Wait();
        kept = hr == PACKER_E_NOT_NOW ? std::move(frame) : nullptr;
    }
}

}    // namespace nolvaret
