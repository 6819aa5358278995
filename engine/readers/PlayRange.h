// What a playlist item plays of the object inside it: from where to where, and how long with its breaks.
#pragma once
#include <cstdint>
#include <optional>

#include "platform/com/Object.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

class PlayRangeOwner;

// A member of the item. Any thread may call.
class PlayRange {
public:
    struct Values {
        bool isLive = false;         // a live source or a network stream
        bool isRecording = false;    // the file still grows
        int64_t in = 0, out = 0;     // 100 ns; without an out point `out` is the end
        int64_t length = 0;          // of the media
        int64_t duration = 0;        // with the breaks; 0 for a command
        int64_t position = 0;        // in the inner object
        double inputRate = 0;        // frames per second; 0: unknown
    };

    explicit PlayRange(PlayRangeOwner& owner) : owner_(owner) {}

    // Asks the inner object anew; call it whenever something of this may have changed, or of the breaks. Calls the item
    // and its inner object with no lock held.
    // Returns the duration.
    enum class Scope {
        Range,
        WithPosition,
        NewItem,    // with the position; its own in and out points count before the inner object is asked anything
    };
    int64_t CalcPlayRange(Scope scope);

    Values Get() const {
        Hold hold(lock_);
        return values_;
    }

private:
    int64_t Settle(Values next);

    PlayRangeOwner& owner_;
    mutable Lock lock_;
    Values values_ GUARDED_BY(lock_);
};

// What PlayRange needs of its item. The calls have the meaning and form that they have in IZFile.
class PlayRangeOwner {
public:
    virtual PropertyTree& Tree() = 0;
    virtual ComPtr<IUnknown> InnerObject() = 0;    // empty for a command
    virtual bool HasCommand() = 0;
    virtual HRESULT FileInOutGet(double* in, double* out, double* duration) = 0;
    // The position of the item's own film while another target interrupts it.
    virtual std::optional<double> InterruptedAt() = 0;
    // Places the item's breaks in this range. Returns how long they are, in 100 ns.
    virtual int64_t PlaceBreaks(const PlayRange::Values& range) = 0;

protected:
    ~PlayRangeOwner() = default;
};

}    // namespace nolvaret
