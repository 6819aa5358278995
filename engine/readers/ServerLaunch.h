// Puts a file object's media readers into server processes, as its options say.
#pragma once
#include <nolvaret/Com.h>

#include <cstdint>
#include <string>

#include "proptree/OptionAccess.h"

namespace nolvaret {

// Of the file object's node "object". Times are milliseconds.
namespace server_options {
inline constexpr Option<bool> kExternalProcess{"external_process", true, false};
inline constexpr Option<int32_t> kCheckTime{"watch_dog.check_time", 100};          // below 1: no watch-dog
inline constexpr Option<int32_t> kLockMaxTime{"watch_dog.lock_maxtime", 10000};    // below 1: nothing counts as hung
inline constexpr Option<int32_t> kFrameGetMaxTime{"watch_dog.frameget_maxtime", 5000};    // for a single frame
}    // namespace server_options

// The program "ZServer" in the module's own folder.
std::string GetServerExePath();

// The reader decodes in a server from its next opening on, if "external_process" in the owner's options says so. It
// falls back on this process when none starts.
void LaunchServerProcess(IUnknown* reader, PropertyTree& owner);
// The same for the reader of single frames, which waits less long for its server.
void LaunchServerProcessEx(IUnknown* reader, PropertyTree& owner);

// Whether the reader was opened in a server, which may be dead by now. It may be null or of any kind.
bool IsHosted(IUnknown* reader);
uint32_t GetServerProcessId(IUnknown* reader);    // 0: none
// Where a reader that can decode in a server goes on, see IZHosted_I. That of another one, or of null, stays as it is.
void ReadNextPosition(IUnknown* reader, double* position);
// Kills the reader's server, which breaks the reader. Gives the process id, 0 when there was none.
uint32_t TakeServerProcess(IUnknown* reader);

}    // namespace nolvaret
