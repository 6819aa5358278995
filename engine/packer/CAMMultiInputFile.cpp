/*
 * Keeps the source channels by id and lays their sound side by side in one interleaved block.
 * PlanJoin chooses the common format and each channel's share of it; AudioJoin then reads every
 * planned channel in that format and copies its samples into place. The list is guarded by lock_,
 * but most work is done on a snapshot of it, so the lock isn't held while a channel waits for
 * sound.
 */
#include "packer/CAMMultiInputFile.h"

#include <algorithm>
#include <cstring>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

using Channels = std::vector<CAMMultiInputFile::Channel>;

// Channels that have sound, and what their joined sound looks like.
struct JoinPlan {
    struct Part {
        // Not an owner: the list that PlanJoin was given must outlive the plan's use.
        CCoAMInputFile* channel;
        int channels;
    };
    std::vector<Part> parts;
    Z_AUD_PROPS format{};
};

// From the narrowest to the widest.
int WidthRank(int32_t bits) {
    // The place in the table is the rank, so -32 beats 32. A width that isn't listed gets 6 and
    // beats them all.
    static constexpr int32_t kWidths[] = {0, 16, 20, 24, 32, -32};
    return static_cast<int>(std::find(std::begin(kWidths), std::end(kWidths), bits) - std::begin(kWidths));
}

JoinPlan PlanJoin(const Channels& channels) {
    JoinPlan plan;
    Z_AUD_PROPS& all = plan.format;
    uint32_t ends = 0;    // bit c: channel c is the last of its source
    for (const CAMMultiInputFile::Channel& channel : channels) {
        Z_AUD_PROPS format = channel->Format();
        // With 30 channels taken and a limit of 32, a source of 8 gives its first 2. A source with
        // no channels yet is left out.
        int taken = std::min(format.nChannels, kMaxAudioChannels - all.nChannels);
        if (taken <= 0) continue;
        plan.parts.push_back({channel.get(), taken});
        all.nChannels += taken;
        all.nSamplesPerSec = std::max(all.nSamplesPerSec, format.nSamplesPerSec);
        if (WidthRank(format.nBitsPerSample) > WidthRank(all.nBitsPerSample))
            all.nBitsPerSample = format.nBitsPerSample;
        ends |= 1u << (all.nChannels - 1);
    }
    // A single channel belongs to the track before it.
    for (int bit = 0; bit < 31; ++bit)
        if ((ends >> bit & 3) == 3) ends &= ~(1u << bit);
    // Sources of 1, 1 and 2 channels set bits 0, 1 and 3. Bit 0 goes because bit 1 follows it,
    // which leaves two tracks of two channels.
    all.nTrackSplitBits = static_cast<int32_t>(ends);
    return plan;
}

}    // namespace

int CAMMultiInputFile::GetCount() const {
    Hold hold(lock_);
    return static_cast<int>(channels_.size());
}

Channels CAMMultiInputFile::Snapshot() const {
    Hold hold(lock_);
    return channels_;
}

CAMMultiInputFile::Channel CAMMultiInputFile::Find(std::u16string_view id) const {
    Hold hold(lock_);
    for (const Channel& channel : channels_)
        if (channel->Id() == id) return channel;
    return nullptr;
}

CAMMultiInputFile::Channel CAMMultiInputFile::GetOrAdd(std::u16string_view id) {
    if (Channel channel = Find(id)) return channel;
    auto fresh = std::make_shared<CCoAMInputFile>(id);
    Hold hold(lock_);
    // Another thread may have added the same id since Find, so it is looked for again under the
    // lock. An id thus occurs only once.
    for (const Channel& channel : channels_)
        if (channel->Id() == id) return channel;
    channels_.push_back(fresh);
    return fresh;
}

void CAMMultiInputFile::Clear() {
    // Takes the channels out under the lock and flushes them after it, so no Flush runs with lock_
    // held. Whoever still holds a channel keeps it alive.
    Channels removed;
    {
        Hold hold(lock_);
        std::swap(removed, channels_);
    }
    for (const Channel& channel : removed) channel->Flush(true);
}

void CAMMultiInputFile::FlushAll(bool begin) {
    for (const Channel& channel : Snapshot()) channel->Flush(begin);
}

void CAMMultiInputFile::WakeAll() {
    for (const Channel& channel : Snapshot()) channel->Wake();
}

Z_AUD_PROPS CAMMultiInputFile::JoinedFormat() const { return PlanJoin(Snapshot()).format; }

HRESULT CAMMultiInputFile::AudioJoin(const Request& request, Sound* sound) {
    // Keeps the channels alive for the plan's plain pointers, even if Clear runs meanwhile.
    Channels channels = Snapshot();
    JoinPlan plan = PlanJoin(channels);
    if (plan.parts.empty()) return PACKER_E_NO_CHANNEL;
    const Z_AUD_PROPS& format = plan.format;
    // A copy, stored back only on success. A failed call can be repeated for the same span without
    // the count having moved on.
    SampleCount count = count_;
    size_t samples = count.Next(request.span, format.nSamplesPerSec);
    if (samples == 0) return E_INVALIDARG;

    // For 16-bit stereo and mono the width is 2 and a block 6 bytes; the mono sample goes to
    // offset 4 of each block.
    size_t width = static_cast<size_t>(AudioBytesPerSample(format.nBitsPerSample)), block = width * format.nChannels;
    joined_.resize(samples * block);
    bool single = plan.parts.size() == 1;
    size_t offset = 0;
    for (const JoinPlan::Part& part : plan.parts) {
        CCoAMInputFile::Sound from;
        HRESULT hr = part.channel->AudioReadAt(
            {request.span, format, samples, request.maxWait, request.fill && single, request.aborted}, &from);
        // Only the first channel's failure, or an abort, ends the call. Any other channel that
        // fails is filled with zeros, which is why fill is passed on for a single one alone.
        if (FAILED(hr) && &part == &plan.parts.front()) return hr;
        if (hr == E_ABORT) return hr;
        // bytes is what the plan takes of each sample block, step what the channel delivers; step
        // is the larger one if the limit cut the channel short.
        size_t bytes = width * part.channels, step = width * from.channels;
        // The channel may have got another format since we looked.
        const uint8_t* data = SUCCEEDED(hr) && from.channels >= part.channels ? from.data : nullptr;
        for (size_t i = 0; i < samples; ++i) {
            uint8_t* to = joined_.data() + i * block + offset;
            if (data)
                std::memcpy(to, data + i * step, bytes);
            else
                std::memset(to, 0, bytes);
        }
        offset += bytes;
    }
    count_ = count;
    *sound = {format, joined_.data(), joined_.size()};
    // A lone channel is one track, so there is nothing to split.
    if (single) sound->format.nTrackSplitBits = 0;
    return S_OK;
}

}    // namespace nolvaret
