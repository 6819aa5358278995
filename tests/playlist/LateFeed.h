// A network source that answers late.
#pragma once
#include <latch>
#include <string>

#include "tests/decoder/StreamServer.h"
#include "tests/playlist/PictureRuns.h"

namespace nolvaret {

// Whoever calls waits until it is wanted, and then gets the pictures 300 to 349.
struct LateFeed {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    std::latch isWanted{1};
    const stream_server::Server sender{"", false, [this](const std::string&) {
                                           isWanted.wait();
                                           return "HTTP/1.1 200 OK\r\n\r\n" + signal;
                                       }};
};

}    // namespace nolvaret
