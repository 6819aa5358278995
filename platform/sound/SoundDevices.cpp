#include "platform/sound/SoundDevices.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/sound/Pcm.h"

namespace nolvaret {
namespace {

std::string HintText(const void* hint, const char* key) {
    const std::unique_ptr<char, decltype(&std::free)> text(snd_device_name_get_hint(hint, key), std::free);
    return text ? text.get() : "";
}

}    // namespace

std::vector<std::string> ListSoundDevices(SoundDirection direction) {
    const QuietAlsa quiet;
    void** found = nullptr;
    if (snd_device_name_hint(-1, "pcm", &found) < 0) return {};
    const std::unique_ptr<void*, decltype(&snd_device_name_free_hint)> hints(found, snd_device_name_free_hint);

    const std::string_view otherDirection = direction == SoundDirection::Capture ? "Output" : "Input";
    std::vector<std::string> names;
    for (void** hint = found; *hint; ++hint) {
        std::string name = HintText(*hint, "NAME");
        if (name.empty() || name == "null" || HintText(*hint, "IOID") == otherDirection) continue;
        if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(std::move(name));
    }
    return names;
}

}    // namespace nolvaret
