#include "fileobject/CCoZFile.h"

#include <nolvaret/BStr.h>
#include <unistd.h>

#include "audio/AudioOptions.h"
#include "audio/ZExtAudioImpl.h"
#include "exchange/ExchangeOptions.h"
#include "fileobject/FileTurn.h"
#include "fileobject/FileWatch.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/WatchDog.h"
#include "foundation/Paths.h"
#include "framework/PreviewOptions.h"
#include "framework/StoredOptions.h"
#include "graph/CDecodeParser.h"
#include "output/OutputOptions.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/WorkPool.h"
#include "proptree/OptionAccess.h"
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
    departure_.Closes();
}

void CCoZFile::CloseReader(IZPacker_I* reader) {
    Draining waits(*this, Draining::OneReader);
    PackerSourceAbort_I(reader);    // or its frame might wait for the object that plays us
    if (AwaitClients(reader))
        reader->PackerClose_I();
    else
        CloseLater({ComPtr<IZPacker_I>(reader)});    // its threads end only when the client returns
}

}    // namespace nolvaret
