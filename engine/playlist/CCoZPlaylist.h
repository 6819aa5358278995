// The class that clients make: a list of items that plays as one stream of frames. Start here; PlaylistParts.h has what
// it is made of.
#pragma once
#include "fileobject/IZFileImpl_TC.h"
#include "fileobject/IZObjectImpl.h"
#include "framework/IPersistStreamImpl.h"
#include "framework/IZPreviewRedir.h"
#include "framework/IZPropsImpl.h"
#include "playlist/AllLists.h"
#include "playlist/IZFilmPlayerImpl.h"
#include "playlist/IZOwnFilmImpl.h"
#include "playlist/IZPlaylistImpl2.h"
#include "playlist/IZSchedulerImpl.h"
#include "playlist/ListOutput.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

// Any thread may call, also from inside the list's own events and frames. ListLocks.h has the order of its locks.
//
// As the inner object of an item it plays inside another list, its container: then its frames go there, and the
// container is notified of its changes.
class CCoZPlaylist final
    : public ComObject<CCoZPlaylist, IZPropsImpl, ListOutput, IZObjectImpl, IPersistStreamImpl, IProvideClassInfoImpl,
                       IZPlaylistImpl2, IZSchedulerImpl, IZContainerItem_I, IZContainer_I, IZFileImpl_TC,
                       IZPreviewRedir, IZOwnFilmImpl, IZFilmPlayerImpl, ListOwner> {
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

    // ---- IZOwnFilm_I ----
    std::string FilmName_I(FilmTarget) override { return list_.document.Path(); }
    HRESULT FilmRest_I() override { return Close(false); }
    HRESULT FilmFadesOut_I() override { return FadeOut(); }
    void FilmStands_I() override;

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
    void HeardTracksKeep_I(const void* leaving, ComPtr<IZFFrame_I>* frame) override;
    HRESULT BreakUnneeded_I(IUnknown* item, int32_t hasLeft) override;
    bool PortNeeded_I(IUnknown* item, std::string_view target) override;

    // ---- IZContainerItem_I: from an item that plays this list ----
    HRESULT ContainerSet_I(IZContainer_I* container) override;
    HRESULT ContainerLeave_I(IZContainer_I* heir) override;
    HRESULT LengthsLearn_I(int32_t waits) override;
    void SetAsInnerPlaylist();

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
    void FireListEvent(std::string_view channel, std::string_view event, std::string_view param,
                       IUnknown* object) override {
        FireEvent(channel, event, param, object, eventSync_.Get());
    }
    bool IsInStep() override { return list_.locks.IsInStep(); }

    // ---- From the output ----
    void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) override {
        IZObjectImpl::FireFrame(channel, frame, sync, data);
    }
    void SetLastFrame_I(IUnknown* frame) override { IZObjectImpl::SetLastFrame_I(frame); }
    // Only after a timed pause, which a client may have ended otherwise at this moment.
    void SetState(eZState state) override { ChangeState(eZS_Paused, state); }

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
    void ApplyScaleType() override;

    PlaylistParts list_{*this, ObjectLock()};
    std::atomic<bool> wasOffered_{false};    // to other lists, before it became one of them
    Bound<bool> eventSync_;

    const AllLists known_{Identity()};
};

// A list that plays inside an item.
HRESULT CreateZPlaylistInstance(IZObject** object);

}    // namespace nolvaret
