#include "fileobject/CCoZFile.h"

#include <nolvaret/BStr.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "audio/AudioOptions.h"
#include "audio/ZExtAudioImpl.h"
#include "exchange/ExchangeOptions.h"
#include "fileobject/FileTurn.h"
#include "fileobject/FileWatch.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "formats/FormatNodes.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/PreviewOptions.h"
#include "framework/SavedState.h"
#include "framework/StoredOptions.h"
#include "graph/CDecodeParser.h"
#include "output/OutputOptions.h"
#include "packer/TargetOptions.h"
#include "platform/com/Weak.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TargetText.h"
#include "proptree/XmlReader.h"
#include "readers/ImageTarget.h"
#include "readers/ServerLaunch.h"
#include "transitions/OverlayOptions.h"
#include "video/PictureOptions.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

using enum OptionNode;
using namespace player_options;

constexpr Option<std::string> kDefaultName{"default_name", "ZFile"};

const PlayerOption kOptions[] = {
    output_options::kAudioEnabled,
    {output_options::kStatistics.path, ""},
    output_options::kExternalAccess,
    output_options::kFrameSync,
    output_options::kFrameData,
    output_options::kEventSync,
    output_options::kEventsWindow,
    kDefaultName,
    {audio_options::kDefaultTracks.path, 0},
    audio_options::kChannelsPerTrack,
    output_options::kConvertInItem,
    output_options::kInputBuffers,
    output_options::kPauseFields,
    output_options::kPauseByReference,
    audio_options::kChannels,
    audio_options::kGain,
    server_options::kLockMaxTime,
    server_options::kCheckTime,
    server_options::kFrameGetMaxTime,
    server_options::kExternalProcess,
    {"afilter", ""},
    picture_options::kScalingQuality,
    {"file.max_reverse_rate", 2.0},
    picture_options::kCrop,
    picture_options::kMirror,
    picture_options::kRotate,
    overlay_options::kLevelBars,
    overlay_options::kBarsTop,
    overlay_options::kBarColourName,
    overlay_options::kWaveform,
    {overlay_options::kBoxTop.path, -0.3},
    overlay_options::kWaveformColour,
    output_options::kVariableRate,
    audio_options::kLoudness,

    {output_options::kNoBreaks, File},
    {"scale_type", "default", File},
    {target_options::kImageStub, File},
    {"in_preroll", File},
    {"tc_preroll", File},
    {target_options::kMpegTimecode, File},
    {"seek_timecode", File},
    {target_options::kProgram, File},
    {target_options::kAudioTrack, File},
    {target_options::kVideoTrack, File},
    {target_options::kSubtitleTrack, File},
    {target_options::kDecoder, File},
    {target_options::kOtherDecoderToo, File},
    {target_options::kBytesSeek.path, File},
    {target_options::kOpenFileWait, File},
    {target_options::kOpenUrlWait, File},
    {target_options::kMaxForwardRate, File},
    {target_options::kFileBufferMax, File},
    {target_options::kFileBufferMin, File},
    {target_options::kNetBufferMax, File},
    {target_options::kNetBufferMin, File},
    {target_options::kNetRateControl, File},
    {target_options::kStillDuration, File},
    {target_options::kStillTone.path, "", File},
    {target_options::kOwnStillDuration.path, File},
    {preview_options::kPull, File},
    {exchange_options::kPullMode.path, File},
    {"out_point.mode", "wait", File},
    {target_options::kReadFileWait, File},
    {target_options::kReadUrlWait, File},

    {output_options::kLoop, Root},
    {kEofStop, Root},
    {kAutoStart, Root},
    {preview_options::kType, Root},
    {preview_options::kShowCaptions, Root},
    {preview_options::kDeinterlace, Root},
    {preview_options::kDropFrames, Root},
    {preview_options::kCrop, Root},
    {output_options::kActiveFrc, Root},
    {preview_options::kMaintainAspect.path, Root},
    {exchange_options::kLostBeforeDisconnect, Root},
    {exchange_options::kWaitTillGet, Root},
    preview_options::kAudioChannels,
};

// What a client may say about a target, empty from the start so that it is seen.
constexpr std::pair<std::string_view, std::string_view> kFileDefaults[] = {
    {"interlace", ""},       {"aspect_ratio", ""},   {"scale_type", "default"},    {"format_3d", "default"},
    {"right_eye_video", ""}, {"external_audio", ""}, {"external_audio_offset", ""}};

void SetUpTree(PropertyTree& tree) {
    const XMLNodePtr file = tree.GetPropsNode("file");
    for (auto& [name, value] : kFileDefaults) file->SetAttributeT(name, value);
    SetUpOptions(tree, kOptions, kFileKey);
}

constexpr double kSameLength = 0.001;           // seconds
constexpr std::chrono::seconds kStubWait{1};    // then black stands in for it

constexpr Undeclared<bool> kStillRecorded{"info::play_while_rec"}, kNetwork{"info::network"};

// An object without a name is called after its file, without what may not stand in a sender's name.
std::string NameFromTarget(std::string_view target) {
    std::string name(GetFileNamePart(target));
    if (name.empty()) return std::string(kDefaultName.declared);
    bool replacedLast = false;
    for (char& c : name) {
        replacedLast = std::string_view(" \n\r\t&;,<>?*'\"[]{}()#").find(c) != std::string_view::npos;
        if (replacedLast) c = '-';
    }
    while (replacedLast && name.size() > 1 && name.back() == '-') name.pop_back();
    return name;
}

bool NamesCompanionFile(std::string_view path) {
    std::string_view option;
    return StartsWithNoCase(path, "file::", &option) &&
           std::ranges::any_of(target_options::kCompanionFiles, [&](auto name) { return EqualNoCase(name, option); });
}

ComPtr<IZFFrame> MakeBlack() {
    ComPtr<IZFFrame_I> black;
    BuildImage("black", nullptr, nullptr, eZST_Default, black.Put());
    return QueryFor<IZFFrame>(black.Get());
}

}    // namespace

CCoZFile::Options::Options(PropertyTree& tree) {
    in.Bind(tree, Undeclared<double>{"in"}, "file");
    out.Bind(tree, Undeclared<double>{"out"}, "file");
    duration.Bind(tree, Undeclared<double>{"duration"}, "file");
    stillRecorded.Bind(tree, kStillRecorded, "file");
    isNetwork.Bind(tree, kNetwork, "file");
}

CCoZFile::CCoZFile(std::optional<int32_t> mode) {
    CDecodeParser::Get().InitDecoderDefaults(kFileKey);
    PropertyTree& tree = Tree();
    InitProps(kFileProps);
    SetUpTree(tree);

    if (mode) SetItemOptions(*mode);
    ObjectNameSet(BStr(ReadOption(tree, kDefaultName, "object")));

    InitFileOutput();
    if (mode) SetInternalReceiver(*mode < 0 ? -1 : 1);
    DeclareOption(tree, kPlaybackRate, "object");
    options_ = std::make_unique<Options>(tree);
    if (!mode) InitStandAlone();
}

CCoZFile::~CCoZFile() = default;

XMLNodePtr CCoZFile::NewObjectsFile() {
    const KeptOptions kept;    // inside a turn
    PropertyTree tree;
    SetUpTree(tree);
    return tree.GetPropsNode("file");
}

// The list decides when its item begins, what follows it and who may know it.
void CCoZFile::SetItemOptions(int32_t mode) {
    PropertyTree& tree = Tree();
    tree.Set(kAutoStart.path, false);
    tree.Set(kEofStop.path, false);
    if (mode == 0) tree.Set(output_options::kLoop.path, false);
    if (tree.Get("object::external_access", 0) < 2) tree.Set("object::external_access", false);
}

void CCoZFile::InitStandAlone() {
    preview_.Create();
    preview_.SetOptions(Tree());
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    MakeOutputFormats(Tree(), &video, &audio);
    FormatVideoSet(eZFT_Convert, &video);
    FormatAudioSet(eZFT_Convert, &audio);
    ApplyDefaultTracks(Tree());
    Delay().CreateDelayObject();
}

void CCoZFile::FinalRelease() {
    CallToTheEnd([this] {    // nobody could take an exception here
        const HRESULT hr = ObjectClose();
        SenderClose_I();
        preview_.Release();
        return hr;
    });
}

HRESULT CreateZFileInstance(IZObject** object, int32_t mode) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return ComCall([&] {
        *object = MakeObject<CCoZFile>(mode).Detach();
        return S_OK;
    });
}

// ---- Turns ----

thread_local const CCoZFile* CCoZFile::endsHere_ = nullptr;

bool CCoZFile::IsInside() const { return DeliversHere() || endsHere_ == this; }

// The thread of the present reader isn't among those that a close of another reader waits for.
bool CCoZFile::MustNotWait() {
    if (draining_ > 0) return IsInside();
    if (closingReaders_ == 0 || !IsInside()) return false;
    const ComPtr<IZPacker_I> present = readers_.Current();
    return !present || !IsDeliveringThread(present.Get());
}

CCoZFile::Turn::Turn(CCoZFile& file, const char* label) : Turn(file, label, [&] { return file.MustNotWait(); }) {}

CCoZFile::Turn::Turn(CCoZFile& file, const char* label, IUnknown* ended)
    : Turn(file, label, [&] {
          const bool isDraining = file.draining_ > 0 || file.closingReaders_ > 0;
          return isDraining && !(file.IsPlaying() && file.MayDeliver(ended));
      }) {}

CCoZFile::Turn::Turn(CCoZFile& file, const char* label, const std::function<bool()>& giveUp)
    : isNested_(file.readers_.TargetLock().GetOwnerThreadId() == gettid()),
      hold_(file.readers_.TargetLock(), label, giveUp) {
    if (hold_ && !isNested_) file.RunDeferredEnding();
}

void CCoZFile::DeferEnding(Ending what) {
    deferredEnding_ |= what;
    QueueWork([this, self = ComPtr<IUnknown>(Identity())] { Turn turn(*this, "DeferEnding"); });
}

void CCoZFile::RunDeferredEnding() {
    const int left = deferredEnding_.exchange(0);
    Draining waits(*this, Draining::All);
    if (left & kClose)
        ObjectClose_I(false);    // those that were to leave have done so
    else if (left & kStop)
        StopPlaying();
}

// ---- Start and close ----

HRESULT CCoZFile::ObjectStart(IUnknown* peer) {
    HRESULT hr;
    std::string target;
    do {    // again when another target has come meanwhile
        target = TargetPath();
        const HRESULT opened = GetState() < eZS_Stopped ? OpenPresent() : S_FALSE;
        Turn turn(*this, "ObjectStart");
        if (!turn || opened == Z_E_LOCK_GIVEN_UP) return Z_E_LOCK_GIVEN_UP;
        LockGuard start(ObjectLock(), "ObjectStart");
        hr = SUCCEEDED(opened) ? ObjectStart_I(peer) : opened;
        if (FAILED(opened) && GetState() < eZS_Stopped)
            IZObjectImpl::SetState(opened == E_ABORT ? eZS_Closed : eZS_Error);
    } while (hr == E_ABORT && target != TargetPath());
    ComCall([&] {
        if (FAILED(hr)) return CloseAfterFailedStart();
        if (readers_.IsOutdated()) OpenAnew();    // since the reader is open
        return S_OK;
    });
    return hr;
}

// The start of a target that isn't open begins with this. Who starts it at the same time, as a list that reaches the
// item which it is still preparing, waits for the same opening. Who changes the target ends it, and the new one opens
// instead.
HRESULT CCoZFile::OpenPresent() {
    const auto begin = std::chrono::steady_clock::now();
    for (bool hasDied = false;;) {
        while (coming_.Any() && !MustNotWait()) SleepMillisecond();
        Changing change(*this, "OpenPresent");
        if (!change) return Z_E_LOCK_GIVEN_UP;
        const ComPtr<IZPacker_I> present = readers_.Current();
        if (present && (IsPlaying() || !HasLostReader(present))) return S_FALSE;
        if (opened_.end >= begin && FAILED(opened_.result)) return opened_.result;
        if (TargetPath().empty()) return FILE_E_WRONG_STATE;
        if (GetState() < eZS_Stopped) {
            readers_.StartIndex();
            ShowStub(nullptr);    // what was read before may be an old one
        }
        ShowStub(ReadStub(ReadOption(Tree(), target_options::kImageStub, "file"), kStubWait));
        double place = -1;
        if (!IsStreamTarget()) ReadNextPosition(present.Get(), &place);
        const HRESULT hr =
            readers_.Open(readers_.CurrentIndex(), {.present = FileReaders::Present::IsReplaced, .position = place});
        if (hr == E_ABORT && coming_.Any()) continue;
        // A server may die for reasons of its own, and news have no other turn.
        if (hr == Z_E_PEER_FAILED && programme_.IsInterrupted() && !std::exchange(hasDied, true)) continue;
        if (FAILED(hr) && hr != E_ABORT && LeaveOutPresent(hr)) continue;
        opened_ = {std::chrono::steady_clock::now(), hr};
        return hr;
    }
}

// Not ObjectClose: since our turn ended another start may have succeeded, as when a list reaches the item that it is
// still preparing. That one must stay.
HRESULT CCoZFile::CloseAfterFailedStart() {
    if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetChanged();
    const bool pluginsLeave = !FeedsList();    // a list tries its film again
    SayGoodbye(false, pluginsLeave);
    Turn turn(*this, "ObjectClose");
    if (!turn || GetState() > eZS_Closed) return S_FALSE;
    Draining waits(*this, Draining::All);
    return ObjectClose_I(pluginsLeave);
}

HRESULT CCoZFile::ObjectStartBody(IUnknown* peer) {
    if (!readers_.Current()) return E_ABORT;    // closed meanwhile
    // Its first frame has the next pass prepared: here we hold locks that such an opening takes in another order.
    if (ReadOption(Tree(), output_options::kLoop) && !IsStreamTarget()) SetNextRequest(NextRequest::Restart);
    OpenOutput(peer, NameFromTarget(TargetPath()));
    // Until its first turn an item has nothing to send, as between two others.
    if (GetInternalReceiver() > 0) ProgrammeSetOver_I(true);
    if (HasReceiver()) ProgrammeSetOver_I(false);
    preview_.Connect(Identity(), *this, Tree());
    counts_.SetOpen(true);
    fileWatch_.Get(*this).Start();
    return S_OK;
}

HRESULT CCoZFile::Close(bool pluginsLeave) {
    const auto begin = std::chrono::steady_clock::now();
    const HRESULT hr = ComCall([&] {
        const bool hasPlayed = HaltPlaying();    // first: now no delivering thread waits for anything of ours
        readers_.EndOpenings();
        Events().SignalStop(true);
        SenderStop_I();
        if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetChanged();
        if (CDeqActive* buffer = FrameBuffer()) buffer->Clear(false);
        Events().StopEventThread();
        AwaitClients(Identity());
        StopInTurn();
        SayGoodbye(hasPlayed, pluginsLeave);

        Turn turn(*this, "ObjectClose");
        if (!turn) {
            DeferEnding(kClose);
            return S_OK;
        }
        Draining waits(*this, Draining::All);
        return ObjectClose_I(pluginsLeave);
    });
    // The client may let go what its callback needs. A list that closes its item has other callbacks.
    if (GetInternalReceiver() <= 0) AwaitOwnClients(Identity(), begin);
    return hr;
}

void CCoZFile::ObjectCloseBody(bool pluginsLeave) {
    readers_.EndOpenings();    // also one that was only about to begin
    if (WatchDog* watchDog = watchDog_.Made()) watchDog->Stop();
    CloseOutput(pluginsLeave);
    std::vector<ComPtr<IZPacker_I>> readers;
    {
        LockGuard hold(ObjectLock(), "OnObjectClose");
        readers = readers_.TakeAll();
    }
    for (auto& reader : readers)
        if (reader) CloseReader(reader.Get());
    counts_.SetOpen(false);
    Delay().Close();
    if (CDeqActive* buffer = FrameBuffer()) buffer->Clear(true);
    ExternalAudio().Stop();
    ResetAudioState();
    ShowStub(ReadStub({}));
    EndInterruption();
    TakeLostBack();
    hasSuccessor_ = false;    // the client may start it again
}

void CCoZFile::CloseReader(IZPacker_I* reader) {
    Draining waits(*this, Draining::OneReader);
    PackerSourceAbort_I(reader);    // or its frame might wait for the object that plays us
    if (AwaitClients(reader))
        reader->PackerClose_I();
    else
        CloseLater({ComPtr<IZPacker_I>(reader)});    // its threads end only when the client returns
}

// ---- Formats ----

// Pictures are made in the format that is wanted, with its rate.
bool CCoZFile::OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) {
    ComPtr<IZFormat> reader = readers_.Current().As<IZFormat>();
    if (reader && type == eZFT_Convert) reader->FormatVideoSet(type, &props);
    return true;
}

// So is their tone, which would else be folded from eight channels.
bool CCoZFile::OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) {
    ComPtr<IZFormat> reader = readers_.Current().As<IZFormat>();
    if (reader && type == eZFT_Convert) reader->FormatAudioSet(type, &props);
    return true;
}

// ---- Properties ----

ComPtr<IUnknown> CCoZFile::GetPropsRedirect(PropsPeer peer) {
    if (peer == PropsPeer::Preview) return preview_.Get();
    if (peer == PropsPeer::Reader) return readers_.Current();
    return nullptr;
}

HRESULT CCoZFile::PropsGet(const char16_t* name, BSTR* value) {
    return ComCall([&] {
        const std::string path = ToUtf8(name);
        const bool isOther = EqualNoCase(path, "object::zserver_pid.loop");
        if (value && (isOther || EqualNoCase(path, "object::zserver_pid"))) {
            const ComPtr<IZPacker_I> reader = isOther ? readers_.Other() : readers_.Current();
            *value = BStr(std::to_string(GetServerProcessId(reader.Get()))).Detach();
            return S_OK;
        }
        if (const auto hr = Delay().PropsGet(path, value)) return *hr;
        if (!value || !EqualNoCase(path, "file::start_timecode")) return IZPropsImpl::PropsGet(name, value);
        BStr own;
        HRESULT hr = IZPropsImpl::PropsGet(name, own.Put());
        if (own.View().empty()) return IZPropsImpl::PropsGet(u"file::info::start_timecode", value);
        *value = own.Detach();
        return hr;
    });
}

HRESULT CCoZFile::PropsSet(const char16_t* name, const char16_t* value) {
    if (!name || std::u16string_view(name) != u"_fast_rewind_") {
        LoadFilter(name, value);
        return ComCall([&] {
            if (!value || !NamesCompanionFile(ToUtf8(name))) return IZPropsImpl::PropsSet(name, value);
            return IZPropsImpl::PropsSet(name, BStr(WholePath(ToUtf8(value))));
        });
    }
    return ComCall([&] {
        const bool on = ParseBoolText(ToUtf8(value));
        SetFastRewind(on);
        if (on) SetNextRequest(NextRequest::Restart);
        return S_OK;
    });
}

HRESULT CCoZFile::OnPropsSet(std::string_view path, std::string_view value) {
    if (const auto hr = Delay().ApplyOptions(path, value)) return *hr;
    PropertyTree& tree = Tree();
    std::string_view option;
    if (NamesOption(path, target_options::kImageStub, "file")) {
        ShowStub(ReadStub(std::string(value), kStubWait));
        TellOpened();
    }
    ExternalAudio().OnPropsSet(path, IsPlaying());
    const bool isOfSound =
        StartsWithNoCase(path, "audio::") || NamesOption(path, output_options::kAudioEnabled, "object") ||
        NamesOption(path, audio_options::kChannels, "object") || NamesOption(path, audio_options::kGain, "object");
    if (isOfSound) PassSoundOption(path, value);
    if (NamesOption(path, output_options::kInternalReceiver)) {
        SetInternalReceiver(ReadOption(tree, output_options::kInternalReceiver));
    } else if (StartsWithNoCase(path, "file::", &option)) {
        if (FindNameIndex({"interlace", "rate", "aspect_ratio", "scale_type", "format_3d"}, option) >= 0) {
            Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
            // The node's empty texts say nothing, but this one takes back what the option has said.
            if (value.empty() && EqualNoCase(option, "interlace")) correction.eInterlace = eZI_Default;
            if (value.empty() && EqualNoCase(option, "aspect_ratio")) correction.nAspectX = correction.nAspectY = 0;
            VideoPropsFromNode(tree.GetPropsNode("file"), &correction, true);
            FormatVideoSet(eZFT_Override, &correction);
        } else if (FindNameIndex({"audio_track", "video_track", "subtitle_track", "ts_program", "external_audio",
                                  "external_audio_offset", "right_eye_video", "external_audio_track", "force_cc_file"},
                                 option) >= 0) {
            return ReopenForOption(option, value);
        } else if (EqualNoCase(option, "start_timecode")) {
            const std::string own = tree.Get("file::start_timecode", "");
            ParseTimecodeText(own.empty() ? tree.Get("file::info::start_timecode", "") : own, !own.empty());
        } else if (NamesOption(option, target_options::kOwnStillDuration)) {
            return SetLength(value);
        } else {
            for (const std::string point : {"in", "out"})    // its older forms would win at the next opening
                if (EqualNoCase(option, point))
                    tree.GetPropsNode("file")->RemoveAttributes({"tc_" + point, point + "_text"});
            PassToReaders(option, value);
        }
    } else if (NamesOption(path, output_options::kExternalAccess, "object") && GetState() >= eZS_Stopped) {
        OfferName();
    } else if (EqualNoCase(path, "rate_control")) {
        SenderWake_I();    // a frame may wait under the mode before
    }
    if (path.empty()) preview_.SetOptions(Tree());
    return preview_.SetOption(path, value).value_or(S_OK);
}

void CCoZFile::PassToReaders(std::string_view option, std::string_view value) {
    for (const ComPtr<IZPacker_I>& reader : readers_.Playing(!programme_.HasNext()))
        if (auto props = reader.As<IZProps>()) props->PropsSet(BStr(option), BStr(value));
}

// Of a still, or of a stream, whose end only the client knows. A film that is open tells its own.
HRESULT CCoZFile::SetLength(std::string_view seconds) {
    const ComPtr<IZPacker_I> reader = readers_.Current();
    if (auto props = reader.As<IZProps>()) props->PropsSet(BStr(target_options::kOwnStillDuration.path), BStr(seconds));
    double length = 0;
    const auto file = reader.As<IZFile>();
    if (!file || FAILED(file->FileInOutGet(nullptr, nullptr, &length)) || length <= 0) return S_OK;
    if (std::abs(length - ParseDouble(seconds)) < kSameLength) return S_OK;
    options_->duration.Set(TrueDuration(Tree(), TargetPath(), length));
    return E_INVALIDARG;
}

// What the target consists of can't change under its reader, apart from which streams of a feed play. A feed that is
// sent to our own port can't be opened twice.
HRESULT CCoZFile::ReopenForOption(std::string_view option, std::string_view value) {
    const std::optional<std::string> track = KeepTrackInFilm(option);
    const ComPtr<IZPacker_I> reader = readers_.Incoming() ? nullptr : readers_.Current();
    std::string played;
    if (track && reader && PropsGetAny(reader.Get(), option, &played) == S_OK && played == *track) return S_OK;
    if (SplitAndMatchKey(TargetPath(), "udp") || (track && Tree().Get("file::info::network", false))) {
        PassToReaders(option, track && !track->empty() ? *track : value);    // a feed without any may get one yet
    } else {
        readers_.ContentHasChanged();               // first: a start looks at that behind the change of state
        if (GetState() > eZS_Closed) OpenAnew();    // else the next opening reads it
    }
    return S_OK;
}

void CCoZFile::OpenAnew() {
    const XMLNodePtr params = XMLParse::CreateNode("file");
    SetNodeAttribute(params, "change_type", "replace");
    FileNameSetEx({}, params, true);
}

// Of the options that choose a track: what is behind the film's last one becomes that one. Returns the track; none for
// other options.
std::optional<std::string> CCoZFile::KeepTrackInFilm(std::string_view option) {
    constexpr struct {
        std::string_view option, count, none;
    } kChoices[] = {{"audio_track", "info::audio_tracks", ""},
                    {"video_track", "info::video_tracks", ""},
                    {"subtitle_track", "info::subtitle_tracks", "-1"},
                    {"ts_program", "info::ts_programs", ""}};
    XMLNodePtr file = Tree().GetPropsNode("file");
    for (const auto& choice : kChoices) {
        if (!EqualNoCase(choice.option, option)) continue;
        const int32_t count = GetNodeAttribute(file, choice.count, -1);
        if (count > 0 && GetNodeAttribute(file, choice.option, 0) >= count)
            SetNodeAttribute(file, choice.option, count - 1);
        else if (count == 0 && GetNodeAttribute(file, choice.option, 0) >= 0)
            SetNodeAttribute(file, choice.option, choice.none);
        return GetNodeAttribute(file, choice.option, "");
    }
    return std::nullopt;
}

std::shared_ptr<StubPicture> CCoZFile::ReadStub(std::string path, std::chrono::milliseconds wait) {
    if (auto shown = programme_.Present().stub; shown && shown->path == path && shown->IsRead()) return shown;
    auto stub = std::shared_ptr<StubPicture>(new StubPicture{std::move(path)});
    if (stub->IsRead()) return stub;
    const std::future<void> end = StartWork([stub, self = WeakPtr(this)] { TryStub(stub, self); });
    end.wait_for(wait);
    return stub;
}

// Again and again while its film is open: the disk may be well by then, the file there, or replaced by another one.
// What is on air stays.
void CCoZFile::TryStub(const std::shared_ptr<StubPicture>& stub, const WeakPtr<CCoZFile>& self) {
    const bool wasRead = stub->IsRead();
    ComCall([&] {
        stub->Look();
        return S_OK;
    });
    if (const ComPtr<CCoZFile> file = self.Lock(); file && (!wasRead || file->IsOffAir())) file->ShowReadStub();
    QueueWorkAfter(kStubWait, [stub, self] {
        const ComPtr<CCoZFile> file = self.Lock();
        if (file && file->Phase() > ePP_Closed && stub.use_count() > 1) TryStub(stub, self);
    });
}

// Before it is opened, so that none of its own pictures shows.
void CCoZFile::ReadStubOf(WaitingTarget& target) {
    if (!target.stub)
        target.stub = ReadStub(GetNodeAttribute(target.file, target_options::kImageStub.path, ""), kStubWait);
}

void CCoZFile::ShowStubOf(const WaitingTarget& target) {
    ShowStub(target.stub ? target.stub : ReadStub(GetNodeAttribute(target.file, target_options::kImageStub.path, "")));
}

void CCoZFile::ShowStub(std::shared_ptr<StubPicture> stub) {
    programme_.ShowStub(std::move(stub));
    ShowReadStub();
}

// The film's own pictures may be such that nobody must see them.
void CCoZFile::ShowReadStub() {
    Hold hold(stubLock_);
    const std::shared_ptr<StubPicture> stub = programme_.Present().stub;
    if (!stub) return;
    const bool isRead = stub->IsRead();    // the pool may just have done it
    SetImageStub(isRead ? stub->picture.Get() : MakeBlack(), !isRead);
}

std::map<std::string, HRESULT> CCoZFile::FilmLacks_I() {
    std::map<std::string, HRESULT> lacking;
    for (const LostTarget& lost : programme_.Lost()) lacking[lost.target.Name()] = lost.why;
    if (const auto stub = programme_.Present().stub; stub && !stub->IsRead()) lacking[stub->path] = Z_E_NO_ENTRY;
    const ComPtr<IZPacker_I> reader = readers_.Current();
    const auto decoder = reader.As<IZHosted_I>();
    for (std::string_view option : target_options::kCompanionFiles) {
        const std::string path = GetNodeAttribute(Tree().GetPropsNode("file"), option, "");
        if (!reader || path.empty() || option == target_options::kImageStub.path) continue;
        // The other readers, as that of colours, don't use them.
        if (const HRESULT hr = decoder ? decoder->CompanionCheck_I(option) : E_NOTIMPL; FAILED(hr)) lacking[path] = hr;
    }
    return lacking;
}

// ---- Documents ----

// The object's own film, also while something else plays.
HRESULT CCoZFile::PersistSave_I(const XMLNodePtr& document, const std::string& basePath, const XMLNodePtr&) {
    const std::optional<WaitingTarget> film = programme_.OwnOrLost();    // until its turn it may still come
    const bool timecodes = !film && InOutByTimecode();
    double in = 0, out = 0;
    FileInOutGet(&in, &out, nullptr);
    Z_TIMECODE tcIn{}, tcOut{};
    int32_t hasOut = 0;
    if (timecodes) FileInOutGetTC(&tcIn, &tcOut, &hasOut);
    const Z_TIMECODE tcStart = TimeToTimecode(0);

    ReadGuard hold(PropsLock());
    SaveFileNode(document, Tree(), {});
    if (film) {
        MergeNodes(film->file, document, false, eZUT_ClearDest);
        in = GetNodeAttribute(film->file, "in", 0.0);
        out = GetNodeAttribute(film->file, "out", 0.0);
    }
    SetNodeAttribute(document, "path", PathForDocument(basePath, film ? film->path : TargetPath()));
    ChangeCompanionPaths(document, basePath, PathForDocument);
    document->RemoveAttributes({"in", "out"});
    const bool areRead = timecodes && IsValidTimecode(tcStart);
    if (areRead) document->RemoveAttributes({"tc_in", "tc_out", "tc_start"});    // else they stay as they were given
    SetNodeAttribute(document, output_options::kLoop.path, ReadOption(Tree(), output_options::kLoop));
    if (film) {
        SaveSettings(document, *film);
    } else {
        SaveFormats(document, Formats());
        SaveAudioSettings(document);
    }
    SaveOptions(document, Tree());
    if (!timecodes) {
        if (out > in || out < 0) SetNodeAttribute(document, "out", out);
        SetNodeAttribute(document, "in", in);
    } else if (areRead) {
        if (hasOut) SetNodeAttribute(document, "tc_out", FormatPoint(tcOut));
        SetNodeAttribute(document, "tc_in", FormatPoint(tcIn));
        SetNodeAttribute(document, "tc_start", FormatPoint(tcStart));
    }
    return S_OK;
}

// As they were before the interruption.
void CCoZFile::SaveSettings(const XMLNodePtr& document, const WaitingTarget& film) {
    Z_VID_PROPS correction{};
    VideoPropsFromNode(film.settings, &correction, true);
    VideoPropsToNode(document, &correction, true);
    VideoPropsToNode(GetNode(document, "video", true), &film.input.vidProps);
    MergeAttributes(film.settings, document, eZUT_Update, {{output_options::kLoop.path}});
    SaveAudioSettings(document, *film.tracks);
    AudioPropsToNode(GetNode(document, "audio", true), &film.input.audProps);
}

HRESULT CCoZFile::PersistLoad_I(const XMLNodePtr& document, const std::string& basePath, const XMLNodePtr&) {
    const std::string target = PathFromDocument(basePath, GetNodeAttribute(document, "path", ""));
    if (target.empty()) return E_INVALIDARG;
    ChangeCompanionPaths(document, basePath, PathFromDocument);
    LoadOptions(document, Tree());
    Delay().ApplyOptions({}, {});
    return FileNameSetEx(target, document);
}

}    // namespace nolvaret
