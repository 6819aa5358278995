/*
 * Converts between timecodes, frame numbers, times and texts. The way mostly leads through a plain
 * frame number: fields are counted into frames with the rate, drop frame and pair rules gathered
 * in one small struct, and frames are spread over fields again by the reverse steps. Normalizing
 * is one such round trip, and the text parser ends with it when the rate is known. Above 45 frames
 * per second both directions work with half the rate and keep the place within the pair in a flag.
 */
#include "foundation/Timecode.h"

#include <algorithm>
#include <cmath>

#include "foundation/RefTime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

// Either flag marks a timecode that counts pairs.
constexpr uint32_t kPair = eZTCF_Progressive_Even_Frame | eZTCF_Progressive_Odd_Frame;

int32_t ToInt(int64_t value) { return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

// Whole frames per second.
int NominalRate(double fps) { return static_cast<int>(std::clamp<int64_t>(RoundToInt64(fps), 0, 1'000'000)); }

// How many frames a second of timecode has: whole ones at 29.97 and its like, but not at 12.5.
double CountedRate(double fps) {
    fps = std::clamp(fps, 0.0, 1e6);
    const int nominal = NominalRate(fps);
    // Up to half a percent off counts as whole: 29.97 is 0.03 away from 30, where 0.15 is allowed,
    // but 12.5 is much too far from its neighbours.
    return std::abs(fps - nominal) > 0.005 * nominal ? fps : nominal;
}

// At 12.5 the seconds 0, 1 and 2 begin with frames 0, 13 and 25, which gives 13 and then 12
// frames. The small amount taken off keeps a rounding error just above a whole number from adding
// a frame.
int64_t FirstFrameOf(int64_t second, double rate) {
    return RoundToInt64(std::ceil(static_cast<double>(second) * rate - 1e-6));
}

uint32_t FlagsOfRate(int rate, bool dropFrame) {
    if (rate == 24) return eZTCF_Rate_24;
    if (rate == 25) return eZTCF_Rate_25;
    if (rate == 30) return dropFrame ? eZTCF_Rate_30_DF : eZTCF_Rate_30;
    return 0;
}

bool IsPairRate(double fps) { return fps > 45; }

// 29.97 and 59.94, not 30 and 60.
bool MayDropFrames(double fps) {
    int rate = NominalRate(fps);
    return (rate == 30 || rate == 60) && rate - fps >= 0.005;
}

// What the flags say; 30 when they don't.
int RateOfFlags(uint32_t flags) {
    if (flags & eZTCF_Rate_30) return 30;
    if (flags & eZTCF_Rate_25) return 25;
    if (flags & eZTCF_Rate_24) return 24;
    return 30;
}

// How a timecode counts: pairs of frames count as one.
struct Counting {
    // Counted frames per second, which are pairs at high rates: 25 for 50.
    double rate;
    bool dropFrame;
    bool pairs;
};

Counting CountingOf(const Z_TIMECODE& timecode, double fps, DropFrame drop) {
    double rate = CountedRate(fps);
    if (IsPairRate(fps)) rate /= 2;
    // Without a rate the flags decide, also on whether pairs are counted, as a rate of 0 is no
    // pair rate.
    if (rate == 0) rate = RateOfFlags(timecode.eTCFlags);
    bool dropFrame = drop == DropFrame::FromTimecode ? timecode.eTCFlags & eZTCF_DropFrame : drop == DropFrame::Yes;
    // Numbers are dropped at a counted rate of 30, which includes 59.94 after halving; at 25 the
    // flag has no effect.
    return {rate, rate == 30 && dropFrame, IsPairRate(fps) || (timecode.eTCFlags & kPair)};
}

// Fields may be out of range, as they are simply added up; NormalizeTimecode relies on it.
int64_t CountFrames(const Z_TIMECODE& timecode, const Counting& counting) {
    int64_t minutes = int64_t{timecode.nHours} * 60 + timecode.nMinutes;
    const bool isLeftOut = counting.dropFrame && minutes % 10 && timecode.nSeconds == 0 && timecode.nFrames < 2;
    const int64_t inSecond = isLeftOut ? 2 : timecode.nFrames;    // no frame has that number: the one that follows
    int64_t frames = FirstFrameOf(minutes * 60 + timecode.nSeconds, counting.rate) + inSecond;
    // Two numbers for each minute but every tenth: 00:01:00;02 is 1800 + 2 - 2 = 1800, right
    // behind 00:00:59;29 with 1799.
    if (counting.dropFrame) frames -= 2 * (minutes - minutes / 10);
    if (!counting.pairs) return frames;
    return frames * 2 + (timecode.eTCFlags & eZTCF_Progressive_Odd_Frame ? 1 : 0);
}

// Numbers 0 and 1 are left out in each minute but every tenth: the frame's number as if they were not.
int64_t WithDroppedNumbers(int64_t frame) {
    constexpr int64_t kMinute = 1800 - 2, kTenMinutes = 10 * 1800 - 18;
    int64_t inBlock = frame % kTenMinutes;
    int64_t dropped = frame / kTenMinutes * 18;
    // The first minute of a block of ten has all 1800 frames, the others 1798. Frame 1800
    // therefore becomes 1802, which reads 00:01:00;02, and frame 17982 becomes 18000, which is ten
    // minutes sharp.
    if (inBlock >= 1800) dropped += 2 * ((inBlock - 1800) / kMinute + 1);
    return frame + dropped;
}

Z_TIMECODE InvalidTimecode() {
    Z_TIMECODE timecode{};
    timecode.eTCFlags = eZTCF_Invalid;
    return timecode;
}

}    // namespace

uint32_t FpsToTimecodeFlags(int rate, bool dropFrame) {
    return rate > 45 ? eZTCF_Progressive_Even_Frame | FlagsOfRate(rate / 2, dropFrame) : FlagsOfRate(rate, dropFrame);
}

Z_TIMECODE FpsTimeToTimecode(int64_t frame, double fps, bool dropFrame) {
    if (frame < 0) return InvalidTimecode();
    frame = std::min(frame, kEndOfTime / 2);    // leaves room for the dropped numbers
    Z_TIMECODE timecode{};
    double rate = CountedRate(fps);
    dropFrame = dropFrame && MayDropFrames(fps);
    // At 59.94 frame 3601 is the second of pair 1800. This must come before the numbers are
    // dropped, which is reckoned in pairs.
    if (IsPairRate(fps)) {
        timecode.eTCFlags = frame % 2 ? eZTCF_Progressive_Odd_Frame : eZTCF_Progressive_Even_Frame;
        rate /= 2;
        frame /= 2;
    }
    if (rate == 0) rate = 30;
    // Added to the pair flag that may be set already. A rate that isn't whole, such as 12.5, has
    // no flag.
    timecode.eTCFlags |= rate == NominalRate(rate) ? FlagsOfRate(NominalRate(rate), dropFrame) : 0;
    if (dropFrame) frame = WithDroppedNumbers(frame);
    // Must agree with FirstFrameOf, or the frame field would come out negative or too large. At
    // 12.5 frame 12 is the last of second 0 and frame 13 the first of second 1.
    int64_t seconds = RoundToInt64(std::floor((static_cast<double>(frame) + 1e-6) / rate));
    timecode.nHours = ToInt(seconds / 3600);
    timecode.nMinutes = static_cast<int32_t>(seconds / 60 % 60);
    timecode.nSeconds = static_cast<int32_t>(seconds % 60);
    timecode.nFrames = static_cast<int32_t>(frame - FirstFrameOf(seconds, rate));
    return timecode;
}

Z_TIMECODE TimeToTimecode(int64_t time, int64_t frameDuration, bool dropFrame) {
    if (time < 0) return InvalidTimecode();
    constexpr int64_t kMargin = 2 * kMillisecond;    // a time just below a frame counts as that frame
    double duration = frameDuration > 0 ? static_cast<double>(frameDuration) : 333667;
    // Durations in whole units are rounded: 333667 stands for 333666.67. The error is one frame in
    // a million, which would show after some hours, so the usual ones are replaced by their exact
    // values.
    if (duration > 417000 && duration < 417200) duration = 1001 * kSecond / 24000.0;
    if (duration > 333660 && duration < 333670) duration = 1001 * kSecond / 30000.0;
    if (duration > 166830 && duration < 166840) duration = 1001 * kSecond / 60000.0;
    // At 25 a time of 39.9999 ms gives 41.9999 / 40 and so frame 1 instead of 0.
    double frame = (static_cast<double>(time) + kMargin) / duration;
    return FpsTimeToTimecode(RoundToInt64(std::floor(frame)), kSecond / duration, dropFrame);
}

Z_TIMECODE TimeToTimecodeAtRate(int64_t time, double fps, bool dropFrame) {
    // The rounding of the duration does no harm at 29.97 and its like, because TimeToTimecode puts
    // the exact value back.
    return TimeToTimecode(time, fps > 0 ? RoundToInt64(kSecond / fps) : 0, dropFrame);
}

int32_t TimecodeToFrames(const Z_TIMECODE& timecode, double fps, DropFrame drop) {
    if (!IsValidTimecode(timecode)) return -1;
    return ToInt(CountFrames(timecode, CountingOf(timecode, fps, drop)));
}

int64_t TimecodeToTime(const Z_TIMECODE& timecode, double fps, DropFrame drop) {
    if (!IsValidTimecode(timecode)) return -1;
    Counting counting = CountingOf(timecode, fps, drop);
    double frames = static_cast<double>(CountFrames(timecode, counting));
    double rate = counting.rate * (counting.pairs ? 2 : 1);
    // In drop frame a frame lasts 1001 / 30000 of a second: 00:01:00;02 is frame 1800 and lies at
    // 60.06 seconds.
    return RoundToInt64(frames * kSecond * (counting.dropFrame ? 1001 : 1000) / (rate * 1000));
}

void NormalizeTimecode(Z_TIMECODE& timecode, double fps) {
    if (!IsValidTimecode(timecode)) return;
    bool ownRate = timecode.eTCFlags & (eZTCF_Rate_24 | eZTCF_Rate_25 | eZTCF_Rate_30);
    // A rate in the timecode's own flags goes before the one given, which is why 0 is passed then.
    Counting counting = CountingOf(timecode, ownRate ? 0 : fps, DropFrame::FromTimecode);
    // Back to the real rate in single frames, because FpsTimeToTimecode halves it again and
    // accepts drop frame at 29.97 but not at 30.
    double rate = counting.rate * (counting.pairs ? 2 : 1) / (counting.dropFrame ? 1.001 : 1);
    timecode = FpsTimeToTimecode(CountFrames(timecode, counting), rate, counting.dropFrame);
}

std::string FormatTimecode(const Z_TIMECODE& timecode, bool pairDigit) {
    std::string text = FormatText("%02d:%02d:%02d%c%02d", timecode.nHours, timecode.nMinutes, timecode.nSeconds,
                                  timecode.eTCFlags & eZTCF_DropFrame ? ';' : ':', timecode.nFrames);
    return pairDigit ? text + FormatText(".%d", timecode.nFrames % 2) : text;
}

std::string FormatPoint(const Z_TIMECODE& timecode) {
    // The first of a pair needs no mark, since ParseTimeText assumes it at a pair rate.
    return FormatTimecode(timecode) + (timecode.eTCFlags & eZTCF_Progressive_Odd_Frame ? ".1" : "");
}

Z_TIMECODE ParseTimeText(std::string_view text, double fps, DropFrame drop) {
    if (text.empty()) return InvalidTimecode();
    enum Field { kFrames, kSeconds, kMinutes, kHours };
    Z_TIMECODE timecode{};
    int32_t* fields[] = {&timecode.nFrames, &timecode.nSeconds, &timecode.nMinutes, &timecode.nHours};
    bool digitsOnly = text.find_first_not_of("0123456789") == std::string_view::npos;
    uint32_t pair = 0;
    int64_t number = 0, place = 1;
    int field = kFrames;

    // From the end, because a text may leave out the hours.
    for (size_t at = text.size(); at-- > 0;) {
        char c = FoldCase(text[at]);
        if (c >= '0' && c <= '9') {
            // Digits arrive from the right, so each is worth ten times the one before. Number and
            // place both stop at the largest int32, which keeps a long row of digits from
            // overflowing.
            number = std::min<int64_t>(number + (c - '0') * place, INT32_MAX);
            place = std::min<int64_t>(place * 10, INT32_MAX);
        }
        // What was read so far stood behind the point and tells the place in the pair; the number
        // of frames starts afresh.
        if (c == '.') {
            pair = number > 0 ? eZTCF_Progressive_Odd_Frame : eZTCF_Progressive_Even_Frame;
            number = 0;
            place = 1;
        }
        // The sign before the frames decides, so this must run before the field moves on. Texts
        // such as "1h30m" or bare digits leave it undecided.
        if (drop == DropFrame::FromTimecode) {
            if (c == ';') drop = DropFrame::Yes;
            if (c == ':' && field == kFrames) drop = DropFrame::No;
        }
        bool letter = c == 'h' || c == 'm' || c == 's' || c == 'f';
        // Bare digits are cut into twos from the end: "1203015" is 1, 20, 30 and 15.
        bool twoDigits = digitsOnly && (text.size() - at) % 2 == 0;
        // The first character closes the last field whatever it is; others that are no separator
        // are passed over.
        if (at > 0 && !letter && !twoDigits && c != ':' && c != ';') continue;

        // Stores what stood to the right of the separator, then picks the field for what stands to
        // its left. In "1h30m" the "m" stores 0 frames and selects the minutes, the "h" stores 30
        // there and the start of the text stores 1 hour. Fields beyond the hours are dropped.
        if (field <= kHours) *fields[field] = static_cast<int32_t>(number);
        field = c == 'h' ? kHours : c == 'm' ? kMinutes : c == 's' ? kSeconds : c == 'f' ? kFrames : field + 1;
        number = 0;
        place = 1;
    }

    if (fps > 0) {
        if (!MayDropFrames(fps)) drop = DropFrame::No;
        timecode.eTCFlags = FpsToTimecodeFlags(NominalRate(fps), drop == DropFrame::Yes);
        if (IsPairRate(fps)) timecode.eTCFlags |= pair;
        // Carries what is too large: "90s" becomes one minute and 30 seconds. Without a rate the
        // fields stay as they were written.
        NormalizeTimecode(timecode, fps);
    } else {
        timecode.eTCFlags = pair;
    }
    // Normalizing builds the flags anew, so the decision on drop frame is entered after it.
    timecode.eTCFlags &= ~uint32_t{eZTCF_DropFrame};
    if (drop != DropFrame::No) timecode.eTCFlags |= eZTCF_DropFrame;    // undecided: the usual way where it exists
    return timecode;
}

Z_TIMECODE ParseFrameText(std::string_view text, double fps) {
    // Read without a rate first: at 50 a second has 25 pairs, so frame 41 would be carried into
    // the next second before it could be halved.
    Z_TIMECODE timecode = ParseTimeText(text, 0);
    if (!IsPairRate(fps) || !IsValidTimecode(timecode)) return ParseTimeText(text, fps);
    timecode.eTCFlags |= timecode.nFrames % 2 ? eZTCF_Progressive_Odd_Frame : eZTCF_Progressive_Even_Frame;
    timecode.nFrames /= 2;
    return ParseTimeText(FormatPoint(timecode), fps);
}

double ExactRate(double fps) {
    const double whole = std::round(fps * 1.001);
    // 29.97 * 1.001 is 29.99997 and counts as 30, so the result is 30 / 1.001. For 25 the product
    // is 25.025, which is too far from whole, and 25 stays.
    return std::abs(fps * 1.001 - whole) < 0.0002 * whole ? whole / 1.001 : fps;
}

int64_t FrameNumberAt(double seconds, double fps) {
    if (fps <= 0) return 0;
    // At 25 the allowance is 10 ms, so 0.0395 seconds is already frame 1; at 100 it is half a
    // frame, 5 ms.
    return RoundToInt64(std::trunc((seconds + std::min(0.01, 0.5 / fps)) * fps));
}

std::optional<double> TimecodeTextToSeconds(std::string_view text, double fps) {
    if (text.find(':') == std::string_view::npos) return std::nullopt;
    if (fps <= 0) fps = kRateWithoutPictures;
    const Z_TIMECODE timecode = ParseTimeText(text, fps, DropFrame::Yes);
    // Divided by the exact rate, not the counted one: at 29.97 "00:01:00:02" is frame 1800 and
    // gives 60.06 seconds. With no rate "00:00:02:00" is 50 frames at 25, thus 2 seconds.
    return static_cast<double>(TimecodeToFrames(timecode, fps, DropFrame::Yes)) / ExactRate(fps);
}

}    // namespace nolvaret
