#include "family/decoder/MediaInfo.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

std::string TagOf(const AVDictionary* tags, const char* name) {
    const AVDictionaryEntry* entry = av_dict_get(tags, name, nullptr, 0);
    return entry ? entry->value : "";
}

bool IsPcm(const AVCodecParameters& codec) { return av_get_exact_bits_per_sample(codec.codec_id) > 0; }

// Mono PCM streams of one format and language are the channels of one track.
bool BelongTogether(const MediaStream& a, const MediaStream& b) {
    return a.codec->ch_layout.nb_channels == 1 && b.codec->ch_layout.nb_channels == 1 && IsPcm(*a.codec) &&
           a.codec->codec_id == b.codec->codec_id && a.codec->sample_rate == b.codec->sample_rate &&
           a.language == b.language;
}

void AddSound(const MediaInfo& info, int streamIndex, MediaProgram* program) {
    const MediaStream& stream = info.streams[streamIndex];
    if (!HasFormat(*stream.codec)) {
        // Else another language would take its number. What a film doesn't have at its beginning is left out.
        if (!info.canSeek) program->sound.push_back({{streamIndex}, true});
        return;
    }
    if (stream.codec->ch_layout.nb_channels > kMaxAudioChannels) return;
    SoundTrack* last = program->sound.empty() ? nullptr : &program->sound.back();
    if (last && last->streams.size() < kMaxAudioChannels && BelongTogether(info.streams[last->streams.back()], stream))
        last->streams.push_back(streamIndex);
    else
        program->sound.push_back({{streamIndex}});
}

void AddToProgram(const MediaInfo& info, int streamIndex, MediaProgram* program) {
    const MediaStream& stream = info.streams[streamIndex];
    const AVCodecParameters& codec = *stream.codec;
    if (codec.codec_type == AVMEDIA_TYPE_VIDEO && HasFormat(codec))
        (stream.cover ? program->covers : program->pictures).push_back(streamIndex);
    if (codec.codec_type == AVMEDIA_TYPE_VIDEO && !HasFormat(codec)) program->announced.push_back(streamIndex);
    program->sendsPictures |=
        codec.codec_type == AVMEDIA_TYPE_VIDEO && !stream.cover && avcodec_find_decoder(codec.codec_id);
    if (codec.codec_type == AVMEDIA_TYPE_AUDIO) AddSound(info, streamIndex, program);
    if (codec.codec_type == AVMEDIA_TYPE_SUBTITLE) program->subtitles.push_back(streamIndex);
    if (codec.codec_id == AV_CODEC_ID_SCTE_35) program->cues.push_back(streamIndex);
}

// The times of Opus in Matroska lie ahead by the decoder's run-in, and FFmpeg takes that off again. But up to FFmpeg 5
// its own muxer hasn't put it there.
int64_t MissingDelay(const AVFormatContext& file, const AVCodecParameters& codec) {
    constexpr int kFirstRight = 60;    // of libavformat
    if (codec.codec_id != AV_CODEC_ID_OPUS || !std::strstr(file.iformat->name, "matroska")) return 0;
    int writer = kFirstRight;
    std::sscanf(TagOf(file.metadata, "encoder").c_str(), "Lavf%d", &writer);
    return writer < kFirstRight ? av_rescale(codec.initial_padding, kSecond, 48000) : 0;
}

// An encoder that reorders pictures gives none for the first ones that it gets, and some programs write empty packets
// then. Later ones stand for pictures that were dropped.
std::vector<int64_t> FindEmpty(const AVFormatContext& file, AVStream& source) {
    constexpr size_t kMostInRow = 3;    // reordered pictures
    std::vector<int64_t> empty;
    if (std::strcmp(file.iformat->name, "avi") != 0 || source.codecpar->video_delay == 0) return empty;
    int64_t number = 0;    // FFmpeg's index counts the empty ones, and leaves them out
    for (int i = 0; i < avformat_index_get_entries_count(&source); ++i, ++number)
        for (; number < avformat_index_get_entry(&source, i)->timestamp; ++number) {
            const int64_t time = FromStreamTime(number, source.time_base);
            if (time >= kSecond || empty.size() == kMostInRow) return empty;
            empty.push_back(time);
        }
    return empty;
}

MediaStream ReadStream(AVFormatContext& file, AVStream& source) {
    MediaStream stream;
    stream.index = source.index;
    stream.id = source.id;
    stream.codec.reset(avcodec_parameters_alloc());
    if (!stream.codec || avcodec_parameters_copy(stream.codec.get(), source.codecpar) < 0) throw std::bad_alloc();
    stream.timeBase = source.time_base;
    stream.rate = ToStandardRate(av_guess_frame_rate(&file, &source, nullptr));
    stream.pixelAspect = av_guess_sample_aspect_ratio(&file, &source, nullptr);
    stream.emptyAt = FindEmpty(file, source);
    const int64_t end = FromStreamTime(source.duration, source.time_base);
    const bool isPicture = source.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
    if (!(isPicture && IsLengthGuessed(file))) stream.duration = std::max<int64_t>(0, end - stream.DelayAt(end));
    const AVIndexEntry* first = avformat_index_get_entry(&source, 0);
    stream.firstPacket = FromStreamTime(first ? first->timestamp : source.start_time, source.time_base);
    stream.lateBy = MissingDelay(file, *source.codecpar);
    stream.language = TagOf(source.metadata, "language");
    if (source.disposition & AV_DISPOSITION_ATTACHED_PIC) stream.cover.reset(av_packet_clone(&source.attached_pic));
    return stream;
}

// FFmpeg has a format of its own for each kind of picture file.
bool IsStillFormat(const AVInputFormat& format) {
    const std::string_view name = format.name;
    return name.ends_with("_pipe") || name == "image2";
}

// One number in the header of an AVI says how long all of its pictures stand. When that is damaged a film seems to last
// for days; a slide show has key frames only.
bool ClaimsTooMuch(const AVFormatContext& file, AVStream& pictures) {
    constexpr double kLongestPicture = 60;    // seconds
    if (std::strcmp(file.iformat->name, "avi") != 0 || pictures.codecpar->codec_type != AVMEDIA_TYPE_VIDEO ||
        av_q2d(pictures.time_base) <= kLongestPicture)
        return false;
    for (int i = 0; i < avformat_index_get_entries_count(&pictures); ++i)
        if (!(avformat_index_get_entry(&pictures, i)->flags & AVINDEX_KEYFRAME)) return true;
    return false;
}

// The sound knows how long they take together. FFmpeg counts the pictures, so all it needs is the right unit.
void MendRate(AVFormatContext& file, AVStream& pictures) {
    double seconds = 0;
    for (unsigned i = 0; i < file.nb_streams; ++i) {
        const AVStream& stream = *file.streams[i];
        if (stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO && stream.duration > 0)
            seconds = std::max(seconds, double(stream.duration) * av_q2d(stream.time_base));
    }
    const auto count = static_cast<double>(std::max<int64_t>(pictures.duration, 0));
    AVRational rate = seconds > 0 ? ToStandardRate(av_d2q(count / seconds, 1001000)) : AVRational{25, 1};
    if (av_q2d(rate) < 5 || av_q2d(rate) > 120) rate = {25, 1};
    pictures.time_base = av_inv_q(rate);
    pictures.avg_frame_rate = pictures.r_frame_rate = rate;
    file.duration = RoundToInt64(std::max(seconds, count / av_q2d(rate)) * AV_TIME_BASE);
}

// FFmpeg finds a position in a WAV by the bytes that a second takes. Its header may tell only what was asked of the
// encoder, while each block of ADPCM has a fixed number of samples.
void MendByteRate(const AVFormatContext& file, AVCodecParameters& codec) {
    const std::string_view format = file.iformat->name;
    const bool isAdpcm = codec.codec_id >= AV_CODEC_ID_ADPCM_IMA_QT && codec.codec_id < AV_CODEC_ID_AMR_NB;
    if (!isAdpcm || (format != "wav" && format != "w64")) return;
    const int samples = av_get_audio_frame_duration2(&codec, codec.block_align);
    if (samples > 0) codec.bit_rate = 8 * av_rescale(codec.block_align, codec.sample_rate, samples);
}

// Without its header, FFmpeg counts the samples of a FLAC and takes them for units of its own.
void MendUnit(const AVFormatContext& file, AVStream& sound) {
    const int rate = sound.codecpar->sample_rate;
    if (std::strcmp(file.iformat->name, "flac") == 0 && rate > 0) sound.time_base = {1, rate};
}

// Some headers tell when the film ends, and not how long it is. The streams know that, or are read (FilmEnd.h).
int64_t LengthOf(const AVFormatContext& file, int64_t start) {
    const int64_t told = FromStreamTime(file.duration, av_get_time_base_q());
    if (std::strcmp(file.iformat->name, "nut") == 0) return told - start;
    int64_t end = 0;
    for (unsigned i = 0; i < file.nb_streams; ++i) {
        const AVStream& stream = *file.streams[i];
        if (stream.start_time != AV_NOPTS_VALUE && stream.duration > 0)
            end = std::max(end, FromStreamTime(stream.start_time + stream.duration, stream.time_base));
    }
    return start > 0 && end > start ? std::min(told, end - start) : told;
}

// These formats open their segments themselves, so there is no connection to ask.
bool OpensSegments(const AVFormatContext& file) {
    const auto isIn = [&](const char* name) { return std::strstr(file.iformat->name, name) != nullptr; };
    return isIn("hls") || isIn("dash") || isIn("rtsp") || isIn("sdp") || isIn("concat");
}

// Some web servers claim that of a live feed too, but they tell no size.
bool SendsAnyPart(AVIOContext& source) { return (source.seekable & AVIO_SEEKABLE_NORMAL) && avio_size(&source) > 0; }

// A film from a server that only sends it from its beginning.
bool IsOneWay(const AVFormatContext& file, bool isFilm) {
    return !OpensSegments(file) && file.pb && !SendsAnyPart(*file.pb) && (isFilm || avio_size(file.pb) > 0);
}

// A local list is a film also where its length isn't known, and then it only goes on.
bool CanSeek(const AVFormatContext& file) {
    if (IsFilmList(file) && (file.flags & AVFMT_FLAG_CUSTOM_IO)) return true;
    return OpensSegments(file) ? file.duration > 0 : file.pb && SendsAnyPart(*file.pb);
}

// Each track keeps its number. New ones take those of tracks that have gone, or follow.
std::vector<SoundTrack> KeepNumbers(std::vector<SoundTrack> tracks, const std::vector<SoundTrack>& before) {
    const auto isFree = [](const SoundTrack& track) { return track.streams.empty(); };
    std::vector<SoundTrack> kept(before.size());
    for (size_t i = 0; i < before.size(); ++i) {
        const auto same = std::ranges::find_if(tracks, [&](const SoundTrack& track) {
            return !isFree(before[i]) && track.streams.front() == before[i].streams.front();
        });
        if (same == tracks.end()) continue;
        kept[i] = std::move(*same);
        tracks.erase(same);
    }
    for (SoundTrack& track : tracks) {
        const auto free = std::ranges::find_if(kept, isFree);
        *(free == kept.end() ? kept.emplace(free) : free) = std::move(track);
    }
    while (!kept.empty() && isFree(kept.back())) kept.pop_back();
    return kept;
}

// Programs that share a stream have one clock, whatever they say.
int ClockOf(const AVProgram& program, const MediaInfo& info) {
    for (unsigned i = 0; i < program.nb_stream_indexes; ++i) {
        const size_t streamIndex = program.stream_index[i];
        if (streamIndex < info.streams.size() && info.streams[streamIndex].clock != 0)
            return info.streams[streamIndex].clock;
    }
    return program.pcr_pid;
}

}    // namespace

std::vector<int> MediaInfo::Clocks() const {
    std::vector<int> clocks;
    for (const MediaStream& stream : streams) clocks.push_back(stream.clock);
    return clocks;
}

bool IsFilmList(const AVFormatContext& file) { return std::strcmp(file.iformat->name, "concat") == 0; }

bool HasFormat(const AVCodecParameters& codec) {
    if (codec.codec_type == AVMEDIA_TYPE_VIDEO) return codec.width > 0 && codec.height > 0;
    return codec.codec_type != AVMEDIA_TYPE_AUDIO || (codec.ch_layout.nb_channels > 0 && codec.sample_rate > 0);
}

AVRational ToStandardRate(AVRational rate) {
    if (rate.num <= 0 || rate.den <= 0) return {0, 1};
    const double fps = av_q2d(rate);
    if (fps > 1000) return {0, 1};    // a time base in place of a rate
    for (int whole : {24, 25, 30, 48, 50, 60, 100, 120}) {
        if (std::abs(fps - whole) < 0.0005 * whole) return {whole, 1};
        if (whole % 25 != 0 && std::abs(fps - whole / 1.001) < 0.0004 * whole) return {whole * 1000, 1001};
    }
    return rate;
}

bool IsLengthGuessed(const AVFormatContext& file) {
    return file.duration > 0 && file.duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
}

bool TellsLength(const AVFormatContext& file) {
    if (file.duration > 0 || std::strcmp(file.iformat->name, "flv") == 0) return true;    // an FLV does a little later
    // FFmpeg 7 tells only how long the tracks of an MP4 are, and those of a feed in fragments seem as long as the
    // first. Its header has no pictures, or names a brand that has fragments.
    const bool isWhole = file.nb_streams > 0 && file.streams[0]->nb_frames > 0;
    return isWhole && std::string_view(file.iformat->name).starts_with("mov") &&
           TagOf(file.metadata, "compatible_brands").find("iso6") == std::string::npos;
}

MediaInfo ReadMediaInfo(AVFormatContext& file, bool isFilm) {
    MediaInfo info;
    info.isOneWay = IsOneWay(file, isFilm);
    info.canSeek = info.isOneWay || CanSeek(file);
    info.timecode = TagOf(file.metadata, "timecode");
    for (unsigned i = 0; i < file.nb_streams; ++i) {
        if (ClaimsTooMuch(file, *file.streams[i])) MendRate(file, *file.streams[i]);
        MendByteRate(file, *file.streams[i]->codecpar);
        MendUnit(file, *file.streams[i]);
        info.streams.push_back(ReadStream(file, *file.streams[i]));
        if (info.timecode.empty()) info.timecode = TagOf(file.streams[i]->metadata, "timecode");
        if (file.streams[i]->codecpar->codec_tag == MKTAG('t', 'm', 'c', 'd'))
            info.timecodeRate = av_q2d(file.streams[i]->avg_frame_rate);
    }
    // Programs without streams are announced, but not on air.
    for (unsigned i = 0; i < file.nb_programs; ++i) {
        const AVProgram& source = *file.programs[i];
        if (source.nb_stream_indexes == 0) continue;
        MediaProgram program;
        program.number = source.program_num;
        const int clock = ClockOf(source, info);
        for (unsigned j = 0; j < source.nb_stream_indexes; ++j) {
            if (source.stream_index[j] >= file.nb_streams) continue;
            info.streams[source.stream_index[j]].clock = clock;
            AddToProgram(info, static_cast<int>(source.stream_index[j]), &program);
        }
        info.programs.push_back(std::move(program));
    }
    info.hasPrograms = !info.programs.empty();
    if (!info.hasPrograms) {
        info.programs.emplace_back();
        for (size_t i = 0; i < info.streams.size(); ++i) AddToProgram(info, static_cast<int>(i), &info.programs[0]);
    }
    if (file.start_time != AV_NOPTS_VALUE) info.start = FromStreamTime(file.start_time, av_get_time_base_q());
    if (file.duration > 0) info.duration = LengthOf(file, info.start);
    info.bitRate = file.bit_rate;
    info.isStill = IsStillFormat(*file.iformat);
    info.isCut = file.iformat->flags & AVFMT_TS_DISCONT;
    return info;
}

MediaInfo ReadMediaInfoAgain(AVFormatContext& file, const MediaInfo& before) {
    MediaInfo info = ReadMediaInfo(file, before.isOneWay);
    info.canSeek = before.canSeek;
    info.isUnstoppable = before.isUnstoppable;
    info.bringsSegments = before.bringsSegments;
    info.parts = before.parts;
    const auto wasKnown = [&](int streamIndex) {
        return streamIndex < std::ssize(before.streams) && HasFormat(*before.streams[streamIndex].codec);
    };
    std::vector<MediaProgram> programs;
    for (const MediaProgram& old : before.programs) {
        const auto same = std::ranges::find(info.programs, old.number, &MediaProgram::number);
        if (same == info.programs.end()) {
            // Else another channel would take its number.
            if (before.programs.size() > 1) programs.emplace_back().number = old.number;
            continue;
        }
        std::stable_partition(same->pictures.begin(), same->pictures.end(), wasKnown);
        same->sound = KeepNumbers(std::move(same->sound), old.sound);
        programs.push_back(std::move(*same));
        info.programs.erase(same);
    }
    std::ranges::move(info.programs, std::back_inserter(programs));
    info.programs = std::move(programs);
    return info;
}

}    // namespace nolvaret
