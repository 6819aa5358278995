/*
 * Edits the sound of a planar buffer in place and blends seams by short crossfades; DropSound and
 * DelaySound move sound without blending. Functions that lengthen the sound set the new length
 * before ForEachPlane fetches the planes and runs a template on 16-bit or float samples.
 * ExtendSound and SoundEnd::FadeOut go past the end by repeating a period that FindRepeat finds.
 * SoundEnd has a memory: Note gathers the latest sound in last_, and FadeOut draws on it.
 */
#include "audio/Splice.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace nolvaret {
namespace {

constexpr int32_t kFadesPerSecond = 200;    // 5 ms: too long for a click, too short for an echo
constexpr int32_t kNotedFades = 3;          // hold a period of all but the deepest tones

template <class Sample>
void SplicePlane(Sample* plane, int32_t from, int32_t to, int32_t fade) {
    // A copy, because the stretches overlap when from and to are closer than fade, and writing at
    // to would change what is still to be read. The first share is 0, so the new sound at to
    // begins as the sound at from did.
    const std::vector<Sample> unbroken(plane + from, plane + from + fade);
    for (int32_t i = 0; i < fade; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(fade);
        plane[to + i] = static_cast<Sample>(unbroken[i] + (plane[to + i] - unbroken[i]) * share);
    }
}

// Near the end it changes over to the same sound `samples` later.
template <class Sample>
void StretchPlane(Sample* plane, int32_t end, int32_t samples, int32_t fade) {
    // With end 1000, samples 100 and fade 240, `later` holds 660 to 999. Samples 760 to 999 change
    // over to 660 to 899, then 900 to 999 follow from 1000 on, so the sound keeps its ending.
    const int32_t begin = end - fade;
    const std::vector<Sample> later(plane + begin - samples, plane + end);
    for (int32_t i = 0; i < fade; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(fade);
        plane[begin + i] = static_cast<Sample>(plane[begin + i] + (later[i] - plane[begin + i]) * share);
    }
    std::copy(later.begin() + fade, later.end(), plane + end);
}

template <class Work>
void ForEachPlane(ZAudioBuffer2& buffer, Work work) {
    for (int channel = 0; channel < buffer.Format().nChannels; ++channel) {
        uint8_t* plane = buffer.GetChannelPtrAt(channel, 0);
        if (buffer.SampleBytes() == sizeof(int16_t))
            work(reinterpret_cast<int16_t*>(plane));
        else
            work(reinterpret_cast<float*>(plane));
    }
}

template <class Sample>
void FadePlane(Sample* plane, int32_t fade, bool isIn) {
    // In, the factor runs from 0 to (fade - 1) / fade; out, from 1 to 1 / fade. A fade of 0 or
    // less does nothing.
    for (int32_t i = 0; i < fade; ++i)
        plane[i] = static_cast<Sample>(plane[i] * static_cast<float>(isIn ? i : fade - i) / static_cast<float>(fade));
}

template <class Sample>
float FindPeak(const Sample* end, int32_t samples) {
    float peak = 0;
    for (int32_t i = 1; i <= samples; ++i) peak = std::max(peak, std::abs(static_cast<float>(end[-i])));
    return peak;
}

// No tone is that quiet for so long.
template <class Sample>
bool HasJustEnded(const Sample* end, int32_t samples, int32_t compared) {
    // The sound has stopped if its last eighth of a window stays below 1/64 of the peak in two
    // windows. Pure silence gives 0 < 0 and does not count.
    return FindPeak(end, std::min(samples, compared / 8)) * 64 < FindPeak(end, std::min(samples, 2 * compared));
}

// How far back the sound was most like its end: a period, if it has one. 0: silence follows it already, and goes on.
template <class Sample>
int32_t FindRepeat(const Sample* end, int32_t samples, int32_t compared) {
    if (HasJustEnded(end, samples, compared)) return 0;
    int32_t best = std::min(samples, compared);
    float least = std::numeric_limits<float>::max();
    // Both windows must fit: with 720 samples and 120 compared, back runs from 120 to 600. Of
    // equal matches the shortest wins.
    for (int32_t back = compared; back + compared <= samples; ++back) {
        float difference = 0;
        for (int32_t i = 1; i <= compared; ++i)
            difference += std::abs(static_cast<float>(end[-i]) - static_cast<float>(end[-i - back]));
        if (difference >= least) continue;
        least = difference;
        best = back;
    }
    return best;
}

// The last period ends with what came before it, so it can follow itself.
template <class Sample>
void ExtendPlane(Sample* plane, int32_t from, int32_t end, int32_t samples, int32_t fade) {
    const int32_t back = FindRepeat(plane + end, end - from, fade), begin = end - fade;
    if (back == 0) {
        std::fill_n(plane + end, samples, Sample{});
        return;
    }
    for (int32_t i = begin; i < end; ++i) {
        // At the last sample share is 1, so plane[end - 1] equals plane[end - 1 - back], and
        // plane[end - back] can follow it. As back is at least fade, the samples read lie before
        // those being changed.
        const float share = static_cast<float>(i + 1 - begin) / static_cast<float>(fade);
        plane[i] = static_cast<Sample>(plane[i] + (plane[i - back] - plane[i]) * share);
    }
    // Beyond one period this reads what it has just written, so it must run forward.
    for (int32_t i = end; i < end + samples; ++i) plane[i] = plane[i - back];
}

}    // namespace

void SpliceSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    const int32_t fade =
        std::min(buffer.Format().nSamplesPerSec / kFadesPerSecond, buffer.GetLengthSamples() - std::max(from, to));
    if (from == to || fade <= 0) return;
    ForEachPlane(buffer, [=](auto* plane) { SplicePlane(plane, from, to, fade); });
}

void DropSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    to = std::min(to, buffer.GetLengthSamples());
    if (to <= from) return;
    // The sound before from moves up against to, which leaves the surplus at the front for Remove.
    // With 100 and 300, samples 0 to 99 go to 200 to 299. The ranges may overlap, hence backward.
    ForEachPlane(buffer, [=](auto* plane) { std::copy_backward(plane, plane + from, plane + to); });
    buffer.Remove(to - from);
}

void CutSound(ZAudioBuffer2& buffer, int32_t from, int32_t to) {
    if (to <= from) return;
    // Must come first: it blends in the sound at from, which DropSound displaces.
    SpliceSound(buffer, from, to);
    DropSound(buffer, from, to);
}

void DelaySound(ZAudioBuffer2& buffer, int32_t samples) {
    if (samples > 0) buffer.Channels().Remove(-int64_t{samples} * static_cast<int64_t>(buffer.SampleBytes()));
}

bool StretchSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples) {
    // Where room is short the fade shrinks, so that StretchPlane reads nothing before from.
    const int32_t end = buffer.GetLengthSamples(),
                  fade = std::min(buffer.Format().nSamplesPerSec / kFadesPerSecond, end - from - samples);
    if (samples <= 0 || fade <= 0) return false;
    buffer.Channels().SetLength(static_cast<size_t>(end + samples) * buffer.SampleBytes(), -1, false);
    ForEachPlane(buffer, [=](auto* plane) { StretchPlane(plane, end, samples, fade); });
    return true;
}

bool ExtendSound(ZAudioBuffer2& buffer, int32_t from, int32_t samples) {
    const int32_t end = buffer.GetLengthSamples(), fade = buffer.Format().nSamplesPerSec / kFadesPerSecond / 2;
    // FindRepeat needs two windows of fade samples for even one comparison.
    if (samples <= 0 || end - from < 2 * fade) return false;
    buffer.Channels().SetLength(static_cast<size_t>(end + samples) * buffer.SampleBytes(), -1, false);
    ForEachPlane(buffer, [=](auto* plane) { ExtendPlane(plane, from, end, samples, fade); });
    return true;
}

void FadeInSound(ZAudioBuffer2& buffer, int32_t from) {
    const int32_t fade = std::min(buffer.Format().nSamplesPerSec / kFadesPerSecond, buffer.GetLengthSamples() - from);
    ForEachPlane(buffer, [=](auto* plane) { FadePlane(plane + from, fade, true); });
}

int32_t SoundEnd::FadeSamples(const Z_AUD_PROPS& format) { return format.nSamplesPerSec / kFadesPerSecond; }

void SoundEnd::Note(ZAudioBuffer2& buffer, int32_t samples) {
    const Z_AUD_PROPS& format = buffer.Format();
    const int32_t longest = kNotedFades * FadeSamples(format), noted = std::min(samples, longest);
    if (noted <= 0) return;
    std::vector<const void*> planes;
    for (int channel = 0; channel < format.nChannels; ++channel)
        planes.push_back(buffer.GetChannelPtrAt(channel, samples - noted));
    last_.SetFormat(&format);
    last_.PutPlanar(&format, planes.data(), noted * buffer.SampleBytes(), true, false);
    // Short blocks add up in last_: at 48000 Hz, 720 held and 240 new leave a surplus of 240.
    if (const int32_t surplus = last_.GetLengthSamples() - longest; surplus > 0) last_.Remove(surplus);
}

void SoundEnd::FadeOut(ZAudioBuffer2& buffer, int32_t end) {
    const int32_t fade = FadeSamples(buffer.Format());
    // Note returns early when end is 0, yet the length and pointers taken from last_ below must
    // fit this buffer's format.
    last_.SetFormat(&buffer.Format());
    Note(buffer, end);
    // A block shorter than the fade is continued: end 100 and fade 240 leave 140 samples to make
    // up. With nothing noted there is nothing to continue.
    const int32_t noted = last_.GetLengthSamples(), missing = noted > 0 ? std::max(fade - end, 0) : 0;
    const int32_t length = std::max(buffer.GetLengthSamples(), end + missing);
    buffer.Channels().SetLength(length * buffer.SampleBytes(), -1, false);
    int channel = 0;
    ForEachPlane(buffer, [&](auto* plane) {
        const auto* last = reinterpret_cast<decltype(plane)>(last_.GetChannelPtrAt(channel++, 0)) + noted;
        const int32_t back = missing > 0 ? FindRepeat(last, noted, fade / 2) : 1;
        // The index runs from -back to -1 and round again, so the last period repeats.
        for (int32_t i = 0; i < missing; ++i) plane[end + i] = back > 0 ? last[i % back - back] : 0;
        std::fill(plane + end + missing, plane + length, 0);
        const int32_t faded = std::min(fade, end + missing);
        FadePlane(plane + end + missing - faded, faded, false);
    });
    last_.Reset(false);
}

}    // namespace nolvaret
