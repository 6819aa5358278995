/*
 * Keeps the parsed settings file in memory and reads it again once the file's stamp has changed. A
 * reader gets a pointer into a content that is replaced but not altered, so what it holds outlives
 * a reload. A change runs under a lock on the file itself: it looks at the file again, edits the
 * text, replaces the whole file and takes up the result. The locks nest in one order: changing_,
 * the file, reading_, lock_.
 */
#include "platform/system/Settings.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <thread>
#include <utility>

#include "platform/system/ComCall.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/File.h"
#include "platform/system/LocalTime.h"
#include "platform/system/SettingsText.h"

namespace nolvaret {
namespace {

// File times move in steps of a few ms, so two changes within one may look like one.
constexpr int64_t kTimeStep = 20'000'000;    // ns

// A look at the file that takes so long is followed by a rest of several times that.
constexpr std::chrono::milliseconds kSlow{100};
constexpr int kRest = 10;
constexpr std::chrono::seconds kLongestRest{5};

// For another process to finish its change. After one wait in vain the file is only tried, until it is free again.
constexpr std::chrono::seconds kLockWait{1};

int64_t Nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

bool IsTrusted(uid_t owner) { return owner == geteuid() || owner == 0; }

// Another user's folder, which root may find in HOME, could lead us anywhere.
bool IsUsable(const std::string& folder) {
    struct stat about;
    return !folder.empty() && (stat(folder.c_str(), &about) != 0 || IsTrusted(about.st_uid));
}

// NOLVARET_SETTINGS names the file itself, the others only a folder above it. With just
// HOME=/home/a set, and that folder usable, the path is /home/a/.config/nolvaret/settings.ini. The
// password database is asked last.
std::string UserPath() {
    auto variable = [](const char* name) { return std::string(std::getenv(name) ? std::getenv(name) : ""); };
    if (std::string path = variable("NOLVARET_SETTINGS"); !path.empty()) return path;
    std::string folder = variable("XDG_CONFIG_HOME");
    if (!IsUsable(folder)) {
        std::string home = variable("HOME");
        if (!IsUsable(home))
            if (passwd* user = getpwuid(geteuid())) home = user->pw_dir;
        folder = home + "/.config";
    }
    return folder + "/nolvaret/settings.ini";
}

// Holds the file itself while it is changed, so that processes change it one after the other. Makes it when it is
// missing.
class FileLock {
public:
    ~FileLock() { Close(); }
    FileLock() = default;
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    // Z_E_BUSY: one process has held it for so long.
    HRESULT Take(const std::string& path, std::chrono::milliseconds timeout) {
        using Clock = std::chrono::steady_clock;
        Clock::time_point deadline;
        for (ino_t waitsFor = 0;; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            Close();    // each change replaces the file
            // Without O_CLOEXEC a program started meanwhile would inherit the descriptor and keep
            // the lock after we have closed ours.
            file_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
            struct stat held, present;
            if (file_ < 0 || fstat(file_, &held) != 0) return ResultOfErrno(errno);
            if (flock(file_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
                // The time starts anew whenever another file is found at the path, since that
                // shows that changes go on. Only one file locked for the whole timeout is busy; a
                // timeout of 0 gives up in the first round.
                if (std::exchange(waitsFor, held.st_ino) != held.st_ino) deadline = Clock::now() + timeout;
                if (Clock::now() >= deadline) return Z_E_BUSY;
            } else if (stat(path.c_str(), &present) == 0 && held.st_ino == present.st_ino) {
                // The path still names the file that was opened. Had another process renamed a new
                // one into place before our flock, we would hold the old file while others lock
                // the new one, so the loop opens it again.
                return S_OK;
            }
        }
    }

private:
    void Close() {
        if (file_ >= 0) close(std::exchange(file_, -1));
    }
    int file_ = -1;
};

// Lines that aren't understood, unless they stood in the file before.
void ReportSkipped(const std::string& path, std::string_view text, std::string_view before) {
    SettingsKeys keys;
    for (const SettingsLine& line : ParseSettings(text, keys))
        if (before.find(line.text) == before.npos)
            PrintError("nolvaret: %s: line %d isn't understood and has no effect\n", path.c_str(), line.number);
}

}    // namespace

// A missing value and one of another type both give an empty text.
std::string SettingText(const SettingsKey& key, std::string_view name) {
    const auto value = key.find(name);
    const std::string* text = value == key.end() ? nullptr : std::get_if<std::string>(&value->second);
    return text ? *text : std::string();
}

Settings& Settings::OfUser() {
    static Settings& settings = *new Settings(UserPath());    // objects may still be made while the process ends
    return settings;
}

// The result shares ownership of the whole content but points at a single key in it, so that it
// stays valid after a reload. An unknown key gives an empty SettingsKey, not null.
std::shared_ptr<const SettingsKey> Settings::Find(std::shared_ptr<const Content> content, std::string_view key) {
    static const SettingsKey& kNone = *new SettingsKey;
    auto found = content->keys.find(key);
    const SettingsKey* values = found == content->keys.end() ? &kNone : &found->second;
    return {std::move(content), values};
}

std::shared_ptr<const SettingsKey> Settings::Read(std::string_view key) { return Find(Present(Look::MayRest), key); }

std::shared_ptr<const SettingsKey> Settings::Kept(std::string_view key) const { return Find(KeptContent(), key); }

std::vector<std::string> Settings::ListKeys(std::string_view key) {
    // Only the next step below the key is listed, each name once whatever its case: with A\B,
    // A\B\C and A\D stored, A gives B and D.
    const std::string prefix = std::string(key) + '\\';
    std::set<std::string, LessNoCase> names;
    const std::shared_ptr<const Content> content = Present();
    for (const auto& [path, values] : content->keys)
        if (path.size() > prefix.size() && EqualNoCase(std::string_view(path).substr(0, prefix.size()), prefix))
            names.insert(path.substr(prefix.size(), path.find('\\', prefix.size()) - prefix.size()));
    return {names.begin(), names.end()};
}

HRESULT Settings::Write(std::string_view key, const SettingsKey& values) {
    return ComCall([&]() -> HRESULT {
        if (key.empty() || key.find_first_of("\n\r") != key.npos) return E_INVALIDARG;
        // Only values that differ from the stored ones are handed on. When none does, the file is
        // neither locked nor written.
        std::shared_ptr<const SettingsKey> stored = Read(key);
        SettingsKey changes;
        for (auto& [name, value] : values)
            if (auto old = stored->find(name); old == stored->end() || old->second != value)
                changes.emplace(name, value);
        if (changes.empty()) return S_OK;
        return Change([&](std::string_view text) { return ChangeSettings(text, key, changes); });
    });
}

HRESULT Settings::Remove(std::string_view key) {
    return ComCall([&] { return Change([&](std::string_view text) { return RemoveSettings(text, key); }); });
}

void Settings::Refresh() {
    struct stat now;
    // Taken before the content is read, so that a change in between shows at the next look. The
    // status time also moves with the owner and the access rights, which Load judges too.
    Stamp stamp;
    if (stat(path_.c_str(), &now) == 0)
        stamp = {now.st_dev, now.st_ino, static_cast<uint64_t>(now.st_size), Nanoseconds(now.st_ctim)};
    if (stamp == stamp_ && settled_) return;
    stamp_ = stamp;
    // A file changed 5 ms ago may change again under the same time, so an equal stamp proves
    // nothing yet and the next look reads it again. At 30 ms it is settled.
    settled_ = stamp.file != 0 && std::abs(WallNow().time_since_epoch().count() - stamp.changed) > kTimeStep;

    auto content = std::make_shared<const Content>(Load());
    const std::shared_ptr<const Content> before = KeptContent();
    // A file that was only touched, or still has the same problem, makes no new version and prints
    // nothing again.
    if (content->text == before->text && content->problem == before->problem) return;
    if (!content->problem.empty())
        PrintError("nolvaret: %s %s: the defaults are used, and the file is left alone\n", path_.c_str(),
                   content->problem.c_str());
    else
        ReportSkipped(path_, content->text, before->text);
    Hold hold(lock_);
    content_ = std::move(content);
    ++version_;
}

Settings::Content Settings::Load() const {
    Content content;
    struct stat link, file;
    if (lstat(path_.c_str(), &link) == 0 && !IsTrusted(link.st_uid)) {
        content.problem = "belongs to another user";    // who could name modules for us to load, or files to write
    } else if (stat(path_.c_str(), &file) != 0) {
        // A missing file is no problem: the content stays empty, and a change may make the file.
        if (errno != ENOENT) content.problem = "can't be reached";
    } else if (!S_ISREG(file.st_mode)) {
        content.problem = "is no ordinary file";
    } else if (!IsTrusted(file.st_uid)) {
        content.problem = "belongs to another user";
    } else if (file.st_mode & (S_IWGRP | S_IWOTH)) {
        content.problem = "can be written by other users";
    } else if (FAILED(ReadFile(path_, content.text))) {
        content.problem = "can't be read";
    } else {
        // Lines that aren't understood are a problem only when no key is found beside them; Change
        // then refuses, so such a file isn't overwritten. An empty file must pass, because
        // FileLock makes one before the first edit.
        const bool isWhole = ParseSettings(content.text, content.keys).empty();
        if (content.keys.empty() && !isWhole) content.problem = "holds no settings";
    }
    return content;
}

HRESULT Settings::Change(const std::function<std::string(std::string_view text)>& edit) {
    Hold change(changing_);
    if (!Present()->problem.empty()) return E_ACCESSDENIED;
    MakeOwnFolder(std::filesystem::path(path_).parent_path());    // the lock tells a failure
    FileLock file;
    const HRESULT locked = file.Take(path_, wasBusy_ ? std::chrono::seconds(0) : kLockWait);
    if (locked == Z_E_BUSY && !wasBusy_)
        PrintError("nolvaret: %s is locked by another process: nothing is stored\n", path_.c_str());
    wasBusy_ = locked == Z_E_BUSY;
    if (FAILED(locked)) return locked;
    // The edit must start from the text as it is under the lock; one based on the earlier look
    // would undo what another process stored while we waited.
    const std::shared_ptr<const Content> content = Present();    // with what others have written meanwhile
    if (!content->problem.empty()) return E_ACCESSDENIED;
    const std::string changed = edit(content->text);
    const HRESULT hr = changed == content->text ? S_OK : ReplaceFile(path_, changed);
    // Takes up the new content while the file is still locked, so that Kept finds the change at
    // once.
    Present();
    return hr;
}

std::shared_ptr<const Settings::Content> Settings::Present(Look look) {
    using Clock = std::chrono::steady_clock;
    Hold reading(reading_);
    const Clock::time_point begin = Clock::now();
    if (look == Look::MayRest && begin < restsUntil_) return KeptContent();
    Refresh();
    const Clock::time_point end = Clock::now();
    // A look of 200 ms is followed by 2 s of rest, one of 600 ms by 5 s instead of 6. Below 100 ms
    // the end of the rest is set to the clock's zero, which means none.
    const Clock::duration rest = std::min<Clock::duration>(kRest * (end - begin), kLongestRest);
    restsUntil_ = end - begin >= kSlow ? end + rest : Clock::time_point();
    return KeptContent();
}

std::shared_ptr<const Settings::Content> Settings::KeptContent() const {
    Hold hold(lock_);
    return content_;
}

}    // namespace nolvaret
