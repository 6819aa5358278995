/*
 * Checks the COM base that the other objects stand on: identity and reference counts, creation by
 * class id, aggregation, the table of running objects, connection points and late-bound calls.
 * Ticker is the common probe. Its tick count shows whether two interfaces lead to the same object,
 * and its count of living instances shows whether a reference was lost or kept too long. The
 * fixture registers its class before a test and expects no living instance after it, so a leak
 * fails the test that caused it.
 */
#include <gtest/gtest.h>

#include <thread>

#include "platform/com/ClassTable.h"
#include "platform/com/ConnectionPoints.h"
#include "platform/com/RunningObjects.h"
#include "platform/com/Variant.h"

Z_INTERFACE(ITestTick, "5B3C1A6E-6A0F-4C0E-9C57-2D0A3D1B7F10")
struct ITestTick : IUnknown {
    virtual int Tick() = 0;
};

namespace nolvaret {
namespace {

constexpr GUID kTickerClass = Guid("5B3C1A6E-6A0F-4C0E-9C57-2D0A3D1B7F11");

class Ticker final : public ComObject<Ticker, ITestTick, IDispatch> {
public:
    using Exposes = Interfaces<ITestTick, IDispatch>;
    static inline int alive = 0;

    Ticker() { ++alive; }
    ~Ticker() { --alive; }
    int Tick() override { return ++ticks_; }
    HRESULT GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(const GUID&, char16_t**, uint32_t, uint32_t, int32_t*) override { return E_NOTIMPL; }
    HRESULT Invoke(int32_t method, const GUID&, uint32_t, uint16_t, DISPPARAMS* arguments, VARIANT* result, EXCEPINFO*,
                   uint32_t*) override {
        EXPECT_EQ(method, 2);
        EXPECT_EQ(arguments->cArgs, 2u);
        // Arguments of a dispatch call lie in reverse order, so the first one, the text, is at
        // index 1 and the object at index 0.
        EXPECT_EQ(BStr(arguments->rgvarg[1].bstrVal).Utf8(), "channel");
        // The assignment below copies the bare pointer, so the result needs a reference of its own
        // before the caller clears it.
        arguments->rgvarg[0].punkVal->AddRef();
        *result = arguments->rgvarg[0];    // the caller clears it
        return S_OK;
    }

private:
    int ticks_ = 0;
};

class ComTest : public testing::Test {
protected:
    ComTest() { RegisterClasses({{kTickerClass, CreateObject<Ticker>}}); }
    // Runs when the locals of the test body are gone, so what still lives here has leaked.
    ~ComTest() override { EXPECT_EQ(Ticker::alive, 0); }
};

TEST_F(ComTest, OneObjectAnswersItsInterfacesWithOneIdentity) {
    ComPtr<ITestTick> ticker = CreateClass<ITestTick>(kTickerClass);
    ASSERT_TRUE(ticker);
    EXPECT_EQ(ticker->Tick(), 1);
    ComPtr<IDispatch> dispatch = ticker.As<IDispatch>();
    EXPECT_TRUE(IsSameObject(ticker.Get(), dispatch.Get()));
    EXPECT_EQ(dispatch.As<ITestTick>()->Tick(), 2);
    EXPECT_FALSE(ticker.As<IClassFactory>());
    EXPECT_EQ(ticker->QueryInterface(IID_ITestTick, nullptr), E_POINTER);
}

TEST_F(ComTest, AMissingClassIsANormalAnswer) {
    ComPtr<ITestTick> object;
    EXPECT_EQ(CoCreateInstance(GUID{}, nullptr, 0, IID_ITestTick, object.PutVoid()), REGDB_E_CLASSNOTREG);
    // The class exists but lacks the interface. An object made for the attempt must be freed
    // again, which the fixture checks.
    EXPECT_EQ(CoCreateInstance(kTickerClass, nullptr, 0, IID_IClassFactory, object.PutVoid()), E_NOINTERFACE);
    EXPECT_EQ(CoCreateInstance(kTickerClass, nullptr, 0, IID_ITestTick, nullptr), E_POINTER);
    EXPECT_FALSE(object);
}

// The outer object answers for the inner one and holds it through the inner one's own IUnknown.
class Outer final : public ComObject<Outer, IClassFactory> {
public:
    using Exposes = Interfaces<IClassFactory>;
    HRESULT CreateInstance(IUnknown*, const GUID&, void**) override { return E_NOTIMPL; }
    HRESULT LockServer(int32_t) override { return E_NOTIMPL; }
    ComPtr<IUnknown> inner;
};

TEST_F(ComTest, AnAggregatedObjectCountsWithItsOuterOne) {
    ComPtr<Outer> outer = MakeObject<Outer>();
    // While an object is being aggregated, its creator may ask only for IUnknown, the one
    // interface that doesn't pass on to the outer object.
    EXPECT_EQ(CoCreateInstance(kTickerClass, outer.Get(), 0, IID_ITestTick, outer->inner.PutVoid()), E_INVALIDARG);
    ASSERT_EQ(CoCreateInstance(kTickerClass, outer.Get(), 0, IID_IUnknown, outer->inner.PutVoid()), S_OK);
    ComPtr<ITestTick> ticker = outer->inner.As<ITestTick>();
    EXPECT_EQ(ticker->Tick(), 1);
    EXPECT_TRUE(IsSameObject(ticker.Get(), outer.Get()));
    EXPECT_FALSE(IsSameObject(outer->inner.Get(), outer.Get()));
    // ticker counted on the outer object, so letting it go leaves the inner one alive through
    // outer->inner.
    ticker.Reset();
    EXPECT_EQ(Ticker::alive, 1);
}

// Names match whole and without regard to case, while ListRunning takes the start of a name. Of
// two objects with one name the first registered is found, and the second once the first is gone.
// The table keeps no object alive.
TEST_F(ComTest, RunningObjectsAreFoundWhileTheyLive) {
    ComPtr<Ticker> first = MakeObject<Ticker>(), second = MakeObject<Ticker>();
    uint32_t one = 0, two = 0, three = 0;
    ASSERT_EQ(RegisterRunning("Test [1]", first->Identity(), &one), S_OK);
    ASSERT_EQ(RegisterRunning("Test [1]", second->Identity(), &two), S_OK);
    ASSERT_EQ(RegisterRunning("Test [2]", second->Identity(), &three), S_OK);
    EXPECT_TRUE(IsSameObject(FindRunning("TEST [1]").Get(), first->Identity()));
    EXPECT_FALSE(FindRunning("Test"));
    EXPECT_EQ(ListRunning("test ").size(), 3u);
    first.Reset();
    EXPECT_EQ(Ticker::alive, 1);
    EXPECT_TRUE(IsSameObject(FindRunning("Test [1]").Get(), second->Identity()));
    RevokeRunning(two);
    EXPECT_FALSE(FindRunning("Test [1]"));
    // The cookie in one isn't revoked yet, but its object is dead and no longer listed.
    EXPECT_EQ(ListRunning(), std::vector<std::string>{"Test [2]"});
    RevokeRunning(one);
    RevokeRunning(three);
}

// Others look up the object at the moment of its last Release: they get it whole or not at all.
TEST_F(ComTest, ALookUpNeverMeetsADyingObject) {
    for (int round = 0; round < 500; ++round) {
        ComPtr<Ticker> object = MakeObject<Ticker>();
        uint32_t cookie = 0;
        ASSERT_EQ(RegisterRunning("Dying", object->Identity(), &cookie), S_OK);
        // Loops until the name finds nothing. A found object is held for the length of a round, so
        // its last release may come on either thread.
        std::thread other([] {
            while (ComPtr<IUnknown> found = FindRunning("Dying")) EXPECT_GT(found.As<ITestTick>()->Tick(), 0);
        });
        object.Reset();
        other.join();
        RevokeRunning(cookie);
    }
}

// Its end shows it to others, as an event does that is told on another thread.
class LastWords final : public ComObject<LastWords, ITestTick> {
public:
    using Exposes = Interfaces<ITestTick>;
    explicit LastWords(std::vector<ComPtr<ITestTick>>& listeners) : listeners_(listeners) {}
    // Takes and drops a reference during destruction, which must not bring the count to a second
    // end and destroy the object twice.
    ~LastWords() { ComPtr<IUnknown>(Identity()).Reset(); }
    int Tick() override { return ticker_->Tick(); }

private:
    // Hands out two references at the last release, so the object must live on until both are
    // gone. This must run once only, or clearing the list would fill it again.
    void FinalRelease() override { listeners_.assign(2, ComPtr<ITestTick>(this)); }

    std::vector<ComPtr<ITestTick>>& listeners_;
    ComPtr<Ticker> ticker_ = MakeObject<Ticker>();
};

TEST_F(ComTest, AnObjectStaysForThoseWhoGetItAtItsEnd) {
    std::vector<ComPtr<ITestTick>> listeners;
    MakeObject<LastWords>(listeners).Reset();
    ASSERT_EQ(listeners.size(), 2u);
    listeners.pop_back();
    EXPECT_EQ(listeners[0]->Tick(), 1);
    listeners.clear();
    EXPECT_EQ(Ticker::alive, 0);
}

// Keeps one list of sinks for two points.
class Source final : public ComObject<Source, IConnectionPointContainer>, public ConnectionOwner {
public:
    using Exposes = Interfaces<IConnectionPointContainer>;
    IUnknown* Identity() override { return ComObject::Identity(); }
    HRESULT FindConnectionPoint(const GUID& id, IConnectionPoint** point) override {
        return FindPoint(points_, id, point);
    }
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) override { return EnumPoints(points_, points); }
    HRESULT AdviseSink(IUnknown* sink, uint32_t* cookie) override {
        // The cookie is the new length of the list: 1, 2, 3. It stays unique because UnadviseSink
        // removes nothing.
        sinks_.push_back({sink, *cookie = static_cast<uint32_t>(sinks_.size()) + 1});
        return S_OK;
    }
    HRESULT UnadviseSink(uint32_t) override { return CONNECT_E_NOCONNECTION; }
    std::vector<Connection> ConnectionsOf(const GUID& id) override {
        return id == IID_IDispatch ? sinks_ : std::vector<Connection>();
    }

private:
    std::vector<Connection> sinks_;
    ConnectionPoint dispatch_{*this, IID_IDispatch}, ticks_{*this, IID_ITestTick};
    // Points at members of the same object, in the order in which they are enumerated.
    ConnectionPoint* points_[2] = {&dispatch_, &ticks_};
};

TEST_F(ComTest, ConnectionPointsLeadToTheirOwnerAndItsSinks) {
    ComPtr<IConnectionPointContainer> source = MakeObject<Source>();
    ComPtr<IConnectionPoint> point;
    EXPECT_EQ(source->FindConnectionPoint(IID_IClassFactory, point.Put()), CONNECT_E_NOCONNECTION);
    ASSERT_EQ(source->FindConnectionPoint(IID_IDispatch, point.Put()), S_OK);
    ComPtr<IConnectionPointContainer> container;
    EXPECT_EQ(point->GetConnectionPointContainer(container.Put()), S_OK);
    EXPECT_EQ(container, source);
    uint32_t cookie = 0;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(point->Advise(MakeObject<Ticker>()->Identity(), &cookie), S_OK);

    ComPtr<IEnumConnections> connections, rest;
    ASSERT_EQ(point->EnumConnections(connections.Put()), S_OK);
    EXPECT_EQ(connections->Skip(1), S_OK);
    // The clone starts where the original stands, after one of three sinks. Asking it for 3 thus
    // gives S_FALSE with 2, and data[1] is the third sink, with cookie 3.
    ASSERT_EQ(connections->Clone(rest.Put()), S_OK);
    CONNECTDATA data[3]{};
    uint32_t fetched = 0;
    EXPECT_EQ(rest->Next(3, data, &fetched), S_FALSE);
    EXPECT_EQ(fetched, 2u);
    EXPECT_EQ(data[1].dwCookie, 3u);
    // Next hands out references that belong to the caller.
    for (uint32_t i = 0; i < fetched; ++i) data[i].pUnk->Release();

    ComPtr<IEnumConnectionPoints> points;
    ASSERT_EQ(source->EnumConnectionPoints(points.Put()), S_OK);
    GUID id;
    EXPECT_EQ(points->Next(1, point.Put(), nullptr), S_OK);
    EXPECT_EQ(points->Next(1, point.Put(), nullptr), S_OK);
    EXPECT_EQ(point->GetConnectionInterface(&id), S_OK);
    EXPECT_EQ(id, IID_ITestTick);
    EXPECT_EQ(points->Next(1, point.Put(), nullptr), S_FALSE);
}

TEST_F(ComTest, InvokePassesTextsAndObjectsAndClearsTheResult) {
    ComPtr<Ticker> sink = MakeObject<Ticker>();
    Variant arguments[] = {Variant(ComPtr<IUnknown>(MakeObject<Ticker>()->Identity())), Variant(BStr("channel"))};
    EXPECT_EQ(InvokeMethod(sink.Get(), 2, arguments), S_OK);
    EXPECT_EQ(Ticker::alive, 2);
    // A reference leaked through the result would not show in the count of 2 above. It shows here,
    // where dropping the argument must end its object and leave only the sink.
    arguments[0] = Variant();
    EXPECT_EQ(Ticker::alive, 1);
}

}    // namespace
}    // namespace nolvaret
