// Which pictures of a film or feed are shown, and which are to come: another camera or program is chosen, some begin
// late, others are lost and come back.
#pragma once
#include <functional>
#include <memory>

#include "family/decoder/MediaInfo.h"

namespace nolvaret {

// A plain value. Streams are indexes into MediaInfo::streams; below 0: none.
class PictureChoice {
public:
    struct Wish {    // numbers, as clients tell them
        int program = 0;
        int pictures = 0;    // below 0: none
    };

    // The streams are opened: nothing is left of what played before.
    void Open(std::shared_ptr<const MediaInfo> info, const Wish& wish);
    void Begin() { hasBegun_ = true; }    // the first picture or sound has come

    const std::shared_ptr<const MediaInfo>& Info() const { return info_; }
    const MediaProgram& Program() const { return info_->Program(program_); }    // its sound plays, or comes soon
    int Shown() const { return shown_; }
    // Of a feed: they are shown as soon as their time comes. They may be those that were lost.
    int Coming() const { return coming_; }

    // ---- Another wish ----
    enum class Way {
        OpenAnew,         // all streams
        Reconnect,        // the playlist: what doesn't play isn't fetched
        TakeAtOnce,       // the sound; other pictures join in
        AwaitPictures,    // what plays goes on until they come, and the new sound begins with them
    };
    // `endOf` tells up to when a stream has come, or no time.
    Way WayTo(const Wish& wish, const std::function<int64_t(int)>& endOf) const;
    void Await(const Wish& wish);
    void Take(std::shared_ptr<const MediaInfo> info, const Wish& wish);
    bool IsOtherProgram(const Wish& wish) const { return &info_->Program(wish.program) != &Program(); }

    // ---- What happens to them ----
    void TakeLate(std::shared_ptr<const MediaInfo> info, const Wish& wish);    // other streams have come up
    void Lose();                                                               // a feed sends only its sound
    void Join();                                                               // those that were to come are there
    void GiveUp(int streamIndex);                                              // it has ended, or can't be decoded

private:
    int Find(const Wish& wish) const;

    std::shared_ptr<const MediaInfo> info_;    // the latest
    int program_ = 0, shown_ = -1, coming_ = -1;
    bool hasBegun_ = false;
};

}    // namespace nolvaret
