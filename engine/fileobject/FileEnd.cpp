// The end of what the file object plays, on the delivering thread: where it is, who hears of it, and what follows.
#include <algorithm>
#include <chrono>
#include <cmath>

#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "foundation/FrameFlags.h"
#include "foundation/TextTools.h"
#include "output/OutputOptions.h"
#include "packer/Passage.h"
#include "packer/TargetOptions.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

// In the range as it is now. Takes no lock: an out point must not be missed because another file is being opened.
CCoZFile::OutPoint CCoZFile::PlaceInRange(const Z_TIME& time, double rate) {
    const double start = ToSeconds(time.rtStartTime), stop = ToSeconds(time.rtEndTime);
    const bool hasRange = departure_.Get().fade != Departure::BehindRange && !IsTimedByList();
    const FilmRange range = hasRange ? PresentRange() : FilmRange();
    const double in = range.in;
    double out = range.out;
    if (options_->isNetwork.Get()) {    // it only runs forwards, and its reader knows no end
        rate = std::abs(rate);
        if (hasRange && out <= in && programme_.IsInterrupted()) out = std::max(options_->duration.Get(), in + kMargin);
    }
    const bool hasOut = out > in;
    if (hasOut && EndForPictures(in, out) > out) {
        // By such a range a client ends news: they show nothing more, unless they repeat it.
        if (programme_.IsInterrupted() && !ReadOption(Tree(), output_options::kLoop)) return OutPoint::Beyond;
        out = EndForPictures(in, out);
    }

    // A stretch that begins in the frame of the in point shows it, or a range within one frame would show none.
    const bool isBelow = rate < 0 && in > start + kMargin && !(StartsStretch(time.eFFlags) && in < stop - kMargin);
    const bool isLastOfMedia = time.eFFlags & eZFF_Last;
    const bool onlyEnds = stretch_.Get().onlyEnds;
    if (isLastOfMedia &&
        (rate < 0 || !hasOut || onlyEnds || EqualNoCase(Tree().Get("file::out_point.mode", ""), "eof")))
        return isBelow || IsPauseRepeat(time.eFFlags) ? OutPoint::Beyond : OutPoint::Last;
    if (rate > 0 && hasOut)
        return start + kMargin >= out ? OutPoint::Beyond : stop + kMargin >= out ? OutPoint::Last : OutPoint::Inside;
    if (rate < 0) return isBelow ? OutPoint::Beyond : in > start - kMargin ? OutPoint::Last : OutPoint::Inside;
    return OutPoint::Inside;
}

// An end that is just being told needs no other.
bool CCoZFile::NewsAreOver_I(int64_t stood) {
    if (!programme_.IsInterrupted() || ending_ > 0 || stretch_.Get().reached == ShownStretch::Begins) return false;
    const bool isFeed = options_->isNetwork.Get();    // it only runs forwards; a film stands still for its disk
    const double next = position_ + (isFeed ? ToSeconds(stood) + FrameLength() : std::copysign(FrameLength(), rate_));
    Z_TIME time{};
    time.rtStartTime = ToRefTime(next);
    time.rtEndTime = ToRefTime(next + FrameLength());
    return PlaceInRange(time, rate_) == OutPoint::Beyond;
}

bool CCoZFile::IsRelay() { return static_cast<bool>(readers_.Current().As<IZRelay_I>()); }

// Another object's frames are marked as the last where our "duration" ends: that object has more.
void CCoZFile::GoOnBehindDuration(Z_TIME* time) {
    if (!(time->eFFlags & eZFF_Last) || !IsRelay()) return;
    const Departure departure = departure_.Get();
    if (departure.fade == Departure::BehindRange || departure.isDetached) time->eFFlags &= ~(eZFF_Last | eZFF_Pause);
}

bool CCoZFile::HasNewEnd() {
    if (IsTimedByList()) return false;
    RangeEnd end;
    {
        Hold hold(rangeEndLock_);
        end = rangeEnd_;
    }
    GoOnBehindDuration(&end.time);
    return PlaceInRange(end.time, rate_) < end.place;
}

CCoZFile::OutPoint CCoZFile::OutPointCheck(Z_TIME* time, double rate, bool* cameAsLast) {
    frameProgress_ = true;
    // The film has turned round while its last frame was on the way here: more follows that now.
    const bool isReverse = time->eFFlags & eZFF_Reverse;
    if (isReverse != (rate < 0) && !IsStreamTarget()) time->eFFlags &= ~eZFF_Last;
    GoOnBehindDuration(time);
    const double start = ToSeconds(time->rtStartTime);
    const bool isOvertaken = Passage::AnyIsOvertaken();
    if (isOvertaken && !StandsInPause()) return OutPoint::HeldBack;
    const Z_TIME frame = Passage::WholeFrame(*time);
    if (WaitsForFade() || handOver_.HoldsBack(ToSeconds(frame.rtStartTime), ToSeconds(frame.rtEndTime), rate < 0))
        return OutPoint::HeldBack;
    if ((time->eFFlags & eZFF_Last) && cameAsLast) *cameAsLast = !IsRelay();
    OutPoint result = PlaceInRange(frame, rate);
    if (result == OutPoint::Beyond && !Passage::BeginsFrame(*time)) result = OutPoint::Last;    // the rest of it
    const bool onlyEnds = stretch_.Get().onlyEnds;
    if (result == OutPoint::Last && !Passage::EndsFrame(*time) && !onlyEnds) result = OutPoint::Inside;
    if (result != OutPoint::Inside) {
        Hold hold(rangeEndLock_);
        rangeEnd_ = {frame, result};
    }

    if (result != OutPoint::Inside)
        time->eFFlags |= eZFF_Last;
    else
        stretch_.GoesOn();    // also behind its end, as a stream that has come back
    // After a seek the position is where that leads, also while a frame from before it is on its way.
    double before = position_;
    if (result != OutPoint::Beyond && !isOvertaken && !IsDeliveryRecalled())
        position_.compare_exchange_strong(before, start);
    if (result == OutPoint::Last) stretch_.Reaches(ShownStretch::LastGoesOut);
    return result == OutPoint::Last && onlyEnds ? OutPoint::Beyond : result;
}

void CCoZFile::OnHeldBefore(int64_t distance) {
    double before = position_;
    if (!IsDeliveryRecalled()) position_.compare_exchange_strong(before, before - ToSeconds(distance));
}

// Its delivery lasts as long as it is shown. What interrupts the film meanwhile has found it before its end.
void CCoZFile::OnLastFrameOut() {
    stretch_.LastIsOut();
    programme_.LastIsOut(stretch_.Arrived());
}

// Of the last picture, for a client's new target. News are old soon, but another film would be lost.
std::chrono::milliseconds CCoZFile::LongestStand() {
    const std::chrono::milliseconds longest(ReadOption(Tree(), target_options::kReadFileWait, "file"));
    const bool hasOthers = GetInternalReceiver() > 0 || programme_.HasNext();
    return hasOthers && !coming_.AnyFilm() ? std::min(longest, usualOpening.load()) : longest;
}

// What a client is just opening follows, if it comes soon: then this isn't the end. It has that time once: the film
// behind what ends here may be at its own end.
void CCoZFile::AwaitTarget(IUnknown* ended, bool loops) {
    const auto begin = std::chrono::steady_clock::now();
    auto isOver = [&] { return std::chrono::steady_clock::now() - begin >= LongestStand(); };
    const auto player = coming_.AreAwaited() && !loops ? FilmPlayer() : nullptr;
    if (loops || (player && player->FilmRepeats_I(Identity()) == S_OK)) return;    // it can come in the next pass
    bool stands = false;
    while (coming_.AreAwaited() && IsPlaying() && MayDeliver(ended) && !isOver()) {
        stands = stretch_.Reaches(ShownStretch::LastStands);
        SleepMillisecond();
    }
    if (stands) stretch_.TakesBack();
    if (stands && isOver()) coming_.MarkLate();
}

HRESULT CCoZFile::OnEndOfFile(const char16_t* channel, IUnknown* source, int32_t direction, bool cameAsLast) {
    if (direction == 0) return E_INVALIDARG;
    if (!PackerIsCurrentSource_I(source)) return S_FALSE;
    stretch_.Reaches(ShownStretch::LastShown);
    if (WaitsForFade()) return PACKER_E_NOT_NOW;
    watchDog_.Get(*this).TellSignal(QueryFor<IZPacker_I>(source), true);
    AtEnd here(*this);
    if (direction > 0 && LeavesLostFilm()) direction = -1;
    const ComPtr<IZFile> reader = QueryFor<IZFile>(source);
    if (double now = 0; reader && SUCCEEDED(reader->FileInOutGet(nullptr, nullptr, &now)))
        KeepTrueDuration(Tree(), TargetPath(), now);
    TellPluginsOfEnd(source, direction);    // one that fails doesn't hold up what comes next
    Delay().Notify(source, direction);

    AwaitTarget(source, direction > 0);
    if (!PackerIsCurrentSource_I(source)) return S_FALSE;
    const std::optional<WaitingTarget> next = programme_.Next();
    // A film's own "loop" waits with it: what interrupts it repeats only if it was given one too.
    const bool repeats = direction > 0 && next && next->interruptedAt && next->settings->GetAttribute("loop", nullptr);
    if (next ? !next->interruptedAt : Repeats())
        if (const auto player = FilmPlayer(); player && player->FilmEnds_I(Identity(), !next) == S_OK)
            return EndPlaying(channel, source, cameAsLast);
    if (next && !repeats) {
        const std::string_view how = next->interruptedAt ? "break" : "next";
        FireFileEvent("EOF", how);
        const HRESULT hr = SwitchToNext_Int(source);
        if (hr == S_FALSE) return hr;
        if (SUCCEEDED(hr)) {
            FireFileEvent("start", how);
            return S_OK;
        }
    }
    if (direction < 0 || !readers_.Current()) return EndPlaying(channel, source, cameAsLast);

    FireFileEvent("EOF", "loop");
    const HRESULT hr = repeats || IsStreamTarget() ? E_NOTIMPL : SwitchToNext_Int(source);
    if (hr == S_FALSE) return hr;
    // A stream can't be opened twice, and a file may have gone or open slowly: then the same reader begins again.
    if (FAILED(hr)) RewindReader(source);
    if (IsStreamTarget()) {
        SetStreamTime(position_);
        if (!programme_.IsInterrupted()) TellFilmBegins(true);
    }
    FireFileEvent("start", "loop");
    if (const auto player = FilmPlayer()) player->FilmLoops_I(Identity());
    return S_OK;
}

// An end that finds no receiver waits for the item's next turn, and holds up nothing until then.
bool CCoZFile::PackerIsBusy_I() {
    const bool tellsEnd = ending_ > 0 && endsHere_ != this && !PackerWaitsForReceiver_I();
    return tellsEnd || FileOutput::PackerIsBusy_I();
}

HRESULT CCoZFile::EndPlaying(const char16_t* channel, IUnknown* source, bool cameAsLast) {
    const bool feedsOwner = GetInternalReceiver() != 0;
    // First: who hears of the end may ask at once.
    if (IsDeliveryRecalled() || !stretch_.Reaches(cameAsLast ? ShownStretch::MediaEnded : ShownStretch::Ended))
        return E_ABORT;    // a position has come, or is just coming
    HRESULT hr = OnReceiverEOS(channel, source, feedsOwner && cameAsLast);
    // A position has come instead, or the receiver will hear of it again.
    if (hr == E_ABORT || hr == PACKER_E_NOT_NOW) stretch_.TakesBack();
    if (hr == E_ABORT) return hr;
    const bool follows = programme_.HasNext() || Repeats();
    const bool goesOn = follows || !PackerIsCurrentSource_I(source);    // with what was queued
    if (hr != PLAYLIST_S_IN_TRANSITION && !goesOn && ReadOption(Tree(), player_options::kEofStop)) {
        if (Turn turn(*this, "eof_stop", source); turn) StopPlaying();
        if (!feedsOwner) RewindReader(source);
    }
    FireFileEvent("EOF", "stop");
    const bool isInNextPass = IsTimedByList() && !cameAsLast && stretch_.Arrived() != stretch_.Number();
    return isInNextPass ? S_FALSE : hr;    // which begins with the frame that came behind the range
}

// A stream only goes on, and a film that is lost ends.
bool CCoZFile::Repeats() {
    return ReadOption(Tree(), output_options::kLoop) && !IsStreamTarget() && FilmSupply_I() != FilmSupply::Lost;
}

// On air, in a list that has something else to play.
bool CCoZFile::CanBeLeft() {
    const auto player = FilmPlayer();
    return player && player->FilmCanBeLeft_I(Identity()) == S_OK;
}

// With nothing else to play it stands, and repeats as soon as its disk answers.
bool CCoZFile::LeavesLostFilm() {
    if (!stretch_.Get().isLost) return false;
    const bool canBeLeft = CanBeLeft();
    if (!canBeLeft) stretch_.Set(&ShownStretch::isLost, false);
    return canBeLeft;
}

void CCoZFile::RewindReader(IUnknown* reader) {
    position_ = GetNextItemInOut(reader, Tree().Get("file::in_preroll", 0.0), -1, rate_, Tree().GetPropsNode("file"));
}

// ---- A transition leads away ----

HRESULT CCoZFile::FilmFadesOut_I() {
    return ComCall([&] {
        const bool isOver = !IsPlaying() || stretch_.Get().reached == ShownStretch::MediaEnded;
        const bool staysInRange = isOver || ReadOption(Tree(), output_options::kLoop);
        departure_.FadesOut(programme_.Present().number, staysInRange ? Departure::InRange : Departure::BehindRange);
        if (staysInRange) return isOver ? S_FALSE : S_OK;
        if (HasNewEnd()) stretch_.HasMore();
        GoOnBehindOldEnd();
        return S_OK;
    });
}

HRESULT CCoZFile::FilmLeavesHere_I(int64_t) {
    departure_.FadesFrom(programme_.Present().number, position_);
    return S_OK;
}

HRESULT CCoZFile::FilmGoBack_I(double position) {
    return ComCall([&] {
        Turn turn(*this, "FilmGoBack");    // what just takes over would go on where the fade has come
        const double left = departure_.TakePlace();
        if (position < 0 && left < 0) return S_FALSE;
        if (position < 0) position = left + kMargin;
        if (HasFadedOut()) return IsStreamTarget() ? S_FALSE : GoBackTo(position);
        const std::optional<WaitingTarget> next = programme_.Next();
        if (!next || !next->interruptedAt) return S_FALSE;
        programme_.SetPlace(*next, position);
        const ComPtr<IZFile> reader = readers_.Other().As<IZFile>();
        if (reader) reader->FilePosSet(position, 0);
        // Inside a nested list it hasn't waited for the end of the fade.
        const bool hasBegun = std::abs(position_ - BeginningOf(Tree().GetPropsNode("file"))) > kMargin;
        return hasBegun && !IsStreamTarget() ? FilePosSet(-1, 0) : S_OK;
    });
}

// If its range ends before that by now, the next frame tells so without being shown: a position would lead to the last
// picture.
HRESULT CCoZFile::GoBackTo(double position) {
    const bool isOver = PresentRange().IsBehind(position, rate_);
    const ComPtr<IZFile> reader = isOver ? readers_.Current().As<IZFile>() : nullptr;
    if (!reader) return FilePosSet(position, 0);
    stretch_.Begin();
    position_ = position;
    return reader->FilePosSet(position, 0);
}

HRESULT CCoZFile::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    if (receiver) {    // first: the frame that waits for it goes out at once
        departure_.Connects();
        ProgrammeSetOver_I(false);
    }
    const HRESULT hr = FileOutput::PackerReceiverSet_I(receiver, flags);
    if (receiver) {
        ProgrammeSetOver_I(false);    // again: an opening may have just ended
        programme_.TakeLost();
    }
    departure_.EndsFade();
    return hr;
}

// The fade is that of one target: its last picture stands there, and what comes behind it waits.
bool CCoZFile::WaitsForFade() {
    if (departure_.Get().fade == Departure::None) return false;
    const bool isOver = stretch_.Get().IsShown() && programme_.HasNext();
    if (HasFadedOut() && !isOver) return false;
    PackerDeliverEOS_I(nullptr, 1);    // without a channel: it ends nothing that is on air again by now
    return true;
}

}    // namespace nolvaret
