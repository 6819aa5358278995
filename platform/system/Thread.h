// What every thread of ours does first.
#pragma once

namespace nolvaret {

// The calling thread's name in gdb and top: 15 characters are shown.
void NameThread(const char* name);

}    // namespace nolvaret
