#include "framework/PropsRoutes.h"

#include <algorithm>

#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

using Names = std::string_view[];
using enum PropsRoute::Match;
using enum PropsPeer;

constexpr size_t Length(std::string_view text) { return text.size(); }

constexpr Names kProcess = {"runtime"};
constexpr Names kPreview = {"preview"};
constexpr Names kPreviewValues = {
    "preview.external_process",
    "preview.type",
    "preview.show_cc",
    "maintain_ar",
    "full_screen",
    "direct3d.pixel_format",
    "deinterlace",
    "preview.drop_frames",
    "preview.skip_fields",
    "preview.pull",
    "preview.downscale",
    "preview.crop",
    "preview.audio_channels",
    "preview.audio_gain",
    "audio.buffer_size_msec",
    "video_renderer",
    "audio_renderer",
    "audio_renderer.list",
    "audio_renderer.reset",
    "preview.zserver_pid",
    "preview.background",
};

constexpr Names kReaderStatistics = {"file::stat"};
constexpr Names kReaderDecoder = {"file::ffm"};
constexpr Names kReaderValues = {
    "file::info::kbps_avg",     "file::info::kbps_avg_audio", "file::info::kbps_avg_video", "file::info::kbps_avg_data",
    "file::info::buffer_video", "file::info::buffer_audio",   "file::info::cc_type",        "file::buffer.audio",
    "file::buffer.video",       "file::buffer.data",          "file::buffer.sub",           "file::buffer.frames",
    "file::ts_program",
};
constexpr PropsRoute kFileRoutes[] = {
    {kPreviewValues, Value, Preview},
    {kReaderValues, Value, Reader, Length("file::")},
    {kReaderStatistics, Start, Reader, Length("file::")},
    {kReaderDecoder, Start, Reader, Length("file::ffm")},
    {kPreview, Space, Preview, Length("preview::")},
};

constexpr Names kInnerOptions = {"loop",         "maintain_ar",     "forward",    "full_screen",
                                 "preview.type", "preview.show_cc", "active_frc", "deinterlace"};
constexpr Names kInnerNodes = {"device", "object", "file", "audio", "cs", "stat"};
constexpr PropsRoute kItemRoutes[] = {
    {kInnerOptions, Word, Inner},
    {kInnerNodes, SpaceNotGet, Inner},
};

constexpr Names kCurrent = {"current::"}, kObjectCurrent = {"object::current::"};
constexpr Names kNext = {"next::"}, kObjectNext = {"object::next::"};
constexpr Names kBackground = {"background::"}, kObjectBackground = {"object::background::"};
constexpr PropsRoute kPlaylistRoutes[] = {
    {kPreviewValues, Value, Preview},
    {kPreview, Space, Preview, Length("preview::")},
    {kCurrent, Start, CurrentItem, Length(kCurrent[0])},
    {kObjectCurrent, Start, CurrentItem, Length(kObjectCurrent[0])},
    {kNext, Start, NextItem, Length(kNext[0])},
    {kObjectNext, Start, NextItem, Length(kObjectNext[0])},
    {kBackground, Start, BackgroundItem, Length(kBackground[0])},
    {kObjectBackground, Start, BackgroundItem, Length(kObjectBackground[0])},
};

bool Matches(PropsRoute::Match match, std::string_view name, std::string_view word, PropsCall call) {
    std::string_view rest;
    if (!StartsWithNoCase(name, word, &rest)) return false;
    switch (match) {
        case Word:
            return rest.empty();
        case Start:
            return true;
        case Space:
            return rest.empty() || rest.starts_with("::");
        case SpaceNotGet:
            return rest.empty() ? call != PropsCall::Get : rest.starts_with("::");
        case Value:
            break;
    }
    return false;
}

}    // namespace

const std::span<const std::string_view> kPreviewOptions = kPreviewValues;
const PropsRouting kFileProps{kFileRoutes, true};
const PropsRouting kItemProps{kItemRoutes};
const PropsRouting kPlaylistProps{kPlaylistRoutes};
const PropsRoute kProcessProps{kProcess, SpaceNotGet, Process, Length("runtime::")};

bool MatchPropsRoute(const PropsRoute& route, std::string* name, PropsCall call) {
    auto matches = [&](std::string_view word) { return Matches(route.match, *name, word, call); };
    if (std::none_of(route.names.begin(), route.names.end(), matches)) return false;
    name->erase(0, route.cut);
    return true;
}

bool MatchPropsValue(const PropsRoute& route, std::string* name) {
    if (route.match != Value) return false;
    if (std::find(route.names.begin(), route.names.end(), *name) == route.names.end()) return false;
    name->erase(0, route.cut);
    return true;
}

}    // namespace nolvaret
