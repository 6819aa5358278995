// What a file object plays now and behind that, in that order, and what it would play if that could be opened.
#pragma once
#include <nolvaret/Records.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "fileobject/OwnFilm.h"
#include "fileobject/ShownStretch.h"
#include "fileobject/StubPicture.h"
#include "platform/system/File.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"

namespace nolvaret {

struct KeptTracks;

// The one that plays. Its options stand in the object's node "file".
struct PlayedTarget {
    std::string path{};                     // whole; empty: none was set yet
    std::string given{};                    // as its client has named it
    uint64_t number = 0;                    // tells it from all others, also of the same path
    bool isWhole = false;                   // nobody writes its file any more
    std::shared_ptr<StubPicture> stub{};    // shows in place of its own pictures; null: not asked for yet
    std::string Name() const;               // for clients: as given, while that still leads there
};

// Of what waits, ahead of its turn or at it. The pool does that, so a stop waits for no file.
struct TargetOpening {
    const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
    bool hasHung = false;        // in the try before: its turn waits for no other
    HRESULT result = E_ABORT;    // E_ABORT: something else has come instead
    std::atomic<bool> isDone{false};

    HRESULT Result() const { return isDone ? result : Z_E_TIMEOUT; }
};

// A target that doesn't play now, with all that it takes to play it.
struct WaitingTarget {
    std::string path;
    std::string given{};
    XMLParse::XMLNodePtr file;        // as the node "file" will be
    XMLParse::XMLNodePtr settings;    // what it says about the object as a whole
    struct Place {
        double position = -1;    // seconds; below 0: it hadn't begun
        ShownStretch shown{};    // the object's, which the interruption ended
    };
    std::optional<Place> interruptedAt{};          // none: it was queued, and begins at its start
    std::shared_ptr<const KeptTracks> tracks{};    // and with these sound tracks
    Z_AV_PROPS input{};                            // its formats, as far as they are known
    std::shared_ptr<StubPicture> stub{};           // the same
    bool opensLate = false;                        // only at its turn
    bool takesOver = false;                        // at the position of the one that it replaces
    bool isRenewed = false;                        // the same film in another version, or opened anew
    std::shared_ptr<TargetOpening> opening{};      // the last one; null: not tried yet

    std::string Name() const;
};

// One that couldn't be opened at its turn, and is tried again until the film is on air.
struct LostTarget {
    WaitingTarget target;
    HRESULT why;
    std::optional<FileStamp> tried{};    // this file couldn't be played
    bool isFilm = false;                 // the object's own, and no news: what was queued behind it stands in
};

// A member of the file object. What interrupts comes in front of the present target, what is queued behind the rest; so
// the object's own film is the last one that was interrupted, or else the present one. It changes in a turn of the
// object; any thread may ask.
class Programme {
public:
    PlayedTarget Present() const;
    void SetWhole(bool isWhole);
    void ShowStub(std::shared_ptr<StubPicture> stub);
    std::string Name(FilmTarget which) const;    // for clients; of the present one if nothing waits

    std::optional<WaitingTarget> Next() const;    // plays when the present one has ended
    std::optional<WaitingTarget> Own() const;     // the object's own film, while another target interrupts it
    bool IsInterrupted() const;                   // the same as a question, for each frame
    struct FilmPlace {
        ptrdiff_t interrupted = 0;         // targets that wait so, with the film; 0: it plays
        double position = -1;              // of the film then, as it stands in its Place
        XMLParse::XMLNodePtr options{};    // and its node "file"
        bool hasNext = false;              // what plays isn't the last one
    };
    FilmPlace FindFilm() const;    // and that in short
    bool HasNext() const;
    bool IsNext(const std::optional<WaitingTarget>& target) const;    // none: nothing waits
    std::vector<WaitingTarget> Interrupted() const;                   // the last one first, the object's own film last

    // Begins `fresh` as the opening of what waits next, unless that is under way or hasn't answered. `failed`: only
    // that one is tried again. Returns what waits, with its opening.
    std::optional<WaitingTarget> Open(const std::shared_ptr<TargetOpening>& fresh,
                                      const std::shared_ptr<TargetOpening>& failed);
    void ForgetOpening();    // of what waits next, so that it may be asked once more

    void Interrupt(WaitingTarget present);
    void ReplaceEnded(WaitingTarget present);    // by other news: what it interrupted waits for these
    void Queue(WaitingTarget target);            // in place of the one that was queued
    void SetPlace(const WaitingTarget& target, double position);    // of an interrupted one, if it still waits
    void SetPlace(const WaitingTarget& target, const WaitingTarget::Place& place);    // and whether it has ended there
    void SetStub(const WaitingTarget& target, std::shared_ptr<StubPicture> stub);
    void MarkRenewed(const WaitingTarget& target);
    void LastIsOut(uint64_t stretch);              // of what was interrupted while that was on its way
    void Take(const WaitingTarget& target);        // is the present one from now on, and waits no longer
    void LeaveOut(const WaitingTarget& target);    // the same, though it doesn't play
    void EndInterruptions();                       // the own film is the next one
    std::optional<WaitingTarget> TakeQueued();     // another object plays that one
    void Clear();

    // ---- What couldn't be opened, the first one first ----
    void Lose(LostTarget lost);
    std::vector<LostTarget> Lost() const;
    std::optional<LostTarget> FindLost(const WaitingTarget& target) const;
    void KeepTried(const WaitingTarget& lost, const std::optional<FileStamp>& file);
    std::vector<LostTarget> TakeLost();
    std::optional<WaitingTarget> OwnOrLost() const;    // the object's own film, if that waits or was lost

private:
    std::optional<WaitingTarget> FindOwn() const REQUIRES(lock_);
    WaitingTarget* Find(const WaitingTarget& target) REQUIRES(lock_);
    void DropFirst() REQUIRES(lock_);

    mutable Lock lock_;
    PlayedTarget present_ GUARDED_BY(lock_);
    std::vector<WaitingTarget> waiting_ GUARDED_BY(lock_);
    std::vector<LostTarget> lost_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
