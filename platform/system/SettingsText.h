// The text of a settings file: its meaning, and small changes that leave every other line as the user wrote it.
#pragma once
#include "platform/system/Settings.h"

namespace nolvaret {

// Returns 0, or the number of the first line that isn't understood: then the text is damaged, cut short or no settings.
int ParseSettings(std::string_view text, SettingsKeys& keys);

// The text with these values of a key changed or added.
std::string ChangeSettings(std::string_view text, std::string_view key, SettingsKey changes);

// The text without this key and those below it.
std::string RemoveSettings(std::string_view text, std::string_view key);

}    // namespace nolvaret
