// The class that clients make: a list of items that plays as one stream of frames. Start here; PlaylistParts.h has what
// it is made of.
#pragma once
#include "fileobject/IZFileImpl_TC.h"
#include "fileobject/IZObjectImpl.h"
#include "fileobject/OwnFilm.h"
#include "fileobject/PlayPhase.h"
#include "framework/IPersistStreamImpl.h"
#include "framework/IZPreviewRedir.h"
#include "framework/IZPropsImpl.h"
#include "playlist/AllLists.h"
#include "playlist/IZPlaylistImpl2.h"
#include "playlist/IZSchedulerImpl.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

class ListContent;
struct ItemLoading;

// Any thread may call, also from inside the list's own events and frames. ListLocks.h has the order of its locks.
//
// As the inner object of an item it plays inside another list, its container: then its frames go there, and the
// container is notified of its changes.
class CCoZPlaylist final
    : public ComObject<CCoZPlaylist, IZPropsImpl, PlaylistOutput, IZObjectImpl, IPersistStreamImpl,
                       IProvideClassInfoImpl, IZPlaylistImpl2, IZSchedulerImpl, IZContainerItem_I, IZContainer_I,
                       IZFileImpl_TC, IZPreviewRedir, IZPlayPhase_I, IZOwnFilm_I, IZFilmPlayer_I, ListOwner> {
public:
    using Exposes =
        Interfaces<IZProps, IZPersist, IZObject, IZFormat, IZPlugins, IZFile, IZPlaylist, IZScheduler, IZPacker_I,
                   IZObject_I, IZReceiver_I, IZSender_I, IConnectionPointContainer, IProvideClassInfo, IZPreview,
                   IZPlugins_I, IZContainer_I, IZContainerItem_I, IZSource, IZShowing_I, IZAudio, IZAudio_I,
                   IZPlayPhase_I, IZOwnFilm_I, IZFilmPlayer_I, IZFilmTimecodes_I>;

    CCoZPlaylist();

    // ---- IZObject ----
    HRESULT ObjectStart(IUnknown* peer) override;
    HRESULT ObjectClose() override;
    HRESULT ObjectStateGet(eZState* state) override { return FileStateGet(state, nullptr); }

    // ---- IZFile, of the list as a whole ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    HRESULT FilePlayStart() override;
    HRESULT FilePlayPause(double seconds) override;
    HRESULT FilePlayStop(double seconds) override;
    HRESULT FileStateGet(eZState* state, double* remaining) override;
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FilePosGet(double* position) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;
    HRESULT FileRateSet(double rate) override;
    HRESULT FileRateGet(double* rate) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;

    // ---- IZPlayPhase_I: a list has no stretches of its own ----
    HRESULT PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) override;

    // ---- IZOwnFilm_I, IZFilmPlayer_I ----
    FilmState FilmState_I() override;
    FilmSupply FilmSupply_I() override { return FilmSupply::Comes; }
    std::string FilmName_I(FilmTarget) override;
    void FilmPrepare_I(const std::function<bool()>&) override {}
    HRESULT FilmRest_I() override { return Close(false); }
    HRESULT FilmResume_I(int32_t) override { return S_FALSE; }    // its items do that
    bool NewsAreOver_I(int64_t) override { return false; }        // the same
    void NewsEnd_I() override {}                                  // it has a position and a state of its own
    void FilmLeft_I(int32_t isOver) override;
    void FilmReturns_I() override;
    HRESULT NewsFirst_I(double) override { return S_FALSE; }
    std::map<std::string, HRESULT> FilmLacks_I() override { return {}; }    // it tells of its own items
    HRESULT FilmNext_I(bool) override;
    void NextPrepare_I(const std::function<bool()>&) override {}
    HRESULT FilmFadesOut_I() override;
    HRESULT FilmLeavesHere_I(int64_t time) override;
    void FilmStands_I() override;
    HRESULT FilmGoBack_I(double) override;    // of what interrupts an item; else the list has a position
    HRESULT FilmBegins_I(IUnknown* source, int32_t isAnew) override;
    void FilmOpened_I(IUnknown* source) override;
    HRESULT FilmEnds_I(IUnknown* source, int32_t repeats) override;
    HRESULT FilmRepeats_I(IUnknown* source) override;
    HRESULT FilmCanBeLeft_I(IUnknown* source) override;
    HRESULT FilmChanged_I(IUnknown* source) override;
    bool FilmIsSeen_I() override { return !list_.WaitsForItsTurn(); }
    bool FilmIsHeld_I() override { return ListState() == eZS_Paused; }

    // ---- IZPacker_I ----
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;

    // ---- IZProps ----
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;

    // ---- IZContainer_I: from its items, which pass it on to our own container ----
    HRESULT ItemChanged_I(IUnknown* item) override;
    HRESULT ItemPosSet_I(IUnknown* item, double position, double preroll) override;
    HRESULT ItemSkipped_I(IUnknown* item) override;
    HRESULT ItemRateChanged_I(IUnknown* item, double rate) override;
    HRESULT ItemPlay_I(IUnknown* item, bool byClock) override;
    HRESULT NewsSet_I(IUnknown* item, const char16_t* path, const char16_t* params) override;
    HRESULT ContainerGet_I(IZContainer_I** outer) override;
    bool IsClocked_I() override;
    void HeardTracksKeep_I(ComPtr<IZFFrame_I>* frame) override;
    HRESULT BreakUnneeded_I(IUnknown* item, int32_t hasLeft) override;
    bool PortNeeded_I(IUnknown* item, std::string_view target) override;

    // ---- IZContainerItem_I: from an item that plays this list ----
    HRESULT ContainerSet_I(IZContainer_I* container) override;
    HRESULT ContainerLeave_I(IZContainer_I* heir) override;
    HRESULT LengthsLearn_I(int32_t waits) override;
    void SetAsInnerPlaylist();

    // ---- Also for an item that plays this list, which is saved with it ----
    HRESULT SaveContent(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                        const XMLParse::XMLNodePtr& params);
    HRESULT LoadContent(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                        const XMLParse::XMLNodePtr& params, const ItemLoading& whole);

    // ---- One answer for all parts ----
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }
    PlaylistOutput& Output() override { return *this; }
    PlaylistParts& List() override { return list_; }
    eZState GetState() override { return IZObjectImpl::GetState(); }
    std::string ObjectName() override { return IZObjectImpl::ObjectName(); }
    double PlaybackRate() override { return list_.speed.Rate(); }
    HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object,
                      bool sync) override {
        return IZObjectImpl::FireEvent(channel, event, param, object, sync);
    }

private:
    void FinalRelease() override;
    void OwnersGone() override {
        EndDeliveries_I();
        Transition().TransitionRelease();
    }
    void InitFormats();

    // ---- Start and close ----
    HRESULT ObjectStartBody(IUnknown* peer) override;
    HRESULT Close(bool pluginsLeave);
    HRESULT CloseInStep(bool pluginsLeave);
    void ObjectCloseBody(bool pluginsLeave) override;

    // ---- For the parts of the list ----
    eZState ListState() override { return IZObjectImpl::GetState(); }
    void SetListState(eZState state) override {
        IZObjectImpl::SetState(state);
        list_.items.SetPlaying(state > eZS_Stopped);
        if (state > eZS_Closed) list_.conductor.Watch();
    }
    std::string ListName() override;
    void SetListName(const std::string& path) override;
    void FireListEvent(std::string_view channel, std::string_view event, std::string_view param,
                       IUnknown* object) override {
        FireEvent(channel, event, param, object, eventSync_.Get());
    }
    void NotifyContainer_I() override;
    void CallContainer(std::function<void(IZContainer_I&)> call);    // when the locks are free
    void MoveContainer(std::function<void(IZContainer_I&)> call);
    bool IsInStep() override { return list_.locks.IsInStep(); }

    // ---- From the output, on the delivering thread ----
    bool IsBackgroundItem(IUnknown* source) override { return IsCurrentItem(list_.items.Background(), source); }
    bool IsOffAir(IUnknown* source);
    void AwaitSwitch(IUnknown* source) override;
    bool FadesOut(IUnknown* source) const { return source && fading_.Get() == QueryFor<IUnknown>(source); }
    HRESULT FindEnd(IUnknown* source, bool runsOn, Z_TIME* time, ListEnd* end) override;
    ListEnd CheckEnd(IUnknown* source, bool runsOn, Z_TIME* time);
    HRESULT OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) override;
    HRESULT EndFade();
    bool HoldAtEnd(IUnknown* source);
    bool PlaysOnBehindEnd(IUnknown* source) override;
    void OnOutgoingEnd(IUnknown* source) override;
    void OnStopOver() override { list_.play.GoOnAfterStop(); }
    bool UpdateBreakState(IUnknown* source, const Z_TIME& time) override {
        return list_.breaks.UpdateBreakState(source, time);
    }
    void OnItemHeld(IUnknown* source, const Z_TIME& time) override { list_.breaks.StandOn(source, time); }
    void StartDueBreaks(IUnknown* source) override;
    bool StandsAtEnd() override { return list_.play.StandsAtEnd(); }
    bool StandsBefore(IUnknown* source) override { return list_.play.StandsBefore(source); }
    bool IsPauseNeeded_I() override {
        return list_.play.IsNextOpening() || NestedList::IsHeldByOuter(list_) || list_.play.IsHeldUp();
    }
    bool IsMutedInPause(IUnknown* source) override {
        return PlaylistOutput::IsMutedInPause(source) || list_.play.IsSilentBehind(source);
    }
    void OnRepeated(IUnknown* source) override;
    void ResumeAfterPause_I() override;
    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame) override {
        return FadesOut(source) ? S_OK : list_.timecode.ApplyPlaylistTimecode(source, time, frame);
    }
    void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) override {
        IZObjectImpl::FireFrame(channel, frame, sync, data);
    }
    void SetLastFrame_I(IUnknown* frame) override { IZObjectImpl::SetLastFrame_I(frame); }
    // Only after a timed pause, which a client may have ended otherwise at this moment.
    void SetState(eZState state) override { ChangeState(eZS_Paused, state); }

    std::optional<int64_t> PlaceOf(IUnknown* source, int64_t frameTime) override;
    double TimecodeRate() override;
    HRESULT FileInOutSet_I(double in, double out) override;

    // ---- Formats, properties and documents ----
    bool OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) override;
    bool OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) override;
    ComPtr<IUnknown> PreviewObject() override { return preview_.Get(); }
    ComPtr<IUnknown> GetPropsRedirect(PropsPeer peer) override;
    HRESULT OnPropsSet(std::string_view path, std::string_view value) override;
    CoClass GetCoClass() override { return {CLSID_ZPlaylist, u"ZPlaylist"}; }
    HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;
    HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;
    HRESULT BeginLoad(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem,
                      ListContent* replacing);
    void ApplyScaleType();
    HRESULT LoadSettings(const XMLParse::XMLNodePtr& document, const std::string& basePath, bool isItem);

    PlaylistParts list_{*this, ObjectLock()};
    ContainerLink container_;
    Lock containerLock_;                                 // for changes of container_
    int holdingItems_ GUARDED_BY(containerLock_) = 0;    // the container's items that play this list
    std::atomic<bool> wasOffered_{false};                // to other lists, before it became one of them
    Bound<bool> eventSync_;

    CAutoObj<IUnknown> fading_;        // the last film's object, while it plays on in the transition out of this list
    CAutoObj<CCoZItem> fadingFeed_;    // the item in which that has stayed

    Lock nameLock_;
    std::string listName_ GUARDED_BY(nameLock_);        // for events of the list as a whole
    std::string documentPath_ GUARDED_BY(nameLock_);    // of the document that was loaded last
    const AllLists known_{Identity()};
};

// A list that plays inside an item.
HRESULT CreateZPlaylistInstance(IZObject** object);

}    // namespace nolvaret
