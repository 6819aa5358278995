// The object that plays one target: a media file, a stream, a still picture, bars or a colour. Every playlist item that
// is a file has one. Start here.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "exchange/Relay.h"
#include "fileobject/ComingTargets.h"
#include "fileobject/Departure.h"
#include "fileobject/FileCreation.h"
#include "fileobject/FileSuccessor.h"
#include "fileobject/FrameGrabber.h"
#include "fileobject/HandOver.h"
#include "fileobject/IZFileImpl_TC.h"
#include "fileobject/IZObjectImpl.h"
#include "fileobject/ObjectCounts.h"
#include "fileobject/OwnFilm.h"
#include "fileobject/PlayPhase.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/Programme.h"
#include "foundation/Clock.h"
#include "foundation/OnDemand.h"
#include "framework/IPersistStreamImpl.h"
#include "framework/IZPreviewRedir.h"
#include "framework/IZPropsImpl.h"
#include "output/FileOutput.h"
#include "platform/com/Weak.h"
#include "readers/FileReaders.h"

namespace nolvaret {

// Any thread may call, also from inside the object's own events and frames.
//
// What changes which reader plays (start, stop, close, another target) takes its turn: Turn > object lock > property
// lock. A turn may wait for the threads that deliver our frames, so those never wait for such a turn; see Turn. A
// reader is opened before the turn that needs it. Pausing, positioning and asking take no turn. Listeners, plug-ins and
// receivers are called with none of these locks held.
class CCoZFile final : public ComObject<CCoZFile, IZPropsImpl, FileOutput, IZObjectImpl, IPersistStreamImpl,
                                        IProvideClassInfoImpl, IZFileImpl_TC, IZPreviewRedir, IZFileSuccessor_I,
                                        IZPlayPhase_I, IZOwnFilm_I, IZRelay_I, FileReadersOwner> {
public:
    using Exposes = Interfaces<IZProps, IZPersist, IZObject, IZFormat, IZPlugins, IZFile, IZPacker_I, IZObject_I,
                               IZReceiver_I, IZShowing_I, IZSender_I, IZPlugins_I, IZPreview, IZSource,
                               IConnectionPointContainer, IProvideClassInfo, IZAudio, IZAudio_I, IZFileSuccessor_I,
                               IZPlayPhase_I, IZOwnFilm_I, IZRelay_I, IZFilmTimecodes_I>;

    // mode: 0 plays once, for the item of a list; above 0 keeps the stored "loop"; below 0 the frames only go to
    // readers. No mode: the object stands alone, with a preview, an output format and a delay engine of its own.
    explicit CCoZFile(std::optional<int32_t> mode);
    ~CCoZFile();

    // ---- IZObject ----
    HRESULT ObjectStart(IUnknown* peer) override;
    HRESULT ObjectClose() override { return Close(true); }

    // ---- IZFile ----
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

    // ---- IZProps: some names are commands, or have a second place to look ----
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;

    // ---- IZFileSuccessor_I ----
    HRESULT CopyCreate_I(IZObject** copy) override;
    HRESULT SuccessorCreate_I(IZObject** successor) override;

    // ---- IZPlayPhase_I ----
    HRESULT PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) override;

    int64_t SilenceGet_I() override;    // IZRelay_I
    bool HasLostSender_I() override;

    // ---- IZOwnFilm_I ----
    FilmState FilmState_I() override;
    FilmSupply FilmSupply_I() override;
    HRESULT FilmWaitsAt_I(double position) override;
    std::string FilmName_I(FilmTarget which) override { return programme_.Name(which); }
    std::map<std::string, HRESULT> FilmLacks_I() override;
    bool NewsAreOver_I(int64_t stood) override;
    void FilmPrepare_I(const std::function<bool()>& isWanted) override;
    HRESULT FilmRest_I() override { return Close(false); }
    HRESULT FilmResume_I(int32_t isCalledOff) override;
    void NewsEnd_I() override;
    void FilmLeft_I(int32_t isOver) override;
    void FilmReturns_I() override;
    HRESULT NewsFirst_I(double position) override;
    HRESULT FilmNext_I(bool isLost) override;
    void NextPrepare_I(const std::function<bool()>& isWanted) override;
    HRESULT FilmFadesOut_I() override;
    HRESULT FilmLeavesHere_I(int64_t) override;
    HRESULT FilmGoBack_I(double position) override;
    void FilmStands_I() override { RepeatLastFrame(); }

    // ---- IZPacker_I ----
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;
    bool PackerIsBusy_I() override;

    // ---- One answer for all parts ----
    PropertyTree& Tree() override { return IZPropsImpl::Tree(); }
    CRWSynchroLiteRW& ObjectLock() override { return IZObjectImpl::ObjectLock(); }
    CRWSynchroLiteRW& PropsLock() override { return IZPropsImpl::PropsLock(); }
    IZProxyImpl2& Output() override { return *this; }
    eZState GetState() override { return IZObjectImpl::GetState(); }
    std::string ObjectName() override { return IZObjectImpl::ObjectName(); }
    double PlaybackRate() override { return rate_; }
    HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object,
                      bool sync) override {
        return IZObjectImpl::FireEvent(channel, event, param, object, sync);
    }

private:
    class Turn;
    class Changing;
    class Draining;
    class AtEnd;
    class WatchDog;
    class FileWatch;

    struct Options {
        explicit Options(PropertyTree& tree);
        Bound<double> in, out, duration;
        Bound<bool> stillRecorded, isNetwork;
    };

    void SetItemOptions(int32_t mode);
    HRESULT CreateCopy(ComPtr<CCoZFile>* copy);
    void InitStandAlone();
    void FinalRelease() override;
    void OwnersGone() override { EndDeliveries_I(); }
    bool IsInside() const;    // whether this thread delivers for us
    bool MustNotWait() override;
    enum Ending : int { kStop = 1, kClose = 2 };
    void DeferEnding(Ending what);    // to the next turn, by a call that got none
    void RunDeferredEnding();

    // ---- Start and close ----
    HRESULT ObjectStartBody(IUnknown* peer) override;
    HRESULT OpenPresent();
    HRESULT CloseAfterFailedStart();
    HRESULT Close(bool pluginsLeave);
    void ObjectCloseBody(bool pluginsLeave) override;
    ComPtr<IUnknown> PreviewObject() override { return preview_.Get(); }

    // ---- The present target and its reader (FileTarget.cpp) ----
    std::string TargetPath() override { return programme_.Present().path; }
    std::string TargetName() { return programme_.Present().Name(); }    // the same for clients
    WaitingTarget PresentTarget(const XMLParse::XMLNodePtr& params);
    XMLParse::XMLNodePtr PresentOptions();
    void MakePresent(const WaitingTarget& target);
    void KeepSettings(const XMLParse::XMLNodePtr& settings, const XMLParse::XMLNodePtr& params);
    void ApplyTarget(const WaitingTarget& target);
    static XMLParse::XMLNodePtr NewObjectsFile();    // the node "file" that a new object has
    HRESULT ChangeReader(double position, const WaitingTarget* target = nullptr, IZPacker_I* successor = nullptr);
    HRESULT GoToNextPass();
    void LeaveReader();
    void EndLater(const ComPtr<IZPacker_I>& reader);
    using Readers = std::vector<ComPtr<IZPacker_I>>;
    void CloseLater(Readers readers);
    void CloseOtherLater();    // in the other slot, or on its way there
    FilmRange RangeOf(const XMLParse::XMLNodePtr& target);
    double BeginningOf(const XMLParse::XMLNodePtr& target);
    double GetNextItemInOut(IUnknown* reader, double preroll, double position, double rate,
                            const XMLParse::XMLNodePtr& target);
    ComPtr<IZFilmPlayer_I> FilmPlayer();
    void TellFilmBegins(bool isAnew);
    void TellOpened();

    // ---- Another target from a client (TargetChange.cpp) ----
    struct Change;
    class Succession;
    HRESULT FileNameSetEx(const std::string& path, const XMLParse::XMLNodePtr& params, bool isSameFilm = false);
    HRESULT ChangeTarget(Change& change);
    HRESULT TryChange(Change& change);
    bool IsWanted(const Change& change);
    HRESULT BeginChange(Change& change);
    HRESULT BeginRenewal(Change& change);
    WaitingTarget MakeTarget(const Change& change);
    bool IsDurationGiven();
    bool StandsInFor(const WaitingTarget& target);
    void SetTarget(Change& change);
    HRESULT OpenTarget(Change& change);
    bool AwaitPicture(Change& change);
    bool AwaitPictureOffAir(const Change& change);
    HRESULT EndChange(Change& change, HRESULT opened);
    HRESULT TakeOver(Change& change, HRESULT opened);
    HRESULT ReplaceBeforeStart(Change& change);
    HRESULT QueueOpen(Change& change);
    HRESULT RenewWaiting(const Change& change);
    HRESULT InterruptPresent(Change& change);
    HRESULT ReplacePresent(Change& change);
    HRESULT ReplaceReader(double position, const ComPtr<IZPacker_I>& by, const WaitingTarget* target = nullptr);
    bool HaveNewsEnded(const WaitingTarget::Place& place);
    double AlignIncoming(Change& change);
    bool IsBeforeList();
    double NextPicture();
    bool IsOverAt(double place, const XMLParse::XMLNodePtr& target);

    // ---- What plays behind it (NextTarget.cpp) ----
    void PutBehind(WaitingTarget present, bool isQueued);
    void CloseUnneeded();
    void KeepPlace(const WaitingTarget& target, const ComPtr<IZPacker_I>& reader);
    std::optional<WaitingTarget> OpenNext(const std::shared_ptr<TargetOpening>& failed = {});
    HRESULT OpenWaiting(const WaitingTarget& target);
    void PrepareAhead();
    void CallAgainLater(const std::shared_ptr<TargetOpening>& failed);
    void OpenAgainLater(const ComPtr<IZPacker_I>& lost);
    void AwaitWhile(const std::function<bool()>& lasts, std::chrono::milliseconds longest = std::chrono::hours(24));
    HRESULT SwitchToNext_Int(IUnknown* ended, XMLParse::XMLNodePtr only = {});
    HRESULT GoToNext(const WaitingTarget& next);
    bool LeaveOut(const WaitingTarget& target);
    bool LeaveOutPresent(HRESULT why);
    void TakeLostBack();
    HRESULT ResumeFilm(bool isCalledOff, std::string* left);
    void EndInterruption();

    // ---- Playing (FilePlay.cpp) ----
    bool IsPlaying() { return GetState() > eZS_Stopped; }
    bool IsOnAir() { return GetInternalReceiver() <= 0 || HasReceiver(); }    // while it plays; an item waits for that
    bool IsOffAir() { return GetState() >= eZS_Stopped && !(IsPlaying() && IsOnAir()); }
    ePlayPhase Phase();
    bool HasToldStart();
    bool HasLostReader(const ComPtr<IZPacker_I>& reader);
    // Its list counts the time of a network stream, which can't be sent to a position, and tells where its range ends.
    // It does so for the item's own film only: what interrupts that counts its time here.
    bool IsTimedByList() {
        return GetInternalReceiver() > 0 && options_->isNetwork.Get() && !programme_.IsInterrupted();
    }
    bool StandsInPause();    // also in one of a list around it
    void SetPlaying(double seconds) REQUIRES(playLock_);
    bool ChangePlaying(double seconds);
    HRESULT StartPlaying(double seconds);
    void TellStart();
    bool HaltPlaying();    // whether it has played
    void TellStop(double seconds, bool hasPlayed);
    void SayGoodbye(bool hasPlayed, bool pluginsLeave);
    void StopInTurn();
    void StopPlaying();
    HRESULT ConnectReader(const ComPtr<IZPacker_I>& reader);
    void Disconnect(IZPacker_I* reader, uint32_t flags);
    void FireFileEvent(std::string_view event, std::string_view param);
    bool FiresAtOnce();    // "on_event.sync"

    // ---- Position, range and rate (FilePosition.cpp) ----
    bool IsBehindLastShown(double position);
    FilmRange PresentRange();    // while the film is still written, its end isn't known yet
    double ClampPosition(double position);
    double PlaceForReader(double position);
    // Its end isn't known yet. Its recorder may also go on after a while.
    bool IsStillWritten() const { return options_->stillRecorded.Get() && !programme_.Present().isWhole; }
    bool FastRewind();
    HRESULT FileInOutSet_I(double in, double out) override;
    HRESULT KeepInOutTC(const Z_TIMECODE* in, const Z_TIMECODE* out) override;
    double InputRate() { return Formats().GetVideo(eZFT_Input).dblRate; }
    double TimecodeRate() override;
    ComPtr<IZFrame> WithGivenTimecode(const ComPtr<IZFrame>& frame);
    double FrameLength();    // seconds
    void PassRate();
    HRESULT FollowRange();    // its marks have moved
    void GoOnBehindOldEnd();
    std::optional<double> FindRangeAhead();
    bool ContinueFromLastFrame();
    bool GoBesideLastFrame();
    bool ShowLastFrameAnew();
    void PrepareNextAnew();
    void CueWaiting(const ComPtr<IZPacker_I>& reader, const std::optional<WaitingTarget>& target);

    // ---- From the output, on the delivering thread (FileEnd.cpp) ----
    void OnArrival() override { stretch_.Arrives(); }
    OutPoint OutPointCheck(Z_TIME* time, double rate, bool* cameAsLast) override;
    OutPoint PlaceInRange(const Z_TIME& time, double rate);
    bool HasNewEnd() override;
    bool IsRelay();
    void GoOnBehindDuration(Z_TIME* time);
    bool WaitsForFade();
    bool HasFadedOut() { return departure_.Get().target == programme_.Present().number; }    // the present target
    HRESULT GoBackTo(double position);                                                       // behind a fade
    void OnLastFrameOut() override;
    void OnHeldBefore(int64_t distance) override;
    double StreamTime() override { return programme_.IsInterrupted() ? position_.load() : 0; }
    bool PlaysNews() override { return programme_.IsInterrupted(); }
    std::chrono::milliseconds LongestStand();
    void AwaitTarget(IUnknown* ended, bool loops);
    HRESULT OnEndOfFile(const char16_t* channel, IUnknown* source, int32_t direction, bool cameAsLast) override;
    HRESULT EndPlaying(const char16_t* channel, IUnknown* source, bool cameAsLast);
    bool Repeats();
    bool CanBeLeft();
    bool LeavesLostFilm();
    void RewindReader(IUnknown* reader);
    bool CanStand(IUnknown* source) override;
    void StampFrameTimecode(Z_TIME* time) override { StampTimecode(time, IsRelay()); }
    bool IsStreamTarget() override { return readers_.GetKind() == FileReaders::Kind::Stream; }
    // The other slot belongs to what waits.
    bool HasNextPass() override { return programme_.HasNext() || coming_.Any() || readers_.OtherIsAtStart(); }
    void PrepareNext() override { readers_.PrepareNext(FileReaders::Present::Rewinds); }
    void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) override {
        IZObjectImpl::FireFrame(channel, frame, sync, data);
    }
    void SetLastFrame_I(IUnknown* frame) override { IZObjectImpl::SetLastFrame_I(frame); }
    void SetState(eZState state) override;    // after a timed pause, unless a client has just ended it otherwise

    // ---- From the readers ----
    HRESULT TakeReader(IUnknown* reader, double preroll, double position, const XMLParse::XMLNodePtr& target) override;
    void CloseReader(IZPacker_I* reader) override;
    void SetInputAudio(const Z_AUD_PROPS& audio) override { SetInputProps(audio); }
    void SetStartTimecode(std::string_view text, bool fromUser) override { ParseTimecodeText(text, fromUser); }
    double TimecodeToSeconds(const Z_TIMECODE& timecode) override {
        return IZFileImpl_TC::TimecodeToSeconds(&timecode, 0);
    }

    // ---- Formats, properties and documents (FileSettings.cpp) ----
    bool OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) override;
    bool OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) override;
    ComPtr<IUnknown> GetPropsRedirect(PropsPeer peer) override;
    HRESULT OnPropsSet(std::string_view path, std::string_view value) override;
    static constexpr std::chrono::seconds kStubWait{1};    // for its picture; then black stands in for it
    std::shared_ptr<StubPicture> ReadStub(std::string path, std::chrono::milliseconds wait = {});
    static void TryStub(const std::shared_ptr<StubPicture>& stub, const WeakPtr<CCoZFile>& self);
    void ReadStubOf(WaitingTarget& target);
    void ShowStubOf(const WaitingTarget& target);
    void ShowStub(std::shared_ptr<StubPicture> stub);    // from now on, or as soon as it is read
    void ShowReadStub();
    HRESULT ReopenForOption(std::string_view option, std::string_view value);
    void OpenAnew();    // the present target, with its options as they are now
    std::optional<std::string> KeepTrackInFilm(std::string_view option);
    void PassToReaders(std::string_view option, std::string_view value);
    HRESULT SetLength(std::string_view seconds);
    void ReadMarks();
    CoClass GetCoClass() override { return {CLSID_ZFile, u"ZFile"}; }
    HRESULT PersistSave_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;
    void SaveSettings(const XMLParse::XMLNodePtr& document, const WaitingTarget& film);
    HRESULT PersistLoad_I(const XMLParse::XMLNodePtr& document, const std::string& basePath,
                          const XMLParse::XMLNodePtr& params) override;

    ObjectCounts counts_;
    Programme programme_;
    FileReaders readers_{*this, Formats()};
    HandOver handOver_;
    LazyPart<FrameGrabber> grabber_;

    Lock stubLock_;    // the later one to show a stub shows the present one

    Lock playLock_;    // makes one step of the reported state and the output's own; nothing is called under it
    std::atomic<std::chrono::steady_clock::time_point> tellsSince_{};    // of a start, while that is under way
    std::atomic<double> rate_{1.0};
    std::atomic<bool> pausedByRate_{false};
    std::atomic<double> position_{0};      // seconds; of the last frame, or where a client has sent us
    std::atomic<double> pendingIn_{-1};    // where a reader will start that isn't open yet; below 0: none

    struct RangeEnd {
        Z_TIME time{};    // as the reader gave it
        OutPoint place = OutPoint::Inside;
    };
    Lock rangeEndLock_;
    RangeEnd rangeEnd_ GUARDED_BY(rangeEndLock_);    // the latest frame that was found to end the range

    PresentStretch stretch_;    // another one begins before what is shown moves elsewhere
    LastDeparture departure_;
    std::atomic<int64_t> filmShift_{0};    // see FilmState

    ZClock durationAge_;    // since a file was asked whether it grows, and for its length

    CRWSynchroLiteRW changeLock_;    // see Changing
    ComingTargets coming_;
    struct Opened {
        std::chrono::steady_clock::time_point end{};
        HRESULT result = S_OK;
    };
    Opened opened_ GUARDED_BY(changeLock_);               // by the last start
    std::atomic<int> deferredEnding_{0};                  // Ending bits
    std::atomic<int> draining_{0}, closingReaders_{0};    // see Draining
    std::atomic<int> ending_{0};                          // threads, see AtEnd
    static thread_local const CCoZFile* endsHere_;

    std::unique_ptr<Options> options_;

    std::atomic<bool> frameProgress_{false};    // set for each frame, cleared by the watch-dog
    LazyPart<WatchDog> watchDog_;
    LazyPart<FileWatch> fileWatch_;
};

}    // namespace nolvaret
