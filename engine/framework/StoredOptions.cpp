/*
 * Fills an object's option node from stored settings and writes back what the node then holds. A
 * configuration that the factory offers has the first say. Otherwise a pool thread looks at the
 * user's settings while the caller waits for a limited time, and the caller then reads them
 * itself. When the time runs out, or KeptOptions are in use, the values read earlier serve and
 * nothing is written.
 */
#include "framework/StoredOptions.h"

#include <nolvaret/BStr.h>

#include <chrono>
#include <cinttypes>
#include <future>
#include <string>
#include <vector>

#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"
#include "platform/system/Settings.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;
using Clock = std::chrono::steady_clock;

// Counted from the start of the look, not from the caller's arrival.
constexpr std::chrono::seconds kLongestLook{2};

std::string ToText(const SettingsValue& value) {
    // Numbers are stored unsigned but shown signed: 0xFFFFFFFF gives "-1".
    if (auto* number = std::get_if<uint32_t>(&value)) return std::to_string(static_cast<int32_t>(*number));
    if (auto* number = std::get_if<uint64_t>(&value)) return std::to_string(static_cast<int64_t>(*number));
    return std::get<std::string>(value);
}

// Numbers are stored as such when that gives their text back.
SettingsValue ToValue(const std::string& text) {
    std::string_view rest = text;
    // "120" becomes a 32-bit number. "007" would come back as "7" and "-1" is negative, so both
    // stay text.
    if (int64_t number = ReadInteger(rest, 10); number >= 0 && number <= INT32_MAX && std::to_string(number) == text)
        return static_cast<uint32_t>(number);
    rest = text;
    // Only the full form with 16 upper-case hex digits passes: "0x10" stays text.
    if (int64_t number = ReadInteger(rest); number >= 0 && FormatText("0x%016" PRIX64, number) == text)
        return static_cast<uint64_t>(number);
    return text;
}

void Load(const XMLNodePtr& node, const SettingsKey& values, StoredNames names) {
    for (auto& [name, value] : values) {
        if (name.empty()) continue;
        if (names == StoredNames::Attributes) {
            SetNodeAttribute(node, name, ToText(value), true);
        } else if (name.find('.') != name.npos) {
            // "a.b" in the settings is the path "a::b" in the tree. A name without a dot sets the
            // text of a child, if the node has one of that name.
            SetNodeAttribute(node, StrReplace(name, ".", "::"), ToText(value), true);
        } else if (XMLNodePtr child = GetNode(node, name)) {
            child->SetValue(ToText(value));
        }
    }
}

// `prefix` is the name of the node.
void Collect(const XMLNodePtr& node, const std::string& prefix, StoredNames names, SettingsKey& values) {
    // Joins with dots, the reverse of Load: the attribute "b" of the child "a" is stored as "a.b".
    auto full = [&](const std::string& name) { return prefix.empty() ? name : prefix + "." + name; };
    if (std::string value = node->GetValueText(); !value.empty()) values[prefix] = ToValue(value);
    for (auto& [name, text] : node->GetAttributes()) values[full(name)] = ToValue(text);
    if (names == StoredNames::Attributes) return;
    for (auto& child : node->GetChildren())
        if (!child->IsText()) Collect(child, full(child->GetName()), names, values);
}

HRESULT ConfigLoadSettings(std::string_view key, BStr* list) {
    const auto config = QueryFor<IZFConfig>(GetZFFactory());
    return config ? config->LoadSettings(BStr(key), list->Put()) : E_NOINTERFACE;
}

HRESULT ConfigSaveSettings(std::string_view key, std::string_view list) {
    const auto config = QueryFor<IZFConfig>(GetZFFactory());
    return config ? config->SaveSettings(BStr(key), BStr(list)) : E_NOINTERFACE;
}

HRESULT UseHostsOptions(const XMLNodePtr& node, std::string_view key, const BStr& list) {
    std::vector<std::string> given;
    ParseAttributes(node, list.Utf8(), {.paths = true}, &given);
    // Those further down the tree are written back too, or only the first object would have them.
    const XMLNodePtr all = XMLParse::CreateNode("options");
    MergeAttributes(node, all, eZUT_Update);
    // Takes the values from the node as it is now, after the host's list was applied to it.
    for (const std::string& path : given) all->SetAttributeT(path, GetNodeAttribute(node, path, ""));
    return ConfigSaveSettings(key, SaveToStream(all));
}

// The look at the file that is under way, or a new one. One at a time: the disk may keep its thread for good.
struct Look {
    std::shared_future<void> end;
    Clock::time_point begun;
};

Look LookOnPool() {
    static Lock& lock = *new Lock;    // objects may still be made while the process ends
    static Look& latest = *new Look;
    Hold hold(lock);
    // A look still under way is shared, with its start time: who comes 1.5 s after it began waits
    // 0.5 s at most.
    if (!latest.end.valid() || latest.end.wait_for(Clock::duration(0)) == std::future_status::ready) {
        const auto look = [] {
            ComCall([] {
                Settings::OfUser().Read({});
                return S_OK;
            });
        };
        latest = {StartWork(look).share(), Clock::now()};
    }
    return latest;
}

// False: the disk takes longer, and what was read before must do.
bool IsReadInTime() {
    Look look;
    const HRESULT hr = ComCall([&] {
        look = LookOnPool();
        return S_OK;
    });
    // The caller then reads the settings on its own thread, however long that takes.
    if (FAILED(hr)) return true;    // there is no thread for it but this one
    return look.end.wait_until(look.begun + kLongestLook) == std::future_status::ready;
}

}    // namespace

thread_local int KeptOptions::count_ = 0;

bool LoadOptionsFromRegistry(const XMLNodePtr& node, std::string_view key, StoredNames names) {
    if (!node) return true;
    bool isUpToDate = true;
    ComCall([&] {
        BStr list;
        // Any other result, a failure too, leaves the user's settings out of it. Only S_FALSE or a
        // missing interface leads on to them.
        if (HRESULT hr = ConfigLoadSettings(key, &list); hr != S_FALSE && hr != E_NOINTERFACE)
            return UseHostsOptions(node, key, list);
        Settings& settings = Settings::OfUser();
        // The order matters: while KeptOptions are in use, IsReadInTime isn't called and there is
        // no wait.
        isUpToDate = !KeptOptions::AreUsed() && IsReadInTime();
        if (!isUpToDate) {
            Load(node, *settings.Kept(key), names);
            // Starts a look, or keeps the present one, so that a later call may find newer values.
            LookOnPool();
            return S_OK;
        }
        Load(node, *settings.Read(key), names);
        SettingsKey values;
        // Collects the whole node, so options that weren't stored yet are written with their
        // present values. The branch above returns before this, or old values could replace newer
        // ones in the settings.
        Collect(node, {}, names, values);
        return settings.Write(key, values);
    });
    return isUpToDate;
}

}    // namespace nolvaret
