// The present target: its options in the object, and its reader.
#include <algorithm>
#include <cmath>

#include "fileobject/CCoZFile.h"
#include "fileobject/FilmOptions.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/TrueDuration.h"
#include "fileobject/WatchDog.h"
#include "formats/FormatNodes.h"
#include "foundation/TextTools.h"
#include "output/OutputOptions.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr double kEndlessDuration = 3600;    // seconds, for a reader that knows none

}    // namespace

// As it stands. `params`: of what is going to interrupt it.
WaitingTarget CCoZFile::PresentTarget(const XMLNodePtr& params) {
    ShownStretch shown = stretch_.Get();
    if (!IsPlaying()) shown.reached = std::min(shown.reached, ShownStretch::LastShown);    // it will end once more
    const PlayedTarget target = programme_.Present();
    const bool awaitsTurn = departure_.Get().isOver;
    WaitingTarget present{.path = target.path,
                          .given = target.given,
                          .file = XMLParse::CreateNode("file"),
                          .settings = XMLParse::CreateNode("file"),
                          .interruptedAt = WaitingTarget::Place{.shown = awaitsTurn ? ShownStretch() : shown},
                          .tracks = KeepTracks(),
                          .input = Formats().GetSlot(eZFT_Input)};
    present.stub = target.stub;
    const double position = position_;
    // The next item of a list is open before its turn. Under a break a film is off air too, perhaps with its first
    // picture shown.
    const double played = (position - BeginningOf(Tree().GetPropsNode("file"))) * (rate_ < 0 ? -1 : 1);
    const bool hasBegun = IsOnAir() || played > kMargin || shown.reached != ShownStretch::Begins;
    if (IsPlaying() && !awaitsTurn && hasBegun) {
        const bool isClosed = !readers_.Current() && !shown.IsShown();    // else it knows what comes next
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

// A copy, without the file information.
XMLNodePtr CCoZFile::PresentOptions() {
    const XMLNodePtr options = XMLParse::CreateNode("file");
    ReadGuard hold(PropsLock());
    MergeAttributes(Tree().GetPropsNode("file"), options, eZUT_Update);
    return options;
}

// Those that the parameters of a break are going to change.
void CCoZFile::KeepSettings(const XMLNodePtr& settings, const XMLNodePtr& params) {
    const Z_VID_PROPS correction = Formats().GetVideo(eZFT_Override);
    VideoPropsToNode(settings, &correction, true);
    for (std::string_view name : kOfTheObject)
        if (params->GetAttribute(name, nullptr)) SetNodeAttribute(settings, name, Tree().Get(name, false));
}

void CCoZFile::MakePresent(const WaitingTarget& target) {
    {
        LockGuard hold(PropsLock(), "MakePresent");
        const XMLNodePtr file = Tree().GetPropsNode("file");
        MergeNodes(target.file, file, false, eZUT_ClearDest);
        file->RemoveAttribute("path");
        const PlayedTarget left = programme_.Present();
        if (!left.path.empty() && left.path != target.path &&
            !programme_.IsInterrupted())    // its checksums end with a film
            Tree().GetPropsNode("object")->RemoveAttribute(output_options::kChecksumPath.path);
        programme_.Take(target);    // last: until then who asks for the film's own range must not get this node's
        if (target.takesOver) departure_.IsReplaced(left.number, programme_.Present().number);
    }
    CloseUnneeded();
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

// The other reader plays from now on, or a successor in the same slot. `position`: where it plays, which is told from
// now on. `target`: its target, when that is another one.
HRESULT CCoZFile::ChangeReader(double position, const WaitingTarget* target, IZPacker_I* successor) {
    // The same film opened anew has no more to show before its next turn, even if it is longer now.
    const ShownStretch shown = stretch_.Get();
    const bool staysOver = target && target->takesOver && target->isRenewed && shown.HasEnded() && IsOffAir();
    const WaitingTarget::Place* const place = target && target->interruptedAt ? &*target->interruptedAt : nullptr;
    const bool isOver = target && (target->takesOver || target->isRenewed) && IsOverAt(position, target->file);
    stretch_.Begin({.reached = staysOver ? shown.reached : ShownStretch::Begins,
                    .onlyEnds = isOver || (place && place->shown.IsShown()),
                    .endsAgain = place && place->shown.HasEnded()});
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
    const HRESULT hr = ConnectReader(next);
    if (SUCCEEDED(hr) || !IsPlaying()) return FAILED(hr) ? hr : S_OK;
    EndLater(readers_.TakeCurrent());
    return S_OK;
}

void CCoZFile::LeaveReader() {
    const ComPtr<IZPacker_I> old = readers_.Current();
    if (!old) return;
    PackerSourceAbort_I(old.Get());    // ends a pause and a wait for the object that plays us
    Disconnect(old.Get(), 0);
    if (auto file = old.As<IZFile>()) file->FilePlayStop(0);
}

HRESULT CCoZFile::GoToNextPass() {
    ShowReadStub();    // it may have been replaced in this one
    return ChangeReader(BeginningOf(Tree().GetPropsNode("file")));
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
        ResolveTimes(target, reader);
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
double CCoZFile::BeginningOf(const XMLNodePtr& target) { return RangeOf(target).Beginning(rate_); }

FilmRange CCoZFile::RangeOf(const XMLNodePtr& target) {
    ReadGuard hold(PropsLock());
    return FilmRange::Of(GetNodeAttribute(target, "in", 0.0), GetNodeAttribute(target, "out", 0.0),
                         GetNodeAttribute(target, "duration", 0.0));
}

// Positions a reader where its target begins, or further on. Returns that time.
double CCoZFile::GetNextItemInOut(IUnknown* reader, double preroll, double position, double rate,
                                  const XMLNodePtr& target) {
    const FilmRange range = RangeOf(target);
    Z_VID_PROPS video{};
    if (const auto packer = QueryFor<IZPacker_I>(reader)) packer->PackerFormatGet_I(&video, nullptr);
    double seek = std::max(position, range.First(video.dblRate));
    if (rate < 0 && position < 0) seek = range.HasOut() ? LastPlace(range.in, range.out) : kFromEnd;
    if (auto file = QueryFor<IZFile>(reader)) file->FilePosSet(seek, std::abs(preroll));
    return position >= 0 ? seek : range.Beginning(rate);
}

}    // namespace nolvaret
