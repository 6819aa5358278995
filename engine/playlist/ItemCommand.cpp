#include "playlist/ItemCommand.h"

#include <algorithm>

#include "foundation/TextTools.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

bool ItemCommand::IsParameter(std::string_view name) {
    return std::ranges::none_of(kOfEveryItem, [name](std::string_view other) { return EqualNoCase(other, name); });
}

ItemCommand::Values ItemCommand::Get() const {
    Values values;
    {
        Hold hold(lock_);
        values = {name_, param_, target_};
    }
    if (values.param.empty()) values.param = TrimText(XMLParse::SaveToStream(props_.FindPropsNode()));
    return values;
}

bool ItemCommand::IsSet() const {
    Hold hold(lock_);
    return !name_.empty();
}

std::string ItemCommand::ParamText() const {
    Hold hold(lock_);
    return param_;
}

void ItemCommand::Set(std::string_view name, std::string_view param, IUnknown* target) {
    const bool isList = XMLParse::IsAttributeList(param);
    ComPtr<IUnknown> next(target);    // the old one goes with the lock free
    {
        Hold hold(lock_);
        name_ = name;
        param_ = isList ? std::string_view() : param;
        std::swap(target_, next);
    }
    XMLParse::XMLNodePtr props = props_.GetPropsNode();
    props->RemoveAttributes();
    if (isList) XMLParse::ParseAttributes(props, param);
}

void ItemCommand::SetName(std::string_view name) {
    Hold hold(lock_);
    name_ = name;
}

void ItemCommand::SetParamText(std::string_view param) {
    Hold hold(lock_);
    param_ = param;
}

}    // namespace nolvaret
