#include "platform/system/Settings.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <set>
#include <system_error>

#include "platform/system/ComCall.h"
#include "platform/system/File.h"
#include "platform/system/SettingsText.h"

namespace nolvaret {
namespace {

// File times move in steps of a few ms, so two changes within one may look like one.
constexpr int64_t kTimeStep = 20'000'000;    // ns

int64_t Nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

std::string UserPath() {
    auto variable = [](const char* name) { return std::string(std::getenv(name) ? std::getenv(name) : ""); };
    if (std::string path = variable("NOLVARET_SETTINGS"); !path.empty()) return path;
    std::string folder = variable("XDG_CONFIG_HOME");
    if (folder.empty()) {
        std::string home = variable("HOME");
        if (home.empty())
            if (passwd* user = getpwuid(geteuid())) home = user->pw_dir;
        folder = home + "/.config";
    }
    return folder + "/nolvaret/settings.ini";
}

// Holds the file itself while it is changed, so that processes change it one after the other. Makes it when it is
// missing.
class FileLock {
public:
    explicit FileLock(const std::string& path) {
        for (;;) {
            file_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
            if (file_ < 0) return;
            while (flock(file_, LOCK_EX) != 0 && errno == EINTR) {
            }
            struct stat held, present;
            if (fstat(file_, &held) == 0 && stat(path.c_str(), &present) == 0 && held.st_ino == present.st_ino) return;
            close(file_);    // replaced while we waited
        }
    }
    ~FileLock() {
        if (file_ >= 0) close(file_);
    }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;
    explicit operator bool() const { return file_ >= 0; }

private:
    int file_ = -1;
};

}    // namespace

std::string SettingText(const SettingsKey& key, std::string_view name) {
    const auto value = key.find(name);
    const std::string* text = value == key.end() ? nullptr : std::get_if<std::string>(&value->second);
    return text ? *text : std::string();
}

Settings& Settings::OfUser() {
    static Settings& settings = *new Settings(UserPath());    // objects may still be made while the process ends
    return settings;
}

std::shared_ptr<const SettingsKey> Settings::Read(std::string_view key) {
    static const SettingsKey& kNone = *new SettingsKey;
    Hold hold(lock_);
    Refresh();
    auto found = content_->keys.find(key);
    return {content_, found == content_->keys.end() ? &kNone : &found->second};
}

std::vector<std::string> Settings::ListKeys(std::string_view key) {
    const std::string prefix = std::string(key) + '\\';
    std::set<std::string, LessNoCase> names;
    Hold hold(lock_);
    Refresh();
    for (const auto& [path, values] : content_->keys)
        if (path.size() > prefix.size() && EqualNoCase(std::string_view(path).substr(0, prefix.size()), prefix))
            names.insert(path.substr(prefix.size(), path.find('\\', prefix.size()) - prefix.size()));
    return {names.begin(), names.end()};
}

HRESULT Settings::Write(std::string_view key, const SettingsKey& values) {
    return ComCall([&]() -> HRESULT {
        if (key.empty() || key.find_first_of("\n\r") != key.npos) return E_INVALIDARG;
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
    Stamp stamp;
    if (stat(path_.c_str(), &now) == 0)
        stamp = {now.st_dev, now.st_ino, static_cast<uint64_t>(now.st_size), Nanoseconds(now.st_ctim)};
    if (stamp == stamp_ && settled_) return;
    timespec time{};
    clock_gettime(CLOCK_REALTIME, &time);
    stamp_ = stamp;
    settled_ = std::abs(Nanoseconds(time) - stamp.changed) > kTimeStep;

    auto content = std::make_shared<const Content>(Load());
    if (content->text == content_->text && content->problem == content_->problem) return;
    if (!content->problem.empty())
        std::fprintf(stderr, "nolvaret: %s %s: the defaults are used, and the file is left alone\n", path_.c_str(),
                     content->problem.c_str());
    content_ = std::move(content);
    ++version_;
}

Settings::Content Settings::Load() const {
    Content content;
    struct stat file;
    if (stat(path_.c_str(), &file) != 0) {
        if (errno != ENOENT) content.problem = "can't be reached";
    } else if (!S_ISREG(file.st_mode)) {
        content.problem = "is no ordinary file";
    } else if (file.st_uid != geteuid() && file.st_uid != 0) {
        content.problem = "belongs to another user";    // who could name modules for us to load
    } else if (FAILED(ReadFile(path_, content.text))) {
        content.problem = "can't be read";
    } else if (int line = ParseSettings(content.text, content.keys)) {
        content.problem = "is damaged or cut short in line " + std::to_string(line);
        content.keys.clear();
    }
    return content;
}

HRESULT Settings::Change(const std::function<std::string(std::string_view text)>& edit) {
    Hold hold(lock_);
    Refresh();
    if (!content_->problem.empty()) return E_ACCESSDENIED;
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path_).parent_path(),
                                        error);    // the lock tells a failure
    FileLock file(path_);
    if (!file) return ResultOfErrno(errno);
    Refresh();    // what others have written meanwhile
    if (!content_->problem.empty()) return E_ACCESSDENIED;
    std::string changed = edit(content_->text);
    HRESULT hr = changed == content_->text ? S_OK : ReplaceFile(path_, changed);
    Refresh();
    return hr;
}

}    // namespace nolvaret
