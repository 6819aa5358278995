#include "platform/system/ErrorOutput.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>

namespace nolvaret {

bool TakesErrors() {
    pollfd errors{STDERR_FILENO, POLLOUT, 0};
    return poll(&errors, 1, 0) == 1 && errors.revents == POLLOUT;
}

bool OpenStandardFiles() {
    int file = 0;
    while (file >= 0 && file <= STDERR_FILENO) file = open("/dev/null", O_RDWR);    // the lowest free number
    if (file >= 0) close(file);
    return file >= 0;
}

void PrintError(const char* format, ...) {
    if (!TakesErrors()) return;
    va_list values;
    va_start(values, format);
    std::vfprintf(stderr, format, values);
    va_end(values);
}

}    // namespace nolvaret
