/*
 * Turns a character into strokes for a round pen, from tables of strings. CharacterStrokes looks
 * first among the characters from space to "~", then in the short list of extra ones, then in the
 * table of marked letters, and falls back to a box. ReadStrokes parses the string anew at each
 * call and rounds the strokes that ask for it. WithMark joins a letter with its mark and makes
 * room above tall letters. Nothing is kept between calls.
 */
#include "family/frames/Font.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace nolvaret {
namespace {

// Space to "~". A stroke is a row of points, x and y as one digit each (0 to 9, then a = 10 to k = 20); capitals reach
// from y = 0 to g = 16, the line below. A "~" rounds the corners of its stroke; one that ends where it began is closed.
constexpr std::string_view kCharacters[] = {
    "", "505b 5f5g", "3034 7074", "312f 817f 05a5 0bab", "~a4a20208a8ae0e0c 505g", "~0040450500 ~6babag6g6b a00g",
    "~ag15108085090g7gaa", "5054", "~70343c7g", "~30747c3g", "535b 1599 9519", "545e 09a9", "5f4j", "1999", "5f5g",
    "901g",
    // 0 to 9
    "~1090959b9g1g1b1510", "24505g 1g9g", "~0400a0a80g 0gag", "~0300a0a848 ~48a8ag0g0d", "700bab 707g",
    "901007 ~07a5ag0g0d", "~9280000b ~07a7ag0g07", "00a04g", "~1090971710 ~07a7ag0g07", "~00a0a90900 ~a5ag2g1e",
    "5758 5f5g", "5758 5f4j", "93199f", "1696 1c9c", "13991f", "~0300a0a8585b 5f5g", "~9g0g00a0ac7c75 ~35757b3b35",
    // A to Z
    "0g50ag 2a8a", "000g ~00909808 ~08a8ag0g", "~a4a0000gagac", "000g ~00a0ag0g", "a0000gag 0888", "a0000g 0888",
    "~a4a0000gaga9 a969", "000g a0ag 08a8", "505g 2080 2g8g", "~808c8g0g0c", "000g a009 37ag", "000gag", "0g0059a0ag",
    "0g00aga0", "~00a0ag0g00", "000g ~00a0a909", "~00a0ag0g00 6bah", "000g ~00a0a909 59ag", "~a3a00008a8ag0g0d",
    "00a0 505g", "~000b0gagaba0", "005ga0", "002g558ga0", "00ag a00g", "0058a0 585g", "00a00gag", "70303g7g", "109g",
    "30707g3g", "165096", "0iai", "4063",
    // a to z
    "~06a6ag0g06 a6ag", "000g ~06a6ag0g06", "~a8a6060gagae", "a0ag ~06a6ag0g06", "0bab ~aba6060gag9e", "~9040464g 1686",
    "~06a6ag0g06 ~a6agak1k", "000g ~0b06a6abag", "565g 5152", "~666g6k1k 6162", "000g 960c 3aag", "~505c5g9g",
    "060g ~0a06565a5g ~5a56a6aaag", "060g ~0b06a6abag", "~06a6ag0g06", "060k ~06a6ag0g06", "a6ak ~06a6ag0g06",
    "060g ~0c06a6a8", "~a8a6060babag0g0e", "~424c4g9g 1686", "~060b0gagaba6 a6ag", "065ga6", "062g588ga6", "06ag a60g",
    "065g a63k", "06a60gag", "~80505828 ~28585g8g", "505i", "~20505888 ~88585g2g", "~0a367ca8"};
// The place in the table is the character less 32, so one entry too few or too many would shift
// those behind it.
static_assert(std::size(kCharacters) == '~' - ' ' + 1);
constexpr std::string_view kMissing = "000gaga000";

// A dot needs the same point twice, as in "5959", because lines are drawn between pairs of points.
constexpr struct {
    char16_t character;
    std::string_view strokes;
} kMoreCharacters[] = {
    {u'ß', "~0g0080848 ~48a8ag4g"},
    {u'Æ', "0g40a0 505gag 1a5a 5898"},
    {u'æ', "06565g0g0b5b 56a6ab5b 5gag"},
    {u'Œ', "50000g5g50 50a0 5898 5gag"},
    {u'œ', "56060g5g56 56a6ab5b 5gag"},
    {u'€', "~a250060a5gae 0676 0a7a"},
    {u'£', "~9250404g 0gag 0878"},
    {u'°', "~3070743430"},
    {u'–', "1999"},
    {u'·', "5959"},
    {u'×', "269e 962e"},
    {u'÷', "1999 5454 5e5e"},
};

// From U+00C0 on: the letter that each character shows, and the mark that it carries. Two blanks: none of these.
constexpr std::string_view kMarkedLetters =
    "A`A'A^A~A:Ao  C,E`E'E^E:I`I'I^I:D-N~O`O'O^O~O:  O/U`U'U^U:Y'    "
    "a`a'a^a~a:ao  c,e`e'e^e:i`i'i^i:d=n~o`o'o^o~o:  o|u`u'u^u:y'  y:"
    "A_a_AuauA;a;C'c'C^c^C.c.CvcvDvdvD-d=E_e_EueuE.e.E;e;EvevG^g^Gugu"
    "G.g.G,g,H^h^    I~i~I_i_IuiuI;i;I.i!    J^j^K,k,  L'l'L,l,LvlvL."
    "l.L+l+N'n'N,n,Nvnv      O_o_OuouO\"o\"    R'r'R,r,RvrvS's'S^s^S,s,"
    "SvsvT,t,Tvtv    U~u~U_u_UuuuUouoU\"u\"U;u;W^w^Y^y^Y:Z'z'Z.z.Zvzv  ";
// Two characters of text for each code from U+00C0 to U+017F, so a code's place is twice its
// distance from U+00C0.
static_assert(kMarkedLetters.size() == 2 * (0x180 - 0xC0));

struct Mark {
    char sign;
    bool isAbove;
    std::string_view strokes;    // over a small letter
};
// Each sign in kMarkedLetters needs an entry here, since WithMark uses what it finds without a
// test. The empty strokes of "!" only take the dot off an i.
constexpr Mark kMarks[] = {
    {'`', true, "3164"},      {'\'', true, "7144"},       {'^', true, "345174"},    {'~', true, "23416381"},
    {':', true, "3232 7272"}, {'o', true, "~3171743431"}, {'v', true, "315471"},    {'u', true, "~31347471"},
    {'.', true, "5252"},      {'_', true, "2383"},        {'"', true, "4133 8173"}, {'!', true, ""},
    {',', false, "5g5h4j"},   {';', false, "~7g5i8j"},    {'-', false, "0858"},     {'=', false, "53b3"},
    {'/', false, "a00g"},     {'|', false, "a60g"},       {'+', false, "2b87"},
};

double Digit(char c) { return c <= '9' ? c - '0' : c - 'a' + 10; }

FontPoint Between(FontPoint a, FontPoint b, double part) {
    return {a.x + (b.x - a.x) * part, a.y + (b.y - a.y) * part};
}

// Cuts every corner off: three times over, that is a smooth curve.
FontStroke Round(const FontStroke& stroke) {
    // The exact comparison holds over all three rounds because a closed stroke ends with a copy of
    // its own first point.
    const bool closed = stroke.front().x == stroke.back().x && stroke.front().y == stroke.back().y;
    FontStroke round;
    if (!closed) round.push_back(stroke.front());
    for (size_t i = 0; i + 1 < stroke.size(); ++i) {
        // An open stroke keeps its ends: (0,0), (10,0), (10,10) becomes (0,0), (7.5,0), (10,2.5),
        // (10,10). In a closed one the corner where it begins is cut too.
        if (closed || i > 0) round.push_back(Between(stroke[i], stroke[i + 1], 0.25));
        if (closed || i + 2 < stroke.size()) round.push_back(Between(stroke[i], stroke[i + 1], 0.75));
    }
    round.push_back(closed ? round.front() : stroke.back());
    return round;
}

std::vector<FontStroke> ReadStrokes(std::string_view text) {
    std::vector<FontStroke> strokes;
    while (!text.empty()) {
        std::string_view points = text.substr(0, text.find(' '));
        // Behind the last stroke there is no blank to take away, hence the smaller of the two.
        text.remove_prefix(std::min(text.size(), points.size() + 1));
        const bool round = points.front() == '~';
        FontStroke stroke;
        // round counts as 1 here and so skips the "~".
        for (size_t i = round; i + 1 < points.size(); i += 2)
            stroke.push_back({Digit(points[i]), Digit(points[i + 1])});
        for (int times = 0; round && times < 3; ++times) stroke = Round(stroke);
        strokes.push_back(std::move(stroke));
    }
    return strokes;
}

void Move(std::vector<FontStroke>* strokes, double scale, double down) {
    for (FontStroke& stroke : *strokes)
        for (FontPoint& point : stroke) point.y = point.y * scale + down;
}

std::vector<FontStroke> WithMark(char letter, char sign) {
    const Mark& mark =
        *std::find_if(std::begin(kMarks), std::end(kMarks), [=](const Mark& m) { return m.sign == sign; });
    std::vector<FontStroke> strokes = ReadStrokes(kCharacters[letter - ' ']), marks = ReadStrokes(mark.strokes);
    if (mark.isAbove) {
        // This works only while the dot is the last stroke of both letters in kCharacters.
        if (letter == 'i' || letter == 'j') strokes.pop_back();    // its dot
        if (std::string_view("bdfhklt").find(letter) != std::string_view::npos || letter < 'a') {
            // Tall letters shrink towards the line below: y = 0 moves to 3 while 16 stays 16. The
            // mark moves up to match, from 1 to -2 and from 4 to 0.25.
            Move(&strokes, 13.0 / 16, 3);
            Move(&marks, 0.75, -2.75);
        } else {
            Move(&marks, 1, -0.75);
        }
    }
    strokes.insert(strokes.end(), marks.begin(), marks.end());
    return strokes;
}

}    // namespace

std::vector<FontStroke> CharacterStrokes(char16_t character) {
    if (character >= ' ' && character <= '~') return ReadStrokes(kCharacters[character - ' ']);
    for (const auto& more : kMoreCharacters)
        if (more.character == character) return ReadStrokes(more.strokes);
    // For é this is 2 * 41 = 82, where the table has an e and the acute sign. Below U+00C0 the
    // subtraction wraps round, which is why the next test asks for that first.
    const size_t place = 2 * (size_t(character) - 0xC0);
    if (character < 0xC0 || place >= kMarkedLetters.size() || kMarkedLetters[place] == ' ')
        return ReadStrokes(kMissing);
    return WithMark(kMarkedLetters[place], kMarkedLetters[place + 1]);
}

}    // namespace nolvaret
