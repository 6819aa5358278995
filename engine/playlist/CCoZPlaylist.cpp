#include "playlist/CCoZPlaylist.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>

#include "audio/AudioOptions.h"
#include "audio/ZExtAudioImpl.h"
#include "exchange/ExchangeOptions.h"
#include "exchange/RateControl.h"
#include "fileobject/ChangeType.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "formats/FormatNodes.h"
#include "formats/FrameDuration.h"
#include "foundation/Paths.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "framework/PreviewOptions.h"
#include "framework/SavedState.h"
#include "framework/StoredOptions.h"
#include "framework/UsageRecords.h"
#include "output/OutputOptions.h"
#include "packer/Passage.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListContent.h"
#include "playlist/ListOptions.h"
#include "playlist/PlayoutDocument.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "transitions/OverlayOptions.h"
#include "video/PictureOptions.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

using enum OptionNode;
using namespace player_options;

const PlayerOption kOptions[] = {
    output_options::kAudioEnabled,
    audio_options::kChannels,
    audio_options::kGain,
    output_options::kStatistics,
    output_options::kFrameSync,
    output_options::kFrameData,
    output_options::kEventSync,
    output_options::kEventsWindow,
    output_options::kExternalAccess,
    list_options::kDefaultName,
    audio_options::kDefaultTracks,
    audio_options::kDefaultChannels,
    audio_options::kChannelsPerTrack,
    output_options::kPauseFields,
    output_options::kPauseByReference,
    output_options::kMuteInPause,
    output_options::kConvertInItem,
    list_options::kInitNextOnReverse,
    list_options::kInitNext,
    list_options::kRewindAtEnd,
    overlay_options::kPluginsWorkInPlace,
    list_options::kOverrideTimecode,
    list_options::kStartTimecode,
    list_options::kCheckAtAdd,
    list_options::kBackground,
    list_options::kWaitStart,
    picture_options::kScalingQuality,
    overlay_options::kTimecode,
    overlay_options::kLevelBars,
    overlay_options::kBarsTop,
    overlay_options::kBarColourName,
    overlay_options::kWaveform,
    overlay_options::kBoxTop,
    overlay_options::kWaveformColour,
    output_options::kVariableRate,
    audio_options::kLoudness,

    {target_options::kAudioTrack.path, File},
    {target_options::kVideoTrack.path, File},
    {target_options::kSubtitleTrack.path, File},
    {target_options::kDecoder.path, File},

    {list_options::kLoop, Root},
    {kAutoStart.path, Root},
    {list_options::kBackgroundRewind, Root},
    {list_options::kBackgroundTransition, Root},
    {list_options::kSetPosTransition, Root},
    {list_options::kDynamic, Root},
    {list_options::kOnNext, Root},
    {preview_options::kType, Root},
    {preview_options::kShowCaptions, Root},
    {preview_options::kDeinterlace, Root},
    {preview_options::kDropFrames, Root},
    {preview_options::kCrop, Root},
    {preview_options::kAudioChannels, Root},
    {"preview.audio_gain", Root},
    {preview_options::kPull, Root},
    {output_options::kActiveFrc, Root},
    {preview_options::kMaintainAspect.path, Root},
    {exchange_options::kLostBeforeDisconnect, Root},
    {exchange_options::kWaitTillGet, Root},
};

// Of a nested list, beside those below "object::".
constexpr std::string_view kSavedOptions[] = {list_options::kDynamic.path, list_options::kOnNext.path,
                                              list_options::kSetPosTransition.path};

bool IsRunningList(IUnknown* object) {
    eZState state = eZS_Closed;
    return QueryFor<IZPlaylist>(object) && SUCCEEDED(QueryFor<IZObject>(object)->ObjectStateGet(&state)) &&
           state > eZS_Stopped;
}

// The background doesn't wait for a handler that doesn't return from the step.
bool LetsFramesGo(PlaylistParts& list) {
    return !list.locks.HoldsFrames() || (!list.IsPlaying() && list.locks.IsKeptByClient());
}

}    // namespace

CCoZPlaylist::CCoZPlaylist() {
    InitProps(kPlaylistProps);
    Tree().GetPropsNode("file");
    SetUpOptions(Tree(), kOptions, kPlaylistKey);
    const std::string name = ReadOption(Tree(), list_options::kDefaultName, "object");
    ObjectNameSet(BStr(name));
    listName_ = FindFileExtension(name).empty() ? name + ".xml" : name;

    InitPlaylistOutput();
    list_.items.Bind(Tree());
    list_.timecode.Bind(Tree());
    eventSync_.Bind(Tree(), output_options::kEventSync, "object");
    preview_.Create();
    preview_.SetOptions(Tree());
    InitFormats();
    ApplyDefaultTracks(Tree());
    ReportAnalyticsEvent("playlist_created", {}, "Feature");
}

void CCoZPlaylist::InitFormats() {
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    MakeOutputFormats(Tree(), &video, &audio);
    FormatVideoSet(eZFT_Convert, &video);
    FormatAudioSet(eZFT_Convert, &audio);
}

void CCoZPlaylist::FinalRelease() {
    CallToTheEnd([this] {    // nobody could take an exception here
        list_.scheduler.Stop();
        const HRESULT hr = ObjectClose();
        if (list_.items.Count() > 0)
            list_.editor.PlaylistClose(false, true);    // one that played inside an item has kept them
        SenderClose_I();
        preview_.Release();
        return hr;
    });
    ComCall([] { return ReportAnalyticsEvent("playlist_destroyed", {}, "Feature"); });
}

HRESULT CreateZPlaylistInstance(IZObject** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return ComCall([&] {
        ComPtr<CCoZPlaylist> list = MakeObject<CCoZPlaylist>();
        list->SetAsInnerPlaylist();
        *object = list.Detach();
        return S_OK;
    });
}

std::string CCoZPlaylist::ListName() {
    Hold hold(nameLock_);
    return listName_;
}

void CCoZPlaylist::SetListName(const std::string& path) {
    Hold hold(nameLock_);
    listName_ = documentPath_ = path;
}

// ---- Start and close ----

HRESULT CCoZPlaylist::ObjectStart(IUnknown* peer) {
    return ComCall([&] {
        list_.background.Open();
        list_.background.WaitAWhile();
        ApiHold api(list_.locks, "ObjectStart");
        if (!api) return Z_E_LOCK_GIVEN_UP;
        list_.background.PutInPlace();
        const HRESULT hr = ObjectStart_I(peer);
        if (FAILED(hr)) Close(!FeedsList());
        list_.background.ReplaceStandIn();
        return hr;
    });
}

HRESULT CCoZPlaylist::ObjectStartBody(IUnknown* peer) {
    OpenOutput(peer, "ZFile");
    ExternalAudio().Start();      // first, so that every frame has its channels
    SetListState(eZS_Stopped);    // or the background's first frame would count as one of a closed list
    list_.starter.InitCur(list_.items.Current());
    if (ListState() == eZS_Stopped) {    // else a handler has closed the list, and may have started it anew
        list_.starter.InitNext(list_.items.Next());
        list_.breaks.Prepare();
        list_.play.PlaylistStop();
    }
    if (ListState() == eZS_Closed) return E_ABORT;
    preview_.Connect(Identity(), *this, Tree());
    return S_OK;
}

HRESULT CCoZPlaylist::ObjectClose() {
    ComCall([this] {
        EndLateOpenings(Identity());
        return S_OK;
    });
    return Close(true);
}

HRESULT CCoZPlaylist::Close(bool pluginsLeave) {
    const auto begin = std::chrono::steady_clock::now();
    const bool isNested = GetInternalReceiver() > 0, isOutside = !list_.locks.IsInAnyStep();
    const HRESULT hr = ComCall([&] {
        Events().StopEventThread();
        list_.play.EndStarts();
        // The list around this one may need it for a step, which mustn't wait for a client that keeps a frame.
        if (pluginsLeave && isOutside && isNested && IsKeptByClient(Identity())) PluginsRemove(nullptr);
        ApiHold api(list_.locks, "ObjectClose", true);
        // Another thread is in a step, and waits for this one or for a client that doesn't return.
        if (!api) {
            EndDeliveries_I();
            if (pluginsLeave) PluginsRemove(nullptr);
            list_.locks.LeaveToNextStep([this, pluginsLeave] { return CloseInStep(pluginsLeave); });
            list_.Later({}, [this] { const ApiHold next(list_.locks, "ObjectClose"); });
            return S_OK;
        }
        return CloseInStep(pluginsLeave);
    });
    if (isOutside && !isNested) AwaitOwnClients(Identity(), begin);    // the client may let go what its callback needs
    return hr;
}

HRESULT CCoZPlaylist::CloseInStep(bool pluginsLeave) {
    const ClosingScope closing({ComPtr<IUnknown>(Identity())});
    return ObjectClose_I(pluginsLeave);
}

void CCoZPlaylist::ObjectCloseBody(bool pluginsLeave) {
    list_.titles.Leave();    // first: their generator goes with the plug-ins
    CloseOutput(pluginsLeave);
    list_.editor.PlaylistClose(GetInternalReceiver() != 0, pluginsLeave);
    list_.conductor.Forget();
    ExternalAudio().Stop();
    ResetAudioState();
}

// ---- IZFile ----

HRESULT CCoZPlaylist::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] { return list_.editor.FileNameSet({nullptr, path, params}); });
}

HRESULT CCoZPlaylist::FileNameGet(BSTR* path) {
    return ComCall([&] {
        if (path) *path = BStr(FilmName_I(FilmTarget::Present)).Detach();
        return S_OK;
    });
}

std::string CCoZPlaylist::FilmName_I(FilmTarget) {
    Hold hold(nameLock_);
    return documentPath_;
}

HRESULT CCoZPlaylist::FilePlayStart() {
    return ComCall([&] { return list_.play.Start(); });
}

HRESULT CCoZPlaylist::FilePlayPause(double seconds) {
    if (std::isnan(seconds)) return E_INVALIDARG;
    return ComCall([&] { return list_.play.SetPlayState_I(seconds); });
}

HRESULT CCoZPlaylist::FilePlayStop(double seconds) {
    if (std::isnan(seconds)) return E_INVALIDARG;
    return ComCall([&] {
        list_.play.Stop(seconds);
        return S_OK;
    });
}

HRESULT CCoZPlaylist::FileStateGet(eZState* state, double* remaining) {
    const eZState now = ListState();
    const Item current = list_.IsPlaying() ? list_.items.Current() : nullptr;
    if (state) *state = current && current->IsInBreak() ? eZS_Break : now;
    if (remaining) *remaining = now == eZS_Paused ? GetPauseRemaining() : now == eZS_Stopped ? TimedStopGet_I() : 0;
    return S_OK;
}

HRESULT CCoZPlaylist::PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) {
    const eZState state = ListState();
    if (stretch) *stretch = 0;
    if (phase)
        *phase = state > eZS_Stopped     ? ePP_Running
                 : state <= eZS_Closed   ? ePP_Closed
                 : list_.play.HasEnded() ? ePP_Ended
                                         : ePP_Stopped;
    return S_OK;
}

HRESULT CCoZPlaylist::FilePosSet(double position, double preroll) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    return ComCall([&] { return list_.position.FilePosSet(position); });
}

HRESULT CCoZPlaylist::FilePosGet(double* position) {
    return ComCall([&] { return list_.position.FilePosGet(position); });
}

HRESULT CCoZPlaylist::FileInOutSet_I(double in, double out) { return list_.position.SetMarks(in, out); }

HRESULT CCoZPlaylist::FileInOutGet(double* in, double* out, double* duration) {
    return ComCall([&] {
        if (in) *in = ReadOption(Tree(), list_options::kIn);
        if (out) *out = ReadOption(Tree(), list_options::kOut);
        if (duration) list_.position.PlaylistGetCount(nullptr, duration);
        return S_OK;
    });
}

HRESULT CCoZPlaylist::FileRateSet(double rate) {
    if (!IsPlaybackRate(rate)) return E_INVALIDARG;
    return ComCall([&] { return list_.speed.Set(rate); });
}

std::optional<int64_t> CCoZPlaylist::PlaceOf(IUnknown* source, int64_t frameTime) {
    ListHold hold(list_.locks, LockMode::Read, "PlaceOf", [&] { return IsOffAir(source); });
    const Item current = hold ? WithoutCommand(list_.items.Current()) : Item();
    if (!current) return std::nullopt;
    return current->ItemTimeWithBreaks(frameTime, false) + list_.items.LoopTime();
}

// Of a stopped list that of the film to come: what comes in is the background.
double CCoZPlaylist::TimecodeRate() {
    const Item current = ListState() <= eZS_Stopped ? list_.items.Current() : Item();
    const double own = current ? current->Range().inputRate : 0;
    return own > 0 ? own : Formats().GetVideo(eZFT_Input).dblRate;
}

HRESULT CCoZPlaylist::FileRateGet(double* rate) {
    if (!rate) return E_POINTER;
    *rate = PlaybackRate();
    return S_OK;
}

HRESULT CCoZPlaylist::FileFrameGet(double position, double preroll, IZFrame** frame) {
    return ComCall([&] {
        ComPtr<IZItem> found;
        double time = 0;
        if (HRESULT hr = PlaylistGetByOffset(position, nullptr, &time, nullptr, found.Put()); FAILED(hr)) return hr;
        const Item owner = CCoZItem::Of(found.Get());
        const BreakList::PlayPoint point =
            owner->Breaks().MapPlayPosToBreak(std::max<int64_t>(ToRefTime(time), 1), true);
        const Item item = point.item ? point.item : owner;
        const int64_t in = item->IsPlaylistItem() ? 0 : item->Range().in;    // a list adds its own
        return item->FileFrameGet(ToSeconds(in + (point.item ? point.inBreak : point.inItem)), preroll, frame);
    });
}

// ---- From the items ----

HRESULT CCoZPlaylist::ItemChanged_I(IUnknown* item) {
    return ComCall([&] { return list_.calls.FollowChange(item); });
}

HRESULT CCoZPlaylist::ItemSkipped_I(IUnknown* item) {
    return ComCall([&] { return list_.calls.FollowSkip(item); });
}

void CCoZPlaylist::NotifyContainer_I() {
    CallContainer([this](IZContainer_I& container) {
        container.ItemChanged_I(Identity());
        if (const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(Identity()))
            for (const ComPtr<IUnknown>& item : record->Items()) CCoZItem::Of(item.Get())->FollowLength();
    });
}

void CCoZPlaylist::CallContainer(std::function<void(IZContainer_I&)> call) {
    list_.locks.WhenFree([this, call = std::move(call)] {
        if (ComPtr<IZContainer_I> container = container_.Get()) call(*container.Get());
    });
}

// A command of this list moves only this one, which the outer list may just be starting.
void CCoZPlaylist::MoveContainer(std::function<void(IZContainer_I&)> call) {
    if (!list_.next.RunsCommand()) CallContainer(std::move(call));
}

HRESULT CCoZPlaylist::ItemPosSet_I(IUnknown* item, double position, double preroll) {
    return ComCall([&] {
        const StandBy::Move move(list_.standBy);
        if (HRESULT hr = list_.calls.SendTo(item, position); FAILED(hr)) return hr;
        MoveContainer([this, preroll](IZContainer_I& container) { container.ItemPosSet_I(Identity(), -1, preroll); });
        return S_OK;
    });
}

HRESULT CCoZPlaylist::ItemRateChanged_I(IUnknown* item, double rate) {
    return ComCall([&] {
        if (HRESULT hr = list_.speed.FollowItem(item); FAILED(hr)) return hr;
        CallContainer([this, rate](IZContainer_I& container) { container.ItemRateChanged_I(Identity(), rate); });
        return S_OK;
    });
}

HRESULT CCoZPlaylist::ItemPlay_I(IUnknown* item, bool byClock) {
    return ComCall([&] {
        const StandBy::Move move(list_.standBy);
        if (HRESULT hr = list_.calls.Play(item, byClock); hr != S_OK) return FAILED(hr) ? hr : S_OK;
        MoveContainer([this, byClock](IZContainer_I& container) { container.ItemPlay_I(Identity(), byClock); });
        return S_OK;
    });
}

HRESULT CCoZPlaylist::NewsSet_I(IUnknown* item, const char16_t* path, const char16_t* params) {
    return ComCall([&] { return list_.calls.GiveNews(item, path, params); });
}

HRESULT CCoZPlaylist::ContainerGet_I(IZContainer_I** outer) {
    *outer = container_.Get().Detach();
    return S_OK;
}

bool CCoZPlaylist::IsClocked_I() {
    const ComPtr<IZContainer_I> container = container_.Get();
    return container ? container->IsClocked_I() : RateControl::SetsPace(Tree());
}

void CCoZPlaylist::HeardTracksKeep_I(ComPtr<IZFFrame_I>* frame) {
    KeepHeardTracks(frame);
    if (ComPtr<IZContainer_I> container = container_.Get()) container->HeardTracksKeep_I(frame);
}

HRESULT CCoZPlaylist::BreakUnneeded_I(IUnknown* item, int32_t hasLeft) {
    return ComCall([&] {
        list_.closer.Deactivate(CCoZItem::Of(item), hasLeft);
        return S_OK;
    });
}

bool CCoZPlaylist::PortNeeded_I(IUnknown* item, std::string_view target) {
    if (list_.ports.TakePort(item, target)) return true;
    const ComPtr<IZContainer_I> container = container_.Get();
    return container && container->PortNeeded_I(Identity(), target);
}

// ---- From an item that plays this list ----

HRESULT CCoZPlaylist::ContainerSet_I(IZContainer_I* container) {
    return ComCall([&] {
        ComPtr<IZContainer_I> present;    // perhaps the last reference, which goes with the lock free
        {
            static Lock oneByOne;    // two lists may be put into each other at the same time
            Hold alone(oneByOne);
            if (IsInside(container, Identity())) return E_INVALIDARG;
            Hold hold(containerLock_);
            if ((present = container_.Get())) {
                if (!IsSameObject(present.Get(), container)) return PLAYLIST_E_OTHER_CONTAINER;
                ++holdingItems_;
                return S_OK;
            }
            container_.Set(container);
            holdingItems_ = 1;
        }
        wasOffered_ = ReadOption(Tree(), output_options::kExternalAccess, "object");
        SetAsInnerPlaylist();
        return S_OK;
    });
}

HRESULT CCoZPlaylist::ContainerLeave_I(IZContainer_I* heir) {
    return ComCall([&] {
        {
            Hold hold(containerLock_);
            if (--holdingItems_ > 0) return S_FALSE;
            container_.Set(heir);
            holdingItems_ = heir ? 1 : 0;
        }
        if (heir) return S_OK;
        WriteOption(Tree(), output_options::kInternalReceiver, 0);
        if (wasOffered_) WriteOption(Tree(), output_options::kExternalAccess, true, "object");
        SetInternalReceiver(0);
        ReadersFlush_I();
        return S_OK;
    });
}

HRESULT CCoZPlaylist::LengthsLearn_I(int32_t waits) {
    return ComCall([&] {
        list_.position.LearnLengthsTo(INT64_MAX, waits);
        return S_OK;
    });
}

// Preview, background, looping and the removal of played items are left to the outer list.
void CCoZPlaylist::SetAsInnerPlaylist() {
    WriteOption(Tree(), output_options::kInternalReceiver, 1);
    SetInternalReceiver(1);
    WriteOption(Tree(), list_options::kDynamic, false);
    WriteOption(Tree(), list_options::kLoop, false);
    WriteOption(Tree(), output_options::kExternalAccess, false, "object");
    preview_.Disconnect(*this);
    preview_.Release();
    StopOutputThread();
    if (list_.items.Background()) list_.editor.SetBackground(nullptr, {});
}

// ---- From the output ----

// For a frame that waits for a step's end. Who closes what it comes from may hold a lock that the step needs.
bool CCoZPlaylist::IsOffAir(IUnknown* source) {
    return IsStopping() || !list_.PlaylistContainsItem(source) || IsDeliveryClosedOn();
}

void CCoZPlaylist::AwaitSwitch(IUnknown* source) {
    TryUntil([&] { return LetsFramesGo(list_); }, [&] { return IsOffAir(source); });
}

HRESULT CCoZPlaylist::FindEnd(IUnknown* source, bool runsOn, Z_TIME* time, ListEnd* end) {
    auto isOffAir = [&] { return IsOffAir(source); };
    if (!TryUntil([&] { return LetsFramesGo(list_); }, isOffAir))
        return PACKER_E_NOT_NOW;    // also the background, when the list starts in the same step
    if (!list_.IsPlaying()) return S_OK;
    ListHold hold(list_.locks, LockMode::Read, "ProcessFrame_I", isOffAir);
    if (!hold) return PACKER_E_NOT_NOW;
    *end = CheckEnd(source, runsOn, time);
    return S_OK;
}

CCoZPlaylist::ListEnd CCoZPlaylist::CheckEnd(IUnknown* source, bool runsOn, Z_TIME* time) {
    const Item owner = WithoutCommand(list_.items.Current()), playing = ActiveForm(owner);
    if (!playing || !IsSameItem(playing->Identity(), source)) return ListEnd::None;
    if (list_.titles.MustFollow(playing, *time)) return ListEnd::BreakFirst;
    // The item was interrupted before that break, and goes on only now.
    const bool begins = Passage::BeginsFrame(*time);    // else the rest of it follows, whatever has come up since
    if (begins && playing == owner && !owner->IsInterrupted() &&
        list_.breaks.IsDueBefore(owner, Passage::WholeFrame(*time)))
        return ListEnd::BreakFirst;
    // What comes then is looked at anew: marks may have been moved.
    if ((runsOn || playing->NeedsItemTime() || !HasReceiver()) && list_.WaitsForItsTurn()) {
        playing->MarkGap();
        return ListEnd::NotYet;
    }
    if (playing->IsTimedOnAir()) {
        const int64_t stood = HasPictureOf(source) ? TakeStood() : 0;
        if (playing->GetItemInOut(time, stood) && begins)
            return playing->IsLiveItem() ? ListEnd::Item : ListEnd::Stream;
    }
    const int64_t in = PlaybackRate() < 0 ? list_.items.InPoint() : 0;
    if (!begins || (list_.items.OutPoint() <= 0 && in <= 0) || TakesNoTime(owner, playing)) return ListEnd::None;
    const int64_t start = Passage::WholeFrame(*time).rtStartTime,
                  position = std::max(owner->ItemTimeWithBreaks(start, false), owner->ListOffset());
    if (position < in) return ListEnd::Item;    // backwards a pass ends there
    return list_.items.IsBehindOut(position) ? ListEnd::List : ListEnd::None;
}

// What ends, and what is due, leads to a step of the conductor.
HRESULT CCoZPlaylist::OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) {
    if (FadesOut(source)) return EndFade();
    const Item playing = list_.GetPlayingItem();
    // Its sender has hung up, and is called again before the list's turn.
    if (playing && list_.WaitsForItsTurn() && playing->NeedsItemTime() && !playing->IsLiveItem()) return S_OK;
    const auto fact = endList ? Conductor::Fact::ListEnd : Conductor::Fact::End;
    const ComPtr<IUnknown> ended(source);
    const bool isList = static_cast<bool>(QueryFor<IZPlaylist>(source));
    // The list finds a stream's end by its next frame, and looks at that again: the range may end later by now.
    const HRESULT later = playing && playing->IsTimedOnAir() ? E_ABORT : PACKER_E_NOT_NOW;
    if (!isList && !endList && !HoldAtEnd(source)) return later;
    const Stretch played(list_.GetPlayingOrBackground());
    if (!isList && IsDeliveryRecalled()) return later;    // by a position, which may be counted in that
    const bool hasStopped = isList && !IsRunningList(source);
    auto step = [this, ended, endList, isMediaEnd, isList, hasStopped, played] {
        if (hasStopped && IsRunningList(ended.Get())) return E_ABORT;    // it has begun again since
        const HRESULT hr = GoOnInTransition(ended.Get(), isMediaEnd, list_.next.TakeEnd(ended.Get(), endList, played));
        // No frame of a nested list comes any more that a pause could hold.
        if (isList && StandsAtEnd()) list_.play.HoldLastPicture(ended.Get(), true);
        return hr;
    };
    if (!isList) return list_.conductor.Tell(fact, source, step);
    list_.conductor.TellOnly(fact, source, step);
    return S_OK;
}

// This list has no more pictures for the transition that leads away from it, but for what still fades out inside.
HRESULT CCoZPlaylist::EndFade() {
    FinishTransition();
    return list_.IsPlaying() ? S_OK : PackerDeliverEOS_I(Identity(), 1, true);
}

// What had shown its last picture before a stop or an interruption tells its end without one: then a pause there holds
// that of the list. False: the pause is over, or ends otherwise.
bool CCoZPlaylist::HoldAtEnd(IUnknown* source) {
    bool stood = false;
    for (const uint64_t steps = StepsTaken(); StandsAtEnd() && !list_.play.HasPictureAtEnd(); SleepMillisecond()) {
        stood = true;
        if (!MayDeliver(source) || IsDeliveryRecalled()) return false;
        if (!HoldLastPicture(source, true) || steps != StepsTaken()) return true;    // a step leads on
    }
    return !stood;
}

// A film does so since the fade began. A nested list can't before its last film has ended.
bool CCoZPlaylist::PlaysOnBehindEnd(IUnknown* source) {
    const auto list = QueryFor<IZPlaylist>(source) ? QueryFor<IZOwnFilm_I>(source) : nullptr;
    return list && list->FilmFadesOut_I() == S_OK;
}

void CCoZPlaylist::OnOutgoingEnd(IUnknown* source) {
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(QueryFor<IUnknown>(source).Get());
    if (record && record->cue.IsSent()) return;    // it goes on elsewhere
    list_.conductor.Tell(Conductor::Fact::OutgoingEnd, source, [this, ended = ComPtr<IUnknown>(source)] {
        return list_.next.HasBreaksForStart(ended.Get()) ? S_OK : list_.next.PlaylistNext(ended.Get(), false);
    });
}

// Its items tell the rest themselves.
FilmState CCoZPlaylist::FilmState_I() {
    const Item owner = list_.IsPlaying() ? WithoutCommand(list_.items.Current()) : Item(), playing = ActiveForm(owner);
    return {.isInterrupted = playing && TakesNoTime(owner, playing), .shift = list_.items.Shift()};
}

void CCoZPlaylist::FilmReturns_I() {
    if (const Item current = WithoutCommand(list_.items.Current())) current->ReturnToEnd();
}

void CCoZPlaylist::FilmLeft_I(int32_t isOver) {
    if (const Item current = WithoutCommand(list_.items.Current())) current->MarkLeft(isOver);
}

// With what the last film has behind its out point. It leaves its item for that, so the list may begin anew meanwhile.
// Then a feed, which stays, ends its fade.
HRESULT CCoZPlaylist::FilmFadesOut_I() {
    return ComCall([&] {
        ApiHold api(list_.locks, "FilmFadesOut_I");
        const Item last =
            api && !list_.IsPlaying() && list_.play.WillRewind() ? WithoutCommand(list_.items.Current()) : Item();
        if (!last || last->IsInterrupted() || last->Breaks().IsOver()) return S_FALSE;    // or a break was shown last
        const ComPtr<IUnknown> film = last->InnerObject();
        const bool playsOn = !last->IsPlaylistItem() && last->PlayOnBehindEnd();
        const HRESULT detached = playsOn ? last->DetachItemObject() : E_FAIL;
        const bool isFeed = detached == S_FALSE && last->NeedsItemTime();
        if (detached != S_OK && !isFeed) {
            last->ItemPackerReceiverSet(nullptr, true);
            if (!Transition().IsRunning()) return S_FALSE;
            list_.Later({}, [this] { EndFade(); });
            return S_OK;
        }
        fadingFeed_ = isFeed ? last : nullptr;
        fading_ = film;
        PackerCurrentSourceSet_I(0, nullptr, film.Get(), last->Path().c_str());
        return film.As<IZPacker_I>()->PackerReceiverSet_I(Identity(), 0);
    });
}

HRESULT CCoZPlaylist::FilmLeavesHere_I(int64_t time) {
    const Item playing = list_.GetPlayingItem();
    list_.position.LeaveAt(time, FilmState_I().isInterrupted);
    const auto film = playing ? playing->InnerObject().As<IZOwnFilm_I>() : nullptr;
    return film ? film->FilmLeavesHere_I(playing->Position()) : S_FALSE;
}

void CCoZPlaylist::FilmStands_I() {
    RepeatLastFrame();
    if (const Item playing = list_.GetPlayingItem()) OnRepeated(playing->InnerObject().Get());
}

void CCoZPlaylist::OnRepeated(IUnknown* source) {
    if (const auto film = QueryFor<IZOwnFilm_I>(source)) film->FilmStands_I();
}

HRESULT CCoZPlaylist::FilmGoBack_I(double) {
    const Item playing = list_.GetPlayingItem();
    const auto film = playing ? playing->InnerObject().As<IZOwnFilm_I>() : nullptr;
    const HRESULT hr = film ? film->FilmGoBack_I(-1) : S_FALSE;
    if (hr == S_OK) ++playing->Record()->seeks;
    return hr;
}

// Also behind the breaks at its end, see NestedList::HasBreakAtEnd.
HRESULT CCoZPlaylist::FilmNext_I(bool) {
    return ComCall([&] { return list_.play.GoOnBehindEnd() ? S_OK : S_FALSE; });
}

// The transition is over, or the list on air again.
HRESULT CCoZPlaylist::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    const HRESULT hr = PlaylistOutput::PackerReceiverSet_I(receiver, flags);
    if (!list_.IsPlaying()) Transition().TransitionRelease();
    const Item feed = fadingFeed_.Exchange(nullptr);
    if (const auto film = fading_.Exchange(nullptr).As<IZObject>()) {
        film.As<IZPacker_I>()->PackerReceiverSet_I(nullptr, 1);
        if (feed)
            list_.closer.DeactivateLater(feed);
        else
            QueueWork([film] { film->ObjectClose(); });    // this may be one of its threads
    }
    return hr;
}

HRESULT CCoZPlaylist::FilmBegins_I(IUnknown* source, int32_t isAnew) {
    const Item playing = list_.GetPlayingItem();
    if (!IsCurrentItem(playing, source)) return S_FALSE;
    playing->FilmBegins(isAnew);
    if (isAnew) {
        list_.play.ForgetPendingNext();    // a step has led there
        list_.position.ComeBackTo(playing, 0);
    }
    return S_OK;
}

void CCoZPlaylist::FilmOpened_I(IUnknown* source) {
    const Item playing = list_.GetPlayingItem();
    if (!IsCurrentItem(playing, source)) return;
    // Its handler may use the item, which is in a turn here.
    QueueWork(list_.UnlessGone([this, playing] { list_.failures.ReportLack(playing, true); }));
}

HRESULT CCoZPlaylist::FilmEnds_I(IUnknown* source, int32_t repeats) {
    const Item playing = list_.GetPlayingItem();
    if (!IsCurrentItem(playing, source)) return S_FALSE;
    if (playing->Breaks().HasBreakAtEnd(PlaybackRate() > 0)) return S_OK;
    if (repeats) playing->Breaks().Rewind();
    return S_FALSE;
}

HRESULT CCoZPlaylist::FilmRepeats_I(IUnknown* source) {
    ListHold hold(list_.locks, LockMode::Read, "FilmRepeats_I", [&] { return IsOffAir(source); });
    const Item current = hold ? list_.items.Current() : Item();
    return IsCurrentItem(current, source) && list_.next.FindFollowing(current) == current ? S_OK : S_FALSE;
}

HRESULT CCoZPlaylist::FilmCanBeLeft_I(IUnknown* source) {
    const Item playing = list_.GetPlayingItem();
    if (!IsCurrentItem(playing, source)) return S_FALSE;
    if (list_.outlook.HasOther(playing)) return S_OK;
    ComPtr<IUnknown> outer;
    if (!list_.IsLoop()) PackerReceiverGet_I(nullptr, outer.Put());    // this list ends with the film
    const auto player = outer.As<IZFilmPlayer_I>();
    return player ? player->FilmCanBeLeft_I(Identity()) : S_FALSE;
}

HRESULT CCoZPlaylist::FilmChanged_I(IUnknown* source) {
    const Item playing = list_.GetPlayingItem();
    if (!IsCurrentItem(playing, source)) return S_FALSE;
    list_.breaks.RemoveWithFilm(playing);
    return S_OK;
}

void CCoZPlaylist::StartDueBreaks(IUnknown* source) {
    if (list_.titles.MustFollow()) {
        list_.conductor.Tell(Conductor::Fact::News, source, [this] {
            list_.titles.Follow();
            return S_OK;
        });
        return;
    }
    list_.conductor.Tell(Conductor::Fact::BreakDue, source, [this, shown = ComPtr<IUnknown>(source)] {
        list_.breaks.StartDueBreaks(shown.Get());
        return S_OK;
    });
}

void CCoZPlaylist::ResumeAfterPause_I() {
    const auto goOn = [this] {
        ApiHold api(list_.locks, "ResumeAfterPause_I");    // or the next item's first frame might still find the pause
        if (!IsPauseOver()) return S_OK;
        FinishPause(list_.play.PlayPendingNext() == PLAYLIST_E_END ? eZS_Stopped : eZS_Running);
        if (api) list_.titles.FollowPause();
        return S_OK;
    };
    if (list_.play.IsHeldUp())    // by a step that has begun just now
        list_.conductor.TellOnly(Conductor::Fact::PauseOver, nullptr, goOn);
    else
        list_.conductor.Tell(Conductor::Fact::PauseOver, nullptr, goOn);
}

// ---- Formats ----

// The item on air gets a new output format at once, the others when they are started.
bool CCoZPlaylist::OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) {
    const Item shown = list_.IsPlaying() ? list_.GetPlayingItem() : list_.items.Background();
    if (shown && type == eZFT_Convert) shown->FormatVideoSet(type, &props);
    return true;
}

bool CCoZPlaylist::OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) {
    const Item shown = list_.IsPlaying() ? list_.GetPlayingItem() : list_.items.Background();
    if (shown && type == eZFT_Convert) shown->FormatAudioSet(type, &props);
    return true;
}

// ---- Properties ----

ComPtr<IUnknown> CCoZPlaylist::GetPropsRedirect(PropsPeer peer) {
    auto identity = [](const Item& item) { return item ? ComPtr<IUnknown>(item->Identity()) : ComPtr<IUnknown>(); };
    switch (peer) {
        case PropsPeer::Preview:
            return preview_.Get();
        case PropsPeer::CurrentItem:
            return identity(list_.items.Current());
        case PropsPeer::NextItem:
            return identity(list_.items.Next());
        case PropsPeer::BackgroundItem:
            return identity(list_.items.Background());
        default:
            return nullptr;
    }
}

HRESULT CCoZPlaylist::PropsGet(const char16_t* name, BSTR* value) {
    return ComCall([&] {
        const std::string path = ToUtf8(name);
        // The list has no server process: it answers with that of its current or next item.
        const bool isNext = EqualNoCase(path, "object::zserver_pid.next");
        if (isNext || EqualNoCase(path, "object::zserver_pid") || EqualNoCase(path, "object::zserver_pid.loop")) {
            const Item item = isNext ? list_.items.Next() : list_.items.Current();
            if (item && value) return item->PropsGet(isNext ? u"object::zserver_pid" : name, value);
        }
        return IZPropsImpl::PropsGet(name, value);
    });
}

HRESULT CCoZPlaylist::PropsSet(const char16_t* name, const char16_t* value) {
    LoadFilter(name, value);
    return ComCall([&] {
        const bool namesTarget = value && NamesOption(ToUtf8(name), list_options::kBackground, "object");
        if (!namesTarget) return IZPropsImpl::PropsSet(name, value);
        return IZPropsImpl::PropsSet(name, BStr(WholePath(ToUtf8(value))));
    });
}

HRESULT CCoZPlaylist::OnPropsSet(std::string_view path, std::string_view value) {
    ExternalAudio().OnPropsSet(path, ListState() > eZS_Stopped);
    if (NamesOption(path, output_options::kInternalReceiver)) {
        SetInternalReceiver(ReadOption(Tree(), output_options::kInternalReceiver));
    } else if (EqualNoCase(path, "object::scale_type")) {
        ApplyScaleType();
    } else if (NamesOption(path, output_options::kExternalAccess, "object") && ListState() >= eZS_Stopped) {
        OfferName();
    } else if (EqualNoCase(path, "rate_control")) {
        SenderWake_I();    // a frame may wait under the mode before
    }
    if (path.empty()) preview_.SetOptions(Tree());
    return preview_.SetOption(path, value).value_or(S_OK);
}

void CCoZPlaylist::ApplyScaleType() {
    Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
    VideoPropsFromNode(Tree().GetPropsNode("object"), &correction, true);
    FormatVideoSet(eZFT_Override, &correction);
}

// ---- Documents ----

HRESULT CCoZPlaylist::PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                    const XMLParse::XMLNodePtr& params) {
    const HRESULT hr = SaveContent(document, basePath, params);
    NumberObjects(document);
    return hr;
}

HRESULT CCoZPlaylist::SaveContent(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                  const XMLParse::XMLNodePtr& params) {
    std::string path;
    {
        Hold hold(nameLock_);
        path = documentPath_;
    }
    if (GetNodeAttribute(params, "relative_path", false)) path = MakeRelativePathText(basePath, path);
    SaveFileNode(document, Tree(), path);
    SaveFormats(document, Formats());
    SaveAudioSettings(document);
    // What a client sets on an item is the item's, also if that is a list. Only a list by itself repeats as such.
    const bool isItem = GetInternalReceiver() != 0;
    if (isItem || GetNodeAttribute(params, kAsItem, false)) {
        SetNodeAttribute(document, list_options::kLoop.path, isItem && ReadOption(Tree(), list_options::kLoop));
        for (const auto& edge : {list_options::kIn, list_options::kOut})
            SetNodeAttribute(document, edge.path, ReadOption(Tree(), edge));
        for (std::string_view name : kSavedOptions) SetNodeAttribute(document, name, Tree().Get(name, ""));
        SaveOptions(document, Tree());
    }
    HRESULT copied = S_OK;
    if (const HRESULT hr = list_.document.SavePlaylistItems(document, params, &copied); FAILED(hr)) {
        document->XMLNodeClearAttributes();
        return hr;
    }
    return copied;
}

// The list takes the document's name, under which its old items are then removed, and its settings in the same step.
HRESULT CCoZPlaylist::BeginLoad(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem,
                                ListContent* replacing) {
    if (replacing) list_.editor.RemoveDistant();
    ApiHold api(list_.locks, "PersistLoad");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const std::string saved = MakeAbsolutePathText(basePath, GetNodeAttribute(document, "path", ""));
    if (const std::string& path = saved.empty() ? basePath : saved; !path.empty()) SetListName(path);
    if (!replacing) return S_OK;
    if (HRESULT hr = replacing->ReplaceList(); FAILED(hr)) return hr;
    CallToTheEnd([&] { return LoadSettings(document, basePath, isItem); });
    return S_OK;
}

HRESULT CCoZPlaylist::PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                    const XMLParse::XMLNodePtr& params) {
    return LoadContent(document, basePath, params, ItemLoading(document));
}

HRESULT CCoZPlaylist::LoadContent(const XMLParse::XMLNodePtr& loaded, const std::string& basePath,
                                  const XMLParse::XMLNodePtr& params, const ItemLoading& whole) {
    const XMLParse::XMLNodePtr document = LoadPlayoutDocument(loaded);
    // All that takes time or may fail comes first: what is on air stays there meanwhile.
    const bool onlyAdds = GetNodeAttribute(params, "add", false);
    params->RemoveAttribute("add");    // the lists inside it come whole
    ListContent content(list_, whole);
    if (HRESULT hr = content.Read(document, params, onlyAdds); FAILED(hr)) return hr;
    if (document != loaded && !content.HasItems()) return E_INVALIDARG;
    // From here on the old list goes, so the new one has to come.
    const bool isItem = GetInternalReceiver() != 0 || GetNodeAttribute(params, kAsItem, false);
    const HRESULT begun =
        CallToTheEnd([&] { return BeginLoad(document, basePath, isItem, onlyAdds ? nullptr : &content); });
    if (FAILED(begun)) return begun;
    const HRESULT put = content.PutIntoList();
    const XMLParse::XMLNodePtr tasks = GetNode(document, "schedule");
    if (FAILED(put) || !tasks) return put;
    const HRESULT scheduled = CallToTheEnd([&] { return list_.document.SchedulerLoadTask(tasks, params, onlyAdds); });
    return scheduled == S_OK ? put : scheduled;
}

HRESULT CCoZPlaylist::LoadSettings(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem) {
    // In a list's document it is a "playlist"; its own, of which copies are made, has the name of any other.
    const bool isOfNested = document->IsNamed("playlist") || NodeAttributeExists(document, list_options::kLoop.path);
    if (isItem && isOfNested) {
        LoadOptions(document, Tree());
        WriteOption(Tree(), list_options::kLoop, GetNodeAttribute(document, list_options::kLoop.path, false));
        for (const auto& edge : {list_options::kIn, list_options::kOut})
            WriteOption(Tree(), edge, GetNodeAttribute(document, edge.path, 0.0));
        for (std::string_view name : kSavedOptions)
            if (std::string value; document->GetAttribute(name, &value)) Tree().Set(name, value);
    }
    LoadInputFormats(document, Formats());
    if (std::string scaleType; document->GetAttribute("scale_type", &scaleType))
        Tree().Set("object::scale_type", scaleType);
    ApplyScaleType();
    LoadAudioSettings(document);
    MergeAttributes(document, Tree().GetPropsNode("file"), eZUT_Update);
    if (!basePath.empty() && ReadOption(Tree(), output_options::kChecksums, "object"))
        WriteOption(Tree(), output_options::kChecksumPath, basePath, "object");
    else
        Tree().GetPropsNode("object")->RemoveAttribute(output_options::kChecksumPath.path);
    return S_OK;
}

}    // namespace nolvaret
