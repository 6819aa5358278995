// Lines on the standard error. That is the client's, and may be a pipe that nobody reads any more.
#pragma once

namespace nolvaret {

// At once: else a line would hold up the calling thread for good, or end the program.
bool TakesErrors();

// As std::printf, where it takes them.
[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...);

}    // namespace nolvaret
