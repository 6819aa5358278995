/*
 * Drives FileReaders through an owner and a decoder made for the tests, to check how it chooses,
 * opens, keeps, swaps and prepares readers. The fixture registers FakeDecoder under the class ID
 * of the real one, so an Open that picks the decoder leads into PackerOpen_I there, and a reader
 * that is ready goes to TakeReader of TestFile. Static members of FakeDecoder show what it was
 * given and how many are alive, and its onOpen hook can hold an opening midway. The state in
 * TestFile plays the part of the object that runs, stops or closes meanwhile.
 */
#include <gmock/gmock.h>

#include <future>
#include <mutex>
#include <thread>

#include "graph/CDecodeParser.h"
#include "packer/IZPackerImpl.h"
#include "platform/filters/GraphClasses.h"
#include "proptree/XmlReader.h"
#include "readers/FileReaders.h"
#include "readers/ReaderFile.h"
#include "tests/foundation/EmptyProps.h"
#include "tests/readers/ReaderTools.h"

namespace nolvaret {
namespace {

using testing::HasSubstr;

// A media reader that opens every file but those named "bad".
class FakeDecoder final : public ComObject<FakeDecoder, ReaderFile, EmptyProps, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZPacker_I, IZObject_I, IZReceiver_I>;
    FakeDecoder() {
        InitPacker();
        ++alive;
    }
    ~FakeDecoder() { --alive; }

    HRESULT FileNameSet(const char16_t* path, const char16_t* options) override {
        {
            std::lock_guard hold(lock);    // a reader may be prepared meanwhile
            given = ToUtf8(options);
        }
        return ReaderFile::FileNameSet(path, options);
    }
    HRESULT FilePosSet(double, double) override { return S_OK; }
    // Sets a length of sixty seconds and leaves start and end untouched, so a caller may pass null
    // for those two.
    HRESULT FileInOutGet(double*, double*, double* duration) override { return *duration = 60, S_OK; }
    HRESULT FileFrameGet(double, double, IZFrame**) override { return E_NOTIMPL; }
    HRESULT PackerOpen_I(IUnknown* receiver) override {
        // Called before the name is looked at, so that a test can also watch or hold up an opening
        // that then fails.
        if (onOpen) onOpen();
        if (FileTarget().find("bad") != std::string::npos) return Z_E_NO_ENTRY;
        return IZPackerImpl::PackerOpen_I(receiver);
    }
    HRESULT PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) override {
        *video = Z_VID_PROPS{eZVF_Custom, eZFCC_UYVY, 720, 576, 0, eZI_Field1First, 4, 3, 25, eZST_Default, eZ3D_None};
        *audio = {2, 48000, 16, 0};
        return S_OK;
    }
    HRESULT PropsGet(const char16_t*, BSTR* value) override {
        *value = BStr("<z-props a='1'><info start_timecode='10:00:00:00' kbps='8000'><track n='1'/></info></z-props>")
                     .Detach();
        return S_OK;
    }

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }

    PropertyTree tree;
    // Static, as FileReaders has the decoders created and a test holds no object of its own to
    // ask.
    inline static std::mutex lock;
    inline static std::string given;
    inline static std::atomic<int> alive{0};
    inline static std::function<void()> onOpen;
};

// As much of a file object as its readers need.
class TestFile final : public ComObject<TestFile, IUnknown>, public FileReadersOwner {
public:
    using Exposes = Interfaces<IUnknown>;
    ~TestFile() {
        // Nobody else closes what is still open here. TakeAll can also return empty places.
        for (auto& reader : readers.TakeAll())
            if (reader) reader->PackerClose_I();
    }

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }
    CRWSynchroLiteRW& ObjectLock() override { return lock; }
    CRWSynchroLiteRW& PropsLock() override { return propsLock; }
    eZState GetState() override { return state; }
    std::string TargetPath() override { return path; }
    HRESULT TakeReader(IUnknown* reader, double, double position, const XMLParse::XMLNodePtr&) override {
        // A reader that is kept and started again counts too, not just a new one.
        ++openings;
        auto file = QueryFor<IZFile>(reader);
        file->FilePosSet(std::max(position, 0.0));
        return file->FilePlayStart();
    }
    void CloseReader(IZPacker_I* reader) override {
        // Another thread can have the object meanwhile.
        EXPECT_TRUE(std::async(std::launch::async, [&] {
                        // Tried from another thread so that it fails if the closing thread itself
                        // holds the lock.
                        const bool free = lock.LockWrite(false);
                        if (free) lock.UnlockWrite();
                        return free;
                    }).get());
        reader->PackerClose_I();
    }
    void SetInputAudio(const Z_AUD_PROPS& audio) override { channels = audio.nChannels; }
    void SetStartTimecode(std::string_view text, bool fromUser) override {
        timecode = std::string(text) + (fromUser ? " user" : "");
    }
    double TimecodeToSeconds(const Z_TIMECODE& time) override { return time.nSeconds; }

    PropertyTree tree;
    CRWSynchroLiteRW lock, propsLock;
    std::atomic<eZState> state{eZS_Stopped};
    std::string path = "red", timecode;
    std::atomic<int> openings{0};
    int channels = 0;
    FormatSlots formats;
    // Last, because it takes references to the object and its formats: the members above are there
    // before it and outlive it.
    FileReaders readers{*this, formats};
};

using Present = FileReaders::Present;

struct FileReadersTest : testing::Test {
    FileReadersTest() { UseDecoder(true); }
    // The hooks refer to locals of a test while onOpen is static, so it must not stay set for the
    // next one.
    ~FileReadersTest() override { FakeDecoder::onOpen = nullptr; }

    static void UseDecoder(bool there) {
        RegisterClasses({{CLSID_ZDecoderReader, there ? &CreateObject<FakeDecoder> : nullptr}});
    }
    HRESULT Open(const std::string& target, int32_t index = 0, FileReaders::How how = {}) {
        const FileReaders::Target given{target, options};
        return file->readers.Open(index, how, &given);
    }
    // Adds options or changes them; those that aren't named stay as they were.
    void SetFileOptions(const char* options) { ParseAttributes(file->tree.GetPropsNode("file"), options); }
    std::string FileOption(const char* name) { return GetNodeAttribute(file->tree.GetPropsNode("file"), name, "-"); }

    ComPtr<TestFile> file = MakeObject<TestFile>();
    FileReaders& readers = file->readers;
    XMLParse::XMLNodePtr options = file->tree.GetPropsNode("file");    // of the targets that it opens
};

TEST_F(FileReadersTest, ChoosesTheReaderForATarget) {
    using Kind = FileReaders::Kind;
    RegisterGraphClasses();    // but no splitter: a graph fails
    CDecodeParser::Get().InitDecoderDefaults("Test");
    // The kind is set even if the opening fails. With decode.fallback the decoder steps in when
    // the graph fails, and the graph when the decoder does, so /bad.mp4 ends with the error of the
    // graph. /missing.png counts as an image although it is the decoder that opens it.
    const struct {
        const char *target, *options;
        HRESULT result;
        Kind kind;
        bool decoder = false;
    } cases[] = {
        {"colorbars", "", S_OK, Kind::Image},
        {"#F80", "", S_OK, Kind::Image},
        {"/clip.mp4", "", S_OK, Kind::File, true},
        {"/clip.unknown", "decode=dshow", S_OK, Kind::File, true},
        {"/clip.mp4", "decode=dshow", VFW_E_NOT_FOUND, Kind::File},
        {"/clip.mp4", "decode=dshow decode.fallback=1", S_OK, Kind::File, true},
        {"/bad.mp4", "decode.fallback=1", VFW_E_NOT_FOUND, Kind::File},
        {"nr://nobody", "decode.fallback=1", S_OK, Kind::Stream, true},
        {"bcbridge://x", "", VFW_E_NOT_FOUND, Kind::File},
        {"bcbridge://x", "decode=FFmpeg", S_OK, Kind::File, true},
        {"UDP://239.0.0.1:1234", "", S_OK, Kind::Stream, true},
        {"nr://nobody", "", Z_E_NO_ENTRY, Kind::Stream},
        {"/bad.mp4", "", Z_E_NO_ENTRY, Kind::File},
        {"red", "image.force_ffmpeg=1", S_OK, Kind::File, true},
        {"/still.png", "external_audio=/sound.wav", S_OK, Kind::File, true},
        {"red", "external_audio=/sound.wav", S_OK, Kind::Image},
        {"/missing.png", "", S_OK, Kind::Image, true},    // the decoder may know it
        {"/bad.png", "", Z_E_NO_ENTRY, Kind::Image},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.target);
        // Options stay from case to case, so the four that the cases use are put back first.
        SetFileOptions("decode=auto decode.fallback=0 image.force_ffmpeg=0 external_audio=''");
        SetFileOptions(c.options);
        EXPECT_EQ(Open(c.target), c.result);
        EXPECT_EQ(readers.GetKind(), c.kind);
        // A failed opening must leave no decoder alive, neither its own nor that of the case
        // before.
        EXPECT_EQ(FakeDecoder::alive, c.decoder ? 1 : 0);
        EXPECT_EQ(readers.Current() != nullptr, SUCCEEDED(c.result));
    }
    EXPECT_EQ(Open(""), E_INVALIDARG);
    UseDecoder(false);
    EXPECT_EQ(Open("/clip.mp4"), VFW_E_NOT_FOUND);    // of the graph
    EXPECT_EQ(Open("/missing.png"), FILE_E_BAD_IMAGE);
}

TEST_F(FileReadersTest, HandsTheOptionsOver) {
    SetFileOptions("audio_track='1' in=5");
    EXPECT_EQ(Open("/a.mp4"), S_OK);
    EXPECT_THAT(FakeDecoder::given, HasSubstr("audio_track='1'"));

    // A target that is to follow has parameters of its own.
    options = XMLParse::CreateNode("file");
    ParseAttributes(options, "audio_track='2'");
    EXPECT_EQ(Open("/b.mp4", 1), S_OK);
    EXPECT_THAT(FakeDecoder::given, HasSubstr("audio_track='2'"));
    // Both have a duration: the target's own 7 counts, not the 60 of the file.
    ParseAttributes(options, "duration=7");
    SetFileOptions("duration=60");
    EXPECT_EQ(Open("blue", 1), S_OK);
    double duration = 0;
    readers.Other().As<IZFile>()->FileInOutGet(nullptr, nullptr, &duration);
    EXPECT_EQ(duration, 7);
    options = file->tree.GetPropsNode("file");

    // The decoder gives a picture no length of its own.
    file->tree.GetPropsNode("file")->RemoveAttribute("duration");
    // With no duration set the default counts: 12 seconds from 0 put the end at 12, although the
    // fake decoder reports 60.
    SetFileOptions("in=0 img.default_duration=12");
    EXPECT_EQ(Open("/picture.tga"), S_OK);
    EXPECT_EQ(FileOption("out"), "12");
}

TEST_F(FileReadersTest, KeepsAReaderThatHasTheTarget) {
    EXPECT_EQ(Open("red", 1), S_OK);
    const ComPtr<IZPacker_I> reader = readers.Other();
    // The reader has the target and still stands at its start, so it is left as it is: S_FALSE
    // says so and openings stays at 1. The next call, without that wish, starts the same reader
    // anew and makes it 2.
    EXPECT_EQ(Open("red", 1, {.present = Present::GoesOnAtStart}), S_FALSE);
    EXPECT_EQ(file->openings, 1);
    EXPECT_EQ(Open("red", 1), S_OK);
    EXPECT_EQ(file->openings, 2);
    EXPECT_EQ(readers.Other(), reader);
    EXPECT_TRUE(readers.OtherIsAtStart());

    // The target begins elsewhere now.
    readers.StartHasMoved();
    EXPECT_FALSE(readers.OtherIsAtStart());
    // The reader isn't at the start any more, so it is positioned again, which is the third
    // opening; the fourth follows after NextIndex.
    EXPECT_EQ(Open("red", 1, {.present = Present::GoesOnAtStart}), S_OK);
    EXPECT_TRUE(readers.OtherIsAtStart());

    // Once it has played it stands somewhere else.
    readers.NextIndex();
    EXPECT_EQ(Open("red", 1, {.present = Present::GoesOnAtStart}), S_OK);
    EXPECT_EQ(file->openings, 4);
    EXPECT_EQ(readers.Current(), reader);

    // So does the first one of all.
    EXPECT_EQ(Open("red"), S_OK);
    readers.StartIndex();
    readers.NextIndex();
    EXPECT_FALSE(readers.OtherIsAtStart());
    EXPECT_EQ(Open("red", 2, {.present = Present::GoesOnAtStart}), S_OK);

    EXPECT_EQ(Open("Red", 1), S_OK);    // another name
    EXPECT_NE(readers.Current(), reader);
    const ComPtr<IZPacker_I> other = readers.Current();
    // The target is the same, but this asks for a new reader all the same.
    EXPECT_EQ(Open("Red", 1, {.present = Present::IsReplaced}), S_OK);
    EXPECT_NE(readers.Current(), other);
}

// A client's new target is opened beside what waits, and leaves it alone when it fails.
TEST_F(FileReadersTest, WhatTakesOverGetsItsPlaceWhenItIsOpen) {
    EXPECT_EQ(Open("red"), S_OK);
    EXPECT_EQ(Open("blue", 1), S_OK);
    const ComPtr<IZPacker_I> current = readers.Current(), waiting = readers.Other();
    file->state = eZS_Running;
    // kIncoming is a place of its own beside the current and the other one. A failure leaves it
    // empty and the waiting reader where it is.
    EXPECT_EQ(Open("/bad.mp4", FileReaders::kIncoming), Z_E_NO_ENTRY);
    EXPECT_EQ(readers.Incoming(), nullptr);
    EXPECT_EQ(Open("/a.mp4", FileReaders::kIncoming), S_OK);
    ComPtr<IZPacker_I> incoming = readers.Incoming();
    EXPECT_EQ(readers.Other(), waiting);

    readers.ReplaceCurrent(incoming);
    EXPECT_EQ(readers.GetKind(), FileReaders::Kind::File);
    EXPECT_EQ(readers.Incoming(), nullptr);
    // The caller closes what was replaced, through the pointer that it kept from before.
    current->PackerClose_I();

    EXPECT_EQ(Open("/b.mp4", FileReaders::kIncoming), S_OK);
    incoming = readers.Incoming();
    // The place is emptied first and its reader handed to the caller, who closes it at the end;
    // then the incoming one moves in.
    EXPECT_EQ(readers.EmptyOther()[0], waiting);
    readers.PutIncoming();
    EXPECT_EQ(readers.Other(), incoming);
    waiting->PackerClose_I();
}

TEST_F(FileReadersTest, LeavesAPlayingReaderAlone) {
    EXPECT_EQ(Open("red"), S_OK);
    file->state = eZS_Running;
    // The reader at index 0 is playing, so it may not be replaced and the call ends with a
    // timeout. Index 1 is only waiting for its turn and can be opened.
    EXPECT_EQ(Open("blue"), Z_E_TIMEOUT);
    EXPECT_EQ(Open("blue", 1), S_OK);
    EXPECT_TRUE(readers.Current() && readers.Other());
}

TEST_F(FileReadersTest, WhoDeliversNeverHangsOnTheObjectLock) {
    file->state = eZS_Running;
    file->lock.LockWrite();
    // least is the lowest state in which the opening is still wanted. The lock stays taken until
    // after get, so a thread that simply waited for it would hang here; instead it has to see the
    // stop and give up.
    auto delivering = std::async(std::launch::async, [&] { return Open("blue", 1, {.least = eZS_Paused}); });
    file->state = eZS_Stopped;
    EXPECT_EQ(delivering.get(), E_ABORT);
    file->lock.UnlockWrite();
    EXPECT_EQ(readers.Other(), nullptr);
    EXPECT_EQ(Open("blue", 1, {.least = eZS_Paused}), E_ABORT);
}

// Its disk may never answer.
TEST_F(FileReadersTest, NobodyWaitsForAReaderThatOpens) {
    const std::function<void()> endings[] = {[&] { readers.EndOpenings(); }, [&] { EXPECT_EQ(Open("/b.mp4"), S_OK); }};
    for (const auto& end : endings) {
        std::promise<void> opens, goesOn;
        // Just the first opening is held; the one for /b.mp4, which the second ending starts, has
        // to get through.
        std::atomic<bool> isFirst{true};
        FakeDecoder::onOpen = [&] {
            if (!isFirst.exchange(false)) return;
            opens.set_value();
            goesOn.get_future().wait();
        };
        auto opened = std::async(std::launch::async, [&] { return Open("/a.mp4"); });
        opens.get_future().wait();
        EXPECT_TRUE(readers.IsOpening());
        EXPECT_TRUE(LockGuard(readers.TargetLock(), nullptr, [] { return true; }));
        EXPECT_TRUE(LockGuard(file->lock, nullptr, [] { return true; }));
        // Has to return while the decoder still hangs. The late reader is then dropped: its Open
        // gives E_ABORT, and /b.mp4 is what stays.
        end();
        goesOn.set_value();
        EXPECT_EQ(opened.get(), E_ABORT);    // too late
    }
    BStr name;
    readers.Current().As<IZFile>()->FileNameGet(name.Put());
    EXPECT_EQ(name.Utf8(), "/b.mp4");
}

TEST_F(FileReadersTest, OpensAFilmOnceMoreWhenItsTracksWereChosenMeanwhile) {
    file->path = "film.mp4";
    SetFileOptions("audio_track='0'");
    int openings = 0;
    FakeDecoder::onOpen = [&] {
        // The change comes during the first opening, when the options were handed over already.
        // The second opening takes the new audio_track, and as nothing changes during that one, it
        // is the last.
        if (++openings > 1) return;
        SetFileOptions("audio_track='1'");
        readers.ContentHasChanged();
    };
    EXPECT_EQ(readers.Open(0, {}), S_OK);
    EXPECT_EQ(openings, 2);
    EXPECT_THAT(FakeDecoder::given, HasSubstr("audio_track='1'"));
    EXPECT_FALSE(readers.IsOutdated());
    readers.ContentHasChanged();    // before the object has started
    EXPECT_TRUE(readers.IsOutdated());
}

TEST_F(FileReadersTest, PreparesTheNextPassOnAnotherThread) {
    file->path = "/a.mp4";
    file->state = eZS_Running;
    std::promise<void> opening, goOn;
    FakeDecoder::onOpen = [&] {
        opening.set_value();
        goOn.get_future().wait();
    };
    // Returns while the decoder is still held, which it couldn't if the opening ran on this
    // thread.
    EXPECT_TRUE(readers.PrepareNext(Present::Rewinds));
    opening.get_future().wait();
    EXPECT_FALSE(readers.PrepareNext(Present::Rewinds));    // one is enough
    goOn.set_value();
    while (!readers.Other()) std::this_thread::yield();

    // An object that closes meanwhile gets no reader.
    FakeDecoder::onOpen = nullptr;
    file->state = eZS_Closed;
    for (auto& reader : readers.TakeAll())
        if (reader) reader->PackerClose_I();
    while (!readers.PrepareNext(Present::Rewinds)) std::this_thread::yield();
    while (!readers.PrepareNext(Present::Rewinds)) std::this_thread::yield();
    // The second loop above gets through when the preparation that the first one started is over,
    // so one has run to its end with the object closed.
    EXPECT_EQ(readers.Other(), nullptr);
}

// A loop asks with every frame.
TEST_F(FileReadersTest, TriesAFileThatHasGoneOnceASecond) {
    using Time = std::chrono::steady_clock;
    file->path = "/bad.mp4";
    file->state = eZS_Running;
    const Time::time_point start = Time::now();
    while (!readers.HasJustFailed()) readers.PrepareNext(Present::Rewinds);
    for (int i = 0; i < 10'000; ++i) readers.PrepareNext(Present::Rewinds);
    {
        LockGuard done(readers.TargetLock());
    }
    // One try at once and one more for each full second: after 2.4 seconds the division gives 2,
    // so 3 are allowed.
    EXPECT_LE(file->openings, 1 + (Time::now() - start) / std::chrono::seconds(1));
    EXPECT_EQ(Open("/good.mp4", 1), S_OK);
    EXPECT_FALSE(readers.HasJustFailed());
}

TEST_F(FileReadersTest, TakesOverWhatTheReaderKnows) {
    EXPECT_EQ(Open("/a.mp4"), S_OK);
    SetFileOptions("tc_in='00:00:07:00' out=9");
    EXPECT_EQ(readers.FillFileInfoProps(readers.Current().Get()), S_OK);
    EXPECT_EQ(file->formats.GetVideo(eZFT_Input).nHeight, 576);
    EXPECT_EQ(file->channels, 2);
    EXPECT_EQ(FileOption("info::kbps"), "8000");
    EXPECT_EQ(FileOption("info::track::n"), "1");
    EXPECT_EQ(FileOption("info::path"), "/a.mp4");
    EXPECT_EQ(file->timecode, "10:00:00:00");
    // tc_in goes through TimecodeToSeconds and becomes an in of 7, while out was given in seconds
    // already and stays at 9.
    EXPECT_EQ(GetNodeAttribute(file->tree.GetPropsNode("file"), "in", 0.0), 7);
    EXPECT_EQ(GetNodeAttribute(file->tree.GetPropsNode("file"), "out", 0.0), 9);
    // A start timecode among the options goes before the reader's 10:00:00:00 and is passed on as
    // the user's.
    SetFileOptions("start_timecode='01:00:00:00'");
    readers.FillFileInfoProps(readers.Current().Get());
    EXPECT_EQ(file->timecode, "01:00:00:00 user");
}

}    // namespace
}    // namespace nolvaret
