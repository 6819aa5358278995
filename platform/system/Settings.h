// The user's stored settings: typed values under key paths such as "Software\Brimlecore\Nolvaret\ZPlaylist". One text
// file, which several processes share and people edit:
//
//   [Software\Brimlecore\Nolvaret\ZFile]
//   auto_start = 1                      a 32-bit number
//   cache = 0x0000000100000000          a 64-bit number
//   "a name with blanks" = "a text"     \\ \" \n \r \0 as in C
//   level = -2.5                        # any other number is the text that it is written as
//
// A line that isn't understood has no effect, and stays as it is.
// Any thread may call. Keys and names are compared without regard to the case of ASCII letters.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/system/Lock.h"
#include "platform/system/NoCase.h"

namespace nolvaret {

using SettingsValue = std::variant<uint32_t, uint64_t, std::string>;

using SettingsKey = std::map<std::string, SettingsValue, LessNoCase>;    // by name; "" is the key's unnamed value
using SettingsKeys = std::map<std::string, SettingsKey, LessNoCase>;     // by path

// Empty when the key has no text of that name.
std::string SettingText(const SettingsKey& key, std::string_view name);

class Settings {
public:
    // The store of this user: the file that NOLVARET_SETTINGS names, else nolvaret/settings.ini in the configuration
    // folder.
    static Settings& OfUser();

    explicit Settings(std::string path) : path_(std::move(path)) {}

    // The values of a key as they are now; empty when there is no such key. Costs a look-up unless the file has
    // changed. On a slow disk what others have changed may come a little later: a new object reads many times.
    std::shared_ptr<const SettingsKey> Read(std::string_view key);

    // The same as it was read last. Never waits for a disk, nor for a thread that does.
    std::shared_ptr<const SettingsKey> Kept(std::string_view key) const;

    // The names of the keys right below a key.
    std::vector<std::string> ListKeys(std::string_view key);

    // Stores the values that differ from the stored ones, all others stay. Writes nothing when none does. Z_E_BUSY when
    // another process keeps the file locked.
    HRESULT Write(std::string_view key, const SettingsKey& values);

    // Removes a key and those below it.
    HRESULT Remove(std::string_view key);

    // Counts the changes that Read and Write have seen, so that others can keep what they made of a setting. Costs
    // nothing.
    uint64_t Version() const { return version_.load(std::memory_order_acquire); }

private:
    struct Stamp {
        uint64_t device = 0, file = 0, size = 0;
        int64_t changed = 0;    // ns
        bool operator==(const Stamp&) const = default;
    };

    struct Content {
        std::string text;
        std::string problem;    // why the file isn't used, and isn't ours to change
        SettingsKeys keys;
    };

    static std::shared_ptr<const SettingsKey> Find(std::shared_ptr<const Content> content, std::string_view key);
    Content Load() const;
    void Refresh() REQUIRES(reading_) EXCLUDES(lock_);
    enum class Look { Needed, MayRest };
    std::shared_ptr<const Content> Present(Look look = Look::Needed) EXCLUDES(reading_, lock_);
    std::shared_ptr<const Content> KeptContent() const EXCLUDES(lock_);
    HRESULT Change(const std::function<std::string(std::string_view text)>& edit) EXCLUDES(changing_, reading_, lock_);

    const std::string path_;
    Lock changing_;    // > reading_, which waits for no other process
    bool wasBusy_ GUARDED_BY(changing_) = false;
    Lock reading_;    // > lock_, which waits for no disk
    Stamp stamp_ GUARDED_BY(reading_);
    bool settled_ GUARDED_BY(reading_) = false;    // a later change would show in the stamp
    std::chrono::steady_clock::time_point restsUntil_ GUARDED_BY(reading_){};
    mutable Lock lock_;
    std::shared_ptr<const Content> content_ GUARDED_BY(lock_) = std::make_shared<Content>();
    std::atomic<uint64_t> version_ = 0;
};

}    // namespace nolvaret
