#include "playlist/PlayoutDocument.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "foundation/TextTools.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// Sub-lists that name each other twice double the breaks with every level.
constexpr size_t kMaxDepth = 32;
constexpr int kMaxBreaks = 20'000;

constexpr struct {
    std::string_view keyword, command;    // no command: the keyword as it is written
} kKeywords[] = {
    {"CG", {}},
    {"LOOP", {}},
    {"STOP", {}},
    {"PAUSE", "pause"},
    {"PAUSE-NEXT", "pause"},
    {"CUE-IN", "pause"},
    {"PAUSE-OUT", "pause-out"},
    {"PAUSE-LAST", "pause-out"},
    {"CUE-OUT", "pause-out"},
};

void CopyChild(const XMLNodePtr& source, std::string_view name, const XMLNodePtr& target, std::string_view path) {
    if (const XMLNodePtr child = GetNode(source, name))
        MergeNodes(child, GetNode(target, path, true), false, eZUT_Update);
}

// An editor that indents a text puts white space on both sides. Blanks behind it alone are a parameter.
std::string_view WithoutIndent(std::string_view text) { return text.starts_with(' ') ? TrimText(text) : text; }

// "KEYWORD parameters" as a command; empty for any other line. Documents count on a keyword alone doing nothing.
XMLNodePtr ConvertLine(std::string_view text) {
    const std::string_view line = WithoutIndent(text);
    const size_t blank = line.find_first_of(kWhiteSpace);
    if (blank == line.npos) return nullptr;
    const std::string_view keyword = line.substr(0, blank), rest = line.substr(blank + 1);
    const auto row = std::find_if(std::begin(kKeywords), std::end(kKeywords),
                                  [&](const auto& known) { return EqualNoCase(known.keyword, keyword); });
    if (row == std::end(kKeywords)) return nullptr;

    XMLNodePtr command = XMLParse::CreateNode("command");
    ParseAttributes(command, rest);
    if (!command->HasAttributes()) command->SetAttributeT("param", TrimText(rest, " ").empty() ? "" : rest);
    command->SetValue(row->command.empty() ? keyword : row->command);
    return command;
}

XMLNodePtr ConvertTitleBreak(const XMLNodePtr& source) {
    XMLNodePtr command = XMLParse::CreateNode("command");
    MergeNodes(source, command, false, eZUT_Update);
    command->RemoveAttribute("time");
    command->SetValue("cg");
    return command;
}

class PlayoutConverter {
public:
    explicit PlayoutConverter(const XMLNodePtr& files) : entries_(files->GetChildren()) {}

    // From that entry to the next "END-LIST".
    std::vector<XMLNodePtr> ConvertPlayoutItems(size_t first) {
        std::vector<XMLNodePtr> converted;
        open_.push_back(first);
        for (size_t index = first; index < entries_.size(); ++index) {
            const XMLNodePtr& entry = entries_[index];
            if (entry->IsNamed("file")) converted.push_back(ConvertFile(entry));
            if (!entry->IsNamed("item")) continue;
            const std::string line = entry->GetValueText();
            if (EqualNoCase(TrimText(line), "END-LIST")) break;
            if (XMLNodePtr command = ConvertLine(line)) converted.push_back(std::move(command));
        }
        open_.pop_back();
        return converted;
    }

private:
    XMLNodePtr ConvertFile(const XMLNodePtr& source) {
        XMLNodePtr file = XMLParse::CreateNode("file");
        MergeAttributes(source, file, eZUT_Update);
        CopyChild(source, "video", file, "video");
        CopyChild(source, "audio", file, "audio");
        CopyChild(source, "user-props", file, "zitem_props::cg");
        if (const XMLNodePtr breaks = GetNode(source, "breaks"))
            ConvertPlayoutBreaks(breaks, GetNode(file, "breaks", true));
        return file;
    }

    void ConvertPlayoutBreaks(const XMLNodePtr& source, const XMLNodePtr& target) {
        for (const XMLNodePtr& entry : source->GetChildren()) {
            auto addBreak = [&](const XMLNodePtr& element) {
                element->SetAttributeT("break_pos", GetNodeAttribute(entry, "time", 0.0));
                target->InsertChild(element);
                ++breaks_;
            };
            if (entry->IsNamed("cg")) addBreak(ConvertTitleBreak(entry));
            if (!entry->IsNamed("break")) continue;
            const std::optional<size_t> first = FindPlayoutSublist(GetNodeAttribute(entry, "sublist", ""));
            if (!first || !MayOpen(*first)) continue;
            for (const XMLNodePtr& element : ConvertPlayoutItems(*first)) {
                // A command has a "time" of its own, and a text as its parameter only while that stands alone.
                if (!element->GetAttribute("param", nullptr))
                    MergeAttributes(entry, element, eZUT_AddNew, {}, {"sublist", "time"});
                addBreak(element);
            }
        }
    }

    // The entry behind the one that has the name as its text.
    std::optional<size_t> FindPlayoutSublist(std::string_view name) const {
        for (size_t index = 0; index < entries_.size() && !name.empty(); ++index)
            if (EqualNoCase(TrimText(entries_[index]->GetValueText()), TrimText(name))) return index + 1;
        return std::nullopt;
    }

    bool MayOpen(size_t first) const {
        return std::find(open_.begin(), open_.end(), first) == open_.end() && open_.size() < kMaxDepth &&
               breaks_ < kMaxBreaks;
    }

    const std::vector<XMLNodePtr> entries_;
    std::vector<size_t> open_;    // the first entries of the lists that are being converted
    int breaks_ = 0;
};

}    // namespace

XMLNodePtr LoadPlayoutDocument(const XMLNodePtr& document) {
    const XMLNodePtr files = document->IsNamed("vellplayout") ? GetNode(document, "files") : nullptr;
    if (!files) return document;
    XMLNodePtr list = XMLParse::CreateNode("z-props");
    for (const XMLNodePtr& element : PlayoutConverter(files).ConvertPlayoutItems(0)) list->InsertChild(element);
    return list;
}

}    // namespace nolvaret
