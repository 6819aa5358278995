#include "exchange/RemoteSender.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>

#include "exchange/CPullImpl.h"
#include "exchange/LentSender.h"
#include "exchange/SenderEnd.h"
#include "exchange/SenderLink.h"
#include "exchange/UniqueNames.h"
#include "foundation/TextTools.h"
#include "packer/PackerInterfaces.h"
#include "platform/link/UserFolder.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// How long a question may take: a description, the current frame, or a whole search by prefix.
constexpr auto kAnswerWait = 1s;
constexpr auto kWayBack = 20ms;    // for the answer to a wait that has run out at the sender

// What nothing but its owner may do to a sender.
class ReadOnlyObject : public IZObject, public IZProps {
public:
    HRESULT ObjectNameSet(const char16_t*) override { return E_ACCESSDENIED; }
    HRESULT ObjectStart(IUnknown*) override { return E_ACCESSDENIED; }
    HRESULT ObjectClose() override { return E_ACCESSDENIED; }
    HRESULT ObjectStateGet(eZState*) override { return E_ACCESSDENIED; }
    HRESULT ObjectCallbackSet(IZCallback*, int64_t) override { return E_ACCESSDENIED; }
    HRESULT ObjectCallbackSetFunc(PFOnEvent, PFOnFrame, int64_t) override { return E_ACCESSDENIED; }
    HRESULT ObjectCommandExecute(const char16_t*, const char16_t*, IUnknown*, BSTR*) override { return E_ACCESSDENIED; }
    HRESULT ObjectVirtualSourceCreate(int32_t, const char16_t*, const char16_t*) override { return E_ACCESSDENIED; }
    HRESULT ObjectGetInternal(const char16_t*, IUnknown**) override { return E_ACCESSDENIED; }

    HRESULT PropsSet(const char16_t*, const char16_t*) override { return E_ACCESSDENIED; }
    HRESULT PropsGetCount(const char16_t*, int32_t*) override { return E_ACCESSDENIED; }
    HRESULT PropsGetByIndex(const char16_t*, int32_t, BSTR*, BSTR*, int32_t*) override { return E_ACCESSDENIED; }
    HRESULT PropsRemove(const char16_t*) override { return E_ACCESSDENIED; }
    HRESULT PropsInfoGet(const char16_t*, eZInfoType, BSTR*) override { return E_ACCESSDENIED; }
    HRESULT PropsOptionGetCount(const char16_t*, int32_t*) override { return E_ACCESSDENIED; }
    HRESULT PropsOptionGetByIndex(const char16_t*, int32_t, BSTR*, BSTR*) override { return E_ACCESSDENIED; }
    HRESULT PropsOptionSetByIndex(const char16_t*, int32_t) override { return E_ACCESSDENIED; }
    HRESULT PropsOptionGet(const char16_t*, int32_t*, BSTR*, BSTR*) override { return E_ACCESSDENIED; }
};

// Pulls the frames of a stand-in and puts them into one receiver, in the stand-in's name.
class PushedChannel final : public ComObject<PushedChannel, IUnknown>, private CPullImpl::Owner {
public:
    using Exposes = Interfaces<IUnknown>;

    PushedChannel(std::u16string id, std::u16string params, IUnknown* sender, ComPtr<IZReceiver_I> receiver)
        : id(std::move(id)), params(std::move(params)), sender_(sender), receiver_(std::move(receiver)) {}

    HRESULT Start() { return pull_.Connect(sender_.As<IZSource>().Get(), Identity(), this); }
    // The caller may hold what the receiver waits for.
    void Stop() {
        // The work itself is empty: it only carries what Detach gave back, so that this ends on a
        // thread of the pool and not on the caller's.
        QueueWork([ending = pull_.Detach()] {});
    }

    const std::u16string id, params;

private:
    // A sender with a pace of its own keeps that here: the receiver follows it, as one that pulls does.
    HRESULT PutFrame_I(IZFFrame_I* frame) override {
        int32_t size = 0;
        int64_t hasPace = 0;
        // The tag has to be there and not be zero; otherwise the frame is passed on as it came.
        if (QueryFor<IZFFrame>(frame)->ZFDataGet(kPaceTag, &size, &hasPace) == S_OK && hasPace) {
            Z_TIME time{};
            frame->FrameTimeGet(&time);
            // Added to the flags, so that a Break on the same frame isn't lost.
            time.eFFlags |= eZFF_Live;
            frame->FrameTimeSet(&time);
        }
        return receiver_->ReceiverPutFrame_I(id.c_str(), sender_.Get(), frame);
    }
    HRESULT PutEnd_I() override { return receiver_->ReceiverPutEOS_I(id.c_str(), sender_.Get(), kWholeSenderEnds); }

    const ComPtr<IUnknown> sender_;
    const ComPtr<IZReceiver_I> receiver_;
    CPullImpl pull_;
};

// Any thread may call. It has one link for questions, and one for each reader.
class RemoteSender final : public ComObject<RemoteSender, IZSender_I, IZSource, ReadOnlyObject, IZStandIn_I> {
public:
    using Exposes = Interfaces<IZSender_I, IZSource, IZObject, IZProps, IZStandIn_I>;

    // The members are initialized in the order of their declaration, so entry_ and process_ are
    // read from the link before questions_ takes it over. Moving questions_ above them in the
    // class would make them read a null pointer.
    RemoteSender(std::unique_ptr<SenderLink> link, SenderDescription description)
        : entry_(link->Entry()),
          process_(link->Process()),
          found_(std::move(description)),
          questions_(std::move(link)) {}

    // ---- IZSender_I ----
    HRESULT SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                               int32_t* streaming) override;
    HRESULT SenderChannelRemove_I(const char16_t* channel) override;
    HRESULT SenderChannelGetCount_I(int32_t* count) override;
    HRESULT SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) override;
    HRESULT SenderNameGet_I(BSTR* name) override { return GiveText(found_.name, name); }
    HRESULT SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override;
    HRESULT SenderPluginAdd_I(IUnknown*, int64_t) override { return E_ACCESSDENIED; }
    HRESULT SenderPluginRemove_I(IUnknown*) override { return E_ACCESSDENIED; }

    // ---- IZSource ----
    HRESULT SourceFrameGet(int64_t maxWait, IZFrame** frame, int32_t flags) override {
        // Any failure, the end of the stream included, becomes S_FALSE here. Who needs the reason
        // has to call SourceFrameGetEx.
        return FAILED(SourceFrameGetEx(nullptr, maxWait, frame, flags)) ? S_FALSE : S_OK;
    }
    HRESULT SourceFrameGetEx(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags) override;

    IZLink_I* Sender_I() override { return nullptr; }
    int64_t Unanswered_I() override {
        // Read once, since a reader may clear it between the test and the subtraction. A silence
        // of 1.5 s gives 15,000,000.
        const Clock::time_point since = unansweredSince_;
        return since == Clock::time_point() ? 0 : std::chrono::nanoseconds(Clock::now() - since).count() / 100;
    }
    bool HasItsName_I() override { return true; }    // its gate ends with the name
    bool IsGone_I() override { return isGone_; }

    // ---- IZObject, IZProps ----
    HRESULT ObjectNameGet(BSTR* name) override { return SenderNameGet_I(name); }
    HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params) override;
    // Answers from the description taken when the sender was found, so later changes there don't
    // show. All other names are refused.
    HRESULT PropsGet(const char16_t* name, BSTR* value) override {
        const std::string option = ToUtf8(name);
        if (EqualNoCase(option, "duration")) return GiveText(found_.duration, value);
        return EqualNoCase(option, "rate_control") ? GiveText(found_.rateControl, value) : E_ACCESSDENIED;
    }

private:
    struct Reader {
        // Held during the whole wait for a frame, so two calls with the same id take turns while
        // other readers go on.
        Lock lock;
        std::unique_ptr<SenderLink> link GUARDED_BY(lock);    // null: the sender had gone
    };
    // Shared by all callers that give no id. It can't meet a number that was given out, as those
    // begin at 1.
    static constexpr int64_t kDefaultReader = -1;

    static HRESULT GiveText(const std::string& text, BSTR* out) {
        if (!out) return E_POINTER;
        *out = BStr(text).Detach();
        return S_OK;
    }
    std::shared_ptr<Reader> FindOrAdd(int64_t* id);

    const std::string entry_;
    const pid_t process_;
    const SenderDescription found_;

    std::atomic<Clock::time_point> unansweredSince_{};    // no time: it answers
    std::atomic<bool> isGone_{false};                     // a reader has found its gate closed

    // Apart from lock_, because a question may wait for a second and readers and channels must not
    // wait with it.
    Lock questionsLock_;
    const std::unique_ptr<SenderLink> questions_;

    Lock lock_;
    std::map<int64_t, std::shared_ptr<Reader>> readers_ GUARDED_BY(lock_);
    int64_t lastReader_ GUARDED_BY(lock_) = 0;
    std::vector<ComPtr<PushedChannel>> channels_ GUARDED_BY(lock_);    // they keep us alive until they are removed
};

HRESULT RemoteSender::SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                                         int32_t* streaming) {
    auto target = QueryFor<IZReceiver_I>(receiver);
    if (!target) return E_NOINTERFACE;
    return ComCall([&] {
        // Usually there is none, so the result is ignored. If the new channel fails to start, the
        // old one is gone all the same.
        SenderChannelRemove_I(channel);    // one of that name gives way
        auto added = MakeObject<PushedChannel>(channel ? channel : u"", params ? params : u"", Identity(), target);
        if (streaming) *streaming = 1;
        // Held from the start until the channel is in the list, so that a call to remove it
        // meanwhile waits and then finds it. One that didn't start is never listed.
        Hold hold(lock_);
        const HRESULT hr = added->Start();
        if (SUCCEEDED(hr)) channels_.push_back(added);
        return hr;
    });
}

HRESULT RemoteSender::SenderChannelRemove_I(const char16_t* channel) {
    return ComCall([&] {
        // Keeps the channel alive past the lock: it is stopped, and perhaps destroyed, only after
        // the list is free again.
        ComPtr<PushedChannel> removed;
        Hold hold(lock_);
        // A null channel is the one with the empty name, as it is when adding.
        const auto found = std::find_if(channels_.begin(), channels_.end(),
                                        [&](const auto& other) { return other->id == (channel ? channel : u""); });
        if (found == channels_.end()) return Z_E_NO_ENTRY;
        removed = std::move(*found);
        channels_.erase(found);
        hold.unlock();
        removed->Stop();
        return S_OK;
    });
}

HRESULT RemoteSender::SenderChannelGetCount_I(int32_t* count) {
    if (!count) return E_POINTER;
    Hold hold(lock_);
    *count = static_cast<int32_t>(channels_.size());
    return S_OK;
}

HRESULT RemoteSender::SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) {
    Hold hold(lock_);
    // The positions move up when a channel is removed, so an index holds only until then. Either
    // output may be null if it isn't wanted.
    if (index < 0 || index >= std::ssize(channels_)) return E_INVALIDARG;
    if (channel) *channel = BStr(std::u16string_view(channels_[size_t(index)]->id)).Detach();
    if (params) *params = BStr(std::u16string_view(channels_[size_t(index)]->params)).Detach();
    return S_OK;
}

// Of a sender that doesn't answer now, those that it had when it was found.
HRESULT RemoteSender::SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    return ComCall([&] {
        SenderDescription now = found_;
        Hold hold(questionsLock_);
        // Starts from the description that was found and ignores the result, so the caller gets
        // S_OK and the older formats when no answer comes. The second counts from when the lock is
        // ours, not from the call.
        questions_->Describe(Clock::now() + kAnswerWait, &now);
        if (video) *video = now.video;
        if (audio) *audio = now.audio;
        return S_OK;
    });
}

// Always as ARGB32.
HRESULT RemoteSender::ObjectFrameGet(IZFrame** frame, const char16_t*) {
    if (!frame) return E_POINTER;
    return ComCall([&] {
        // Reckoned before the lock, so time spent behind another question counts. Even if it has
        // passed by then, the sender is asked once.
        const Clock::time_point deadline = Clock::now() + kAnswerWait;
        ComPtr<IZFrame> shown;
        Hold hold(questionsLock_);
        HRESULT hr;
        // Only a timeout is tried again; any other failure ends the loop at once and is returned.
        while ((hr = questions_->CurrentFrame(deadline, shown.Put())) == Z_E_TIMEOUT && Clock::now() < deadline)
            std::this_thread::sleep_for(10ms);    // it has none yet
        return FAILED(hr) ? hr : shown->FrameClone(frame, eZFC_Reference, eZFCC_ARGB32);
    });
}

// An id of 0 gets a new number, written back for the caller's next calls: 1 for the first, then 2.
// A negative id is added under its own value when it isn't there. A positive one that isn't there,
// as after its removal, gives null.
std::shared_ptr<RemoteSender::Reader> RemoteSender::FindOrAdd(int64_t* id) {
    Hold hold(lock_);
    if (const auto found = readers_.find(*id); found != readers_.end()) return found->second;
    if (*id > 0) return nullptr;
    if (*id == 0) *id = ++lastReader_;
    auto reader = readers_[*id] = std::make_shared<Reader>();
    // Taken while lock_ is held, so the order is lock_ first, then the reader's. Whoever holds a
    // reader's lock must not ask for lock_.
    Hold own(reader->lock);
    // A reader that fails to connect stays in the map with a null link: its later calls report the
    // end of the stream and don't try again.
    reader->link = SenderLink::Connect(entry_);
    if (reader->link && reader->link->Process() != process_) reader->link.reset();    // another has taken the name
    return reader;
}

// One call both makes a reader and reads from it. The steps have to keep their order: removal
// first, as it must not add a reader, then the lookup under lock_, and only with that free the
// wait under the reader's own lock.
HRESULT RemoteSender::SourceFrameGetEx(int64_t* id, int64_t maxWait, IZFrame** frame, int32_t flags) {
    // Cleared first, so the caller has null whichever way the call fails.
    if (frame) *frame = nullptr;
    int64_t defaultReader = kDefaultReader;
    if (!id) id = &defaultReader;
    return ComCall([&] {
        if (flags == eFGT_Remove) {
            Hold hold(lock_);
            // S_FALSE means that it was removed. A call that is still waiting in that reader
            // shares it and finishes undisturbed.
            return readers_.erase(*id) ? S_FALSE : Z_E_NOT_FOUND;
        }
        const std::shared_ptr<Reader> reader = FindOrAdd(id);
        if (!reader) return Z_E_NOT_FOUND;
        // With neither a frame nor kTakesNone the call only makes the reader, so a client can have
        // its number and its link before it wants the first frame.
        if (!frame && !(flags & kTakesNone)) return S_OK;
        // A negative wait means one second. The time runs from here, so waiting for the reader's
        // lock uses it up, while connecting doesn't.
        const Clock::time_point end = Clock::now() + ToDuration(maxWait < 0 ? kSecond : maxWait);
        Hold hold(reader->lock);
        // Set anew by each call that gets this far, so IsGone_I tells what the latest of them
        // found.
        isGone_ = !reader->link || reader->link->HasEnded();
        if (isGone_) return Z_E_END_OF_MEDIA;
        if (!frame) {
            reader->link->TakeNone();
            return S_OK;
        }
        HRESULT hr;
        // Runs at least once, so a wait of 0 still asks the sender for a frame and gives the
        // answer kWayBack to arrive.
        do {    // the sender waits only so long at a time
            const int64_t left = std::chrono::nanoseconds(end - Clock::now()).count() / 100;
            hr = reader->link->NextFrame(left, flags & eFGT_FlushBuffers, end + kWayBack, frame);
        } while (hr == Z_E_TIMEOUT && Clock::now() < end);
        Clock::time_point none{};
        // A timeout that the sender itself reported counts as an answer and clears the mark for
        // all readers. Otherwise the mark is set only if there is none, to the end of the first
        // wait in vain. With waits of 1 s that begin at second 0, it is set to second 1, the wait
        // ending at second 2 leaves it there, and at second 3 Unanswered_I gives 20,000,000.
        if (hr != Z_E_TIMEOUT || reader->link->IsAnswered())
            unansweredSince_ = none;
        else
            unansweredSince_.compare_exchange_strong(none, end);
        return hr;
    });
}

// One that has been asked who it is.
struct Asked {
    explicit Asked(const std::string& entry) : link(SenderLink::Connect(entry)) {
        // With a deadline long past, this sends the question without waiting for the answer. The
        // result is then usually Z_E_TIMEOUT, which tells the callers to wait on. Without a link
        // the answer stays Z_E_NO_ENTRY.
        if (link) Wait({});
    }
    void Wait(Clock::time_point deadline) { answer = link->Describe(deadline, &description); }
    // An answer without a name doesn't count, whatever its entry.
    bool Has(std::string_view prefix) const {
        return SUCCEEDED(answer) && description.entry.starts_with(prefix) && !description.name.empty();
    }
    ComPtr<IUnknown> StandIn() {
        // Gives the link away, so this can be called only once, and Wait not after it.
        return ComPtr<IUnknown>(MakeObject<RemoteSender>(std::move(link), description)->Identity());
    }

    std::unique_ptr<SenderLink> link;
    SenderDescription description;
    HRESULT answer = Z_E_NO_ENTRY;
};

}    // namespace

std::vector<FoundSender> FindRemoteSenders(std::string_view prefix) {
    std::vector<std::string> entries = UserFolder(UserFolder::kLeave).ListEntries();
    // Sorted, so that the senders come in the same order each time; it is the order of their
    // entries, not of their names.
    std::sort(entries.begin(), entries.end());
    // All are asked before any is waited for, so that several which hang cost one wait.
    std::vector<Asked> all(entries.begin(), entries.end());
    // One deadline for all: what the first one uses up is no longer there for the next.
    const Clock::time_point deadline = Clock::now() + kAnswerWait;
    std::vector<FoundSender> found;
    for (Asked& asked : all) {
        if (asked.answer == Z_E_TIMEOUT) asked.Wait(deadline);
        if (asked.Has(prefix)) found.push_back({asked.description.name, asked.StandIn()});
    }
    return found;
}

HRESULT FindRemoteSender(std::string_view prefix, std::string_view name, const std::function<bool()>& waits,
                         ComPtr<IUnknown>* sender) {
    Asked asked(UserFolder::EntryOf(UniqueName::Key(name)));
    // Without a callback there is one wait of a second. With one, the waits are 20 ms long and go
    // on for as long as it returns true, so the caller can give up early or hold out longer.
    if (asked.answer == Z_E_TIMEOUT && !waits) asked.Wait(Clock::now() + kAnswerWait);
    while (asked.answer == Z_E_TIMEOUT && waits && waits()) asked.Wait(Clock::now() + kWayBack);
    // Kept apart from Z_E_NO_ENTRY: something has the entry but hasn't said who it is, so asking
    // again later may help.
    if (asked.answer == Z_E_TIMEOUT) return Z_E_TIMEOUT;
    // The entry comes from a key made of the name, so the name that the sender gives is compared
    // as well, without regard to case. On failure *sender is left as it was.
    if (!asked.Has(prefix) || !EqualNoCase(asked.description.name, name)) return Z_E_NO_ENTRY;
    *sender = asked.StandIn();
    return S_OK;
}

}    // namespace nolvaret
