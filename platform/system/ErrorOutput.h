// Lines on the standard error. That is the client's, and may be a pipe that nobody reads any more.
#pragma once

namespace nolvaret {

// At once: else a line would hold up the calling thread for good, or end the program.
bool TakesErrors();

// A service may have closed them. Then a socket or file of ours would get their numbers, and what the program prints.
bool OpenStandardFiles();

// As std::printf, where it takes them.
[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...);

}    // namespace nolvaret
