// The text of "afilter" or "vfilter", split into its filters.
#pragma once
#include <string>
#include <vector>

namespace nolvaret {

enum class FilterMedium { Picture, Sound };

struct FilterStep {
    std::string name, arguments;
};

// Empty when the text names any filter that isn't on our list: texts come from playlist files too, and other filters
// write files, open ports or load code.
std::vector<FilterStep> ParseFilterChain(const std::string& text, FilterMedium medium);

}    // namespace nolvaret
