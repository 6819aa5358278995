/*
 * Makes room for a device's channels in a frame and has the inserter fill them. InsertAudio reads
 * the frame's format, builds a map that tells for each new channel which old one it takes, and
 * applies it, or allocates silence when the frame has no sound yet. Only then does it fetch the
 * plane pointers, since the positions count in the new layout, and hand them to
 * ZAudioInserter::Take. ZFAudioChannelsUpdate closes the sequence.
 */
#include "audio/InsertedAudio.h"

#include <nolvaret/Enums.h>
#include <nolvaret/Text.h>

#include <algorithm>
#include <numeric>
#include <set>

#include "audio/TrackSplit.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "foundation/RefTime.h"
#include "foundation/TextLists.h"

namespace nolvaret {
namespace {

constexpr int kUsualChannels = 16;            // most outputs carry no more, so by default the device's stay among them
constexpr int kSilent = kMaxAudioChannels;    // in a channel map: no frame has this one
constexpr int64_t kUsualDuration = 333667, kMaxGap = 10 * kMillisecond;
constexpr std::chrono::milliseconds kMasterWait{300};

// Keeps order and duplicates, since planes are later matched to positions by index.
std::vector<int> UsablePositions(std::span<const int> given) {
    std::vector<int> positions;
    for (int position : given)
        if (position >= 0 && position < kMaxAudioChannels && positions.size() < kMaxAudioChannels)
            positions.push_back(position);
    return positions;
}

// With 2 channels to insert, 8 own ones give positions 8 and 9, while 16 give 14 and 15. The outer
// max keeps a device with more than 16 channels from starting below 0.
std::vector<int> DefaultPositions(int own, int inserted) {
    std::vector<int> positions(size_t(inserted), 0);
    std::iota(positions.begin(), positions.end(), std::max(std::min(own, kUsualChannels - inserted), 0));
    return positions;
}

// For each new channel the old one that it takes. Positions are made in rising order, so that none moves another.
std::vector<int> MakeWay(int own, const std::vector<int>& positions) {
    std::vector<int> map(size_t(own), 0);
    std::iota(map.begin(), map.end(), 0);
    for (int position : std::set(positions.begin(), positions.end())) {
        // Pads up to the position first, as an insert past the end would be undefined: 2 own
        // channels and position 5 become 0, 1, three silent ones and the new one.
        map.resize(std::max(map.size(), size_t(position)), kSilent);
        map.insert(map.begin() + position, kSilent);
    }
    return map;
}

// The same for channels that are replaced: the frame's own stay where they are.
std::vector<int> ExtendTo(int own, int highestPosition) {
    // 2 own channels and highest position 3 give 0, 1 and two silent ones. A frame that already
    // has more than 16 keeps them all.
    std::vector<int> map(size_t(std::max(own, std::min(highestPosition + 1, kUsualChannels))), kSilent);
    std::iota(map.begin(), map.begin() + own, 0);
    return map;
}

HRESULT AddSilence(IZFFrame* frame, const Z_AV_PROPS& props, const Z_TIME& time, ZAudioCalc& clock, int32_t* samples) {
    // A time span of a millisecond or less counts as none; the frame rate then decides.
    if (time.rtEndTime - time.rtStartTime > kMillisecond) {
        clock.BytesForFrame(&props.audProps, time, samples, kMaxGap);
    } else if (props.vidProps.dblRate > 0) {
        int64_t duration = FpsToFrameDuration(props.vidProps.dblRate, kUsualDuration);
        clock.BytesForDuration(&props.audProps, SnapFrameDuration(&duration), samples);
    } else {
        return E_INVALIDARG;
    }
    return frame->ZFAudioAlloc(&props.audProps, *samples);
}

std::chrono::microseconds MaxWait(const Z_AV_PROPS& props, int32_t master) {
    if (master >= 1 || (master < 0 && !props.bLocked)) return kMasterWait;
    const int64_t quarter = FpsToFrameDuration(props.vidProps.dblRate, kUsualDuration) / 4;
    return std::chrono::duration_cast<std::chrono::microseconds>(ToDuration(quarter));
}

}    // namespace

HRESULT InsertAudio(ZAudioInserter& inserter, IZFFrame* frame, const InsertOptions& options, ZAudioCalc& clock,
                    const std::function<bool()>& giveUp) {
    Z_AV_PROPS props{};
    Z_TIME time{};
    int32_t samples = 0;
    if (HRESULT hr = frame->ZFAVPropsGet(&props, &samples); FAILED(hr)) return hr;
    if (HRESULT hr = frame->ZFTimeGet(&time); FAILED(hr)) return hr;

    Z_AUD_PROPS& format = props.audProps;
    const Z_AUD_PROPS device = inserter.DeviceFormat();
    const int own = AudioPropsIsValid(&format) ? format.nChannels : 0;
    if (own == 0) format = device;
    const Z_AUD_PROPS working{device.nChannels, format.nSamplesPerSec, format.nBitsPerSample, 0};

    std::vector<int> positions = UsablePositions(options.positions);
    // Without a usable position nothing can be replaced, so the channels are inserted even if
    // `insert` is false.
    const bool replaces = !options.insert && own > 0 && !positions.empty();
    if (positions.empty()) positions = DefaultPositions(own, device.nChannels);
    std::vector<int> map = replaces ? ExtendTo(own, std::ranges::max(positions)) : MakeWay(own, positions);
    uint32_t split = uint32_t(format.nTrackSplitBits) | SplitBitAfter(own);
    // Making way can push a full frame past the limit: 32 own channels and 2 more lose the last 2,
    // and the split bits shift once for each.
    for (; map.size() > kMaxAudioChannels; map.pop_back()) split <<= 1;
    format.nChannels = int32_t(map.size());
    format.nTrackSplitBits = int32_t(split | SplitBitAfter(format.nChannels));

    HRESULT hr = own > 0 && samples > 0 ? frame->ZFAVPropsSet(&props, ToUtf16(FormatIntList(map)).c_str())
                                        : AddSilence(frame, props, time, clock, &samples);
    if (FAILED(hr) || samples == 0) return hr;
    std::vector<uint8_t*> planes(positions.size());
    for (size_t i = 0; i < planes.size(); ++i) {
        // Such a plane stays null, as for position 20 when a replacing frame grew to 16 channels
        // only.
        if (positions[i] >= format.nChannels) continue;
        if (hr = frame->ZFAudioChannelGetBytes(positions[i], nullptr, &planes[i]); FAILED(hr)) return hr;
    }

    const bool isBreak = StartsStretch(time.eFFlags);
    hr = inserter.Take({working, samples, planes, isBreak, MaxWait(props, options.master), giveUp});
    // Runs after a failed Take too, whose error then wins over this result.
    const HRESULT updated = frame->ZFAudioChannelsUpdate();
    return FAILED(hr) ? hr : updated;
}

}    // namespace nolvaret
