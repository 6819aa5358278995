// Linked into every test program: it neither reads nor changes the settings of the user who runs it.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace {

const struct OwnSettings {
    OwnSettings() { setenv("NOLVARET_SETTINGS", (folder / "settings.ini").c_str(), 1); }
    ~OwnSettings() {
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    }
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("nolvaret-test-" + std::to_string(getpid()));
} ownSettings;

}    // namespace
