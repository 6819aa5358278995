/*
 * Checks how events and frames get from an object to callbacks, functions, sinks and plug-ins: in
 * which order, on which thread, and what happens when a listener hangs, leaves or closes the
 * object inside a call. Player's Fire tells the plug-ins first, on the calling thread, and then
 * passes the event to the event proxy, which queues it or, if it is synchronous, has the callback
 * told before returning. Listeners write into a Journal on which the tests wait, and a Gate holds
 * a listener inside its call until it is opened. Queued events need ClearStop before them, and
 * Close ends their delivery.
 */
#include <gmock/gmock.h>
#include <nolvaret/BStr.h>
#include <nolvaret/ClientObjects.h>
#include <nolvaret/MessageQueue.h>
#include <poll.h>

#include <condition_variable>
#include <functional>
#include <latch>
#include <mutex>
#include <thread>

#include "foundation/RWSynchro.h"
#include "framework/CProxyIZEvents_VB2.h"
#include "framework/IZPluginsImpl.h"
#include "tests/framework/Gate.h"
#include "tests/packer/TestFrame.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;

// What clients were told, in order.
class Journal {
public:
    void Add(std::string line) {
        std::lock_guard hold(lock_);
        lines_.push_back(std::move(line));
        changed_.notify_all();
    }
    // Waits without a time limit for at least this many lines, then hands over all there are and
    // leaves the journal empty. A surplus line that has already come thus shows up in the
    // comparison.
    std::vector<std::string> WaitFor(size_t lines) {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return lines_.size() >= lines; });
        return std::exchange(lines_, {});
    }
    // The condition holds at once for 0 lines, so this does not wait for listeners.
    std::vector<std::string> Take() { return WaitFor(0); }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<std::string> lines_;
};

std::string Line(const char16_t* channel, const char16_t* event, const char16_t* param) {
    // A null text is noted as "null", to tell it from an empty one.
    auto text = [](const char16_t* text) { return text ? ToUtf8(text) : "null"; };
    return text(channel) + " " + text(event) + " " + text(param);
}

class Callback final : public ComObject<Callback, IZCallback> {
public:
    using Exposes = Interfaces<IZCallback>;
    explicit Callback(std::function<void(const std::string& line, IUnknown* object)> told) : told_(std::move(told)) {}
    HRESULT OnEvent(int64_t data, const char16_t* channel, const char16_t* event, const char16_t* param,
                    IUnknown* object) override {
        userData = data;
        told_(Line(channel, event, param), object);
        // The failure must not matter to the caller: listeners further on still get their turn.
        return E_FAIL;
    }
    HRESULT OnFrame(int64_t, const char16_t* channel, IUnknown* frame) override {
        told_(ToUtf8(channel) + " frame", frame);
        return E_FAIL;
    }
    // A plain number, so it is to be read after the call is surely over, as after a synchronous
    // Fire.
    int64_t userData = 0;

private:
    std::function<void(const std::string&, IUnknown*)> told_;
};

// A sink that answers up to two of the interfaces.
class Sink final : public ComObject<Sink, IDispatch> {
public:
    using Exposes = Interfaces<IDispatch>;
    Sink(std::vector<GUID> ids, std::function<void(const std::string&)> told)
        : ids_(std::move(ids)), told_(std::move(told)) {}
    // Each listed interface is answered with the IDispatch of this object, since such a sink is
    // told through Invoke. For interfaces not on the list the base class answers.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        bool known = std::find(ids_.begin(), ids_.end(), id) != ids_.end();
        return ComObject::QueryInterface(known ? IID_IDispatch : id, object);
    }
    HRESULT GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const GUID&, char16_t**, uint32_t, uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT Invoke(int32_t method, const GUID&, uint32_t, uint16_t, DISPPARAMS* in, VARIANT*, EXCEPINFO*,
                   uint32_t*) override {
        std::string line = std::to_string(method);
        // Invoke gets its arguments in reverse, so counting down notes them in their real order,
        // as in "1 c E p +". The test comes before the decrement, so no arguments at all are fine
        // too. What is not a text is taken for an object: plus if there is one, minus if null.
        for (uint32_t i = in->cArgs; i-- > 0;)
            line += in->rgvarg[i].vt == VT_BSTR ? " " + ToUtf8(in->rgvarg[i].bstrVal)
                    : in->rgvarg[i].punkVal     ? " +"
                                                : " -";
        told_(line);
        return E_FAIL;
    }

private:
    std::vector<GUID> ids_;
    std::function<void(const std::string&)> told_;
};

// An object with events and plug-ins, as players have them.
class Player final : public ComObject<Player, IZPluginsImpl, IConnectionPointContainerImpl> {
public:
    using Exposes = Interfaces<IZPlugins, IZPlugins_I, IConnectionPointContainer>;
    // Until ClearStop is called, queued events are dropped.
    explicit Player(std::function<void()> ended = {}) : ended_(std::move(ended)) { events.ClearStop(); }
    ~Player() {
        // Runs before the members are destroyed. Tests wait for this call to know that the object
        // really goes.
        if (ended_) ended_();
    }
    IUnknown* Identity() override { return ComObject::Identity(); }
    CProxyIZEvents_VB2& Events() override { return events; }
    bool UsesEventsWindow() override { return true; }

    void Fire(std::string_view event, IUnknown* object = nullptr, bool sync = false) {
        // Plug-ins have been told by the time Fire returns, so their tests can look into the
        // journal without waiting.
        PluginsNotifyEvent("c", event, "p", object);
        events.FireEvent("c", event, "p", object, sync);
    }
    void Close() {
        // The signal comes first because it frees senders that wait for a listener. Plug-ins leave
        // after the event thread has been stopped. Taking the signal back does not start the queue
        // again: that needs ClearStop.
        events.SignalStop(true);
        events.StopEventThread();
        PluginsRemove(nullptr);
        events.SignalStop(false);
    }

    // The object has several bases that lead to IUnknown, so one of them has to be named.
    CProxyIZEvents_VB2 events{static_cast<IZPlugins*>(this)};

private:
    // Closes while the object is still a whole Player, before its destructor begins.
    void FinalRelease() override { Close(); }
    std::function<void()> ended_;
};

class Events : public testing::Test {
protected:
    std::function<void(const std::string&)> Note(const std::string& who) {
        return [this, who](const std::string& line) { journal.Add(who + ": " + line); };
    }
    ComPtr<Callback> NoteCallback() {
        return MakeObject<Callback>([this](const std::string& line, IUnknown*) { journal.Add("callback: " + line); });
    }
    uint32_t Advise(const GUID& point, std::vector<GUID> answers, const std::string& who) {
        ComPtr<IConnectionPoint> found;
        uint32_t cookie = 0;
        EXPECT_EQ(player->FindConnectionPoint(point, found.Put()), S_OK);
        // The sink is a temporary, so after this call the connection alone keeps it alive.
        EXPECT_EQ(found->Advise(MakeObject<Sink>(answers, Note(who)).Get(), &cookie), S_OK);
        return cookie;
    }

    // Declared before the player and so destroyed after it: listeners may write here until the
    // player has closed.
    Journal journal;
    ComPtr<Player> player = MakeObject<Player>();
};

// Plain functions cannot capture anything. A test that registers them must set this first.
Journal* functionJournal = nullptr;
HRESULT NoteEvent(int64_t userData, const char16_t* channel, const char16_t* event, const char16_t* param, IUnknown*) {
    functionJournal->Add("function " + std::to_string(userData) + ": " + Line(channel, event, param));
    return S_OK;
}
HRESULT NoteFrame(int64_t, const char16_t* channel, IUnknown*) {
    functionJournal->Add("function: " + ToUtf8(channel) + " frame");
    return S_OK;
}

TEST_F(Events, EveryKindOfListenerHasItsTurn) {
    functionJournal = &journal;
    player->events.CallbackSet(NoteCallback().Get(), 0);
    player->events.CallbackSetFunc(NoteEvent, NoteFrame, -5);
    Advise(IID_IZEvents, {IID_IZEvents}, "sink");
    Advise(IID_IZEvents, {IID_IZEventsEvent}, "safe sink");
    Advise(IID_IZEvents, {IID_IZEventsFrame}, "frame sink");
    player->Fire("E", player->Identity());
    // The order goes by the kind of listener, not by who came first: "sink" was connected before
    // "safe sink" but is told after it. The frame sink hears no events.
    EXPECT_THAT(journal.WaitFor(4),
                ElementsAre("callback: c E p", "function -5: c E p", "safe sink: 1 c E p +", "sink: 1 c E p +"));
    player->Fire("S", nullptr, true);
    EXPECT_THAT(journal.WaitFor(4),
                ElementsAre("callback: c S p", "function -5: c S p", "safe sink: 1 c S p -", "sink: 1 c S p -"));
    player->events.FireFrame("c", MakeObject<TestFrame>().Get(), false, false);
    // Sinks for frames get a frame as method 1, while those for the whole interface get it as
    // method 2. The sink for events alone stays silent.
    EXPECT_THAT(journal.WaitFor(4),
                ElementsAre("callback: c frame", "function: c frame", "frame sink: 1 c +", "sink: 2 c +"));
}

TEST_F(Events, TheCallbackAndTheFunctionsKeepTheirOwnUserData) {
    functionJournal = &journal;
    const auto callback = MakeObject<Callback>([](const std::string&, IUnknown*) {});
    player->events.CallbackSetFunc(NoteEvent, NoteFrame, 7);
    player->events.CallbackSet(callback.Get(), 5);
    player->Fire("E", nullptr, true);
    EXPECT_EQ(callback->userData, 5);
    // Removing the callback leaves the functions in place, with their 7.
    player->events.CallbackSet(nullptr, 0);
    player->Fire("E", nullptr, true);
    // No waiting is needed, because a synchronous Fire returns after the functions have been
    // called.
    EXPECT_THAT(journal.Take(), ElementsAre("function 7: c E p", "function 7: c E p"));
}

// He frees what they use.
TEST_F(Events, WhoTakesHisFunctionsBackHasTheirCallsBehindHim) {
    struct Client {
        static HRESULT OnEvent(int64_t userData, const char16_t*, const char16_t*, const char16_t*, IUnknown*) {
            Client& self = *reinterpret_cast<Client*>(userData);
            // Once through the gate, the handler spins until the audience has forgotten its
            // functions. So the call is surely still running when they are taken back.
            self.gate.Pass();
            while (self.events.HasCallbacks(EventItem::Event)) std::this_thread::yield();
            self.hasReturned = true;
            return S_OK;
        }
        EventAudience events{};
        Gate gate{};
        std::atomic<bool> hasReturned{false};
    };
    // Repeated because the outcome depends on how the two threads meet.
    for (int round = 0; round < 50; ++round) {
        Client client;
        client.events.CallbackSetFunc(Client::OnEvent, nullptr, reinterpret_cast<int64_t>(&client));
        std::thread teller([&] { client.events.CallCallbacks({EventItem::Event, {}, nullptr, {}, {}}); });
        client.gate.WaitInside();
        client.gate.Open();
        // This must first forget the functions, or the handler would spin for good, and then wait
        // for the running call. The client on this stack, which the handler uses, goes at the end
        // of the round.
        client.events.CallbackSetFunc(nullptr, nullptr, 0);
        EXPECT_TRUE(client.hasReturned);
        teller.join();
    }
}

// But for a sink that removes itself.
TEST_F(Events, WhoRemovesHisSinkHasItsCallsBehindHim) {
    // First the sink removes itself inside its call, then this thread removes it from outside.
    for (const bool isInside : {true, false}) {
        Gate gate;
        std::atomic<bool> hasReturned{false};
        EventAudience events;
        uint32_t cookie = 0;
        auto remove = [&] {
            const auto begin = std::chrono::steady_clock::now();
            EXPECT_EQ(events.Unadvise(cookie), S_OK);
            EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
        };
        auto told = [&](const std::string&) {
            gate.Pass();
            // Waiting here for the end of the call would be waiting for itself, so Unadvise has to
            // return at once.
            if (isInside) remove();
            while (events.HasSinks()) std::this_thread::yield();
            hasReturned = true;
        };
        EXPECT_EQ(events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, told).Get(), &cookie), S_OK);
        std::thread teller(
            [&] { events.CallSinks({EventItem::Event, {}, nullptr, {}, {}}, [](const void*) { return true; }); });
        gate.WaitInside();
        gate.Open();
        if (!isInside) remove();
        // From inside, the handler may still be on its way out at this point, so its end is
        // checked for the removal from outside alone.
        EXPECT_TRUE(hasReturned || isInside);
        teller.join();
    }
}

TEST_F(Events, ASenderDoesNotWaitForASinkThatNeedsItsLock) {
    CRWSynchroLiteRW lock;
    std::latch told{1};
    auto take = [&](const std::string&) {
        LockGuard hold(lock);
        told.count_down();
    };
    uint32_t cookie = 0;
    EXPECT_EQ(player->events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, take).Get(), &cookie), S_OK);
    {
        LockGuard hold(lock);
        const auto begin = std::chrono::steady_clock::now();
        // The sink needs the lock held here and cannot finish before it is released. The
        // synchronous Fire must give up waiting within the second.
        player->Fire("E", nullptr, true);
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
    }
    told.wait();
    // The sink uses the lock and the latch of this test, while the player lives on in the fixture.
    // Closing ends the calls before those two go.
    player->Close();
}

TEST_F(Events, SinksAreFiledByWhatTheyAnswer) {
    ComPtr<IConnectionPoint> point;
    EXPECT_EQ(player->FindConnectionPoint(IID_IZEventsFrame, point.Put()), S_OK);
    EXPECT_EQ(player->FindConnectionPoint(IID_IUnknown, point.Put()), CONNECT_E_NOCONNECTION);
    // The upper half of a cookie is the list: 0 for IZEvents, 1 for frames, 2 for events. The
    // lower half is a number within it, from 1. This sink answers two interfaces and is filed
    // under IZEvents, though it came through the other point.
    EXPECT_EQ(Advise(IID_IZEventsEvent, {IID_IZEvents, IID_IZEventsEvent}, "a"), 0x00000001u);
    EXPECT_EQ(Advise(IID_IZEvents, {IID_IZEventsFrame}, "b"), 0x00010001u);
    EXPECT_EQ(Advise(IID_IZEvents, {IID_IZEventsEvent}, "c"), 0x00020001u);
    EXPECT_EQ(Advise(IID_IZEvents, {IID_IZEvents}, "d"), 0x00000002u);
    // There is no connection 0, no list 3, and no second sink in list 1.
    for (uint32_t wrong : {0u, 0x00030001u, 0x00010002u})
        EXPECT_EQ(player->events.Unadvise(wrong), CONNECT_E_NOCONNECTION);
    EXPECT_EQ(player->events.Unadvise(1), S_OK);
    EXPECT_EQ(player->events.Unadvise(1), CONNECT_E_NOCONNECTION);
    // The number freed by the removal is given out again.
    EXPECT_EQ(Advise(IID_IZEvents, {IID_IZEvents}, "e"), 0x00000001u);
    EXPECT_EQ(player->events.ConnectionsOf(IID_IZEvents).size(), 2u);
    uint32_t cookie = 7;
    EXPECT_EQ(player->events.Advise(MakeObject<Sink>(std::vector<GUID>{}, Note("x")).Get(), &cookie),
              CONNECT_E_CANNOTCONNECT);
    // A failed connection sets the cookie to 0, whatever it held before.
    EXPECT_EQ(cookie, 0u);
    EXPECT_EQ(player->events.Advise(nullptr, &cookie), E_POINTER);
}

TEST_F(Events, AFullQueueLosesTheOldest) {
    Gate gate;
    std::vector<int> got;
    std::latch last{1};
    auto callback = MakeObject<Callback>([&](const std::string& line, IUnknown*) {
        // Lines look like "c 12 p", so the number begins at the third character.
        int number = std::stoi(line.substr(2));
        // The event -1 holds the event thread here, so that the ones after it pile up in the
        // queue.
        if (number < 0) return gate.Pass();
        got.push_back(number);
        if (number == 1024) last.count_down();
    });
    player->events.CallbackSet(callback.Get(), 0);
    player->Fire("-1");
    gate.WaitInside();
    // These are 1025 events, one more than the queue holds, so 0 is lost and 1 to 1024 arrive.
    for (int i = 0; i <= 1024; ++i) player->Fire(std::to_string(i));
    gate.Open();
    last.wait();
    // The callback uses locals of this test, so the events are closed before those go.
    player->Close();
    ASSERT_EQ(got.size(), 1024u);
    for (int i = 0; i < 1024; ++i) ASSERT_EQ(got[i], i + 1);
}

TEST_F(Events, FramesThatHoldTooMuchMemoryGoBeforeEvents) {
    auto audience = std::make_shared<EventAudience>();
    auto queue = std::make_shared<EventQueue>(audience);
    Gate gate;
    audience->CallbackSet(MakeObject<Callback>([&](const std::string& line, IUnknown*) {
                              line == "hold null null" ? gate.Pass() : journal.Add(line);
                          }).Get(),
                          0);
    queue->Open();
    auto put = [&](EventItem::Kind kind, const char* name, int64_t bytes) {
        EventQueue::Record record{{kind, BStr(name), nullptr, {}, {}}};
        // The size is merely declared. No such memory is taken, and the queue goes by this number.
        record.bytes = bytes;
        queue->Put(std::move(record), false);
    };
    put(EventItem::Event, "hold", 0);
    gate.WaitInside();
    put(EventItem::Event, "first", 0);
    // Together these claim 800 MB. The oldest go until 400 MB are left, in frames 2 and 3, while
    // the event "first" stays although it is older than all of them.
    for (const char* name : {"0", "1", "2", "3"}) put(EventItem::Frame, name, 200 << 20);
    put(EventItem::Event, "last", 0);
    gate.Open();
    EXPECT_THAT(journal.WaitFor(4), ElementsAre("first null null", "2 frame", "3 frame", "last null null"));
    queue->Stop();
}

// A close waits a second for a slow handler. What that comes to later is told all the same, before the next start.
TEST_F(Events, ACloseDropsFramesAndLeavesNoEventToTheNextStart) {
    for (const bool hangs : {false, true}) {
        auto audience = std::make_shared<EventAudience>();
        auto queue = std::make_shared<EventQueue>(audience);
        Gate gate;
        audience->CallbackSet(MakeObject<Callback>([&](const std::string& line, IUnknown*) {
                                  if (line == "hold null null") return gate.Pass();
                                  if (line != "waits for the close null null") journal.Add(line);
                              }).Get(),
                              0);
        queue->Open();
        auto put = [&](EventItem::Kind kind, const char* name, bool wait = false) {
            queue->Put({{kind, BStr(name), nullptr, {}, {}}}, wait);
        };
        put(EventItem::Event, "hold");
        // With the event thread held here, what follows is still queued when the close comes.
        gate.WaitInside();
        put(EventItem::Frame, "old");
        put(EventItem::Event, "left");
        std::thread closer([&] { queue->Stop(); });
        // The handler is still at the gate, so Stop has to give up on it and return, or this join
        // would not end.
        if (hangs) closer.join();
        // A waiting put lets the close get under way before the gate opens. Its own line is kept
        // out of the journal.
        put(EventItem::Event, "waits for the close", true);
        gate.Open();
        if (!hangs) closer.join();
        // The frame "old" is dropped and the event "left" is told. After a normal close it must
        // already be there, hence the wait for 0 lines. After a hanging one it comes once the
        // handler returns.
        EXPECT_THAT(journal.WaitFor(hangs ? 1 : 0), ElementsAre("left null null"));
        queue->Open();
        put(EventItem::Event, "new");
        // Nothing of the time before the close may turn up after the queue is open again.
        EXPECT_THAT(journal.WaitFor(1), ElementsAre("new null null"));
        queue->Stop();
    }
}

TEST_F(Events, AFrameArrivesAsItWasAskedFor) {
    struct {
        bool sync, data;
        // -1 stands for the frame itself, which a synchronous call passes on. A queued call gets a
        // clone: of the properties, or by reference if the data is wanted.
        int64_t clone;
    } cases[] = {{true, false, -1}, {false, false, eZFC_Props}, {false, true, eZFC_Reference}};
    player->events.CallbackSet(MakeObject<Callback>([&](const std::string&, IUnknown* frame) {
                                   journal.Add(std::to_string(static_cast<TestFrame*>(frame)->cloneKind));
                               }).Get(),
                               0);
    for (auto& c : cases) {
        player->events.FireFrame("c", MakeObject<TestFrame>().Get(), c.sync, c.data);
        EXPECT_THAT(journal.WaitFor(1), ElementsAre(std::to_string(c.clone)));
    }
}

// They get it later, when the frame itself has changed on its way: nobody waits for them.
TEST_F(Events, SinksGetACloneOfWhatASynchronousCallbackGets) {
    struct FrameSink : EventSink {
        explicit FrameSink(Journal& journal) : journal(journal) {}
        // Sinks made from EventSink get the frame directly, so the kind of clone can be read from
        // it.
        void OnFrame(std::string_view, IUnknown* frame) override {
            journal.Add("sink " + std::to_string(static_cast<TestFrame*>(frame)->cloneKind));
        }
        Journal& journal;
    };
    uint32_t cookie = 0;
    player->events.Advise(MakeObject<FrameSink>(journal).Get(), &cookie);
    player->events.CallbackSet(NoteCallback().Get(), 0);
    player->events.FireFrame("c", MakeObject<TestFrame>().Get(), true, false);
    // Both are told of the same FireFrame: the callback within it, the sink afterwards with a
    // clone by reference.
    EXPECT_THAT(journal.WaitFor(2),
                ElementsAre("callback: c frame", "sink " + std::to_string(int64_t{eZFC_Reference})));
}

TEST_F(Events, NothingIsQueuedOutsideOfPlay) {
    player->events.CallbackSet(NoteCallback().Get(), 0);
    player->Close();
    // After Close a queued event is lost, but the synchronous one below still reaches the
    // callback.
    player->Fire("closed");
    player->Fire("closed, sync", nullptr, true);
    player->events.ClearStop();
    player->Fire("open");
    EXPECT_THAT(journal.WaitFor(2), ElementsAre("callback: c closed, sync p", "callback: c open p"));
}

TEST_F(Events, ASenderNeverWaitsLongForASink) {
    Gate gate;
    uint32_t cookie = 0;
    player->events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, [&](const std::string&) { gate.Pass(); }).Get(),
                          &cookie);
    player->Fire("D", nullptr, true);    // comes back by itself
    std::thread sender([&] { player->Fire("E", nullptr, true); });
    // The sink is still held by "D", so "E" cannot have been told and its sender can be waiting.
    gate.WaitInside();
    player->events.SignalStop(true);    // lets it go at once
    sender.join();
    // While the signal stands, a synchronous Fire does not wait either, though the sink still
    // hangs.
    player->Fire("F", nullptr, true);
    gate.Open();
    player->Close();
}

// They get what it has held up, too.
TEST_F(Events, WhoLeavesWhileItHangsHoldsUpNoOthers) {
    for (const bool isSink : {true, false}) {
        // The hanging call has its own share of the gate, so the gate stays valid however long
        // that thread takes to leave.
        const auto gate = std::make_shared<Gate>();
        // Takes arguments of whatever kind, so it serves both as a callback and as a sink.
        auto hang = [gate](auto&&...) { gate->Pass(); };
        player = MakeObject<Player>();
        uint32_t cookie = 0;
        if (isSink)
            player->events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, hang).Get(), &cookie);
        else
            player->events.CallbackSet(MakeObject<Callback>(hang).Get(), 0);
        Advise(IID_IZEvents, {IID_IZEvents}, "other");
        player->Fire("E", player->Identity());
        gate->WaitInside();
        // This one is queued behind the event that hangs.
        player->Fire("F");
        // Usually a removal waits for a running call. This call does not end, so the wait must end
        // without it, and the other sink must get both events while the gate is still shut.
        isSink ? void(player->events.Unadvise(cookie)) : player->events.CallbackSet(nullptr, 0);
        EXPECT_THAT(journal.WaitFor(2), ElementsAre("other: 1 c E p +", "other: 1 c F p -"));
        gate->Open();
        player->Fire("G");
        // After the held thread has come back, the next event is still told just once.
        EXPECT_THAT(journal.WaitFor(1), ElementsAre("other: 1 c G p -"));
    }
}

TEST_F(Events, AClientMayDoAnythingInsideACall) {
    // Closes, starts again, throws; and the event thread fires and waits for nobody.
    player->events.CallbackSet(MakeObject<Callback>([&](const std::string& line, IUnknown*) {
                                   journal.Add(line);
                                   if (line == "c close p") {
                                       // This closes the events from within their own thread,
                                       // which cannot wait for itself to end.
                                       player->Close();
                                       player->events.ClearStop();
                                       // A synchronous event from inside a call must not wait for
                                       // sinks whose turn comes after this very call.
                                       player->Fire("again", nullptr, true);
                                       player->Fire("later");
                                   }
                                   // The exception must stop at the caller: the sink still hears
                                   // of this event, and later ones are told as usual.
                                   if (line == "c throw p") throw 1;
                               }).Get(),
                               0);
    Advise(IID_IZEvents, {IID_IZEvents}, "sink");
    player->Fire("throw");
    player->Fire("close");
    std::vector<std::string> got = journal.WaitFor(8);
    // Four events for two listeners make eight lines. Their order is left open because "again" is
    // told inside the call for "close".
    EXPECT_THAT(got, testing::UnorderedElementsAre("c throw p", "sink: 1 c throw p -", "c close p", "c again p",
                                                   "sink: 1 c close p -", "sink: 1 c again p -", "c later p",
                                                   "sink: 1 c later p -"));
}

TEST(EventsLife, TheLastReferenceMayGoInsideACall) {
    std::latch ended{1};
    ComPtr<Player> player = MakeObject<Player>([&] { ended.count_down(); });
    // The callback empties the pointer on another thread, so this thread goes on through a plain
    // one.
    Player* raw = player.Get();
    raw->events.CallbackSet(MakeObject<Callback>([&](const std::string&, IUnknown*) { player.Reset(); }).Get(), 0);
    // The event carries the object itself. Once the callback has let go, the last reference may
    // thus be the one in the event, and the object ends on the event thread.
    raw->Fire("E", raw->Identity());
    ended.wait();
}

TEST(EventsLife, AClientThatNeverReturnsDoesNotKeepTheObject) {
    Gate gate;
    std::latch ended{1}, forgotten{1};
    // Points to nothing but still runs its deleter when the last copy goes, which tells when the
    // callback has been freed.
    std::shared_ptr<void> listeners(nullptr, [&](void*) { forgotten.count_down(); });
    ComPtr<Player> player = MakeObject<Player>([&] { ended.count_down(); });
    player->events.CallbackSet(MakeObject<Callback>([&gate, listeners](const std::string& line, IUnknown*) {
                                   EXPECT_EQ(line, "c hold p");
                                   gate.Pass();
                               }).Get(),
                               0);
    // Registered as a function and as a sink, whose turns come after the callback that hangs. By
    // then the object is gone and they must not be called.
    auto late = [](auto...) -> HRESULT { return ADD_FAILURE() << "called after the object has gone", S_OK; };
    player->events.CallbackSetFunc(late, nullptr, 0);
    uint32_t cookie = 0;
    player->events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, late).Get(), &cookie);
    // From here on the callback holds the one remaining copy.
    listeners.reset();
    player->Fire("hold");
    gate.WaitInside();
    // A queued event that refers to its own object must not keep that object alive.
    player->Fire("about itself", player->Identity());
    player.Reset();
    // The object has to end while the callback is still at the gate. The callback itself is freed
    // after it returns.
    ended.wait();
    gate.Open();
    forgotten.wait();
}

// ---- Plug-ins ----

class TestPlugin final : public ComObject<TestPlugin, IZPlugin, IZCallback> {
public:
    using Exposes = Interfaces<IZPlugin, IZCallback>;
    TestPlugin(Journal& journal, std::string name) : journal_(journal), name_(std::move(name)) {}

    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown**) override { return S_OK; }
    HRESULT OnMediaEnd(int64_t userData, IUnknown*, uint32_t flags) override {
        // The flags are noted as a signed number, so all bits set, as on removal, reads -1.
        journal_.Add(name_ + " end " + std::to_string(userData) + " " + std::to_string(static_cast<int32_t>(flags)));
        return result;
    }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return result; }
    HRESULT OnEvent(int64_t, const char16_t* channel, const char16_t* event, const char16_t* param,
                    IUnknown* object) override {
        journal_.Add(name_ + " " + Line(channel, event, param) + (object ? " +" : ""));
        // Limited to "E", so that the notices of joining and leaving do not start the action.
        if (onEvent && ToUtf8(event) == "E") onEvent();
        return result;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override { return S_OK; }

    HRESULT result = S_OK;
    std::function<void()> onEvent;

private:
    Journal& journal_;
    const std::string name_;
};

class Plugins : public Events {
protected:
    ComPtr<TestPlugin> Add(const std::string& name, int64_t userData = 0) {
        auto plugin = MakeObject<TestPlugin>(journal, name);
        EXPECT_EQ(player->PluginsAdd(static_cast<IZPlugin*>(plugin.Get()), userData), S_OK);
        return plugin;
    }
    // The same object through its second interface. Since the pointers differ, the list has to
    // compare identities to find it.
    static IUnknown* Other(const ComPtr<TestPlugin>& plugin) { return static_cast<IZCallback*>(plugin.Get()); }
    int32_t Count() {
        // Starts at -1 so that a failed call is not mistaken for an empty list.
        int32_t count = -1;
        player->PluginsGetCount(&count);
        return count;
    }
};

TEST_F(Plugins, AreToldWhenTheyJoinAndLeave) {
    auto a = Add("a", 5);
    EXPECT_EQ(player->PluginsAdd(Other(a), 0), S_FALSE);    // the same object by its other interface
    EXPECT_EQ(player->PluginsAdd(nullptr, 0), E_NOINTERFACE);
    EXPECT_EQ(player->PluginsAdd(player->Identity(), 0), E_NOINTERFACE);
    auto b = Add("b");
    EXPECT_EQ(Count(), 2);
    // On joining, a plug-in gets the host as the object and its place in the list as the text.
    EXPECT_THAT(journal.Take(), ElementsAre("a null _on_host_changed_ 0 +", "b null _on_host_changed_ 1 +"));
    player->Close();
    // On leaving it is first told of the end of media, with its own user data, and then that it
    // has no host any more.
    EXPECT_THAT(journal.Take(), ElementsAre("a end 5 -1", "a null _on_host_changed_ null", "b end 0 -1",
                                            "b null _on_host_changed_ null"));
    EXPECT_EQ(Count(), 0);
    // Removing one that is not in the list is an error, but removing all succeeds even when there
    // are none.
    EXPECT_EQ(player->PluginsRemove(Other(a)), E_INVALIDARG);
    EXPECT_EQ(player->PluginsRemove(nullptr), S_OK);
}

TEST_F(Plugins, KeepTheirOrderAndUserData) {
    // The second number needs more than 32 bits, to show below what the narrower call gives back.
    auto a = Add("a", -1), b = Add("b", 0x100000001), c = Add("c");
    auto order = [&] {
        std::string names;
        for (int32_t i = 0; i < Count(); ++i) {
            ComPtr<IUnknown> plugin;
            player->PluginsGetByIndex(i, plugin.Put(), nullptr);
            names += IsSameObject(plugin.Get(), Other(a)) ? 'a' : IsSameObject(plugin.Get(), Other(b)) ? 'b' : 'c';
        }
        return names;
    };
    // Each move starts from the order the last one left. The change is relative and stops at the
    // ends: 9 takes a from "bac" to "bca", and INT32_MIN brings b to the front. A change of 0
    // gives S_FALSE.
    struct {
        ComPtr<TestPlugin> plugin;
        int32_t change;
        HRESULT want;
        const char* order;
    } moves[] = {{a, 0, S_FALSE, "abc"}, {a, 1, S_OK, "bac"},  {a, 9, S_OK, "bca"},
                 {a, -2, S_OK, "abc"},   {c, -1, S_OK, "acb"}, {b, INT32_MIN, S_OK, "bac"}};
    for (auto& move : moves) {
        EXPECT_EQ(player->PluginsReorder(Other(move.plugin), move.change), move.want);
        EXPECT_EQ(order(), move.order);
    }
    int32_t userData = 7;
    EXPECT_EQ(player->PluginsGetByIndexVB6(3, nullptr, &userData), E_INVALIDARG);
    // An index past the end leaves the output as it was.
    EXPECT_EQ(userData, 7);
    ComPtr<IUnknown> plugin;
    EXPECT_EQ(player->PluginsGetByIndexVB6(0, plugin.Put(), &userData), S_OK);
    // This variant returns 32 bits, so the first plug-in's 0x100000001 becomes 1.
    EXPECT_EQ(userData, 1);
    player->PluginsRemove(Other(a));
    EXPECT_EQ(order(), "bc");
    EXPECT_EQ(player->PluginsReorder(Other(a), 1), E_INVALIDARG);
}

TEST_F(Plugins, AFailureEndsAnEndOfMediaButNoEvent) {
    auto a = Add("a"), b = Add("b"), c = Add("c");
    b->result = E_ABORT;
    journal.Take();
    // The first failure ends the round, so c is not asked. The caller gets E_FAIL and not the
    // plug-in's own E_ABORT.
    EXPECT_EQ(player->PluginsMediaEnd(nullptr, 0), E_FAIL);
    EXPECT_THAT(journal.Take(), ElementsAre("a end 0 0", "b end 0 0"));
    EXPECT_EQ(player->PluginsNotifyEvent("c", "E", {}, nullptr), S_OK);
    // An event goes to all three despite the failure of b.
    EXPECT_THAT(journal.Take(), ElementsAre("a c E null", "b c E null", "c c E null"));
}

TEST_F(Plugins, OneMayRemoveItselfOrAllInsideACall) {
    auto a = Add("a"), b = Add("b"), c = Add("c");
    journal.Take();
    a->onEvent = [&] { EXPECT_EQ(player->PluginsRemove(Other(a)), S_OK); };
    player->Fire("E");
    EXPECT_THAT(journal.Take(),
                ElementsAre("a c E p", "a end 0 -1", "a null _on_host_changed_ null", "b c E p", "c c E p"));
    b->onEvent = [&] { player->Close(); };
    player->Fire("E");
    EXPECT_EQ(Count(), 0);
    // Once b has closed the player, c is no longer a member and does not hear the rest of this
    // event.
    EXPECT_THAT(journal.Take(), testing::Not(testing::Contains("c c E p")));
}

TEST_F(Plugins, RemovalWaitsForACallOfAnotherThread) {
    auto a = Add("a");
    std::latch inside{1};
    std::atomic<bool> returned{false};
    a->onEvent = [&] {
        inside.count_down();
        // Gives the removing thread a chance to run while this call is unfinished.
        std::this_thread::yield();
        returned = true;
    };
    std::thread sender([&] { player->Fire("E"); });
    inside.wait();
    // Must not return before the call on the other thread has ended, since the owner may then free
    // what the plug-in uses.
    EXPECT_EQ(player->PluginsRemove(Other(a)), S_OK);
    EXPECT_TRUE(returned);
    sender.join();
}

TEST_F(Plugins, OneThatHangsIsToldWhenItReturns) {
    auto a = Add("a");
    Gate gate;
    a->onEvent = [&] { gate.Pass(); };
    std::thread sender([&] { player->Fire("E"); });
    gate.WaitInside();
    journal.Take();
    // The close does not wait for the plug-in to come back. It tells it nothing either, as a call
    // into it is still running.
    player->Close();
    EXPECT_THAT(journal.Take(), ElementsAre());
    gate.Open();
    sender.join();
    // The farewell is made up for by the sender's thread when the held call returns.
    EXPECT_THAT(journal.Take(), ElementsAre("a end 0 -1", "a null _on_host_changed_ null"));
}

TEST_F(Plugins, ComeAndGoWhileEventsFly) {
    auto a = Add("a"), b = Add("b");
    std::atomic<bool> stop{false};
    std::thread sender([&] {
        while (!stop) player->Fire("E");
    });
    // The sender runs through the list while it is changed here. What was told depends on timing,
    // so just the final count is checked.
    for (int i = 0; i < 200; ++i) {
        player->PluginsRemove(Other(a));
        player->PluginsAdd(Other(a), i);
        player->PluginsReorder(Other(b), i % 2 ? 1 : -1);
        // Empties the journal in each round, so that it does not grow with the sender's events.
        journal.Take();
    }
    stop = true;
    sender.join();
    EXPECT_EQ(Count(), 2);
}

// ---- The events window ----

class Window : public Events {
protected:
    // The queue belongs to the thread that opens it, here the one running the test. The descriptor
    // tells whether something is waiting.
    Window() { EXPECT_EQ(MessageQueueOpen(&descriptor), S_OK); }
    ~Window() override { MessageQueueClose(); }

    bool IsReadable() const {
        // A timeout of 0 makes this a mere look, without waiting.
        pollfd readable{descriptor, POLLIN, 0};
        return poll(&readable, 1, 0) == 1;
    }
    // Notes the event, and whether it came on this thread.
    uint32_t AdviseHere(std::function<void()> then = [] {}) {
        // The thread is noted when the sink is connected and compared when it is told. A line
        // reads "1 c a p -", so the fifth character is the event's name, which must be a single
        // letter.
        auto told = [this, then, here = std::this_thread::get_id()](const std::string& line) {
            journal.Add(line.substr(4, 1) + (std::this_thread::get_id() == here ? " here" : " elsewhere"));
            then();
        };
        uint32_t cookie = 0;
        // The last argument asks for delivery through the queue of this thread.
        EXPECT_EQ(player->events.Advise(MakeObject<Sink>(std::vector{IID_IZEvents}, told).Get(), &cookie, true), S_OK);
        return cookie;
    }

    int32_t descriptor = -1;
};

TEST_F(Window, DeliversOnlyWhenItsThreadDispatches) {
    AdviseHere();
    EXPECT_FALSE(IsReadable());
    // Joined at once, so "a" is surely queued before "b".
    std::thread([&] { player->Fire("a"); }).join();
    player->Fire("b");
    EXPECT_TRUE(IsReadable());
    EXPECT_THAT(journal.Take(), ElementsAre());
    EXPECT_EQ(MessageQueueDispatch(0), S_OK);
    // One dispatch delivers both, on this thread, although "a" was fired on another.
    EXPECT_THAT(journal.Take(), ElementsAre("a here", "b here"));
    while (IsReadable()) MessageQueueDispatch(0);
    EXPECT_EQ(MessageQueueDispatch(1), S_FALSE);

    player->Fire("c");
    // A synchronous event on the queue's own thread cannot wait for a later dispatch. It delivers
    // what is waiting first, so the order holds, and then itself.
    player->Fire("d", nullptr, true);
    EXPECT_THAT(journal.Take(), ElementsAre("c here", "d here"));
}

TEST_F(Window, TheEventThreadTakesOverWhatWaits) {
    AdviseHere();
    player->Fire("a");
    // "a" is still undelivered here. It must go over to the event thread and arrive before "b".
    EXPECT_EQ(MessageQueueClose(), S_OK);
    player->Fire("b");
    EXPECT_THAT(journal.WaitFor(2), ElementsAre("a elsewhere", "b elsewhere"));
    EXPECT_EQ(MessageQueueDispatch(0), E_UNEXPECTED);
    EXPECT_EQ(MessageQueueClose(), S_FALSE);

    std::thread([&] {    // it ends with its queue open
        MessageQueueOpen(nullptr);
        Advise(IID_IZEvents, {IID_IZEventsFrame}, "frames");
        player->Fire("c");
    })
        .join();
    // The thread has ended and can no longer dispatch, so the event must not be left in its queue.
    EXPECT_THAT(journal.WaitFor(1), ElementsAre("c elsewhere"));
}

TEST_F(Window, StaysWithItsSinksOverACloseAndForASuccessor) {
    AdviseHere();
    player->Close();
    player->events.ClearStop();
    const ComPtr<Player> successor = MakeObject<Player>();
    // The successor takes over the sinks along with the thread they want to be told on.
    successor->events.ShareListenersOf(player->events);
    successor->events.ClearStop();
    std::thread([&] {
        player->Fire("a");
        successor->Fire("b");
    }).join();
    EXPECT_TRUE(IsReadable());
    // The events come from two objects, so one dispatch need not bring both.
    while (MessageQueueDispatch(0) == S_OK) {
    }
    EXPECT_THAT(journal.Take(), ElementsAre("a here", "b here"));
}

TEST_F(Window, GoesWithTheLastSink) {
    player->events.CallbackSet(NoteCallback().Get(), 0);
    const uint32_t first = AdviseHere(), second = AdviseHere();
    player->events.Unadvise(first);
    player->Fire("a");
    // One sink for this thread is left, so the event waits here, and the callback waits with it.
    EXPECT_TRUE(IsReadable());
    // With the last such sink gone there is no reason to wait for a dispatch, and the event thread
    // tells the callback.
    player->events.Unadvise(second);
    EXPECT_THAT(journal.WaitFor(1), ElementsAre("callback: c a p"));
}

TEST_F(Window, WaitsForWhatTheEventThreadHasBegun) {
    Gate gate;
    player->events.CallbackSet(MakeObject<Callback>([&](const std::string&, IUnknown*) { gate.Pass(); }).Get(), 0);
    player->Fire("a");
    gate.WaitInside();
    AdviseHere();
    player->Fire("b");
    // The event thread is still inside "a". Delivering "b" now would overtake it.
    MessageQueueDispatch(0);
    EXPECT_THAT(journal.Take(), ElementsAre());
    gate.Open();
    // Waits until the event thread is through with "a" and then delivers "b".
    EXPECT_EQ(MessageQueueDispatch(UINT32_MAX), S_OK);
    // The sink joined while "a" was held in the callback. It still gets it, but on the event
    // thread, which had begun with it.
    EXPECT_THAT(journal.Take(), ElementsAre("a elsewhere", "b here"));
}

TEST_F(Window, ASinkMayCloseTheQueueAndReleaseTheObject) {
    AdviseHere([this] {
        // Both the object and the queue go while the dispatch that called this is still running.
        // "b" was waiting and is not told any more.
        player.Reset();
        MessageQueueClose();
    });
    player->Fire("a");
    player->Fire("b");
    // The dispatch has delivered something, so it reports success although its queue has been
    // closed meanwhile.
    EXPECT_EQ(MessageQueueDispatch(0), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("a here"));
}

}    // namespace
}    // namespace nolvaret
