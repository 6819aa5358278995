// Makes a system library unloadable for the child process of an EXPECT_EXIT, which starts the test program anew.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace nolvaret {

// The loader gives up at the first file of that name, so an empty one hides the real library.
class MissingLibrary {
public:
    MissingLibrary(const std::string& name, int majorVersion) {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        const std::filesystem::path folder = file_.parent_path();
        file_.replace_filename(name + ".so." + std::to_string(majorVersion));
        std::filesystem::create_directories(folder);
        std::ofstream empty(file_);
        const char* others = getenv("LD_LIBRARY_PATH");
        setenv("LD_LIBRARY_PATH", (folder.string() + (others ? std::string(":") + others : "")).c_str(), 1);
    }
    ~MissingLibrary() { std::filesystem::remove(file_); }

private:
    std::filesystem::path file_ = getenv("NOLVARET_SETTINGS");    // in the test program's own folder
};

}    // namespace nolvaret
