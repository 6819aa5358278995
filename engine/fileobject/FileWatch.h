// Looks after the files of what waits for its turn. A reader would go on with the old one that was replaced, or with a
// mixture of both; and what couldn't be opened may be there by now.
#pragma once
#include <array>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "fileobject/CCoZFile.h"

namespace nolvaret {

// A member of the file object. What has changed opens beside what waits, on the pool, and takes its place when it has a
// picture. What comes on air meanwhile ends that.
class CCoZFile::FileWatch {
public:
    explicit FileWatch(CCoZFile& file) : file_(file) {}
    void Start();    // until the object is closed

private:
    using FilesOnDisk = FileReaders::FilesOnDisk;
    enum Watched { Films, Companions };
    void LookLater(Watched which, const FilesOnDisk& before);
    std::vector<FileReaders::PlayedFile> WaitingFiles();
    std::vector<std::string> WaitingPaths(Watched which);
    void CompareFiles(Watched which, const FilesOnDisk& before, const FilesOnDisk& now);
    void CompareFile(FileReaders::PlayedFile& waiting, const FilesOnDisk& whole);
    HRESULT OpenAnew(const FileReaders::PlayedFile& waiting, bool isPresent);
    void TryLost(const LostTarget& lost, const std::optional<FileStamp>& file);

    CCoZFile& file_;
    std::array<std::atomic<bool>, 2> watches_{};
};

}    // namespace nolvaret
