// Finds and kills the servers of players.
#pragma once
#include <fcntl.h>
#include <sys/stat.h>

#include <csignal>
#include <string>

#include "foundation/FrameRuntime.h"
#include "tests/playlist/ListTools.h"
#include "tests/server/Processes.h"

namespace nolvaret {

// 0: none.
inline pid_t ServerOf(IUnknown* player, const char* which = "object::zserver_pid") {
    std::string text;
    PropsGetAny(player, which, &text);
    return std::atoi(text.c_str());
}

// Waits for one, since no signal must go to process 0. Gives its id.
inline pid_t SignalServer(IUnknown* player, int signal, const char* which = "object::zserver_pid") {
    pid_t server = 0;
    WaitUntil([&] { return (server = ServerOf(player, which)) > 0; });
    kill(server, signal);
    return server;
}

// Returns when it is dead: a signal only begins that.
inline pid_t KillServer(IUnknown* player, const char* which = "object::zserver_pid") {
    const pid_t server = SignalServer(player, SIGKILL, which);
    WaitUntil([&] { return ProcessState(server) == 0; });
    return server;
}

// A named pipe without data holds the server in the opening.
struct EndlessOpening {
    EndlessOpening() {
        std::filesystem::remove(path);
        mkfifo(path.c_str(), 0600);
        writer = open(path.c_str(), O_RDWR | O_CLOEXEC);
    }
    ~EndlessOpening() {
        close(writer);
        std::filesystem::remove(path);
    }
    pid_t Server() const {
        for (pid_t child : Children()) {
            std::error_code gone;    // until a child has become a server, it has our descriptors
            if (std::filesystem::read_symlink("/proc/" + std::to_string(child) + "/exe", gone).filename() != "ZServer")
                continue;
            for (const std::string& name : OpenFiles(child))
                if (name == path) return child;
        }
        return 0;
    }
    const std::string path = MakeFile("pipe.ts", "");
    int writer;
};

inline std::vector<int> Numbers(const Record& record) {
    std::vector<int> numbers;
    for (const Record::Entry& frame : record.Frames()) numbers.push_back(frame.number);
    return numbers;
}

}    // namespace nolvaret
