#include "graph/VirtualDevices.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>

#include "foundation/TextTools.h"
#include "framework/UsageRecords.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Registration.h"
#include "platform/filters/DeviceList.h"
#include "platform/system/Settings.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

namespace {

using XMLParse::XMLNodePtr;

struct KindRow {
    DeviceKind kind;
    GUID category, majorType;
    std::string_view chosenBy, option, lastWord;
};
constexpr KindRow kKinds[] = {
    {DeviceKind::Audio, CLSID_AudioInputDeviceCategory, MEDIATYPE_Audio, "audio", "virtual_audio", "Audio"},
    {DeviceKind::Video, CLSID_VideoInputDeviceCategory, MEDIATYPE_Video, "video", "virtual_video", "Video"},
};
const KindRow& RowOf(DeviceKind kind) { return kKinds[static_cast<size_t>(kind)]; }

constexpr std::string_view kProcessValue = "BC_PID";
constexpr std::string_view kSourceDefaults =
    "dynamic_reconnect=0 rate_control=0 am_filter_misc_flags=1 am_push_source=1 output.video_info_2=false";

// Describes a filter with one output of one type, which no graph is to choose by itself.
struct FilterData {
    uint32_t version = 2, merit = 0x00200000, pins = 1, reserved = 0;
    char pinSignature[4] = {'0', 'p', 'i', '3'};
    uint32_t pinFlags = 8, instances = 0, types = 1, mediums = 0, categoryOffset = 0;
    char typeSignature[4] = {'0', 't', 'y', '3'};
    uint32_t typeReserved = 0, majorTypeOffset = 56, subtypeOffset = 72;
    GUID majorType{}, subtype{}, category = PIN_CATEGORY_CAPTURE;
};
static_assert(sizeof(FilterData) == 104);

std::string FilterDataText(DeviceKind kind) {
    std::string text;
    for (uint8_t byte :
         std::bit_cast<std::array<uint8_t, sizeof(FilterData)>>(FilterData{.majorType = RowOf(kind).majorType}))
        text += FormatText("%02X", byte);
    return text;
}

std::string SanitizeName(std::string_view name) {
    constexpr std::string_view kNotInKeys = "\\/?*|<>\"':";
    std::string plain(name);
    std::replace_if(plain.begin(), plain.end(), [&](char c) { return kNotInKeys.find(c) != kNotInKeys.npos; }, '_');
    return plain;
}

std::string KeyOf(std::string_view name, DeviceKind kind) {
    return VirtualDevicesKey(RowOf(kind).category) + '\\' + SanitizeName(name);
}

// 0 and negative numbers would ask for groups of processes.
bool IsRunning(pid_t process) { return process > 0 && (kill(process, 0) == 0 || errno == EPERM); }

// Every call of a client begins so.
XMLNodePtr CleanUpAndParse(std::string_view parameters) {
    for (const KindRow& row : kKinds) VirtualDeviceCleanup(row.kind);    // what stays is tried again next time
    const XMLNodePtr props = XMLParse::CreateNode("props");
    ParseAttributes(props, parameters);
    return props;
}

HRESULT Publish(const KindRow& row, const XMLNodePtr& props, const std::string& base, bool numbered,
                const XMLNodePtr& options) {
    std::string name = base;
    for (int number = 2; numbered && VirtualDeviceKeyExists(name, row.kind); ++number)
        name = FormatIndexedName(base, number, '(');
    const XMLNodePtr values = XMLParse::CreateNode("values");
    MergeAttributes(props, values, eZUT_Update);
    SetNodeAttribute(values, "audio", 1);
    SetNodeAttribute(values, "video", row.kind == DeviceKind::Video ? 1 : 0);
    const HRESULT hr = FilterInstanceRegister(name, row.kind, CLSID_ZVirtualSource, values);
    if (SUCCEEDED(hr)) SetNodeAttribute(options, row.option, name);
    return hr;
}

}    // namespace

// ---- Entries ----

HRESULT FilterInstanceRegister(std::string_view name, DeviceKind kind, const GUID& sourceClass,
                               const XMLNodePtr& values) {
    if (name.empty()) return E_INVALIDARG;
    if (!CreateClass<IUnknown>(sourceClass)) return REGDB_E_CLASSNOTREG;
    SettingsKey entry{
        {"CLSID", ToText(sourceClass)},
        {"FilterData", FilterDataText(kind)},
        {"FriendlyName", std::string(name)},
        {std::string(kProcessValue), static_cast<uint32_t>(getpid())},
    };
    if (values)
        for (const auto& [valueName, text] : values->GetAttributes())
            entry.emplace(valueName, text);    // never over ours
    return Settings::OfUser().Write(KeyOf(name, kind), entry);
}

bool VirtualDeviceKeyExists(std::string_view name, DeviceKind kind) {
    return !name.empty() && !Settings::OfUser().Read(KeyOf(name, kind))->empty();
}

HRESULT VirtualDeviceUnregister(std::string_view name, DeviceKind kind) {
    if (name.empty()) return E_INVALIDARG;
    return VirtualDeviceKeyExists(name, kind) ? Settings::OfUser().Remove(KeyOf(name, kind)) : Z_E_NO_ENTRY;
}

HRESULT VirtualDeviceCleanup(DeviceKind kind, pid_t process) {
    Settings& settings = Settings::OfUser();
    const std::string devices = VirtualDevicesKey(RowOf(kind).category);
    for (const std::string& name : settings.ListKeys(devices)) {
        const std::string key = devices + '\\' + name;
        const std::shared_ptr<const SettingsKey> entry = settings.Read(key);
        const auto value = entry->find(kProcessValue);
        if (value == entry->end() || !std::holds_alternative<uint32_t>(value->second)) continue;
        const auto owner = static_cast<pid_t>(std::get<uint32_t>(value->second));
        if (owner != process && IsRunning(owner)) continue;
        if (HRESULT hr = settings.Remove(key); FAILED(hr)) return hr;
    }
    return S_OK;
}

// ---- The devices of an object ----

HRESULT PublishVirtualDevices(const XMLNodePtr& options, std::string_view objectName, std::string_view name,
                              std::string_view parameters) {
    static Lock& publishing = *new Lock;    // a name that was found free stays so until it is taken
    Hold hold(publishing);
    const XMLNodePtr props = CleanUpAndParse(parameters);
    RemoveVirtualDevices(options);
    SetNodeAttribute(props, "zsink_for_connect", objectName, false, true);
    ParseAttributes(props, kSourceDefaults, {.update = eZUT_AddNew});

    const auto nameOf = [&](const KindRow& row) { return GetNodeAttribute(props, row.option, name); };
    const bool numbered =
        GetNodeAttribute(props, "correct_name", true) || nameOf(kKinds[0]).empty() || nameOf(kKinds[1]).empty();
    HRESULT result = S_OK;
    for (const KindRow& row : kKinds) {
        if (!GetNodeAttribute(props, row.chosenBy, true)) continue;
        std::string base = nameOf(row);
        if (base.empty()) base = "Brimlecore " + std::string(objectName) + ' ' + std::string(row.lastWord);
        if (HRESULT hr = Publish(row, props, base, numbered, options); FAILED(hr)) result = hr;
    }
    ReportAnalyticsEvent("vsource_create", {}, "Feature");
    return result;
}

HRESULT WithdrawVirtualDevices(const XMLNodePtr& options, std::string_view name, std::string_view parameters) {
    const XMLNodePtr props = CleanUpAndParse(parameters);
    for (const KindRow& row : kKinds) {
        if (!GetNodeAttribute(props, row.chosenBy, true)) continue;
        const HRESULT hr =
            name.empty() ? VirtualDeviceCleanup(row.kind, getpid()) : VirtualDeviceUnregister(name, row.kind);
        if (FAILED(hr) && hr != Z_E_NO_ENTRY) return hr;
        options->RemoveAttribute(row.option);
    }
    return S_OK;
}

void RemoveVirtualDevices(const XMLNodePtr& options) {
    for (const KindRow& row : kKinds) {
        VirtualDeviceUnregister(GetNodeAttribute(options, row.option, ""), row.kind);    // most objects have none
        options->RemoveAttribute(row.option);
    }
}

}    // namespace nolvaret
