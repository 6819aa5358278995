/*
 * Picks the sound streams that a track list names, decodes them side by side and lays their
 * channels into one interleaved buffer per span of time. Choose() turns the list into stream
 * indexes and a common format, from which OpenStreams() makes one SoundStream each. Read() then
 * lets all of them decode up to the span's end before it copies anything. When a stream's tracks
 * change, FindLate() keeps the new choice until TakeLate() finds the moment to switch; the old
 * streams wait in `ending_` for one last Read(). All methods share `format_`, which gives sample
 * numbers and strides their meaning.
 */
#include "family/decoder/SoundReader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "family/decoder/MediaResults.h"
#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

int ChannelsOf(const MediaInfo& info, int streamIndex) {
    return info.streams[streamIndex].codec->ch_layout.nb_channels;
}

// Some files count channels without saying what they are, as of several pairs in one stream.
ChannelSides SidesOf(const AVChannelLayout& layout) {
    // A channel in neither mask, such as the center, counts for both sides.
    constexpr uint64_t kLeft = AV_CH_FRONT_LEFT | AV_CH_BACK_LEFT | AV_CH_SIDE_LEFT | AV_CH_FRONT_LEFT_OF_CENTER |
                               AV_CH_WIDE_LEFT | AV_CH_SURROUND_DIRECT_LEFT | AV_CH_TOP_FRONT_LEFT |
                               AV_CH_TOP_SIDE_LEFT | AV_CH_TOP_BACK_LEFT | AV_CH_BOTTOM_FRONT_LEFT;
    constexpr uint64_t kRight = AV_CH_FRONT_RIGHT | AV_CH_BACK_RIGHT | AV_CH_SIDE_RIGHT | AV_CH_FRONT_RIGHT_OF_CENTER |
                                AV_CH_WIDE_RIGHT | AV_CH_SURROUND_DIRECT_RIGHT | AV_CH_TOP_FRONT_RIGHT |
                                AV_CH_TOP_SIDE_RIGHT | AV_CH_TOP_BACK_RIGHT | AV_CH_BOTTOM_FRONT_RIGHT;
    const bool isTold = layout.order == AV_CHANNEL_ORDER_NATIVE;
    // The mask means something in native order only. Without both front channels, as in mono,
    // nothing is told.
    if (!isTold || (layout.u.mask & AV_CH_LAYOUT_STEREO) != AV_CH_LAYOUT_STEREO) return {};
    ChannelSides sides;
    // Bits are positions in the interleaved sound, not FFmpeg's channel numbers. For FL FR FC LFE
    // BL BR, left gets bits 0, 2, 3 and 4, right 1, 2, 3 and 5.
    for (int i = 0; i < std::min(layout.nb_channels, kMaxAudioChannels); ++i) {
        const uint64_t channel = uint64_t{1} << av_channel_layout_channel_from_index(&layout, i);
        if (!(channel & kRight)) sides.left |= uint32_t{1} << i;
        if (!(channel & kLeft)) sides.right |= uint32_t{1} << i;
    }
    return sides;
}

}    // namespace

int SoundBitsOf(const AVCodecParameters& codec) {
    const bool isPcm = av_get_exact_bits_per_sample(codec.codec_id) > 0 || codec.codec_id == AV_CODEC_ID_S302M ||
                       codec.codec_id == AV_CODEC_ID_PCM_BLURAY || codec.codec_id == AV_CODEC_ID_PCM_DVD;
    // The coded size only counts where the codec doesn't tell how many bits are real.
    const int bits = codec.bits_per_raw_sample ? codec.bits_per_raw_sample : codec.bits_per_coded_sample;
    return isPcm && bits == 24 ? 24 : 16;
}

SoundReader::Choice SoundReader::Choose(const std::string& tracks, int bits, const ReaderOptions& options) const {
    const std::shared_ptr<const MediaInfo> info = demuxer_.Info();
    const std::vector<SoundTrack>& all = info->Program(options.program.Get()).sound;
    const int count = static_cast<int>(all.size());
    std::vector<int> numbers = ParseTracks(tracks);
    // Where there is none of them the last one plays, as with pictures.
    const auto isMissing = [&](int number) { return number >= count || (number >= 0 && all[number].streams.empty()); };
    // A negative number isn't missing, so "-1" still chooses nothing. One track that exists is
    // enough to prevent the replacement.
    if (!numbers.empty() && std::ranges::all_of(numbers, isMissing)) numbers.assign(1, count - 1);
    Choice choice;
    Z_AUD_PROPS& found = choice.format;
    for (int number : numbers) {
        if (number < 0 || number >= count || all[number].isSilent) continue;
        int channels = 0;
        for (int streamIndex : all[number].streams) channels += ChannelsOf(*info, streamIndex);
        // A track is taken whole or not at all; a smaller one later in the list may still fit.
        if (found.nChannels + channels > kMaxAudioChannels) continue;
        const std::vector<int>& streams = all[number].streams;
        if (choice.streams.empty()) {
            found.nSamplesPerSec = info->streams[streams[0]].codec->sample_rate;
            found.nBitsPerSample = bits ? bits : SoundBitsOf(*info->streams[streams[0]].codec);
        }
        choice.streams.insert(choice.streams.end(), streams.begin(), streams.end());
        found.nChannels += channels;
        // Marks the last channel of each track: two stereo tracks set bits 1 and 3.
        found.nTrackSplitBits |= static_cast<int32_t>(1u << (found.nChannels - 1));
    }
    // Only the very last channel is marked, so there is a single track and nothing to split.
    if (found.nTrackSplitBits == static_cast<int32_t>(1u << std::max(0, found.nChannels - 1)))
        found.nTrackSplitBits = 0;
    return choice;
}

HRESULT SoundReader::Open(const std::string& tracks, int bits, const ReaderOptions& options) {
    late_ = {};
    ending_.clear();
    return OpenStreams(Choose(tracks, bits, options), options);
}

HRESULT SoundReader::OpenAgain(const std::string& tracks, int bits, const ReaderOptions& options) {
    // Opening clears `streams_`, so the playing ones are put aside first. Those with the same
    // index and format then replace their new twins, and keep their decoder and the samples they
    // hold. The exchange leaves null behind, so none is used twice.
    std::vector<std::unique_ptr<SoundStream>> before = std::move(streams_);
    const HRESULT hr = Open(tracks, bits, options);
    for (auto& stream : streams_)
        for (auto& playing : before)
            if (playing && playing->GivesSameAs(*stream)) stream = std::exchange(playing, nullptr);
    return hr;
}

HRESULT SoundReader::OpenStreams(const Choice& choice, const ReaderOptions& options) {
    const std::shared_ptr<const MediaInfo> info = demuxer_.Info();
    streams_.clear();
    streamIndexes_ = choice.streams;
    // A file keeps its first format, and later choices are converted to it. On a network the new
    // tracks decide, but an empty choice leaves the format, so that silence still has one.
    if (format_.nChannels == 0 || (demuxer_.IsNetwork() && !choice.streams.empty())) format_ = choice.format;
    sides_ = {};
    if (streamIndexes_.size() == 1)
        sides_ = SidesOf(info->streams[streamIndexes_[0]].codec->ch_layout);
    else if (choice.format.nTrackSplitBits == 0)    // mono streams
        sides_ = SidesOfPairs(choice.format.nChannels);
    for (int streamIndex : streamIndexes_) {
        Z_AUD_PROPS own = format_;
        own.nTrackSplitBits = 0;
        // A single stream is mixed to the channels that we have; of several, each keeps its own.
        own.nChannels = streamIndexes_.size() == 1 ? format_.nChannels : ChannelsOf(*info, streamIndex);
        auto stream = std::make_unique<SoundStream>(demuxer_, streamIndex, own);
        if (HRESULT hr = stream->Open(options); FAILED(hr)) {
            // Pictures without sound are better than nothing.
            streamIndexes_.clear();
            streams_.clear();
            format_ = {};
            return hr;
        }
        streams_.push_back(std::move(stream));
    }
    return S_OK;
}

void SoundReader::FindLate(const std::string& tracks, int bits, const ReaderOptions& options) {
    late_ = Choose(tracks, bits, options);
    // An empty `late_` means that no change is pending.
    if (late_.streams == streamIndexes_) late_ = {};
    endsAt_ = kNoTime;
}

bool SoundReader::TakeLate(int64_t end, const ReaderOptions& options) {
    if (late_.streams.empty()) return false;
    const auto isIn = [](const std::vector<int>& streams, int streamIndex) {
        return std::ranges::find(streams, streamIndex) != streams.end();
    };
    // Worked out once, then kept for the next calls. As long as no new stream has a time, the old
    // ones play on.
    if (endsAt_ == kNoTime) {
        int64_t first = kNoTime;    // of those that are new
        for (int streamIndex : late_.streams)
            if (!isIn(streamIndexes_, streamIndex)) first = std::max(first, demuxer_.NextTime(streamIndex));
        if (first == kNoTime) return false;
        const std::shared_ptr<const MediaInfo> info = demuxer_.Info();
        const auto goesOn = [&](int streamIndex) {
            return std::ranges::any_of(info->Program(options.program.Get()).sound,
                                       [&](const SoundTrack& track) { return isIn(track.streams, streamIndex); });
        };
        // A stream that the program still has plays until the new ones begin, one that is gone
        // until its own end. The latest of these counts.
        for (int streamIndex : streamIndexes_)
            if (!isIn(late_.streams, streamIndex))
                endsAt_ = std::max(endsAt_, goesOn(streamIndex) ? first : demuxer_.EndOf(streamIndex));
    }
    if (end + kEarly <= endsAt_) return false;
    // With an empty format, OpenStreams() takes that of the new choice, for files too.
    const Z_AUD_PROPS before = std::exchange(format_, {});
    ending_ = std::move(streams_);
    OpenStreams(std::exchange(late_, {}), options);
    // Read() uses one stride for old and new streams, so the old ones can only finish in the very
    // same format.
    if (std::memcmp(&before, &format_, sizeof before) != 0) ending_.clear();
    return true;
}

void SoundReader::SetOrigin(int64_t origin) {
    for (auto& stream : streams_) stream->SetOrigin(origin);
}

void SoundReader::Restart() {
    for (auto& stream : streams_) stream->Restart();
}

// Times are rounded to 100 ns: the step more keeps a sample that begins exactly there on its side.
int64_t SoundReader::SampleAt(int64_t time) const {
    // At 48000 Hz sample 1 begins at 208.33, rounded to 208. That alone would give 0.998 and so
    // sample 0; 209 gives 1.003.
    return av_rescale_rnd(time + 1, format_.nSamplesPerSec, kSecond, AV_ROUND_DOWN);
}

std::vector<uint8_t> SoundReader::Silence(int64_t start, int64_t end) const {
    // The difference of two absolute positions, so that neighboring spans meet exactly. At 44100
    // Hz, spans ending at 333667, 667333 and 1001000 get 1471, 1471 and 1472 samples.
    return std::vector<uint8_t>(size_t(std::max<int64_t>(0, SampleAt(end) - SampleAt(start))) *
                                AudioBlockAlign(&format_));
}

ReadStatus SoundReader::Read(int64_t start, int64_t end, std::vector<uint8_t>* sound) {
    *sound = Silence(start, end);
    const int64_t from = SampleAt(start), to = SampleAt(end);
    const size_t stride = AudioBlockAlign(&format_);
    bool isAny = false;
    for (const auto* streams : {&ending_, &streams_})    // first: after an interruption the same is read again
        for (auto& stream : *streams)
            if (stream->DecodeTo(to) == ReadStatus::Interrupted) return ReadStatus::Interrupted;
    // Nothing was copied or dropped before this point, so an interrupted call can be repeated.
    // Both lists begin at the first channel: new sound overwrites the old where it has samples.
    for (const auto* streams : {&ending_, &streams_}) {
        size_t offset = 0;
        for (auto& stream : *streams) {
            const size_t own = stride / format_.nChannels * stream->Channels();
            // Another choice of a film's tracks may have more channels than the first one.
            const bool hasRoom = offset + own <= stride;
            isAny |= hasRoom && stream->Copy(from, to, sound->data() + offset, stride);
            // Also for a stream without room, whose blocks would pile up otherwise.
            stream->DropBefore(to);
            offset += own;
        }
    }
    ending_.clear();
    return isAny ? ReadStatus::Ok : ReadStatus::Nothing;
}

bool SoundReader::Reaches(int64_t time) const {
    // True if there are no streams.
    return std::ranges::all_of(streams_, [&](const auto& stream) { return stream->End() >= SampleAt(time); });
}

ReadStatus SoundReader::FindEnd(int64_t time, int64_t* end) {
    int64_t last = 0;
    for (auto& stream : streams_) {
        // SampleAt() rounds down; without the sample more, sound that goes on could seem to end
        // just before `time`.
        if (stream->DecodeTo(SampleAt(time) + 1) == ReadStatus::Interrupted) return ReadStatus::Interrupted;
        last = std::max(last, stream->End());
    }
    *end = std::min(time, AudioSamplesToTimeExact(last, &format_, true));
    return ReadStatus::Ok;
}

// Needs an open stream. Only the first one gets the origin here; the others need SetOrigin().
ReadStatus SoundReader::FindStart(int64_t time, int64_t* origin) { return streams_.front()->FindStart(time, origin); }

}    // namespace nolvaret
