// The numbers under which IZFrame keeps data.
#pragma once
#include <cstdint>
#include <string_view>

namespace nolvaret {

consteval uint32_t DataTag(const char (&name)[5]) {
    uint32_t tag = 0;
    for (int i = 3; i >= 0; --i) tag = tag << 8 | static_cast<uint8_t>(name[i]);
    return tag;
}

inline constexpr uint32_t kSourceTimeTag = DataTag("SRMT");    // the time that the frame had in its own file
// Marks a frame that goes out faster, slower or backwards: its own time runs on by the output's, away from that one.
inline constexpr uint32_t kAtSpeedTag = DataTag("ATSP");
// Marks a frame without a picture whose feed has announced pictures: until they come the last one stands.
inline constexpr uint32_t kAwaitsPictureTag = DataTag("AWPI");
// Marks a list's last picture that goes out again while nothing comes, and one that a pause shows on the way to a newer
// position. It doesn't tell where the item on air is: that may have been sent elsewhere since, or not have shown
// anything yet.
inline constexpr uint32_t kStandsInTag = DataTag("STIN");
// Marks a picture of news: its time isn't one in the film that they interrupt. The converter may send it when that is
// back, and one of the film when they have begun.
inline constexpr uint32_t kNewsTag = DataTag("NEWS");
// Marks a Break frame that follows the one before it in its film: only the time of a nested list has jumped there.
inline constexpr uint32_t kFollowsTag = DataTag("FLWS");
// Of a frame of a nested list: how far its pictures had moved in its time when this one left it (ItemList::Shift).
inline constexpr std::string_view kNestedShift = "nested.shift";
// Of a frame that a pause takes back from the converter: the event of its cue has been, and the cue is still to go out.
inline constexpr std::string_view kCueTold = "cue.told";

}    // namespace nolvaret
