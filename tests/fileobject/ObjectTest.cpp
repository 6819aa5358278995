/*
 * Plays clips and named test pictures through a file object and checks what its COM interfaces
 * give back: options, names, commands, last frames, saved documents, and calls made from callbacks
 * or several threads at once. A test steers its TestFile through object, file and props, and sees
 * the outcome in return values, in the record or in the handlers of owner and listener. Playback
 * runs beside the test, so a test waits on the record for a frame or an event before it judges
 * anything that depends on one. Two tests need no player and work on a PropertyTree alone.
 */
#include <gmock/gmock.h>

#include <future>
#include <random>
#include <thread>

#include "fileobject/CCoZFile.h"
#include "fileobject/PlayerSetup.h"
#include "platform/com/Registration.h"
#include "proptree/Schema.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "tests/decoder/StreamServer.h"
#include "tests/fileobject/FileTools.h"

using namespace nolvaret;
using testing::ElementsAre;

namespace {

// The result of the call is dropped, so a failure shows up only in the name that the caller
// compares.
std::string NameOf(const TestFile& player) {
    BStr name;
    player.object->ObjectNameGet(name.Put());
    return name.Utf8();
}

// Both BStr temporaries live until the end of the full expression, so the texts stay valid for the
// whole call.
HRESULT Execute(const TestFile& player, const char* command, const char* param) {
    return player.object->ObjectCommandExecute(BStr(command), BStr(param), nullptr, nullptr);
}

// The properties start zeroed, so a field that the frame doesn't fill compares as 0. They are
// returned by value and may outlive the frame.
Z_VID_PROPS PictureOf(IZFrame* frame) {
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    return props.vidProps;
}

}    // namespace

// Options such as external_access and on_event.sync belong to the machine: saving leaves them out,
// and a document that brings them anyway can't change them.
TEST(FileObject, OptionsOfTheMachineStayThere) {
    PropertyTree tree;
    tree.ParseText("<z><object scale_type='crop' external_access='false' On_Event.Sync='true'/></z>");
    XMLParse::XMLNodePtr document = XMLParse::CreateNode("m_config");
    SaveOptions(document, tree);
    EXPECT_EQ(SaveToString(document, -1), "<m_config><object scale_type='crop'/></m_config>");
    // The two machine options are spelled in another case than in the tree, so a comparison that
    // heeds case would let them through as new ones.
    ParseText(document,
              "<m_config><object External_Access='true' on_event.sync='false' scale_type='no' new='1'/></m_config>");
    LoadOptions(document, tree);
    // scale_type is overwritten and new is added at the end, while the machine options keep both
    // their values and their own spelling.
    EXPECT_EQ(SaveToString(tree.GetPropsNode("object"), -1),
              "<object scale_type='no' external_access='false' On_Event.Sync='true' new='1'/>");
}

// Values are compared as text, so 2.0 is not the same as 2. The prefix counts too: loop is found
// without one, but reads as empty under object::.
TEST(FileObject, KeepsItsOptionsWhereClientsLook) {
    TestFile player;
    const struct {
        const char *name, *value;
    } cases[] = {{"loop", "false"},
                 {"object::loop", ""},
                 {"object::external_process", "true"},
                 {"file::decode", "auto"},
                 {"object::file.max_reverse_rate", "2.0"},
                 {"file::file.max_forward_rate", "4.0"},
                 {"file::subtitle_track", "-1"},
                 {"object::external_access", "false"},
                 {"active_frc", "1"},
                 {"object::zserver_pid", "0"}};
    for (const auto& [name, value] : cases) EXPECT_EQ(player.Get(name), value) << name;
}

TEST(FileObject, FollowsAReplacedTree) {
    TestFile player;
    // A null name with a whole document replaces the tree at the root. The in and out points must
    // then come from the new tree, not from values kept elsewhere, even with no file loaded.
    ASSERT_EQ(player.props->PropsSet(nullptr, u"<props><file in='0.4' out='0.8'/></props>"), S_OK);
    double in = 0, out = 0;
    player.file->FileInOutGet(&in, &out, nullptr);
    EXPECT_EQ(in, 0.4);
    EXPECT_EQ(out, 0.8);
}

TEST(FileObject, IsNamedAfterItsFile) {
    const struct {
        // Blanks and brackets turn into hyphens, and one at the very end is dropped: "my clip
        // (1).mov" gives my-clip--1-.mov, where .mov follows the last hyphen, but "clip (1)" gives
        // clip--1.
        const char *file, *name;
    } cases[] = {{"my clip (1).mov", "my-clip--1-.mov"}, {"clip (1)", "clip--1"}};
    for (const auto& [file, name] : cases) {
        TestFile player;
        // The clip is made under a plain name and its bytes are written to a file with the name
        // under test, which may lack an extension.
        ASSERT_EQ(player.Load(MakeFile(file, ReadWholeFile(MakeClip({.name = "named.mov", .frames = 5})))), S_OK);
        EXPECT_EQ(NameOf(player), "ZFile");
        // The object takes its name from the file at the start only if it has none, so the default
        // name ZFile has to be emptied first.
        player.object->ObjectNameSet(u"");
        EXPECT_EQ(player.object->ObjectStart(nullptr), S_OK);
        // A second start of a started object succeeds but reports S_FALSE, as there was nothing
        // left to do.
        EXPECT_EQ(player.object->ObjectStart(nullptr), S_FALSE);
        EXPECT_THAT(NameOf(player), testing::EndsWith(name));
    }
}

// The handler stands for a second thread that starts the object while the first still clears up.
TEST(FileObject, AFailedStartDoesNotCloseTheStartAfterIt) {
    TestFile player;
    player.Load("/no/such/film.mp4");
    // Play raises events of its own, which come back into this handler. The flag is therefore
    // cleared by the exchange before the calls, and later events return at once.
    player.listener->onEvent = [&, isFirst = true](const std::string&) mutable {
        if (!std::exchange(isFirst, false)) return;
        player.Load("colorbars-pal");
        EXPECT_EQ(player.Play(), S_OK);
    };
    // The outer start still reports the failure of the missing film, although the handler has
    // meanwhile started another source, which must go on running.
    EXPECT_TRUE(FAILED(player.object->ObjectStart(nullptr)));
    ASSERT_EQ(player.State(), eZS_Running);
    // Counted from the frames already there: with 3 recorded it waits for 5, so two must arrive
    // after the failed start has returned.
    player.record.WaitForFrames(player.record.Frames().size() + 2);
}

TEST(FileObject, IsNoReceiverOfItsOwnFrames) {
    TestFile player;
    player.Load("colorbars-pal");
    // The object is passed to its own start. If it took itself as a receiver, its frames would run
    // back into it, so the start succeeds but the receiver stays empty.
    EXPECT_EQ(player.object->ObjectStart(player.object.Get()), S_OK);
    ComPtr<IUnknown> receiver;
    player.object.As<IZPacker_I>()->PackerReceiverGet_I(nullptr, receiver.Put());
    EXPECT_FALSE(receiver);
    EXPECT_EQ(player.Play(), S_OK);
    player.record.WaitForFrames(2);
}

// Runs once with a close and once with a stop. Either must break off an opening that waits for a
// server, and both leave the object closed, as nothing had been opened yet.
TEST(FileObject, ACloseOrAStopEndsItsOpening) {
    for (const bool closes : {true, false}) {
        stream_server::Server silent("", false);
        TestFile player;
        // The wait is so long that it can't run out during the test, so only the close or the stop
        // can end the opening.
        player.Load(silent.Url(), "open_url.max_wait=3600000");
        // The start blocks while it opens, so it needs a thread of its own. WaitForCaller then
        // makes sure that the opening has reached the server before it is broken off.
        auto started = std::async(std::launch::async, [&] { return player.object->ObjectStart(nullptr); });
        silent.WaitForCaller();
        EXPECT_EQ(closes ? player.object->ObjectClose() : player.file->FilePlayStop(0), S_OK);
        EXPECT_EQ(started.get(), E_ABORT);
        EXPECT_EQ(player.State(), eZS_Closed);
    }
}

TEST(FileObject, GivesItsLastFrame) {
    TestFile player(TestFile::Client);
    ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
    ComPtr<IZFrame> frame;
    // Nothing has played yet, and with max_wait=0 the call may not wait for a first frame, so it
    // times out at once.
    EXPECT_EQ(player.object->ObjectFrameGet(frame.Put(), u"max_wait=0"), Z_E_TIMEOUT);
    ASSERT_EQ(player.file->FilePlayStart(), S_OK);
    // The first frame takes a moment after the start, hence the long wait. Without a wish for a
    // format the client gets ARGB32 with a negative height.
    ASSERT_EQ(player.object->ObjectFrameGet(frame.Put(), u"max_wait=60000"), S_OK);
    EXPECT_EQ(PictureOf(frame.Get()).fccType, eZFCC_ARGB32);
    EXPECT_LT(PictureOf(frame.Get()).nHeight, 0);
    ASSERT_EQ(player.object->ObjectFrameGet(frame.Put(), u"field=1"), S_OK);
    EXPECT_EQ(PictureOf(frame.Get()).fccType, eZFCC_ARGB32);
    // One field holds half the lines of a PAL picture, 576 / 2 = 288, and the height keeps its
    // negative sign.
    EXPECT_EQ(PictureOf(frame.Get()).nHeight, -288);
    // With pixel_format=default no conversion to ARGB32 takes place, and the picture comes as
    // UYVY.
    ASSERT_EQ(player.object->ObjectFrameGet(frame.Put(), u"pixel_format=default"), S_OK);
    EXPECT_EQ(PictureOf(frame.Get()).fccType, eZFCC_UYVY);
}

// A client may write into the frame it was given, and the frames handed out later must not show
// it.
TEST(FileObject, WhatAClientDrawsOnItsLastFrameIsntOnAir) {
    TestFile player(TestFile::Client);
    ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
    ASSERT_EQ(player.file->FilePlayStart(), S_OK);
    // Returns the frame together with its pixels, because the pointer is good only as long as the
    // frame is held.
    const auto get = [&](int32_t* size) {
        ComPtr<IZFrame> frame;
        uint8_t* pixels = nullptr;
        EXPECT_EQ(player.object->ObjectFrameGet(frame.Put(), u"max_wait=60000 pixel_format=default"), S_OK);
        EXPECT_EQ(frame->FrameVideoGetBytes(size, &pixels), S_OK);
        return std::pair(frame, pixels);
    };
    int32_t size = 0;
    const auto [drawn, pixels] = get(&size);
    // A copy has to be taken before the fill below, or there would be nothing left to compare the
    // next frame with.
    const std::vector<uint8_t> bars(pixels, pixels + size);
    std::fill_n(pixels, size, 200);
    uint8_t* again = nullptr;
    drawn->FrameVideoGetBytes(nullptr, &again);
    EXPECT_EQ(again, pixels);    // it stays where it was drawn
    // The colour bars stand still, so the next frame must match the copy byte for byte, whichever
    // moment it comes from.
    const auto [next, shown] = get(&size);
    EXPECT_TRUE(std::equal(bars.begin(), bars.end(), shown));
}

// The commands run in order on one player, so a row also depends on those above it. A refused
// command must leave the remaining time as it was, which is why 1.5 is repeated down the table.
TEST(FileObject, ObeysCommands) {
    TestFile player;
    ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
    // An empty command is refused before it is reported, so it is missing from the list of events
    // at the end.
    EXPECT_EQ(Execute(player, "", ""), E_INVALIDARG);
    EXPECT_EQ(Execute(player, "START", ""), S_OK);
    const struct {
        const char *command, *param;
        HRESULT result;
        // The time left of a pause, as FileStateGet reports it. A bare number or time= sets it, as
        // does "1.5 s", but "500ms" is refused. A pause given with duration= leaves 0.
        double remaining;
    } cases[] = {{"pause", "2.5", S_FALSE, 2.5},
                 {"pause", "time=3", S_FALSE, 3},
                 {"pause", "duration=2.5", S_FALSE, 0},
                 {"pause_last", "1.5", PLAYLIST_S_STAY, 1.5},
                 {"seek", "pos=4", PLAYLIST_E_MOVED, 1.5},
                 {"skip", "-1.5", PLAYLIST_E_MOVED, 1.5},
                 {"seek", "1:30", E_INVALIDARG, 1.5},
                 {"pause", "500ms", E_INVALIDARG, 1.5},
                 {"stop", "time='5 min'", E_INVALIDARG, 1.5},
                 {"pause", "1.5 s", S_FALSE, 1.5},
                 {"rate", "2", S_OK, 1.5},
                 {"rate", "fast", E_INVALIDARG, 1.5},
                 {"rate", "500ms", E_INVALIDARG, 1.5},
                 {"gain", "500ms", E_INVALIDARG, 1.5},
                 {"gain", "-6 dB", S_OK, 1.5},
                 {"audio", "gain=-6 ramp=500ms", E_INVALIDARG, 1.5},
                 {"audio-track", "Music", E_INVALIDARG, 1.5},
                 {"unknown", "", S_OK, 1.5},
                 {"stop", "", S_OK, 0}};
    for (const auto& [command, param, result, remaining] : cases) {
        EXPECT_EQ(Execute(player, command, param), result) << command << ' ' << param;
        // No row expects -1, so a call that doesn't write the value would be noticed.
        double left = -1;
        player.file->FileStateGet(nullptr, &left);
        EXPECT_EQ(left, remaining) << command << ' ' << param;
    }
    // The seek went to 4 and the skip took 1.5 off, which leaves 2.5. Both answered
    // PLAYLIST_E_MOVED, an error code, and moved all the same. Neither the refused commands nor
    // the stop changed the position.
    EXPECT_EQ(player.Position(), 2.5);
    // The rate of 2 outlasts the two refused rates that follow it.
    EXPECT_EQ(player.Get("object::playback_rate"), "2.0");
    // Refused and unknown commands are reported as well, with their parameter behind them. The
    // lower-case start and "stop 0.000" are the object's own events, which follow the commands
    // START and stop.
    EXPECT_THAT(player.record.Events(),
                ElementsAre("START", "start", "pause 2.5", "pause time=3", "pause duration=2.5", "pause_last 1.5",
                            "seek pos=4", "skip -1.5", "seek 1:30", "pause 500ms", "stop time='5 min'", "pause 1.5 s",
                            "rate 2", "rate fast", "rate 500ms", "gain 500ms", "gain -6 dB", "audio gain=-6 ramp=500ms",
                            "audio-track Music", "unknown", "stop", "stop 0.000"));
}

// S_FALSE counts as a success for COM, so the result alone doesn't tell whether there is an
// object. Only the reader's id may yield one, and the pointer is checked in all four cases.
TEST(FileObject, MakesObjectsByTheirClassIds) {
    TestFile player;
    const std::pair<std::string, HRESULT> cases[] = {{"", E_NOTIMPL},
                                                     {"no id", S_FALSE},
                                                     {ToText(CLSID_ZFile), REGDB_E_CLASSNOTREG},
                                                     {ToText(CLSID_ZDecoderReader), S_OK}};
    for (const auto& [id, result] : cases) {
        ComPtr<IUnknown> made;
        EXPECT_EQ(player.object->ObjectGetInternal(BStr(id), made.Put()), result) << id;
        EXPECT_EQ(bool(made.As<IZFile>()), result == S_OK) << id;
    }
}

TEST(FileObject, TakesACorrectionOfItsPicturesAsAnOption) {
    TestFile player;
    ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
    player.Set("file::aspect_ratio", "16:9");
    player.Play();
    // ObjectFrameGet is called without max_wait below, so a frame has to have been played before.
    player.record.WaitForFrames(1);
    ComPtr<IZFrame> frame;
    ASSERT_EQ(player.object->ObjectFrameGet(frame.Put(), u"pixel_format=default"), S_OK);
    // The extra parentheses around the expected pair keep the comma between its template arguments
    // from splitting the macro's argument.
    EXPECT_EQ(std::pair(PictureOf(frame.Get()).nAspectX, PictureOf(frame.Get()).nAspectY),
              (std::pair<int16_t, int16_t>(16, 9)));
}

// Taking back one correction must not touch the other: an empty aspect ratio gives 0:0 while the
// interlace stays, until that is emptied too.
TEST(FileObject, AnEmptyTextTakesACorrectionBack) {
    TestFile player;
    ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
    // Reads the override format, which holds the corrections alone, and turns its fields into
    // plain integers so that they compare in one tuple.
    auto correction = [&] {
        Z_VID_PROPS video{};
        player.object.As<IZFormat>()->FormatVideoGet(eZFT_Override, &video, nullptr, nullptr);
        return std::tuple<int, int, int>(video.nAspectX, video.nAspectY, video.eInterlace);
    };
    player.Set("file::aspect_ratio", "16:9");
    player.Set("file::interlace", "top");
    EXPECT_EQ(correction(), std::tuple(16, 9, eZI_Field1First));
    player.Set("file::aspect_ratio", "");
    EXPECT_EQ(correction(), std::tuple(0, 0, eZI_Field1First));
    player.Set("file::interlace", "");
    EXPECT_EQ(correction(), std::tuple(0, 0, eZI_Default));
}

// The return value tells whether a video format was named. A sound rate alone is still filled in,
// but gives false and no channels. With PAL named there are 2 channels of 16 bits, and the rate of
// 44100 set before is kept.
TEST(PlayerSetup, ANamedOutputFormatBringsStereoSound) {
    PropertyTree options;
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    options.Set("object::output.audio-rate", 44100);
    EXPECT_FALSE(MakeOutputFormats(options, &video, &audio));
    EXPECT_EQ(std::tuple(video.nWidth, audio.nChannels, audio.nSamplesPerSec), std::tuple(0, 0, 44100));
    options.Set("object::output.video_format", "eZVF_PAL");
    EXPECT_TRUE(MakeOutputFormats(options, &video, &audio));
    EXPECT_EQ(std::tuple(video.nWidth, audio.nChannels, audio.nSamplesPerSec, audio.nBitsPerSample),
              std::tuple(720, 2, 44100, 16));
}

// The document must carry the file's name, its in and out points and the options set by hand over
// to a second object that was never loaded.
TEST(FileObject, KeepsItsStateInADocument) {
    TestFile saved, loaded;
    ASSERT_EQ(saved.Load("red", "in=1 out=5"), S_OK);
    saved.Set("object::crop", "10%");
    BStr document;
    ASSERT_EQ(saved.object.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
    ASSERT_EQ(loaded.object.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
    double in = 0, out = 0;
    loaded.file->FileInOutGet(&in, &out, nullptr);
    BStr path;
    loaded.file->FileNameGet(path.Put());
    EXPECT_EQ(path.Utf8(), "red");
    EXPECT_EQ(in, 1);
    EXPECT_EQ(out, 5);
    EXPECT_EQ(loaded.Get("object::crop"), "10%");
    EXPECT_EQ(loaded.Get("object::on_event.sync"), "true");
    // A document without any content is refused instead of being taken as an empty state.
    EXPECT_EQ(loaded.object.As<IZPersist>()->PersistLoad(nullptr, u"<m_config/>", nullptr), E_INVALIDARG);
}

// FFmpeg refuses the film then. So does it when the object comes out of a document, and for a single picture.
TEST(FileObject, HandsOptionsToFFmpeg) {
    const std::string film = MakeClip({.name = "short.mp4", .frames = 50});
    // FFmpeg reads mp4 files with its mov demuxer, so a whitelist of mov lets the film open and
    // one of avi shuts it out.
    for (const auto& [only, opens] : {std::pair("mov", true), {"avi", false}}) {
        SCOPED_TRACE(only);
        TestFile given, loaded;
        // The load succeeds with either list. The refusal shows only when the film is opened
        // below, by the single picture or by the start.
        ASSERT_EQ(given.Load(film, std::string("::format_whitelist=") + only), S_OK);
        BStr document;
        ASSERT_EQ(given.object.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
        ASSERT_EQ(loaded.object.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
        for (TestFile* each : {&given, &loaded}) {
            ComPtr<IZFrame> frame;
            // The picture is asked for before the start, so the options have to reach this way of
            // opening as well.
            EXPECT_EQ(SUCCEEDED(each->file->FileFrameGet(1, 0, frame.Put())), opens);
            EXPECT_EQ(SUCCEEDED(each->object->ObjectStart(nullptr)), opens);
        }
    }
}

// At 25 frames a second the timecodes mean 0.2 to 0.6 seconds. Were they kept beside the new
// points, the next start would work the old ones out again, both here and in an object loaded from
// the document.
TEST(FileObject, PointsInSecondsReplaceLoadedTimecodes) {
    TestFile test, loaded;
    const std::string film = MakeClip({.name = "short.mp4", .frames = 50});
    ASSERT_EQ(test.Load(film, "tc_start='00:00:00:00' tc_in='00:00:00:05' tc_out='00:00:00:15'"), S_OK);
    ASSERT_EQ(test.object->ObjectStart(nullptr), S_OK);
    ASSERT_EQ(test.file->FileInOutSet(0.4, 0.8), S_OK);
    BStr xml;
    ASSERT_EQ(test.object.As<IZPersist>()->PersistSaveToString(nullptr, xml.Put(), nullptr), S_OK);
    ASSERT_EQ(loaded.object.As<IZPersist>()->PersistLoad(nullptr, xml, nullptr), S_OK);
    // Only a fresh start would read the timecodes again, so the first object is closed before the
    // loop starts both.
    test.object->ObjectClose();
    for (TestFile* each : {&test, &loaded}) {
        ASSERT_EQ(each->object->ObjectStart(nullptr), S_OK);
        double in = 0, out = 0;
        each->file->FileInOutGet(&in, &out, nullptr);
        EXPECT_DOUBLE_EQ(in, 0.4);
        EXPECT_DOUBLE_EQ(out, 0.8);
    }
}

TEST(FileObject, ListsDescribedOptionsWithTheirValues) {
    TestFile test;
    // The options are described on the tree itself, which the interface doesn't offer, so the
    // pointer is cast to the class behind it. This holds only while TestFile makes a CCoZFile in
    // this process.
    DescribeOption(static_cast<CCoZFile*>(test.file.Get())->Tree().GetPropsNode(), "mode", {"auto", "on"});
    test.Set("mode", "on");
    BStr name, value;
    // Under _info_ the described options are listed by index, with the value that is set and not
    // the choices offered.
    EXPECT_EQ(test.props->PropsGetByIndex(u"_info_", 0, name.Put(), value.Put(), nullptr), S_OK);
    EXPECT_EQ(name.Utf8() + "=" + value.Utf8(), "mode=on");
}

// Every call may come from inside a callback, on the thread that a close waits for.
TEST(FileObject, ClosesFromInsideItsCallbacks) {
    for (bool inEvent : {false, true}) {
        TestFile player(TestFile::Client);
        ASSERT_EQ(player.Load("colorbars-pal", "out=0.2"), S_OK);
        // The entry is added after the close has returned, so waiting for it also proves that the
        // close didn't wait for its own thread.
        auto close = [&] {
            player.object->ObjectClose();
            player.record.Add({"closed"});
        };
        if (inEvent)
            player.listener->onEvent = [&](const std::string& event) {
                if (event == "EOF stop") close();
            };
        else
            player.listener->onFrame = [&](const Record::Entry& frame) {
                // Well before the out point at 0.2, so the close falls into running playback and
                // not into its end.
                if (frame.start > 0.1) close();
            };
        ASSERT_EQ(player.file->FilePlayStart(), S_OK);
        player.record.WaitForEvent("closed");
        EXPECT_EQ(player.State(), eZS_Closed);
    }
}

// The last reference goes away inside the object's own callback, so the object has to be torn down
// on a thread that it runs itself.
TEST(FileObject, LetsGoInsideItsCallback) {
    Record record;
    {
        TestFile player(TestFile::Client);
        ASSERT_EQ(player.Load("colorbars-pal"), S_OK);
        // The handler is copied into a std::function, and the shared pointer makes all copies hold
        // one and the same reference. Resetting it empties it for the test's own copy too.
        auto last = std::make_shared<ComPtr<IZObject>>(player.object);
        player.listener->onFrame = [last, record](const Record::Entry& frame) mutable {
            // The first 0.1 seconds give the test time to drop its three pointers. After the
            // release the pointer is empty, and a late frame returns here.
            if (frame.start < 0.1 || !*last) return;
            last->Reset();
            record.Add({"released"});
        };
        ASSERT_EQ(player.file->FilePlayStart(), S_OK);
        player.object.Reset();
        player.file.Reset();
        player.props.Reset();
        record.WaitForEvent("released");
    }
}

// Three threads and the callbacks make random calls at once. What they return doesn't matter;
// afterwards the object must still load, play and close as usual.
TEST(FileObject, SurvivesCallsFromEverywhere) {
    const std::string clip = MakeClip({.name = "short.mp4", .frames = 50});
    const auto act = [&](TestFile& player, std::minstd_rand& random) {
        // Picks one of the values, brought to their common type.
        const auto pick = [&](auto... values) {
            const std::common_type_t<decltype(values)...> all[] = {values...};
            return all[random() % sizeof...(values)];
        };
        ComPtr<IZFrame> frame;
        // Eleven numbers for ten actions: 0 and 1 both start playback, so that it runs more often,
        // and 10 loads a target.
        switch (random() % 11) {
            case 0:
            case 1:
                return void(player.file->FilePlayStart());
            case 2:
                return void(player.file->FilePlayPause(pick(0.0, 0.1)));
            case 3:
                return void(player.file->FilePlayStop(0));
            case 4:
                return void(player.file->FilePosSet(pick(-1.0, 0.5, 1.9), 0));
            case 5:
                return void(player.file->FileRateSet(pick(1.0, -1.0, 2.0, 0.0)));
            case 6:
                return void(player.file->FileInOutSet(pick(0.0, 0.4), pick(0.0, 1.5)));
            case 7:
                return void(player.object->ObjectClose());
            case 8:
                return void(player.object->ObjectFrameGet(frame.Put(), u"max_wait=0"));
            case 9:
                return player.Set("_fast_rewind_", "true");
            default:
                player.Load(pick(clip, std::string("red"), std::string("colorbars-pal")),
                            std::string("loop=true change_type=") + pick("normal", "next", "break", "replace"));
        }
    };
    for (auto feeds : {TestFile::Owner, TestFile::Client}) {
        TestFile player(feeds);
        player.Load(clip, "loop=true");
        // The seeds are fixed, so the choices drawn from them repeat, though the order in which
        // the threads meet doesn't.
        std::minstd_rand inside(7);
        std::mutex one;
        auto sometimes = [&] {
            // Callbacks may come on several threads and share one generator. A callback that finds
            // it taken does nothing rather than wait, so the lock can't hold up playback.
            std::unique_lock hold(one, std::try_to_lock);
            if (!hold || inside() % 20) return;
            // A generator of its own is seeded under the lock, which is then released before the
            // call. The call may lead to another callback on this very thread, and a std::mutex
            // must not be locked twice by one thread.
            std::minstd_rand now(inside());
            hold.unlock();
            act(player, now);
        };
        player.owner->onFrame = [&](const Record::Entry&) { return sometimes(), S_OK; };
        player.listener->onFrame = [&](const Record::Entry&) { sometimes(); };
        player.listener->onEvent = [&](const std::string&) { sometimes(); };
        std::vector<std::thread> clients;
        for (unsigned seed : {1, 2, 3})
            clients.emplace_back([&, seed] {
                std::minstd_rand random(seed);
                // Each thread makes 100 calls and, where the owner is fed, connects again after
                // every fifth, amid the calls of the others.
                for (int i = 0; i < 100; ++i) {
                    act(player, random);
                    if (feeds == TestFile::Owner && i % 5 == 0) player.Connect();
                }
            });
        for (auto& client : clients) client.join();
        // The handlers refer to locals that are gone before the player is, so the callback is
        // taken off before the block ends.
        player.object->ObjectCallbackSet(nullptr, 0);
        player.object->ObjectClose();

        // The object is closed by now, so no frame can be inside this handler while it is
        // replaced.
        player.owner->onFrame = nullptr;
        player.record.Forget();
        // The random calls may have left a rate of 0 or -1 and narrow in and out points, with
        // which the 50 frames below would not all come.
        player.file->FileRateSet(1);
        player.file->FileInOutSet(0, 0);
        // Any success code will do, as the outcome of a load depends on what came before.
        ASSERT_GE(player.Load(clip, "loop=false"), 0);
        ASSERT_EQ(player.Play(), S_OK);
        if (feeds == TestFile::Owner) player.record.WaitForFrames(50);
        player.object->ObjectClose();
        EXPECT_EQ(player.State(), eZS_Closed);
    }
}
