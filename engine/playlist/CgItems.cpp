#include "playlist/CgItems.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <optional>
#include <vector>

#include "fileobject/CgCommand.h"
#include "formats/NodeExport.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "platform/system/WorkPool.h"
#include "proptree/Merge.h"
#include "proptree/TypedAccess.h"
#include "readers/ImageTarget.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

constexpr std::string_view kItem = "cg-item", kBlock = "cg-block", kComposition = "cg-composition", kHide = "cg-hide",
                           kAfterBreaks = "cg-after-breaks";
constexpr std::chrono::milliseconds kPictureLook{200};
constexpr double kJustBefore = -0.0001;    // as a show time: until the end; as a ramp: off at once

std::optional<std::string> Attribute(const XMLNodePtr& node, std::string_view name) {
    std::string text;
    return node->GetAttribute(name, &text) ? std::optional(text) : std::nullopt;
}

bool IsRichText(const XMLNodePtr& node) { return node->CountChildrenFiltered() > 0; }

bool HasContent(const XMLNodePtr& node) { return !node->GetValueText().empty() || IsRichText(node); }

// A value in a list of attributes, which knows no escapes.
std::string Quoted(std::string value) {
    if (value.find('\'') == value.npos) return "'" + value + "'";
    std::replace(value.begin(), value.end(), '"', '\'');
    return '"' + value + '"';
}

// When a title comes on and how long it stays, in seconds from now.
struct Showing {
    Showing(const XMLNodePtr& node, double defaultShow)
        : in(GetNodeAttribute(node, kCgTimeIn, 0.0)),
          ramp(GetNodeAttribute(node, kCgTimeRamp, 0.0)),
          show(GetNodeAttribute(node, kCgTimeShow, defaultShow)) {}

    // Negative times count back from the item's end, and both fades lie inside the item.
    void FitInto(double duration) {
        if (in < 0 && duration > 0) in = std::max(duration + in, 0.0);
        const double room = duration - 2 * ramp - in;
        show = show < 0 && duration > 0 ? room + show : std::min(show != 0 ? show : duration, room);
        comesTooLate = duration > 0 && in > 0 && (show < 0 || in >= duration);
        if (show < 0 || comesTooLate) in = -1;
    }

    // For a title that keeps its time in the item when playback enters in the middle.
    void Advance(double position) {
        if (IsOver()) return;
        in -= position;
        if (show > 0 && in + show <= 0) return;
        if (show > 0) show += std::min(in, 0.0);
        in = std::max(in, 0.0);
    }

    bool IsOver() const { return in < 0; }
    CG_TIMING Record() const { return {in, ramp, show, ramp, 1}; }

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
    CgWalk(ICgEngine& engine, const CgScene& scene)
        : engine_(engine), timing_(QueryFor<ICgEngineTiming>(&engine)), scene_(scene) {}

    void Run() {
        if (const XMLNodePtr next = scene_.titles->FindChild({"next"}); next && scene_.nextTitles)
            for (const XMLNodePtr& element : next->GetChildren()) AddAnnouncement(element);
        for (const XMLNodePtr& element : scene_.titles->GetChildren()) AddOwn(element);
        for (const Groups::Group& block : blocks_.All()) CgItemApply(block.name, block.timing, block.timing);
        for (const Groups::Group& composition : compositions_.All()) CgCompositionApply(composition);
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
        Groups::Group& group = composition ? compositions_.Join(*composition, element) : blocks_.Join(*block, element);
        if (!scene_.isEntering || !HasContent(content)) return true;

        const std::string own = element->GetName();
        const bool needsBlockName = !composition && own.find(':') == own.npos;
        const std::string name = Attribute(element, kItem).value_or(needsBlockName ? *block + ":" + own : own);
        const CgContent found = DetectCgItemType(content, scene_.basePath);
        if (composition)
            group.values += name + "::" + found.type + "=" + Quoted(found.value) + " ";
        else if (SetContent(BStr(name), found, 0) == Z_E_NO_ENTRY)
            SetContent(BStr(own), found, 0);
        return true;
    }

    HRESULT SetContent(const BStr& name, const CgContent& content, double ramp) {
        return engine_.CgItemSet(name, BStr(content.type), BStr(content.value), nullptr, ToCgMilliseconds(ramp));
    }

    void CgItemApply(const std::string& itemName, const XMLNodePtr& element, const XMLNodePtr& content) {
        if (!timing_) return;
        const BStr name(itemName);
        timing_->CgItemTimingReset(name, kCgElement, 0);
        if (scene_.isEntering) return EnterItem(name, element, content);
        const Showing times(element, kJustBefore);
        if (GetNodeAttribute(element, kHide, HasContent(content) && times.show != 0))
            engine_.CgItemHide(name, 0, ToCgMilliseconds(times.ramp));
    }

    void EnterItem(const BStr& name, const XMLNodePtr& element, const XMLNodePtr& content) {
        const bool resumes = scene_.position != 0;
        const bool onlyResumes = EqualNoCase(Attribute(element, kAfterBreaks).value_or(""), "only");
        if (onlyResumes && !resumes) return;

        Showing times(element, GetNodeAttribute(element, kHide, false) ? kJustBefore : 0);
        times.FitInto(scene_.duration);
        if (!onlyResumes && !GetNodeAttribute(element, kAfterBreaks, !Attribute(element, kCgTimeIn)))
            times.Advance(scene_.position);
        if (resumes) engine_.CgItemHide(name, 0, 0);
        if (times.comesTooLate || (resumes && times.IsOver())) return;

        int32_t mode = PropsGetIntByName(element, kCgShow, HasContent(content) ? 1 : -1);    // -1: stays as it is
        if (HasContent(content)) mode = Fill(name, content, mode, times.ramp);
        if (mode > 0 && times.show > 0) {
            const CG_TIMING record = times.Record();
            timing_->CgItemTimingSet(name, kCgElement, nullptr, &record);
        } else if (mode >= 0) {
            engine_.CgItemShow(name, mode, ToCgMilliseconds(times.in), ToCgMilliseconds(times.ramp));
        }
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
        SetContent(name, DetectCgItemType(content, scene_.basePath), mode < 0 && isOnScreen ? ramp : 0);
        return mode;
    }

    void CgCompositionApply(const Groups::Group& composition) {
        if (!timing_) return;
        const BStr name(composition.name);
        timing_->CgItemTimingReset(name, kCgComposition, 0);
        if (scene_.isEntering) return EnterComposition(name, composition);
        const Showing times(composition.timing, kJustBefore);
        const double rampOff = times.ramp > 0 ? -std::round(times.ramp) : kJustBefore;
        // A ramp that rounds to 0 would play it.
        if (times.show != 0) engine_.CgCompositionPlay(name, nullptr, std::min(rampOff, kJustBefore), 0, 0);
    }

    void EnterComposition(const BStr& name, const Groups::Group& composition) {
        const bool fades = GetNodeAttribute(composition.timing, kCgTimeRamp, 0.0) != 0;
        Showing times(composition.timing, fades ? kJustBefore : 0);
        times.FitInto(scene_.duration);
        if (!GetNodeAttribute(composition.timing, kAfterBreaks, times.in == 0)) times.Advance(scene_.position);
        const bool resumes = scene_.position != 0;
        if (resumes) engine_.CgCompositionPlay(name, nullptr, -1, 0, 0);
        if (times.comesTooLate || (resumes && times.IsOver())) return;
        const BStr values(composition.values);
        const CG_TIMING record = times.Record();
        if (times.in == 0)
            engine_.CgCompositionPlay(name, values, times.ramp, times.show, times.ramp);
        else
            timing_->CgItemTimingSet(name, kCgComposition, values, &record);
    }

    ICgEngine& engine_;
    const ComPtr<ICgEngineTiming> timing_;    // without it only the elements of blocks get their content
    const CgScene& scene_;
    Groups blocks_, compositions_;
};

}    // namespace

HRESULT CgApplyItemProps(ICgEngine& engine, const CgScene& scene) {
    if (!scene.titles) return S_FALSE;
    // The titles are shown also when the engine fails here.
    if (scene.isEntering && scene.sendsFileTime) ComCall([&] { return engine.CgFileTimeSet(scene.position, 1); });
    CgWalk(engine, scene).Run();
    return S_OK;
}

CgContent DetectCgItemType(const XMLNodePtr& node, const std::string& basePath) {
    const std::string text = node->GetValueText(), path = MakeAbsolutePathText(basePath, text);
    // A title such as "/" or ".." names a folder, and is a text all the same. The channel waits for the answer, so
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
