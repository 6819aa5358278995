// The text of a settings file: its meaning, and small changes that leave every other line as the user wrote it.
#pragma once
#include "platform/system/Settings.h"

namespace nolvaret {

struct SettingsLine {
    int number;
    std::string text;
};

// Returns the lines that it didn't understand and passed over.
std::vector<SettingsLine> ParseSettings(std::string_view text, SettingsKeys& keys);

// The text with these values of a key changed or added.
std::string ChangeSettings(std::string_view text, std::string_view key, SettingsKey changes);

// The text without this key and those below it.
std::string RemoveSettings(std::string_view text, std::string_view key);

}    // namespace nolvaret
