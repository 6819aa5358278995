// Films that a text names, and which play as one (FilmList.h). FFmpeg reads them by itself, and gives up soon.
#pragma once
#include <memory>
#include <optional>

#include "family/decoder/Film.h"
#include "family/decoder/FilmList.h"

namespace nolvaret {

class ListedFilms final : public Film {
public:
    using Film::Film;

    void FindStart(const SeekTo& to) override;

private:
    std::optional<Result> Judge(Attempt& now) override;
    bool HasLostDisk(const Attempt& now);
    bool ReadAgain(Attempt& now);
    bool HasLostFilm(const Attempt& now);
    bool LeaveOutRest(Attempt& now);
    bool IsBehindGap(const Attempt& now);
    bool LeaveOutGap(Attempt& now);

    bool LeaveOutRestOfFilm(size_t more);
    bool GoOnWith(const ShorterList& list);
    void TakeBackLast();
    int64_t PlayedTo();
    std::string List() const { return ReadText(*File()->Context()); }
    int64_t TimeOf(const AVPacket& packet) const;
    int64_t ToMainTime(int64_t time) const;

    // Of the disk.
    struct Error {
        int64_t at = kNoTime;       // how far the main stream was read, in its own time
        int64_t since = 0;          // ms
        int tries = 0;              // that could open the list
        bool hasLeftOut = false;    // what lay there first
    } error_;
    int64_t soughtTo_ = 0;
};

}    // namespace nolvaret
