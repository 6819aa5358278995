// How a file's graph is built, with filters that only connect.
#include <gmock/gmock.h>
#include <nolvaret/Ids.h>

#include <latch>

#include "graph/CDecodeParser.h"
#include "graph/CZFileChain.h"
#include "graph/FileChains.h"
#include "graph/GuidNames.h"
#include "graph/TrackChoice.h"
#include "platform/com/RunningObjects.h"
#include "platform/system/Settings.h"
#include "proptree/XmlReader.h"
#include "tests/graph/TestFilters.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using XMLParse::XMLNodePtr;

// Gives the options in the form the chain reads them, from a list such as "file-type=T
// fcc-first=0".
XMLNodePtr Options(std::string_view text) {
    const XMLNodePtr options = XMLParse::CreateNode("options");
    ParseAttributes(options, text);
    return options;
}

// What feeds each pin of the sink, back to the splitter's pin: "Video < Decoder < v1; Audio 1 < p2".
std::string Describe(IBaseFilter* sink) {
    std::string text;
    for (ComPtr<IPin> input : PinsOf(sink)) {
        // Pins of the sink that nothing feeds are left out of the text.
        if (!PeerOf(input.Get())) continue;
        text += (text.empty() ? "" : "; ") + NameOf(input.Get());
        // Walks against the stream: from an input to the output that feeds it, then to the first
        // input of that filter. A filter without inputs is where the data starts, so there the
        // name of the pin is written in place of the filter's, and the walk ends.
        while (input) {
            const ComPtr<IPin> output = PeerOf(input.Get());
            const PinList inputs = PinsOf(FilterOf(output.Get()).Get(), PINDIR_INPUT);
            input = inputs.empty() ? nullptr : inputs.front();
            text += " < " + (input ? NameOf(FilterOf(output.Get()).Get()) : NameOf(output.Get()));
        }
    }
    return text;
}

struct FileChainTest : testing::Test {
    FileChainTest() {
        InstallTestFilters();
        // The defaults that win over a videodecoder option unless fcc-first=0. They are written
        // before InitDecoderDefaults below, which is told the same "Chain" name.
        Settings::OfUser().Write("Chain\\Decode",
                                 {{"FCC.H264", "Other Video Decoder"}, {"ACM.85", "Test Audio Decoder"}});
        CDecodeParser::Get().InitDecoderDefaults("Chain");
    }
    // Runs after each test, so a filter that is still referenced fails the test that left it
    // behind.
    ~FileChainTest() override { EXPECT_EQ(TestFilter::alive, 0); }

    static HRESULT Build(CZFileChain& chain, const std::string& file) {
        return chain.Build(file, std::make_shared<CThreadEventReceiver>());
    }
};

TEST_F(FileChainTest, ChoosesFiltersAndTracks) {
    // A list with an empty entry, an unknown name and a known one in small letters: the first two
    // are passed over and the third is found.
    const std::string described = "file-type=T splitter=' , Missing,test splitter ' ";
    // The letters of the file name are the splitter's pins in order, so "va" has v1 and a2. Tracks
    // count from 0 within their kind: in "yypap" the sounds are p3, a4 and p5, and audio-track=1
    // takes a4, while video-track=5 is past the end and takes the last picture, y2. A negative
    // audio track takes all sounds that can be connected, and video-track=-3 takes the first
    // picture.
    const struct {
        std::string file, options, graph;
        size_t filters;    // with the sink
    } cases[] = {
        // The order of the lists
        {"v", described + "videodecoder='Test Video Decoder'", "Video < Other Video Decoder < v1", 3},
        {"v", described + "videodecoder='Test Video Decoder' fcc-first=0", "Video < Test Video Decoder < v1", 3},
        {"v", described + "h264='Test Audio Decoder,Test Video Decoder'", "Video < Test Video Decoder < v1", 3},
        {"v", described + "h264={00000002-0000-0000-0000-000000000000}",
         "Video < videodecoder - {00000002-0000-0000-0000-000000000000} < v1", 3},
        {"v", described + "h264='@device:sw:{083863f1-70de-11d0-bd40-00a0c911ce86}\\test video decoder'",
         "Video < videodecoder - @device:sw:{083863f1-70de-11d0-bd40-00a0c911ce86}\\test video decoder < v1", 3},
        // No listed decoder: the graph's own, without its renderer
        {"va", described + "h264=Missing 85=Missing", "Video < Decoder < v1; Audio 1 < Decoder 2 < a2", 4},
        {"yp", described, "Video < y1; Audio 1 < p2", 2},
        {"yz", described, "Video < y1", 2},
        {"pi", described, "Video < DV Splitter < i2; Audio 1 < p1", 3},
        // Tracks
        {"yypap", described + "video-track=5 audio-track=1", "Video < y2; Audio 1 < Test Audio Decoder < a4", 3},
        {"yypzap", described + "video-track=-3 audio-track=-1",
         "Video < y1; Audio 1 < p3; Audio 2 < Test Audio Decoder < a5; Audio 3 < p6", 3},
        {"pp", described + "MultichannelAudio=1", "Audio 1 < p1; Audio 2 < p2", 2},
        // ASF
        {"va", "file-type=ASF", "Video < WM Video Decoder < v1; Audio 1 < WM Audio Decoder < a2", 4},
        {"pp", "file-type=ASF-Int splitter=Missing", "Audio 1 < p1; Audio 2 < p2", 2},
        // Left to the manager: no type, no lists, a list or a chain that fails
        {"vvap", "", "Video < Decoder < v1; Audio 1 < Decoder 3 < a3; Audio 2 < p4", 5},
        {"pp", "file-type=MKV", "Audio 1 < p1; Audio 2 < p2", 2},
        {"pp", "file-type=T splitter=Missing", "Audio 1 < p1; Audio 2 < p2", 2},
        {"xv", described, "Video < Decoder < v2", 3},
        {"vz", "file-type=ASF", "Video < Decoder < v1", 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file + " " + c.options);
        CZFileChain chain(Options(c.options));
        ASSERT_EQ(Build(chain, c.file + ".film"), S_OK);
        EXPECT_EQ(Describe(chain.Sink().Get()), c.graph);
        // Tells a graph that is right at the sink from one with filters left over from attempts
        // that failed: a pin joined straight to the sink makes two, the splitter and the sink.
        EXPECT_EQ(FiltersOf(chain.Graph().Get()).size(), c.filters);
    }
}

TEST_F(FileChainTest, LeavesNothingAfterAFailure) {
    // One set of options for each way to build: left to the manager, by the ASF rules, and by a
    // listed splitter. Each has its own cleaning up to do.
    for (const char* options : {"", "file-type=ASF", "file-type=T splitter='Test Splitter'"}) {
        CZFileChain chain(Options(options));
        EXPECT_EQ(Build(chain, "bad.film"), Z_E_NO_ENTRY);
        // The same chain is used again after a failure, so the first one must leave it ready for
        // another build.
        EXPECT_EQ(Build(chain, "xz.film"), VFW_E_CANNOT_RENDER);
        EXPECT_FALSE(chain.Graph());
        // Counted while the chain still exists: the failed build itself has to let the filters go,
        // not the destructor.
        EXPECT_EQ(TestFilter::alive, 0);
    }
}

TEST_F(FileChainTest, IsAmongTheRunningObjectsWhileItIsBuilt) {
    // Both chains are built, but only the one with register-graph=1 may appear in the list, which
    // must have exactly one entry.
    CZFileChain unlisted(Options("")), chain(Options("register-graph=1"));
    ASSERT_EQ(Build(unlisted, "rtsp://camera/v.film"), S_OK);
    ASSERT_EQ(Build(chain, "file:///v.film"), S_OK);
    EXPECT_TRUE(unlisted.IsLive());
    EXPECT_FALSE(chain.IsLive());
    ASSERT_THAT(ListRunning(), ElementsAre(MatchesRegex("FilterGraph [0-9a-f]{8} pid [0-9a-f]{8}")));
    // This reference keeps the graph alive beyond ReleaseGraph. So the last check can show that
    // the filters were taken out of it, and not just that the chain dropped its own reference.
    const ComPtr<IFilterGraph> found = FindRunning(ListRunning().front()).As<IFilterGraph>();
    chain.ReleaseGraph();
    EXPECT_THAT(ListRunning(), IsEmpty());
    EXPECT_THAT(FiltersOf(found.Get()), IsEmpty());
}

// Offers MJPEG, as a camera does.
class Camera final : public ComObject<Camera, BaseFilter> {
public:
    using Exposes = Interfaces<IBaseFilter>;
    // The code is the letters MJPG with the lowest byte first: 4D is M and 47 is G.
    static CAMMediaType Type() { return Packets(MEDIATYPE_Video, 0x47504A4D); }

    struct Output final : PinObject<Output, OutputPin, IAMStreamConfig, IKsPropertySet> {
        using PinObject::PinObject;
        using Exposes = Interfaces<IPin, IAMStreamConfig, IKsPropertySet>;
        std::vector<CAMMediaType> OfferedTypes() override { return {Type()}; }
        // The caller gets a type of its own to free. The offered list is a temporary that lives
        // until the end of the statement, so the copy has to be made within it.
        HRESULT GetFormat(AM_MEDIA_TYPE** type) override {
            *type = CreateMediaType(&OfferedTypes().front());
            return S_OK;
        }
        // Gives the same category whatever is asked for, which makes the pin pass for a capture
        // pin.
        HRESULT Get(const GUID&, uint32_t, void* value, uint32_t) override {
            *static_cast<GUID*>(value) = PIN_CATEGORY_CAPTURE;
            return S_OK;
        }
    } output{*this, "Capture"};

private:
    GUID ClassId() const override { return GUID_NULL; }
    IPin* PinAt(size_t index) override { return index == 0 ? &output : nullptr; }
};

TEST_F(FileChainTest, PutsARegisteredDecoderBehindAnMjpegPin) {
    // Sets up a new graph, camera and sink for each call, so no connection from an earlier call
    // can help a later one.
    const auto connect = [](const char* options) {
        const ComPtr<IGraphBuilder> graph = MakeGraph();
        const ComPtr<Camera> camera = MakeObject<Camera>();
        graph->AddFilter(camera.Get(), u"Camera");
        EXPECT_TRUE(IsLiveSource(graph.Get()));
        const ComPtr<PlainFilter> sink = MakeFilter({PictureType()}, {});
        const HRESULT hr = ConnectChainToSink(graph.Get(), Options(options), sink.Get(), {&camera->output, {}});
        return FAILED(hr) ? "fails" : Describe(sink.Get());
    };
    // Neither decoder is registered yet, and asking for one by option doesn't help.
    EXPECT_EQ(connect("mjpg.bmd_decoder=1"), "fails");
    const auto make = [] { return MakeFilter({Camera::Type()}, {{"Out", PictureType()}}); };
    // Registered under the names "1" and "2", yet the texts below show others: the chain finds
    // them by class and names them itself.
    InstallFilter("1", Guid("979520BE-4C52-4BA7-A534-B145EDCFDF21"), FilterRole::Other, make);
    InstallFilter("2", Guid("301056D0-6DFF-11D2-9EEB-006008039E37"), FilterRole::Other, make);
    // From here both are registered, so it is the option alone that chooses between them.
    EXPECT_EQ(connect(""), "In < MS MJPEG Decoder < Capture");
    EXPECT_EQ(connect("mjpg.bmd_decoder=1"), "In < BMD MJPEG Decoder < Capture");
}

TEST_F(FileChainTest, LetsTheSinkTakeMjpegWhenAskedTo) {
    // Stands in for the packet decoder's class, so that the chain finds one registered when the
    // option asks for it.
    RegisterClasses({{CLSID_ZPacketDecoder, CreateObject<PlainFilter>}});
    const ComPtr<IGraphBuilder> graph = MakeGraph();
    const ComPtr<Camera> camera = MakeObject<Camera>();
    graph->AddFilter(camera.Get(), u"Camera");
    const ComPtr<PlainFilter> sink = MakeFilter({Camera::Type()}, {});
    const XMLNodePtr options = Options("mjpg.mfdecoder=1");
    EXPECT_EQ(ConnectChainToSink(graph.Get(), options, sink.Get(), {&camera->output, {}}), S_OK);
    EXPECT_EQ(Describe(sink.Get()), "In < Capture");
    // The chain itself writes this into the options it was given, next to connecting the pin with
    // no decoder between.
    EXPECT_TRUE(GetNodeAttribute(options, "accept.mjpg", false));
}

TEST(TrackChoice, FindsProgramsAndPidsInPinNames) {
    const std::vector<std::string> video = {"Video PID 256 (Pr 1)", "Video PID 512 (Pr 2)", "Video PID 513 (Pr 2)"};
    const std::vector<std::string> audio = {"Audio PID 257 (Pr 1)", "Audio PID 514 (Pr 2)", "Audio PID 515 (Pr 2)"};
    // Expected are positions in the lists above. The sound follows the program of the picture:
    // video-pid=513 is at 2 and belongs to Pr 2, whose first sound is at 1. With a program given,
    // tracks count within it, so video-track=1 in Pr 2 is 513 at 2. A picture track past the end
    // takes the last, a sound track past the end of the program takes its first, and a video PID
    // from another program is ignored.
    const struct {
        std::string options;
        size_t video, audio;
    } cases[] = {
        {"", 0, 0},
        {"video-track=1", 1, 1},
        {"video-track=9 audio-track=1", 2, 2},
        {"video-pid=513", 2, 1},
        {"video-pid=256 audio-pid=515", 0, 2},
        {"program='pr 2'", 1, 1},
        {"program='Pr 2' video-track=1 audio-track=7", 2, 1},
        {"program='Pr 2' video-pid=256", 1, 1},
        {"program='Pr 9' video-track=2 audio-track=2", 0, 2},
    };
    for (const auto& c : cases) {
        const XMLNodePtr options = Options("file-type=MPEG-TS " + c.options);
        const TrackChoice choice = ChooseTracks(options, video, audio);
        EXPECT_EQ(choice.video, c.video) << c.options;
        EXPECT_EQ(choice.audio, c.audio) << c.options;
        // The options get all names, pictures before sounds, joined with "|". The dots stand for
        // the parentheses, which would form groups in the pattern.
        EXPECT_THAT(GetNodeAttribute(options, "pmt", ""), MatchesRegex("Video PID 256 .Pr 1.\\|.*515 .Pr 2."));
    }
    // Another kind of file with that ending.
    const XMLNodePtr options = Options("file-type=MPEG-TS");
    // Names without a PID give the first track and leave no list in the options.
    EXPECT_EQ(ChooseTracks(options, {"Video 1", "Video 2"}, {}).video, 0u);
    EXPECT_FALSE(NodeAttributeExists(options, "pmt"));
}

TEST(GuidNames, NameWhatTheyKnow) {
    // A sound code with a known name shows it after the number, one without shows the number only.
    // 0x30313276 is v210 with the lowest byte first. 0x30003276 has a zero byte among the four, so
    // it can't be written as letters and the whole GUID is shown.
    const struct {
        GUID id;
        const char* text;
    } cases[] = {
        {GUID_NULL, "GUID_NULL"},
        {Guid("E436EB7E-524F-11CE-9F53-0020AF0BA770"), "MEDIASUBTYPE_RGB32"},
        {Guid("32595559-0000-0010-8000-00AA00389B71"), "MEDIASUBTYPE_YUY2"},
        {IID_IPin, "IPin"},
        {SubtypeFromCode(0x55), "TAG_0x55(MP3)"},
        {SubtypeFromCode(0x2000), "TAG_0x2000"},
        {SubtypeFromCode(0x30313276), "FCC_v210"},
        {SubtypeFromCode(0x30003276), "{30003276-0000-0010-8000-00AA00389B71}"},
        {GUID{1, 2, 3, {}}, "{00000001-0002-0003-0000-000000000000}"},
    };
    for (const auto& c : cases) EXPECT_EQ(GuidToText(c.id), c.text);
}

// ---- The control thread ----

struct EventLog final : CThreadEventReceiver {
    void OnEventRaw(int32_t code, intptr_t first, intptr_t second) override { Note("raw", code, first, second); }
    void OnEventDone(int32_t code, intptr_t first, intptr_t second) override {
        Note("done", code, first, second);
        if (code == 0x100) onLast();
    }
    void OnThreadEnd() override { ended.count_down(); }
    // Needs no lock: the test reads the lines only after the latch has been counted down at the
    // end of the thread.
    void Note(std::string line, int32_t code, intptr_t first, intptr_t second) {
        lines.push_back(line + " " + std::to_string(code) + " " + std::to_string(first) + " " + std::to_string(second));
    }

    std::vector<std::string> lines;
    std::function<void()> onLast;
    std::latch ended{1};
};

TEST(GraphControl, PumpsEventsAndMayEndInsideItsReceiver) {
    const ComPtr<IGraphBuilder> graph = MakeGraph();
    const auto log = std::make_shared<EventLog>();
    auto control = std::make_unique<CGraphThreadControl>();
    EXPECT_EQ(control->Stop(), S_OK);
    // A filter is no graph, so this start fails, and it must leave the control free for the proper
    // start that follows.
    EXPECT_EQ(control->Start(log, MakeFilter({}, {})->Identity()), E_NOINTERFACE);
    ASSERT_EQ(control->Start(log, graph.Get()), S_OK);
    EXPECT_EQ(control->Start(log, graph.Get()), E_FAIL);
    EXPECT_EQ(control->GraphSetState(State_Running), S_OK);

    // Destroys the control from within its own receiver, on the thread that it runs. Nothing can
    // wait there for that thread to finish, so the test waits for OnThreadEnd instead.
    log->onLast = [&] { control.reset(); };
    for (int32_t code : {0x18, 0x12, 0x100}) graph.As<IMediaEventSink>()->Notify(code, 5, 6);
    log->ended.wait();
    // Each event is heard twice, before and after it is dealt with. The second time, 24 has lost
    // both values and 18 its second, while 256 keeps both.
    EXPECT_THAT(log->lines,
                ElementsAre("raw 24 5 6", "done 24 0 0", "raw 18 5 6", "done 18 5 0", "raw 256 5 6", "done 256 5 6"));
    // Starts as running, so the check holds only if GetState really wrote the state. It shows that
    // a control which goes away stops the graph it had started.
    FILTER_STATE state = State_Running;
    graph.As<IMediaControl>()->GetState(0, &state);
    EXPECT_EQ(state, State_Stopped);
}

TEST(BaseThread, StartsAgainOnlyWhenABusyHandlerHasReturned) {
    // Declared before the thread, like calls, so they outlive it: the last line starts it once
    // more.
    Event idle, work, entered, mayReturn;
    std::vector<uint32_t> calls;
    CBaseThread thread;
    // The number is the position of the event that was set, so work gives 1. A last call with
    // kLoopEnded comes when the loop is over, here because the handler threw.
    const auto handler = [&](uint32_t index) {
        calls.push_back(index);
        if (index == CBaseThread::kLoopEnded) return;
        entered.Set();
        mayReturn.Wait(kForever);
        throw std::runtime_error("ends the loop");
    };
    EXPECT_EQ(thread.StopOnce(0), S_OK);
    ASSERT_EQ(thread.StartOnce("test", handler, {&idle, &work}), S_OK);
    work.Set();
    // Without this the stop could come before the handler had begun, and would then succeed.
    entered.Wait(kForever);
    // The handler is held by mayReturn, so the short wait runs out. The thread counts as busy
    // until the handler is back, and a new start is refused as well.
    EXPECT_EQ(thread.StopOnce(1), S_FALSE);
    EXPECT_EQ(thread.StartOnce("test", handler, {}), S_FALSE);
    mayReturn.Set();
    // Once this has returned S_OK the loop is over, so calls can be read without a lock.
    EXPECT_EQ(thread.StopOnce(kForever), S_OK);
    EXPECT_THAT(calls, ElementsAre(1u, CBaseThread::kLoopEnded));
    EXPECT_EQ(thread.StartOnce("test", handler, {}), S_OK);
}

}    // namespace
}    // namespace nolvaret
