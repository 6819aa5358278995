/*
 * Writes options, steering and status into messages and reads them back at the other end. Nothing
 * here labels a field, so each Take function must read in the order in which its Put function
 * writes, and a change to one needs the same change to the other. TakeStatus also cuts or drops
 * values that the client couldn't use.
 */
#include "family/decoder/MediaMessages.h"

#include <algorithm>
#include <array>
#include <bit>

namespace nolvaret {
namespace {

using Numbers = std::array<int64_t, sizeof(MediaFigures) / sizeof(int64_t)>;

// A damaged file may tell any figure, so those that the client couldn't compute with are cut, not refused.
MediaFigures Limit(Numbers numbers) {
    for (int64_t& number : numbers) number = std::clamp<int64_t>(number, 0, kEndOfTime / 4);
    // This compiles only while MediaFigures is trivially copyable and its size a multiple of 8
    // bytes. A field that isn't an int64_t would be cut as part of one.
    auto figures = std::bit_cast<MediaFigures>(numbers);
    for (int64_t* count : {&figures.videoTracks, &figures.audioTracks, &figures.subtitleTracks, &figures.programs})
        *count = std::min<int64_t>(*count, INT16_MAX);
    return figures;
}

// It goes into the client's properties.
bool IsShortAndPlain(const std::string& text) {
    return text.size() <= 64 && std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
}

void PutPairs(const ReaderOptions::Pairs& pairs, Message& message) {
    message.Put(static_cast<uint32_t>(pairs.size()));
    for (const auto& [name, value] : pairs) {
        message.PutText(name);
        message.PutText(value);
    }
}

ReaderOptions::Pairs TakePairs(Message& message) {
    ReaderOptions::Pairs pairs(message.TakeCount());
    for (auto& [name, value] : pairs) {
        name = message.TakeText();
        value = message.TakeText();
    }
    return pairs;
}

}    // namespace

void PutOptions(const ReaderOptions::List& options, Message& message) {
    PutPairs(options.own, message);
    PutPairs(options.ffmpeg, message);
}

// A braced list is evaluated from left to right, so the own options are taken first, as PutOptions
// wrote them. Arguments in parentheses would have no such order.
ReaderOptions::List TakeOptions(Message& message) { return {TakePairs(message), TakePairs(message)}; }

void PutSteering(const Steering& steering, Message& message) {
    message.PutFlag(steering.chooseStreams);
    message.PutFlag(steering.wantsMore);
    message.PutFlag(steering.seek.has_value());
    if (steering.seek) message.Put(*steering.seek);
}

Steering TakeSteering(Message& message) {
    Steering steering;
    steering.chooseStreams = message.TakeFlag();
    steering.wantsMore = message.TakeFlag();
    if (message.TakeFlag()) steering.seek = message.Take<SeekTarget>();
    return steering;
}

void PutStatus(uint64_t steps, const MediaStatus& status, Message& message) {
    message.Put(steps);
    message.Put<MediaFigures>(status);
    message.PutText(status.timecode);
    message.PutText(status.captionType);
}

bool TakeStatus(Message& message, uint64_t* steps, MediaStatus* status) {
    *steps = message.Take<uint64_t>();
    static_cast<MediaFigures&>(*status) = Limit(message.Take<Numbers>());
    for (std::string* text : {&status->timecode, &status->captionType}) {
        *text = message.TakeText();
        // A text that doesn't pass becomes empty, but the status still counts.
        if (!IsShortAndPlain(*text)) text->clear();
    }
    // Asked last, so that it covers all that was taken. Both outputs are already overwritten when
    // this is false.
    return message.IsIntact();
}

}    // namespace nolvaret
