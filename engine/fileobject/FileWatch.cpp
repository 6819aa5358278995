#include "fileobject/FileWatch.h"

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

void CCoZFile::FileWatch::Start() {
    for (const Watched which : {Films, Companions})    // a film is watched also while the disk of its sound is silent
        if (!watches_[which].exchange(true)) LookLater(which, {});
}

// `before`: what the last look has found. What has changed since is still being written.
void CCoZFile::FileWatch::LookLater(Watched which, const FilesOnDisk& before) {
    QueueWorkAfter(kFileLook, [this, self = WeakPtr(&file_), which, before] {
        FilesOnDisk now;
        ComCall([&] {
            if (const ComPtr<CCoZFile> file = self.Lock())
                for (const std::string& path : WaitingPaths(which)) now[path];
            for (auto& [path, stamp] : now) stamp = StampFile(path);    // its disk may not answer: we own nothing here
            if (const ComPtr<CCoZFile> file = self.Lock()) CompareFiles(which, before, now);
            return S_OK;
        });
        const ComPtr<CCoZFile> file = self.Lock();
        if (!file) return;
        if (file->GetState() > eZS_Closed) return LookLater(which, now);
        watches_[which] = false;
        if (file->GetState() > eZS_Closed) Start();    // just started again
    });
}

std::vector<FileReaders::PlayedFile> CCoZFile::FileWatch::WaitingFiles() {
    auto [present, other] = file_.readers_.PlayedFiles();
    std::vector<FileReaders::PlayedFile> waiting;
    if (!present.files.empty() && file_.IsOffAir()) waiting.push_back(std::move(present));
    // Else the other one has played, and its options are gone.
    const std::optional<WaitingTarget> next = file_.programme_.Next();
    const bool plays = next ? next->path == other.path : file_.readers_.OtherIsAtStart(file_.TargetPath());
    if (!other.files.empty() && plays) waiting.push_back(std::move(other));
    return waiting;
}

std::vector<std::string> CCoZFile::FileWatch::WaitingPaths(Watched which) {
    std::vector<std::string> paths;
    for (const FileReaders::PlayedFile& waiting : WaitingFiles())
        for (const auto& [path, stamp] : waiting.files)
            if ((path == waiting.path) == (which == Films)) paths.push_back(path);
    if (which == Companions) return paths;
    for (const LostTarget& lost : file_.programme_.Lost())
        if (!IsRemoteTarget(lost.target.path)) paths.push_back(lost.target.path);
    return paths;
}

void CCoZFile::FileWatch::CompareFiles(Watched which, const FilesOnDisk& before, const FilesOnDisk& now) {
    FilesOnDisk whole;
    for (const auto& [path, stamp] : now)
        if (const auto last = before.find(path); stamp && last != before.end() && last->second == stamp)
            whole[path] = stamp;
    for (FileReaders::PlayedFile& waiting : WaitingFiles()) CompareFile(waiting, whole);
    const std::vector<LostTarget> lost = which == Films ? file_.programme_.Lost() : std::vector<LostTarget>();
    for (auto each = lost.rbegin(); each != lost.rend(); ++each) {    // the last ones interrupt the others
        const std::optional<FileStamp> file = whole[each->target.path];
        if (IsRemoteTarget(each->target.path) || (file && file != each->tried)) TryLost(*each, file);
    }
}

void CCoZFile::FileWatch::CompareFile(FileReaders::PlayedFile& waiting, const FilesOnDisk& whole) {
    const bool isPresent = waiting.reader == file_.readers_.Current();
    const auto decoder = waiting.reader.As<IZHosted_I>();
    const bool grows = isPresent && file_.options_->stillRecorded.Get() && decoder && !decoder->IsRewritten_I();
    const FilesOnDisk opened = waiting.files;
    for (auto& [path, stamp] : waiting.files) {
        const auto found = whole.find(path);
        if (found == whole.end()) continue;
        const bool hasGrown = grows && path == waiting.path && found->second->file == stamp->file;
        if (!hasGrown) stamp = found->second;    // else its reader follows that
    }
    if (waiting.files == opened) return;
    const HRESULT hr = isPresent ? OpenPresent(waiting.files) : OpenOther(waiting);
    if (FAILED(hr) && hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) file_.readers_.KeepOldFilm(opened, waiting.files);
}

HRESULT CCoZFile::FileWatch::OpenPresent(const FilesOnDisk& files) {
    Change change{.cause = Change::Cause::File,
                  .type = ChangeType::Replace,
                  .params = XMLParse::CreateNode("file"),
                  .files = files};
    return file_.ChangeTarget(change);
}

// `file`: as it lies there now; none: it comes from a network.
void CCoZFile::FileWatch::TryLost(const LostTarget& lost, const std::optional<FileStamp>& file) {
    Change change{.cause = Change::Cause::Lost,
                  .type = ChangeType::Break,
                  .path = lost.target.path,
                  .given = lost.target.given,
                  .params = XMLParse::CreateNode("file"),
                  .files = {{lost.target.path, file}},
                  .target = lost.target};
    const HRESULT hr = file_.ChangeTarget(change);
    if (FAILED(hr) && hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) file_.programme_.KeepTried(lost.target, file);
}

// The next pass, or what has been interrupted or queued.
HRESULT CCoZFile::FileWatch::OpenOther(const FileReaders::PlayedFile& file) {
    Changing one(file_, "OpenOtherAnew");
    if (!one) return Z_E_LOCK_GIVEN_UP;
    auto isThere = [&] { return file_.IsPlaying() && file_.readers_.Other() == file.reader; };
    const std::optional<WaitingTarget> next = file_.programme_.Next();
    const WaitingTarget::Place* const place = next && next->interruptedAt ? &*next->interruptedAt : nullptr;
    if (!isThere() || (place && place->shown.IsShown())) return E_ABORT;    // that one only ends
    double position = place ? place->position : -1;
    if (position >= 0) ReadNextPosition(file.reader.Get(), &position);
    const FileReaders::Target target{file.path, next ? next->file : file_.Tree().GetPropsNode("file")};
    file_.coming_.Opens(false);
    HRESULT hr = file_.readers_.Open(FileReaders::kIncoming,
                                     {.present = Present::IsReplaced,
                                      .position = position,
                                      .least = eZS_Paused,
                                      .isAhead = true,
                                      .files = file.files},
                                     &target);
    const ComPtr<IZPacker_I> fresh = file_.readers_.Incoming();
    const double moved = SUCCEEDED(hr) ? HowFarMoved(file.reader.Get(), fresh.Get(), target.options, position) : 0;
    if (const auto reader = fresh.As<IZFile>(); reader && moved != 0) reader->FilePosSet(position + moved, 0);
    if (SUCCEEDED(hr) && !file_.AwaitPictureOffAir(isThere)) hr = E_ABORT;
    file_.coming_.HasOpened();
    if (Turn turn(file_, "OpenOtherAnew"); turn && SUCCEEDED(hr) && isThere()) {
        if (moved != 0) {
            file_.programme_.SetPlace(*next, place->position + moved);
            if (const auto own = file_.programme_.Own(); own && own->file == next->file)
                file_.filmShift_ += ToRefTime(moved);
        }
        file_.CloseOtherLater();
        file_.readers_.PutIncoming();
        if (place) file_.programme_.MarkRenewed(*next);
    }
    file_.CloseLater({file_.readers_.TakeIncoming()});
    return hr;
}

}    // namespace nolvaret
