// The file object's options, formats and documents, and the stub that shows in place of its pictures.
#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>

#include "audio/AudioOptions.h"
#include "audio/ZExtAudioImpl.h"
#include "fileobject/CCoZFile.h"
#include "fileobject/FilmOptions.h"
#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "fileobject/TrueDuration.h"
#include "formats/FormatNodes.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/SavedState.h"
#include "output/OutputOptions.h"
#include "packer/ReaderHost.h"
#include "packer/TargetOptions.h"
#include "platform/com/Weak.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TargetText.h"
#include "readers/ImageTarget.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr double kSameLength = 0.001;    // seconds

bool NamesCompanionFile(std::string_view path) {
    std::string_view option;
    return StartsWithNoCase(path, "file::", &option) &&
           std::ranges::any_of(target_options::kCompanionFiles, [&](auto name) { return EqualNoCase(name, option); });
}

ComPtr<IZFFrame> MakeBlack() {
    ComPtr<IZFFrame_I> black;
    BuildImage("black", nullptr, nullptr, eZST_Default, black.Put());
    return QueryFor<IZFFrame>(black.Get());
}

}    // namespace

// ---- Formats ----

// Pictures are made in the format that is wanted, with its rate.
bool CCoZFile::OnFormatVideoSet(eZFormatType type, const Z_VID_PROPS& props) {
    ComPtr<IZFormat> reader = readers_.Current().As<IZFormat>();
    if (reader && type == eZFT_Convert) reader->FormatVideoSet(type, &props);
    return true;
}

// So is their tone, which would else be folded from eight channels.
bool CCoZFile::OnFormatAudioSet(eZFormatType type, const Z_AUD_PROPS& props) {
    ComPtr<IZFormat> reader = readers_.Current().As<IZFormat>();
    if (reader && type == eZFT_Convert) reader->FormatAudioSet(type, &props);
    return true;
}

// ---- Properties ----

ComPtr<IUnknown> CCoZFile::GetPropsRedirect(PropsPeer peer) {
    if (peer == PropsPeer::Preview) return preview_.Get();
    if (peer == PropsPeer::Reader) return readers_.Current();
    return nullptr;
}

HRESULT CCoZFile::PropsGet(const char16_t* name, BSTR* value) {
    return ComCall([&] {
        const std::string path = ToUtf8(name);
        const bool isOther = EqualNoCase(path, "object::zserver_pid.loop");
        if (value && (isOther || EqualNoCase(path, "object::zserver_pid"))) {
            const ComPtr<IZPacker_I> reader = isOther ? readers_.Other() : readers_.Current();
            *value = BStr(std::to_string(GetServerProcessId(reader.Get()))).Detach();
            return S_OK;
        }
        if (const auto hr = Delay().PropsGet(path, value)) return *hr;
        if (!value || !EqualNoCase(path, "file::start_timecode")) return IZPropsImpl::PropsGet(name, value);
        BStr own;
        HRESULT hr = IZPropsImpl::PropsGet(name, own.Put());
        if (own.View().empty()) return IZPropsImpl::PropsGet(u"file::info::start_timecode", value);
        *value = own.Detach();
        return hr;
    });
}

HRESULT CCoZFile::PropsSet(const char16_t* name, const char16_t* value) {
    if (!name || std::u16string_view(name) != u"_fast_rewind_") {
        LoadFilter(name, value);
        return ComCall([&] {
            if (!value || !NamesCompanionFile(ToUtf8(name))) return IZPropsImpl::PropsSet(name, value);
            return IZPropsImpl::PropsSet(name, BStr(WholePath(ToUtf8(value))));
        });
    }
    return ComCall([&] {
        SetFastRewind(ParseBoolText(ToUtf8(value)));
        return S_OK;
    });
}

HRESULT CCoZFile::OnPropsSet(std::string_view path, std::string_view value) {
    if (const auto hr = Delay().ApplyOptions(path, value)) return *hr;
    PropertyTree& tree = Tree();
    std::string_view option;
    if (NamesOption(path, target_options::kImageStub, "file")) {
        ShowStub(ReadStub(std::string(value), kStubWait));
        TellOpened();
    }
    ExternalAudio().OnPropsSet(path, IsPlaying());
    const bool isOfSound =
        StartsWithNoCase(path, "audio::") || NamesOption(path, output_options::kAudioEnabled, "object") ||
        NamesOption(path, audio_options::kChannels, "object") || NamesOption(path, audio_options::kGain, "object");
    if (isOfSound) PassSoundOption(path, value);
    if (NamesOption(path, output_options::kInternalReceiver)) {
        SetInternalReceiver(ReadOption(tree, output_options::kInternalReceiver));
    } else if (StartsWithNoCase(path, "file::", &option)) {
        if (FindNameIndex({"interlace", "rate", "aspect_ratio", "scale_type", "format_3d"}, option) >= 0) {
            Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
            // The node's empty texts say nothing, but this one takes back what the option has said.
            if (value.empty() && EqualNoCase(option, "interlace")) correction.eInterlace = eZI_Default;
            if (value.empty() && EqualNoCase(option, "aspect_ratio")) correction.nAspectX = correction.nAspectY = 0;
            VideoPropsFromNode(tree.GetPropsNode("file"), &correction, true);
            FormatVideoSet(eZFT_Override, &correction);
        } else if (FindNameIndex({"audio_track", "video_track", "subtitle_track", "ts_program", "external_audio",
                                  "external_audio_offset", "right_eye_video", "external_audio_track", "force_cc_file"},
                                 option) >= 0) {
            return ReopenForOption(option, value);
        } else if (EqualNoCase(option, "start_timecode")) {
            const std::string own = tree.Get("file::start_timecode", "");
            ParseTimecodeText(own.empty() ? tree.Get("file::info::start_timecode", "") : own, !own.empty());
        } else if (FindNameIndex({"tc_in", "tc_out"}, option) >= 0) {
            ReadMarks();
            if (!IsPlaying() || !IsOnAir()) FollowRange();
        } else if (NamesOption(option, target_options::kOwnStillDuration)) {
            return SetLength(value);
        } else {
            for (const std::string point : {"in", "out"})    // its older forms would win at the next opening
                if (EqualNoCase(option, point))
                    tree.GetPropsNode("file")->RemoveAttributes({"tc_" + point, point + "_text"});
            PassToReaders(option, value);
            if (FindNameIndex({"in", "out"}, option) >= 0 && (!IsPlaying() || !IsOnAir())) FollowRange();
        }
    } else if (NamesOption(path, output_options::kExternalAccess, "object") && GetState() >= eZS_Stopped) {
        OfferName();
    }
    if (path.empty()) preview_.SetOptions(Tree());
    return preview_.SetOption(path, value).value_or(S_OK);
}

// Timecodes that have become its range: only an open film knows them. Else its opening reads them.
void CCoZFile::ReadMarks() {
    std::optional<ReadGuard> opening;
    if (!IsPlaying()) opening.emplace(ObjectLock());    // which may just have read the old ones
    const ComPtr<IZPacker_I> reader = readers_.Current();
    if (!reader) return;
    LockGuard hold(PropsLock(), "ReadMarks");
    ResolveTimes(Tree().GetPropsNode("file"), reader.Get());
}

void CCoZFile::PassToReaders(std::string_view option, std::string_view value) {
    for (const ComPtr<IZPacker_I>& reader : readers_.Playing(!programme_.HasNext()))
        if (auto props = reader.As<IZProps>()) props->PropsSet(BStr(option), BStr(value));
}

// Of a still, or of a stream, whose end only the client knows. A film that is open tells its own.
HRESULT CCoZFile::SetLength(std::string_view seconds) {
    const ComPtr<IZPacker_I> reader = readers_.Current();
    if (auto props = reader.As<IZProps>()) props->PropsSet(BStr(target_options::kOwnStillDuration.path), BStr(seconds));
    double length = 0;
    const auto file = reader.As<IZFile>();
    if (!file || FAILED(file->FileInOutGet(nullptr, nullptr, &length)) || length <= 0) return S_OK;
    if (std::abs(length - ParseDouble(seconds)) < kSameLength) return S_OK;
    options_->duration.Set(TrueDuration(Tree(), TargetPath(), length));
    return E_INVALIDARG;
}

// What the target consists of can't change under its reader, apart from which streams of a feed play. A feed that is
// sent to our own port can't be opened twice.
HRESULT CCoZFile::ReopenForOption(std::string_view option, std::string_view value) {
    const std::optional<std::string> track = KeepTrackInFilm(option);
    const ComPtr<IZPacker_I> reader = readers_.Incoming() ? nullptr : readers_.Current();
    std::string played;
    if (track && reader && PropsGetAny(reader.Get(), option, &played) == S_OK && played == *track) return S_OK;
    if (SplitAndMatchKey(TargetPath(), "udp") || (track && Tree().Get("file::info::network", false))) {
        PassToReaders(option, track && !track->empty() ? *track : value);    // a feed without any may get one yet
    } else {
        readers_.ContentHasChanged();               // first: a start looks at that behind the change of state
        if (GetState() > eZS_Closed) OpenAnew();    // else the next opening reads it
    }
    return S_OK;
}

void CCoZFile::OpenAnew() {
    const XMLNodePtr params = XMLParse::CreateNode("file");
    SetNodeAttribute(params, "change_type", "replace");
    FileNameSetEx({}, params, true);
}

// Of the options that choose a track: what is behind the film's last one becomes that one. Returns the track; none for
// other options.
std::optional<std::string> CCoZFile::KeepTrackInFilm(std::string_view option) {
    constexpr struct {
        std::string_view option, count, none;
    } kChoices[] = {{"audio_track", "info::audio_tracks", ""},
                    {"video_track", "info::video_tracks", ""},
                    {"subtitle_track", "info::subtitle_tracks", "-1"},
                    {"ts_program", "info::ts_programs", ""}};
    XMLNodePtr file = Tree().GetPropsNode("file");
    for (const auto& choice : kChoices) {
        if (!EqualNoCase(choice.option, option)) continue;
        const int32_t count = GetNodeAttribute(file, choice.count, -1);
        if (count > 0 && GetNodeAttribute(file, choice.option, 0) >= count)
            SetNodeAttribute(file, choice.option, count - 1);
        else if (count == 0 && GetNodeAttribute(file, choice.option, 0) >= 0)
            SetNodeAttribute(file, choice.option, choice.none);
        return GetNodeAttribute(file, choice.option, "");
    }
    return std::nullopt;
}

std::shared_ptr<StubPicture> CCoZFile::ReadStub(std::string path, std::chrono::milliseconds wait) {
    if (auto shown = programme_.Present().stub; shown && shown->path == path && shown->IsRead()) return shown;
    auto stub = std::shared_ptr<StubPicture>(new StubPicture{std::move(path)});
    if (stub->IsRead()) return stub;
    const std::future<void> end = StartWork([stub, self = WeakPtr(this)] { TryStub(stub, self); });
    end.wait_for(wait);
    return stub;
}

// Again and again while its film is open: the disk may be well by then, the file there, or replaced by another one.
// What is on air stays.
void CCoZFile::TryStub(const std::shared_ptr<StubPicture>& stub, const WeakPtr<CCoZFile>& self) {
    const bool wasRead = stub->IsRead();
    ComCall([&] {
        stub->Look();
        return S_OK;
    });
    if (const ComPtr<CCoZFile> file = self.Lock(); file && (!wasRead || file->IsOffAir())) file->ShowReadStub();
    QueueWorkAfter(kStubWait, [stub, self] {
        const ComPtr<CCoZFile> file = self.Lock();
        if (file && file->Phase() > ePP_Closed && stub.use_count() > 1) TryStub(stub, self);
    });
}

// Before it is opened, so that none of its own pictures shows.
void CCoZFile::ReadStubOf(WaitingTarget& target) {
    if (!target.stub)
        target.stub = ReadStub(GetNodeAttribute(target.file, target_options::kImageStub.path, ""), kStubWait);
}

void CCoZFile::ShowStubOf(const WaitingTarget& target) {
    ShowStub(target.stub ? target.stub : ReadStub(GetNodeAttribute(target.file, target_options::kImageStub.path, "")));
}

void CCoZFile::ShowStub(std::shared_ptr<StubPicture> stub) {
    programme_.ShowStub(std::move(stub));
    ShowReadStub();
}

// The film's own pictures may be such that nobody must see them.
void CCoZFile::ShowReadStub() {
    Hold hold(stubLock_);
    const std::shared_ptr<StubPicture> stub = programme_.Present().stub;
    if (!stub) return;
    const bool isRead = stub->IsRead();    // the pool may just have done it
    SetImageStub(isRead ? stub->picture.Get() : MakeBlack(), !isRead);
}

std::map<std::string, HRESULT> CCoZFile::FilmLacks_I() {
    std::map<std::string, HRESULT> lacking;
    for (const LostTarget& lost : programme_.Lost()) lacking[lost.target.Name()] = lost.why;
    if (const auto stub = programme_.Present().stub; stub && !stub->IsRead()) lacking[stub->path] = Z_E_NO_ENTRY;
    if (const ComPtr<IZPacker_I> reader = readers_.Current())
        for (const auto& [path, state] : FileReaders::CompanionsOf(reader.Get(), Tree().GetPropsNode("file")))
            if (FAILED(state)) lacking[path] = state;
    return lacking;
}

// ---- Documents ----

// The object's own film, also while something else plays.
HRESULT CCoZFile::PersistSave_I(const XMLNodePtr& document, const std::string& basePath, const XMLNodePtr&) {
    const std::optional<WaitingTarget> film = programme_.OwnOrLost();    // until its turn it may still come
    const bool timecodes = !film && InOutByTimecode();
    double in = 0, out = 0;
    FileInOutGet(&in, &out, nullptr);
    Z_TIMECODE tcIn{}, tcOut{};
    int32_t hasOut = 0;
    if (timecodes) FileInOutGetTC(&tcIn, &tcOut, &hasOut);
    const Z_TIMECODE tcStart = TimeToTimecode(0);

    ReadGuard hold(PropsLock());
    SaveFileNode(document, Tree(), {});
    if (film) {
        MergeNodes(film->file, document, false, eZUT_ClearDest);
        in = GetNodeAttribute(film->file, "in", 0.0);
        out = GetNodeAttribute(film->file, "out", 0.0);
    }
    SetNodeAttribute(document, "path", PathForDocument(basePath, film ? film->path : TargetPath()));
    ChangeCompanionPaths(document, basePath, PathForDocument);
    document->RemoveAttributes({"in", "out"});
    const bool areRead = timecodes && IsValidTimecode(tcStart);
    if (areRead) document->RemoveAttributes({"tc_in", "tc_out", "tc_start"});    // else they stay as they were given
    SetNodeAttribute(document, output_options::kLoop.path, ReadOption(Tree(), output_options::kLoop));
    if (film) {
        SaveSettings(document, *film);
    } else {
        SaveFormats(document, Formats());
        SaveAudioSettings(document);
    }
    SaveOptions(document, Tree());
    if (!timecodes) {
        if (out > in || out < 0) SetNodeAttribute(document, "out", out);
        SetNodeAttribute(document, "in", in);
    } else if (areRead) {
        if (hasOut) SetNodeAttribute(document, "tc_out", FormatPoint(tcOut));
        SetNodeAttribute(document, "tc_in", FormatPoint(tcIn));
        SetNodeAttribute(document, "tc_start", FormatPoint(tcStart));
    }
    return S_OK;
}

// As they were before the interruption.
void CCoZFile::SaveSettings(const XMLNodePtr& document, const WaitingTarget& film) {
    Z_VID_PROPS correction{};
    VideoPropsFromNode(film.settings, &correction, true);
    VideoPropsToNode(document, &correction, true);
    VideoPropsToNode(GetNode(document, "video", true), &film.input.vidProps);
    MergeAttributes(film.settings, document, eZUT_Update, {{output_options::kLoop.path}});
    SaveAudioSettings(document, *film.tracks);
    AudioPropsToNode(GetNode(document, "audio", true), &film.input.audProps);
}

HRESULT CCoZFile::PersistLoad_I(const XMLNodePtr& document, const std::string& basePath, const XMLNodePtr&) {
    const std::string target = PathFromDocument(basePath, GetNodeAttribute(document, "path", ""));
    if (target.empty()) return E_INVALIDARG;
    ChangeCompanionPaths(document, basePath, PathFromDocument);
    LoadOptions(document, Tree());
    Delay().ApplyOptions({}, {});
    return FileNameSetEx(target, document);
}

}    // namespace nolvaret
