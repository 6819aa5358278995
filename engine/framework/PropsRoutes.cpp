/*
 * Holds the tables that say which property names of files, playlist items and playlists go to
 * another object, and the test that applies one route to a name. A route that matches also cuts
 * the name down to what the other object calls it. Live values are separate tables: those names
 * stay with the player, and only their values come from the peer.
 */
#include "framework/PropsRoutes.h"

#include <algorithm>

#include "foundation/TextTools.h"
#include "framework/PreviewOptions.h"

namespace nolvaret {
namespace {

using NameTable = std::string_view[];
using enum PropsRoute::Match;
using enum PropsPeer;
using namespace preview_options;

// Takes the cut from the prefix itself, so the number can't disagree with the text.
constexpr size_t Length(std::string_view text) { return text.size(); }

constexpr NameTable kProcess = {"runtime"};
constexpr NameTable kPreview = {"preview"};
constexpr NameTable kPreviewValues = {
    "preview.external_process", kType.path,        kShowCaptions.path,  kMaintainAspect.path,   "full_screen",
    "direct3d.pixel_format",    kDeinterlace.path, kDropFrames.path,    "preview.skip_fields",  kPull.path,
    "preview.downscale",        kCrop.path,        kAudioChannels.path, "preview.audio_gain",   kSoundBufferMs.path,
    "video_renderer",           kSoundDevice.path, kSoundDeviceList,    "audio_renderer.reset", "preview.zserver_pid",
    "preview.background",
};

constexpr NameTable kReaderStatistics = {"file::stat"};
constexpr NameTable kReaderDecoder = {"file::ffm"};
constexpr NameTable kReaderValues = {
    "file::info::kbps_avg",       "file::info::kbps_avg_audio",
    "file::info::kbps_avg_video", "file::info::kbps_avg_data",
    "file::info::buffer_video",   "file::info::buffer_audio",
    "file::info::cc_type",        "file::buffer.audio",
    "file::buffer.video",         "file::buffer.data",
    "file::buffer.sub",           "file::buffer.frames",
    "file::ts_program",           "file::info::audio_tracks",
    "file::info::video_tracks",   "file::info::subtitle_tracks",
};
// A reader's value loses 6 characters: "file::info::cc_type" becomes "info::cc_type".
constexpr LiveValues kFileValues[] = {{kPreviewValues, Preview}, {kReaderValues, Reader, Length("file::")}};
// The cuts differ: "file::stat" reaches the reader as "stat", but "file::ffm" loses all 9
// characters. "preview.type" doesn't take the preview's route, because Space wants "::" or nothing
// after the word.
constexpr PropsRoute kFileRoutes[] = {
    {kReaderStatistics, Start, Reader, Length("file::")},
    {kReaderDecoder, Start, Reader, Length("file::ffm")},
    {kPreview, Space, Preview, Length("preview::")},
};

constexpr NameTable kInnerOptions = {"loop",     kMaintainAspect.path, "forward",    "full_screen",
                                     kType.path, kShowCaptions.path,   "active_frc", kDeinterlace.path};
constexpr NameTable kInnerNodes = {"device", "object", "file", "audio", "cs", "stat"};
// Without a cut the inner object sees the full name. A Set of "file" goes to it, a Get of "file"
// stays here first, and "file::x" goes there for either.
constexpr PropsRoute kItemRoutes[] = {
    {kInnerOptions, Word, Inner},
    {kInnerNodes, SpaceNotGet, Inner},
};

// Each spelling has a table of its own because a route has a single cut: 9 characters for
// "current::x" and 17 for "object::current::x", both giving "x".
constexpr NameTable kCurrent = {"current::"}, kObjectCurrent = {"object::current::"};
constexpr NameTable kNext = {"next::"}, kObjectNext = {"object::next::"};
constexpr NameTable kBackground = {"background::"}, kObjectBackground = {"object::background::"};
constexpr LiveValues kPlaylistValues[] = {{kPreviewValues, Preview}};
constexpr PropsRoute kPlaylistRoutes[] = {
    {kPreview, Space, Preview, Length("preview::")},
    {kCurrent, Start, CurrentItem, Length(kCurrent[0])},
    {kObjectCurrent, Start, CurrentItem, Length(kObjectCurrent[0])},
    {kNext, Start, NextItem, Length(kNext[0])},
    {kObjectNext, Start, NextItem, Length(kObjectNext[0])},
    {kBackground, Start, BackgroundItem, Length(kBackground[0])},
    {kObjectBackground, Start, BackgroundItem, Length(kObjectBackground[0])},
};

// What follows the word decides: for "loop::x" the rest is "::x", which Word refuses and Start
// accepts.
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
    }
    return false;
}

}    // namespace

// The same table as in the live values, so an option added there is also kept for the preview.
const std::span<const std::string_view> kPreviewOptions = kPreviewValues;
const PropsRouting kFileProps{kFileRoutes, kFileValues, true};
const PropsRouting kItemProps{kItemRoutes};
const PropsRouting kPlaylistProps{kPlaylistRoutes, kPlaylistValues};
const PropsRoute kProcessProps{kProcess, SpaceNotGet, Process, Length("runtime::")};

// Changes `name` only on a match. The cut is the same whichever of the route's names matched, so
// they have to share what is cut.
bool MatchPropsRoute(const PropsRoute& route, std::string* name, PropsCall call) {
    auto matches = [&](std::string_view word) { return Matches(route.match, *name, word, call); };
    if (std::none_of(route.names.begin(), route.names.end(), matches)) return false;
    // A word shorter than the cut is no error, as erase stops at the end: "preview" with a cut of
    // 9 becomes an empty name.
    name->erase(0, route.cut);
    return true;
}

}    // namespace nolvaret
