// An entry of a playlist. Start here for what a client can do with one; CCoZPlaylist.h has the list.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>

#include "fileobject/OwnFilm.h"
#include "fileobject/PlayPhase.h"
#include "foundation/AutoObj.h"
#include "foundation/LockGivenUp.h"
#include "framework/IPersistStreamImpl.h"
#include "framework/IZPreviewRedir.h"
#include "framework/IZPropsImpl.h"
#include "playlist/ContainerLink.h"
#include "playlist/EntryTimes.h"
#include "playlist/IZBreaksImpl.h"
#include "playlist/IZDeckControlRedir.h"
#include "playlist/ItemCommand.h"
#include "playlist/ItemForwards.h"
#include "playlist/ItemObject.h"
#include "playlist/ListOptions.h"
#include "playlist/LiveItemTime.h"
#include "readers/PlayRange.h"
#include "transitions/ThroughPicture.h"
#include "transitions/TransitionItem.h"

namespace nolvaret {

struct ItemLoading;

// An item plays nothing itself: it wraps the object that does, or, without one, a command. To that it adds what belongs
// to the entry: its own properties, its offset and index in the list, its in and out of a live source.
//
// Any thread may call.
class CCoZItem final
    : public ComObject<CCoZItem, IZItem, IZPropsImpl, ItemFormat, IZBreaksImpl, IZObject, ItemDevice, IZPreviewRedir,
                       ItemPlaylist, ItemAudio, ItemPlugins, IPersistStreamImpl, IProvideClassInfoImpl, IZContainer_I,
                       ItemConnectionPoints, IZDeckControlRedir, PlayRangeOwner, TransitionItem> {
public:
    using Exposes =
        Interfaces<IZItem, IZProps, IZFile, IZFormat, IZBreaks, IZObject, IZDevice, IZPreview, IZPlaylist, IZAudio,
                   IZPlugins, IZPersist, IZDeckControl, IZContainer_I, IConnectionPointContainer, IProvideClassInfo>;

    // Without an inner object it is a command. The container, the list or the item around this one, is not kept alive.
    CCoZItem(IUnknown* inner, IUnknown* container);

    // ---- IZItem: in a list, the list decides what happens ----
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    HRESULT FilePlayStart() override;
    HRESULT FilePlayPause(double seconds) override;
    HRESULT FilePlayStop(double seconds) override;
    HRESULT FileStateGet(eZState* state, double* remaining) override;
    HRESULT FilePosSet(double position, double preroll) override;
    HRESULT FilePosGet(double* position) override;
    HRESULT FileInOutSet(double in, double out) override;
    HRESULT FileInOutGet(double* in, double* out, double* duration) override;
    HRESULT FileRateSet(double rate) override;
    HRESULT FileRateGet(double* rate) override;
    HRESULT FileFrameGet(double position, double preroll, IZFrame** frame) override;
    HRESULT FilePosSetTC(const Z_TIMECODE* position) override;
    HRESULT FilePosGetTC(Z_TIMECODE* position) override;
    HRESULT FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) override;
    HRESULT FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) override;
    HRESULT FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) override;
    HRESULT ItemTypeGet(eZItemType* type) override;
    HRESULT ItemStartTimeSet(const Z_DATETIME* start, eZStartType type) override;
    HRESULT ItemTimesGet(Z_DATETIME* start, Z_DATETIME* stop, eZStartType* type) override;
    HRESULT ItemPlayTimeGet(double* seconds) override;
    HRESULT ItemCommandSet(const char16_t* command, const char16_t* param, IUnknown* target) override;
    HRESULT ItemCommandGet(BSTR* command, BSTR* param, IUnknown** target) override;
    HRESULT ItemInnerGet(IUnknown** object) override;
    HRESULT ItemCommandExecute(IUnknown* source) override;
    HRESULT ItemPosGet(double* listOffset, int32_t* index) override;

    // ---- IZObject: of the inner object ----
    HRESULT ObjectNameSet(const char16_t* name) override;
    HRESULT ObjectNameGet(BSTR* name) override;
    HRESULT ObjectStart(IUnknown* peer) override;
    HRESULT ObjectClose() override;
    HRESULT ObjectStateGet(eZState* state) override;
    HRESULT ObjectCallbackSet(IZCallback* callback, int64_t userData) override;
    HRESULT ObjectCallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) override;
    HRESULT ObjectCommandExecute(const char16_t* command, const char16_t* param, IUnknown* paramObject,
                                 BSTR* result) override;
    HRESULT ObjectVirtualSourceCreate(int32_t create, const char16_t* name, const char16_t* params) override;
    HRESULT ObjectFrameGet(IZFrame** frame, const char16_t* params) override;
    HRESULT ObjectGetInternal(const char16_t* classId, IUnknown** object) override;

    // ---- IZProps ----
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsRemove(const char16_t* name) override;

    // ---- IZContainer_I: from its breaks ----
    HRESULT ItemChanged_I(IUnknown* item) override;
    HRESULT ItemPosSet_I(IUnknown* item, double position, double preroll) override;
    HRESULT ItemSkipped_I(IUnknown*) override { return S_FALSE; }    // a break always plays
    HRESULT ItemRateChanged_I(IUnknown*, double) override { return PLAYLIST_E_NOT_ALONE; }
    HRESULT ItemPlay_I(IUnknown*, bool) override { return PLAYLIST_E_NOT_ALONE; }
    HRESULT NewsSet_I(IUnknown*, const char16_t*, const char16_t*) override { return S_FALSE; }
    HRESULT ContainerGet_I(IZContainer_I** outer) override;
    bool IsClocked_I() override;
    void HeardTracksKeep_I(ComPtr<IZFFrame_I>* frame) override;
    HRESULT BreakUnneeded_I(IUnknown* item, int32_t hasLeft) override;
    bool PortNeeded_I(IUnknown* item, std::string_view target) override;

    // ================ For the playlist ================

    // ---- What it is ----
    ComPtr<IUnknown> InnerObject() override { return inner_.Get(); }
    bool IsCommand() const { return !inner_.Get(); }
    bool IsLiveItem() const;    // a live source of the family
    bool IsPlaylistItem() const;
    bool IsEmptyPlaylistItem() const;    // a nested list without entries, or only with skipped ones, can't be played
    bool NeedsItemTime() const { return (range_.Get().isLive && !IsInterrupted()) || IsLiveItem(); }
    bool PlaysOtherObject();    // by its name
    // What others send may stay away. Then the item's range goes on while the last picture stands.
    bool IsTimedOnAir() { return IsLiveItem() || ((range_.Get().isLive || PlaysOtherObject()) && !IsInterrupted()); }
    // Another target may play in place of its film, or of one in its list. The range, the breaks and the place in the
    // list stay the film's; to a client IZFile speaks of what plays.
    FilmState Film() const;
    FilmSupply Supply() const;
    bool IsInterrupted() const { return Film().isInterrupted; }
    std::optional<double> InterruptedAt() override;    // the position of the film
    std::map<std::string, HRESULT> Lacks() const;      // the companion files that can't be read, and why
    bool HasWaitingTarget() const;    // in its object, behind what plays: interrupted or queued. Also in a nested list
    // With that target: one that was queued since the end, or behind a lost feed any. Without one it may repeat.
    bool GoesOnBehindItsEnd(bool isLost = false);
    void FilmBegins(bool isAnew);                                        // see IZFilmPlayer_I
    void PrepareFilm(const std::function<bool()>& isWanted);             // before a position ends what interrupts it
    void PrepareWaitingTarget(const std::function<bool()>& isWanted);    // before GoesOnBehindItsEnd
    // The list has gone on: news and breaks that aren't open yet come too late. `isOver`: see FilmLeft_I.
    void MarkLeft(bool isOver = true);
    void ReturnToEnd();       // the list has come back to it since: see FilmReturns_I
    void EndNews();           // those that aren't open yet, before a position or a stop
    bool HasBegunNews();      // which a stopped list stands in
    void BeginNewsAgain();    // unless they have shown more than their first picture
    void CallOffNews();       // also those that are to come before its first picture
    bool IsSkipped() { return ReadOption(Tree(), item_options::kSkip); }
    bool TakePort(std::string_view target);    // see PortNeeded_I
    ePlayPhase Phase() const;
    bool IsStopped() const;    // its list, or one around that
    std::u16string Path();
    std::string FilmPath();    // also while news interrupt it
    // To a client: the path, or the command, and a reference. Either pointer may be null.
    HRESULT HandOut(BSTR* pathOrCommand, IZItem** item, FilmTarget target = FilmTarget::Present);
    static ComPtr<CCoZItem> Of(IUnknown* identity);    // of an object that is known to be one
    ItemStartTime& StartTime() { return times_->start; }
    bool HasClockTime() const { return times_->start.Get().type == eZST_Specified; }    // a break then has no place
    // For a command without the property "target": true runs it on the list, with the target as its parameter.
    void SetTargetDefault(bool isParameter) { targetDefault_ = isParameter; }
    void SetCommandTarget(IUnknown* target);    // of a loaded command

    // ---- Its offset and index, which its list writes ----
    EntryTimes& Times() { return *times_; }
    void SetOffsetAndIndex(int64_t offset, int32_t index) { times_->SetOffsetAndIndex(offset, index); }
    int64_t ListOffset() const { return times_->offset; }    // 100 ns
    // 100 ns, with its breaks.
    int64_t GetItemPlayDuration() { return times_->isRecording ? GrownDuration() : times_->playDuration.load(); }
    // How long that takes at the item's own rate. Start times count by it, offsets by the duration.
    int64_t TimeOnAir() { return GetItemPlayDuration() != 0 ? times_->timeOnAir.load() : 0; }
    int64_t LeftOnAir();        // of that
    int64_t GrownDuration();    // asks the file whether it grows
    int64_t ListDuration() { return times_->isSkipped ? 0 : GetItemPlayDuration(); }    // what its list counts for it
    PlayRange::Values Range() const { return range_.Get(); }
    void UpdateRange(PlayRange::Scope scope = PlayRange::Scope::Range);
    void BreakChanged() { ItemChanged_I(nullptr); }
    bool LacksLength() const;    // its object hasn't been open yet, so its marks may lie behind its end
    void FollowLength();         // of the object, which reports to one of its containers only
    void ShareLength();          // with the items that play the same object and don't know theirs yet
    void FollowShift();          // see BreakList

    // ---- Playing it. These act on the inner object, without asking the list ----
    HRESULT ItemFilePlayStart(bool queued = false, double pauseSeconds = -1);    // below 0: it runs
    // In seconds; negative: where it begins. While it fades into its break, the position waits until that is over.
    HRESULT ItemFilePosSet(double position, bool precise = true);
    void ReturnTo(double position);    // where it was closed on air; news that have come since play first
    void TakeBack();    // to its own place, if another item has played the object since and left it elsewhere
    HRESULT BeginNextPass(double position);    // the same behind its end; see NewsFirst_I
    // The same while it fades out: it goes there when that is over, or on air again before. False: it has no position.
    bool SendTo(double position);
    void ForgetPosition();    // it couldn't be opened there: its next turn begins at its start
    // These ask the list for its rate when they need it: it may turn round at any time.
    using ListRate = std::function<double()>;
    bool FollowRate(const ListRate& listRate);    // true: it has turned round
    void TurnNews(const ListRate& listRate);      // while it waits on air: they and the film begin at their other end
    void GoBehindNews(int64_t time, bool isOver);    // its film goes on there when they are over, or only ends
    double RateIn(const ListRate& listRate);         // what it plays with: live sources and streams only run forwards
    HRESULT OpenList();                              // a nested one, without a start
    // Unless it is cued, was seeked, or is on air. playsUntil: so much of its play time lies inside the list's range.
    void CueToStart(const ListRate& listRate, int64_t playsUntil);
    void GoBack();                          // to the first picture that a transition has taken, or where it was sent
    bool IsBehindRange();                   // it has faded out past its end
    bool HasFadedOut();                     // the same, or to that of its media, and it has nothing more to show
    bool IsCutShort();                      // under its break, before the place where it waits
    void StandBehindBreak(bool forward);    // while news play there: they don't tell where the item is
    void WaitAt(int64_t time);              // in its break, which a new range may have moved to another place
    HRESULT ItemPackerReceiverSet(IUnknown* receiver, bool quietly = false);    // quietly: not telling the old one
    ComPtr<IUnknown> ItemPackerReceiverGet() const;    // the list that the object plays for, which may be another one
    // What its transitions fade through: read ahead on the pool, and kept until it closes.
    void ReadThroughPictures() { throughPictures_.Read(Tree().GetPropsNode()); }
    bool AwaitsThroughPictures() const { return throughPictures_.AreAwaited(); }
    // It may be opened again. `full`: the list is closed for good, and a nested one loses its entries. A client's own
    // object stays open (S_FALSE), and is let go when the item leaves its list.
    HRESULT CloseItem(bool full = false);
    // The same until its next turn. A live source runs on: a list never starts one. Plug-ins stay, unless a client
    // closes the list.
    HRESULT RestItem(bool pluginsLeave = false);
    // Shared with all items of the same object, and another one after ReplaceInner.
    std::shared_ptr<ObjectRecord> Record() const { return inner_.Record(); }
    // The item plays this object from now on. The old one is handed out as it is, running and connected; other items
    // may still play it. Inside a step of the list.
    ComPtr<IUnknown> ReplaceInner(IUnknown* object) { return inner_.Replace(QueryFor<IUnknown>(object)); }
    HRESULT DetachItemObject() override;    // E_NOTIMPL for a nested list
    bool PlayOnBehindEnd() override;
    // A copy, closed, plays in place of the object until CloseItem; with `goesOn` from where that is. Fails when there
    // can be none. S_FALSE: when it was made it wasn't needed any more.
    HRESULT PlayCopy(bool goesOn, const std::function<bool()>& isNeeded);

    // It was made for one, and is no entry of a list.
    bool IsBackground() const { return isBackground_; }
    // It lies in another item, not in a list.
    bool IsBreak() const { return static_cast<bool>(container_.Get().As<IZItem>()); }

    // What plays in place of this item: its playing break, if any. For a command that is the item which went on when
    // the command was reached, else the command itself.
    ComPtr<CCoZItem> GetActiveItem();
    // Empty: ends that, also in the item that a command stands for. False: the break has been removed, and none plays.
    bool SetActive(ComPtr<CCoZItem> item);
    bool IsInBreak() { return static_cast<bool>(Breaks().GetPlayingBreak()); }

    // ---- Time, in 100 ns ----
    int64_t Position() const;        // in the inner object, as of the last frame or position
    int64_t PlayPosition() const;    // the same from the in point on, with the breaks before it
    // The time of a frame, of the playing break if there is one, as one in the list. It lies before the item's offset
    // where an in point lies inside the frame. `store`: it is also where the item is now. `isNews`: see kNewsTag, for a
    // frame that is going out; else what plays now tells.
    int64_t ItemTimeWithBreaks(int64_t position, bool store, std::optional<bool> isNews = {});
    int64_t GetBreakPosition(int64_t position);    // of a position in the inner object
    // For a frame of a live source: see LiveItemTime.
    bool GetItemInOut(Z_TIME* time, int64_t stood);
    void MarkGap() { live_.MarkGap(); }
    bool IsOverAfter(int64_t stood);    // or what interrupts it

    // ---- XML ----
    // `copied` becomes the first failure of an export to copy a film; the element then names the original.
    HRESULT SaveToXml(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params, HRESULT* copied,
                      XMLParse::XMLNodePtr* element = nullptr);
    // What follows for the list from a failure of that. An item that has no saved form is left out; one that only lacks
    // memory, or a nested list that gave up its lock, has one, and would be lost.
    static bool EndsSaving(HRESULT result) { return result == E_OUTOFMEMORY || result == Z_E_LOCK_GIVEN_UP; }
    // keepInner: the inner object is that of another item, and loaded already. `document`: gets those commands among
    // its breaks whose target is another item. S_FALSE: its start time can't be read, and it has none.
    HRESULT LoadFromXml(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params, ItemLoading& document,
                        bool keepInner = false);

    // ---- One answer for all parts ----
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }
    bool HasCommand() override { return command_.IsSet(); }
    int64_t PlaceBreaks(const PlayRange::Values& range) override;

private:
    void FinalRelease() override;
    bool HasNewsFirst(const FilmState& film) const;    // they are to come before its first picture
    bool PlaysNews();    // to which a client's position belongs; before its turn it is one in the film
    // A nested list that has left plays into this one no more.
    HRESULT CloseInner(bool full, bool hasLeft, bool pluginsLeave);
    LiveItemTime::Range LiveRange();
    void InitAttributes();
    bool SetTitles(const std::string& path, const std::string& value);
    void DeclareHalts();
    void CompletePicturePaths();    // of its transitions

    void SetOwnRate(double rate);    // its list isn't told
    double Speed();
    void UpdateGoal();
    int64_t FindTimeOnAir(const PlayRange::Values& range);

    ItemCommand::Values Command() const;
    IUnknown* TargetBelow(IUnknown* target);    // null for one above, which is kept in another way
    void SaveTarget(const XMLParse::XMLNodePtr& element) const;
    HRESULT SaveCommand(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params,
                        XMLParse::XMLNodePtr* element);
    HRESULT SaveInner(const XMLParse::XMLNodePtr& parent, const XMLParse::XMLNodePtr& params, HRESULT* copied,
                      XMLParse::XMLNodePtr* element);
    HRESULT LoadCommand(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params);
    HRESULT LoadInner(const XMLParse::XMLNodePtr& element, const XMLParse::XMLNodePtr& params,
                      const ItemLoading& document, bool keepInner);

    HRESULT PropsChanged(std::string_view path);    // all of them when it is empty
    HRESULT NotifyContainer_I();
    void RangeChanged() override;
    CCoZItem& Owner() override { return *this; }
    bool IsHeldBy(IUnknown* object) const;
    ComPtr<IUnknown> FindList() const;    // also of a break

    ComPtr<IZFile> InnerFile() const { return inner_.Get().As<IZFile>(); }
    ComPtr<IZFile> PositionedFile() const { return range_.Get().isLive && !IsInterrupted() ? nullptr : InnerFile(); }
    ComPtr<IZFile> PositionedFilm() const;    // the same, but none while something else plays in its place
    bool FadesIntoBreak();
    HRESULT SeekInner(double position, bool precise);
    bool IsToBegin();
    bool WaitsAtIn();
    void StayWhereStopped();
    HRESULT MoveMarks(const std::function<HRESULT()>& move);
    void GoTo(int64_t time);
    bool IsOutside(int64_t time, IZFile& file) const;
    void SetPositions(int64_t position) { SetPositions(position, GetBreakPosition(position)); }
    void SetPositions(int64_t position, int64_t played, bool isOfFrame = false);

    ComPtr<IUnknown> PreviewObject() override { return inner_.Get(); }
    ComPtr<IUnknown> GetPropsRedirect(PropsPeer) override { return inner_.Get(); }
    CoClass GetCoClass() override { return {CLSID_ZItem, u"ZItem"}; }
    HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;
    HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;

    friend ItemObject;
    const bool isBackground_;
    ContainerLink container_;
    ItemObject inner_{*this, container_};
    CAutoObj<CCoZItem> standsFor_;
    ItemCommand command_{Tree()};
    CAutoObj<IZLink_I> targetAbove_;    // the command's target, when that holds us
    PlayRange range_{*this};
    LiveItemTime live_;
    std::atomic<bool> targetDefault_{false};
    ThroughPictures throughPictures_;

    std::atomic<double> rateFactor_{1.0};

    const std::unique_ptr<EntryTimes> times_ = std::make_unique<EntryTimes>();

    mutable Lock positionLock_;
    int64_t position_ GUARDED_BY(positionLock_) = 0, playPosition_ GUARDED_BY(positionLock_) = 0;
    int64_t shift_ GUARDED_BY(positionLock_) = 0;    // of the nested list: they hold for that
    std::atomic<int64_t> filmShift_{0};              // and of a film, which the range has followed
};

// Whether two objects are one item: they have the same inner object, or none. An object that is no item stands for
// itself.
bool IsSameItem(IUnknown* a, IUnknown* b);

// What a client means by an object that it gives for an item: of an item, the object inside it.
ComPtr<IZObject> ResolveInnerObject(IUnknown* object);

}    // namespace nolvaret
