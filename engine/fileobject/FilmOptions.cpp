/*
 * Decides which options a new target takes over from the present one, and turns its in and out
 * points into seconds. RemoveForeign and KeepChanges put the attributes to Heir::Keeps and edit
 * the options node in place. Times are resolved in two steps: the ResolveTimes with a rate works
 * on the attributes alone and may leave texts behind, which the one with a reader uses up once the
 * real frame rate can be asked for. HowFarMoved compares the timecodes of two readers.
 */
#include "fileobject/FilmOptions.h"

#include <nolvaret/Interfaces.h>

#include <algorithm>
#include <string>

#include "foundation/FrameRuntime.h"
#include "foundation/TimecodeState.h"
#include "packer/PackerInterfaces.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

// What is said about one target, and not about what the object plays.
constexpr std::string_view kOfTheTarget[] = {"tc_start", "tc_in",    "tc_out",        "in", "out", "in_text",
                                             "out_text", "duration", "start_timecode"};

constexpr std::string_view kForFFmpeg = "::";

bool Has(const auto& options, std::string_view option) {
    return std::ranges::find(options, option) != std::end(options);
}

// The client's start_timecode goes before the one that the reader reports. A reader without
// IZPacker_I leaves the rate at 0, and kRateWithoutPictures takes its place.
TimecodeState TimecodesOf(IUnknown* reader, const XMLNodePtr& options) {
    Z_VID_PROPS video{};
    if (const auto packer = QueryFor<IZPacker_I>(reader)) packer->PackerFormatGet_I(&video, nullptr);
    std::string start = GetNodeAttribute(options, "start_timecode", "");
    if (start.empty()) PropsGetAny(reader, "info::start_timecode", &start);
    TimecodeState timecodes;
    timecodes.SetRate(video.dblRate > 0 ? video.dblRate : kRateWithoutPictures);
    timecodes.SetStart(start, false);
    return timecodes;
}

}    // namespace

// As paths they lead to a child without a name. One attribute each, they go wherever the target's other options go.
void KeepFFmpegOptions(XMLParse::CoXMLNode& params) {
    const XMLNodePtr given = params.FindChild({""});
    if (!given) return;
    for (auto& [name, value] : given->GetAttributes()) params.SetAttributeT(std::string(kForFFmpeg) + name, value);
    params.RemoveChild(&*given);
}

bool Heir::Keeps(std::string_view option) const {
    // The order of the tests matters: another film loses the film's options even at the same
    // position, and duration is decided before the list, which contains it too. With replaces
    // alone set, "in" stays and "duration" goes; "loop" is in neither list and stays with every
    // heir.
    const bool isOfTheFilm = Has(kOfTheFilm, option) || option.starts_with(kForFFmpeg);
    if (isOtherFilm && isOfTheFilm) return false;
    if (option == "duration") return replaces && hasLength;
    return replaces || !Has(kOfTheTarget, option);
}

void RemoveForeign(const XMLNodePtr& options, const Heir& heir) {
    for (const auto& [name, value] : options->GetAttributes())
        if (!heir.Keeps(name)) options->RemoveAttribute(name);
}

void KeepChanges(const XMLNodePtr& before, const XMLNodePtr& now, const XMLNodePtr& options, const Heir& heir) {
    std::string text;
    // A value that is the same in both looks isn't written, so options keeps its own: if "in" went
    // from 2 to 5 it becomes 5 there, if it stayed at 2 nothing happens.
    for (const auto& [name, value] : now->GetAttributes())
        if (heir.Keeps(name) && !(before->GetAttribute(name, &text) && text == value))
            options->SetAttributeT(name, value);
    for (const auto& [name, value] : before->GetAttributes())
        if (heir.Keeps(name) && !now->GetAttribute(name, &text)) options->RemoveAttribute(name);
}

void ResolveTimes(const XMLNodePtr& options, double rate) {
    const std::string start = GetNodeAttribute(options, "tc_start", "");
    // Without tc_start, tc_in and tc_out stay as they are until the reader is known.
    if (start.empty()) {
        for (std::string_view name : {"in", "out", "duration"}) {
            const std::string text = GetNodeAttribute(options, name, "");
            const std::optional<double> seconds = TimecodeTextToSeconds(text, rate);
            if (!seconds) continue;
            SetNodeAttribute(options, name, *seconds);
            // These seconds come from no known rate, so the text is kept for the reader's turn to
            // convert it again. A duration keeps its first value.
            if (rate <= 0 && name != "duration") SetNodeAttribute(options, std::string(name) + "_text", text);
        }
        return;
    }
    TimecodeState timecodes;
    timecodes.SetRate(rate > 0 ? rate : kRateWithoutPictures);
    timecodes.SetStart(start, false);
    for (auto [timecode, seconds] : {std::pair("tc_in", "in"), std::pair("tc_out", "out")}) {
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(options, timecode, ""), 0);
        if (IsValidTimecode(given)) SetNodeAttribute(options, seconds, timecodes.TimecodeToSeconds(&given, 0));
    }
}

void ResolveTimes(const XMLNodePtr& options, IUnknown* reader) {
    Z_VID_PROPS video{};
    if (FAILED(QueryFor<IZPacker_I>(reader)->PackerFormatGet_I(&video, nullptr))) return;
    const double rate = video.dblRate > 0 ? video.dblRate : kRateWithoutPictures;
    const TimecodeState timecodes = TimecodesOf(reader, options);
    for (std::string_view name : {"in", "out"}) {
        const std::string kept = std::string(name) + "_text";
        if (auto seconds = TimecodeTextToSeconds(GetNodeAttribute(options, kept, ""), rate))
            SetNodeAttribute(options, name, *seconds);
        // Used up, so that a later call can't put the old text over a newer point.
        options->RemoveAttribute(kept);
        // Comes after the text, so a valid timecode wins where both are given.
        const Z_TIMECODE given = ParseTimeText(GetNodeAttribute(options, "tc_" + std::string(name), ""), rate);
        if (IsValidTimecode(given)) SetNodeAttribute(options, name, timecodes.TimecodeToSeconds(&given, 0));
    }
}

double HowFarMoved(IUnknown* old, IUnknown* fresh, const XMLNodePtr& options, double place) {
    const bool countsInTimecodes = options->GetAttribute("tc_in", nullptr) || options->GetAttribute("tc_out", nullptr);
    if (!old || !fresh || !countsInTimecodes || place < 0) return 0;
    // If the old version starts at 10:00:00:00 and the new one at 09:59:50:00, place 5 shows
    // 10:00:05:00, which the new one has at 15, so the result is 10.
    const TimecodeState before = TimecodesOf(old, options), now = TimecodesOf(fresh, options);
    const Z_TIMECODE picture = before.TimeToTimecode(place);
    return now.TimecodeToSeconds(&picture, 0) - before.TimecodeToSeconds(&picture, 0);
}

}    // namespace nolvaret
