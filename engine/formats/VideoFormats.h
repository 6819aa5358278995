// The standard video formats, and what a Z_VID_PROPS means: its format, field order, size and aspect ratio. No locks,
// nothing allocated: all of this may be called for every frame. A null record gives a neutral answer.
#pragma once
#include <nolvaret/Records.h>

#include <span>
#include <string_view>

namespace nolvaret {

// Names are what clients and stored files use, to the character.
struct VideoFormatEntry {
    eZVideoFormat format;
    std::string_view enumName, name;
    int32_t rateNumerator, rateDenominator;    // frames per second
    eZInterlace interlace;
    int32_t width, height;
    int16_t aspectX, aspectY;
    bool isSd;
    int32_t blankingLines;    // a picture may carry up to so many more and still counts as this format
};

struct VideoSize {
    int32_t width, height;
};

// The row of a format, also for its 3D variants; null for a value without one.
const VideoFormatEntry* GetVideoFormatEntry(eZVideoFormat format);

// "PAL" or "eZVF_PAL", as written; any other text gives the fallback.
eZVideoFormat ParseVideoFormatName(std::string_view name, eZVideoFormat fallback);

double GetVideoFormatRate(eZVideoFormat format);       // 0.0 without a row
VideoSize GetVideoFormatSize(eZVideoFormat format);    // of both eyes where 3D has full resolution
bool IsSDVideoFormat(eZVideoFormat format);

// The first candidate with the record's rate and, if the record has one, its interlace mode; else eZVF_Custom.
eZVideoFormat FindVideoFormatByRate(const Z_VID_PROPS* props, std::span<const eZVideoFormat> candidates);

// The record of a standard format; pixel format 0 means the usual one. All zero for eZVF_Custom.
Z_VID_PROPS MakeVideoProps(eZVideoFormat format, eZFCC fcc = eZFCC_Default);

// The standard format that a record's size, rate and interlace mode describe, or eZVF_Custom. Unless `exact`, blanking
// lines are allowed.
eZVideoFormat DetectVideoFormat(const Z_VID_PROPS* props, bool exact);

// Brings a record into the one form in which formats are compared: fills what is missing from the standard format, or
// finds the standard format of a custom record. With `force` the standard format wins over the record's own values.
eZVideoFormat NormalizeVideoProps(Z_VID_PROPS* props, bool force = false);

// Strict: it describes a picture. Else: it asks for anything at all, apart from a standard format.
bool IsVideoPropsDefined(const Z_VID_PROPS* props, bool strict = true);

// From a frame a minute to a thousand a second. Not 0, which leaves the rate open.
bool IsFrameRate(double rate);

bool IsSDVideo(const Z_VID_PROPS* props);
int GetFieldOrder(const Z_VID_PROPS* props);    // 1: first field first, -1: second field first, 0: progressive or none
double GetVideoAspectRatio(const Z_VID_PROPS* props);    // as displayed

}    // namespace nolvaret
