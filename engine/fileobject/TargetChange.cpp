// Another target that a client gives: it opens beside what plays, and takes over as soon as it has a picture.
#include "fileobject/TargetChange.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "fileobject/ChangeType.h"
#include "fileobject/FileTurn.h"
#include "fileobject/FilmOptions.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "framework/SavedState.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"
#include "readers/ImageTarget.h"
#include "readers/OpenTargets.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

using Clock = std::chrono::steady_clock;
using Present = FileReaders::Present;

constexpr double kLongestFilm = 1e9;                      // seconds
constexpr double kLongestWait = 10, kLeastLead = 0.12;    // seconds
constexpr int kMostAims = 3;
constexpr std::chrono::milliseconds kStands{100};

}    // namespace

HRESULT CCoZFile::FileNameGet(BSTR* path) {
    if (!path) return E_POINTER;
    return ComCall([&] {
        *path = BStr(TargetName()).Detach();
        return S_OK;
    });
}

HRESULT CCoZFile::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        XMLNodePtr node = XMLParse::CreateNode("file");
        ParseAttributes(node, ToUtf8(params), {.paths = true});
        KeepFFmpegOptions(*node);
        return FileNameSetEx(ToUtf8(path), node);
    });
}

HRESULT CCoZFile::FileNameSetEx(const std::string& path, const XMLNodePtr& params, bool isSameFilm) {
    const auto type = ReadChangeType(params);
    const bool forceClose = GetNodeAttribute(params, "force_close", false);
    params->RemoveAttributes({"change_type", "force_close"});
    for (std::string_view name : {"in", "out", "duration"})    // no film is so long: a slip in a document
        if (std::abs(GetNodeAttribute(params, name, 0.0)) > kLongestFilm) params->RemoveAttribute(name);
    if (GetNodeAttribute(params, "in", 0.0) < 0) SetNodeAttribute(params, "in", 0.0);
    ChangeCompanionPaths(params, {}, PathForDocument);
    Change change{.cause = isSameFilm ? Change::Cause::Option : Change::Cause::Client,
                  .type = type,
                  .path = WholePath(path),
                  .given = path,
                  .params = params,
                  .forceClose = forceClose};
    if (HRESULT hr = ChangeTarget(change); FAILED(hr)) return path.empty() ? S_OK : hr;    // what plays goes on
    if (!change.plays && ReadOption(Tree(), player_options::kAutoStart)) FilePlayStart();
    return S_OK;
}

// What opens slowly makes room for what another client sends. News come all the same, unless that is another film.
HRESULT CCoZFile::ChangeTarget(Change& change) {
    change.departure = departure_.Number();    // another one may follow before the change before this is done
    HRESULT hr = TryChange(change);
    while (hr == E_ABORT && change.IsNews() && change.room == ComingTargets::Room::ForNews) {
        AwaitWhile([&] { return coming_.Any(); });
        hr = TryChange(change);
    }
    if (!change.ended.empty()) FireEvent(change.ended, "EOF", "break", Identity(), FiresAtOnce());
    return hr;
}

// In three steps. What plays goes on during the second one, which may take long.
HRESULT CCoZFile::TryChange(Change& change) {
    using Room = ComingTargets::Room;
    const bool madeRoom = std::exchange(change.room, Room::None) != Room::None;    // else both would do so for ever
    const bool isNews = change.IsNews();    // it may turn out to be the present target once more
    if (change.IsClients()) coming_.Add(isNews);
    const HRESULT hr = ComCall([&] {
        Changing one(*this, "FileNameSet", [&] {
            if (change.IsClients() && GetState() < eZS_Stopped) readers_.EndOpenings();    // of the one before it
            if (!change.ComesAtOnce() || madeRoom) return;
            if (coming_.MakeRoom(change.IsNews() ? Room::ForNews : Room::ForFilm, usualOpening))
                readers_.EndOpening(FileReaders::kIncoming);
        });
        if (!one) return Z_E_LOCK_GIVEN_UP;
        opened_ = {};
        HRESULT hr = BeginChange(change);
        return hr == S_OK ? EndChange(change, OpenTarget(change)) : hr;
    });
    if (change.IsClients()) coming_.Remove(isNews);
    return hr;
}

// What wasn't called for by a client gives way to the turn of this object, which may also have begun without it.
bool CCoZFile::IsWanted(const Change& change) {
    if (change.waiting) return IsPlaying() && readers_.Other() == change.waiting;
    return !change.IsOnlyOffAir() || (IsOffAir() && (change.IsSameFilm() || programme_.FindLost(change.target)));
}

// S_OK: it opens beside the present one, which stays until then. S_FALSE: the next start opens it.
HRESULT CCoZFile::BeginChange(Change& change) {
    Turn turn(*this, "FileNameSet");
    if (!turn) return Z_E_LOCK_GIVEN_UP;
    if (!IsWanted(change)) return E_ABORT;
    if (change.waiting) return BeginRenewal(change);
    ChangeType& type = change.type;
    const uint64_t before = std::exchange(change.departure, departure_.Number());
    if (type == ChangeType::Break && before != change.departure)
        return E_ABORT;    // all others are for the next one too
    const bool plays = change.plays = IsPlaying();
    change.isOnAir = IsOnAir();
    // With nothing else to play, what is queued comes at once.
    const eZState state = GetState();
    const bool hasFailed = state != eZS_Closed && (state < eZS_Stopped || !readers_.Current());
    const bool isAlone = TargetPath().empty() || hasFailed || (plays && change.forceClose) ||
                         (Phase() == ePP_Ended && GetInternalReceiver() == 0);    // no list that would go on to it
    change.isOtherFilm = (IsQueued(type) || type == ChangeType::Break) && !TargetPath().empty();
    if (IsQueued(type) && isAlone) type = ChangeType::Normal;
    if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetChanged();
    const PlayedTarget present = programme_.Present();
    if (change.IsSameFilm()) {
        change.path = present.path;
        change.given = present.given;
    }
    const bool again = type == ChangeType::Break && change.path.empty();    // the present target, from its start
    if (!change.target.file) change.target = again ? PresentTarget(change.params) : MakeTarget(change);
    change.target.opensLate = type == ChangeType::NextNoCache;
    change.target.takesOver = type == ChangeType::Replace;
    change.target.isRenewed |= change.IsSameFilm();
    if (type == ChangeType::Replace) change.position = position_;
    // It may hold what the new one needs, or a start has just opened it.
    const bool leaves = change.forceClose || GetState() < eZS_Stopped;
    if (leaves) {
        Draining makesRoom(*this, Draining::OneReader);
        if (ComPtr<IZPacker_I> current = readers_.TakeCurrent()) CloseReader(current.Get());
    }

    const bool isBeside = plays ? type != ChangeType::NextNoCache : GetState() == eZS_Stopped && !IsQueued(type);
    if (!isBeside) {
        if (!again) SetTarget(change);
        return S_FALSE;
    }
    if (again) type = ChangeType::Replace;
    change.present = present.number;
    change.before = PresentOptions();
    return S_OK;
}

// In a turn.
HRESULT CCoZFile::BeginRenewal(Change& change) {
    if (const std::optional<WaitingTarget> next = programme_.Next())
        change.target = *next;
    else    // the present one's next pass
        change.target = {
            .path = TargetPath(), .file = Tree().GetPropsNode("file"), .settings = XMLParse::CreateNode("file")};
    if (!change.target.interruptedAt) return S_OK;
    if (change.target.interruptedAt->shown.IsShown()) return E_ABORT;    // it only ends
    change.position = change.target.interruptedAt->position;
    if (change.position >= 0) ReadNextPosition(change.waiting.Get(), &change.position);
    return S_OK;
}

// The options of the present one hold for it too, but not what was said about that target itself, nor about its film if
// this is another one.
WaitingTarget CCoZFile::MakeTarget(const Change& change) {
    const auto& [type, path, params] = std::tie(change.type, change.path, change.params);
    WaitingTarget target{.path = path,
                         .given = change.given,
                         .file = XMLParse::CreateNode("file"),
                         .settings = XMLParse::CreateNode("file")};
    const XMLNodePtr& node = target.file;
    const std::optional<WaitingTarget> own = programme_.Own();
    const bool replaces = type == ChangeType::Replace;
    {
        ReadGuard hold(PropsLock());
        MergeAttributes(own && !replaces ? own->file : Tree().GetPropsNode("file"), node, eZUT_Update);
    }
    const bool hasLength = IsImageFileName(path) != ImageKind::None || IsDurationGiven();
    RemoveForeign(node, {.isOtherFilm = change.isOtherFilm, .replaces = replaces, .hasLength = hasLength});
    if (change.isOtherFilm) MergeAttributes(NewObjectsFile(), node, eZUT_Update, kOfTheFilm);
    MergeAttributes(params, node, eZUT_Update, {}, kOfTheObject);
    if (!replaces) ResolveTimes(node, GetNodeAttribute(params, "video::rate", 0.0));
    SetNodeAttribute(node, "path", path);
    if (XMLNodePtr info = GetNode(params, "info")) MergeNodes(info, GetNode(node, "info", true), false, eZUT_Update);
    MergeNodes(params, target.settings, false, eZUT_Update);
    return target;
}

// By the client, who tells where a still or a feed ends. That of a film was found.
bool CCoZFile::IsDurationGiven() {
    if (readers_.Current()) return readers_.GetKind() != FileReaders::Kind::File;
    const std::string path = TargetPath();
    return IsRemoteTarget(path) || IsImageFileName(path) != ImageKind::None;
}

// The present target was queued behind that one, which couldn't be opened: it is queued once more.
bool CCoZFile::StandsInFor(const WaitingTarget& target) {
    const std::optional<LostTarget> lost = programme_.FindLost(target);
    return lost && lost->isFilm;
}

// In a turn, while nothing plays. The next opening finds it.
void CCoZFile::SetTarget(Change& change) {
    const ChangeType type = change.type;
    if (IsQueued(type)) return programme_.Queue(change.target);
    if (type == ChangeType::Normal) programme_.Clear();
    if (type == ChangeType::Break) PutBehind(PresentTarget(change.params), StandsInFor(change.target));
    if (type != ChangeType::Break) LoadInputFormats(change.params, Formats());
    if (type != ChangeType::Replace) pendingIn_ = -1;    // where it begins in its direction
    MakePresent(change.target);
    ApplyTarget(change.target);
}

HRESULT CCoZFile::OpenTarget(Change& change) {
    const FileReaders::How how{.present = Present::IsReplaced,
                               .position = change.position,
                               .least = change.waiting ? eZS_Paused : eZS_Error,
                               .isAhead = static_cast<bool>(change.waiting),
                               .files = change.files};
    if (!change.waiting) ReadStubOf(change.target);
    const FileReaders::Target target{change.target.path, change.target.file};
    if (change.cause != Change::Cause::Option) coming_.Opens(change.type == ChangeType::Break);
    const HRESULT hr = readers_.Open(FileReaders::kIncoming, how, &target);
    if (SUCCEEDED(hr) && change.IsSameFilm()) {
        const ComPtr<IZPacker_I> fresh = readers_.Incoming();
        const ComPtr<IZPacker_I> old = change.waiting ? change.waiting : readers_.Current();
        change.moved = HowFarMoved(old.Get(), fresh.Get(), change.target.file, change.position);
        if (const auto file = fresh.As<IZFile>(); file && change.moved != 0) change.SendTo(file.Get(), change.position);
    }
    const bool isShown = FAILED(hr) || IsQueued(change.type) || AwaitPicture(change);
    change.room = coming_.HasOpened();
    if (IsQueued(change.type) && hr == E_ABORT && change.room != ComingTargets::Room::None)
        return S_OK;    // it opens while the other one plays
    return isShown ? hr : E_ABORT;
}

// While the present reader plays on, the incoming one gets ready to take over.
class CCoZFile::Succession {
public:
    Succession(CCoZFile& file, Change& change, ComPtr<IZFile> reader)
        : file_(file), change_(change), reader_(std::move(reader)), shown_(file.position_) {}

    // A stream fills its buffer first, and a film is decoded from its last key frame. False: another target has come
    // before that.
    bool AwaitPicture() {
        auto givesWay = [this] { return change_.ComesAtOnce() && file_.coming_.MakesRoom(); };
        needed_ = Wait(kLongestWait, [&] { return PresentStands(), IsReady() || givesWay(); });
        return IsReady() || !givesWay();
    }
    // The present one still fades out; but it stands in a pause, and while a callback waits for this change.
    void AwaitFade() {
        Wait(kLongestWait, [this] { return file_.departure_.Get().fade == Departure::None || PresentStands(); });
    }
    // The incoming reader is sent to a picture that is still to come, and the present one ends before that.
    void AwaitPlace() {
        const auto latest = Clock::now() + std::chrono::duration<double>(kLongestWait);
        for (int tries = 0; Clock::now() < latest && !IsAtRest(); ++tries)
            if (Meet(tries >= kMostAims)) return;
    }

private:
    double Wait(double longest, const std::function<bool()>& isOver) {
        const auto begin = Clock::now();
        auto waited = [&] { return std::chrono::duration<double>(Clock::now() - begin).count(); };
        auto goesOn = [this] { return file_.IsPlaying() && file_.departure_.Number() == change_.departure; };
        while (goesOn() && !isOver() && waited() < longest) SleepMillisecond();
        return waited();
    }
    bool IsReady() const { return FileReaders::HasPicture(reader_.Get()); }

    bool PresentStands() {
        const ComPtr<IZPacker_I> present = file_.readers_.Current();
        const bool isOut = present && present->PackerIsBusy_I();
        const bool mayBeSlow = !isOut && file_.SilenceGet_I() == 0;    // and no feed whose sender is silent
        if (const double now = file_.position_; std::exchange(shown_, now) != now || mayBeSlow) since_ = Clock::now();
        const std::chrono::duration<double> picture(file_.FrameLength() / std::abs(file_.rate_));
        return change_.stands = Clock::now() - since_ > kStands + picture;
    }

    // Nothing follows what is shown, so the new one may come at once.
    bool IsAtRest() {
        if (!file_.IsPlaying() || !file_.IsOnAir() || file_.StandsInPause()) return true;
        auto hasEnded = [this] { return file_.stretch_.Get().HasEnded(); };
        if (hasEnded()) Wait(kLeastLead, [&] { return !hasEnded(); });    // another pass may begin
        return file_.stretch_.Get().reached >= ShownStretch::LastStands ||
               file_.departure_.Number() != change_.departure;
    }

    // False: the present one has come elsewhere, or to that place before the other was ready. `isLate`: it is always
    // faster, so its next picture waits for the other.
    bool Meet(bool isLate) {
        const bool stood = PresentStands();
        if (stood) {
            change_.SendTo(reader_.Get(), file_.NextPicture());
            Wait(kLongestWait, [this] { return IsReady(); });
        }
        const uint64_t stretch = file_.stretch_.Number();
        auto hasMoved = [&] {
            const ShownStretch now = file_.stretch_.Get();
            return now.number != stretch || now.reached >= ShownStretch::LastStands || PresentStands();
        };
        const double rate = file_.rate_, frame = file_.FrameLength(), lead = kLeastLead + needed_ * 1.5;
        if (stood || isLate) {
            file_.handOver_.Begin(rate < 0 ? kLongestFilm : 0, stretch);
            if (stood && PresentStands()) return true;
        } else {
            const double frames = std::ceil(lead * std::abs(rate) / frame);
            const double place = file_.position_ + (std::copysign(frames, rate) + 0.5) * frame;    // within a picture
            const FilmRange range = file_.RangeOf(file_.Tree().GetPropsNode("file"));
            if (place <= range.in || place >= range.End()) {
                Wait(2 * lead, hasMoved);    // this pass ends before that
                return false;
            }
            change_.SendTo(reader_.Get(), place);
            needed_ = Wait(kLongestWait, [this] { return IsReady(); });
            const double now = file_.position_;
            if (hasMoved() || (rate < 0 ? now <= place : now + frame > place)) return false;
            file_.handOver_.Begin(place, stretch);
        }
        Wait(2 * lead + 2 * frame / std::abs(rate), [&] { return file_.handOver_.Held(stretch) || hasMoved(); });
        if (file_.handOver_.Held(file_.stretch_.Number())) return true;
        file_.handOver_.End();
        return isLate && !hasMoved();    // the present one gives no more pictures
    }

    CCoZFile& file_;
    Change& change_;
    const ComPtr<IZFile> reader_;
    double shown_;                              // by the present one,
    Clock::time_point since_ = Clock::now();    // and since when
    double needed_ = 0;                         // seconds, by the incoming one for a picture
};

// False: another target has come before its first picture.
bool CCoZFile::AwaitPicture(Change& change) {
    const ComPtr<IZFile> reader = readers_.Incoming().As<IZFile>();
    if (change.IsOnlyOffAir()) return AwaitPictureOffAir(change);
    if (!reader || IsInside() || !IsOnAir()) return true;
    Succession succession(*this, change, reader);
    if (!succession.AwaitPicture()) return false;
    if (change.position < 0)
        succession.AwaitFade();
    else if (readers_.Current())    // else it was closed by force, and hands nothing over
        succession.AwaitPlace();
    return true;
}

// Of the incoming reader. What waits until then may be wanted at any time, and another target at once.
bool CCoZFile::AwaitPictureOffAir(const Change& change) {
    const ComPtr<IZPacker_I> reader = readers_.Incoming();
    const auto latest = Clock::now() + std::chrono::duration<double>(kLongestWait);
    auto goOn = [&] { return IsWanted(change) && !coming_.MakesRoom() && Clock::now() < latest; };
    while (reader && !FileReaders::HasPicture(reader.Get()) && goOn()) SleepMillisecond();
    return reader && IsWanted(change) && FileReaders::HasPicture(reader.Get());
}

// The middle of the one behind what the present reader has shown.
double CCoZFile::NextPicture() { return position_ + (std::copysign(1, rate_) + 0.5) * FrameLength(); }

// The latest frame is with a filter or a plug-in of this item. The list won't take it from a reader that has left.
bool CCoZFile::IsBeforeList() {
    ComPtr<IUnknown> list;
    if (GetInternalReceiver() <= 0 || PackerReceiverGet_I(nullptr, list.Put()) != S_OK) return false;
    if (ending_ > 0 || stretch_.Get().IsShown()) return false;
    if (FileOutput::PackerIsBusy_I() || IsDeliveringThread(list.Get())) return false;
    return DeliversHere() || !DeliveryLock::Guard(frameLock_, [] { return true; });
}

// Until its reader has taken over, the present target stays what it is, and what waits stays open.
HRESULT CCoZFile::EndChange(Change& change, HRESULT opened) {
    HRESULT hr = Z_E_LOCK_GIVEN_UP;
    if (Turn turn(*this, "FileNameSet"); turn) {
        if (SUCCEEDED(opened) && !IsWanted(change)) opened = E_ABORT;
        const bool isGivenUp = change.IsOnlyOffAir() && FAILED(opened);    // also where a start or a close is under way
        hr = isGivenUp ? opened : TakeOver(change, opened);
    }
    handOver_.End();
    CloseLater({readers_.TakeIncoming()});
    return hr;
}

// In a turn.
HRESULT CCoZFile::TakeOver(Change& change, HRESULT opened) {
    if (change.waiting) return RenewWaiting(change);
    const ChangeType type = change.type;
    const bool isClosed = GetState() < eZS_Stopped, isPresent = programme_.Present().number == change.present;
    const bool hasLeft = departure_.Number() != change.departure;
    // For news, or behind a last picture that has stood for this.
    const bool hasMissedTurn = hasLeft && (type == ChangeType::Break || (change.IsClients() && coming_.AreLate()));
    const bool comesTooLate = hasMissedTurn || (type == ChangeType::Replace && !isPresent);
    if (isPresent)
        KeepChanges(change.before, PresentOptions(), change.target.file,
                    {.isOtherFilm = change.isOtherFilm,
                     .replaces = type == ChangeType::Replace,
                     .hasLength = IsImageFileName(change.target.path) != ImageKind::None});
    // Its list has closed it until its next turn, or is about to. It may have left the air before this began.
    const bool isHalted = opened == E_ABORT ? !IsPlaying() : SUCCEEDED(opened) && isClosed;
    const bool rests = isHalted && (hasLeft || !change.isOnAir);
    if (rests && !comesTooLate) {
        CloseLater({readers_.TakeCurrent()});
        SetTarget(change);
        return S_OK;
    }
    if (isClosed || comesTooLate) opened = E_ABORT;
    if (FAILED(opened)) {
        // The old one stays, unless the client has closed it by force or wants none.
        const bool isGivenUp = change.forceClose || change.path.empty();
        const bool staysSet = type == ChangeType::Normal || type == ChangeType::Replace;
        if (isGivenUp && staysSet && isPresent) MakePresent(change.target);
        if (!isClosed && !readers_.Current()) StopPlaying();    // nothing is left that could give a frame
        return opened;
    }
    if (!programme_.IsInterrupted()) filmShift_ += ToRefTime(change.moved);
    const bool waits = !change.plays && !IsPlaying();    // for the next start, which begins with it
    const HRESULT hr = waits                       ? ReplaceBeforeStart(change)
                       : IsQueued(type)            ? QueueOpen(change)
                       : type == ChangeType::Break ? InterruptPresent(change)
                                                   : ReplacePresent(change);
    if (!waits && !IsPlaying()) HaltPlaying();    // stopped meanwhile: the new one waits for the next start
    return hr;
}

HRESULT CCoZFile::ReplaceBeforeStart(Change& change) {
    position_ = change.Moved(position_);
    const ComPtr<IZPacker_I> old = readers_.Current();
    SetTarget(change);
    if (!programme_.HasNext()) CloseOtherLater();    // the old one's next pass
    readers_.ReplaceCurrent(readers_.Incoming());
    CloseLater({old});
    if (LockGuard hold(PropsLock(), "TakeOver"); hold) readers_.FillFileInfoProps(readers_.Current().Get());
    ShowStubOf(change.target);
    return S_OK;
}

HRESULT CCoZFile::QueueOpen(Change& change) {
    programme_.Queue(change.target);
    if (programme_.Own()) return S_OK;    // it only had to be seen whether it can play: the film comes first
    CloseOtherLater();
    if (readers_.Incoming())
        readers_.PutIncoming();
    else
        PrepareAhead();
    return S_OK;
}

HRESULT CCoZFile::RenewWaiting(const Change& change) {
    const WaitingTarget& target = change.target;
    if (target.interruptedAt) {
        if (change.moved != 0) programme_.SetPlace(target, target.interruptedAt->position + change.moved);
        programme_.MarkRenewed(target);
        if (const auto own = programme_.Own(); own && own->file == target.file) filmShift_ += ToRefTime(change.moved);
    }
    CloseOtherLater();
    readers_.PutIncoming();
    return S_OK;
}

HRESULT CCoZFile::InterruptPresent(Change& change) {
    const WaitingTarget present = PresentTarget(change.target.settings);
    const bool isOver = HaveNewsEnded(*present.interruptedAt);
    auto goOn = [this] {    // either its list goes on without this film, or the film isn't over any more
        if (stretch_.Get().HasEnded()) stretch_.Begin();
    };
    if (!departure_.Before(change.departure, goOn)) return E_ABORT;
    const double position = BeginningOf(change.target.file);
    if (isOver) {
        change.ended = TargetName();
        programme_.ReplaceEnded(present);
        return ReplaceReader(position, readers_.Incoming(), &change.target);
    }
    readers_.NameCurrent(present.file);
    PutBehind(present, StandsInFor(change.target));
    CloseOtherLater();
    readers_.PutIncoming();
    const HRESULT hr = ChangeReader(position, &change.target);    // the one that plays stays as it is
    if (!programme_.IsInterrupted())
        PrepareAhead();
    else if (present.interruptedAt->position < 0)
        CueWaiting(readers_.Other(), present);
    return hr;
}

HRESULT CCoZFile::ReplacePresent(Change& change) {
    if (change.type == ChangeType::Normal) programme_.Clear();
    if (!programme_.HasNext()) CloseOtherLater();
    const double place = AlignIncoming(change);
    const double position = change.type == ChangeType::Replace ? place : BeginningOf(change.target.file);
    return ReplaceReader(position, readers_.Incoming(), &change.target);
}

// Of the present target, or by another target's.
HRESULT CCoZFile::ReplaceReader(double position, const ComPtr<IZPacker_I>& by, const WaitingTarget* target) {
    const ComPtr<IZPacker_I> old = readers_.Current();
    const HRESULT hr = ChangeReader(position, target, by.Get());
    CloseLater({old});
    return hr;
}

// What would come back behind other news only to end. What fades out may be sent back, and a loop begins again.
bool CCoZFile::HaveNewsEnded(const WaitingTarget::Place& place) {
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!next || !next->interruptedAt || HasFadedOut()) return false;
    if (Repeats() && next->settings->GetAttribute("loop", nullptr)) return false;
    return place.shown.IsShown() || NewsAreOver_I(0);
}

// In a turn, before the incoming reader takes over: it goes on with the frame that was held back for it, or that waits
// until the object is back on air, or shows the one that stands. Returns that place.
double CCoZFile::AlignIncoming(Change& change) {
    const ComPtr<IZFile> reader = readers_.Incoming().As<IZFile>();
    if (!reader || change.position < 0) return position_;
    const ShownStretch shown = stretch_.Get();
    const std::optional<double> held = handOver_.Held(shown.number);
    double place = held.value_or(position_);
    if (!IsOnAir()) {    // what waits is the last frame that is kept; after a position that may be an old one
        ComPtr<IZFrame> next;
        Z_TIME time{};
        if (ObjectFrameGet(next.Put(), u"max_wait=0 pixel_format=default") == S_OK) next->FrameTimeGet(&time);
        const double start = ToSeconds(time.rtStartTime);
        if (next && std::abs(start - place) < 1.5 * FrameLength()) place = start;
    }
    // The last frame of the present reader was out: it has ended, or a client's callback waits for this call with it.
    // Or it was closed behind that frame.
    const bool isClosed = !readers_.Current() && shown.reached != ShownStretch::Begins;
    const bool waits = shown.reached == ShownStretch::LastStands;
    const bool isOut = (change.IsSameFilm() || change.stands || waits || isClosed || IsInside()) && !IsBeforeList();
    const bool isShown = !held && isOut && IsOnAir() && !StandsInPause();
    if (isShown) place = NextPicture();
    if (std::abs(place - change.position) > kMargin) change.SendTo(reader.Get(), place);
    return change.Moved(place);
}

// There it would show its last picture, as in a pause.
bool CCoZFile::IsOverAt(double place, const XMLNodePtr& target) {
    const double lastPicture = GetNodeAttribute(target, "duration", 0.0) - FrameLength() / 2;
    return rate_ > 0 && place > lastPicture + kMargin && !StandsInPause();
}

}    // namespace nolvaret
