#include "family/decoder/ListedFilms.h"

#include <algorithm>
#include <thread>
#include <utility>

namespace nolvaret {
namespace {

constexpr int kTriesInPlace = 10;    // and then further on with each one
constexpr int64_t kHoleStep = 200 * kMillisecond;

// Also when it has been mounted anew. Damaged films have errors of FFmpeg's own.
bool IsDiskError(int error) { return error == AVERROR(EIO) || error == AVERROR(ESTALE) || error == AVERROR(ENOTCONN); }

}    // namespace

std::optional<OpenMedia::Result> ListedFilms::Judge(Attempt& now) {
    static constexpr Fault<ListedFilms> kFaults[] = {
        {&ListedFilms::HasLostDisk, &ListedFilms::ReadAgain, Result::Broken},       // for as long as a single film
        {&ListedFilms::HasLostFilm, &ListedFilms::LeaveOutRest, Result::Broken},    // the next one has gone
        {&ListedFilms::IsBehindGap, &ListedFilms::LeaveOutGap, {}},                 // one was cut short
        {&ListedFilms::HasEnded, nullptr, Result::End},
        {&ListedFilms::IsLate, nullptr, Result::Silent},
    };
    if (now.error >= 0) ConvertTimes(*now.packet, Media().streams[now.packet->stream_index]->time_base);
    return FindFault(*this, kFaults, now);
}

void ListedFilms::FindStart(const SeekTo& to) {
    error_ = {};
    if (to.time != kNoTime) soughtTo_ = to.time - kEarly;
    Film::FindStart(to);
}

int64_t ListedFilms::TimeOf(const AVPacket& packet) const {
    return FromStreamTime(packet.pts, connection_.media->streams[packet.stream_index]->time_base);
}

int64_t ListedFilms::ToMainTime(int64_t time) const {
    return ToStreamTime(time, connection_.media->streams[main_]->time_base);
}

bool ListedFilms::HasLostDisk(const Attempt& now) { return now.errors == 1 && IsDiskError(now.error); }

// FFmpeg reads none on after an error of its disk. So the list is opened anew, for as long as FileInput would try
// again. What still can't be read while the disk gives the rest is passed over.
bool ListedFilms::ReadAgain(Attempt&) {
    const ReadingTime& time = reading_.time;
    const int64_t readTo = places_[main_].read;
    if (error_.since == 0 || readTo > error_.at) error_ = {readTo, NowMs()};
    TakeBackLast();
    const int longest = reading_.options->readFileWait.Get();
    while (!time.IsInterrupted() && (NowMs() - error_.since < longest || !reading_.IsAwaited())) {
        std::this_thread::sleep_for(kShortRest);
        reading_.time.Begin(LongestRead());
        const int64_t from = places_[main_].read;
        const int64_t before = soughtTo_ - kSecond;
        if (!ReadIndexAgain() || !(from == kNoTime ? Jump(before, before <= 0) : Resume())) continue;
        const int64_t passed = (++error_.tries - kTriesInPlace) * kHoleStep;
        if (from != kNoTime && passed > 0) GoBackTo(main_, from + ToMainTime(passed));
        return true;
    }
    return LeaveOutRestOfFilm(std::exchange(error_.hasLeftOut, true));
}

// The packet of each stream before an error may be torn.
void ListedFilms::TakeBackLast() {
    Hold hold(reading_.lock);
    for (int i = 0; i < std::ssize(places_); ++i) {
        const int64_t before = std::exchange(places_[i].before, kNoTime);
        if (before != kNoTime && reading_.queues.TakeBackLast(i)) places_[i].read = before;
    }
}

// One that was deleted or damaged since the opening, which FFmpeg can't open. Asked once more, it tells of the disk.
bool ListedFilms::HasLostFilm(const Attempt& now) { return now.errors == 2 && IsDiskError(now.error); }

// Of a film that was cut short since the list was opened: FFmpeg begins the next one when it should have ended.
bool ListedFilms::IsBehindGap(const Attempt& now) {
    if (now.error < 0 || !now.mayWait) return false;
    const int64_t end = PlayedTo();
    return !reading_.time.IsInterrupted() && TimeOf(*now.packet) > end + kLeastOfFilm;
}

bool ListedFilms::LeaveOutGap(Attempt& now) {
    const int64_t end = PlayedTo(), next = TimeOf(*now.packet);
    if (reading_.time.IsInterrupted()) return false;
    const ShorterList shorter = CloseGap(List(), end, next);
    // It may have lost its index too, and can't be opened then.
    return !shorter.text.empty() && (GoOnWith(shorter) || LeaveOutRestOfFilm(0));
}

bool ListedFilms::LeaveOutRest(Attempt&) { return LeaveOutRestOfFilm(0); }

// The others may lie on another disk. `more` of them are lost too.
bool ListedFilms::LeaveOutRestOfFilm(size_t more) {
    const std::string list = List();
    for (const int64_t end = PlayedTo(); !reading_.time.IsInterrupted(); ++more) {
        const ShorterList shorter = nolvaret::LeaveOutRest(list, end, more);
        if (shorter.text.empty()) return false;
        if (GoOnWith(shorter)) return true;
    }
    return false;
}

bool ListedFilms::GoOnWith(const ShorterList& list) {
    const std::string before = List();
    const auto open = [&](const std::string& text) {
        reading_.time.Begin(LongestRead());
        File()->Exchange(text);
        return ReadIndexAgain();
    };
    for (Place& place : places_) place.known = kNoTime;
    if (open(list.text) && GoBackTo(main_, ToMainTime(list.next + kEarly))) return true;
    open(before);
    return false;
}

// What was read of a list is shown or heard up to then, unless there is another order by now.
int64_t ListedFilms::PlayedTo() {
    Hold hold(reading_.lock);
    int64_t end = soughtTo_;
    for (int i = 0; i < std::ssize(places_); ++i) end = std::max(end, reading_.queues.ShownTo(i));
    return end;
}

}    // namespace nolvaret
