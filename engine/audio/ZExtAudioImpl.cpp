/*
 * Runs one recorder for each option that names a sound device, and mixes what they record into
 * passing frames. Start and Stop build a new map of sources under `changeLock_` and publish it as
 * a whole; published maps are never changed. A frame takes its own reference to the current map
 * under `lock_`, so it can finish with sources that are being replaced.
 */
#include "audio/ZExtAudioImpl.h"

#include "audio/InsertedAudio.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextLists.h"
#include "foundation/TextTools.h"
#include "proptree/Option.h"
#include "proptree/Schema.h"

namespace nolvaret {
namespace {

constexpr std::string_view kNode = "object", kOption = "external_audio";
constexpr int kMostSources = 32;

}    // namespace

struct ZExtAudioImpl::Source {
    Source(PropertyTree& tree, const std::string& option, std::string name)
        : device(std::move(name)),
          master(tree, Undeclared<int32_t>{option + ".master", -1}, kNode),
          channels(tree, Undeclared<std::string>{option + ".insert_to_channels"}, kNode) {}

    HRESULT Insert(IZFFrame* frame, const std::function<bool()>& giveUp) {
        // The list is parsed again only after the option has changed, not for each frame.
        if (channels.Changed(channelsSeen)) positions = ParseIntList(channels.Get());
        return InsertAudio(inserter, frame, {positions, master.Get()}, clock, giveUp);
    }

    const std::string device;
    ZAudioInserter inserter;

    // Of the thread that delivers
    Bound<int32_t> master;
    Bound<std::string> channels;
    uint64_t channelsSeen = 0;
    std::vector<int> positions;
    ZAudioCalc clock;
};

ZExtAudioImpl::ZExtAudioImpl(PropertyTree& tree) : tree_(tree) {
    if (IsEnabled()) ListDevices();
}

// Defined here because Source is complete only in this file. Recorders that are still open stop in
// their own destructors.
ZExtAudioImpl::~ZExtAudioImpl() = default;

bool ZExtAudioImpl::IsEnabled() const { return tree_.Get("object::external_audio.enabled", false); }

// As the choices of the option, once.
void ZExtAudioImpl::ListDevices() {
    const XMLParse::XMLNodePtr options = tree_.GetPropsNode(kNode);
    if (GetAttributeInfoNode(options, kOption)) return;
    const std::vector<std::string> devices = EnumAudioDevices();
    std::vector<std::string_view> names(devices.begin(), devices.end());
    if (names.size() == 1) names.emplace_back();    // choices without a separator are split at their blanks
    DescribeOption(options, kOption, names);
}

void ZExtAudioImpl::OnPropsSet(std::string_view path, bool isPlaying) {
    // The prefix covers the switch, the numbered options and their sub-options alike.
    if (!StartsWithNoCase(path, "object::external_audio")) return;
    if (!IsEnabled()) return Stop();
    ListDevices();
    if (isPlaying) Start();
}

void ZExtAudioImpl::Start() {
    Hold hold(changeLock_);
    if (!IsEnabled()) return;
    const XMLParse::XMLNodePtr options = tree_.GetPropsNode(kNode);
    Sources sources;
    // A source whose option still names the same device is carried over and records on without a
    // gap; it isn't started again.
    if (const auto running = Running())
        for (const auto& [option, source] : *running)
            if (GetNodeAttribute(options, option, "") == source->device) sources.emplace(option, source);
    Publish(sources);    // first: another option may name a device that is closed here

    for (int index = 0; index < kMostSources; ++index) {
        const std::string option = FormatIndexedName(kOption, index, '.');
        const std::string device = GetNodeAttribute(options, option, "");
        if (device.empty() || IsAbsolutePathOrUrl(device) || sources.contains(option)) continue;
        auto source = std::make_shared<Source>(tree_, option, device);
        // A device that fails to open is left out of the map, so the next Start tries it again.
        if (SUCCEEDED(source->inserter.Start(device, nullptr, options))) sources.emplace(option, std::move(source));
    }
    Publish(std::move(sources));
}

void ZExtAudioImpl::Stop() {
    Hold hold(changeLock_);
    Publish({});
}

std::shared_ptr<const ZExtAudioImpl::Sources> ZExtAudioImpl::Running() const {
    Hold hold(lock_);
    return sources_;
}

// Stops those that are left out, which also ends the wait of a frame that still has them.
void ZExtAudioImpl::Publish(Sources sources) {
    // An empty map is published as null, which lets MixInsertedAudio return without cloning the
    // frame.
    const auto next = sources.empty() ? nullptr : std::make_shared<const Sources>(std::move(sources));
    Hold hold(lock_);
    const auto before = std::exchange(sources_, next);
    // Stop waits for a capture thread, and frames that ask for the map must not wait along with
    // it. `before` keeps the sources alive meanwhile.
    hold.unlock();
    if (!before) return;
    // Only option names are compared. An option with a new device must therefore be missing from
    // one published map before its new source appears, as the two calls in Start ensure; otherwise
    // the old recorder would not be stopped here.
    for (const auto& [option, source] : *before)
        if (!next || !next->contains(option)) source->inserter.Stop();
}

HRESULT ZExtAudioImpl::MixInsertedAudio(ComPtr<IZFFrame_I>* frame, const std::function<bool()>& giveUp) {
    const auto sources = Running();
    if (!sources) return S_FALSE;
    return ComCall([&] {
        ComPtr<IZFFrame> clone;
        // Sound goes into the clone, and the caller's pointer changes only at the end, so a failed
        // clone leaves the frame as it was.
        if (HRESULT hr = CloneFrame(frame->Get(), clone.Put(), eZFC_Reference); FAILED(hr)) return hr;
        for (const auto& [option, source] : *sources) source->Insert(clone.Get(), giveUp);    // silent if it fails
        *frame = clone.As<IZFFrame_I>();
        return S_OK;
    });
}

}    // namespace nolvaret
