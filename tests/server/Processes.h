// What the system knows of this process's children, descriptors and mappings.
#pragma once
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace nolvaret {

// For what no event tells.
template <class Condition>
void WaitUntil(Condition holds) {
    while (!holds()) std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

// The letter of /proc/N/stat, 'Z' for a zombie; 0 when there is no such process.
inline char ProcessState(pid_t process, pid_t* parent = nullptr) {
    std::string line;
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), line);
    const size_t name = line.rfind(')');
    if (name == line.npos) return 0;
    if (parent) *parent = std::stoi(line.substr(name + 4));
    return line[name + 2];
}

// Zombies too.
inline std::vector<pid_t> Children(pid_t of = getpid()) {
    std::vector<pid_t> children;
    std::error_code ignored;
    for (std::filesystem::directory_iterator entry("/proc", ignored), end; entry != end; entry.increment(ignored)) {
        pid_t parent = 0;
        const pid_t process = std::atoi(entry->path().filename().c_str());
        if (process > 0 && ProcessState(process, &parent) && parent == of) children.push_back(process);
    }
    return children;
}

// What the descriptors of a process lead to.
inline std::vector<std::string> OpenFiles(pid_t process = getpid()) {
    std::vector<std::string> names;
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/fd", ignored))
        names.push_back(std::filesystem::read_symlink(entry.path(), ignored));
    return names;
}

inline int MappedPictures() {
    int count = 0;
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) count += line.find("nolvaret-picture") != line.npos;
    return count;
}

}    // namespace nolvaret
