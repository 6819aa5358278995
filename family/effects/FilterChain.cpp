/*
 * Splits the text of a filter chain into names and arguments and checks the names against a fixed
 * list for pictures or for sound. ParseFilterChain walks one pointer through the text: TakeToken
 * moves it up to the next separator, which the loop then inspects and steps over. One name off the
 * list discards the whole chain.
 */
#include "family/effects/FilterChain.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <utility>

extern "C" {
#include <libavutil/avstring.h>
#include <libavutil/mem.h>
}

namespace nolvaret {
namespace {

constexpr std::string_view kPictureFilters[] = {"hflip",   "vflip",  "transpose", "crop",    "pad",         "scale",
                                                "eq",      "hue",    "negate",    "boxblur", "colorlevels", "gblur",
                                                "unsharp", "hqdn3d", "drawbox",   "yadif",   "bwdif"};
constexpr std::string_view kSoundFilters[] = {"volume",   "pan",     "equalizer",   "bass",     "treble",
                                              "highpass", "lowpass", "acompressor", "alimiter", "agate"};

bool IsAllowed(std::string_view name, FilterMedium medium) {
    std::span<const std::string_view> allowed = kSoundFilters;
    if (medium == FilterMedium::Picture) allowed = kPictureFilters;
    return std::find(allowed.begin(), allowed.end(), name) != allowed.end();
}

// Up to one of the characters, by FFmpeg's rules for quotes and backslashes.
std::string TakeToken(const char** text, const char* until) {
    // av_get_token leaves the pointer on the stopping character, not behind it, and returns memory
    // that has to go back through av_free.
    const std::unique_ptr<char, decltype(&av_free)> token(av_get_token(text, until), av_free);
    if (!token) throw std::bad_alloc();
    return token.get();
}

}    // namespace

std::vector<FilterStep> ParseFilterChain(const std::string& text, FilterMedium medium) {
    std::vector<FilterStep> steps;
    const char* rest = text.c_str();
    do {
        // "scale=640:360,hflip" becomes {scale, 640:360} and {hflip, no arguments}. An empty text
        // or a comma at the end yields an empty name, which is on neither list, so the result is
        // empty.
        FilterStep step{TakeToken(&rest, "=,"), {}};
        if (!IsAllowed(step.name, medium)) return {};
        if (*rest == '=') step.arguments = TakeToken(&++rest, ",");
        steps.push_back(std::move(step));
    } while (*rest++ == ',');
    return steps;
}

}    // namespace nolvaret
