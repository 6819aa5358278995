/*
 * Copies loudness values between a frame's record and a LoudnessSummary, touching element 0 of the
 * single values and one peak per channel.
 */
#include "audio/LoudnessSummary.h"

#include <algorithm>

namespace nolvaret {
namespace {

// Limits the copy to the 32 peaks of a summary; a negative count copies none.
size_t PeakCount(int32_t channels) { return size_t(std::clamp(channels, 0, 32)); }

}    // namespace

LoudnessSummary LoudnessSummaryGet(const Z_AUDIO_LOUDNESS& record, int32_t channels) {
    LoudnessSummary summary{
        record.arrEBUMode_M[0], record.arrEBUMode_S[0], record.arrEBUMode_I[0], record.arrPeaks_QPPM[0], {}};
    std::copy_n(record.arrPeaks_TPL, PeakCount(channels), summary.peaks.begin());
    return summary;
}

void LoudnessSummarySet(const LoudnessSummary& summary, int32_t channels, Z_AUDIO_LOUDNESS& record) {
    record.arrEBUMode_M[0] = summary.momentary;
    record.arrEBUMode_S[0] = summary.shortTerm;
    record.arrEBUMode_I[0] = summary.integrated;
    // The range travels in this field both ways, so reader and writer must change together.
    record.arrPeaks_QPPM[0] = summary.range;
    std::copy_n(summary.peaks.begin(), PeakCount(channels), record.arrPeaks_TPL);
}

}    // namespace nolvaret
