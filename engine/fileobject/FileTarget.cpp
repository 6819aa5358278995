// Which target the file object plays: setting one, queueing one, breaking into one, and changing over to the reader
// that has been opened for it.
#include <nolvaret/BStr.h>

#include <array>
#include <cmath>

#include "fileobject/FileTurn.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "formats/FormatNodes.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "framework/SavedState.h"
#include "framework/UsageRecords.h"
#include "output/OutputOptions.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr std::string_view kChangeTypes[] = {"normal", "next", "break", "replace", "next_no_cache"};
constexpr double kEndlessDuration = 3600;    // seconds, for a reader that knows none

constexpr std::string_view kSettings = "settings";                   // of a side node: what ApplyTarget takes
constexpr std::string_view kOfTheObject[] = {"loop", "eof_stop"};    // whatever it plays

XMLNodePtr SideNode(const XMLNodePtr& file, std::string_view name, bool create = false) {
    return file->PropsNodeGetOrCreate(name, create);
}

}    // namespace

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
    if (GetNodeAttribute(params, "in", 0.0) < 0) SetNodeAttribute(params, "in", 0.0);
    {
        Turn turn(*this, "FileNameSet");
        if (!turn) return Z_E_LOCK_GIVEN_UP;
        const bool wasPlaying = IsPlaying();
        const HRESULT hr = ChangeTarget(type, path, params, forceClose);
        if (FAILED(hr)) return path.empty() ? S_OK : hr;    // without a target what plays goes on
        if (wasPlaying) return S_OK;
    }
    if (ReadOption(Tree(), player_options::kAutoStart)) FilePlayStart();
    return S_OK;
}

HRESULT CCoZFile::ChangeTarget(ChangeType type, const std::string& path, const XMLNodePtr& params, bool forceClose) {
    const bool plays = IsPlaying();
    const ePlayPhase phase = Phase();
    // With nothing else to play, what is queued comes at once.
    const bool isAlone = TargetPath().empty() || phase == ePP_Failed || (plays && forceClose);
    if (IsQueued(type) && isAlone) type = ChangeType::Normal;
    SetNextRequest(NextRequest::None);
    const bool again = type == ChangeType::Break && path.empty();
    if (again)
        type = ChangeType::Normal;    // the present target, from its start
    else
        StoreTarget(type, path, params);
    grabber_.TargetChanged();
    // It may hold what the new one needs.
    if (ComPtr<IZPacker_I> current = forceClose ? readers_.TakeCurrent() : nullptr) CloseReader(current.Get());

    if (!plays) {
        if (!again && (type == ChangeType::Normal || type == ChangeType::Replace)) LoadInputFormats(params, Formats());
        if (!IsQueued(type)) ApplyTarget(params);
        return GetState() == eZS_Stopped ? OpenTarget(type, readers_.CurrentIndex()) : S_OK;
    }
    const HRESULT hr = type == ChangeType::NextNoCache ? S_OK : OpenTarget(type, readers_.CurrentIndex() + 1);
    if (FAILED(hr)) {
        if (IsQueued(type)) DropSideNode(kNext);
        if (type == ChangeType::Break) TakeSideNode();    // it hasn't been interrupted
        if (!readers_.Current()) StopPlaying();           // nothing is left that could give a frame
        return hr;
    }
    if (IsQueued(type)) return S_OK;
    // The reader that a break interrupts stays as it is, and goes on after it.
    if (type == ChangeType::Break) {
        interruptedAt_ = position_.load();
        interruptedAtEnd_ = phase == ePP_Ended;
    }
    return ChangeReader(type == ChangeType::Break ? NextRequest::None : NextRequest::Switched, params);
}

HRESULT CCoZFile::OpenTarget(ChangeType type, int32_t index) {
    const XMLNodePtr next = SideNode(Tree().GetPropsNode("file"), kNext);
    const std::string queued = next ? GetNodeAttribute(next, "path", "") : "";
    const FileReaders::How how{.present = FileReaders::Present::IsReplaced,
                               .position = type == ChangeType::Replace ? position_.load() : -1};
    return readers_.Open(index, how, next && IsPlaying() ? &queued : nullptr);
}

void CCoZFile::StoreTarget(ChangeType type, const std::string& path, const XMLNodePtr& params) {
    const bool queued = IsQueued(type);
    LockGuard hold(PropsLock(), "StoreTarget");
    XMLNodePtr file = Tree().GetPropsNode("file");
    file->RemoveObjectVal(kBreak);
    file->RemoveObjectVal(kNext);

    XMLNodePtr target = file;
    if (type == ChangeType::Replace) {
        file->RemoveNodes();
        file->RemoveAttribute("duration");
        MergeAttributes(params, file, eZUT_Update, {}, kOfTheObject);
    } else {
        if (type == ChangeType::Break) {
            XMLNodePtr interrupted = SideNode(file, kBreak, true);
            MergeNodes(file, interrupted, false, eZUT_Update);
            SetNodeAttribute(interrupted, "path", TargetPath());
            KeepSettings(SideNode(interrupted, kSettings, true), params);
        } else if (queued) {
            target = SideNode(file, kNext, true);
            MergeAttributes(file, target, eZUT_Update);
            MergeNodes(params, SideNode(target, kSettings, true), false, eZUT_Update);
        }
        target->RemoveNodes();
        target->RemoveAttributes(
            {"tc_start", "tc_in", "tc_out", "in", "out", "in_text", "out_text", "duration", "start_timecode"});
        MergeAttributes(params, target, eZUT_Update, {}, kOfTheObject);
        ResolveItemTimecodes(target, GetNodeAttribute(params, "video::rate", 0.0));
        if (!IsPlaying()) pendingIn_ = -1;    // where it begins in its direction
    }
    if (queued) {
        SetNodeAttribute(target, "path", path);
        return;
    }
    file->RemoveAttribute("path");
    RemoveNode(file, "info");
    if (XMLNodePtr info = GetNode(params, "info")) MergeNodes(info, GetNode(file, "info", true), false, eZUT_Update);
    SetTargetPath(path);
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

// Points that were given as texts count at the rate of the file, which only its reader knows.
void CCoZFile::ResolvePointTexts(const XMLNodePtr& target, IZPacker_I* reader) {
    Z_VID_PROPS video{};
    if (FAILED(reader->PackerFormatGet_I(&video, nullptr)) || video.dblRate <= 0) return;
    for (std::string_view name : {"in", "out"}) {
        const std::string kept = std::string(name) + "_text";
        if (auto seconds = TimecodeTextToSeconds(GetNodeAttribute(target, kept, ""), video.dblRate))
            SetNodeAttribute(target, name, *seconds);
        target->RemoveAttribute(kept);
    }
}

bool CCoZFile::HasSideNode(std::string_view name) { return SideNode(Tree().GetPropsNode("file"), name) != nullptr; }

void CCoZFile::DropSideNode(std::string_view name) {
    LockGuard hold(PropsLock(), "DropSideNode");
    Tree().GetPropsNode("file")->RemoveObjectVal(name);
}

// The target that a break interrupted, or else the one that is queued, becomes the current one. Gives its settings.
XMLNodePtr CCoZFile::TakeSideNode() {
    LockGuard hold(PropsLock(), "TakeSideNode");
    XMLNodePtr file = Tree().GetPropsNode("file");
    for (std::string_view name : {kBreak, kNext}) {
        const XMLNodePtr side = SideNode(file, name);
        if (!side) continue;
        MergeNodes(side, file, false, eZUT_ClearDest);
        file->RemoveObjectVal(name);
        SetTargetPath(GetNodeAttribute(file, "path", ""));
        file->RemoveAttribute("path");
        return SideNode(side, kSettings);
    }
    return nullptr;
}

// At the end of a file, on the thread of its reader. S_FALSE: a client has just changed what plays. A queued or
// interrupted target that fails to open is dropped, and the present one stays.
HRESULT CCoZFile::SwitchToNext_Int(IUnknown* ended) {
    Turn turn(*this, "SwitchToNext_Int", ended);
    if (!turn || !IsPlaying() || !PackerIsCurrentSource_I(ended)) return S_FALSE;
    const bool afterBreak = HasSideNode(kBreak);
    const std::string present = TargetPath();
    const XMLNodePtr file = Tree().GetPropsNode("file"), before = XMLParse::CreateNode("file");
    MergeNodes(file, before, false, eZUT_Update);
    const XMLNodePtr settings = TakeSideNode();
    using Present = FileReaders::Present;
    const FileReaders::How how{.present = !afterBreak         ? Present::GoesOnAtStart
                                          : interruptedAtEnd_ ? Present::Rewinds    // shows its last frame again
                                                              : Present::GoesOn,
                               .position = afterBreak ? interruptedAt_.load() : -1,    // also if its server has died
                               .least = eZS_Paused};
    const HRESULT hr = readers_.Open(readers_.CurrentIndex() + 1, how);
    if (SUCCEEDED(hr)) return ChangeReader(NextRequest::Restart, settings);
    if (settings) {
        LockGuard hold(PropsLock(), "SwitchToNext_Int");
        MergeNodes(before, file, false, eZUT_ClearDest);
        SetTargetPath(present);
    }
    return hr;
}

// The other reader plays from now on, or a successor in the same slot. `then`: what is to be prepared next. `settings`:
// of its target, when that is another one.
HRESULT CCoZFile::ChangeReader(NextRequest then, const XMLNodePtr& settings, IZPacker_I* successor) {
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
    if (settings) ApplyTarget(settings);
    ComPtr<IZPacker_I> next = readers_.Current();
    if (!next) return FILE_E_WRONG_STATE;
    if (IsPlaying())
        if (auto file = next.As<IZFile>())
            if (HRESULT hr = file->FilePlayStart(); FAILED(hr)) return hr;
    SetNextRequest(then);
    HRESULT hr = ConnectReader(next);
    return FAILED(hr) ? hr : S_OK;
}

// ---- From the readers: the last step of an opening ----

HRESULT CCoZFile::OpenItemFile(IUnknown* reader, double preroll, double position) {
    ComPtr<IZPacker_I> packer = QueryFor<IZPacker_I>(reader);
    ComPtr<IZFile> file = QueryFor<IZFile>(reader);
    if (!packer || !file) return E_NOINTERFACE;
    if (QueryFor<IZHosted_I>(reader)) watchDog_->StartWatchDogThread();
    if (HRESULT hr = packer->PackerOpen_I(nullptr); FAILED(hr)) {
        BStr path;
        file->FileNameGet(path.Put());
        ReportAnalyticsEvent("openfailed", FindFileExtension(path.Utf8()), "Feature");
        return hr;
    }
    double duration = 0;
    const bool isKnown = SUCCEEDED(file->FileInOutGet(nullptr, nullptr, &duration));
    {
        LockGuard hold(PropsLock(), "OpenItemFile");
        XMLNodePtr own = Tree().GetPropsNode("file"), next = SideNode(own, kNext);
        // Where a stream ends, only the client can tell.
        if (!isKnown) duration = GetNodeAttribute(next ? next : own, "duration", 0.0);
        if (duration <= 0) duration = kEndlessDuration;
        if (!next) duration = TrueDuration(Tree(), TargetPath(), duration);
        SetNodeAttribute(next ? next : own, "duration", duration);
        ResolvePointTexts(next ? next : own, packer.Get());
        if (!next) readers_.FillFileInfoProps(reader);
    }
    const double start = position < 0 ? pendingIn_.exchange(-1) : position;
    double rate;
    do {    // again when it is turned round meanwhile
        rate = rate_;
        file->FileRateSet(rate);
        GetNextItemInOut(reader, preroll, start, rate);
    } while (rate != rate_);
    return file->FilePlayStart();
}

// Positions a reader where its target begins, or further on. Returns that time.
double CCoZFile::GetNextItemInOut(IUnknown* reader, double preroll, double position, double rate) {
    double in, out, duration;
    {
        ReadGuard hold(PropsLock());
        XMLNodePtr own = Tree().GetPropsNode("file"), next = SideNode(own, kNext);
        XMLNodePtr node = next ? next : own;
        in = GetNodeAttribute(node, "in", 0.0);
        out = GetNodeAttribute(node, "out", 0.0);
        duration = GetNodeAttribute(node, "duration", 0.0);
        out = FromStart(in, out, duration);
    }
    double seek, result;
    if (rate >= 0 || position >= 0) {
        seek = result = position <= 0 ? in : std::max(position, in);
    } else {
        seek = out > in && out > 0 ? out : -0.001;    // below 0: the reader knows where its end is
        result = seek >= 0 ? seek : duration;
    }
    if (auto file = QueryFor<IZFile>(reader)) file->FilePosSet(seek, std::abs(preroll));
    return result;
}

}    // namespace nolvaret
