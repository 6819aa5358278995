// Which part of its film an item plays, and where it stands in that.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "playlist/EntryTimes.h"
#include "playlist/IZBreaksImpl.h"
#include "playlist/ItemFilm.h"
#include "playlist/LiveItemTime.h"

namespace nolvaret {

// All but the commands of clients, which ask the list first: these act on the inner object. Times are in 100 ns unless
// said otherwise. Any thread may call.
class ItemPosition : public ItemFilm, public IZBreaksImpl {
public:
    // ---- Its offset and index, which its list writes ----
    EntryTimes& Times() { return *times_; }
    ItemStartTime& StartTime() { return times_->start; }
    bool HasClockTime() const { return times_->start.Get().type == eZST_Specified; }    // a break then has no place
    void SetOffsetAndIndex(int64_t offset, int32_t index) { times_->SetOffsetAndIndex(offset, index); }
    int64_t ListOffset() const { return times_->offset; }

    // ---- Length and speed ----
    void UpdateRange(PlayRange::Scope scope = PlayRange::Scope::Range);
    // With its breaks.
    int64_t GetItemPlayDuration() { return times_->isRecording ? GrownDuration() : times_->playDuration.load(); }
    int64_t GrownDuration();    // asks the file whether it grows
    // How long that takes at the item's own rate. Start times count by it, offsets by the duration.
    int64_t TimeOnAir() { return GetItemPlayDuration() != 0 ? times_->timeOnAir.load() : 0; }
    int64_t LeftOnAir();                                                                // of that
    int64_t ListDuration() { return times_->isSkipped ? 0 : GetItemPlayDuration(); }    // what its list counts for it
    bool LacksLength() const;           // its object hasn't been open yet, so its marks may lie behind its end
    void FollowShift(int64_t shift);    // of its pictures: see FilmState
    // These ask the list for its rate when they need it: it may turn round at any time.
    using ListRate = std::function<double()>;
    bool FollowRate(const ListRate& listRate);    // true: it has turned round
    double RateIn(const ListRate& listRate);      // what it plays with: live sources and streams only run forwards

    // ---- Where it stands ----
    int64_t Position() const;        // in the inner object, as of the last frame or position
    int64_t PlayPosition() const;    // the same from the in point on, with the breaks before it
    bool IsInBreak() { return static_cast<bool>(Breaks().GetPlayingBreak()); }
    // The time of a frame, of the playing break if there is one, as one in the list. It lies before the item's offset
    // where an in point lies inside the frame. `store`: it is also where the item is now. `isNews`: see kNewsTag, for a
    // frame that is going out; else what plays now tells.
    int64_t ItemTimeWithBreaks(int64_t position, bool store, std::optional<bool> isNews = {});
    int64_t GetBreakPosition(int64_t position);    // of a position in the inner object
    // For a frame of a live source: see LiveItemTime.
    bool GetItemInOut(Z_TIME* time, int64_t stood);
    void MarkGap() { live_.MarkGap(); }
    bool IsOverAfter(int64_t stood);    // or what interrupts it
    bool IsBehindRange();               // it has faded out past its end
    bool HasFadedOut();                 // the same, or to that of its media, and it has nothing more to show
    bool IsCutShort();                  // under its break, before the place where it waits

    // ---- It goes elsewhere ----
    // In seconds; negative: where it begins. While it fades into its break, the position waits until that is over.
    HRESULT ItemFilePosSet(double position, bool precise = true);
    void ReturnTo(double position);    // where it was closed on air; news that have come since play first
    void TakeBack();    // to its own place, if another item has played the object since and left it elsewhere
    HRESULT BeginNextPass(double position);    // the same behind its end; see NewsFirst_I
    // The same while it fades out: it goes there when that is over, or on air again before. False: it has no position.
    bool SendTo(double position);
    void ForgetPosition();    // it couldn't be opened there: its next turn begins at its start
    // Unless it is cued, was seeked, or is on air. playsUntil: so much of its play time lies inside the list's range.
    void CueToStart(const ListRate& listRate, int64_t playsUntil);
    void GoBack();                          // to the first picture that a transition has taken, or where it was sent
    void StandBehindBreak(bool forward);    // while news play there: they don't tell where the item is
    void WaitAt(int64_t time);              // in its break, which a new range may have moved to another place

    // ---- What interrupts it, or comes behind it ----
    // With the waiting target: one that was queued since the end, or behind a lost feed any. Without one it may repeat.
    bool GoesOnBehindItsEnd(bool isLost = false);
    void FilmBegins(bool isAnew);    // see IZFilmPlayer_I
    // The list has gone on: news and breaks that aren't open yet come too late. `isOver`: see FilmLeft_I.
    void MarkLeft(bool isOver = true);
    void EndNews();                             // those that aren't open yet, before a position or a stop
    bool HasBegunNews();                        // which a stopped list stands in
    void BeginNewsAgain();                      // unless they have shown more than their first picture
    void CallOffNews();                         // also those that are to come before its first picture
    void TurnNews(const ListRate& listRate);    // while it waits on air: they and the film begin at their other end
    void GoBehindNews(int64_t time, bool isOver);    // its film goes on there when they are over, or only ends

protected:
    void Begin(IUnknown* object);    // from the constructor

    virtual void RangeChanged() = 0;    // tells the lists of all items that share the object
    virtual void UpdateGoal() = 0;      // of a command: where that takes its list

    bool PlaysNews();    // to which a client's position belongs; before its turn it is one in the film
    LiveItemTime::Range LiveRange();
    HRESULT MoveMarks(const std::function<HRESULT()>& move);
    double Rate() const { return rateFactor_; }
    void SetOwnRate(double rate);    // its list isn't told

    const std::unique_ptr<EntryTimes> times_ = std::make_unique<EntryTimes>();

private:
    double Speed();
    int64_t FindTimeOnAir(const PlayRange::Values& range);
    int64_t PlaceBreaks(const PlayRange::Values& range) override;

    bool FadesIntoBreak();
    HRESULT SeekInner(double position, bool precise);
    bool IsToBegin();
    bool WaitsAtIn();
    void StayWhereStopped();
    void GoTo(int64_t time);
    bool IsOutside(int64_t time, IZFile& file) const;
    void SetPositions(int64_t position) { SetPositions(position, GetBreakPosition(position)); }
    void SetPositions(int64_t position, int64_t played, bool isOfFrame = false);
    bool HasNewsFirst(const FilmState& film);    // they are to come before its first picture

    LiveItemTime live_;
    std::atomic<double> rateFactor_{1.0};
    mutable Lock positionLock_;    // before that of the breaks
    int64_t position_ GUARDED_BY(positionLock_) = 0, playPosition_ GUARDED_BY(positionLock_) = 0;
};

}    // namespace nolvaret
