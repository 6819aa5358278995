// What the flags of a frame say about its place in the stream.
#pragma once
#include <nolvaret/Enums.h>

namespace nolvaret {

// eZFF_Dup and eZFF_Pause contain the Break bit: a frame starts a new stretch only without their own bits.
inline constexpr uint32_t kBreakMarks = eZFF_Dup | eZFF_Pause;

constexpr bool StartsStretch(uint32_t flags) { return (flags & kBreakMarks) == eZFF_Break; }
// A Break, or a repeat in a pause: its time doesn't follow from the frame before it.
constexpr bool LeavesTimeline(uint32_t flags) { return (flags & eZFF_Dup) == eZFF_Break; }
constexpr uint32_t WithBreak(uint32_t flags) { return (flags & ~kBreakMarks) | eZFF_Break; }

}    // namespace nolvaret
