// An object's output as a capture device: entries in the user's settings that name a source filter, which then connects
// to the object. Any thread may call; the settings are shared with the user's other processes.
#pragma once
#include <sys/types.h>

#include <string>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// Not ours: devices can be published only when the class table has it.
inline constexpr GUID CLSID_ZVirtualSource = Guid("5902F643-CCFF-4EE5-8440-82D903492749");

enum class DeviceKind { Audio, Video };

// ---- Entries. In a key, "_" stands for each of \ / ? * | < > " ' : ----

// Also stores the attributes of `values`, for the source. REGDB_E_CLASSNOTREG, and no entry, while the source class
// can't be made.
HRESULT FilterInstanceRegister(std::string_view name, DeviceKind kind, const GUID& sourceClass,
                               const XMLParse::XMLNodePtr& values);
bool VirtualDeviceKeyExists(std::string_view name, DeviceKind kind);
HRESULT VirtualDeviceUnregister(std::string_view name, DeviceKind kind);
// Removes the entries of processes that have ended, and those of `process`. Entries that name no process stay.
HRESULT VirtualDeviceCleanup(DeviceKind kind, pid_t process = 0);

// ---- The devices of an object, whose names stand in its options "virtual_audio" and "virtual_video" ----

// In the place of those that it has. `parameters`: "audio" and "video" choose the kinds, "virtual_audio" and
// "virtual_video" name them apart, "correct_name" numbers a name that is taken; all go into the entries.
HRESULT PublishVirtualDevices(const XMLParse::XMLNodePtr& options, std::string_view objectName, std::string_view name,
                              std::string_view parameters);
// Those of that name; without a name all of this process.
HRESULT WithdrawVirtualDevices(const XMLParse::XMLNodePtr& options, std::string_view name, std::string_view parameters);
// When the object closes.
void RemoveVirtualDevices(const XMLParse::XMLNodePtr& options);

}    // namespace nolvaret
