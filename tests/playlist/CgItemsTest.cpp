// What a character generator is told of an item's titles. The item lasts 60 s.
#include <gtest/gtest.h>

#include "playlist/CgItems.h"
#include "proptree/XmlReader.h"
#include "tests/fileobject/CgRecorder.h"
#include "tests/media/Clips.h"

using namespace nolvaret;

namespace {

// No real position is negative, so Apply() can tell by this value that the item is left and not
// entered.
constexpr double kLeaving = -1;    // as a position

XMLParse::XMLNodePtr Titles(const std::string& elements) {
    XMLParse::XMLNodePtr node = XMLParse::CreateNode("cg");
    EXPECT_EQ(ParseText(node, "<cg>" + elements + "</cg>"), S_OK);
    return node;
}

// The list of what was told is new at each call, so nothing is held back as already known;
// TellsOnlyWhatChanges keeps that list between calls instead.
Calls Apply(CgRecorder& engine, const std::string& elements, double position, const std::string& next = {}) {
    std::vector<CgTold> told;
    CgApplyItemProps(engine,
                     {.titles = Titles(elements),
                      .nextTitles = Titles(next),
                      .isEntering = position != kLeaving,
                      .position = position,
                      .duration = 60,
                      .basePath = {},
                      .sendsFileTime = false},
                     &told);
    return engine.Take();
}

}    // namespace

TEST(CgItems, TimesAnElement) {
    const std::string set = "Set(a, text, x, 0)", off = "Hide(a, 0, 0)";
    // The four numbers are the wait, the ramp in, the time held and the ramp out, in seconds from
    // the moment of the call. With in=10 and show=20, a call at 5 s gives 5, 0, 20, 0 and one at
    // 15 s gives 0, 0, 15, 0.
    auto timed = [](const std::string& record) { return "Timing(a, 1, null, " + record + ", 1)"; };
    // A negative cg-time-in counts from the end, 60 - 10 = 50, and is held at 0 if it reaches
    // before the start. A negative cg-time-show leaves that much free at the end: 60 - 10 - 5 =
    // 45. Ramps are taken from the time held, 60 - 1 - 1 = 58, and a title with no room for them
    // is not shown. Entering past 0 first hides what may be up. Without a cg-time-in, 30 s of show
    // begin anew at 20 s; with cg-time-in=0 just 10 are left, unless cg-after-breaks asks for the
    // full time.
    const struct {
        std::string attributes;
        // Seconds into the item, or kLeaving.
        double position;
        Calls want;
    } cases[] = {
        {"", 0, {set, timed("0, 0, 60, 0")}},
        {"cg-hide=1", 0, {set, timed("0, 0, 59.9999, 0")}},
        {"cg-map=0", 0, {}},
        {"cg-time-in=-10", 0, {set, timed("50, 0, 10, 0")}},
        {"cg-time-in=-100 cg-time-ramp=1", 0, {set, timed("0, 1, 58, 1")}},
        {"cg-time-in=10 cg-time-show=-5", 0, {set, timed("10, 0, 45, 0")}},
        {"cg-time-in=59 cg-time-ramp=1", 20, {off}},
        {"cg-time-in=59 cg-time-ramp=1", 0, {}},
        {"cg-time-in=60", 0, {}},
        {"cg-show=false", 0, {set}},
        {"cg-show=false cg-time-in=5 cg-time-ramp=1", 20, {off, set}},
        {"cg-time-show=30", 20, {off, set, timed("0, 0, 30, 0")}},
        {"cg-time-in=0 cg-time-show=30", 20, {off, set, timed("0, 0, 10, 0")}},
        {"cg-time-in=0 cg-time-show=30 cg-after-breaks=true", 20, {off, set, timed("0, 0, 30, 0")}},
        {"cg-time-in=10 cg-time-show=5", 20, {off}},
        {"cg-time-in=10 cg-time-show=20", 15, {off, set, timed("0, 0, 15, 0")}},
        {"cg-time-in=10 cg-time-show=20", 5, {off, set, timed("5, 0, 20, 0")}},
        {"cg-after-breaks=only cg-time-show=5", 0, {}},
        {"cg-after-breaks=only cg-time-show=5", 20, {off, set, timed("0, 0, 5, 0")}},
        {"cg-time-show=30", 50, {off, set, timed("0, 0, 10, 0")}},
        {"cg-time-show=-5", 20, {off, set, timed("0, 0, 35, 0")}},
        {"cg-time-in=-10 cg-after-breaks=true", 20, {off, set, timed("30, 0, 10, 0")}},
        {"cg-time-ramp=0.5", kLeaving, {"Hide(a, 0, 500)"}},
        {"cg-time-show=0", kLeaving, {}},
        {"cg-hide=0", kLeaving, {}},
    };
    const auto engine = CgRecorder::Make();
    for (const auto& c : cases)
        EXPECT_EQ(Apply(*engine.Get(), "<a " + c.attributes + " >x</a>", c.position), c.want)
            << c.attributes << " at " << c.position;
}

TEST(CgItems, FillsElementsBlocksAndCompositions) {
    // Both elements belong to the block Lower, which is timed once, by the first element: 60 - 2,
    // less 0.0001, and the 9 of the second has no effect.
    const std::string lower = "<a cg-item='Lower:A' cg-time-in=2>x</a><b cg-block='Lower' cg-time-in=9>y</b>";
    // The elements of a composition go out in one Play call. A text with an apostrophe is put in
    // double quotes, and its own double quotes become single ones.
    const std::string credits = "<a cg-composition='C'>x</a><b cg-composition='C' cg-item='B'>it's \"y\"</b>";
    // Elements within "next" take their text from the next item's titles by name, and one that has
    // no counterpart there is not told. An item already on screen just gets its new text, with the
    // ramp as milliseconds.
    const struct {
        std::string elements;
        double position;
        Calls want;
    } cases[] = {
        {"<on cg-time-ramp=1>x</on>", 0, {"Set(on, text, x, 1000)"}},
        {"<on cg-show=0 cg-time-in=3 cg-time-ramp=1>x</on>", 0, {"Set(on, text, x, 0)", "Show(on, 0, 3000, 1000)"}},
        {"<empty/><cg>x</cg>text", 0, {}},
        {lower,
         0,
         {"Set(Lower:A, text, x, 0)", "Set(Lower:b, text, y, 0)", "Set(b, text, y, 0)",
          "Timing(Lower, 1, null, 2, 0, 57.9999, 0, 1)"}},
        {lower, kLeaving, {"Hide(Lower, 0, 0)"}},
        {credits, 0, {"Play(C, a::text='x' B::text=\"it's 'y'\" , 0, 60, 0)"}},
        {credits, kLeaving, {"Play(C, null, -0.0001, 0, 0)"}},
        {"<a cg-composition='C' cg-time-ramp=1.5 />", kLeaving, {"Play(C, null, -2, 0, 0)"}},
        {"<a cg-composition='C' cg-time-ramp=1 />", 0, {"Play(C, , 1, 57.9999, 1)"}},
        {"<a cg-composition='C' cg-time-in=60 />", 0, {}},
        {"<a cg-composition='C' cg-time-in=30 />", 20, {"Play(C, null, -1, 0, 0)", "Timing(C, 0, , 10, 0, 30, 0, 1)"}},
        {"<next><up:title/><missing cg-item='M'/></next>", 0, {}},
        {"<next><up:title cg-block='up' cg-time-in=-5 /></next>",
         0,
         {"Set(up:title, text, Film, 0)", "Timing(up, 1, null, 55, 0, 4.9999, 0, 1)"}},
        {"<next><up:title cg-item='on'/></next>", 0, {"Set(on, text, Film, 0)"}},
    };
    const auto engine = CgRecorder::Make();
    // Makes the engine report this item as shown.
    engine->onScreen = {"on"};
    // The engine refuses this name, so the text is tried again under the plain name "b".
    engine->unknown = {"Lower:b"};
    for (const auto& c : cases)
        EXPECT_EQ(Apply(*engine.Get(), c.elements, c.position, "<up:title>Film</up:title>"), c.want) << c.elements;

    // Resets enter the record from here on. They run from the last element to the first, and a
    // block or a composition is reset under its own name.
    engine->notesResets = true;
    EXPECT_EQ(Apply(*engine.Get(), "<c cg-composition='C' cg-time-show=0 /><b:x/><a/>", kLeaving),
              (Calls{"Reset(a, 1)", "Reset(b, 1)", "Hide(b, 0, 0)", "Reset(C, 0)"}));
    // With an engine that has no timing, the plain element is not told at all, and the one in a
    // block gets its text but no Timing.
    engine->hasTiming = false;
    EXPECT_EQ(Apply(*engine.Get(), "<a>x</a><b:c>y</b:c>", 0), Calls{"Set(b:c, text, y, 0)"});
}

// At 20 s, where playback has come from the start.
TEST(CgItems, TellsOnlyWhatChanges) {
    // What the second call finds at 20 s. The defaults equal what the first call was given, so an
    // empty Moment means that nothing has changed and nothing may be told.
    struct Moment {
        double duration = 60, rate = 1;
        const char* next = "<n>Next</n>";
        bool isHidden = false;    // by an operator
        // Giving a value has the timing told again even where the plan is the same: in=30 gives a
        // wait of 30 - 20 = 10.
        std::optional<double> counted{};
    };
    const std::string set = "Set(a, text, x, 0)", off = "Hide(a, 0, 0)";
    auto timed = [](const std::string& record) { return "Timing(a, 1, null, " + record + ", 1)"; };
    // New times are worked out from 20 s: with the duration cut to 30 and ramps of 1, 30 - 20 - 2
    // = 8 are held. At rate 2 the waits are halved, (30 - 20) / 2 = 5, and at rate -1 a title that
    // ends at 5 s is reached after 15. At rate 0 a title that is up is held by Show. in=5 with
    // show=20 ends at 25 s for either duration, so it is not told. An empty next text hides a
    // plain item unless cg-show=1, while blocks and compositions are given the empty text.
    const struct {
        std::string element;
        Moment now;
        Calls want;
    } cases[] = {
        {"<a>x</a><b:c>y</b:c><d cg-composition='D'>z</d>", {}, {}},
        {"<a cg-time-ramp=1>x</a>", {.duration = 30}, {timed("0, 0, 8, 1")}},
        {"<a cg-time-in=5 cg-time-show=20>x</a>", {.duration = 50}, {}},
        {"<a cg-time-in=-10>x</a>", {.duration = 50}, {off, set, timed("20, 0, 10, 0")}},
        {"<a cg-time-show=-10>x</a>", {.duration = 25}, {off}},
        {"<a cg-show=0>x</a>", {.duration = 30}, {}},
        {"<a>x</a>", {.duration = 0}, {"Show(a, 1, 0, 0)"}},
        {"<a cg-time-in=30>x</a>", {.rate = 2}, {off, set, timed("5, 0, 15, 0")}},
        {"<a cg-time-show=5>x</a>", {.rate = -1}, {off, set, timed("15, 0, 5, 0")}},
        {"<a>x</a>", {.rate = 0}, {"Show(a, 1, 0, 0)"}},
        {"<a cg-time-in=30>x</a>", {.rate = 0}, {off}},
        {"<a cg-composition='C'>x</a>", {.duration = 30}, {"Play(C, a::text='x' , 0, 10, 0)"}},
        {"<a>x</a><b cg-composition='C'>y</b>", {.rate = 0, .isHidden = true}, {}},
        {"<a cg-time-in=30>x</a>", {.counted = 25}, {off, set, timed("10, 0, 30, 0")}},
        {"<a cg-time-show=30>x</a>", {.counted = 25}, {timed("0, 0, 10, 0")}},
        {"<a cg-time-show=30>x</a>", {.isHidden = true, .counted = 40}, {off, set, timed("0, 0, 10, 0")}},
        {"<next><n cg-item='a'/></next>", {.next = "<n>Other</n>"}, {"Set(a, text, Other, 0)", timed("0, 0, 40, 0")}},
        {"<next><n cg-item='a'/></next>", {.next = "<n>Other</n>", .isHidden = true}, {"Set(a, text, Other, 0)"}},
        {"<next><n cg-item='a' cg-time-ramp=1 /></next>", {.next = ""}, {"Hide(a, 0, 1000)"}},
        {"<next><n cg-block='B'/></next>", {.next = ""}, {"Hide(B, 0, 0)"}},
        {"<next><n cg-item='a'/></next>", {.next = "<n/>"}, {off}},
        {"<next><n cg-item='a' cg-show=1 /></next>", {.next = "<n/>"}, {"Set(a, text, , 0)", timed("0, 0, 40, 0")}},
        {"<next><n cg-item='a' cg-show=1 cg-time-in=30 /></next>",
         {.next = "<n/>"},
         {off, "Set(a, text, , 0)", timed("10, 0, 30, 0")}},
        {"<next><n cg-block='B'/></next>", {.next = "<n/>"}, {"Set(B:n, text, , 0)"}},
        {"<next><n cg-composition='C'/></next>", {.next = "<n/>"}, {"Play(C, n::text='' , 0, 40, 0)"}},
    };
    const auto engine = CgRecorder::Make();
    for (const auto& c : cases) {
        // The memory that both calls of a case share; the second is compared with what the first
        // left here.
        std::vector<CgTold> told;
        // Parsed once, so that both calls get the same nodes; the next titles are parsed anew just
        // where the moment has other ones.
        const XMLParse::XMLNodePtr titles = Titles(c.element), next = Titles(Moment().next);
        auto apply = [&](double position, const Moment& moment) {
            CgApplyItemProps(*engine.Get(),
                             {.titles = titles,
                              .nextTitles = std::string(moment.next) == Moment().next ? next : Titles(moment.next),
                              .position = position,
                              .duration = moment.duration,
                              .entered = 0,
                              .counted = moment.counted,
                              .rate = moment.rate,
                              .basePath = {},
                              .sendsFileTime = false},
                             &told);
            return engine->Take();
        };
        // The recorder serves all cases, so what the last one left on screen is cleared before the
        // item is entered.
        engine->onScreen.clear();
        // Enters the item at 0 s. The calls are taken and dropped, which leaves the second call's
        // alone in the record.
        apply(0, {});
        // Stands for the titles having come up since. For a hidden one the screen stays empty, as
        // if an operator had taken it down.
        if (!c.now.isHidden) engine->onScreen = {"a", "C"};
        EXPECT_EQ(apply(20, c.now), c.want) << c.element;
    }
}

TEST(CgItems, TellsPicturesFromTexts) {
    // The file holds a single letter and no image, so the name and the file's existence must be
    // enough to tell a picture.
    const std::string logo = MakeFile("logo.png", "x"), name = logo.substr(logo.rfind('/') + 1);
    const struct {
        std::string element, type, value;
    } cases[] = {
        {"<a>" + name + "</a>", "img::path", logo},
        {"<a>missing.png</a>", "text", "missing.png"},
        {"<a>/</a>", "text", "/"},
        {"<a cg-type='movie'>" + name + "</a>", "movie", logo},
        {"<a>one\tline<br/>two</a>", "text", "one line<br/>two"},
    };
    for (const auto& c : cases) {
        // The second argument is the path of a list beside the picture, from which the bare name
        // is resolved. "missing.png" has no file there and stays a text, as does "/", which exists
        // but is a folder. A cg-type overrides the type found, yet the path is still completed.
        const CgContent found = DetectCgItemType(Titles(c.element)->GetChildByIndex(0), logo + ".zpl");
        EXPECT_EQ(found.type, c.type) << c.element;
        EXPECT_EQ(found.value, c.value) << c.element;
    }
}
