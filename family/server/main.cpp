#include <nolvaret/Ids.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "family/frames/FrameFactory.h"
#include "family/server/MediaServer.h"
#include "foundation/ValueText.h"
#include "platform/com/ClassTable.h"
#include "platform/link/ChildProcess.h"

using namespace nolvaret;

// Where memory runs out, the system ends the largest process. A film can be opened again, but the client is on air.
static void EndBeforeClient() {
    constexpr int kLarger = 300, kMost = 1000;    // thousandths of the memory there is
    constexpr char kPlace[] = "/proc/self/oom_score_adj";
    int now = 0;
    if (std::ifstream(kPlace) >> now) std::ofstream(kPlace) << std::min(now + kLarger, kMost);
}

int main(int count, char** arguments) {
    if (count != 3 || ParseGuidText(arguments[1]) != CLSID_ZDecoderReader) {
        std::fputs("ZServer decodes media for the playout engine, which starts it by itself.\n", stderr);
        return EXIT_FAILURE;
    }
    if (!DieWithParent(std::atoi(arguments[2]))) return EXIT_FAILURE;
    EndBeforeClient();
    std::signal(SIGPIPE, SIG_IGN);    // a stream's sender may hang up
    // We end with the client. It may still be on air when a service's whole group is told to stop.
    for (int end : {SIGINT, SIGHUP, SIGTERM}) std::signal(end, SIG_IGN);
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}});
    MediaServer{Descriptor(kParentLink)}.Run();
    return EXIT_SUCCESS;
}
