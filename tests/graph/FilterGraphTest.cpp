// The graph layer of the platform: manager, enumerator, device list, graph files.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/filters/CCoPropertyBag.h"
#include "platform/filters/Enumerator.h"
#include "platform/filters/GraphFile.h"
#include "platform/system/Waitable.h"
#include "tests/graph/TestFilters.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The list of references dies with this statement, so the pin returned is borrowed and lasts only
// as long as its filter. An index out of range throws.
IPin* Pin(IBaseFilter* filter, size_t index) { return PinsOf(filter).at(index).Get(); }

struct FilterGraphTest : testing::Test {
    FilterGraphTest() { InstallTestFilters(); }
    ~FilterGraphTest() override {
        // Members are destroyed only after this body, so the graph has to be released here, or its
        // filters would still be counted.
        graph.Reset();
        EXPECT_EQ(TestFilter::alive, 0);    // connected pins hold each other
    }

    // The pointer returned is borrowed: the local reference ends here, and from then on the
    // graph's own keeps the filter, until it is removed.
    PlainFilter* Add(const char16_t* name, const std::vector<CAMMediaType>& takes,
                     const std::vector<TestFilter::Output>& gives) {
        const ComPtr<PlainFilter> filter = MakeFilter(takes, gives);
        EXPECT_TRUE(SUCCEEDED(graph->AddFilter(filter.Get(), name)));
        return filter.Get();
    }

    // Built before the constructor's body runs, thus before InstallTestFilters. This works because
    // MakeGraph registers the graph classes itself.
    ComPtr<IGraphBuilder> graph = MakeGraph();
};

TEST_F(FilterGraphTest, NumbersNamesAndDisconnectsWhatItRemoves) {
    PlainFilter* source = Add(u"A", {}, {{"Out", PictureType()}});
    // Held by a reference of its own, because it is looked at again after the graph has dropped
    // it.
    const ComPtr<PlainFilter> end = MakeFilter({PictureType()}, {});
    EXPECT_EQ(graph->ConnectDirect(Pin(source, 0), Pin(end.Get(), 0), nullptr), VFW_E_NOT_IN_GRAPH);
    // A success code: the filter is in the graph all the same, under the changed name "A 2".
    EXPECT_EQ(graph->AddFilter(end.Get(), u"A"), VFW_S_DUPLICATE_NAME);
    // A filter belongs to one graph at a time, so a second graph refuses it whatever the name.
    EXPECT_EQ(MakeGraph()->AddFilter(end.Get(), u"B"), E_FAIL);
    EXPECT_THAT(FilterNamesOf(graph.Get()), ElementsAre("A", "A 2"));

    EXPECT_EQ(graph->ConnectDirect(Pin(end.Get(), 0), Pin(source, 0), nullptr), VFW_E_INVALID_DIRECTION);
    EXPECT_EQ(graph->ConnectDirect(Pin(source, 0), Pin(end.Get(), 0), nullptr), S_OK);
    EXPECT_EQ(graph->ConnectDirect(Pin(source, 0), Pin(end.Get(), 0), nullptr), VFW_E_ALREADY_CONNECTED);
    EXPECT_EQ(graph->RemoveFilter(end.Get()), S_OK);
    EXPECT_FALSE(PeerOf(Pin(source, 0)));
    EXPECT_FALSE(end->Graph());
}

TEST_F(FilterGraphTest, RefusesARing) {
    PlainFilter* a = Add(u"A", {PictureType()}, {{"Out", PictureType()}});
    PlainFilter* b = Add(u"B", {PictureType()}, {{"Out", PictureType()}});
    // Pins count inputs before outputs: here 0 is the input and 1 the output, while a filter
    // without inputs has its output at 0.
    EXPECT_EQ(graph->ConnectDirect(Pin(a, 1), Pin(b, 0), nullptr), S_OK);
    EXPECT_EQ(graph->ConnectDirect(Pin(b, 1), Pin(a, 0), nullptr), VFW_E_CIRCULAR_GRAPH);
}

TEST_F(FilterGraphTest, RendersWhatItCanAndLeavesNothingOfTheRest) {
    EXPECT_EQ(graph->RenderFile(u"bad.film"), Z_E_NO_ENTRY);
    // Neither x nor z can be rendered, so the call fails and takes even the splitter out again.
    // One pin that can be rendered is enough for S_OK: in "xvp" x stays open, v goes through a
    // decoder and p straight to a renderer.
    EXPECT_EQ(graph->RenderFile(u"xz.film"), VFW_E_CANNOT_RENDER);
    EXPECT_THAT(FilterNamesOf(graph.Get()), IsEmpty());
    EXPECT_EQ(graph->RenderFile(u"xvp.film"), S_OK);
    EXPECT_THAT(FilterNamesOf(graph.Get()), ElementsAre("Splitter", "Renderer", "Decoder", "Renderer 2"));
}

TEST_F(FilterGraphTest, ChangesStatesFromTheEndsOnAndStopsAllWhenOneFails) {
    PlainFilter* source = Add(u"source", {}, {{"Out", PictureType()}});
    PlainFilter* end = Add(u"end", {PictureType()}, {});
    PlainFilter* middle = Add(u"middle", {PictureType()}, {{"Out", PictureType()}});
    graph->ConnectDirect(Pin(source, 0), Pin(middle, 0), nullptr);
    graph->ConnectDirect(Pin(middle, 1), Pin(end, 0), nullptr);
    std::vector<std::string> told;
    HRESULT answer = S_OK;
    IMediaControl* control = graph.As<IMediaControl>().Get();
    // The filters were added as source, end, middle, so the order in which they report shows that
    // the connections are followed and not the order of adding. Each callback also calls Stop from
    // inside the change of state, which has to be refused at once.
    for (PlainFilter* filter : {source, middle, end})
        filter->onState = [&, filter](FILTER_STATE state) {
            told.push_back(NameOf(filter) + " " + std::to_string(state));
            EXPECT_EQ(control->Stop(), VFW_E_WRONG_STATE);    // and no deadlock
            return filter == middle ? answer : S_OK;
        };

    EXPECT_EQ(control->Run(), S_OK);
    EXPECT_THAT(std::exchange(told, {}), ElementsAre("end 2", "middle 2", "source 2"));
    EXPECT_EQ(graph->RemoveFilter(end), VFW_E_NOT_STOPPED);
    EXPECT_EQ(control->Stop(), S_OK);

    told.clear();
    // The callbacks hold this variable by reference, so from here on the middle filter fails every
    // change of state.
    answer = E_OUTOFMEMORY;
    EXPECT_EQ(control->Run(), E_OUTOFMEMORY);
    // The source is never told to run. The end, already running, is taken back to 0, stopped, and
    // the middle, which refused, hears nothing more.
    EXPECT_THAT(told, ElementsAre("end 2", "middle 2", "end 0"));
    // Starts with the wrong value, so that the check below passes only if GetState writes it.
    FILTER_STATE state = State_Running;
    control->GetState(0, &state);
    EXPECT_EQ(state, State_Stopped);
}

TEST_F(FilterGraphTest, TellsCompletionOnceAllEndsHave) {
    ASSERT_EQ(graph->RenderFile(u"yp.film"), S_OK);
    const FilterList filters = FiltersOf(graph.Get());
    const ComPtr<IMediaEventEx> events = graph.As<IMediaEventEx>();
    Event* holdsAny = nullptr;
    events->GetEventHandle(&holdsAny);
    graph.As<IMediaControl>()->Run();
    // Filter 0 is the splitter, 1 and 2 are the renderers of y and p. The second end from the same
    // renderer must not be taken for that of the other.
    for (int twice = 0; twice < 2; ++twice) Pin(filters[1].Get(), 0)->EndOfStream();
    EXPECT_FALSE(holdsAny->Wait(0));
    for (int twice = 0; twice < 2; ++twice) Pin(filters[2].Get(), 0)->EndOfStream();
    EXPECT_TRUE(holdsAny->Wait(0));

    int32_t code = 0;
    intptr_t first = 0, second = 0;
    EXPECT_EQ(events->GetEvent(&code, &first, &second, 0), S_OK);
    EXPECT_EQ(code, EC_COMPLETE);
    // One completion only, though each renderer reported its end twice. Taking the last event also
    // resets the handle.
    EXPECT_EQ(events->GetEvent(&code, &first, &second, 0), E_ABORT);
    EXPECT_FALSE(holdsAny->Wait(0));

    for (int number = 0; number < 300; ++number) graph.As<IMediaEventSink>()->Notify(0x100, number, 0);
    events->GetEvent(&code, &first, &second, 0);
    // The queue keeps 256 events and drops the oldest: of 0 to 299 the first 44 are gone, so
    // number 44 comes first.
    EXPECT_EQ(first, 300 - 256);
}

TEST_F(FilterGraphTest, LoadsGraphFilesWholeOrNotAtAll) {
    const std::string path = std::filesystem::temp_directory_path() / ("graph" + std::to_string(getpid()) + ".grf");
    const std::string film = "[ActiveMovieGraph\\Film]\nfilter = \"test splitter\"\nfile = \"vv.mp4\"\n";
    const std::string screen = "[ActiveMovieGraph\\A Screen]\nfilter = \"Video Renderer\"\nfrom = \"Film\"\n";
    const struct {
        std::string text;
        HRESULT result;
    } cases[] = {
        {"\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1", E_FAIL},    // saved elsewhere
        {"[Other]\na = 1\n", E_FAIL},
        {film + "[ActiveMovieGraph\\X]\nfilter = \"Nobody\"\n", Z_E_NO_ENTRY},
        {film + "[ActiveMovieGraph\\X]\nfilter = \"{00000009-0000-0000-0000-000000000000}\"\n", REGDB_E_CLASSNOTREG},
        {screen, VFW_E_NOT_FOUND},
        {film + screen + "pin = \"v3\"\n", VFW_E_NOT_FOUND},
        {film + screen + "pin = \"v2\"\n", S_OK},
    };
    for (const auto& c : cases) {
        // Checks what the case before has left: a load that fails midway must also remove the
        // filters it had already added. The one case that succeeds has to stay last.
        EXPECT_THAT(FilterNamesOf(graph.Get()), IsEmpty());
        // The temporary stream closes at the end of the statement, so the text is on disk before
        // the graph is loaded.
        std::ofstream(path) << c.text;
        EXPECT_EQ(LoadGraphFile(graph.Get(), path), c.result) << c.text;
    }
    std::filesystem::remove(path);
    // Sections are taken in the order of their names, not of the text: "A Screen" comes before
    // "Film". The decoder was added while connecting the two.
    ASSERT_THAT(FilterNamesOf(graph.Get()), ElementsAre("A Screen", "Film", "Decoder"));
    const ComPtr<IBaseFilter> splitter = FiltersOf(graph.Get())[1];
    // The splitter made the pins v1 and v2 for "vv.mp4". The file asked for v2, so the first one
    // stays free.
    EXPECT_FALSE(PeerOf(Pin(splitter.Get(), 0)));
    char16_t* loaded = nullptr;
    splitter.As<IFileSourceFilter>()->GetCurFile(&loaded, nullptr);
    // A relative name in a graph file counts from the folder of that file.
    EXPECT_EQ(TakeTaskText(loaded), std::filesystem::temp_directory_path() / "vv.mp4");
}

TEST(Enumerator, CountsSkipsClonesAndGivesNothingAfterAFailure) {
    int failures = 0;
    ComPtr<IEnumMediaTypes> types, copy;
    CComDSEnum<IEnumMediaTypes>::Create(types.Put(), [&](uint32_t index, AM_MEDIA_TYPE** type) {
        if (index >= 3) return S_FALSE;
        // Each failed read of entry 1 uses up one failure, so the number set below says how often
        // reading fails before it works again.
        if (index == 1 && failures > 0 && failures--) return VFW_E_ENUM_OUT_OF_SYNC;
        const CAMMediaType numbered = Packets(MEDIATYPE_Video, index);
        *type = CreateMediaType(&numbered);
        return S_OK;
    });
    AM_MEDIA_TYPE* got[2] = {};
    uint32_t fetched = 9;
    // Without a place for the count, a caller asking for two could not learn how many came.
    EXPECT_EQ(types->Next(2, got, nullptr), E_INVALIDARG);
    EXPECT_EQ(types->Skip(2), S_OK);
    ASSERT_EQ(types->Clone(copy.Put()), S_OK);
    EXPECT_EQ(types->Skip(2), S_FALSE);
    // The copy was made at position 2 and keeps it, though the original has moved on to the end.
    // Of three entries only number 2 is left for it.
    ASSERT_EQ(copy->Next(2, got, &fetched), S_FALSE);
    ASSERT_EQ(fetched, 1u);
    EXPECT_EQ(got[0]->subtype.Data1, 2u);
    DeleteMediaType(got[0]);

    failures = 1;
    types->Reset();
    EXPECT_EQ(types->Next(2, got, &fetched), VFW_E_ENUM_OUT_OF_SYNC);
    // Entry 0 had been read before entry 1 failed. It is taken back, so the caller has nothing to
    // free.
    EXPECT_EQ(got[0], nullptr);
    EXPECT_EQ(types->Skip(1), VFW_E_ENUM_OUT_OF_SYNC);    // until it is reset

    std::vector<CAMMediaType> all;
    // ReadAll starts again after each such failure: it gets over fifteen of them, but gives up at
    // the sixteenth and then empties the list.
    failures = 15;
    EXPECT_EQ(ReadAll(*types, all), S_OK);
    EXPECT_EQ(all.size(), 3u);
    failures = 16;
    EXPECT_EQ(ReadAll(*types, all), VFW_E_ENUM_OUT_OF_SYNC);
    EXPECT_TRUE(all.empty());
}

TEST(PropertyBag, ConvertsWhatCanBeConverted) {
    const ComPtr<CCoPropertyBag> bag = MakeObject<CCoPropertyBag>();
    const auto write = [&](const char16_t* name, const char* text) {
        const Variant value{BStr(text)};
        bag->Write(name, &value);
    };
    write(u"a", "7");
    write(u"a", "12");
    write(u"A", "twelve");
    Variant value;
    // The type set beforehand is the one asked for, and Read converts to it. Names differ by case:
    // "a" holds 12, its second value, and "A" a text that is no number.
    value.vt = VT_I4;
    EXPECT_EQ(bag->Read(u"b", &value, nullptr), E_INVALIDARG);
    EXPECT_EQ(bag->Read(u"A", &value, nullptr), E_FAIL);
    ASSERT_EQ(bag->Read(u"a", &value, nullptr), S_OK);
    EXPECT_EQ(value.lVal, 12);

    value.lVal = 1000000;
    bag->Write(u"n", &value);
    Variant text, asStored;
    text.vt = VT_BSTR;
    ASSERT_EQ(bag->Read(u"n", &text, nullptr), S_OK);
    EXPECT_EQ(ToUtf8(text.bstrVal), "1000000");
    // With no type asked for, the value comes back as it was written.
    bag->Read(u"n", &asStored, nullptr);
    EXPECT_EQ(asStored.vt, VT_I4);
}

}    // namespace
}    // namespace nolvaret
