#include "fileobject/WatchDog.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <thread>

#include "fileobject/FileTurn.h"
#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "packer/TargetOptions.h"
#include "platform/system/DiskState.h"
#include "platform/system/WorkPool.h"
#include "readers/ReaderCreation.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {
namespace {

using namespace server_options;

constexpr double kSecondTry = 1.0;                     // seconds further, after an opening that the file refused
constexpr std::chrono::milliseconds kTryAgain{500};    // while the disk gives nothing
constexpr std::chrono::seconds kTryFilmAgain{1};       // while red stands in for it
constexpr std::chrono::milliseconds kLongestLack{500}, kRestInLack{50};    // of threads or memory in this process
constexpr std::chrono::seconds kLongestLook{1};                            // at a disk that may not answer either
constexpr int kMostRefusals = 2;
constexpr int kMostDeaths = 5;    // of servers in the opening: as many as one place may cost

StreamSignal SignalOf(const ComPtr<IZPacker_I>& reader) {
    const auto hosted = reader.As<IZHosted_I>();
    return hosted ? hosted->SignalGet_I() : StreamSignal::Good;
}

// Not only this film can't be read, so it will go on when its disk is back.
bool IsDiskAway(const std::string& film) {
    const auto isOut = std::make_shared<std::atomic<bool>>(true);
    const std::future<void> look =
        StartWork([isOut, folder = std::filesystem::path(film).parent_path().native()] { *isOut = IsDiskOut(folder); });
    look.wait_for(kLongestLook);
    return *isOut;
}

}    // namespace

bool CCoZFile::WatchDog::IsBroken(const ComPtr<IZPacker_I>& reader) {
    double rate;
    const ComPtr<IZFile> file = IsHosted(reader.Get()) ? reader.As<IZFile>() : nullptr;
    const HRESULT hr = file ? file->FileRateGet(&rate) : S_OK;
    return hr != S_OK && hr != E_NOTIMPL;
}

bool CCoZFile::WatchDog::IsLost(const ComPtr<IZPacker_I>& reader, bool isOnAir) {
    return SignalOf(reader) > (isOnAir ? StreamSignal::HungUp : StreamSignal::Whole);
}

bool CCoZFile::WatchDog::IsSending(const ComPtr<IZPacker_I>& reader) {
    return reader && SignalOf(reader) <= StreamSignal::Ahead;
}

bool CCoZFile::WatchDog::IsWhole(IUnknown* reader) {
    return SignalOf(QueryFor<IZPacker_I>(reader)) == StreamSignal::Whole;
}

bool CCoZFile::WatchDog::StartWatchDogThread() {
    if (thread_.GetState() == WorkerThread::State::Runs) return false;
    const int32_t checkTime = ReadOption(file_.Tree(), kCheckTime, "object");
    if (checkTime < 1 || !ReadOption(file_.Tree(), kExternalProcess, "object")) return false;
    return SUCCEEDED(thread_.Start(
        "watch-dog", [this, checkTime](ThreadControl& thread) { WatchDogThreadProc(thread, checkTime); }));
}

void CCoZFile::WatchDog::WatchDogThreadProc(ThreadControl& thread, int32_t checkTime) {
    lockWait_ = 0;
    places_ = {};
    while (thread.Wait(static_cast<uint32_t>(checkTime))) {
        ComPtr<CCoZFile> alive;    // may be the last reference: then we have gone with it, and the wait says so
        const ComPtr<IZPacker_I> current = file_.readers_.Current(), other = file_.readers_.Other();
        const bool hasNews = SignalOf(current) != signal_;
        const bool isBroken = file_.IsPlaying() && IsBroken(current);
        if (!isBroken) NotePlaying(current);
        if (const auto left = isBroken ? nullptr : file_.readers_.TakeSuccessor()) left->PackerClose_I();
        const bool isStuck = (IsHosted(current.Get()) || IsHosted(other.Get())) && IsLockStuck(checkTime);
        const bool isOtherBroken = IsBroken(other), hasTarget = file_.programme_.HasNext();
        if (isOtherBroken && !hasTarget) file_.readers_.StartHasMoved();    // a loop's next pass opens once more
        const StreamSignal waiting = SignalOf(other);                       // of what is interrupted, or queued
        const bool isOtherLost =
            (isOtherBroken && hasTarget) || waiting == StreamSignal::HungUp || waiting == StreamSignal::Gone;
        const bool isLacking = file_.IsPlaying() && StandsIn(current) && Clock::now() >= nextFilmTry_;
        if (!(isBroken || isStuck || hasNews || isOtherLost || isLacking) || !file_.AddRefIfAlive()) continue;
        alive = ComPtr<CCoZFile>::Attach(&file_);
        ComCall([&] {    // without memory, again at the next check
            if (hasNews) TellSignal(current);
            if (isOtherLost) file_.OpenAgainLater(other);
            if (isStuck) FreeStuckLock();
            if (isBroken) OnBroken(current);
            if (isLacking) TryFilmAgain(current);
            return S_OK;
        });
    }
}

void CCoZFile::WatchDog::Fire(std::string_view what, bool sync) {
    file_.FireEvent(file_.TargetName(), "watch-dog", what, file_.Identity(), sync);
}

void CCoZFile::WatchDog::NotePlaying(const ComPtr<IZPacker_I>& reader) {
    const auto hosted = file_.IsPlaying() && IsOnAir() ? reader.As<IZHosted_I>() : nullptr;
    if (hosted && !PendingPosition(*hosted)) places_.Plays(file_.position_);
}

bool CCoZFile::WatchDog::IsOnAir() { return file_.GetInternalReceiver() <= 0 || file_.HasReceiver(); }

// Off air, or in a pause: the disk has all the time until it goes on.
bool CCoZFile::WatchDog::IsUnseen() { return !IsOnAir() || file_.StandsInPause(); }

// The reader of a stream connects anew by itself.
void CCoZFile::WatchDog::TellSignal(const ComPtr<IZPacker_I>& reader, bool hasEnded) {
    if (thread_.GetState() != WorkerThread::State::Runs) return;
    StreamSignal now = SignalOf(reader);
    if (hasEnded && now > StreamSignal::HungUp) now = StreamSignal::Gone;
    if (now == StreamSignal::Gone && !hasEnded && IsOnAir()) return;    // its end comes, and tells both in order
    const StreamSignal before = signal_.exchange(now);
    if (now == before || now < StreamSignal::Connecting) return;
    const bool sync = hasEnded && file_.FiresAtOnce();    // as the "EOF" that follows
    if (before < StreamSignal::Connecting) Fire("update", sync);
    if (now == StreamSignal::Gone) Fire("update-failed", sync);
}

// ---- An object lock that stays taken while no frame passes ----

bool CCoZFile::WatchDog::IsLockStuck(int32_t checkTime) {
    bool moves = file_.frameProgress_.exchange(false) || file_.ObjectLock().GetOwnerThreadId() == 0;
    if (!moves) {
        DeliveryLock::Guard hold(file_.frameLock_, [] { return true; });
        moves = !hold;    // a frame is on its way
    }
    lockWait_ = moves ? 0 : lockWait_ + checkTime;
    if (moves) return false;
    const int64_t limit = ReadOption(file_.Tree(), kLockMaxTime, "object");
    const bool isUrl = file_.TargetPath().find("://") != std::string::npos;
    const int64_t opening =
        ReadOption(file_.Tree(), isUrl ? target_options::kOpenUrlWait : target_options::kOpenFileWait, "file");
    return limit >= 1 && opening >= 1 && lockWait_ >= limit + opening;
}

void CCoZFile::WatchDog::FreeStuckLock() {
    if (TakeServerProcess(file_.readers_.Current().Get()) == 0) TakeServerProcess(file_.readers_.Other().Get());
    Fire("object-locked");
    lockWait_ = 0;
}

// ---- A broken reader ----

void CCoZFile::WatchDog::OnBroken(const ComPtr<IZPacker_I>& reader) {
    if (const auto link = reader.As<IZLink_I>(); broken_.reader != link) {
        broken_ = {link};
        Fire("error-access");
    }
    const auto hosted = reader.As<IZHosted_I>();
    if (!broken_.endsOnAir) {
        if (PlaysOut(reader)) return;
        if (Clock::now() < nextTry_) return;
        bool hasFailed = false;
        Reopen(reader, &hasFailed);
        if (hasFailed) Fire("update-failed");    // with the locks free: a plug-in may call the list
    }
    // A list doesn't listen to the end of an item that isn't on air yet.
    if (broken_.endsOnAir && IsOnAir()) {
        broken_.endsOnAir = false;
        hosted->StreamEnd_I();
    }
}

// It has all its frames, or its last one is on air: another reader would tell the end a second time.
bool CCoZFile::WatchDog::PlaysOut(const ComPtr<IZPacker_I>& reader) {
    const auto hosted = reader.As<IZHosted_I>();
    if (PendingPosition(*hosted)) return false;
    return hosted->AtEndGet_I() == S_OK || (file_.stretch_.Get().IsShown() && reader->PackerIsBusy_I());
}

void CCoZFile::WatchDog::Reopen(const ComPtr<IZPacker_I>& broken, bool* hasFailed) {
    auto isOver = [&] { return !file_.IsPlaying() || file_.readers_.Current() != broken || PlaysOut(broken); };
    if (isOver()) return;
    if (!std::exchange(broken_.isUpdated, true)) Fire("update");
    if (std::string target = file_.TargetPath(); std::exchange(target_, target) != target) places_ = {};
    const bool wasLost = file_.stretch_.Get().isLost;

    // First, while the broken one delivers what it has.
    const auto hosted = broken.As<IZHosted_I>();
    Successor next = OpenSuccessor(*hosted);
    LostReader lost = Describe(next);
    Turn turn(file_, "WATCH_DOG", isOver);
    LockGuard hold(file_.ObjectLock(), "WATCH_DOG", isOver);
    if (!turn || !hold || isOver()) {    // stopped meanwhile: again after the next start
        if (next.reader) next.reader->PackerClose_I();
        return;
    }

    const double direction = file_.rate_ < 0 ? -1 : 1;
    const std::optional<double> pending = PendingPosition(*hosted);
    const double position = pending.value_or(file_.position_);
    const bool wasWaiting = pending && FileReaders::HasPicture(broken.Get());
    ReopenPlaces places = places_;
    std::optional<double> place =
        wasWaiting ? places.AfterWaiting(position, direction) : places.After(position, direction);
    if (place && next.isSecondTry) *place += direction * kSecondTry;
    const bool isCutShort = place && direction > 0 && hosted->IsRewritten_I() && EndsBefore(next.reader, *place);
    lost.hasPlace = place.has_value();
    lost.isShownAgain = place == position && !isCutShort;
    lost.isBehindEnd = isCutShort || (place && place != position && IsBeyondEnd(*place, direction));
    lost.stands = file_.StandsInPause();

    using Remedy = LostReader::Remedy;
    Remedy remedy = lost.Find();
    if (remedy == Remedy::ShowRed && !(next.reader = OpenRed())) remedy = Remedy::TryAgain;    // for lack of threads
    const bool isTried = lost.isOpen ? remedy != Remedy::AwaitEndOfPause : remedy == Remedy::ShowRed;
    if (isTried) places_ = places;
    switch (remedy) {
        case Remedy::LeaveToList:
            if (next.reader) next.reader->PackerClose_I();
            nextTry_ = Clock::now() + kTryAgain;
            if (IsUnseen()) return;
            file_.stretch_.Set(&ShownStretch::isLost, true);
            *hasFailed = !wasLost;
            broken_.endsOnAir = lost.isUnreadable;
            return;
        case Remedy::TryAgain:
            nextTry_ = Clock::now() + kTryAgain;
            return;
        case Remedy::AwaitEndOfPause:
            nextTry_ = Clock::now();
            next.reader.As<IZFile>()->FilePlayStart();    // a feed drops what is old by then
            file_.readers_.KeepSuccessor(next.reader);
            return;
        case Remedy::ShowRed:
            *hasFailed = true;
            place = position;
            break;
        case Remedy::End:
            next.reader = nullptr;
            break;
        case Remedy::GoOn:
            break;
    }
    broken_.endsOnAir = !next.reader;
    if (!next.reader) return;
    ChangeOver(*hosted, next.reader, *place - position);
    standIn_ = lost.isOpen ? nullptr : next.reader.As<IZLink_I>();
    nextFilmTry_ = Clock::now() + kTryFilmAgain;
}

LostReader CCoZFile::WatchDog::Describe(const Successor& next) {
    LostReader lost{.isOpen = static_cast<bool>(next.reader),
                    .isLate = next.isLate,
                    .isUnreadable = next.isUnreadable,
                    .isStream = file_.IsStreamTarget(),
                    .isInList = file_.GetInternalReceiver() > 0};
    lost.awaitsTurn = lost.isInList && !IsOnAir();
    lost.canBeLeft = lost.isInList && !lost.awaitsTurn && (file_.programme_.HasNext() || file_.CanBeLeft());
    const bool isNeeded = !lost.isOpen && lost.isInList && !lost.canBeLeft;
    if (lost.isUnreadable && isNeeded && IsDiskAway(target_)) {
        lost.isUnreadable = false;
        lost.isLate = true;
    }
    return lost;
}

// The red picture that plays for a film that couldn't be opened: its disk, or this program, may have lacked something
// for a moment only. A place that kills every server stays red.
bool CCoZFile::WatchDog::StandsIn(const ComPtr<IZPacker_I>& reader) {
    return standIn_ && reader && reader.As<IZLink_I>() == standIn_;
}

void CCoZFile::WatchDog::TryFilmAgain(const ComPtr<IZPacker_I>& red) {
    if (file_.CanBeLeft())    // a client has added another film, or a feed is there by now
        red.As<IZFile>()->FilePosSet(file_.rate_ < 0 ? 0 : file_.options_->duration.Get(), 0);
    else
        file_.OpenAnew();
    nextFilmTry_ = Clock::now() + kTryFilmAgain;
}

// The file has opened before, so a server that dies in the opening may have had reasons of its own.
CCoZFile::WatchDog::Successor CCoZFile::WatchDog::OpenSuccessor(IZHosted_I& broken) {
    if (const ComPtr<IZPacker_I> waits = file_.readers_.TakeSuccessor()) {
        if (!IsBroken(waits)) return {waits};
        waits->PackerClose_I();
    }
    const Clock::time_point latest = Clock::now() + kLongestLack;
    for (int refusals = 0, deaths = 0; refusals < kMostRefusals && deaths < kMostDeaths && file_.IsPlaying();) {
        ComPtr<IZPacker_I> reader;
        HRESULT hr = broken.SuccessorCreate_I(reader.Put());
        const bool isUnreadable = hr == S_FALSE;
        // Its list needn't wait for this, unless it is another film by now.
        if (isUnreadable && !broken.IsRewritten_I() && !IsUnseen()) file_.stretch_.Set(&ShownStretch::isLost, true);
        if (SUCCEEDED(hr)) hr = file_.readers_.OpenSuccessor(reader);
        if (SUCCEEDED(hr)) return {reader, refusals > 0, false, isUnreadable};
        if (isUnreadable) return {.isUnreadable = true};
        if (hr == Z_E_TIMEOUT) return {.isLate = true};
        const bool isLack = hr == E_OUTOFMEMORY;
        if (isLack && Clock::now() < latest)
            std::this_thread::sleep_for(kRestInLack);
        else if (isLack || hr == FILE_E_SERVER_ENDED)    // for a server it has waited already
            return {};
        else
            ++(hr == Z_E_PEER_FAILED ? deaths : refusals);
    }
    return {};
}

// Where the reader was sent, until a frame from there is taken: an item that waits for its turn reports no position.
std::optional<double> CCoZFile::WatchDog::PendingPosition(IZHosted_I& reader) {
    double position;
    if (reader.PendingPositionGet_I(&position) != S_OK) return std::nullopt;
    return position >= 0 ? position : file_.rate_ < 0 ? file_.options_->duration.Get() : 0.0;
}

bool CCoZFile::WatchDog::EndsBefore(const ComPtr<IZPacker_I>& successor, double place) {
    const auto film = successor.As<IZFile>();
    double length = 0;
    return film && SUCCEEDED(film->FileInOutGet(nullptr, nullptr, &length)) && length > 0 && place >= length;
}

bool CCoZFile::WatchDog::IsBeyondEnd(double place, double direction) {
    if (file_.IsStreamTarget()) return false;
    const FilmRange range = file_.RangeOf(file_.Tree().GetPropsNode("file"));
    return direction > 0 ? place >= std::min(range.End(), range.duration) : place <= range.in;
}

// In the lost film's format and range. It has options of its own, so the object keeps its path and length.
ComPtr<IZPacker_I> CCoZFile::WatchDog::OpenRed() {
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("z-props");
    SetNodeAttribute(options, "file::in", file_.options_->in.Get(), true);
    SetNodeAttribute(options, "file::out", file_.options_->out.Get(), true);
    SetNodeAttribute(options, "file::duration", file_.options_->duration.Get(), true);
    ComPtr<IZPacker_I> reader;
    if (FAILED(CreateImageReader(options, &reader))) return nullptr;
    const Z_AV_PROPS lost = file_.Formats().GetSlot(eZFT_Input);
    reader.As<IZFile>()->FileNameSet(u"red", nullptr);
    reader.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &lost.vidProps);
    reader.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &lost.audProps);
    return SUCCEEDED(reader->PackerOpen_I(nullptr)) ? reader : nullptr;
}

// Behind the last picture that was shown, or further on by `jump`. In a pause that picture stays.
void CCoZFile::WatchDog::ChangeOver(IZHosted_I& broken, const ComPtr<IZPacker_I>& successor, double jump) {
    const auto reader = successor.As<IZFile>();
    const double preroll = std::abs(ReadOption(file_.Tree(), target_options::kPrerollIn, "file"));
    file_.LeaveReader();
    double place = file_.position_;
    if (!file_.IsStreamTarget() && !file_.StandsInPause()) broken.NextPositionGet_I(&place);
    const std::optional<double> pending = PendingPosition(broken);
    place = pending.value_or(place) + jump;
    const double rate = file_.rate_;
    reader->FileRateSet(rate);
    reader->FilePosSet(place, preroll);
    file_.ReplaceReader(file_.position_ + jump, successor);
    // Clients steer without a turn, and until now that went to the broken one.
    if (file_.rate_ != rate) file_.PassRate();
    if (const std::optional<double> now = PendingPosition(broken); now && now != pending)
        reader->FilePosSet(*now, preroll);
}

}    // namespace nolvaret
