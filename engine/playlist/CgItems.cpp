#include "playlist/CgItems.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <optional>
#include <utility>

#include "fileobject/CgCommand.h"
#include "formats/NodeExport.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/TypedAccess.h"
#include "proptree/XmlWriter.h"
#include "readers/ImageTarget.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

constexpr std::string_view kItem = "cg-item", kBlock = "cg-block", kComposition = "cg-composition", kHide = "cg-hide",
                           kAfterBreaks = "cg-after-breaks";
constexpr std::chrono::milliseconds kPictureLook{200};
constexpr int32_t kPart = -1;              // as a kind: an element that belongs to a block or composition
constexpr double kJustBefore = -0.0001;    // as a show time: until the end
constexpr double kTolerance = 0.2;         // on screen

std::optional<std::string> Attribute(const XMLNodePtr& node, std::string_view name) {
    std::string text;
    return node->GetAttribute(name, &text) ? std::optional(text) : std::nullopt;
}

bool IsRichText(const XMLNodePtr& node) { return node->CountChildrenFiltered() > 0; }

bool HasContent(const XMLNodePtr& node) { return !node->GetValueText().empty() || IsRichText(node); }

// Empty for an item's own title.
std::string AnnouncedText(const XMLNodePtr& element, const XMLNodePtr& content) {
    return content != element ? XMLParse::SaveToString(content, -1) : "";
}

// A value in a list of attributes, which knows no escapes.
std::string Quoted(std::string value) {
    if (value.find('\'') == value.npos) return "'" + value + "'";
    std::replace(value.begin(), value.end(), '"', '\'');
    return '"' + value + '"';
}

// When a title comes on and how long it stays, in seconds of the item.
struct Showing {
    Showing(double in, double show, double ramp) : in(in), ramp(ramp), show(show) {}
    Showing(const XMLNodePtr& node, double defaultShow)
        : Showing(GetNodeAttribute(node, kCgTimeIn, 0.0), GetNodeAttribute(node, kCgTimeShow, defaultShow),
                  GetNodeAttribute(node, kCgTimeRamp, 0.0)) {}

    // Negative times count back from the item's end, and both fades lie inside the item.
    void FitInto(double duration) {
        if (in < 0) in = std::max(duration + in, 0.0);
        const double room = duration - 2 * ramp - in;
        show = show < 0 ? room + show : std::min(show != 0 ? show : duration, room);
        comesTooLate = in > 0 && (show < 0 || in >= duration);
        if (show < 0 || comesTooLate) in = -1;
    }
    // The item repeats: negative times count back from the end of a pass, and what has no end stays on into the next.
    void FitIntoPass(double duration) {
        if (in < 0) in = std::max(duration + in, 0.0);
        if (show < 0) show = show == kJustBefore ? 0 : duration - 2 * ramp - in + show;
        comesTooLate = show < 0;
        if (comesTooLate) in = -1;
    }
    // An end that isn't known: what counts back from it doesn't come, or stays.
    void FitIntoLive() {
        show = std::max(show, 0.0);
        comesTooLate = in < 0;
    }

    // From now on, when the item is at this position. In a pause, with the rate 0, what is on stays and nothing comes.
    Showing From(double position, double rate) const {
        Showing rest = *this;
        if (IsOver()) return rest;
        rest.in = rate < 0 ? position - in - show - 2 * ramp : in - position;
        if (show > 0 && rest.in + show <= 0) return rest;
        if (rate == 0) return {rest.in > 0 ? -1.0 : 0.0, 0, ramp};
        if (show > 0) rest.show += std::min(rest.in, 0.0);
        rest.in = std::max(rest.in, 0.0) / std::abs(rate);
        rest.show /= std::abs(rate);
        return rest;
    }

    bool IsOver() const { return in < 0; }

    double in, ramp, show;
    bool comesTooLate = false;    // for this item, at whose start it must not show instead
};

// Blocks or compositions, in the order of their first elements.
class Groups {
public:
    struct Group {
        std::string name;
        XMLNodePtr timing;
        std::string values;    // of a composition
    };

    // The first element that gives a time sets it for the group.
    Group& Join(const std::string& name, const XMLNodePtr& element) {
        auto group = std::find_if(groups_.begin(), groups_.end(), [&](const Group& g) { return g.name == name; });
        if (group == groups_.end()) {
            group = groups_.insert(group, {name, XMLParse::CreateNode("group"), {}});
            group->timing->SetAttributeT(kCgShow, true);
            group->timing->SetAttributeT(kHide, true);
        }
        MergeAttributes(element, group->timing, eZUT_AddNew, {kCgTimeIn, kAfterBreaks, kCgTimeShow, kCgTimeRamp});
        return *group;
    }
    const std::vector<Group>& All() const { return groups_; }

private:
    std::vector<Group> groups_;
};

// One walk over an item's titles. An element has its name and timing in one node, and its content in the same or, when
// it announces the next item, in another.
class CgWalk {
public:
    CgWalk(ICgEngine& engine, const CgScene& scene, std::vector<CgTold> told)
        : engine_(engine), timing_(QueryFor<ICgEngineTiming>(&engine)), scene_(scene), before_(std::move(told)) {}

    std::vector<CgTold> Run() {
        if (const XMLNodePtr next = scene_.titles->FindChild({"next"}); next && scene_.nextTitles)
            for (const XMLNodePtr& element : next->GetChildren()) AddAnnouncement(element);
        for (const XMLNodePtr& element : scene_.titles->GetChildren()) AddOwn(element);
        for (const Groups::Group& block : blocks_.All()) CgItemApply(block.name, block.timing, block.timing);
        for (const Groups::Group& composition : compositions_.All()) CgCompositionApply(composition);
        for (const CgTold& gone : before_)
            if (timing_ && gone.kind != kPart) TakeOff(gone);
        return std::move(told_);
    }

private:
    void AddAnnouncement(const XMLNodePtr& element) {
        const XMLNodePtr content = element->IsText() ? nullptr : scene_.nextTitles->FindChild({element->GetName()});
        if (!content || CgCollectElement(element, content, Attribute(element, kBlock))) return;
        if (const auto name = Attribute(element, kItem)) CgItemApply(*name, element, content);
    }

    void AddOwn(const XMLNodePtr& element) {
        if (element->IsText() || element->FindNameInList({"cg", "next"}) >= 0) return;
        if (!GetNodeAttribute(element, "cg-map", true)) return;
        const std::string name = Attribute(element, kItem).value_or(element->GetName());
        std::optional<std::string> block = Attribute(element, kBlock);
        if (const size_t colon = name.find(':'); !block && colon != name.npos) block = name.substr(0, colon);
        if (!CgCollectElement(element, element, block)) CgItemApply(name, element, element);
    }

    // False when the element belongs to no composition or block.
    bool CgCollectElement(const XMLNodePtr& element, const XMLNodePtr& content,
                          const std::optional<std::string>& block) {
        const std::optional<std::string> composition = Attribute(element, kComposition);
        if (!composition && !block) return false;
        if (scene_.isPast) return true;
        Groups::Group& group = composition ? compositions_.Join(*composition, element) : blocks_.Join(*block, element);
        if (!scene_.isEntering) return true;

        const std::string own = element->GetName();
        const bool needsBlockName = !composition && own.find(':') == own.npos;
        const std::string name = Attribute(element, kItem).value_or(needsBlockName ? *block + ":" + own : own);
        const CgTold part{.kind = kPart,
                          .name = composition ? *composition + "::" + name : name,
                          .content = content,
                          .announced = AnnouncedText(element, content)};
        if (!HasContent(content) && FindTold(part) == before_.end()) return true;
        if (Tell(part) == part && !composition) return true;
        const CgContent found = FindContent(content);
        if (composition)
            group.values += name + "::" + found.type + "=" + Quoted(found.value) + " ";
        else if (SetContent(BStr(name), found, 0) == Z_E_NO_ENTRY)
            SetContent(BStr(own), found, 0);
        return true;
    }

    HRESULT SetContent(const BStr& name, const CgContent& content, double ramp) {
        return engine_.CgItemSet(name, BStr(content.type), BStr(content.value), nullptr, ToCgMilliseconds(ramp));
    }

    // Without a node: of a title that was emptied.
    CgContent FindContent(const XMLNodePtr& content) const {
        return content ? DetectCgItemType(content, scene_.basePath) : CgContent{"text", ""};
    }

    std::vector<CgTold>::iterator FindTold(const CgTold& title) {
        return std::ranges::find_if(
            before_, [&](const CgTold& other) { return other.kind == title.kind && other.name == title.name; });
    }

    // Returns what was told of the same title before.
    std::optional<CgTold> Tell(const CgTold& title) {
        told_.push_back(title);
        const auto known = FindTold(title);
        if (known == before_.end()) return std::nullopt;
        std::optional<CgTold> was = std::move(*known);
        before_.erase(known);
        return was;
    }

    void TakeOff(const CgTold& title) {
        const BStr name(title.name);
        timing_->CgItemTimingReset(name, title.kind, 0);
        if (!title.hides) return;
        if (title.kind == kCgElement) {
            engine_.CgItemHide(name, 0, ToCgMilliseconds(title.ramp));
        } else {
            engine_.CgCompositionPlay(name, nullptr, ToCgRampOff(std::round(title.ramp)), 0, 0);
        }
    }

    // In seconds of the item. What begins anew where playback has entered, in its direction, fits into the rest.
    Showing FindTimes(const XMLNodePtr& element, double defaultShow, bool beginsAnew) const {
        Showing times(element, defaultShow);
        const bool isWhole = times.in == 0 && times.show <= 0;
        const double entered = beginsAnew && !isWhole ? scene_.entered.value_or(scene_.position) : 0;
        const double way = scene_.position != entered ? scene_.position - entered : scene_.rate;
        const bool isBackwards = beginsAnew && !isWhole && way < 0 && scene_.duration > 0;
        const double rest = isBackwards ? entered : scene_.duration - entered;
        if (scene_.duration <= 0)
            times.FitIntoLive();
        else if (scene_.repeats)
            times.FitIntoPass(rest);
        else
            times.FitInto(rest);
        if (!times.IsOver())
            times.in = isBackwards ? entered - times.in - times.show - 2 * times.ramp : entered + times.in;
        return times;
    }

    // By what the generator was told.
    bool IsOn(const CgTold& title) const {
        const double counted = scene_.counted.value_or(scene_.position);
        return Showing(title.in, title.show, title.ramp).From(counted, title.rate).in == 0;
    }

    // It comes and goes as it was told to, or is on and stays.
    bool Holds(const std::optional<CgTold>& was, const CgTold& title, const Showing& times) const {
        if (was != title) return false;
        return IsCgInTime(scene_.position, scene_.counted.value_or(scene_.position), scene_.rate) ||
               (title.show == 0 && times.in == 0 && IsOn(title));
    }

    void CgItemApply(const std::string& name, const XMLNodePtr& element, const XMLNodePtr& content) {
        if (!timing_) return;
        const bool hasContent = HasContent(content);
        const double show = GetNodeAttribute(element, kCgTimeShow, kJustBefore);
        CgTold title{.kind = kCgElement,
                     .name = name,
                     .ramp = GetNodeAttribute(element, kCgTimeRamp, 0.0),
                     .content = hasContent ? content : nullptr,
                     .announced = AnnouncedText(element, content)};
        const auto was = FindTold(title);
        const bool isFilled = hasContent || (was != before_.end() && was->content);
        title.hides = GetNodeAttribute(element, kHide, isFilled && show != 0);
        if (scene_.isPast && title.hides) return;
        if (scene_.isEntering) return EnterItem(std::move(title), element);
        Tell(title);
        TakeOff(title);
    }

    void EnterItem(CgTold title, const XMLNodePtr& element) {
        const bool onlyResumes = EqualNoCase(Attribute(element, kAfterBreaks).value_or(""), "only");
        if (onlyResumes && scene_.entered.value_or(scene_.position) == 0) return;
        const bool beginsAnew = onlyResumes || GetNodeAttribute(element, kAfterBreaks, !Attribute(element, kCgTimeIn));
        const Showing planned =
            FindTimes(element, GetNodeAttribute(element, kHide, false) ? kJustBefore : 0, beginsAnew);
        const std::optional<CgTold> was = TellTimes(&title, planned);
        int32_t mode = PropsGetIntByName(element, kCgShow, title.content ? 1 : -1);    // -1: stays as it is
        const bool isTimed = mode > 0 || (mode < 0 && title.content);
        const Showing times = planned.From(scene_.position, scene_.rate);
        if (Holds(was, title, times) || (was && !isTimed && was->HasContentOf(title))) return;

        const BStr name(title.name);
        const bool staysOn = was && isTimed && times.in == 0 && IsOn(*was);
        if (staysOn && !was->HasContentOf(title)) SetContent(name, FindContent(title.content), times.ramp);
        if (staysOn && IsHidden(name, *was)) return;
        timing_->CgItemTimingReset(name, kCgElement, 0);
        if (staysOn) {
            mode = 1;
        } else {
            const bool resumes = scene_.position != 0 || scene_.rate == 0 || was;
            if (resumes) engine_.CgItemHide(name, 0, 0);
            if (times.comesTooLate || (resumes && times.IsOver())) return;
            const bool isEmptied = was && was->content && !title.content;
            if (title.content || (isEmptied && mode > 0)) mode = Fill(name, title.content, mode, times.ramp);
        }
        const double rampIn = staysOn ? 0 : times.ramp;
        if (mode > 0 && times.show > 0) {
            const CG_TIMING record{times.in, rampIn, times.show, times.ramp, 1};
            timing_->CgItemTimingSet(name, kCgElement, nullptr, &record);
        } else if (mode >= 0) {
            engine_.CgItemShow(name, mode, ToCgMilliseconds(times.in), ToCgMilliseconds(rampIn));
        }
    }

    // By an operator, since it was told to show. Before the first picture the generator may not have drawn it yet.
    bool IsHidden(const BStr& name, const CgTold& was) {
        CG_ITEM_INFO info{};
        return (scene_.position != scene_.entered || was.rate == 0) &&
               SUCCEEDED(engine_.CgItemInfoGet(name, 0, &info)) && info.bOnScreen == 0;
    }

    std::optional<CgTold> TellTimes(CgTold* title, const Showing& planned) {
        title->in = planned.in;
        title->show = planned.show;
        title->rate = scene_.rate;
        return Tell(*title);
    }

    // An element that stays on screen fades to its new content. Returns the mode that is left to be set.
    int32_t Fill(const BStr& name, const XMLNodePtr& content, int32_t mode, double ramp) {
        CG_ITEM_INFO info{};
        engine_.CgItemInfoGet(name, 0, &info);
        const bool isOnScreen = info.bOnScreen != 0;
        if (mode < 0 && !isOnScreen)
            mode = 1;
        else if (isOnScreen == (mode != 0))
            mode = -1;
        SetContent(name, FindContent(content), mode < 0 && isOnScreen ? ramp : 0);
        return mode;
    }

    void CgCompositionApply(const Groups::Group& composition) {
        if (!timing_) return;
        const double ramp = GetNodeAttribute(composition.timing, kCgTimeRamp, 0.0);
        CgTold title{.kind = kCgComposition,
                     .name = composition.name,
                     .ramp = ramp,
                     .values = composition.values,
                     .hides = GetNodeAttribute(composition.timing, kCgTimeShow, kJustBefore) != 0};
        if (scene_.isEntering) return EnterComposition(std::move(title), composition.timing);
        Tell(title);
        TakeOff(title);
    }

    void EnterComposition(CgTold title, const XMLNodePtr& element) {
        const bool beginsAnew = GetNodeAttribute(element, kAfterBreaks, GetNodeAttribute(element, kCgTimeIn, 0.0) == 0);
        const Showing planned = FindTimes(element, title.ramp != 0 ? kJustBefore : 0, beginsAnew);
        const std::optional<CgTold> was = TellTimes(&title, planned);
        const Showing times = planned.From(scene_.position, scene_.rate);
        if (Holds(was, title, times)) return;

        const BStr name(title.name), values(title.values);
        const bool staysOn = was && times.in == 0 && IsOn(*was);
        if (staysOn && IsHidden(name, *was)) return;
        const bool resumes = scene_.position != 0 || scene_.rate == 0 || was;
        timing_->CgItemTimingReset(name, kCgComposition, 0);
        if (resumes && !staysOn) engine_.CgCompositionPlay(name, nullptr, -1, 0, 0);
        if (times.comesTooLate || (resumes && times.IsOver())) return;
        const CG_TIMING record{times.in, times.ramp, times.show, times.ramp, 1};
        if (times.in == 0)
            engine_.CgCompositionPlay(name, values, staysOn ? 0 : times.ramp, times.show, times.ramp);
        else
            timing_->CgItemTimingSet(name, kCgComposition, values, &record);
    }

    ICgEngine& engine_;
    const ComPtr<ICgEngineTiming> timing_;    // without it only the elements of blocks get their content
    const CgScene& scene_;
    Groups blocks_, compositions_;
    std::vector<CgTold> before_, told_;
};

}    // namespace

bool IsCgInTime(double position, double counted, double rate) {
    return std::abs(position - counted) < kTolerance * std::max(std::abs(rate), 1.0);
}

HRESULT CgApplyItemProps(ICgEngine& engine, const CgScene& scene, std::vector<CgTold>* told) {
    if (!scene.titles) return S_FALSE;
    // The titles are shown also when the engine fails here.
    if (scene.isEntering && scene.sendsFileTime) ComCall([&] { return engine.CgFileTimeSet(scene.position, 1); });
    *told = CgWalk(engine, scene, std::exchange(*told, {})).Run();
    return S_OK;
}

CgContent DetectCgItemType(const XMLNodePtr& node, const std::string& basePath) {
    const std::string text = node->GetValueText(), path = MakeAbsolutePathText(basePath, text);
    // A title such as "/" or ".." names a folder, and is a text all the same. The title waits for the answer, so
    // where the disk gives none the name decides.
    auto isThere = [path] {
        std::error_code error;
        return std::filesystem::is_regular_file(path, error);
    };
    const bool isFile = IsAbsolutePathOrUrl(path) &&
                        LookWithin(kPictureLook, isThere).value_or(IsImageFileName(path) == ImageKind::PictureFile);
    const std::string type = Attribute(node, "cg-type").value_or(isFile ? "img::path" : "text");
    if (isFile) return {type, path};
    return {type, IsRichText(node) ? MarkupToText(node, true) : text};
}

}    // namespace nolvaret
