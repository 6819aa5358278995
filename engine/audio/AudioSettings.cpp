/*
 * Writes an object's audio settings into a document node and reads them back. The levels for all
 * tracks and those of each track share one form, a list of gains and one of mutes. Several values
 * that say nothing are left out, and reading puts the default in their place; a node may be saved
 * into again, so old attributes and track nodes are removed where they could linger.
 */
#include "audio/AudioSettings.h"

#include <algorithm>
#include <bit>

#include "audio/TrackSplit.h"
#include "formats/FormatNodes.h"
#include "foundation/TextLists.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

// Those of so many channels, and of others that a client has set.
size_t CountPlaces(const TrackLevels& levels, size_t channels) {
    // Counts down from the last place that differs from 0 dB and unmuted, but not below the
    // channels. Two channels and a gain at place 5 give 6; no channels and nothing set give 0.
    size_t count = kMaxAudioChannels;
    while (count > channels && levels.gainsDb[count - 1] == 0 && !levels.mutes[count - 1]) --count;
    return count;
}

void SaveLevels(const XMLNodePtr& node, const TrackLevels& levels, size_t places) {
    // Both lists get the same length, so a place has the same position in each.
    SetNodeAttribute(node, "gain", FormatDoubleList(std::span(levels.gainsDb).first(places)));
    SetNodeAttribute(node, "mute", FormatIntList(std::vector<int>(levels.mutes.data(), levels.mutes.data() + places)));
}

void SaveToNode(const XMLNodePtr& node, const TrackSettings& track) {
    SetNodeAttribute(node, "source_index", track.number);
    // A mode outside the table is left out, as it has no name to index.
    if (size_t(track.mode) < std::size(kTrackModeNames)) SetNodeAttribute(node, "mode", kTrackModeNames[track.mode]);
    if (track.IsAdded()) {
        SetNodeAttribute(node, "add-to", track.addToTrack);
        SetNodeAttribute(node, "add-gain", track.addGainDb);
    }
    if (track.isVirtual) {
        SetNodeAttribute(node, "virtual_track_source", track.sourceTrack);
        // Written even when the list is empty: that the attribute is there marks a track as
        // virtual when it is read.
        SetNodeAttribute(node, "virtual_track_channels", FormatIntList(track.virtualChannels));
    }
    SetNodeAttribute(node, "input_channels", FormatIntList(track.inputs));
    SaveLevels(node, track, CountPlaces(track, track.inputs.size()));
    // Left out, it is read as 0, which means as many channels as the track takes.
    if (track.outputChannels >= 1) SetNodeAttribute(node, "channels", track.outputChannels);
    SetNodeAttribute(node, "output_channels", FormatIntList(track.order));
    SetNodeAttribute(node, "desc", track.description);
}

std::vector<int> ReadChannels(const XMLNodePtr& node, std::string_view name, bool* found = nullptr) {
    std::vector<int> channels = ParseIntList(GetNodeAttribute(node, name, "", found));
    // Bounds what a document can ask for, however long its list is.
    channels.resize(std::min<size_t>(channels.size(), kMaxAudioChannels));
    return channels;
}

void LoadLevels(const XMLNodePtr& node, TrackLevels* levels) {
    const std::vector<double> gains = ParseDoubleList(GetNodeAttribute(node, "gain", ""));
    const std::vector<int> mutes = ReadChannels(node, "mute");
    for (size_t place = 0; place < kMaxAudioChannels; ++place) {
        // A gain that isn't listed keeps its value, while a mute that isn't listed is switched
        // off.
        if (place < gains.size()) levels->gainsDb[place] = gains[place];
        levels->mutes[place] = place < mutes.size() && mutes[place] > 0;
    }
}

TrackSettings LoadFromNode(const XMLNodePtr& node, int index) {
    TrackSettings track;
    // The index only serves the default name; the track's number comes from source_index.
    track.description = GetNodeAttribute(node, "desc", "Track " + std::to_string(index));
    track.number = GetNodeAttribute(node, "source_index", 0);
    track.mode = PropsGetEnum(node, "mode", kTrackModeNames, eZAT_Enabled);
    track.addToTrack = GetNodeAttribute(node, "add-to", -1);
    track.addGainDb = GetNodeAttribute(node, "add-gain", 0.0);
    // Sets isVirtual, which the next line depends on.
    track.virtualChannels = ReadChannels(node, "virtual_track_channels", &track.isVirtual);
    if (track.isVirtual) track.sourceTrack = GetNodeAttribute(node, "virtual_track_source", 0);
    track.inputs = ReadChannels(node, "input_channels");
    track.outputChannels = std::clamp(GetNodeAttribute(node, "channels", 0), 0, kMaxAudioChannels);
    // Not cut to a limit like the other lists; AudioTrack::SetOutputChannels later drops repeats
    // and numbers that can't be channels.
    track.order = ParseIntList(GetNodeAttribute(node, "output_channels", ""));
    LoadLevels(node, &track);
    return track;
}

}    // namespace

void AudioSettingsToNode(const XMLNodePtr& node, const AudioSettings& settings) {
    const Z_AUD_PROPS& input = settings.input;
    AudioPropsToNode(node, &input);
    if (settings.channelsPerTrack != 0)
        SetNodeAttribute(node, "channels_per_track", settings.channelsPerTrack);
    else
        node->RemoveAttribute("channels_per_track");
    SetNodeAttribute(node, "track_split", SplitBitsToText(uint32_t(input.nTrackSplitBits), input.nChannels));
    // The text reaches up to the highest bit that is set: binary 100 gives a width of 3.
    if (const uint32_t own = settings.ownSplit; own != 0)
        SetNodeAttribute(node, "own_split", SplitBitsToText(own, std::bit_width(own)));
    else
        node->RemoveAttribute("own_split");
    // SaveLevels doesn't run when no level is set, so the old lists have to go first.
    node->RemoveAttributes({"gain", "mute"});
    if (const size_t places = CountPlaces(settings.forAll, 0)) SaveLevels(node, settings.forAll, places);
    // The tracks are appended below; without this, each save would add them once more.
    node->RemoveNodes({"track"});
    for (const TrackSettings& track : settings.tracks) SaveToNode(XMLParse::AddNode(node, "track"), track);
}

AudioSettings AudioSettingsFromNode(const XMLNodePtr& node) {
    AudioSettings settings;
    AudioPropsFromNode(node, &settings.input);
    settings.input.nTrackSplitBits = int32_t(ParseTrackSplit(GetNodeAttribute(node, "track_split", "")));
    // -1 is a value of its own here, so the lower limit isn't 0.
    settings.channelsPerTrack = std::clamp(GetNodeAttribute(node, "channels_per_track", 0), -1, kMaxAudioChannels);
    settings.ownSplit = ParseTrackSplit(GetNodeAttribute(node, "own_split", ""));
    LoadLevels(node, &settings.forAll);
    int index = 0;
    for (const XMLNodePtr& child : node->GetChildren()) {
        // Text between the nodes takes no index.
        if (child->IsText()) continue;
        TrackSettings track = LoadFromNode(child, index++);
        // A track with a negative number is dropped but has used its index, so the default names
        // after it skip one.
        if (track.number >= 0) settings.tracks.push_back(std::move(track));
    }
    return settings;
}

}    // namespace nolvaret
