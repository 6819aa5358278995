/*
 * Keeps a command's name, target and parameters, the latter in one of two forms: a text in text_,
 * or attributes of the item's property node while text_ has no value. Set and Load choose the
 * form, PropsChanged turns text into attributes, and Get gives either back as one string. lock_
 * guards the fields.
 */
#include "playlist/ItemCommand.h"

#include <algorithm>
#include <vector>

#include "fileobject/ObjectCommands.h"
#include "foundation/TextTools.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

// Left out of the parameter string in Get. "target" isn't among them, so it appears there although
// HasParameters doesn't count it.
constexpr std::string_view kOfTheList[] = {"skip", "schedule_waitstart"};

bool IsParameter(std::string_view name) {
    return std::ranges::none_of(ItemCommand::kOfEveryItem,
                                [name](std::string_view other) { return EqualNoCase(other, name); });
}

}    // namespace

ItemCommand::Values ItemCommand::Get() const {
    Values values;
    std::optional<std::string> text;
    {
        Hold hold(lock_);
        values = {name_, {}, target_, targetName_};
        text = text_;
    }
    // The client gets the linked object, not the link. Attach takes over the reference that
    // LinkedObject_I returns.
    if (const auto link = values.target.As<IZLink_I>())
        values.target = ComPtr<IUnknown>::Attach(link->LinkedObject_I());
    // An empty text still counts as a text, and the properties aren't read then.
    values.param = text ? *text : TrimText(SaveToStream(props_.FindPropsNode(), {.exclude = kOfTheList}));
    return values;
}

bool ItemCommand::IsSet() const {
    Hold hold(lock_);
    return !name_.empty();
}

std::optional<std::string> ItemCommand::ParamText() const {
    Hold hold(lock_);
    return text_;
}

void ItemCommand::Set(std::string_view name, std::string_view param, IUnknown* target) {
    const bool isList = XMLParse::IsAttributeList(param);
    ComPtr<IUnknown> next(target);    // the old one goes with the lock free
    {
        Hold hold(lock_);
        name_ = TrimText(name);
        text_ = isList ? std::nullopt : std::optional<std::string>(param);
        std::swap(target_, next);
        // The name belonged to the target from the loaded document, which this one replaces.
        targetName_.reset();
    }
    XMLNodePtr props = props_.GetPropsNode();
    props->RemoveAttributes();
    if (isList) XMLParse::ParseAttributes(props, param);
}

void ItemCommand::SetTarget(IUnknown* target) {
    // Declared before the hold and so destroyed after it: the old target is released with the lock
    // free.
    ComPtr<IUnknown> next(target);
    Hold hold(lock_);
    std::swap(target_, next);
}

void ItemCommand::LinkTarget(IUnknown* target) {
    ComPtr<IUnknown> link = QueryFor<IZLink_I>(target);
    Hold hold(lock_);
    // Another target may have been set meanwhile, and that one stays.
    if (target_.Get() == target) std::swap(target_, link);
}

ComPtr<IUnknown> ItemCommand::KeptTarget() const {
    Hold hold(lock_);
    return target_;
}

bool ItemCommand::HasParameters() const {
    std::vector<std::string> names;
    props_.FindPropsNode()->ListAttributeNames(&names);
    return std::ranges::any_of(names, IsParameter);
}

std::optional<std::string> ItemCommand::PlainValueOf(std::string_view parameter) const {
    Hold hold(lock_);
    const bool isGiven = text_ && !text_->empty() && !parameter.empty();
    return isGiven && EqualNoCase(PlainParameterOf(name_), parameter) ? text_ : std::nullopt;
}

void ItemCommand::PropsChanged() {
    // A change of "skip" alone, for example, leaves the text in force.
    if (!HasParameters()) return;
    Hold hold(lock_);
    const std::string_view name = PlainParameterOf(name_);
    // If the name's plain parameter is p and the text is 5, a new b='2' leads to p and b as
    // attributes and no text. Without a plain parameter the text is dropped.
    if (text_ && !text_->empty() && !name.empty()) props_.GetPropsNode()->SetAttributeT(name, *text_, false, 0);
    text_.reset();
}

void ItemCommand::Load(const XMLNodePtr& element) {
    const XMLNodePtr props = props_.GetPropsNode();
    props->RemoveAttributes();
    MergeNodes(element, props, false, eZUT_Update);
    std::string param;
    props->GetAttribute("param", &param);
    std::string target;
    const bool hasTarget = props->GetAttribute(kTargetName, &target);
    // Both must be gone before HasParameters looks, or they would count as parameters themselves.
    props->RemoveAttributes({"param", kTargetName});
    const bool isText = !HasParameters();
    // param='5' alone becomes the text 5. With b='2' beside it, param returns as an ordinary
    // attribute and there is no text.
    if (!isText && element->GetAttribute("param", nullptr)) props->SetAttributeT("param", param);
    Hold hold(lock_);
    name_ = TrimText(element->GetValueText());
    text_ = isText ? std::optional(param) : std::nullopt;
    targetName_ = hasTarget ? std::optional(target) : std::nullopt;
}

}    // namespace nolvaret
