/*
 * Turns one known timecode, from a file's text or a picture's side data, into the frame number at
 * media time 0, and counts later timecodes on from there. TakeFrom returns at once when start_ is
 * filled, so what was taken first wins over later pictures.
 */
#include "family/decoder/SourceTimecode.h"

#include <algorithm>
#include <cstring>

extern "C" {
#include <libavutil/timecode.h>
}

namespace nolvaret {
namespace {

int64_t FrameAt(int64_t time, double rate) { return RoundToInt64(ToSeconds(time) * rate); }

}    // namespace

void SourceTimecode::Set(const std::string& text, int64_t time, double rate, double counted) {
    // At 60 pictures a second with 30 counted, 30 < 45: two pictures share a number, and the text
    // takes the other parser.
    const bool countsPairs = counted > 0 && counted < 0.75 * rate;
    const Z_TIMECODE known = countsPairs ? ParseTimeText(text, rate) : ParseFrameText(text, rate);
    if (!IsValidTimecode(known)) return;
    // At 25 fps, 10:00:02:00 at 2 s is frame 900050; less the 50 elapsed, that gives 900000. It is
    // held at 0 if more frames have elapsed than the code numbers.
    firstFrame_ = std::max<int64_t>(0, TimecodeToFrames(known, rate) - FrameAt(time, rate));
    isDropFrame_ = known.eTCFlags & eZTCF_DropFrame;
    start_ = FormatPoint(time > 0 ? At(0, rate) : known);
}

void SourceTimecode::TakeFrom(const AVFrame& picture, int64_t time, double rate, bool mpegHeaders) {
    if (!start_.empty()) return;
    char text[AV_TIMECODE_STR_SIZE] = {};
    if (const AVFrameSideData* data = av_frame_get_side_data(&picture, AV_FRAME_DATA_S12M_TIMECODE)) {
        uint32_t codes[4];    // their number, then up to three
        if (data->size < sizeof codes) return;
        std::memcpy(codes, data->data, sizeof codes);
        if (codes[0] > 0) av_timecode_make_smpte_tc_string2(text, av_d2q(rate, 1001000), codes[1], 0, 0);
    } else if (mpegHeaders) {
        data = av_frame_get_side_data(&picture, AV_FRAME_DATA_GOP_TIMECODE);
        int64_t code = 0;
        if (!data || data->size < sizeof code) return;
        std::memcpy(&code, data->data, sizeof code);
        av_timecode_make_mpeg_tc_string(text, static_cast<uint32_t>(code));
    }
    if (text[0]) Set(text, time, rate);
}

Z_TIMECODE SourceTimecode::At(int64_t time, double rate) const {
    Z_TIMECODE timecode{};
    timecode.eTCFlags = eZTCF_Invalid;
    if (start_.empty() || rate <= 0) return timecode;
    timecode = FpsTimeToTimecode(firstFrame_ + FrameAt(time, rate), rate, isDropFrame_);
    // The count runs on past midnight, where the hours begin again at 0.
    timecode.nHours %= 24;
    timecode.eTCFlags |= eZTCF_SrcTC;
    return timecode;
}

int64_t SourceTimecode::StartTime(double rate) const {
    return rate > 0 ? RoundToInt64(static_cast<double>(firstFrame_) / rate * kSecond) : 0;
}

}    // namespace nolvaret
