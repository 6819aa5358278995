// Which target the file object plays: setting one, queueing one, breaking into one, and changing over to the reader
// that has been opened for it.
#include <nolvaret/BStr.h>

#include <array>
#include <chrono>
#include <cmath>

#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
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
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"
#include "readers/ImageTarget.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr std::string_view kChangeTypes[] = {"normal", "next", "break", "replace", "next_no_cache"};
constexpr double kLongestFilm = 1e9;                      // seconds
constexpr double kEndlessDuration = 3600;                 // seconds, for a reader that knows none
constexpr double kLongestWait = 10, kLeastLead = 0.12;    // seconds
constexpr int kMostAims = 3;

constexpr std::string_view kNext = "next";    // an object of the node "file": where readers find a waiting target's
constexpr std::string_view kOfTheObject[] = {"loop", "eof_stop"};    // whatever it plays

using Present = FileReaders::Present;

}    // namespace

// Another target on its way in.
struct CCoZFile::Change {
    ChangeType type;
    std::string path;
    XMLNodePtr params;
    bool forceClose;

    WaitingTarget target{};
    bool plays = false, opens = false;    // as it began
    double position = -1;                 // where it takes over; below 0: where it begins
    std::optional<WaitingTarget> queuedBefore{};
    std::optional<FileReaders::Claim> slot{};
};

std::string CCoZFile::TargetPath() {
    Hold hold(pathLock_);
    return path_;
}

void CCoZFile::SetTargetPath(std::string path) {
    Hold hold(pathLock_);
    path_ = std::move(path);
}

HRESULT CCoZFile::FileNameGet(BSTR* path) {
    if (!path) return E_POINTER;
    return ComCall([&] {
        *path = BStr(TargetPath()).Detach();
        return S_OK;
    });
}

HRESULT CCoZFile::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        XMLNodePtr node = XMLParse::CreateNode("file");
        ParseAttributes(node, ToUtf8(params), {.paths = true});
        return FileNameSetEx(ToUtf8(path), node);
    });
}

HRESULT CCoZFile::FileNameSetEx(const std::string& path, const XMLNodePtr& params) {
    const auto type = PropsGetEnum(params, "change_type", kChangeTypes, ChangeType::Normal);
    const bool forceClose = GetNodeAttribute(params, "force_close", false);
    params->RemoveAttributes({"change_type", "force_close"});
    for (std::string_view name : {"in", "out", "duration"})    // no film is so long: a slip in a document
        if (std::abs(GetNodeAttribute(params, name, 0.0)) > kLongestFilm) params->RemoveAttribute(name);
    if (GetNodeAttribute(params, "in", 0.0) < 0) SetNodeAttribute(params, "in", 0.0);
    Change change{.type = type, .path = path, .params = params, .forceClose = forceClose};
    if (HRESULT hr = ChangeTarget(change); FAILED(hr)) return path.empty() ? S_OK : hr;    // what plays goes on
    if (!change.plays && ReadOption(Tree(), player_options::kAutoStart)) FilePlayStart();
    return S_OK;
}

// In three steps. What plays goes on during the second one, which may take long.
HRESULT CCoZFile::ChangeTarget(Change& change) {
    ++comingTargets_;
    if (GetState() < eZS_Stopped) readers_.EndOpenings();    // of the one before it, for a start
    Changing one(*this, "FileNameSet");
    if (one) opened_ = S_OK;
    const HRESULT hr = ComCall([&] { return one ? BeginChange(change) : Z_E_LOCK_GIVEN_UP; });
    --comingTargets_;
    if (FAILED(hr) || !change.opens) return hr;
    return EndChange(change, OpenTarget(change));
}

HRESULT CCoZFile::BeginChange(Change& change) {
    Turn turn(*this, "FileNameSet");
    if (!turn) return Z_E_LOCK_GIVEN_UP;
    ChangeType& type = change.type;
    const bool plays = change.plays = IsPlaying();
    // With nothing else to play, what is queued comes at once.
    const bool isAlone = TargetPath().empty() || Phase() == ePP_Failed || (plays && change.forceClose);
    if (IsQueued(type) && isAlone) type = ChangeType::Normal;
    SetNextRequest(NextRequest::None);
    grabber_.TargetChanged();
    const bool again = type == ChangeType::Break && change.path.empty();    // the present target, from its start
    change.target = again ? PresentTarget(change.params) : MakeTarget(type, change.path, change.params);
    if (type == ChangeType::Replace) change.position = position_;
    // It may hold what the new one needs, or a start has just opened it.
    const bool leaves = change.forceClose || GetState() < eZS_Stopped;
    if (ComPtr<IZPacker_I> current = leaves ? readers_.TakeCurrent() : nullptr) CloseReader(current.Get());

    change.opens = plays ? type != ChangeType::NextNoCache : GetState() == eZS_Stopped;
    if (change.opens) LinkTarget(plays ? change.target.file : nullptr);
    if (change.opens && plays) change.slot.emplace(readers_);
    if (IsQueued(type)) {
        change.queuedBefore = programme_.Queue(change.target);
    } else if (plays) {
        if (again) type = ChangeType::Replace;
    } else if (!again) {
        if (type == ChangeType::Normal) programme_.Clear();
        if (type == ChangeType::Break) programme_.Interrupt(PresentTarget(change.params));
        if (type != ChangeType::Break) LoadInputFormats(change.params, Formats());
        if (type != ChangeType::Replace) pendingIn_ = -1;    // where it begins in its direction
        MakePresent(change.target);
        ApplyTarget(change.params);
    }
    return S_OK;
}

HRESULT CCoZFile::OpenTarget(const Change& change) {
    const FileReaders::How how{.present = Present::IsReplaced, .position = change.position};
    if (!change.plays) return readers_.Open(readers_.CurrentIndex(), how);
    const HRESULT hr = readers_.Open(readers_.CurrentIndex() + 1, how, &change.target.path);
    if (IsQueued(change.type)) return hr;
    if (SUCCEEDED(hr)) AwaitPicture(change.position >= 0);
    return hr;
}

// Until its reader has taken over, the present target stays what it is.
HRESULT CCoZFile::EndChange(Change& change, HRESULT opened) {
    if (!change.plays) return opened;
    Turn turn(*this, "FileNameSet");
    if (!turn) return Z_E_LOCK_GIVEN_UP;
    change.slot.reset();
    const ChangeType type = change.type;
    const bool isClosed = GetState() < eZS_Stopped;
    if (isClosed) opened = E_ABORT;
    if (FAILED(opened)) LinkTarget(nullptr);
    if (IsQueued(type)) {
        // Behind an interruption it was opened only to see whether it can play: the interrupted film comes first.
        if (FAILED(opened) && !isClosed) programme_.Queue(std::move(change.queuedBefore));
        if (FAILED(opened) || programme_.Own()) PrepareWaiting();
        return FAILED(opened) ? opened : S_OK;
    }
    if (FAILED(opened)) {
        if (type != ChangeType::Break) MakePresent(change.target);    // what is set stays set
        if (!isClosed && !readers_.Current()) StopPlaying();          // nothing is left that could give a frame
        PrepareWaiting();
        return opened;
    }
    if (type == ChangeType::Normal) programme_.Clear();
    // The reader that is interrupted stays as it is, and goes on after that.
    if (type == ChangeType::Break) programme_.Interrupt(PresentTarget(change.target.settings));
    const HRESULT hr =
        ChangeReader(type == ChangeType::Break ? NextRequest::None : NextRequest::Switched, &change.target);
    if (!IsPlaying()) HaltPlaying();    // stopped meanwhile: the new one waits for the next start
    if (type == ChangeType::Replace) PrepareWaiting();
    return hr;
}

// The present reader plays on until the other one has its first pictures: a stream fills its buffer first, and a film
// is decoded from its last key frame. What takes over at its position is sent to where it will be by then.
void CCoZFile::AwaitPicture(bool takesOver) {
    using Clock = std::chrono::steady_clock;
    const ComPtr<IZFile> reader = readers_.Other().As<IZFile>();
    if (!reader || IsInside() || !HasReceiver()) return;
    auto wait = [this](double longest, auto isOver) {
        const auto begin = Clock::now();
        auto waited = [&] { return std::chrono::duration<double>(Clock::now() - begin).count(); };
        while (IsPlaying() && !isOver() && waited() < longest) SleepMillisecond();
        return waited();
    };
    auto isReady = [&] {
        std::string frames;
        return PropsGetAny(reader.Get(), "buffer.frames", &frames) != S_OK || ParseInt(frames) > 0;
    };
    double needed = wait(kLongestWait, isReady);
    for (int tries = 0; tries < kMostAims && takesOver && GetState() == eZS_Running; ++tries) {
        const double lead = kLeastLead + needed * 1.5, place = position_ + rate_ * lead;
        const double in = options_->in.Get(), out = options_->out.Get(), duration = options_->duration.Get();
        if (place <= in || place >= (out > in ? out : duration + std::min(out, 0.0))) return;
        auto missing = [&] { return (place - position_) * (rate_ < 0 ? -1 : 1); };
        reader->FilePosSet(place, 0);
        needed = wait(kLongestWait, isReady);
        if (missing() < 0) continue;    // the present one was faster
        wait(2 * lead, [&] { return missing() < kLeastLead / 4; });
        if (missing() >= kLeastLead / 4) reader->FilePosSet(position_, 0);    // it stands
        return;
    }
}

// ---- Targets with what belongs to them ----

// The options of the present one hold for it too, but not what was said about that target itself.
WaitingTarget CCoZFile::MakeTarget(ChangeType type, const std::string& path, const XMLNodePtr& params) {
    WaitingTarget target{.path = path, .file = XMLParse::CreateNode("file"), .settings = XMLParse::CreateNode("file")};
    const XMLNodePtr& node = target.file;
    const std::optional<WaitingTarget> own = programme_.Own();
    const bool replaces = type == ChangeType::Replace;
    {
        ReadGuard hold(PropsLock());
        MergeAttributes(own && !replaces ? own->file : Tree().GetPropsNode("file"), node, eZUT_Update);
    }
    if (!replaces)
        node->RemoveAttributes({"tc_start", "tc_in", "tc_out", "in", "out", "in_text", "out_text", "duration"});
    else if (IsImageFileName(path) == ImageKind::None)    // a still's is the client's
        node->RemoveAttribute("duration");
    if (!replaces) node->RemoveAttribute("start_timecode");
    MergeAttributes(params, node, eZUT_Update, {}, kOfTheObject);
    if (!replaces) ResolveItemTimecodes(node, GetNodeAttribute(params, "video::rate", 0.0));
    SetNodeAttribute(node, "path", path);
    if (XMLNodePtr info = GetNode(params, "info")) MergeNodes(info, GetNode(node, "info", true), false, eZUT_Update);
    MergeNodes(params, target.settings, false, eZUT_Update);
    return target;
}

// As it stands. `params`: of what is going to interrupt it.
WaitingTarget CCoZFile::PresentTarget(const XMLNodePtr& params) {
    WaitingTarget present{.path = TargetPath(),
                          .file = XMLParse::CreateNode("file"),
                          .settings = XMLParse::CreateNode("file"),
                          .interruptedAt = WaitingTarget::Place{.isAtEnd = Phase() == ePP_Ended},
                          .input = Formats().GetSlot(eZFT_Input)};
    const double position = position_;
    // The next item of a list is open before its turn.
    if (IsPlaying() && (HasReceiver() || position > options_->in.Get())) present.interruptedAt->position = position;
    {
        ReadGuard hold(PropsLock());
        MergeNodes(Tree().GetPropsNode("file"), present.file, false, eZUT_Update);
    }
    SetNodeAttribute(present.file, "path", present.path);
    KeepSettings(present.settings, params);
    return present;
}

void CCoZFile::MakePresent(const WaitingTarget& target) {
    LockGuard hold(PropsLock(), "MakePresent");
    const XMLNodePtr file = Tree().GetPropsNode("file");
    file->RemoveObjectVal(kNext);
    MergeNodes(target.file, file, false, eZUT_ClearDest);
    file->RemoveAttribute("path");
    SetTargetPath(target.path);
}

// ---- What waits for its turn ----

// To the readers: whose options count for the other slot. Null: the present target's.
void CCoZFile::LinkTarget(const XMLNodePtr& waiting) {
    LockGuard hold(PropsLock(), "LinkTarget");
    const XMLNodePtr file = Tree().GetPropsNode("file");
    file->RemoveObjectVal(kNext);
    if (waiting) file->SetObjectVal(kNext, waiting);
}

// After a change that has taken its slot. What can't be opened now is tried again at its turn.
void CCoZFile::PrepareWaiting() {
    if (!programme_.HasNext()) return;
    ++preparing_;
    QueueWork([this, self = ComPtr<IUnknown>(Identity())] {
        std::optional<WaitingTarget> next;
        OpenNext(nullptr, &next);
        --preparing_;
    });
}

// Before the turn that goes on to it, if it isn't open yet. `ended`: whose thread this is, if it is a reader's.
// E_ABORT: a client changes the target.
HRESULT CCoZFile::OpenNext(IUnknown* ended, std::optional<WaitingTarget>* next) {
    int32_t index;
    {
        Turn turn = ended ? Turn(*this, "OpenNext", ended) : Turn(*this, "OpenNext");
        if (!turn || !IsPlaying() || readers_.OtherIsOpening()) return E_ABORT;
        *next = programme_.Next();
        if (!*next) return S_OK;
        LinkTarget((*next)->file);
        index = readers_.CurrentIndex() + 1;
    }
    const auto place = (*next)->interruptedAt;
    const FileReaders::How how{.present = !place           ? Present::GoesOnAtStart
                                          : place->isAtEnd ? Present::Rewinds    // shows its last frame again
                                                           : Present::GoesOn,
                               .position = place ? place->position : -1,    // also if its server has died
                               .least = eZS_Paused,
                               .givesWay = true};
    return readers_.Open(index, how, &(*next)->path);
}

bool CCoZFile::IsNext(const std::optional<WaitingTarget>& target) const {
    const std::optional<WaitingTarget> next = programme_.Next();
    return next ? target && target->file == next->file : !target;
}

// In a turn, while it plays. One that couldn't be opened is dropped, and the present one stays.
HRESULT CCoZFile::GoToNext(const WaitingTarget& next, HRESULT opened) {
    programme_.TakeNext();
    if (FAILED(opened)) {
        LinkTarget(nullptr);
        return opened;
    }
    const HRESULT changed = ChangeReader(NextRequest::Restart, &next);
    if (!next.interruptedAt) TellFilmChanged();
    PrepareWaiting();
    return changed;
}

void CCoZFile::TellFilmChanged() {
    ComPtr<IUnknown> receiver;
    PackerReceiverGet_I(nullptr, receiver.Put());
    if (const auto player = receiver.As<IZFilmPlayer_I>()) player->FilmChanged_I(Identity());
}

HRESULT CCoZFile::FilmPosGet_I(double* position) {
    const std::optional<WaitingTarget> own = programme_.Own();
    if (own && position) *position = std::max(own->interruptedAt->position, GetNodeAttribute(own->file, "in", 0.0));
    return own ? S_OK : S_FALSE;
}

HRESULT CCoZFile::FilmResume_I() {
    return ComCall([&] {
        std::string left;
        if (const HRESULT hr = ResumeFilm(&left); hr != S_OK || left.empty()) return hr;
        FireEvent(left, "EOF", "break", Identity(), options_->eventSync.Get());
        FireFileEvent("start", "break");
        return S_OK;
    });
}

// `left`: what it takes over from, if the object plays.
HRESULT CCoZFile::ResumeFilm(std::string* left) {
    auto waits = [this] {
        const std::optional<WaitingTarget> own = programme_.Own();
        return own && own->interruptedAt->position >= 0;
    };
    if (!waits()) return S_FALSE;
    Changing one(*this, "ResumeFilm");
    if (!one) return Z_E_LOCK_GIVEN_UP;
    for (;;) {
        {
            Turn turn(*this, "ResumeFilm");
            if (!turn) return Z_E_LOCK_GIVEN_UP;
            if (!waits()) return S_FALSE;
            if (!IsPlaying()) return EndInterruption(), S_OK;
            programme_.EndInterruptions();
        }
        while (preparing_ > 0 && IsPlaying() && !MustNotWait()) SleepMillisecond();
        std::optional<WaitingTarget> film;
        const HRESULT opened = OpenNext(nullptr, &film);
        Turn turn(*this, "ResumeFilm");
        if (!turn) return Z_E_LOCK_GIVEN_UP;
        if (opened == E_ABORT || !IsPlaying() || !film || !IsNext(film)) continue;
        *left = TargetPath();
        return GoToNext(*film, opened);
    }
}

// Without a reader: the next opening finds the film as its target.
void CCoZFile::EndInterruption() {
    programme_.EndInterruptions();
    const std::optional<WaitingTarget> own = programme_.Own();
    if (!own || own->interruptedAt->position < 0) return;
    programme_.TakeNext();
    MakePresent(*own);
    ApplyTarget(own->settings);
}

// Those that the parameters of a break are going to change.
void CCoZFile::KeepSettings(const XMLNodePtr& settings, const XMLNodePtr& params) {
    const Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
    VideoPropsToNode(settings, &correction, true);
    if (GetNode(params, "audio")) SaveAudioSettings(settings);
    for (std::string_view name : kOfTheObject)
        if (params->GetAttribute(name, nullptr)) SetNodeAttribute(settings, name, Tree().Get(name, false));
}

// What a target says about the object as a whole holds from here on: when it becomes the current one, not before.
void CCoZFile::ApplyTarget(const XMLNodePtr& settings) {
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
    timecodes.SetRate(rate > 0 ? rate : 25);
    timecodes.SetStart(start, false);
    for (auto [timecode, seconds] : {std::pair("tc_in", "in"), std::pair("tc_out", "out")}) {
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(target, timecode, ""), 0);
        if (IsValidTimecode(given)) SetNodeAttribute(target, seconds, timecodes.TimecodeToSeconds(&given, 0));
    }
}

// Points that were given as texts or timecodes count at the rate of the file, which only its reader knows.
void CCoZFile::ResolvePointTexts(const XMLNodePtr& target, IUnknown* reader) {
    Z_VID_PROPS video{};
    if (FAILED(QueryFor<IZPacker_I>(reader)->PackerFormatGet_I(&video, nullptr)) || video.dblRate <= 0) return;
    std::string start = GetNodeAttribute(target, "start_timecode", "");
    if (start.empty()) PropsGetAny(reader, "info::start_timecode", &start);
    TimecodeState timecodes;
    timecodes.SetRate(video.dblRate);
    timecodes.SetStart(start, false);
    for (std::string_view name : {"in", "out"}) {
        const std::string kept = std::string(name) + "_text";
        if (auto seconds = TimecodeTextToSeconds(GetNodeAttribute(target, kept, ""), video.dblRate))
            SetNodeAttribute(target, name, *seconds);
        target->RemoveAttribute(kept);
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(target, "tc_" + std::string(name), ""), video.dblRate);
        if (IsValidTimecode(given)) SetNodeAttribute(target, name, timecodes.TimecodeToSeconds(&given, 0));
    }
}

// At the end of a file, on the thread of its reader. S_FALSE: a client has just changed what plays.
HRESULT CCoZFile::SwitchToNext_Int(IUnknown* ended) {
    for (;;) {
        while ((readers_.OtherIsOpening() || preparing_ > 0) && IsPlaying() && MayDeliver(ended)) SleepMillisecond();
        std::optional<WaitingTarget> next;
        const HRESULT opened = OpenNext(ended, &next);
        Turn turn(*this, "SwitchToNext_Int", ended);
        if (!turn || !IsPlaying() || !PackerIsCurrentSource_I(ended)) return S_FALSE;
        if (opened == E_ABORT || readers_.OtherIsOpening() || !IsNext(next)) continue;
        if (next) return GoToNext(*next, opened);
        // A short film may be over before its next pass is open.
        return readers_.OtherIsAtStart(TargetPath()) ? ChangeReader(NextRequest::Restart) : E_NOTIMPL;
    }
}

// The other reader plays from now on, or a successor in the same slot. `then`: what is to be prepared next. `target`:
// its target, when that is another one.
HRESULT CCoZFile::ChangeReader(NextRequest then, const WaitingTarget* target, IZPacker_I* successor) {
    ++stretch_;
    if (ComPtr<IZPacker_I> old = readers_.Current()) {
        PackerSourceAbort_I(old.Get());    // ends a pause and a wait for the object that plays us
        Disconnect(old.Get(), 0);
        if (auto file = old.As<IZFile>()) file->FilePlayStop(0);
    }
    if (successor)
        readers_.ReplaceCurrent(successor);
    else
        readers_.NextIndex();
    ComPtr<IZPacker_I> next = readers_.Current();
    if (target) {
        MakePresent(*target);
        if (LockGuard hold(PropsLock(), "ChangeReader"); next) readers_.FillFileInfoProps(next.Get());
        ApplyTarget(target->settings);
    }
    if (!next) return FILE_E_WRONG_STATE;
    if (IsPlaying())
        if (auto file = next.As<IZFile>())
            if (HRESULT hr = file->FilePlayStart(); FAILED(hr)) return hr;
    SetNextRequest(then);
    HRESULT hr = ConnectReader(next);
    return FAILED(hr) ? hr : S_OK;
}

// ---- From the readers: the last step of an opening ----

HRESULT CCoZFile::TakeReader(IUnknown* reader, double preroll, double position, const XMLNodePtr& target) {
    ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(reader);
    ComPtr<IZFile> file = QueryFor<IZFile>(reader);
    if (!packer || !file) return E_NOINTERFACE;
    if (QueryFor<IZHosted_I>(reader)) watchDog_->StartWatchDogThread();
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

// Positions a reader where its target begins, or further on. Returns that time.
double CCoZFile::GetNextItemInOut(IUnknown* reader, double preroll, double position, double rate,
                                  const XMLNodePtr& target) {
    double in, out, duration;
    {
        ReadGuard hold(PropsLock());
        in = GetNodeAttribute(target, "in", 0.0);
        out = GetNodeAttribute(target, "out", 0.0);
        duration = GetNodeAttribute(target, "duration", 0.0);
        out = FromStart(in, out, duration);
    }
    double seek, result;
    if (rate >= 0 || position >= 0) {
        seek = result = position <= 0 ? in : std::max(position, in);
    } else {
        const bool hasOut = out > in && out > 0;
        seek = hasOut ? LastPlace(in, out) : -0.001;    // below 0: the reader knows where its end is
        result = hasOut ? out : duration;
    }
    if (auto file = QueryFor<IZFile>(reader)) file->FilePosSet(seek, std::abs(preroll));
    return result;
}

}    // namespace nolvaret
