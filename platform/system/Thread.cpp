#include "platform/system/Thread.h"

#include <pthread.h>

#include <cfenv>
#include <string>

namespace nolvaret {
namespace {

thread_local bool isOwn = false;

}    // namespace

bool IsOwnThread() { return isOwn; }

void BeginThread(const char* name) {
    isOwn = true;
    std::fesetenv(FE_DFL_ENV);
    // A longer name would be refused whole.
    pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
}

}    // namespace nolvaret
