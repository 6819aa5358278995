// What a file object plays behind its present target, in that order.
#pragma once
#include <nolvaret/Frames.h>
#include <nolvaret/Records.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/AutoObj.h"
#include "platform/system/File.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"

namespace nolvaret {

struct KeptTracks;

// What "img_stub" names. The pool reads it, since its disk may not answer; until it has, black stands in.
struct StubPicture {
    const std::string path;
    CAutoObj<IZFFrame> picture{};                // once it is read; none without a path
    std::optional<FileStamp> found{}, read{};    // by the last look, and when it was read; for the pool alone
    bool IsRead() const { return path.empty() || picture.Get(); }
};

// What a target's settings may say about the object, whatever that plays.
inline constexpr std::string_view kOfTheObject[] = {"loop", "eof_stop"};

// A target that doesn't play now, with all that it takes to play it.
struct WaitingTarget {
    std::string path;
    XMLParse::XMLNodePtr file;        // as the node "file" will be
    XMLParse::XMLNodePtr settings;    // what it says about the object as a whole
    struct Place {
        double position = -1;     // seconds; below 0: it hadn't begun
        bool isAtEnd = false;     // its last frame has been shown
        bool hasEnded = false;    // and the receiver knows
        uint64_t stretch = 0;     // the object's, which the interruption ended
    };
    std::optional<Place> interruptedAt{};          // none: it was queued, and begins at its start
    std::shared_ptr<const KeptTracks> tracks{};    // and with these sound tracks
    Z_AV_PROPS input{};                            // its formats, as far as they are known
    std::shared_ptr<StubPicture> stub{};           // shows in place of its own pictures; null: not asked for yet
    bool opensLate = false;                        // only at its turn
    bool takesOver = false;                        // at the position of the one that it replaces
    bool isRenewed = false;                        // the same film in another version, or opened anew
};

// A member of the file object. The present target stands in the object's node "file". What interrupts comes in front of
// it, what is queued behind the rest; so the object's own film is the last one that was interrupted, or else the
// present one. It changes in a turn of the object; any thread may ask.
class Programme {
public:
    std::optional<WaitingTarget> Next() const;    // plays when the present one has ended
    std::optional<WaitingTarget> Own() const;     // the object's own film, while another target interrupts it
    bool IsInterrupted() const;                   // the same as a question, for each frame
    bool HasNext() const;
    std::vector<WaitingTarget> Interrupted() const;    // the last one first, the object's own film last

    void Interrupt(WaitingTarget present);
    void ReplaceEnded(WaitingTarget present);    // by other news: what it interrupted waits for these
    void Queue(WaitingTarget target);            // in place of the one that was queued
    void SetPlace(const WaitingTarget& target, double position);    // of an interrupted one, if it still waits
    void SetPlace(const WaitingTarget& target, const WaitingTarget::Place& place);    // and whether it has ended there
    void MarkRenewed(const WaitingTarget& target);
    void MarkAtEnd(uint64_t stretch);              // of what was interrupted in it: its last frame is out, behind that
    void Take(const WaitingTarget& target);        // if it is the next one, it waits no longer
    void LeaveOut(const WaitingTarget& target);    // the same, though it doesn't play
    void EndInterruptions();                       // the own film is the next one
    std::optional<WaitingTarget> TakeQueued();     // another object plays that one
    void Clear();

private:
    WaitingTarget* Find(const WaitingTarget& target) REQUIRES(lock_);
    void DropFirst() REQUIRES(lock_);

    mutable Lock lock_;
    std::vector<WaitingTarget> waiting_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
