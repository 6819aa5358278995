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
    const HRESULT hr = OpenAnew(waiting, isPresent);
    if (FAILED(hr) && hr != E_ABORT && hr != Z_E_LOCK_GIVEN_UP) file_.readers_.KeepOldFilm(opened, waiting.files);
}

// Beside what waits, which may be the next pass, or what has been interrupted or queued.
HRESULT CCoZFile::FileWatch::OpenAnew(const FileReaders::PlayedFile& waiting, bool isPresent) {
    Change change{.cause = Change::Cause::File,
                  .type = ChangeType::Replace,
                  .params = XMLParse::CreateNode("file"),
                  .files = waiting.files,
                  .waiting = isPresent ? nullptr : waiting.reader};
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

}    // namespace nolvaret
