// A watch over the calls, events in a line each, and a look at what is left when all is closed.
#pragma once
#include <nolvaret/Text.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "tests/soak/Chance.h"

using Clock = std::chrono::steady_clock;

constexpr auto kLongestCall = std::chrono::seconds(20);

// The calls that clients are in. Ends the process when one doesn't come back.
class Watch {
public:
    struct Call {
        const char* name;
        Clock::time_point since;
    };
    class Scope {
    public:
        Scope(Watch& watch, const char* name) : watch_(watch) {
            std::lock_guard hold(watch_.lock_);
            place_ = watch_.calls_.insert(watch_.calls_.end(), {name, Clock::now()});
        }
        ~Scope() {
            std::lock_guard hold(watch_.lock_);
            watch_.calls_.erase(place_);
        }

    private:
        Watch& watch_;
        std::list<Call>::iterator place_;
    };
    Watch() : thread_([this] { Run(); }) {}
    ~Watch() {
        runs_ = false;
        thread_.join();
    }

private:
    void Run() {
        while (runs_) {
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            std::lock_guard hold(lock_);
            for (const Call& call : calls_) {
                if (Clock::now() - call.since < kLongestCall) continue;
                std::fprintf(stderr, "HANG in %s, process %d\n", call.name, getpid());
                if (std::getenv("SOAK_STAY")) pause();
                std::abort();
            }
        }
    }
    std::atomic<bool> runs_{true};
    std::mutex lock_;
    std::list<Call> calls_;
    std::thread thread_;
};

// An event with its parameter and the file that it is about.
inline std::string EventText(const char16_t* channel, const char16_t* event, const char16_t* param) {
    const std::string path = nolvaret::ToUtf8(channel ? channel : u"");
    return nolvaret::ToUtf8(event) + " " + nolvaret::ToUtf8(param ? param : u"") + " " +
           path.substr(path.rfind('/') + 1);
}

// The threads that belong to an object, by name.
inline std::vector<std::string> ObjectThreads() {
    std::vector<std::string> names;
    const std::string program = program_invocation_short_name;
    for (auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string name;
        std::getline(std::ifstream(task.path() / "comm"), name);
        if (name != program && name != "work" && name != "work timer" && name != "parallel") names.push_back(name);
    }
    return names;
}

// `gone`: whether the clients' own objects have ended too.
template <class Gone>
bool EndsClean(Gone gone) {
    std::vector<std::string> left;
    for (int i = 0; i < 100; ++i) {
        if (left = ObjectThreads(); left.empty() && gone()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    std::fprintf(stderr, "LEFT BEHIND:%s", gone() ? "" : " clients' objects");
    for (const std::string& name : left) std::fprintf(stderr, " [%s]", name.c_str());
    std::fputs("\n", stderr);
    if (std::getenv("SOAK_STAY")) pause();
    return false;
}
