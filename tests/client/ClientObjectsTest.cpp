/*
 * Checks the base classes through which a client gets events: a sink that is called by IDispatch,
 * and a plugin. Call packs arguments as an object would and sends them through Invoke, and Log
 * appends what arrives to a string that the test compares at the end. The plugin test asks which
 * interfaces an object answers to.
 */
#include <gtest/gtest.h>
#include <nolvaret/nolvaret.h>

#include <stdexcept>

using namespace nolvaret;

namespace {

class Log : public EventSink {
public:
    explicit Log(std::string& text) : text_(text) {}
    // Marks when the last reference goes. The string is the caller's and has to outlive the sink.
    ~Log() override { text_ += "gone"; }
    void OnEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object) override {
        if (event == "throw") throw std::runtime_error("event");
        text_.append(channel).append("|").append(event).append("|").append(param).append(object ? "|object;" : "|;");
    }
    void OnFrame(std::string_view channel, IUnknown* frame) override {
        text_.append(channel).append(frame ? " frame;" : " none;");
    }

private:
    std::string& text_;
};

// As an object calls its sinks: the last argument first.
HRESULT Call(IDispatch* sink, int32_t method, std::initializer_list<const char*> texts, IUnknown* object) {
    // The variants only point at these strings, so they have to live until Invoke returns.
    std::vector<BStr> kept(texts.begin(), texts.end());
    // The object is the last argument, so it goes in first: "ch", "EOF", "1" become object, 1,
    // EOF, ch.
    std::vector<VARIANT> arguments(1);
    arguments[0].vt = VT_UNKNOWN;
    arguments[0].punkVal = object;
    for (auto text = kept.rbegin(); text != kept.rend(); ++text) {
        VARIANT value{};
        value.vt = VT_BSTR;
        value.bstrVal = text->Get();
        arguments.push_back(value);
    }
    DISPPARAMS parameters{arguments.data(), nullptr, static_cast<uint32_t>(arguments.size()), 0};
    return sink->Invoke(method, GUID{}, 0, 1, &parameters, nullptr, nullptr, nullptr);
}

TEST(EventSink, TurnsInvokeIntoPlainCalls) {
    std::string text;
    ComPtr<Log> log = MakeObject<Log>(text);
    ComPtr<IDispatch> sink = log.As<IDispatch>();
    ASSERT_TRUE(sink);
    EXPECT_TRUE(sink.As<IZEvents>());
    EXPECT_FALSE(sink.As<IZEventsEvent>());
    EXPECT_EQ(Call(sink.Get(), IZEvents::kOnEvent, {"ch", "EOF", "1"}, sink.Get()), S_OK);
    EXPECT_EQ(Call(sink.Get(), IZEvents::kOnEvent, {"", "\xC3\xA4", ""}, nullptr), S_OK);
    EXPECT_EQ(Call(sink.Get(), IZEvents::kOnFrame, {"ch"}, sink.Get()), S_OK);
    // An exception in the client's code must not leave Invoke; it comes back as E_FAIL.
    EXPECT_EQ(Call(sink.Get(), IZEvents::kOnEvent, {"", "throw", ""}, nullptr), E_FAIL);
    // Two texts and the object make three arguments, where an event needs four.
    EXPECT_EQ(Call(sink.Get(), IZEvents::kOnEvent, {"too", "few"}, nullptr), E_INVALIDARG);
    EXPECT_EQ(Call(sink.Get(), 3, {}, nullptr), E_NOTIMPL);
    // Both references have to go before the sink does, which is why "gone" ends the text.
    log.Reset();
    sink.Reset();
    EXPECT_EQ(text, "ch|EOF|1|object;|\xC3\xA4||;ch frame;gone");
}

class Listener : public Plugin {
public:
    explicit Listener(Wants wants) : Plugin(wants) {}
    HRESULT OnEvent(std::string_view, std::string_view event, std::string_view, IUnknown*) override {
        return event == "EOF" ? S_FALSE : S_OK;
    }
};

TEST(Plugin, AnswersWhatItWants) {
    ComPtr<Listener> frames = MakeObject<Listener>(Plugin::Frames), events = MakeObject<Listener>(Plugin::Events);
    EXPECT_TRUE(frames.As<IZFProcess>());
    EXPECT_FALSE(frames.As<IZCallback>());
    EXPECT_FALSE(events.As<IZFProcess>());
    ComPtr<IZCallback> callback = events.As<IZCallback>();
    ASSERT_TRUE(callback);
    // COM tells objects apart by their IUnknown, so each interface has to lead to the same one.
    EXPECT_EQ(callback.As<IUnknown>(), events.As<IUnknown>());
    events.Reset();
    // Now callback alone keeps the object alive. Null texts are accepted, and the listener's
    // S_FALSE comes through unchanged.
    EXPECT_EQ(callback->OnEvent(0, nullptr, u"EOF", nullptr, nullptr), S_FALSE);
}

}    // namespace
