// What the command line asks for.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

extern const char kUsage[];

struct Options {
    struct Item {
        std::string path, params;
        std::vector<std::pair<std::string, std::string>> properties = {};
        std::optional<double> breakTime = {};    // it is a break in the last item before it that is none
        bool IsDocument() const { return path.ends_with(".zpl"); }    // saved with all its items
    };
    std::vector<Item> items;
    std::vector<std::pair<std::string, std::string>> properties;    // set before the start
    std::vector<std::string> results;                               // properties to print at the end
    Z_VID_PROPS video{};                                            // all zero: as the items have it
    Z_AUD_PROPS audio{};
    double seconds = std::numeric_limits<double>::infinity();
    int64_t frames = std::numeric_limits<int64_t>::max();
    std::string recording, document;
    std::map<int64_t, std::string> pictures;    // frame number → file
    bool listsFrames = false, isFast = false, pulls = false, relays = false, shows = false;
};

// Throws std::runtime_error for what it doesn't understand.
Options ParseOptions(const std::vector<std::string>& arguments);
