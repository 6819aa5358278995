// Timecodes, frame numbers and times. Above 45 frames per second a timecode counts pairs of frames, and its flags say
// which of the two it is. Drop frame exists at 29.97 and 59.94 only. At rates such as 12.5 a second has 13 frames, then
// 12.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace nolvaret {

// How a timecode counts, when it isn't known: its own flags decide.
enum class DropFrame { FromTimecode = -1, No = 0, Yes = 1 };

inline bool IsValidTimecode(const Z_TIMECODE& timecode) { return !(timecode.eTCFlags & eZTCF_Invalid); }

// The flags of a whole number of frames per second.
uint32_t FpsToTimecodeFlags(int rate, bool dropFrame);

// A negative frame number or time gives an invalid timecode.
Z_TIMECODE FpsTimeToTimecode(int64_t frame, double fps, bool dropFrame);
Z_TIMECODE TimeToTimecode(int64_t time, int64_t frameDuration, bool dropFrame);    // duration 0: 29.97
Z_TIMECODE TimeToTimecodeAtRate(int64_t time, double fps, bool dropFrame);

// -1 for an invalid timecode. Rate 0: the one that the timecode's flags name.
int32_t TimecodeToFrames(const Z_TIMECODE& timecode, double fps, DropFrame drop = DropFrame::FromTimecode);
int64_t TimecodeToTime(const Z_TIMECODE& timecode, double fps, DropFrame drop = DropFrame::FromTimecode);

// Carries fields that are out of range: 00:00:00:75 at 25 is 00:00:03:00.
void NormalizeTimecode(Z_TIMECODE& timecode, double fps);

std::string FormatTimecode(const Z_TIMECODE& timecode, bool pairDigit = false);    // ";" before the frames: drop frame
std::string FormatPoint(const Z_TIMECODE& timecode);    // for ParseTimeText, which also knows the second of a pair
// "10:20:30:15", "10:20:30;15", "10203015", "1h30m", "90s"; ".1" behind the frames is the second of a pair. Rate 0:
// unknown.
Z_TIMECODE ParseTimeText(std::string_view text, double fps, DropFrame drop = DropFrame::FromTimecode);

// What a file says, which numbers each frame: "10:20:30:41" at 50 is our "10:20:30:20.1", since we count pairs.
Z_TIMECODE ParseFrameText(std::string_view text, double fps);

// 30000 / 1001 for 29.97, and so on.
double ExactRate(double fps);

// The number of the frame that is shown at a time. A time just below a frame counts as that frame: by 10 ms, but at
// most half a frame.
int64_t FrameNumberAt(double seconds, double fps);

constexpr double kRateWithoutPictures = 25;    // at which the timecodes of a film with only sound count

// Seconds of an in point, out point or duration that is given as a timecode; nothing when the text has no ":" and so
// holds seconds already. Rate 0: there are no pictures, or it is unknown.
std::optional<double> TimecodeTextToSeconds(std::string_view text, double fps);

}    // namespace nolvaret
