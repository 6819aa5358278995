// Puts the time in the list, and if asked for a timecode of its own, on every frame that leaves it.
#pragma once
#include <atomic>

#include "foundation/FrameInterfaces.h"
#include "proptree/Option.h"

namespace nolvaret {

class PlaylistParts;

// On the thread that puts out frames, one at a time.
class PlaylistTimecode {
public:
    explicit PlaylistTimecode(PlaylistParts& list) : list_(list) {}
    void Bind(PropertyTree& options);    // from the playlist's constructor

    // Also keeps where the current item is. PACKER_E_NOT_NOW: the frame is dropped. S_FALSE: it is an old item's.
    HRESULT ApplyPlaylistTimecode(IUnknown* source, Z_TIME* time, IZFFrame_I* frame);

    int64_t ListTime() const { return listTime_; }    // of the last frame, in 100 ns; any thread

private:
    HRESULT PassOldFrame(Z_TIME* time);
    void MoveOnToList(IUnknown* source, Z_TIME* time, IZFFrame_I* frame);
    void CountFrame(IUnknown* source, bool isNews, const Z_TIME& time, const Z_TIME& inMedia, bool isAtSpeed);
    Z_TIMECODE OwnTimecode() const;

    PlaylistParts& list_;
    Bound<bool> overrides_;
    Bound<std::string> start_;
    Bound<int32_t> activeFrc_;
    std::atomic<int64_t> listTime_{0};
    int64_t moved_ = 0;    // from the time in its item to that in the list: the last frame

    // A frame as the list's own timecode counts it.
    struct Counted {
        double rate = 30 / 1.001;
        IUnknown* source = nullptr;    // only to compare
        bool isNews = false;           // which have the source of the film that they interrupt
        bool isHeld = false;           // by a pause
        bool isAtSpeed = false;        // see kAtSpeedTag
        double picture = -1e9;         // its list time, in frames
        double length = 1;             // of its picture, in frames
        double place = -1e9;           // from which the next one counts, in frames
        int64_t number = 0;
    } last_;
};

}    // namespace nolvaret
