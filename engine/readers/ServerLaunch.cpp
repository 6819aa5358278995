/*
 * Connects readers with the server processes that decode for them. Launching here only attaches a
 * host to the reader; a server is borrowed from the shared keeper when the reader calls the host's
 * Launch. The remaining functions ask a reader about its server or end it, and treat a reader
 * without IZHosted_I as one that has none.
 */
#include "readers/ServerLaunch.h"

#include <nolvaret/Ids.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "framework/ProcessProps.h"
#include "platform/com/Registration.h"
#include "platform/link/SharedMemory.h"
#include "platform/system/ErrorOutput.h"
#include "readers/ServerKeeper.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using namespace server_options;

// Found while the module is loaded: its name may be relative to a folder that the program leaves later.
const std::string& kServerPath = *new std::string(std::filesystem::path(GetModulePath()).replace_filename("ZServer"));

// One keeper for the whole process, made at the first call. It has to be held by a shared_ptr,
// since its leases and its thread call shared_from_this.
ServerKeeper& DecoderServers() {
    // Never destroyed: readers may close while the process ends.
    static const auto& keeper = *new std::shared_ptr<ServerKeeper>(std::make_shared<ServerKeeper>(
        GetServerExePath(), std::vector<std::string>{ToText(CLSID_ZDecoderReader), std::to_string(getpid())}));
    return *keeper;
}

// Carries the owner's options to the reader. The hang limit is read through its binding at each
// call, while the watch option is read once, when the host is made.
class FileObjectHost final : public ReaderHost {
public:
    FileObjectHost(PropertyTree& owner, std::chrono::milliseconds launchWait)
        : hangLimit_(owner, WithoutDeclaring(kLockMaxTime), "object"),
          launchWait_(launchWait),
          isWatched_(ReadOption(owner, kCheckTime, "object") >= 1) {}

    ServerLease Launch(bool unused, const std::function<bool()>& givesUp) override {
        const bool canShare = !SharedMemory::IsForbidden();    // else a server could decode, but not hand over pictures
        ServerLease server = canShare ? DecoderServers().Lend(launchWait_, unused, givesUp) : nullptr;
        static std::atomic<bool> hasWarned{false};
        // Warns once per process. The flag is exchanged last, so an opening that was given up
        // doesn't use up the warning.
        if (!server && !givesUp() && !hasWarned.exchange(true))
            PrintError("nolvaret: %s; media is decoded without the protection of a server\n",
                       canShare ? (GetServerExePath() + " doesn't start").c_str() : "this system forbids memfd_create");
        return server;
    }
    int32_t HangLimit() const override { return hangLimit_.Get(); }
    bool IsWatched() const override { return isWatched_; }

private:
    const Bound<int32_t> hangLimit_;
    const std::chrono::milliseconds launchWait_;
    const bool isWatched_;
};

// Does nothing when the reader can't be hosted or the owner has switched external processes off.
void Host(IUnknown* reader, PropertyTree& owner, std::chrono::milliseconds launchWait) {
    const auto hosted = QueryFor<IZHosted_I>(reader);
    if (hosted && ReadOption(owner, kExternalProcess, "object"))
        hosted->HostSet_I(std::make_shared<FileObjectHost>(owner, launchWait));
}

}    // namespace

std::string GetServerExePath() { return kServerPath; }

void LaunchServerProcess(IUnknown* reader, PropertyTree& owner) { Host(reader, owner, 10s); }

// Differs from LaunchServerProcess only in how long Lend may wait for a server to get ready.
void LaunchServerProcessEx(IUnknown* reader, PropertyTree& owner) { Host(reader, owner, 5s); }

bool IsHosted(IUnknown* reader) {
    uint32_t process;
    const auto hosted = QueryFor<IZHosted_I>(reader);
    return hosted && hosted->ServerGet_I(&process) == S_OK;
}

uint32_t GetServerProcessId(IUnknown* reader) {
    uint32_t process = 0;
    if (const auto hosted = QueryFor<IZHosted_I>(reader)) hosted->ServerGet_I(&process);
    return process;
}

// `position` keeps the caller's value unless the reader answers S_OK.
void ReadNextPosition(IUnknown* reader, double* position) {
    double next = 0;
    const auto hosted = QueryFor<IZHosted_I>(reader);
    if (hosted && hosted->NextPositionGet_I(&next) == S_OK) *position = next;
}

// The id is fetched before the kill, so that the caller still learns which process it was. 0 means
// there was no server, and nothing is killed.
uint32_t TakeServerProcess(IUnknown* reader) {
    const uint32_t process = GetServerProcessId(reader);
    if (process != 0) QueryFor<IZHosted_I>(reader)->ServerKill_I();
    return process;
}

}    // namespace nolvaret
