/*
 * Keeps a reader's options as attributes below one node of a property tree and moves them in and
 * out as texts. ForEach pairs every handle with its declared option; the constructor binds through
 * it, Replace writes through it and ToList collects through it, so an option missing there would
 * be neither bound, reset nor passed on. Names given with a leading "::" are kept apart, as
 * attributes of an "ffmpeg" child.
 */
#include "family/decoder/ReaderOptions.h"

#include "foundation/TextLists.h"
#include "foundation/ValueText.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using namespace target_options;

namespace {

// A path that begins with "::" leads to a child without a name, which no XML can show.
constexpr XMLParse::PathSegment kNameless{""}, kFFmpegNode{"ffmpeg"};

}    // namespace

ReaderOptions::ReaderOptions(PropertyTree& tree) : root_(tree.GetPropsNode()) {
    ForEach([&](auto& handle, const auto& option) { handle.Bind(tree, option); });
}

template <class Use>
void ReaderOptions::ForEach(Use&& use) {
    use(audioTrack, kAudioTrack);
    use(videoTrack, kVideoTrack);
    use(program, kProgram);
    use(subtitleTrack, kSubtitleTrack);
    use(externalAudio, kExternalAudio);
    use(externalAudioOffset, kExternalAudioOffset);
    use(externalAudioTrack, kExternalAudioTrack);
    use(rightEye, kRightEye);
    use(captionFile, kCaptionFile);
    use(openFileWait, kOpenFileWait);
    use(openUrlWait, kOpenUrlWait);
    use(readFileWait, kReadFileWait);
    use(readUrlWait, kReadUrlWait);
    use(grabWait, kGrabWait);
    use(fileBufferMin, kFileBufferMin);
    use(fileBufferMax, kFileBufferMax);
    use(netBufferMin, kNetBufferMin);
    use(netBufferMax, kNetBufferMax);
    use(netRateControl, kNetRateControl);
    use(maxForwardRate, kMaxForwardRate);
    use(mpegTimecode, kMpegTimecode);
    use(bytesSeek, kBytesSeek);
    use(ownStillDuration, kOwnStillDuration);
    use(stillDuration, kStillDuration);
}

void ReaderOptions::Replace(std::string_view attributeList) {
    XMLParse::XMLNodePtr given = XMLParse::CreateNode("options");
    // With paths allowed, "::x=1" becomes the attribute x of a nameless child, which is looked up
    // further down.
    ParseAttributes(given, attributeList, {.paths = true});
    ForEach([&](auto&, const auto& option) {
        std::string text;
        if (given->GetAttribute(option.path, &text))
            SetNodeAttribute(root_, option.path, text, true);
        else
            SetNodeAttribute(root_, option.path, option.declared, true);
    });
    // The old child goes first, or names that the new list lacks would stay set.
    RemoveNode(root_, kFFmpegNode.name);
    if (XMLParse::XMLNodePtr theirs = given->FindChild(kNameless)) {
        XMLParse::XMLNodePtr ours = root_->FindChild(kFFmpegNode, true);
        for (auto& [name, value] : theirs->GetAttributes()) ours->SetAttributeT(name, value);
    }
}

ReaderOptions::List ReaderOptions::ToList() {
    List list{{}, FFmpegOptions()};
    ForEach([&](auto&, const auto& option) {
        // An option without an attribute is left out, not listed with its default.
        if (std::string text; root_->GetAttribute(option.path, &text)) list.own.emplace_back(option.path, text);
    });
    return list;
}

void ReaderOptions::FromList(const List& list) {
    // Unlike Replace this only lays values over the present ones: what the list lacks keeps its
    // value.
    for (const auto& [path, text] : list.own) SetNodeAttribute(root_, path, text, true);
    for (const auto& [name, text] : list.ffmpeg) root_->FindChild(kFFmpegNode, true)->SetAttributeT(name, text);
}

std::u16string ReaderOptions::PathOf(const char16_t* name) {
    std::u16string path(name ? name : u"");
    // "::x" turns into "ffmpeg::x", other names stay as they are, and null gives an empty path.
    return path.starts_with(u"::") ? u"ffmpeg" + path : path;
}

std::vector<std::pair<std::string, std::string>> ReaderOptions::FFmpegOptions() const {
    XMLParse::XMLNodePtr node = root_->FindChild(kFFmpegNode);
    return node ? node->GetAttributes() : std::vector<std::pair<std::string, std::string>>();
}

double ReaderOptions::StillDuration() const {
    const double own = ownStillDuration.Get();
    // An own duration of 0 or less counts as unset: 0 and 5 give 5, but 2 and 5 give 2.
    return own > 0 ? own : stillDuration.Get();
}

double ReaderOptions::GrabWait() const {
    const double wait = ParseDouble(grabWait.Get());
    // A wait of "0" or "-1" would leave no time at all, so the declared default replaces it.
    return wait > 0 ? wait : ParseDouble(kGrabWait.declared);
}

std::vector<int> ParseTracks(const std::string& list) { return ParseIntList(list.empty() ? "0" : list, nullptr, true); }

}    // namespace nolvaret
