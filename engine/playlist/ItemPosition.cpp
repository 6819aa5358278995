#include "playlist/ItemPosition.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "fileobject/OwnFilm.h"
#include "fileobject/PlayRangeEnd.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameRuntime.h"
#include "foundation/PlaybackRate.h"
#include "foundation/ValueText.h"
#include "output/OutputOptions.h"
#include "packer/PackerInterfaces.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "readers/GraphChoice.h"

namespace nolvaret {
namespace {

constexpr int64_t kFewFrames = kSecond / 10;

// A filter graph plays forwards only.
bool PlaysThroughGraph(IUnknown* inner) {
    const auto props = QueryFor<IZProps>(inner);
    const auto file = QueryFor<IZFile>(inner);
    BStr decoder, path;
    if (!props || !file || props->PropsGet(u"file::decode", decoder.Put()) != S_OK) return false;
    file->FileNameGet(path.Put());
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("file");
    SetNodeAttribute(options, target_options::kDecoder.path, decoder.Utf8());
    return WantsFilterGraph(options, path.Utf8());
}

// Backwards that is the place of the last picture.
bool IsBeginning(double position, const PlayRange::Values& range, IZFile* file) {
    const bool isAtEnd = range.out > range.in && ToRefTime(position + 2 * kMargin) > range.out;
    return ToRefTime(position) <= range.in || (isAtEnd && PlaysBackwards(file));
}

}    // namespace

void ItemPosition::Begin(IUnknown* object) {
    object_.Begin(QueryFor<IUnknown>(object));
    Breaks().FollowShift(Film().shift);
}

// ---- Range, length and speed ----

void ItemPosition::UpdateRange(PlayRange::Scope scope) {
    range_.CalcPlayRange(scope);
    if (scope != PlayRange::Scope::Range) {
        const bool isShared = scope == PlayRange::Scope::NewItem && Record()->Items().size() > 1;
        SetPositions(isShared ? range_.Get().in : range_.Get().position);    // the object stands where another item is
        if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) ItemTimeWithBreaks(playing->Position(), true);
    }
    if (IsCommand()) UpdateGoal();
    const int64_t timeOnAir = FindTimeOnAir(range_.Get());
    const NestedList nested(&Owner());
    bool beginsTimed = false;
    times_->startsAt = nested ? nested->items.StartTime(range_.Get().in, range_.Get().out, &beginsTimed) : kNoTime;
    times_->beginsTimed = beginsTimed;
    times_->endsAt = nested ? nested->items.EndTime(range_.Get().in, range_.Get().out) : kNoTime;
    Hold hold(positionLock_);    // of two updates at once the later one is copied last
    const PlayRange::Values range = range_.Get();
    times_->playDuration = range.duration;
    times_->timeOnAir = timeOnAir;
    times_->isRecording = range.isRecording;
}

// The item's own rate counts only where it converts its frames itself.
double ItemPosition::Speed() {
    const double rate = std::abs(rateFactor_);
    std::string converts;
    if (rate != 0 && rate != 1)
        PropsGetAny(InnerObject().Get(), std::string("object::").append(output_options::kConvertInItem.path),
                    &converts);
    return ParseBoolText(converts) ? rate : 1;
}

// Its breaks have rates of their own, and some may be missing.
int64_t ItemPosition::FindTimeOnAir(const PlayRange::Values& range) {
    const int64_t media = range.out - range.in;
    int64_t inBreaks = range.duration - media;
    if (inBreaks > 0)
        for (const BreakList::Entry& entry : Breaks().Entries())
            if (entry.item->Times().isMissing) inBreaks -= entry.Share();
    const NestedList nested(&Owner());
    const int64_t time = nested ? nested->items.TimeOnAir(range.in, media) : media;
    const double speed = Speed();
    return inBreaks + (speed == 1 ? time : std::llround(static_cast<double>(time) / speed));
}

int64_t ItemPosition::PlaceBreaks(const PlayRange::Values& range) {
    FollowShift(Film().shift);
    ResortBreak(range);
    return Breaks().Duration();
}

int64_t ItemPosition::LeftOnAir() {
    const int64_t duration = GetItemPlayDuration(), left = duration - PlayPosition(), time = TimeOnAir();
    return time == duration || duration <= 0 ? left : std::llround(static_cast<double>(left) * time / duration);
}

int64_t ItemPosition::GrownDuration() {
    // S_FALSE: the file is still being recorded.
    double length = 0;
    if (FileInOutGet(nullptr, nullptr, &length) == S_FALSE) UpdateRange();
    return times_->playDuration;
}

bool ItemPosition::LacksLength() const { return range_.Get().length <= 0; }

double ItemPosition::RateIn(const ListRate& listRate) {
    const double rate = listRate() * rateFactor_;
    const bool isForwardOnly =
        NeedsItemTime() || PlaysOtherObject() || (rate < 0 && PlaysThroughGraph(InnerObject().Get()));
    return isForwardOnly ? std::abs(rate) : rate;
}

// Of two concurrent calls the one that sets it last may have read the older rate, and sets it again. Under a lock a
// nested list's step, for which this waits, couldn't come here.
bool ItemPosition::FollowRate(const ListRate& listRate) {
    const ComPtr<IZFile> file = InnerFile();
    if (!file) return false;
    double before = 1, rate = 0;
    file->FileRateGet(&before);
    do {
        rate = RateIn(listRate);
        file->FileRateSet(rate);
    } while (rate != RateIn(listRate));
    return std::signbit(rate) != std::signbit(before);
}

void ItemPosition::SetOwnRate(double rate) {
    if (std::signbit(rateFactor_.exchange(rate)) != std::signbit(rate)) Record()->cue.MarkMoved();
}

// ---- Where it stands ----

int64_t ItemPosition::Position() const {
    Hold hold(positionLock_);
    return position_;
}

int64_t ItemPosition::PlayPosition() const {
    Hold hold(positionLock_);
    return playPosition_;
}

void ItemPosition::SetPositions(int64_t position, int64_t played, bool isOfFrame) {
    const NestedList nested(&Owner());
    Hold hold(positionLock_);
    if (isOfFrame && IsDeliveryRecalled()) return;              // a seek leads elsewhere
    if (nested) Breaks().FollowShift(nested->items.Shift());    // the position has
    position_ = position;
    playPosition_ = played;
}

void ItemPosition::FollowShift(int64_t shift) {
    if (!IsPlaylistItem()) {
        if (Breaks().FollowShift(shift) == 0) return;
        QueueWork([item = ComPtr<CCoZItem>(&Owner())] { item->BreakChanged(); });    // its range has moved
        return;
    }
    const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak();
    Hold hold(positionLock_);
    const int64_t by = Breaks().FollowShift(shift);
    if (!Breaks().Now().cursor) return;    // at the start of a pass there is no place that could move
    position_ += by;
    if (!playing || playing->HasClockTime()) playPosition_ += by;    // else it is the break's, which stays
}

int64_t ItemPosition::GetBreakPosition(int64_t position) {
    return std::max<int64_t>(position - range_.Get().in + Breaks().TimeBefore(position, false), 0);
}

int64_t ItemPosition::ItemTimeWithBreaks(int64_t position, bool store, std::optional<bool> isNews) {
    if (IsCommand()) return times_->offset;
    int64_t played, place;
    const bool isNewsTime = isNews ? *isNews : IsInterrupted();
    bool stands = isNewsTime || (IsPlaylistItem() && IsInterrupted());    // inside by a break at its time of day, too
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak(); playing && playing->HasClockTime()) {
        const int64_t inBreak = playing->ItemTimeWithBreaks(position, store, isNews) - playing->ListOffset();
        return times_->offset + PlayPosition() + inBreak;    // as with what interrupts the film
    } else if (playing) {
        played = playing->ItemTimeWithBreaks(position, store, isNews);    // its offset counts in our play time
        place = playing->ListOffset() + playing->PlayPosition();          // stands while something interrupts the break
        position = Breaks().PlayingKey();
        stands = false;    // what interrupts the item waits too
    } else if (isNewsTime && !IsPlaylistItem()) {
        double in = 0;
        if (const ComPtr<IZFile> news = InnerFile()) news->FileInOutGet(&in, nullptr, nullptr);
        const int64_t shown = std::max<int64_t>(position - ToRefTime(in), 0);    // below: the last of other news
        return times_->offset + PlayPosition() + shown;    // the list's time runs on, the film stands
    } else {
        const int64_t inItem = position - range_.Get().in, inBreaks = Breaks().TimeBefore(position, true);
        played = inItem + inBreaks;
        place = std::max<int64_t>(inItem, 0) + inBreaks;
    }
    if (store && !stands) SetPositions(position, place, isNews.has_value());
    return times_->offset + played;
}

// What stands at the item counts first, then what its file was told: the reader of a stream knows no end.
LiveItemTime::Range ItemPosition::LiveRange() {
    LiveItemTime::Range range{std::max(ReadOption(Tree(), list_options::kIn), 0.0),
                              ReadOption(Tree(), list_options::kOut),
                              Tree().Get(item_options::kLiveDuration.path, 0.0)};
    LiveItemTime::Range told;
    if (const ComPtr<IZFile> file = InnerFile()) file->FileInOutGet(&told.in, &told.out, &told.duration);
    if (range.out <= range.in && told.out > told.in) {
        range.in = told.in;
        range.out = told.out;
    } else if (range.in == 0 && range.out == 0) {
        range.in = told.in;
    }
    if (range.duration <= 0) range.duration = told.duration;
    if (range.duration <= 0) range.duration = item_options::kLiveDuration.absent;
    return range;
}

bool ItemPosition::GetItemInOut(Z_TIME* time, int64_t stood) {
    if (!live_.IsSent()) Breaks().FollowStood(stood);
    return live_.GetItemInOut(time, LiveRange(), stood);
}

bool ItemPosition::IsOverAfter(int64_t stood) {
    if (IsTimedOnAir()) return live_.IsOverAfter(stood, LiveRange());
    const auto film = InnerObject().As<IZOwnFilm_I>();
    return film && film->NewsAreOver_I(stood);
}

HRESULT ItemPosition::SeekInner(double position, bool precise) {
    if (IsCommand()) return E_NOINTERFACE;
    HRESULT hr = S_OK;
    if (const auto film = InnerObject().As<IZOwnFilm_I>()) {
        hr = film->FilmResume_I(false);
        if (FAILED(hr)) return hr;
        if (InterruptedAt()) position = -1;    // it begins with that
    }
    live_.SetPosition(ToRefTime(position));    // first: the next frame may come at once
    if (ComPtr<IZFile> file = PositionedFile()) {
        hr = file->FilePosSet(position, precise ? 0 : -1);
        if (position < 0) file->FilePosGet(&position);
    } else if (position < 0) {
        position = LiveRange().in;
    }
    // A film stands on its last picture there, which may come only after a start.
    if (const PlayRange::Values range = range_.Get(); !range.isLive && range.out > range.in)
        position = std::min(position, LastPlace(ToSeconds(range.in), ToSeconds(range.out)));
    if (SUCCEEDED(hr)) ++Record()->seeks;
    SetPositions(ToRefTime(position));
    return hr;
}

HRESULT ItemPosition::ItemFilePosSet(double position, bool precise) {
    if (!IsBeginning(position, range_.Get(), InnerFile().Get())) CallOffNews();    // a place in the film, not its turn
    if (position >= 0 && FadesIntoBreak() && SendTo(position)) return S_OK;
    Record()->cue.MarkSeeked();
    return SeekInner(position, precise);
}

// Unlike a client's position this doesn't call off news that it has been given since, nor those still being opened.
void ItemPosition::ReturnTo(double position) {
    if (!IsPlaylistItem() && HasNewsFirst(Film())) return;
    Record()->cue.MarkSeeked();
    SeekInner(position, true);
}

void ItemPosition::TakeBack() {
    const std::shared_ptr<ObjectRecord> record = Record();
    const ComPtr<IZLink_I> last = record->lastOnAir.Get();
    if (!last || last == QueryFor<IZLink_I>(Identity()) || IsTimedOnAir() || Phase() == ePP_Closed) return;
    bool isMoved = false;
    record->cue.ToStart([&] { isMoved = SUCCEEDED(SeekInner(ToSeconds(Position()), true)); });
    if (isMoved && Position() != range_.Get().in) record->cue.MarkSeeked();
}

HRESULT ItemPosition::BeginNextPass(double position) {
    const auto film = InnerObject().As<IZOwnFilm_I>();
    if (!film || film->NewsFirst_I(position) != S_OK) return ItemFilePosSet(position);
    const PlayRange::Values range = range_.Get();
    const int64_t start = PlaysBackwards(InnerFile().Get()) ? range.out : range.in;
    ++Record()->seeks;
    SetPositions(position < 0 ? start : ToRefTime(position));
    return S_OK;
}

void ItemPosition::ForgetPosition() {
    Record()->cue.MarkMoved();
    if (!IsPlaylistItem()) SeekInner(-1, true);    // that one stays where it was
}

void ItemPosition::CueToStart(const ListRate& listRate, int64_t playsUntil) {
    auto start = [&] {
        const PlayRange::Values range = range_.Get();
        if (RateIn(listRate) > 0) return range.in;
        if (playsUntil >= range.duration) return range.out;
        return range.in + Breaks().MapPlayPosToBreak(playsUntil - ToRefTime(kMargin), false).inItem;
    };
    const bool isThere = Record()->cue.ToStart([&] {
        if (IsPlaylistItem() && HasNewsFirst(Film())) return;    // a position would end them
        // A nested list that was left in the middle, perhaps in a pause, begins anew as one that has ended.
        if (IsPlaylistItem() && Phase() == ePP_Running) InnerFile()->FilePlayStop(0);
        if (Record()->cue.IsInUse()) return;    // a handler of that stop has sent it elsewhere
        FollowRate(listRate);
        // A nested list finds its own start, with its commands, and with what it gets before its turn.
        const bool isWhole = RateIn(listRate) > 0 || playsUntil >= range_.Get().duration;
        SeekInner(IsPlaylistItem() && isWhole ? -1 : ToSeconds(start()), true);
    });
    if (!isThere) return;
    // Also when it was opened there, or an item that shares the object has done the seek.
    SetPositions(start());
    live_.SetPosition(range_.Get().in);
}

// Else it has been disconnected.
bool ItemPosition::FadesIntoBreak() { return IsInBreak() && ItemPackerReceiverGet(); }

bool ItemPosition::SendTo(double position) {
    if (!OwnFile() || PlaysOtherObject()) return false;
    Record()->cue.SendTo(ToRefTime(position));
    ++Record()->seeks;
    SetPositions(ToRefTime(position));
    return true;
}

// Its position stays what it was: nothing of this is on air.
void ItemPosition::GoBack() {
    ItemCue& cue = Record()->cue;
    const bool isSent = cue.IsSent();
    cue.ToWhereLeft([&](int64_t time) {
        if (const NestedList nested(&Owner()); nested && !IsInterrupted())
            return GoTo(isSent ? time : nested->position.WhereLeft());
        if (PlaysOtherObject()) {    // runs on, but what the transition has taken isn't of its time
            const ComPtr<IZFile> file = OwnFile();
            if (!file) return;
            live_.MarkGap();
            file->FilePosSet(ToSeconds(Position()), 0);
            return;
        }
        const auto film = PositionedFile().As<IZOwnFilm_I>();
        if (film && film->FilmGoBack_I(ToSeconds(time) + kMargin) == S_OK) ++Record()->seeks;
    });
}

void ItemPosition::GoTo(int64_t time) {
    const ComPtr<IZFile> file = OwnFile();
    if (!file || PlaysOtherObject()) return;                         // runs on
    if (IsPlaylistItem() && IsOutside(time, *file.Get())) return;    // it has ended by now, or does with its next frame
    ++Record()->seeks;
    file->FilePosSet(ToSeconds(time) + kMargin, 0);
    if (IsPlaylistItem()) file->FilePlayStart();    // it may have ended
}

void ItemPosition::WaitAt(int64_t time) {
    if (FadesIntoBreak() && SendTo(ToSeconds(time))) return;
    const ComPtr<IZFile> file = PositionedFile();
    double last = 0;    // of its pictures that was shown: it waits with the next one, or with its first
    if (!file || FAILED(file->FilePosGet(&last))) return;
    if (time > range_.Get().in && std::abs(ToRefTime(last) - time) < kFewFrames) return;
    Record()->cue.LeaveAt(time);
    Record()->cue.ToWhereLeft([&](int64_t) { GoTo(time); });
}

void ItemPosition::StandBehindBreak(bool forward) {
    const BreakList::PlayPoint point = Breaks().BehindPlaying(forward);
    const int64_t position = range_.Get().in + point.inItem;
    const bool isAtEnd = forward && point.isOver;
    // The last picture was shown before the break.
    const int64_t shown = forward && point.inItem > 0 ? FpsToFrameDuration(range_.Get().inputRate, 0) : 0;
    const int64_t place = point.inItem - shown + Breaks().TimeBefore(position, true);
    SetPositions(position, isAtEnd ? GetItemPlayDuration() : place);
}

bool ItemPosition::IsBehindRange() {
    const ComPtr<IZFile> file = IsPlaylistItem() ? nullptr : OwnFile();
    double position = 0;
    return file && SUCCEEDED(file->FilePosGet(&position)) && IsOutside(ToRefTime(position + kMargin), *file.Get());
}

bool ItemPosition::HasFadedOut() {
    const ItemCue& cue = Record()->cue;
    if (!cue.HasLeft() || cue.IsSent() || HasWaitingTarget()) return false;    // that follows when it ends on air
    if (const NestedList nested(&Owner()); nested)
        return nested->owner.ListState() == eZS_Stopped && !nested->play.HasNeverPlayed();
    return IsBehindRange() || (!NeedsItemTime() && !PlaysOtherObject() && Phase() == ePP_Ended);
}

bool ItemPosition::IsCutShort() {
    const ComPtr<IZFile> file = IsPlaylistItem() ? nullptr : OwnFile();
    return file && IsOutside(Position() + ToRefTime(kMargin), *file.Get());
}

// Behind its end: before its start, if that has moved, it isn't over.
bool ItemPosition::IsOutside(int64_t time, IZFile& file) const {
    const PlayRange::Values range = range_.Get();
    double rate = 1;
    file.FileRateGet(&rate);
    return range.out > range.in && (rate < 0 ? time < range.in : time >= range.out);
}

// Its list goes on from where the film stands: stopped in front of it, or with its first picture until its start time.
bool ItemPosition::IsToBegin() {
    if (PlaysBackwards(InnerFile().Get())) return false;
    const int64_t in = range_.Get().in, position = Position();
    if (IsStopped()) return position == in || Record()->cue.IsAtStart();
    return position <= in && !IsInterrupted() && NestedList::IsAwaited(Owner());
}

// Under its break: it has yet to begin, or marks that are taken back now have sent it there.
bool ItemPosition::WaitsAtIn() {
    const ComPtr<IZFile> film = PositionedFile();
    double place = 0;
    return film && SUCCEEDED(film->FilePosGet(&place)) && ToRefTime(place - kMargin) <= range_.Get().in;
}

// Marks that leave out the place where a stop has left the film move it. It goes back there once they don't.
void ItemPosition::StayWhereStopped() {
    const ComPtr<IZFile> film = IsPlaylistItem() || !IsStopped() ? nullptr : PositionedFile();
    const ePlayPhase phase = Phase();
    if (!film || Record()->cue.HasLeft() || (phase != ePP_Stopped && phase != ePP_Running)) return;
    double place = 0;
    if (FAILED(film->FilePosGet(&place)) || ToRefTime(place) == Position()) return;
    const int64_t shown = Record()->cue.IsSeeked() ? 0 : FpsToFrameDuration(range_.Get().inputRate, 0);
    GoTo(Position() + (PlaysBackwards(film.Get()) ? -shown : shown));
}

// What stands at its in point follows that.
HRESULT ItemPosition::MoveMarks(const std::function<HRESULT()>& move) {
    return ComCall([&] {
        const bool isInBreak = IsInBreak() && !FadesIntoBreak();
        const bool isAtIn = !IsPlaylistItem() && (isInBreak ? WaitsAtIn() : IsToBegin());
        const HRESULT hr = move();
        if (FAILED(hr)) return hr;
        RangeChanged();
        if (!isAtIn) {
            if (!isInBreak) StayWhereStopped();
            return hr;
        }
        if (isInBreak) {
            const BreakList::PlayPoint behind = Breaks().BehindPlaying(!PlaysBackwards(InnerFile().Get()));
            if (!behind.isOver) WaitAt(range_.Get().in + behind.inItem);
            return hr;
        }
        auto begin = [this] { SeekInner(ToSeconds(range_.Get().in), true); };
        if (!Record()->cue.ToStart(begin)) begin();    // on air
        return hr;
    });
}

// ---- What interrupts it ----

bool ItemPosition::GoesOnBehindItsEnd(bool isLost) {
    const auto film = InnerObject().As<IZOwnFilm_I>();
    const bool repeats = !HasWaitingTarget();
    if (!film || film->FilmNext_I(isLost) != S_OK) return false;
    if (!repeats) {
        if (IsPlaylistItem()) Breaks().GoOnBehindEnd();
        return true;
    }
    Breaks().Rewind();
    if (const auto list = container_.Get().As<IZFilmPlayer_I>()) list->FilmLoops_I(InnerObject().Get());
    return true;
}

// One that takes over goes on behind the last picture of the other one, which may have been of another kind.
void ItemPosition::FilmBegins(bool isAnew) {
    const PlayRange::Values left = range_.Get();
    const double rate = left.inputRate;
    const int64_t next = Position() + (rate > 0 ? ToRefTime(1 / rate) : 0);
    UpdateRange();
    if (isAnew || !left.isLive) live_.SetPosition(isAnew ? 0 : next);    // a live one counts on by itself
}

void ItemPosition::MarkLeft(bool isOver) {
    Breaks().MarkLeft();
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) playing->MarkLeft(isOver);
    if (const auto film = InnerObject().As<IZOwnFilm_I>()) film->FilmLeft_I(isOver);
}

void ItemPosition::EndNews() {
    if (const ComPtr<CCoZItem> playing = Breaks().GetPlayingBreak()) playing->EndNews();
    if (const auto film = InnerObject().As<IZOwnFilm_I>()) film->NewsEnd_I();
}

bool ItemPosition::HasNewsFirst(const FilmState& film) {
    if (!film.isInterrupted) return false;
    double position = film.position;
    const auto list = InnerObject().As<IZPlaylist>();
    if (list && list->PlaylistPosGet(nullptr, nullptr, nullptr, &position) != S_OK) return false;
    return ToRefTime(position) <= range_.Get().in;
}

void ItemPosition::TurnNews(const ListRate& listRate) {
    const auto film = InterruptedAt() ? InnerObject().As<IZOwnFilm_I>() : nullptr;
    if (!film) return;
    const double in = ToSeconds(range_.Get().in), out = ToSeconds(range_.Get().out);
    film->FilmGoBack_I(RateIn(listRate) > 0 ? in : LastPlace(in, out));
}

void ItemPosition::GoBehindNews(int64_t time, bool isOver) {
    if (isOver) return ReturnToEnd();
    if (const auto film = InnerObject().As<IZOwnFilm_I>()) film->FilmGoBack_I(ToSeconds(time) + kMargin);
}

bool ItemPosition::PlaysNews() {
    const FilmState film = Film();
    return film.isInterrupted && !IsPlaylistItem() && (!HasNewsFirst(film) || ItemPackerReceiverGet());
}

bool ItemPosition::HasBegunNews() {
    const ComPtr<IZFile> file = InterruptedAt() ? InnerFile() : nullptr;
    double position = 0, in = 0;
    return file && SUCCEEDED(file->FilePosGet(&position)) && SUCCEEDED(file->FileInOutGet(&in, nullptr, nullptr)) &&
           position > in + kMargin;
}

void ItemPosition::BeginNewsAgain() {
    const ComPtr<IZFile> file = InterruptedAt() && !HasBegunNews() ? InnerFile() : nullptr;
    if (file) file->FilePosSet(-1, 0);
}

void ItemPosition::CallOffNews() {
    EndNews();
    if (IsPlaylistItem() && HasNewsFirst(Film())) SeekInner(ToSeconds(range_.Get().in), true);
    if (const auto film = InnerObject().As<IZOwnFilm_I>(); film && film->FilmResume_I(true) == S_OK)
        Record()->cue.MarkMoved();
}

}    // namespace nolvaret
