// The built-in font: every character as strokes of a round pen, so that it is sharp at any size.
#pragma once
#include <string>
#include <vector>

namespace nolvaret {

// In units of which a line has kLineUnits; all characters are equally wide, so that running timecodes stand still.
struct FontPoint {
    double x, y;
};
using FontStroke = std::vector<FontPoint>;

inline constexpr double kLineUnits = 26, kAdvanceUnits = 14, kPenUnits = 2.2;

// Latin letters with their accents, digits and signs; any other character is a box.
std::vector<FontStroke> CharacterStrokes(char16_t character);

}    // namespace nolvaret
