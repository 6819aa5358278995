// Discontinuities, as the flags of a frame tell them. A stretch is a run of frames with continuous times; its first
// frame, after a start or a seek, is a Break frame.
#pragma once
#include <nolvaret/Frames.h>

namespace nolvaret {

// eZFF_Dup and eZFF_Pause contain the Break bit: a frame starts a new stretch only without their own bits.
inline constexpr uint32_t kBreakMarks = eZFF_Dup | eZFF_Pause;

constexpr bool IsDuplicate(uint32_t flags) { return (flags & eZFF_Dup) == eZFF_Dup; }
constexpr bool IsPauseRepeat(uint32_t flags) { return (flags & eZFF_Pause) == eZFF_Pause; }
constexpr bool StartsStretch(uint32_t flags) { return (flags & kBreakMarks) == eZFF_Break; }
// A Break, or a repeat in a pause: its time doesn't follow from the frame before it.
constexpr bool LeavesTimeline(uint32_t flags) { return (flags & eZFF_Dup) == eZFF_Break; }
constexpr uint32_t WithBreak(uint32_t flags) { return (flags & ~kBreakMarks) | eZFF_Break; }
constexpr uint32_t WithoutBreak(uint32_t flags) { return StartsStretch(flags) ? flags & ~eZFF_Break : flags; }

// "PUSH": the data of a frame that another player pushes, and whose sender waits for the answer.
inline constexpr uint32_t kPushedTag = 0x48535550;
// The answer to a frame that is dropped since its receiver is off air. One that is pushed to sets no pace until it
// answers otherwise.
inline constexpr HRESULT EXCHANGE_S_OFF_AIR = 0x40259;
// A list's answer to the frame of a stream that lies behind its item's range: only the list counts that time. The
// item's object then ends there, as a film does at its out point.
inline constexpr HRESULT PLAYLIST_E_BEHIND_RANGE = HRESULT(0x8004025A);

// Whether the frame is dropped where no receiver is connected: its source can't stand still until there is one.
inline bool RunsOn(IZFrame& frame, uint32_t flags) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    return (flags & (eZFF_Live | eZFF_Net)) || (SUCCEEDED(frame.FrameDataGet(kPushedTag, &size, &data)) && size > 0);
}

}    // namespace nolvaret
