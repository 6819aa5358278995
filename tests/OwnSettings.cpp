// Linked into every test program: it neither reads nor changes the settings of the user who runs it, nor finds
// his lists. And it fails when
// a sanitizer has reported in a process that it started: a server has no terminal, and the watch-dog would hide its
// end.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

// Under a sanitizer on a busy machine the engine's own limits are too short even for a small film. A test of a limit
// sets it itself.
constexpr const char* kPatientSettings = R"([Software\Brimlecore\Nolvaret\ZFile]
open_file.max_wait = 120000
open_url.max_wait = 120000
read_file.max_wait = 120000
read_url.max_wait = 120000
watch_dog.frameget_maxtime = 120000
watch_dog.lock_maxtime = 120000
)";

const struct OwnSettings {
    OwnSettings() {
        setenv("NOLVARET_SETTINGS", (folder / "settings.ini").c_str(), 1);
        setenv("NOLVARET_RUNNING", (folder / "running").c_str(), 1);
        std::filesystem::remove_all(folder);    // a test with our number may have been killed
        std::filesystem::create_directories(folder);
        std::ofstream(folder / "settings.ini") << kPatientSettings;
        if (kIsSanitized) CollectReports();
    }
    ~OwnSettings() {
        const bool wasReported = kIsSanitized && ShowReports();
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
        if (wasReported) _exit(EXIT_FAILURE);
    }

    // Our own sanitizer has read its options by now, so these are the children's.
    void CollectReports() const {
        std::filesystem::create_directories(folder / "reports");
        const std::string ours = ":handle_abort=1:log_path=" + (folder / "reports" / "process").string();
        for (const char* name : {"ASAN_OPTIONS", "UBSAN_OPTIONS", "TSAN_OPTIONS"})
            setenv(name, ((getenv(name) ? getenv(name) : "") + ours).c_str(), 1);
    }
    bool ShowReports() const {
        bool found = false;
        std::error_code ignored;
        for (const auto& report : std::filesystem::directory_iterator(folder / "reports", ignored)) {
            std::ifstream text(report.path());
            for (std::string line; std::getline(text, line);) {
                std::cerr << report.path().filename().string() << ": " << line << '\n';
                found |= line.find("SUMMARY:") != line.npos || line.find("runtime error:") != line.npos;
            }
        }
        return found;
    }

    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("nolvaret-test-" + std::to_string(getpid()));
} ownSettings;

}    // namespace
