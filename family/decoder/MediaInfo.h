// What is in a file or stream: its pictures, sound tracks and other streams.
#pragma once
#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// Copied once, because the reading thread goes on changing FFmpeg's own records.
struct MediaStream {
    int index = 0;    // in the file
    int id = 0;       // what the format calls it: the PID in a transport stream
    int clock = 0;    // another number than others have: of a program with its own clock
    ParametersPtr codec;
    AVRational timeBase{1, 1};
    AVRational rate{0, 1};    // pictures per second; 0 unknown
    AVRational pixelAspect{0, 1};
    int64_t duration = 0;    // 100 ns; 0 unknown
    // When it is decoded, 100 ns in the file's own time. What the decoder drops of it lies before the stream's start.
    int64_t firstPacket = kNoTime;
    int64_t lateBy = 0;              // so much later than its times say it is heard
    std::vector<int64_t> emptyAt;    // in an AVI: from each of them on its pictures are one more too late
    std::string language;
    PacketPtr cover;    // of a stream that is only a picture beside the sound

    // A raw film tells no times: its pictures are counted, from the first one on.
    bool IsCounted() const { return firstPacket == kNoTime && duration == 0; }
    // Of one picture, 100 ns; 0 when the rate is unknown.
    int64_t FrameDuration() const { return rate.num > 0 ? av_rescale(kSecond, rate.den, rate.num) : 0; }
    // How much too late a picture is whose time the file gives like this.
    int64_t DelayAt(int64_t time) const {
        return std::ranges::count_if(emptyAt, [=](int64_t empty) { return empty <= time; }) * FrameDuration();
    }
};

// Neighbouring mono streams, as broadcast files have them, are one track.
struct SoundTrack {
    std::vector<int> streams;    // indexes into MediaInfo::streams; none: it has left the feed, and others keep theirs
    bool isSilent = false;       // a feed has announced it, and nothing of it has come yet
};

// The streams that belong together: indexes into MediaInfo::streams.
struct MediaProgram {
    int number = 0;    // as the file tells it
    std::vector<int> pictures, covers, subtitles, cues;
    std::vector<int> announced;    // pictures of which nothing has come yet
    std::vector<SoundTrack> sound;
    bool sendsPictures = false;    // or has only announced them

    bool HasContent() const {
        return !pictures.empty() || std::ranges::any_of(sound, [](const SoundTrack& track) { return !track.isSilent; });
    }
};

struct MediaInfo;

// Of a film that was joined of several. Times in 100 ns.
struct FilmPart {
    int64_t byte = 0;      // where it begins
    int64_t start = 0;     // and when, in times that run on from part to part
    int64_t offset = 0;    // by which they are later than its own
    // It has other codecs or packet ids than the part before: its own streams, in the order of the film's. Else null.
    std::shared_ptr<const MediaInfo> streams = {};
};

struct MediaInfo {
    std::vector<MediaStream> streams;
    std::vector<MediaProgram> programs;    // at least one: all streams, where a file has no programs
    bool hasPrograms = false;

    int64_t start = 0;          // 100 ns, in the file's own time
    int64_t duration = 0;       // 0 unknown
    int64_t bitRate = 0;        // bits per second
    std::string timecode;       // of the first picture
    double timecodeRate = 0;    // how many pictures it numbers in a second; 0: each one
    bool canSeek = false;
    bool isOneWay = false;    // it can, but only by reading from its beginning
    // Of a feed: its sender can't be made to wait, or its playlist grows by segments, each of which comes at once.
    bool isUnstoppable = false, bringsSegments = false;
    bool isStill = false;    // a single picture
    std::vector<FilmPart> parts;
    bool isCut = false;    // perhaps, anywhere in a broadcast: its first pictures can't be decoded

    std::vector<int> Clocks() const;    // the streams' numbers of them
    // The nearest one when there is no such number.
    const MediaProgram& Program(int number) const {
        return programs[std::clamp(number, 0, static_cast<int>(programs.size()) - 1)];
    }
};

bool IsFilmList(const AVFormatContext& file);    // a text that joins them (FilmList.h)

// Whether its header tells how long all of it is, so that it's a film and no feed.
bool TellsLength(const AVFormatContext& file);

// It doesn't, and FFmpeg has guessed it from the bit rate.
bool IsLengthGuessed(const AVFormatContext& file);

// `isFilm`: it can be called again, though its server may not tell its size.
MediaInfo ReadMediaInfo(AVFormatContext& file, bool isFilm);
// The same after a stream has come up. Programmes and tracks keep their numbers, and those that are new follow them.
MediaInfo ReadMediaInfoAgain(AVFormatContext& file, const MediaInfo& before);

// Of pictures and sound: whether it is known enough to decode them.
bool HasFormat(const AVCodecParameters& codec);

// 29.97 as 30000/1001, also when it was measured.
AVRational ToStandardRate(AVRational rate);

}    // namespace nolvaret
