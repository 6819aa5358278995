#include "platform/system/ErrorOutput.h"

#include <poll.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>

namespace nolvaret {

bool TakesErrors() {
    pollfd errors{STDERR_FILENO, POLLOUT, 0};
    return poll(&errors, 1, 0) == 1 && errors.revents == POLLOUT;
}

void PrintError(const char* format, ...) {
    if (!TakesErrors()) return;
    va_list values;
    va_start(values, format);
    std::vfprintf(stderr, format, values);
    va_end(values);
}

}    // namespace nolvaret
