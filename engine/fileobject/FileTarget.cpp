// Which target the file object plays: setting one, queueing one, breaking into one, and changing over to the reader
// that has been opened for it.
#include <nolvaret/BStr.h>

#include <array>
#include <chrono>
#include <cmath>

#include "exchange/SenderEnd.h"
#include "fileobject/ChangeType.h"
#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "formats/FormatNodes.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/SavedState.h"
#include "framework/UsageRecords.h"
#include "output/OutputOptions.h"
#include "packer/TargetOptions.h"
#include "platform/system/WorkPool.h"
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

constexpr double kLongestFilm = 1e9;                      // seconds
constexpr double kEndlessDuration = 3600;                 // seconds, for a reader that knows none
constexpr double kLongestWait = 10, kLeastLead = 0.12;    // seconds
constexpr int kMostAims = 3;
constexpr ptrdiff_t kMostOpen = 4;    // of what was interrupted, besides the object's own film
constexpr std::chrono::milliseconds kStands{100};
constexpr std::chrono::seconds kLongestFill{3};         // of a stream's buffer, before its first picture
constexpr std::chrono::seconds kFileLook{1};            // a file that is still being written changes in that time
constexpr std::chrono::milliseconds kCallAgain{500};    // a sender that hasn't answered

// What is said about one target, and not about what the object plays.
constexpr std::string_view kOfTheTarget[] = {"tc_start", "tc_in",    "tc_out",        "in", "out", "in_text",
                                             "out_text", "duration", "start_timecode"};
// What is said about one film: its streams, the files that belong to it, and what corrects it. What interrupts that
// film, or follows it, is another one.
constexpr std::string_view kOfTheFilm[] = {"video_track",
                                           "audio_track",
                                           "subtitle_track",
                                           "ts_program",
                                           "external_audio",
                                           "external_audio_offset",
                                           "external_audio_track",
                                           "right_eye_video",
                                           "force_cc_file",
                                           "video-track",
                                           "audio-track",
                                           "program",
                                           "video-pid",
                                           "audio-pid",
                                           "audio.disabled",
                                           "img_stub",
                                           "interlace",
                                           "aspect_ratio",
                                           "format_3d"};

// FFmpeg's own options, whose names begin like this, are said about one film too.
constexpr std::string_view kForFFmpeg = "::";

// As paths they lead to a child without a name. One attribute each, they go wherever the target's other options go.
void KeepFFmpegOptions(XMLParse::CoXMLNode& params) {
    const XMLNodePtr given = params.FindChild({""});
    if (!given) return;
    for (auto& [name, value] : given->GetAttributes()) params.SetAttributeT(std::string(kForFFmpeg) + name, value);
    params.RemoveChild(&*given);
}

void RemoveFFmpegOptions(XMLParse::CoXMLNode& options) {
    for (auto& [name, value] : options.GetAttributes())
        if (name.starts_with(kForFFmpeg)) options.RemoveAttribute(name);
}

using Clock = std::chrono::steady_clock;
using Present = FileReaders::Present;

constexpr Clock::time_point kNever;

std::chrono::milliseconds LongestStandBefore(const std::optional<WaitingTarget>& target) {
    using namespace target_options;
    return std::chrono::milliseconds(target ? ReadOption(target->file, kReadFileWait) : kReadFileWait.declared);
}

TimecodeState TimecodesOf(IUnknown* reader, const XMLNodePtr& target) {
    Z_VID_PROPS video{};
    if (const auto packer = QueryFor<IZPacker_I>(reader)) packer->PackerFormatGet_I(&video, nullptr);
    std::string start = GetNodeAttribute(target, "start_timecode", "");
    if (start.empty()) PropsGetAny(reader, "info::start_timecode", &start);
    TimecodeState timecodes;
    timecodes.SetRate(video.dblRate > 0 ? video.dblRate : kRateWithoutPictures);
    timecodes.SetStart(start, false);
    return timecodes;
}

// By which the picture at that place comes later in a film's new version: where the film's range is given in timecodes,
// it goes on at the same one.
double HowFarMoved(IUnknown* old, IUnknown* fresh, const XMLNodePtr& target, double place) {
    const bool countsInTimecodes = target->GetAttribute("tc_in", nullptr) || target->GetAttribute("tc_out", nullptr);
    if (!old || !fresh || !countsInTimecodes || place < 0) return 0;
    const TimecodeState before = TimecodesOf(old, target), now = TimecodesOf(fresh, target);
    const Z_TIMECODE picture = before.TimeToTimecode(place);
    return now.TimecodeToSeconds(&picture, 0) - before.TimecodeToSeconds(&picture, 0);
}

bool HasPicture(IUnknown* reader) {
    std::string frames;
    return PropsGetAny(reader, "buffer.frames", &frames) != S_OK || ParseInt(frames) > 0;
}

}    // namespace

// Another target on its way in.
struct CCoZFile::Change {
    ChangeType type;
    std::string path{};
    XMLNodePtr params;
    bool forceClose = false;
    bool reopens = false;                // the present target, whichever that is by then
    bool isOnlyOffAir = false;           // no client's: it gives way to the turn of this object
    bool isOwnFilm = false;              // which is back: what has stood in for it is queued again
    FileReaders::FilesOnDisk files{};    // its own, as far as they are known

    WaitingTarget target{};               // empty: to be made of the above
    bool isOtherFilm = false;             // beside the present one, and not in its place
    bool plays = false, opens = false;    // as it began
    bool isBeside = false;                // the present one stays until this one is open
    bool isOnAir = false;                 // the same
    double position = -1;                 // where it takes over, in the present one; below 0: where it begins
    double moved = 0;                     // by which the same picture comes later in the new one
    uint64_t present = 0;                 // the target that it replaces
    uint64_t departures = 0;              // before the turn on air that it is meant for
    uint64_t stretch = 0;                 // in which the present one gives way
    bool hasMadeRoom = false;             // for another one, before it had a picture
    bool stands = false;                  // that one does, as while a client's callback waits for this change
    XMLNodePtr before{};                  // and that one's options
    std::string ended{};                  // news that were over, and which this has replaced
    std::optional<Replacing> replacing{};

    double Moved(double place) const {
        return moved == 0 ? place : std::max(place + moved, GetNodeAttribute(target.file, "in", 0.0));
    }
    void SendTo(IZFile* reader, double place) { reader->FilePosSet(Moved(position = place), 0); }
    bool IsClients() const { return !reopens && !isOnlyOffAir; }
    bool ComesAtOnce() const { return !IsQueued(type) && IsClients(); }
};

std::string CCoZFile::TargetPath() {
    Hold hold(pathLock_);
    return path_;
}

std::string CCoZFile::TargetName() {
    Hold hold(pathLock_);
    return NameOf(path_);
}

// As its client has given it, while that still leads there.
std::string CCoZFile::NameOf(const std::string& path) {
    const auto given = given_.find(path);
    return given != given_.end() && WholePath(given->second) == path ? given->second : path;
}

void CCoZFile::SetTargetPath(std::string path) {
    Hold hold(pathLock_);
    path_ = std::move(path);
}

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

HRESULT CCoZFile::FileNameSetEx(const std::string& path, const XMLNodePtr& params, bool reopens) {
    const auto type = ReadChangeType(params);
    const bool forceClose = GetNodeAttribute(params, "force_close", false);
    params->RemoveAttributes({"change_type", "force_close"});
    for (std::string_view name : {"in", "out", "duration"})    // no film is so long: a slip in a document
        if (std::abs(GetNodeAttribute(params, name, 0.0)) > kLongestFilm) params->RemoveAttribute(name);
    if (GetNodeAttribute(params, "in", 0.0) < 0) SetNodeAttribute(params, "in", 0.0);
    ChangeCompanionPaths(params, {}, PathForDocument);
    const std::string whole = WholePath(path);
    if (Hold hold(pathLock_); whole != path) given_[whole] = path;
    Change change{.type = type, .path = whole, .params = params, .forceClose = forceClose, .reopens = reopens};
    if (HRESULT hr = ChangeTarget(change); FAILED(hr)) return path.empty() ? S_OK : hr;    // what plays goes on
    if (!change.plays && ReadOption(Tree(), player_options::kAutoStart)) FilePlayStart();
    return S_OK;
}

// What opens slowly makes room for what another client sends. News come all the same, unless that is another film.
HRESULT CCoZFile::ChangeTarget(Change& change) {
    if (change.IsClients()) comesLate_ = false;
    if (change.ComesAtOnce() && change.type != ChangeType::Break) ++films_;
    const uint64_t film = films_;
    change.departures = departures_;    // another one may follow before the change before this is done
    HRESULT hr = TryChange(change);
    auto isNews = [&] { return change.ComesAtOnce() && change.type == ChangeType::Break; };
    while (hr == E_ABORT && change.hasMadeRoom && isNews() && film == films_) {
        AwaitWhile([&] { return comingTargets_ > 0; });
        hr = TryChange(change);
    }
    if (!change.ended.empty()) FireEvent(change.ended, "EOF", "break", Identity(), FiresAtOnce());
    return hr;
}

// In three steps. What plays goes on during the second one, which may take long.
HRESULT CCoZFile::TryChange(Change& change) {
    const int targets = change.IsClients() ? 1 : 0;
    const bool makesRoom = std::exchange(change.hasMadeRoom, false);    // or both would do so for ever
    comingTargets_ += targets;
    const HRESULT hr = ComCall([&] {
        Changing one(*this, "FileNameSet", [&] {
            if (targets > 0 && GetState() < eZS_Stopped) readers_.EndOpenings();    // of the one before it, for a start
            if (change.ComesAtOnce() && !makesRoom) EndSlowOpening();
        });
        if (!one) return Z_E_LOCK_GIVEN_UP;
        opened_ = S_OK;
        HRESULT hr = BeginChange(change);
        if (SUCCEEDED(hr) && change.opens) hr = EndChange(change, OpenTarget(change));
        change.replacing.reset();
        return hr;
    });
    comingTargets_ -= targets;
    return hr;
}

void CCoZFile::NewsEnd_I() {
    {
        Hold hold(playLock_);
        ++departures_;
    }
    // In a step of its list, which doesn't wait for their disk.
    if (opensNews_) CloseLater({readers_.TakeOpening(FileReaders::kIncoming)});
}

void CCoZFile::FilmLeft_I(int32_t isOver) {
    if (isOver) {
        awaitsTurn_ = true;
        // News that came before the film's first picture belong to the turn that is over.
        if (const auto film = programme_.Own(); film && film->interruptedAt->position < 0)
            programme_.SetPlace(*film, BeginningOf(film->file));
    }
    NewsEnd_I();
    EndSender(*this);
}

void CCoZFile::FilmReturns_I() {
    awaitsTurn_ = false;
    const std::optional<WaitingTarget> film = programme_.Own();
    if (!film) return;
    const double in = GetNodeAttribute(film->file, "in", 0.0), duration = GetNodeAttribute(film->file, "duration", 0.0);
    const double out = FromStart(in, GetNodeAttribute(film->file, "out", 0.0), duration);
    const double end = rate_ < 0 ? in : LastPlace(in, out > in ? out : duration);
    programme_.SetPlace(*film, {.position = end, .isAtEnd = true, .hasEnded = true});
}

HRESULT CCoZFile::NewsFirst_I(double position) {
    return ComCall([&] {
        Turn turn(*this, "NewsFirst");    // what takes over has found the film at its end, or finds it before its start
        awaitsTurn_ = true;
        const std::optional<WaitingTarget> film = turn ? programme_.Own() : std::nullopt;
        if (!film || !(film->interruptedAt->hasEnded || film->interruptedAt->position < 0)) return S_FALSE;
        programme_.SetPlace(*film, {.position = position});
        if (const ComPtr<IZPacker_I> reader = readers_.Waiting(film->file))
            GetNextItemInOut(reader.Get(), 0, position, rate_, film->file);
        return S_OK;
    });
}

HRESULT CCoZFile::BeginChange(Change& change) {
    Turn turn(*this, "FileNameSet");
    if (!turn) return Z_E_LOCK_GIVEN_UP;
    if (change.isOnlyOffAir && !IsOffAir()) return E_ABORT;
    ChangeType& type = change.type;
    const uint64_t before = std::exchange(change.departures, departures_);
    if (type == ChangeType::Break && before != change.departures)
        return E_ABORT;    // all others are for the next one too
    const bool plays = change.plays = IsPlaying();
    change.isOnAir = IsOnAir();
    // With nothing else to play, what is queued comes at once.
    const ePlayPhase phase = Phase();
    const bool isAlone = TargetPath().empty() || phase == ePP_Failed || (plays && change.forceClose) ||
                         (phase == ePP_Ended && GetInternalReceiver() == 0);    // no list that would go on to it
    change.isOtherFilm = (IsQueued(type) || type == ChangeType::Break) && !TargetPath().empty();
    if (IsQueued(type) && isAlone) type = ChangeType::Normal;
    SetNextRequest(NextRequest::None);
    if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetChanged();
    if (change.reopens) change.path = TargetPath();
    const bool again = type == ChangeType::Break && change.path.empty();    // the present target, from its start
    if (!change.target.file) change.target = again ? PresentTarget(change.params) : MakeTarget(change);
    change.target.opensLate = type == ChangeType::NextNoCache;
    change.target.takesOver = type == ChangeType::Replace;
    change.target.isRenewed |= change.reopens;
    if (type == ChangeType::Replace) change.position = position_;
    // It may hold what the new one needs, or a start has just opened it.
    const bool leaves = change.forceClose || GetState() < eZS_Stopped;
    if (leaves) {
        if (plays) change.replacing.emplace(*this);
        Draining makesRoom(*this, Draining::OneReader);
        if (ComPtr<IZPacker_I> current = readers_.TakeCurrent()) CloseReader(current.Get());
    }

    change.opens = plays ? type != ChangeType::NextNoCache : GetState() == eZS_Stopped;
    change.isBeside = change.opens && (plays || !IsQueued(type));
    if (change.isBeside) {
        if (again) type = ChangeType::Replace;
        change.present = presents_;
        change.before = PresentOptions();
    } else if (!again) {
        SetTarget(change);
    }
    return S_OK;
}

// In a turn, while nothing plays. The next opening finds it.
void CCoZFile::SetTarget(Change& change) {
    const ChangeType type = change.type;
    if (IsQueued(type)) return programme_.Queue(change.target);
    if (type == ChangeType::Normal) ForgetWaiting();
    if (type == ChangeType::Break) PutBehind(PresentTarget(change.params), change.isOwnFilm);
    if (type != ChangeType::Break) LoadInputFormats(change.params, Formats());
    if (type != ChangeType::Replace) pendingIn_ = -1;    // where it begins in its direction
    MakePresent(change.target);
    ApplyTarget(change.target);
}

HRESULT CCoZFile::OpenTarget(Change& change) {
    const FileReaders::How how{.present = Present::IsReplaced, .position = change.position, .files = change.files};
    ReadStubOf(change.target);
    if (!change.isBeside) return readers_.Open(readers_.CurrentIndex(), how);
    const FileReaders::Target target{change.target.path, change.target.file};
    opensNews_ = change.type == ChangeType::Break;
    opensSince_ = change.reopens && !change.isOnlyOffAir ? kNever : Clock::now();
    const HRESULT hr = readers_.Open(FileReaders::kIncoming, how, &target);
    opensNews_ = false;
    if (SUCCEEDED(hr) && change.reopens) {
        const ComPtr<IZPacker_I> fresh = readers_.Incoming();
        change.moved = HowFarMoved(readers_.Current().Get(), fresh.Get(), change.target.file, change.position);
        if (const auto file = fresh.As<IZFile>(); file && change.moved != 0) change.SendTo(file.Get(), change.position);
    }
    const bool isShown = FAILED(hr) || IsQueued(change.type) || AwaitPicture(change);
    change.hasMadeRoom = opensSince_.exchange(kNever) == kNever;
    if (IsQueued(change.type) && hr == E_ABORT && change.hasMadeRoom)
        return S_OK;    // it opens while the other one plays
    return isShown ? hr : E_ABORT;
}

// Another target has come, and this one has nothing to show.
void CCoZFile::EndSlowOpening() {
    Clock::time_point since = opensSince_;
    if (since == kNever || Clock::now() - since < usualOpening.load()) return;
    if (opensSince_.compare_exchange_strong(since, kNever)) readers_.EndOpening(FileReaders::kIncoming);
}

// Until its reader has taken over, the present target stays what it is, and what waits stays open.
HRESULT CCoZFile::EndChange(Change& change, HRESULT opened) {
    if (!change.isBeside) return opened;
    Readers left;
    HRESULT hr = Z_E_LOCK_GIVEN_UP;
    if (Turn turn(*this, "FileNameSet"); turn) {
        if (change.isOnlyOffAir && SUCCEEDED(opened) && !IsOffAir()) opened = E_ABORT;
        const bool isGivenUp = change.isOnlyOffAir && FAILED(opened);    // also where a start or a close is under way
        hr = isGivenUp ? opened : TakeOver(change, opened, &left);
    }
    handOver_.End();
    left.push_back(readers_.TakeIncoming());
    CloseLater(std::move(left));
    return hr;
}

// On the pool, where no turn is held: neither the client nor what plays now waits for it.
void CCoZFile::CloseLater(Readers readers) {
    QueueWork([this, self = ComPtr<IUnknown>(Identity()), readers = std::move(readers)] {
        for (const ComPtr<IZPacker_I>& reader : readers) {
            if (!reader) continue;
            PackerSourceAbort_I(reader.Get());
            reader->PackerClose_I();
        }
    });
}

void CCoZFile::CloseOtherLater() {
    const auto left = readers_.EmptyOther();
    CloseLater({left.begin(), left.end()});
}

// In a turn. `left`: what is to be closed behind it.
HRESULT CCoZFile::TakeOver(Change& change, HRESULT opened, Readers* left) {
    const ChangeType type = change.type;
    const bool isClosed = GetState() < eZS_Stopped, isPresent = presents_ == change.present;
    const bool hasLeft = departures_ != change.departures;
    const bool comesTooLate = (type == ChangeType::Break && hasLeft) || (type == ChangeType::Replace && !isPresent);
    if (isPresent) KeepChanges(change);
    // Its list has closed it until its next turn, or is about to. It may have left the air before this began.
    const bool isHalted = opened == E_ABORT ? !IsPlaying() : SUCCEEDED(opened) && isClosed;
    const bool rests = isHalted && (hasLeft || !change.isOnAir);
    if (rests && !comesTooLate) {
        left->push_back(readers_.TakeCurrent());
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
    if (!change.plays && !IsPlaying()) {    // the next start begins with it
        position_ = change.Moved(position_);
        left->push_back(readers_.Current());
        SetTarget(change);
        readers_.ReplaceCurrent(readers_.Incoming());
        if (LockGuard hold(PropsLock(), "TakeOver"); hold) readers_.FillFileInfoProps(readers_.Current().Get());
        ShowStubOf(change.target);
        return S_OK;
    }
    auto emptyOther = [&] {
        for (ComPtr<IZPacker_I>& reader : readers_.EmptyOther()) left->push_back(std::move(reader));
    };
    if (IsQueued(type)) {
        programme_.Queue(change.target);
        if (programme_.Own()) return S_OK;    // it only had to be seen whether it can play: the film comes first
        emptyOther();
        if (readers_.Incoming())
            readers_.PutIncoming();
        else
            PrepareAhead();
        return S_OK;
    }
    HRESULT hr;
    if (type == ChangeType::Break) {
        const WaitingTarget present = PresentTarget(change.target.settings);
        const bool isOver = HaveNewsEnded(*present.interruptedAt);
        {    // with NewsEnd_I: either its list goes on without this film, or the film isn't over any more
            Hold hold(playLock_);
            if (departures_ != change.departures) return E_ABORT;
            if (endedIn_ == stretch_) ++stretch_;
        }
        if (isOver) {
            change.ended = TargetName();
            left->push_back(readers_.Current());
            programme_.ReplaceEnded(present);
            return ChangeReader(NextRequest::None, BeginningOf(change.target.file), &change.target,
                                readers_.Incoming().Get());
        }
        readers_.NameCurrent(present.file);
        PutBehind(present, change.isOwnFilm);
        emptyOther();
        readers_.PutIncoming();
        hr = ChangeReader(NextRequest::None, BeginningOf(change.target.file),
                          &change.target);    // the one that plays stays as it is
        if (!programme_.IsInterrupted())
            PrepareAhead();
        else if (present.interruptedAt->position < 0)
            CueWaiting(readers_.Other(), present);
    } else {
        if (type == ChangeType::Normal) ForgetWaiting();
        if (!programme_.HasNext()) emptyOther();
        left->push_back(readers_.Current());
        const double place = AlignIncoming(change);
        const double position = type == ChangeType::Replace ? place : BeginningOf(change.target.file);
        hr = ChangeReader(NextRequest::Switched, position, &change.target, readers_.Incoming().Get());
    }
    if (!IsPlaying()) HaltPlaying();    // stopped meanwhile: the new one waits for the next start
    return hr;
}

// What would come back behind other news only to end. What fades out may be sent back, and a loop begins again.
bool CCoZFile::HaveNewsEnded(const WaitingTarget::Place& place) {
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!next || !next->interruptedAt || presents_ == leftTarget_) return false;
    if (Repeats() && next->settings->GetAttribute("loop", nullptr)) return false;
    return place.isAtEnd || NewsAreOver_I(0);
}

// In a turn. What waits behind the present target already stays open. `isQueued`: it begins at its start, unless a
// client has queued another one since.
void CCoZFile::PutBehind(WaitingTarget present, bool isQueued) {
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!isQueued || programme_.IsInterrupted()) {
        if (next) readers_.KeepOther(next->file);
        programme_.Interrupt(std::move(present));
    } else if (!next) {
        present.interruptedAt.reset();
        programme_.Queue(std::move(present));
    }
}

// In a turn. Of what was interrupted the last few stay open, and the object's own film: their disk or sender may not
// answer later.
void CCoZFile::CloseUnneeded() {
    const std::vector<WaitingTarget> waiting = programme_.Interrupted();
    Readers left = readers_.TakeKept([&](const FileReaders::KeptReader& kept) {
        const auto target = std::ranges::find(waiting, kept.options, &WaitingTarget::file);
        if (target == waiting.end()) return false;
        const bool isNeeded = target - waiting.begin() < kMostOpen || target + 1 == waiting.end();
        if (!isNeeded) KeepPlace(*target, kept.reader);
        return isNeeded;
    });
    if (!left.empty()) CloseLater(std::move(left));
}

// What is closed opens anew, behind the last picture that it has shown.
void CCoZFile::KeepPlace(const WaitingTarget& target, const ComPtr<IZPacker_I>& reader) {
    double position = -1;
    if (!target.interruptedAt->isAtEnd) ReadNextPosition(reader.Get(), &position);
    if (position >= 0) programme_.SetPlace(target, position);
}

// What a client has changed of the present target since this began is meant for the new one too.
void CCoZFile::KeepChanges(const Change& change) {
    const XMLNodePtr now = PresentOptions();
    const bool replaces = change.type == ChangeType::Replace;
    auto isKept = [&](std::string_view name) {
        if (name == "duration") return replaces && IsImageFileName(change.target.path) != ImageKind::None;
        if (change.isOtherFilm && std::ranges::find(kOfTheFilm, name) != std::end(kOfTheFilm)) return false;
        return replaces || std::ranges::find(kOfTheTarget, name) == std::end(kOfTheTarget);
    };
    std::string text;
    for (const auto& [name, value] : now->GetAttributes())
        if (isKept(name) && !(change.before->GetAttribute(name, &text) && text == value))
            change.target.file->SetAttributeT(name, value);
    for (const auto& [name, value] : change.before->GetAttributes())
        if (isKept(name) && !now->GetAttribute(name, &text)) change.target.file->RemoveAttribute(name);
}

// The present reader plays on until the other one has its first pictures: a stream fills its buffer first, and a film
// is decoded from its last key frame. What takes over at its position is sent to a picture that is still to come, and
// the present one ends before that. False: another target has come before its first picture.
bool CCoZFile::AwaitPicture(Change& change) {
    const ComPtr<IZFile> reader = readers_.Incoming().As<IZFile>();
    if (change.isOnlyOffAir) return AwaitPictureOffAir([this] { return IsOffAir(); });
    if (!reader || IsInside() || !IsOnAir()) return true;
    auto wait = [&](double longest, auto isOver) {
        const auto begin = Clock::now();
        auto waited = [&] { return std::chrono::duration<double>(Clock::now() - begin).count(); };
        while (IsPlaying() && departures_ == change.departures && !isOver() && waited() < longest) SleepMillisecond();
        return waited();
    };
    auto isReady = [&] { return HasPicture(reader.Get()); };
    auto givesWay = [&] { return change.ComesAtOnce() && opensSince_.load() == kNever; };
    double shown = position_;
    Clock::time_point since = Clock::now();
    auto stands = [&] {
        const ComPtr<IZPacker_I> present = readers_.Current();
        const bool isOut = present && present->PackerIsBusy_I();
        const bool mayBeSlow = !isOut && SilenceGet_I() == 0;    // and no feed whose sender is silent
        if (const double now = position_; std::exchange(shown, now) != now || mayBeSlow) since = Clock::now();
        const std::chrono::duration<double> picture(FrameLength() / std::abs(rate_));
        return change.stands = Clock::now() - since > kStands + picture;
    };
    double needed = wait(kLongestWait, [&] { return stands(), isReady() || givesWay(); });
    if (givesWay() && !isReady()) return false;
    // The present one still fades out; but it stands in a pause, and while a callback waits for this change.
    if (change.position < 0) wait(kLongestWait, [&] { return !feedsFade_ || stands(); });
    if (!readers_.Current()) return true;    // it was closed by force, and hands nothing over
    const auto latest = Clock::now() + std::chrono::duration<double>(kLongestWait);
    for (int tries = 0; change.position >= 0 && Clock::now() < latest; ++tries) {
        if (!IsPlaying() || !IsOnAir() || StandsInPause() || awaitsTarget_) return true;
        if (endedIn_ == stretch_) wait(kLeastLead, [&] { return endedIn_ != stretch_; });    // another pass may begin
        if (endedIn_ == stretch_ || departures_ != change.departures) return true;
        const bool stood = stands();
        if (stood) {
            change.SendTo(reader.Get(), NextPicture());
            wait(kLongestWait, isReady);
        }
        change.stretch = stretch_;
        auto hasMoved = [&] {
            return stretch_ != change.stretch || endedIn_ == change.stretch || awaitsTarget_ || stands();
        };
        const double lead = kLeastLead + needed * 1.5, frame = FrameLength();
        if (stood || tries >= kMostAims) {    // the present one is always faster: its next picture waits for the other
            handOver_.Begin(rate_ < 0 ? kLongestFilm : 0);
            if (stood && stands()) return true;
        } else {
            const double frames = std::ceil(lead * std::abs(rate_) / frame);
            const double place = position_ + (std::copysign(frames, rate_) + 0.5) * frame;    // the middle of a picture
            const double in = options_->in.Get(), out = options_->out.Get(), duration = options_->duration.Get();
            if (place <= in || place >= (out > in ? out : duration + std::min(out, 0.0))) {
                wait(2 * lead, hasMoved);    // this pass ends before that
                continue;
            }
            change.SendTo(reader.Get(), place);
            needed = wait(kLongestWait, isReady);
            const bool isAhead = rate_ < 0 ? position_ > place : position_ + frame <= place;
            if (hasMoved() || !isAhead) continue;
            handOver_.Begin(place);
        }
        wait(2 * lead + 2 * frame / std::abs(rate_), [&] { return handOver_.Held() || hasMoved(); });
        if (handOver_.Held() && stretch_ == change.stretch) return true;
        handOver_.End();
        if (tries >= kMostAims && !hasMoved()) return true;    // the present one gives no more pictures
    }
    return true;
}

// The latest frame is with a filter or a plug-in of this item. The list won't take it from a reader that has left.
bool CCoZFile::IsBeforeList() {
    ComPtr<IUnknown> list;
    if (GetInternalReceiver() <= 0 || PackerReceiverGet_I(nullptr, list.Put()) != S_OK) return false;
    if (ending_ > 0 || lastShownIn_ == stretch_) return false;
    if (FileOutput::PackerIsBusy_I() || IsDeliveringThread(list.Get())) return false;
    return DeliversHere() || !DeliveryLock::Guard(frameLock_, [] { return true; });
}

// The middle of the one behind what the present reader has shown.
double CCoZFile::NextPicture() { return position_ + (std::copysign(1, rate_) + 0.5) * FrameLength(); }

// In a turn, before the incoming reader takes over: it goes on with the frame that was held back for it, or that waits
// until the object is back on air, or shows the one that stands. Returns that place.
double CCoZFile::AlignIncoming(Change& change) {
    const ComPtr<IZFile> reader = readers_.Incoming().As<IZFile>();
    if (!reader || change.position < 0) return position_;
    const std::optional<double> held = change.stretch == stretch_ ? handOver_.Held() : std::nullopt;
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
    const bool isClosed = !readers_.Current() && arrivedIn_ == stretch_;
    const bool isOut = (change.reopens || change.stands || awaitsTarget_ || isClosed || IsInside()) && !IsBeforeList();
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

// ---- A file that is replaced while it waits for its turn ----

// Its reader would go on with the old one, or with a mixture of both.
void CCoZFile::WatchFiles() {
    for (const Watched which : {Films, Companions})    // a film is watched also while the disk of its sound is silent
        if (!watchesFiles_[which].exchange(true)) LookAtFiles(WeakPtr(this), which, {});
}

// `before`: what the last look has found. What has changed since is still being written.
void CCoZFile::LookAtFiles(const WeakPtr<CCoZFile>& self, Watched which, const FilesOnDisk& before) {
    QueueWorkAfter(kFileLook, [self, which, before] {
        FilesOnDisk now;
        ComCall([&] {
            if (const ComPtr<CCoZFile> file = self.Lock())
                for (const std::string& path : file->WaitingPaths(which)) now[path];
            for (auto& [path, stamp] : now) stamp = StampFile(path);    // its disk may not answer: we own nothing here
            if (const ComPtr<CCoZFile> file = self.Lock()) file->CompareFiles(which, before, now);
            return S_OK;
        });
        const ComPtr<CCoZFile> file = self.Lock();
        if (!file) return;
        if (file->GetState() > eZS_Closed) return LookAtFiles(self, which, now);
        file->watchesFiles_[which] = false;
        if (file->GetState() > eZS_Closed) file->WatchFiles();    // just started again
    });
}

std::vector<FileReaders::PlayedFile> CCoZFile::WaitingFiles() {
    auto [present, other] = readers_.PlayedFiles();
    std::vector<FileReaders::PlayedFile> waiting;
    if (!present.files.empty() && IsOffAir()) waiting.push_back(std::move(present));
    // Else the other one has played, and its options are gone.
    const std::optional<WaitingTarget> next = programme_.Next();
    const bool plays = next ? next->path == other.path : readers_.OtherIsAtStart(TargetPath());
    if (!other.files.empty() && plays) waiting.push_back(std::move(other));
    return waiting;
}

std::vector<std::string> CCoZFile::WaitingPaths(Watched which) {
    std::vector<std::string> paths;
    for (const FileReaders::PlayedFile& waiting : WaitingFiles())
        for (const auto& [path, stamp] : waiting.files)
            if ((path == waiting.path) == (which == Films)) paths.push_back(path);
    if (which == Companions) return paths;
    Hold hold(pathLock_);
    for (const LostTarget& lost : lost_)
        if (!IsRemoteTarget(lost.target.path)) paths.push_back(lost.target.path);
    return paths;
}

void CCoZFile::CompareFiles(Watched which, const FilesOnDisk& before, const FilesOnDisk& now) {
    FilesOnDisk whole;
    for (const auto& [path, stamp] : now)
        if (const auto last = before.find(path); stamp && last != before.end() && last->second == stamp)
            whole[path] = stamp;
    for (FileReaders::PlayedFile& waiting : WaitingFiles()) CompareFile(waiting, whole);
    std::vector<LostTarget> lost;
    if (which == Films && IsOffAir()) {
        Hold hold(pathLock_);
        lost = lost_;
    }
    for (auto each = lost.rbegin(); each != lost.rend(); ++each) {    // the last ones interrupt the others
        const std::optional<FileStamp> file = whole[each->target.path];
        if (IsRemoteTarget(each->target.path) || (file && file != each->tried)) TryLostAgain(*each, file);
    }
}

void CCoZFile::CompareFile(FileReaders::PlayedFile& waiting, const FilesOnDisk& whole) {
    const bool isPresent = waiting.reader == readers_.Current();
    const auto decoder = waiting.reader.As<IZHosted_I>();
    const bool grows = isPresent && options_->stillRecorded.Get() && decoder && !decoder->IsRewritten_I();
    const FilesOnDisk opened = waiting.files;
    for (auto& [path, stamp] : waiting.files) {
        const auto found = whole.find(path);
        if (found == whole.end()) continue;
        const bool hasGrown = grows && path == waiting.path && found->second->file == stamp->file;
        if (!hasGrown) stamp = found->second;    // else its reader follows that
    }
    if (waiting.files == opened) return;
    const HRESULT hr = isPresent ? OpenPresentAnew(waiting.files) : OpenOtherAnew(waiting);
    if (FAILED(hr) && hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) readers_.KeepOldFilm(opened, waiting.files);
}

HRESULT CCoZFile::OpenPresentAnew(const FilesOnDisk& files) {
    Change change{.type = ChangeType::Replace,
                  .params = XMLParse::CreateNode("file"),
                  .reopens = true,
                  .isOnlyOffAir = true,
                  .files = files};
    return ChangeTarget(change);
}

// `file`: as it lies there now; none: it comes from a network.
void CCoZFile::TryLostAgain(const LostTarget& lost, const std::optional<FileStamp>& file) {
    {
        Hold hold(pathLock_);
        LostTarget* const entry = FindLost(lost);
        if (!entry) return;    // it has gone on air without that
        entry->isBeingTried = true;
    }
    Change change{.type = ChangeType::Break,
                  .path = lost.target.path,
                  .params = XMLParse::CreateNode("file"),
                  .isOnlyOffAir = true,
                  .isOwnFilm = lost.isFilm,
                  .files = {{lost.target.path, file}},
                  .target = lost.target};
    const HRESULT hr = ChangeTarget(change);
    Hold hold(pathLock_);
    LostTarget* const entry = FindLost(lost);
    if (!entry) return;
    entry->isBeingTried = false;
    if (SUCCEEDED(hr)) {
        lost_.erase(lost_.begin() + (entry - lost_.data()));
    } else if (hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) {
        entry->tried = file;
    }
}

CCoZFile::LostTarget* CCoZFile::FindLost(const LostTarget& lost) {
    const auto entry = std::ranges::find(lost_, lost.target.file, [](auto& each) { return each.target.file; });
    return entry != lost_.end() ? &*entry : nullptr;
}

// The next pass, or what has been interrupted or queued.
HRESULT CCoZFile::OpenOtherAnew(const FileReaders::PlayedFile& file) {
    Changing one(*this, "OpenOtherAnew");
    if (!one) return Z_E_LOCK_GIVEN_UP;
    auto isThere = [&] { return IsPlaying() && readers_.Other() == file.reader; };
    const std::optional<WaitingTarget> next = programme_.Next();
    const WaitingTarget::Place* const place = next && next->interruptedAt ? &*next->interruptedAt : nullptr;
    if (!isThere() || (place && place->isAtEnd)) return E_ABORT;    // that one only ends
    double position = place ? place->position : -1;
    if (position >= 0) ReadNextPosition(file.reader.Get(), &position);
    const FileReaders::Target target{file.path, next ? next->file : Tree().GetPropsNode("file")};
    opensSince_ = Clock::now();
    HRESULT hr = readers_.Open(FileReaders::kIncoming,
                               {.present = Present::IsReplaced,
                                .position = position,
                                .least = eZS_Paused,
                                .isAhead = true,
                                .files = file.files},
                               &target);
    const ComPtr<IZPacker_I> fresh = readers_.Incoming();
    const double moved = SUCCEEDED(hr) ? HowFarMoved(file.reader.Get(), fresh.Get(), target.options, position) : 0;
    if (const auto reader = fresh.As<IZFile>(); reader && moved != 0) reader->FilePosSet(position + moved, 0);
    if (SUCCEEDED(hr) && !AwaitPictureOffAir(isThere)) hr = E_ABORT;
    opensSince_ = kNever;
    Readers left;
    if (Turn turn(*this, "OpenOtherAnew"); turn && SUCCEEDED(hr) && isThere()) {
        if (moved != 0) {
            programme_.SetPlace(*next, place->position + moved);
            if (const auto own = programme_.Own(); own && own->file == next->file) filmShift_ += ToRefTime(moved);
        }
        for (ComPtr<IZPacker_I>& reader : readers_.EmptyOther()) left.push_back(std::move(reader));
        readers_.PutIncoming();
        if (place) programme_.MarkRenewed(*next);
    }
    left.push_back(readers_.TakeIncoming());
    CloseLater(std::move(left));
    return hr;
}

// Of the incoming reader. What waits until then may be wanted at any time, and another target at once.
bool CCoZFile::AwaitPictureOffAir(const std::function<bool()>& isWanted) {
    const ComPtr<IZPacker_I> reader = readers_.Incoming();
    const auto latest = Clock::now() + std::chrono::duration<double>(kLongestWait);
    auto goOn = [&] { return isWanted() && opensSince_.load() != kNever && Clock::now() < latest; };
    while (reader && !HasPicture(reader.Get()) && goOn()) SleepMillisecond();
    return reader && isWanted() && HasPicture(reader.Get());
}

// ---- Targets with what belongs to them ----

// The options of the present one hold for it too, but not what was said about that target itself, nor about its film if
// this is another one.
WaitingTarget CCoZFile::MakeTarget(const Change& change) {
    const auto& [type, path, params] = std::tie(change.type, change.path, change.params);
    WaitingTarget target{.path = path, .file = XMLParse::CreateNode("file"), .settings = XMLParse::CreateNode("file")};
    const XMLNodePtr& node = target.file;
    const std::optional<WaitingTarget> own = programme_.Own();
    const bool replaces = type == ChangeType::Replace;
    {
        ReadGuard hold(PropsLock());
        MergeAttributes(own && !replaces ? own->file : Tree().GetPropsNode("file"), node, eZUT_Update);
    }
    if (!replaces)
        node->RemoveAttributes(kOfTheTarget);
    else if (IsImageFileName(path) == ImageKind::None && !IsDurationGiven())
        node->RemoveAttribute("duration");
    if (change.isOtherFilm) {
        node->RemoveAttributes(kOfTheFilm);
        RemoveFFmpegOptions(*node);
        MergeAttributes(NewObjectsFile(), node, eZUT_Update, kOfTheFilm);
    }
    MergeAttributes(params, node, eZUT_Update, {}, kOfTheObject);
    if (!replaces) ResolveItemTimecodes(node, GetNodeAttribute(params, "video::rate", 0.0));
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

// As it stands. `params`: of what is going to interrupt it.
WaitingTarget CCoZFile::PresentTarget(const XMLNodePtr& params) {
    WaitingTarget present{.path = TargetPath(),
                          .file = XMLParse::CreateNode("file"),
                          .settings = XMLParse::CreateNode("file"),
                          .interruptedAt = WaitingTarget::Place{.isAtEnd = !awaitsTurn_ && lastShownIn_ == stretch_,
                                                                .hasEnded = !awaitsTurn_ && Phase() == ePP_Ended,
                                                                .stretch = stretch_},
                          .tracks = KeepTracks(),
                          .input = Formats().GetSlot(eZFT_Input)};
    {
        Hold hold(pathLock_);
        present.stub = stub_;
    }
    const double position = position_;
    // The next item of a list is open before its turn. Under a break a film is off air too, perhaps with its first
    // picture shown.
    const double played = (position - BeginningOf(Tree().GetPropsNode("file"))) * (rate_ < 0 ? -1 : 1);
    const bool hasBegun = IsOnAir() || played > kMargin || arrivedIn_ == stretch_;
    if (IsPlaying() && !awaitsTurn_ && hasBegun) {
        const bool isClosed =
            !readers_.Current() && !present.interruptedAt->isAtEnd;    // else it knows what comes next
        const double next = position + std::copysign(FrameLength(), rate_) + kMargin;
        present.interruptedAt->position = isClosed && !IsBeforeList() ? std::max(next, 0.0) : position;
    }
    {
        ReadGuard hold(PropsLock());
        MergeNodes(Tree().GetPropsNode("file"), present.file, false, eZUT_Update);
    }
    SetNodeAttribute(present.file, "path", present.path);
    KeepSettings(present.settings, params);
    return present;
}

void CCoZFile::MakePresent(const WaitingTarget& target) {
    {
        LockGuard hold(PropsLock(), "MakePresent");
        const XMLNodePtr file = Tree().GetPropsNode("file");
        MergeNodes(target.file, file, false, eZUT_ClearDest);
        file->RemoveAttribute("path");
        const std::string left = TargetPath();
        if (!left.empty() && left != target.path && !programme_.IsInterrupted())    // its checksums end with a film
            Tree().GetPropsNode("object")->RemoveAttribute(output_options::kChecksumPath.path);
        SetTargetPath(target.path);
        uint64_t before = presents_++;
        if (target.takesOver) leftTarget_.compare_exchange_strong(before, before + 1);    // the fade is that one's now
        programme_.Take(target);    // last: until then who asks for the film's own range must not get this node's
    }
    CloseUnneeded();
}

// A copy, without the file information.
XMLNodePtr CCoZFile::PresentOptions() {
    const XMLNodePtr options = XMLParse::CreateNode("file");
    ReadGuard hold(PropsLock());
    MergeAttributes(Tree().GetPropsNode("file"), options, eZUT_Update);
    return options;
}

// ---- What waits for its turn ----

// An opening of what waits next, ahead of its turn or at it. The pool does that, so a stop waits for no file.
struct CCoZFile::Preparation {
    const Clock::time_point begin = Clock::now();
    std::optional<WaitingTarget> target;
    bool hasHung = false;        // in the try before: its turn waits for no other
    HRESULT opened = E_ABORT;    // E_ABORT: something else has come instead
    std::atomic<bool> isDone{false};

    bool IsFor(const std::optional<WaitingTarget>& other) const {
        return target && other ? target->file == other->file : !target && !other;
    }
};

// The one under way, or another one. What hasn't answered isn't asked twice at once. `failed`: is tried again, unless
// something else has been tried since.
std::shared_ptr<CCoZFile::Preparation> CCoZFile::PrepareWaiting(const std::shared_ptr<Preparation>& failed) {
    auto fresh = std::make_shared<Preparation>();
    fresh->target = programme_.Next();
    fresh->hasHung = failed && failed->opened == Z_E_TIMEOUT;
    Hold hold(preparationLock_);
    const bool isKnown = preparation_ && preparation_ != failed && preparation_->IsFor(fresh->target);
    if (isKnown && (failed || !preparation_->isDone || preparation_->opened == Z_E_TIMEOUT)) return preparation_;
    if (fresh->target) {
        QueueWork([this, self = ComPtr<IUnknown>(Identity()), fresh] {
            fresh->opened = ComCall([&] {
                ReadStubOf(*fresh->target);
                return OpenWaiting(*fresh->target);
            });
            fresh->isDone = true;
            const bool hasFailed = FAILED(fresh->opened) && fresh->opened != E_ABORT;
            if (hasFailed && IsRemoteTarget(fresh->target->path)) CallAgainLater(fresh);
        });
    } else {
        fresh->opened = S_OK;
        fresh->isDone = true;
    }
    return preparation_ = fresh;
}

HRESULT CCoZFile::WhyNotOpen() {
    Hold hold(preparationLock_);
    return preparation_ && preparation_->isDone && FAILED(preparation_->opened) ? preparation_->opened : Z_E_TIMEOUT;
}

void CCoZFile::PrepareAhead() {
    if (const std::optional<WaitingTarget> next = programme_.Next(); next && !next->opensLate) PrepareWaiting();
}

// What others send may be there again before its turn.
void CCoZFile::CallAgainLater(const std::shared_ptr<Preparation>& failed) {
    QueueWorkAfter(kCallAgain, [self = WeakPtr(this), failed] {
        ComCall([&] {
            const ComPtr<CCoZFile> file = self.Lock();
            if (file && file->IsPlaying() && failed->IsFor(file->programme_.Next())) file->PrepareWaiting(failed);
            return S_OK;
        });
    });
}

// What waits has lost its server, or its sender has hung up.
void CCoZFile::OpenAgainLater(const ComPtr<IZPacker_I>& lost) {
    QueueWork([this, self = ComPtr<IUnknown>(Identity()), lost] {
        Turn turn(*this, "OpenAgain");
        if (!turn || !IsPlaying() || readers_.Other() != lost) return;
        if (!WatchDog::IsBroken(lost)) CloseOtherLater();    // else the opening asks it where it goes on
        PrepareAhead();
    });
}

HRESULT CCoZFile::OpenWaiting(const WaitingTarget& target) {
    const int32_t index = readers_.CurrentIndex() + 1;
    if (const auto next = programme_.Next(); !next || next->file != target.file) return E_ABORT;    // interrupted again
    const auto place = target.interruptedAt;
    const FileReaders::How how{.present = !place           ? Present::GoesOnAtStart
                                          : place->isAtEnd ? Present::Rewinds    // ends with its last frame
                                                           : Present::GoesOn,
                               .position = place ? place->position : -1,    // also if its server has died
                               .least = eZS_Paused,
                               .isAhead = true};
    const FileReaders::Target waiting{target.path, target.file};
    const HRESULT hr = readers_.Open(index, how, &waiting);
    return hr == Z_E_TIMEOUT && index <= readers_.CurrentIndex() ? E_ABORT : hr;    // that slot plays by now
}

// In a turn, while it plays.
HRESULT CCoZFile::GoToNext(const WaitingTarget& next) {
    const double position = next.interruptedAt ? next.interruptedAt->position : -1;
    const bool leavesFeed = IsRemoteTarget(TargetPath());
    const HRESULT changed =
        ChangeReader(NextRequest::Restart, position >= 0 ? position : BeginningOf(next.file), &next);
    if (const auto player = next.interruptedAt ? nullptr : FilmPlayer()) player->FilmChanged_I(Identity());
    if (leavesFeed) CloseOtherLater();    // it would keep its port from others
    PrepareAhead();
    return changed;
}

ComPtr<IZFilmPlayer_I> CCoZFile::FilmPlayer() {
    ComPtr<IUnknown> receiver;
    PackerReceiverGet_I(nullptr, receiver.Put());
    return receiver.As<IZFilmPlayer_I>();
}

void CCoZFile::TellFilmBegins(bool isAnew) {
    if (const auto player = FilmPlayer()) player->FilmBegins_I(Identity(), isAnew);
}

void CCoZFile::TellOpened() {
    if (const auto player = FilmPlayer()) player->FilmOpened_I(Identity());
}

HRESULT CCoZFile::FilmPosGet_I(double* position) {
    const std::optional<WaitingTarget> own = programme_.Own();
    if (own && position) *position = std::max(own->interruptedAt->position, GetNodeAttribute(own->file, "in", 0.0));
    return own ? S_OK : S_FALSE;
}

std::string CCoZFile::FilmName_I() {
    std::string path = TargetPath();    // first: what interrupts the film has the path only behind that
    if (const std::optional<WaitingTarget> own = programme_.Own()) path = own->path;
    Hold hold(pathLock_);
    return NameOf(path);
}

std::string CCoZFile::NextName_I() {
    std::string path = TargetPath();    // first, as there
    if (const std::optional<WaitingTarget> next = programme_.Next()) path = next->path;
    Hold hold(pathLock_);
    return NameOf(path);
}

HRESULT CCoZFile::FilmIsAwaited_I() {
    return lastShownIn_ == stretch_ && programme_.Interrupted().size() == 1 ? S_OK : S_FALSE;
}

void CCoZFile::FilmPrepare_I(const std::function<bool()>& isWanted) {
    ComCall([&] {
        if (Turn turn(*this, "FilmPrepare"); turn && IsPlaying() && programme_.Own())
            programme_.EndInterruptions();
        else
            return S_FALSE;
        {
            Hold hold(preparationLock_);
            if (preparation_ && preparation_->isDone) preparation_.reset();    // it may have failed
        }
        const std::shared_ptr<Preparation> film = PrepareWaiting();
        AwaitWhile([&] { return !film->isDone && isWanted(); });
        const bool fills = film->target && IsRemoteTarget(film->target->path);
        AwaitWhile([&] { return fills && !HasPicture(readers_.Other().Get()) && isWanted(); }, kLongestFill);
        return S_OK;
    });
}

// Ends early when it must not go on.
void CCoZFile::AwaitWhile(const std::function<bool()>& lasts, std::chrono::milliseconds longest) {
    const auto begin = Clock::now();
    while (lasts() && IsPlaying() && !MustNotWait() && Clock::now() - begin < longest) SleepMillisecond();
}

// Which waits no longer than a healthy disk needs.
bool CCoZFile::OpensInStep(const WaitingTarget& next) {
    if (Turn turn(*this, "OpensInStep"); turn && readers_.Waiting(next.file)) return true;
    const std::shared_ptr<Preparation> opening = PrepareWaiting();
    const auto latest = opening->begin + usualOpening.load();
    AwaitWhile([&] { return !opening->isDone && Clock::now() < latest; });
    return opening->isDone;
}

void CCoZFile::NextPrepare_I(const std::function<bool()>& isWanted) {
    ComCall([&] {
        const std::shared_ptr<Preparation> next = PrepareWaiting();
        AwaitWhile([&] { return !next->isDone && isWanted(); }, LongestStandBefore(next->target));
        return S_OK;
    });
}

HRESULT CCoZFile::FilmResume_I(int32_t isCalledOff) {
    return ComCall([&] {
        std::string left;
        if (const HRESULT hr = ResumeFilm(isCalledOff, &left); hr != S_OK || left.empty()) return hr;
        FireEvent(left, "EOF", "break", Identity(), FiresAtOnce());
        FireFileEvent("start", "break");
        return S_OK;
    });
}

HRESULT CCoZFile::FilmNext_I(bool isLost) {
    return ComCall([&] {
        const bool hasEnded = Phase() == ePP_Ended;
        const std::string left = TargetPath();
        std::optional<WaitingTarget> next = hasEnded || isLost ? programme_.Next() : std::nullopt;
        if (!next && (hasEnded || isLost) && Repeats()) {
            if (SwitchToNext_Int(nullptr) != S_OK) FilePosSet(-1, 0);    // the next pass isn't open yet
            FireFileEvent("start", "loop");
            return S_OK;
        }
        HRESULT hr = S_FALSE;
        for (; next; next = programme_.Next()) {
            hr = OpensInStep(*next) ? SwitchToNext_Int(nullptr, next->file) : Z_E_TIMEOUT;
            if (SUCCEEDED(hr) || !PassOver(*next)) break;
        }
        if (hr != S_OK) return hr;
        const std::string_view how = next->interruptedAt ? "break" : "next";
        if (!hasEnded) FireEvent(left, "EOF", how, Identity(), FiresAtOnce());
        FireFileEvent("start", how);
        return hr;
    });
}

// `left`: what it takes over from, if the object plays.
HRESULT CCoZFile::ResumeFilm(bool isCalledOff, std::string* left) {
    std::optional<WaitingTarget> film;
    {
        Turn turn(*this, "ResumeFilm");
        if (!turn) return Z_E_LOCK_GIVEN_UP;
        if (isCalledOff) ForgetLost();
        film = programme_.Own();
        if (film && isCalledOff && film->interruptedAt->position < 0) {    // then it has begun
            programme_.EndInterruptions();
            programme_.SetPlace(*film, BeginningOf(film->file));
            film = programme_.Own();
        }
        const bool isOnAir = IsPlaying() && IsOnAir();    // else it begins with what interrupts it before its turn
        if (!film || (film->interruptedAt->position < 0 && (awaitsTurn_ || !isOnAir))) return S_FALSE;
        if (IsPlaying() && !readers_.Waiting(film->file)) {    // no step waits for that here
            if (isOnAir) return WhyNotOpen();
            StopPlaying();    // the next start opens it
            CloseOtherLater();
        }
        if (!IsPlaying()) {
            if (const ComPtr<IZPacker_I> left = readers_.TakeCurrent()) CloseReader(left.Get());
            EndInterruption();
            ShowStubOf(*film);
            return S_OK;
        }
        programme_.EndInterruptions();
        *left = TargetPath();
    }
    return SwitchToNext_Int(nullptr, film->file);
}

// Without a reader: the next opening finds the film as its target.
void CCoZFile::EndInterruption() {
    const std::optional<WaitingTarget> own = programme_.Own();
    if (!own || own->interruptedAt->position < 0) return;
    programme_.EndInterruptions();
    const WaitingTarget film = *programme_.Own();
    MakePresent(film);
    ApplyTarget(film);
}

// Those that the parameters of a break are going to change.
void CCoZFile::KeepSettings(const XMLNodePtr& settings, const XMLNodePtr& params) {
    const Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
    VideoPropsToNode(settings, &correction, true);
    for (std::string_view name : kOfTheObject)
        if (params->GetAttribute(name, nullptr)) SetNodeAttribute(settings, name, Tree().Get(name, false));
}

// What a target says about the object as a whole holds from here on: when it becomes the current one, not before.
void CCoZFile::ApplyTarget(const WaitingTarget& target) {
    const XMLNodePtr& settings = target.settings;
    const std::string path = TargetPath();
    Z_VID_PROPS correction{};
    VideoPropsFromNode(Tree().GetPropsNode("file"), &correction, true);
    if (FindNoCase(path, ".3dss") != path.npos)
        correction.e3DFormat = eZ3D_SideBySide;
    else if (FindNoCase(path, ".3dtb") != path.npos)
        correction.e3DFormat = eZ3D_TopAndBottom;
    VideoPropsFromNode(settings, &correction, true);
    FormatVideoSet(eZFT_Override, &correction);
    LoadAudioSettings(settings);
    if (target.tracks) RestoreTracks(*target.tracks);
    {
        LockGuard hold(PropsLock(), "ApplyTarget");
        MergeAttributes(settings, Tree().GetPropsNode(), eZUT_Update, kOfTheObject);
    }
    // With "cs.enabled" the checksums of each target lie beside it.
    if (ReadOption(Tree(), output_options::kChecksums, "object"))
        WriteOption(Tree(), output_options::kChecksumPath, path, "object");
}

void CCoZFile::ResolveItemTimecodes(const XMLNodePtr& target, double rate) {
    const std::string start = GetNodeAttribute(target, "tc_start", "");
    if (start.empty()) {
        for (std::string_view name : {"in", "out", "duration"}) {
            const std::string text = GetNodeAttribute(target, name, "");
            const std::optional<double> seconds = TimecodeTextToSeconds(text, rate);
            if (!seconds) continue;
            SetNodeAttribute(target, name, *seconds);
            if (rate <= 0 && name != "duration") SetNodeAttribute(target, std::string(name) + "_text", text);
        }
        return;
    }
    TimecodeState timecodes;
    timecodes.SetRate(rate > 0 ? rate : kRateWithoutPictures);
    timecodes.SetStart(start, false);
    for (auto [timecode, seconds] : {std::pair("tc_in", "in"), std::pair("tc_out", "out")}) {
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(target, timecode, ""), 0);
        if (IsValidTimecode(given)) SetNodeAttribute(target, seconds, timecodes.TimecodeToSeconds(&given, 0));
    }
}

// Points that were given as texts or timecodes count at the rate of the file, which only its reader knows.
void CCoZFile::ResolvePointTexts(const XMLNodePtr& target, IUnknown* reader) {
    Z_VID_PROPS video{};
    if (FAILED(QueryFor<IZPacker_I>(reader)->PackerFormatGet_I(&video, nullptr))) return;
    const double rate = video.dblRate > 0 ? video.dblRate : kRateWithoutPictures;
    const TimecodeState timecodes = TimecodesOf(reader, target);
    for (std::string_view name : {"in", "out"}) {
        const std::string kept = std::string(name) + "_text";
        if (auto seconds = TimecodeTextToSeconds(GetNodeAttribute(target, kept, ""), rate))
            SetNodeAttribute(target, name, *seconds);
        target->RemoveAttribute(kept);
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(target, "tc_" + std::string(name), ""), rate);
        if (IsValidTimecode(given)) SetNodeAttribute(target, name, timecodes.TimecodeToSeconds(&given, 0));
    }
}

// `ended`: the reader that is at its end, and whose thread this is. Else a client wants `only` this target. S_FALSE:
// something else has changed what plays.
HRESULT CCoZFile::SwitchToNext_Int(IUnknown* ended, const XMLNodePtr& only) {
    auto isOver = [&] { return !IsPlaying() || (ended ? !MayDeliver(ended) : MustNotWait()); };
    for (;;) {
        const std::shared_ptr<Preparation> next = PrepareWaiting();
        // A list has something else to show by then.
        const auto limit = std::chrono::steady_clock::now() + LongestStandBefore(next->target);
        auto isLate = [&] {
            return ended && GetInternalReceiver() > 0 && (next->hasHung || std::chrono::steady_clock::now() > limit);
        };
        while (!next->isDone && !isOver() && !isLate()) SleepMillisecond();
        Turn turn = ended ? Turn(*this, "SwitchToNext_Int", ended) : Turn(*this, "SwitchToNext_Int");
        if (!turn || isOver()) return S_FALSE;
        if (only && !(next->target && next->target->file == only)) return S_FALSE;
        if (!next->isDone && next->IsFor(programme_.Next())) {
            if (LeaveOut(*next->target)) continue;
            return Z_E_TIMEOUT;
        }
        if (next->opened == E_ABORT || !next->IsFor(programme_.Next())) continue;
        if (!next->target)    // a short film may be over before its next pass is open
            return readers_.OtherIsAtStart(TargetPath()) ? GoToNextPass() : E_NOTIMPL;
        if (SUCCEEDED(next->opened)) return GoToNext(*next->target);
        if (ended && LeaveOut(*next->target)) continue;
        if (Hold hold(preparationLock_); !ended && preparation_ == next)
            preparation_.reset();    // the client may try again
        return next->opened;
    }
}

// In a turn. It can't be opened, and the present target is over. True: what it interrupts comes in its place. The
// object's own film stays that, for its next turn. One that others send has no reader until its list has called it
// again.
bool CCoZFile::LeaveOut(const WaitingTarget& target) {
    CloseOtherLater();
    const std::optional<WaitingTarget> own = programme_.Own();
    if (!own || own->file != target.file) {
        programme_.LeaveOut(target);
        return own.has_value();
    }
    if (IsRemoteTarget(target.path)) readers_.NextIndex();
    MakePresent(target);
    ApplyTarget(target);
    return false;
}

// The same, if something that it interrupts still waits.
bool CCoZFile::PassOver(const WaitingTarget& target) {
    Turn turn(*this, "PassOver");
    if (!turn || !IsPlaying()) return false;
    const std::vector<WaitingTarget> interrupted = programme_.Interrupted();
    return interrupted.size() > 1 && interrupted.front().file == target.file && LeaveOut(target);
}

// The present target couldn't be opened: the one that it interrupts opens in its place, or in a list the queued one.
// False: nothing waits.
bool CCoZFile::LeaveOutPresent(HRESULT why) {
    Turn turn(*this, "LeaveOutPresent");
    const std::optional<WaitingTarget> next = programme_.Next();
    if (!turn || IsPlaying() || !next || !(next->interruptedAt || FeedsList())) return false;
    WaitingTarget lost = PresentTarget(next->settings);
    lost.interruptedAt.reset();
    {
        Hold hold(pathLock_);
        lost_.push_back({.target = std::move(lost), .why = why, .isFilm = !next->interruptedAt});
    }
    pendingIn_ = next->interruptedAt ? next->interruptedAt->position : -1;
    MakePresent(*next);
    ApplyTarget(*next);
    return true;
}

void CCoZFile::ForgetLost() {
    Hold hold(pathLock_);
    lost_.clear();
}

void CCoZFile::ForgetWaiting() {
    programme_.Clear();
    ForgetLost();
}

// In a turn, without a reader. A list closes its film before that was on air: the next opening tries them first.
void CCoZFile::TakeLostBack() {
    if (GetInternalReceiver() <= 0) ForgetLost();
    std::vector<LostTarget> back;
    {
        Hold hold(pathLock_);
        for (LostTarget& lost : std::exchange(lost_, {})) (lost.isBeingTried ? lost_ : back).push_back(std::move(lost));
    }
    for (auto lost = back.rbegin(); lost != back.rend(); ++lost) {
        PutBehind(PresentTarget(lost->target.settings), lost->isFilm);
        MakePresent(lost->target);
        ApplyTarget(lost->target);
    }
}

// What a document saves: until its turn it may still come.
std::optional<WaitingTarget> CCoZFile::OwnFilm() {
    {
        Hold hold(pathLock_);
        const auto film = std::ranges::find(lost_, true, &LostTarget::isFilm);
        if (film != lost_.end()) return film->target;
    }
    return programme_.Own();
}

HRESULT CCoZFile::GoToNextPass() {
    ShowReadStub();    // it may have been replaced in this one
    return ChangeReader(NextRequest::Restart, BeginningOf(Tree().GetPropsNode("file")));
}

void CCoZFile::LeaveReader() {
    const ComPtr<IZPacker_I> old = readers_.Current();
    if (!old) return;
    PackerSourceAbort_I(old.Get());    // ends a pause and a wait for the object that plays us
    Disconnect(old.Get(), 0);
    if (auto file = old.As<IZFile>()) file->FilePlayStop(0);
}

// The other reader plays from now on, or a successor in the same slot. `then`: what is to be prepared next. `position`:
// where it plays, which is told from now on. `target`: its target, when that is another one.
HRESULT CCoZFile::ChangeReader(NextRequest then, double position, const WaitingTarget* target, IZPacker_I* successor) {
    // The same film opened anew has no more to show before its next turn, even if it is longer now.
    const bool staysOver = target && target->takesOver && target->isRenewed && endedIn_ == stretch_ && IsOffAir();
    const uint64_t stretch = ++stretch_;
    if (staysOver) endedIn_ = stretch;
    const WaitingTarget::Place* const place = target && target->interruptedAt ? &*target->interruptedAt : nullptr;
    const bool isOver = target && (target->takesOver || target->isRenewed) && IsOverAt(position, target->file);
    onlyEndsIn_ = isOver || (place && place->isAtEnd) ? stretch : 0;
    endsAgainIn_ = place && place->hasEnded ? stretch : 0;
    LeaveReader();
    position_ = position;
    handOver_.End();
    if (successor)
        readers_.ReplaceCurrent(successor);
    else
        readers_.NextIndex();
    ComPtr<IZPacker_I> next = readers_.Current();
    if (target) {
        MakePresent(*target);
        if (LockGuard hold(PropsLock(), "ChangeReader"); next) readers_.FillFileInfoProps(next.Get());
        if (!place && options_->isNetwork.Get()) position_ = position = options_->in.Get();    // runs forwards only
        ApplyTarget(*target);
        ShowStubOf(*target);
        if (!place && !programme_.Own()) TellFilmBegins(!target->takesOver);
        if (!place) TellOpened();
    }
    SetStreamTime(place && place->position >= 0 ? position + FrameLength() : 0);
    if (!next) return FILE_E_WRONG_STATE;
    if (IsPlaying())
        if (auto file = next.As<IZFile>())
            if (HRESULT hr = file->FilePlayStart(); FAILED(hr)) return hr;
    SetNextRequest(then);
    const HRESULT hr = ConnectReader(next);
    if (SUCCEEDED(hr) || !IsPlaying()) return FAILED(hr) ? hr : S_OK;
    EndLater(readers_.TakeCurrent());
    return S_OK;
}

// What this one would play has gone since it was opened, as the list of another program that was interrupted. So it is
// at its end.
void CCoZFile::EndLater(const ComPtr<IZPacker_I>& reader) {
    QueueWork([this, self = ComPtr<IUnknown>(Identity()), reader] {
        auto isOver = [&] { return !IsPlaying() || !PackerIsCurrentSource_I(reader.Get()); };
        const std::u16string name = ToUtf16(TargetPath());
        while (!isOver() && FAILED(ReceiverPutEOS_I(name.c_str(), reader.Get(), 0))) SleepMillisecond();
        CloseLater({reader});
    });
}

// ---- From the readers: the last step of an opening ----

HRESULT CCoZFile::TakeReader(IUnknown* reader, double preroll, double position, const XMLNodePtr& target) {
    ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(reader);
    ComPtr<IZFile> file = QueryFor<IZFile>(reader);
    if (!packer || !file) return E_NOINTERFACE;
    if (QueryFor<IZHosted_I>(reader)) watchDog_.Get(*this).StartWatchDogThread();
    double duration = 0;
    const bool isKnown = SUCCEEDED(file->FileInOutGet(nullptr, nullptr, &duration));
    {
        LockGuard hold(PropsLock(), "TakeReader");
        const bool isPresent = target == Tree().GetPropsNode("file");
        // Where a stream ends, only the client can tell.
        if (!isKnown) duration = GetNodeAttribute(target, "duration", 0.0);
        if (duration <= 0) duration = kEndlessDuration;
        duration = TrueDuration(Tree(), GetNodeAttribute(target, "path", TargetPath()), duration);
        SetNodeAttribute(target, "duration", duration);
        ResolvePointTexts(target, reader);
        if (isPresent) readers_.FillFileInfoProps(reader);
    }
    const double start = position < 0 ? pendingIn_.exchange(-1) : position;
    double rate;
    do {    // again when it is turned round meanwhile
        rate = rate_;
        file->FileRateSet(rate);
        GetNextItemInOut(reader, preroll, start, rate, target);
    } while (rate != rate_);
    return file->FilePlayStart();
}

// Where it plays first, in the present direction.
double CCoZFile::BeginningOf(const XMLNodePtr& target) {
    ReadGuard hold(PropsLock());
    const double in = GetNodeAttribute(target, "in", 0.0), duration = GetNodeAttribute(target, "duration", 0.0);
    const double out = FromStart(in, GetNodeAttribute(target, "out", 0.0), duration);
    return rate_ >= 0 ? in : out > in ? out : duration;
}

// Positions a reader where its target begins, or further on. Returns that time.
double CCoZFile::GetNextItemInOut(IUnknown* reader, double preroll, double position, double rate,
                                  const XMLNodePtr& target) {
    double in, out;
    {
        ReadGuard hold(PropsLock());
        in = GetNodeAttribute(target, "in", 0.0);
        out = FromStart(in, GetNodeAttribute(target, "out", 0.0), GetNodeAttribute(target, "duration", 0.0));
    }
    Z_VID_PROPS video{};
    if (const auto packer = QueryFor<IZPacker_I>(reader)) packer->PackerFormatGet_I(&video, nullptr);
    double seek = std::max(position, FirstPlace(in, out, video.dblRate));
    if (rate < 0 && position < 0) seek = out > in ? LastPlace(in, out) : -0.001;    // below 0: the reader knows its end
    if (auto file = QueryFor<IZFile>(reader)) file->FilePosSet(seek, std::abs(preroll));
    return position >= 0 ? seek : BeginningOf(target);
}

}    // namespace nolvaret
