// Starting something at a time of day.
#pragma once
#include <cstdint>

#include "foundation/SimpleThread.h"

namespace nolvaret {

// Sleeps until the local wall clock shows `due` (GetLocalFileTime), with the thread's priority raised. Looks at that
// clock once and waits a second at most, so that a clock set back delays nothing for long. False when the thread is to
// end; signals stay for its next Wait.
bool WaitUntilDue(ThreadControl& thread, int64_t due);

}    // namespace nolvaret
