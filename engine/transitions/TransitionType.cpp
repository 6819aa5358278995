/*
 * Turns the text of a transition's type into one of three answers: whether it is a cross-fade,
 * which picture it fades through, or a Wipe. TypeText splits the text into a name and settings;
 * CreateDXTransform looks the name up in kWipes, whose entry reads its settings and hands them to
 * the wipe's factory. Reading is also checking: a bad value is replaced and remembered, so
 * WereAllInRange tells something only after the entry has run.
 */
#include "transitions/TransitionType.h"

#include "foundation/TextTools.h"
#include "proptree/XmlReader.h"

namespace nolvaret {
namespace {

constexpr std::string_view kNamePrefix = "DXImageTransform.Microsoft.";
constexpr std::string_view kQuotes = "'\"";
constexpr int kLargestCount = 1000;

bool IsQuote(char c) { return kQuotes.find(c) != std::string_view::npos; }

// Inside quotes the other kind of quote is plain text, and a quote that is never closed hides all
// that follows it.
size_t FindOutsideQuotes(std::string_view text, char wanted) {
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (!quote && text[i] == wanted) return i;
        if (text[i] == quote)
            quote = 0;
        else if (!quote && IsQuote(text[i]))
            quote = text[i];
    }
    return std::string_view::npos;
}

// A type text taken apart. Reading a setting whose value is out of range gives a harmless one and marks the whole.
class TypeText {
public:
    explicit TypeText(std::string_view type) {
        if (const size_t open = FindOutsideQuotes(type, '('); open != std::string_view::npos) {
            const std::string_view rest = type.substr(open + 1);
            // Without a closing parenthesis the search gives npos, and substr then takes all the
            // rest.
            XMLParse::ParseAttributes(settings_, rest.substr(0, FindOutsideQuotes(rest, ')')));
            name_ = type.substr(0, open);
        } else if (type.find('=') != std::string_view::npos) {
            XMLParse::ParseAttributes(settings_, type);
            name_ = GetNodeAttribute(settings_, "dxname", GetNodeAttribute(settings_, "clsid", ""));
        } else {
            name_ = type;
        }
    }

    // The view points into name_, so it must not outlive this object.
    std::string_view Name() const {
        const std::string_view name = TrimText(name_);
        std::string_view shortName;
        return StartsWithNoCase(name, kNamePrefix, &shortName) ? shortName : name;
    }

    // The first of the words is the default.
    template <class Result = int>
    Result Choice(std::string_view key, std::initializer_list<std::string_view> words) {
        const int index = FindNameIndex(words, GetNodeAttribute(settings_, key, *words.begin()));
        // An enum given as Result must list its values in the order of the words: "left" is word 2
        // of the blinds' direction, as Left is value 2 of BlindsDirection.
        return static_cast<Result>(InRange(index, 0, static_cast<int>(words.size())));
    }
    int Count(std::string_view key, int32_t usual) {
        // At least 1, as the wipes divide by counts. The upper limit keeps a grid to 1,000,000
        // cells, which an int holds.
        return InRange(GetNodeAttribute(settings_, key, usual), 1, kLargestCount);
    }
    double Fraction(std::string_view key, double usual) {
        return InRange(GetNodeAttribute(settings_, key, usual), 0.0, 1.0);
    }

    bool WereAllInRange() const { return allInRange_; }

private:
    template <class Number>
    Number InRange(Number value, Number least, Number most) {
        // A NaN fails these comparisons, so it counts as out of range too.
        if (value >= least && value <= most) return value;
        allInRange_ = false;
        return least;
    }

    std::string name_;
    XMLParse::XMLNodePtr settings_ = XMLParse::CreateNode("param");
    bool allInRange_ = true;
};

constexpr struct {
    std::string_view name;
    Wipe (*make)(TypeText&);
} kWipes[] = {
    {"barn",
     [](TypeText& t) {
         return BarnWipe(t.Choice("orientation", {"vertical", "horizontal"}) == 0,
                         t.Choice("motion", {"out", "in"}) == 0);
     }},
    {"blinds",
     [](TypeText& t) {
         return BlindsWipe(t.Count("bands", 10),
                           t.Choice<BlindsDirection>("direction", {"down", "up", "left", "right"}));
     }},
    {"inset", [](TypeText&) { return InsetWipe(); }},
    {"gradientwipe",
     [](TypeText& t) {
         return GradientWipe(t.Fraction("gradientSize", 0.25), t.Choice("wipeStyle", {"0", "1"}) == 1,
                             t.Choice("motion", {"forward", "reverse"}) == 1);
     }},
    {"radialwipe",
     [](TypeText& t) { return RadialWipe(t.Choice<RadialStyle>("wipeStyle", {"clock", "wedge", "radial"})); }},
    {"slide",
     [](TypeText& t) {
         return SlideWipe(t.Count("bands", 1), t.Choice<SlideStyle>("slideStyle", {"hide", "push", "swap"}));
     }},
    {"spiral", [](TypeText& t) { return SpiralWipe(t.Count("gridSizeX", 16), t.Count("gridSizeY", 16)); }},
    {"zigzag", [](TypeText& t) { return ZigzagWipe(t.Count("gridSizeX", 16), t.Count("gridSizeY", 16)); }},
    {"stretch",
     [](TypeText& t) { return StretchWipe(t.Choice<StretchStyle>("stretchStyle", {"spin", "hide", "push"})); }},
    {"pixelate", [](TypeText& t) { return PixelateWipe(t.Count("maxSquare", 50)); }},
    {"randombars",
     [](TypeText& t) { return RandomBarsWipe(t.Choice("orientation", {"horizontal", "vertical"}) == 1); }},
    {"strips",
     [](TypeText& t) {
         // The words are numbered 0 to 3: the first two go left, the even ones go down.
         const int motion = t.Choice("motion", {"leftdown", "leftup", "rightdown", "rightup"});
         return StripsWipe(motion < 2, motion % 2 == 0);
     }},
};

}    // namespace

bool IsCrossFade(std::string_view type) {
    // A text with an equals sign is taken apart first, which finds the name in fade('a=b.png') as
    // well as in dxname=fade.
    if (type.empty() || (StartsWithNoCase(type, "fade") && type.find('=') == std::string_view::npos)) return true;
    return EqualNoCase(TypeText(type).Name(), "fade");
}

std::optional<std::string_view> ThroughPictureText(std::string_view type) {
    std::string_view text;
    if (!StartsWithNoCase(type, "fade(", &text)) return std::nullopt;
    // The last parenthesis ends the text, so one within a file name stays: fade('a(1).png') gives
    // a(1).png. "fade()" gives an empty text, not nullopt.
    text = text.substr(0, text.rfind(')'));
    if (!text.empty() && IsQuote(text.front())) text.remove_prefix(1);
    if (!text.empty() && IsQuote(text.back())) text.remove_suffix(1);
    return text;
}

Wipe CreateDXTransform(std::string_view type) {
    TypeText text(type);
    for (const auto& known : kWipes) {
        if (!EqualNoCase(known.name, text.Name())) continue;
        Wipe wipe = known.make(text);
        // Only after make, since its reads find the bad values. A count of 0 builds a wipe with 1,
        // which is then dropped for an empty one.
        return text.WereAllInRange() ? wipe : Wipe();
    }
    return {};
}

}    // namespace nolvaret
