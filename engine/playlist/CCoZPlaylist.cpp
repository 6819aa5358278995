/*
 * Turns a whole list of items into one object that plays like a single file. The functions here
 * are thin: they refuse arguments that can't be used and hand the work to the parts of list_,
 * which share the list's state. What is decided here is the order of starting and closing, under
 * the lock in list_.locks, and the change between a list of its own and one nested in an item.
 * Calls from items come in through the functions ending in _I, and some of them go on outward to
 * list_.outer.
 */
#include "playlist/CCoZPlaylist.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>

#include "audio/AudioOptions.h"
#include "audio/ZExtAudioImpl.h"
#include "exchange/ExchangeOptions.h"
#include "exchange/RateControl.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "formats/FormatNodes.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "framework/PreviewOptions.h"
#include "framework/StoredOptions.h"
#include "framework/UsageRecords.h"
#include "output/OutputOptions.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "playlist/ListOptions.h"
#include "transitions/OverlayOptions.h"
#include "video/PictureOptions.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

using enum OptionNode;
using namespace player_options;

// The properties that a playlist sets up in its tree. An entry in braces names its node itself,
// File or Root; the others bring theirs with the option.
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

}    // namespace

// The order matters: the options must be in the tree before anything reads them or binds to it.
CCoZPlaylist::CCoZPlaylist() {
    InitProps(kPlaylistProps);
    Tree().GetPropsNode("file");
    SetUpOptions(Tree(), kOptions, kPlaylistKey);
    // One of kOptions itself, so it can be read only after SetUpOptions.
    const std::string name = ReadOption(Tree(), list_options::kDefaultName, "object");
    ObjectNameSet(BStr(name));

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

// The formats are worked out from the tree and then set as eZFT_Convert, the type that is also
// passed on to the item on air.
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
        // ObjectCloseBody passes true here for a nested list, whose entries then outlive
        // ObjectClose. Now nobody can open it again, so false is passed whatever the list was.
        if (list_.items.Count() > 0)
            list_.editor.PlaylistClose(false, true);    // one that played inside an item has kept them
        SenderClose_I();
        preview_.Release();
        return hr;
    });
    // A call of its own, after the closing, so that a failure to report can't disturb that.
    ComCall([] { return ReportAnalyticsEvent("playlist_destroyed", {}, "Feature"); });
}

// Makes a list that is set up as a nested one from the beginning. On success the caller owns the
// reference; on failure *object stays null.
HRESULT CreateZPlaylistInstance(IZObject** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return ComCall([&] {
        ComPtr<CCoZPlaylist> list = MakeObject<CCoZPlaylist>();
        // This also turns external access off. ContainerSet_I, when it comes, therefore notes
        // false in wasOffered_, and leaving the item doesn't turn access on, unless somebody has
        // set it in between.
        list->SetAsInnerPlaylist();
        *object = list.Detach();
        return S_OK;
    });
}

// ---- Start and close ----

HRESULT CCoZPlaylist::ObjectStart(IUnknown* peer) {
    return ComCall([&] {
        // The background is opened before the lock is taken, so that other calls needn't wait for
        // a slow one. Only PutInPlace, which changes the list, is done under the lock.
        list_.background.Open();
        list_.background.WaitAWhile();
        ApiHold api(list_.locks, "ObjectStart");
        if (!api) return Z_E_LOCK_GIVEN_UP;
        list_.background.PutInPlace();
        const HRESULT hr = ObjectStart_I(peer);
        // What had been opened before the failure is closed again. The plug-ins stay if the list
        // feeds another one.
        if (FAILED(hr)) Close(!FeedsList());
        list_.background.ReplaceStandIn();
        return hr;
    });
}

HRESULT CCoZPlaylist::ObjectStartBody(IUnknown* peer) {
    OpenOutput(peer, "ZFile");
    ExternalAudio().Start();      // first, so that every frame has its channels
    SetListState(eZS_Stopped);    // or the background's first frame would count as one of a closed list
    // InitCur can call handlers of the client, and these may call back into this list. That is why
    // the state is read anew below instead of being assumed.
    list_.starter.InitCur(list_.items.Current());
    if (ListState() == eZS_Stopped) {    // else a handler has closed the list, and may have started it anew
        list_.starter.InitNext(list_.items.Next());
        list_.breaks.Prepare();
        list_.play.PlaylistStop();
    }
    // A list that a handler has closed and started anew passes, as its state is no longer
    // eZS_Closed. One that is still closed gets no preview and reports E_ABORT.
    if (ListState() == eZS_Closed) return E_ABORT;
    preview_.Connect(Identity(), *this, Tree());
    return S_OK;
}

HRESULT CCoZPlaylist::ObjectClose() {
    // In a call of its own, whose result is dropped: whatever happens to the late openings, the
    // list is closed.
    ComCall([this] {
        EndLateOpenings(Identity());
        return S_OK;
    });
    return Close(true);
}

// Closes at once if it gets the lock. Otherwise it does what can be done without it, leaves the
// rest to the next step and returns S_OK, so the list may still be open for a moment afterwards.
HRESULT CCoZPlaylist::Close(bool pluginsLeave) {
    const auto begin = std::chrono::steady_clock::now();
    // Both are read before anything is closed, and are used again at the end, when closing may
    // have changed the answers.
    const bool isNested = GetInternalReceiver() > 0, isOutside = !list_.locks.IsInAnyStep();
    const HRESULT hr = ComCall([&] {
        // These two come before the lock is asked for, so they take effect even if it isn't given.
        Events().StopEventThread();
        list_.play.EndStarts();
        // The list around this one may need it for a step, which mustn't wait for a client that keeps a frame.
        if (pluginsLeave && isOutside && isNested && IsKeptByClient(Identity())) PluginsRemove(nullptr);
        ApiHold api(list_.locks, "ObjectClose", true);
        // Another thread is in a step, and waits for this one or for a client that doesn't return.
        if (!api) {
            EndDeliveries_I();
            if (pluginsLeave) PluginsRemove(nullptr);
            // pluginsLeave is captured by value, because this function may have returned long
            // before the closing runs.
            list_.locks.LeaveToNextStep([this, pluginsLeave] { return CloseInStep(pluginsLeave); });
            // The hold does nothing itself. It makes sure that there is a next step, in which the
            // closing left above can run, even if no client calls again.
            list_.Later({}, [this] { const ApiHold next(list_.locks, "ObjectClose"); });
            return S_OK;
        }
        return CloseInStep(pluginsLeave);
    });
    // Only for a call from outside of all steps on a list that isn't nested: waiting within a step
    // would keep the lock from the very clients it waits for.
    if (isOutside && !isNested) AwaitOwnClients(Identity(), begin);    // the client may let go what its callback needs
    return hr;
}

// The one way to close under the lock, whether at once or later. The scope lasts until
// ObjectClose_I has returned.
HRESULT CCoZPlaylist::CloseInStep(bool pluginsLeave) {
    const ClosingScope closing({ComPtr<IUnknown>(Identity())});
    return ObjectClose_I(pluginsLeave);
}

void CCoZPlaylist::ObjectCloseBody(bool pluginsLeave) {
    list_.titles.Leave();    // first: their generator goes with the plug-ins
    CloseOutput(pluginsLeave);
    // The first argument is true for a nested list, which keeps its entries so that its item can
    // open it again.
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
        // The caller gets a string of its own and has to free it. A null pointer is no error.
        if (path) *path = BStr(list_.document.Path()).Detach();
        return S_OK;
    });
}

HRESULT CCoZPlaylist::FilePlayStart() {
    return ComCall([&] { return list_.play.Start(); });
}

HRESULT CCoZPlaylist::FilePlayPause(double seconds) {
    // NaN has to be stopped here: each comparison with it is false, so it would slip through later
    // checks of a range.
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

// A break is reported as a state of its own, but `remaining` goes by the state of the list: the
// rest of a pause, the time to a timed stop, or 0. So the two can belong to different states.
HRESULT CCoZPlaylist::FileStateGet(eZState* state, double* remaining) {
    const eZState now = ListState();
    const Item current = list_.IsPlaying() ? list_.items.Current() : nullptr;
    if (state) *state = current && current->IsInBreak() ? eZS_Break : now;
    if (remaining) *remaining = now == eZS_Paused ? GetPauseRemaining() : now == eZS_Stopped ? TimedStopGet_I() : 0;
    return S_OK;
}

// Only the position goes on to the list; preroll is just checked.
HRESULT CCoZPlaylist::FilePosSet(double position, double preroll) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    return ComCall([&] { return list_.position.FilePosSet(position); });
}

HRESULT CCoZPlaylist::FilePosGet(double* position) {
    return ComCall([&] { return list_.position.FilePosGet(position); });
}

HRESULT CCoZPlaylist::FileInOutSet_I(double in, double out) { return list_.position.SetMarks(in, out); }

// The marks are returned as they are stored, while the duration is worked out by list_.position,
// and only if it is asked for.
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

// Of a stopped list that of the film to come: what comes in is the background.
double CCoZPlaylist::TimecodeRate() {
    const Item current = ListState() <= eZS_Stopped ? list_.items.Current() : Item();
    // A rate of 0 means that it isn't known, or that there is no such item. With 25 in the current
    // item the answer is 25, with 0 it is the rate of the input format.
    const double own = current ? current->Range().inputRate : 0;
    return own > 0 ? own : Formats().GetVideo(eZFT_Input).dblRate;
}

HRESULT CCoZPlaylist::FileRateGet(double* rate) {
    if (!rate) return E_POINTER;
    *rate = PlaybackRate();
    return S_OK;
}

// Goes from the list to the item to its break: the offset in the list gives an item and a time in
// it, and that time gives either a break or a place in the item's own film.
HRESULT CCoZPlaylist::FileFrameGet(double position, double preroll, IZFrame** frame) {
    return ComCall([&] {
        ComPtr<IZItem> found;
        double time = 0;
        if (HRESULT hr = PlaylistGetByOffset(position, nullptr, &time, nullptr, found.Put()); FAILED(hr)) return hr;
        // PlaylistGetByOffset has succeeded, so `found` is an entry of this list and can be taken
        // for a CCoZItem without a check.
        const Item owner = CCoZItem::Of(found.Get());
        // At least 1 unit, so that a time of 0 is looked up just inside the item and not on its
        // edge.
        const BreakList::PlayPoint point =
            owner->Breaks().MapPlayPosToBreak(std::max<int64_t>(ToRefTime(time), 1), true);
        const Item item = point.item ? point.item : owner;
        // FileFrameGet of an item counts from the start of the file, the place found counts from
        // the in point. With an in point of 10 s and a place 5 s into the item, the frame at 15 s
        // is wanted. If a break plays there, its own in point is added to the time within the
        // break.
        const int64_t in = item->IsPlaylistItem() ? 0 : item->Range().in;    // a list adds its own
        return item->FileFrameGet(ToSeconds(in + (point.item ? point.inBreak : point.inItem)), preroll, frame);
    });
}

// ---- From the items ----

HRESULT CCoZPlaylist::ItemChanged_I(IUnknown* item) {
    return ComCall([&] { return list_.calls.FollowChange(item); });
}

// Unlike an item, which answers its breaks with S_FALSE, the list does act on a skip.
HRESULT CCoZPlaylist::ItemSkipped_I(IUnknown* item) {
    return ComCall([&] { return list_.calls.FollowSkip(item); });
}

HRESULT CCoZPlaylist::ItemPosSet_I(IUnknown* item, double position, double preroll) {
    return ComCall([&] { return list_.calls.SendTo(item, position, preroll); });
}

// An item refuses this to its breaks with PLAYLIST_E_NOT_ALONE; here the list takes part in the
// change.
HRESULT CCoZPlaylist::ItemRateChanged_I(IUnknown* item, double rate) {
    return ComCall([&] { return list_.speed.FollowItem(item, rate); });
}

HRESULT CCoZPlaylist::ItemPlay_I(IUnknown* item, bool byClock) {
    return ComCall([&] { return list_.calls.Play(item, byClock); });
}

HRESULT CCoZPlaylist::NewsSet_I(IUnknown* item, const char16_t* path, const char16_t* params) {
    return ComCall([&] { return list_.calls.GiveNews(item, path, params); });
}

// The caller gets a reference to release, or null if the list isn't nested. It is S_OK in both
// cases, so the pointer has to be checked.
HRESULT CCoZPlaylist::ContainerGet_I(IZContainer_I** outer) {
    *outer = list_.outer.Get().Detach();
    return S_OK;
}

// A nested list passes the question outward, and the outermost one answers from its own
// properties.
bool CCoZPlaylist::IsClocked_I() {
    const ComPtr<IZContainer_I> container = list_.outer.Get();
    return container ? container->IsClocked_I() : RateControl::SetsPace(Tree());
}

// The list's own tracks come first; the container then gets the same frame, with whatever has been
// put into it here.
void CCoZPlaylist::HeardTracksKeep_I(const void* leaving, ComPtr<IZFFrame_I>* frame) {
    KeepHeardTracks(leaving, frame);
    if (ComPtr<IZContainer_I> container = list_.outer.Get()) container->HeardTracksKeep_I(leaving, frame);
}

HRESULT CCoZPlaylist::BreakUnneeded_I(IUnknown* item, int32_t hasLeft) {
    return ComCall([&] {
        list_.closer.Deactivate(CCoZItem::Of(item), hasLeft);
        return S_OK;
    });
}

bool CCoZPlaylist::PortNeeded_I(IUnknown* item, std::string_view target) {
    if (list_.ports.TakePort(item, target)) return true;
    const ComPtr<IZContainer_I> container = list_.outer.Get();
    // Asks on behalf of this list, not of the item: the container holds the list and doesn't know
    // its entries.
    return container && container->PortNeeded_I(Identity(), target);
}

// ---- From an item that plays this list ----

HRESULT CCoZPlaylist::ContainerSet_I(IZContainer_I* container) {
    return ComCall([&] {
        // Any success but S_OK also ends here, and the caller sees S_OK. The setup below mustn't
        // run twice: the second time wasOffered_ would read the false that SetAsInnerPlaylist has
        // written.
        if (const HRESULT hr = list_.outer.Join(container); hr != S_OK) return FAILED(hr) ? hr : S_OK;
        // Must come before SetAsInnerPlaylist, which overwrites this option.
        wasOffered_ = ReadOption(Tree(), output_options::kExternalAccess, "object");
        SetAsInnerPlaylist();
        return S_OK;
    });
}

HRESULT CCoZPlaylist::ContainerLeave_I(IZContainer_I* heir) {
    return ComCall([&] {
        // With an heir the list remains nested, so its settings stay. They are taken back only
        // when Leave returns S_OK and nobody takes over.
        if (const HRESULT hr = list_.outer.Leave(heir); hr != S_OK || heir) return hr;
        WriteOption(Tree(), output_options::kInternalReceiver, 0);
        // Only external access is given back here. Looping, the removal of played items, the
        // background and the preview stay as SetAsInnerPlaylist left them.
        if (wasOffered_) WriteOption(Tree(), output_options::kExternalAccess, true, "object");
        SetInternalReceiver(0);
        ReadersFlush_I();
        return S_OK;
    });
}

HRESULT CCoZPlaylist::LengthsLearn_I(int32_t waits) {
    return ComCall([&] {
        // INT64_MAX sets no end, so the whole list is covered.
        list_.position.LearnLengthsTo(INT64_MAX, waits);
        return S_OK;
    });
}

// Preview, background, looping and the removal of played items are left to the outer list.
void CCoZPlaylist::SetAsInnerPlaylist() {
    // The option and the number behind GetInternalReceiver are set together, here as in
    // ContainerLeave_I. Closing goes by that number when it decides whether the entries are kept.
    WriteOption(Tree(), output_options::kInternalReceiver, 1);
    SetInternalReceiver(1);
    WriteOption(Tree(), list_options::kDynamic, false);
    WriteOption(Tree(), list_options::kLoop, false);
    WriteOption(Tree(), output_options::kExternalAccess, false, "object");
    // Disconnected first, as that needs the preview object which Release lets go.
    preview_.Disconnect(*this);
    preview_.Release();
    StopOutputThread();
    if (list_.items.Background()) list_.editor.SetBackground(nullptr, {});
}

// ---- From the output ----

void CCoZPlaylist::FilmStands_I() {
    RepeatLastFrame();
    // The inner object is named, since an item plays nothing itself. With no item playing, the
    // frame is repeated without a report.
    if (const Item playing = list_.GetPlayingItem()) OnRepeated(playing->InnerObject().Get());
}

// ---- Formats ----

// The item on air gets a new output format at once, the others when they are started.
bool CCoZPlaylist::OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) {
    // Without a playing item the background is what is on air. It may be missing too, hence the
    // check below.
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
    // An empty item gives a null pointer, so a list without a current, next or background item
    // simply has no object to redirect to.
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
            // The next item is asked for the name without ".next", because for itself it is the
            // current one: "object::zserver_pid.next" becomes "object::zserver_pid". The name with
            // ".loop" is passed unchanged. If there is no such item, the list's own property is
            // read.
            if (item && value) return item->PropsGet(isNext ? u"object::zserver_pid" : name, value);
        }
        return IZPropsImpl::PropsGet(name, value);
    });
}

HRESULT CCoZPlaylist::PropsSet(const char16_t* name, const char16_t* value) {
    LoadFilter(name, value);
    return ComCall([&] {
        // The background is given as a path, and is completed before it is stored, so what
        // PropsGet returns can differ from what was set. A null value is passed on as it is.
        const bool namesTarget = value && NamesOption(ToUtf8(name), list_options::kBackground, "object");
        if (!namesTarget) return IZPropsImpl::PropsSet(name, value);
        return IZPropsImpl::PropsSet(name, BStr(WholePath(ToUtf8(value))));
    });
}

// Brings the running parts in line with a property that has been set. An empty path stands for the
// whole tree, so the preview then reads all its options again.
HRESULT CCoZPlaylist::OnPropsSet(std::string_view path, std::string_view value) {
    ExternalAudio().OnPropsSet(path, ListState() > eZS_Stopped);
    if (NamesOption(path, output_options::kInternalReceiver)) {
        SetInternalReceiver(ReadOption(Tree(), output_options::kInternalReceiver));
    } else if (EqualNoCase(path, "object::scale_type")) {
        ApplyScaleType();
    } else if (NamesOption(path, output_options::kExternalAccess, "object") && ListState() >= eZS_Stopped) {
        OfferName();
    }
    if (path.empty()) preview_.SetOptions(Tree());
    // No value means that the option isn't one of the preview's, which is no failure.
    return preview_.SetOption(path, value).value_or(S_OK);
}

void CCoZPlaylist::ApplyScaleType() {
    // Starts from the present override, so that what the node "object" doesn't set is kept.
    Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
    VideoPropsFromNode(Tree().GetPropsNode("object"), &correction, true);
    FormatVideoSet(eZFT_Override, &correction);
}

// ---- Documents ----

HRESULT CCoZPlaylist::PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                    const XMLParse::XMLNodePtr& params) {
    const HRESULT hr = list_.document.Save(document, basePath, params);
    // Works on the elements that Save has put into the document, so it has to come after it. It
    // runs after a failure too, but the result returned is that of Save.
    NumberObjects(document);
    return hr;
}

HRESULT CCoZPlaylist::PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                                    const XMLParse::XMLNodePtr& params) {
    // Each load has an ItemLoading of its own, which lasts for this call. It gathers the commands
    // whose target is another item, as that one may not have been loaded yet.
    return list_.document.Load(document, basePath, params, ItemLoading(document));
}

}    // namespace nolvaret
