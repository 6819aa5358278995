// A file that is replaced on disk while it waits for its turn: its reader would go on with the old one, or with a
// mixture of both. What couldn't be opened is tried again in the same way.
#include <chrono>

#include "fileobject/ChangeType.h"
#include "fileobject/FileTurn.h"
#include "fileobject/FilmOptions.h"
#include "fileobject/TargetChange.h"
#include "packer/ReaderHost.h"
#include "platform/system/WorkPool.h"
#include "readers/OpenTargets.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

using Present = FileReaders::Present;

constexpr std::chrono::seconds kFileLook{1};    // a file that is still being written changes in that time

}    // namespace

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
    for (const LostTarget& lost : programme_.Lost())
        if (!IsRemoteTarget(lost.target.path)) paths.push_back(lost.target.path);
    return paths;
}

void CCoZFile::CompareFiles(Watched which, const FilesOnDisk& before, const FilesOnDisk& now) {
    FilesOnDisk whole;
    for (const auto& [path, stamp] : now)
        if (const auto last = before.find(path); stamp && last != before.end() && last->second == stamp)
            whole[path] = stamp;
    for (FileReaders::PlayedFile& waiting : WaitingFiles()) CompareFile(waiting, whole);
    const std::vector<LostTarget> lost = which == Films ? programme_.Lost() : std::vector<LostTarget>();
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
    Change change{.type = ChangeType::Break,
                  .path = lost.target.path,
                  .given = lost.target.given,
                  .params = XMLParse::CreateNode("file"),
                  .isOnlyOffAir = true,
                  .isOwnFilm = lost.isFilm,
                  .files = {{lost.target.path, file}},
                  .target = lost.target};
    const HRESULT hr = ChangeTarget(change);
    if (FAILED(hr) && hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) programme_.KeepTried(lost.target, file);
}

// The next pass, or what has been interrupted or queued.
HRESULT CCoZFile::OpenOtherAnew(const FileReaders::PlayedFile& file) {
    Changing one(*this, "OpenOtherAnew");
    if (!one) return Z_E_LOCK_GIVEN_UP;
    auto isThere = [&] { return IsPlaying() && readers_.Other() == file.reader; };
    const std::optional<WaitingTarget> next = programme_.Next();
    const WaitingTarget::Place* const place = next && next->interruptedAt ? &*next->interruptedAt : nullptr;
    if (!isThere() || (place && place->shown.IsShown())) return E_ABORT;    // that one only ends
    double position = place ? place->position : -1;
    if (position >= 0) ReadNextPosition(file.reader.Get(), &position);
    const FileReaders::Target target{file.path, next ? next->file : Tree().GetPropsNode("file")};
    coming_.Opens(false);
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
    coming_.HasOpened();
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

}    // namespace nolvaret
