// What a command item has the list do when it is reached.
#pragma once
#include <nolvaret/ComPtr.h>

#include <optional>
#include <string>
#include <string_view>

#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// A member of the item. Any thread may call. The parameters are one text, or the item's own properties.
class ItemCommand {
public:
    explicit ItemCommand(PropertyTree& props) : props_(props) {}

    // Properties that say how the item is played. All others are parameters.
    static constexpr std::string_view kOfEveryItem[] = {"skip", "schedule_waitstart", "target"};
    static constexpr std::string_view kTargetName = "command_target";
    static constexpr std::string_view kDistantTarget = "target_id";    // the number of an item in another list

    struct Values {
        std::string name;     // empty: none
        std::string param;    // properties as a list: "a='1' b='two words'"
        ComPtr<IUnknown> target;
        std::optional<std::string> targetName;    // of the target in the document that the command comes from
    };
    Values Get() const;
    bool IsSet() const;
    // The parameter as one text; none when the properties are the parameters.
    std::optional<std::string> ParamText() const;

    // A list of attributes as `param` replaces the item's properties; any other text removes them.
    void Set(std::string_view name, std::string_view param, IUnknown* target);
    void SetTarget(IUnknown* target);
    void LinkTarget(IUnknown* target);      // it holds the command, or leads to it: a reference would be a cycle
    ComPtr<IUnknown> KeptTarget() const;    // or the link to it
    // That text, if it is the value of this parameter.
    std::optional<std::string> PlainValueOf(std::string_view parameter) const;
    // After a change of the properties: with a parameter among them they replace the text, whose value joins them.
    void PropsChanged();
    // From an element, whose text is the name. Its attribute "param" is a text as long as it has no other parameter.
    // "command_target" names the target.
    void Load(const XMLParse::XMLNodePtr& element);

private:
    bool HasParameters() const;

    PropertyTree& props_;
    mutable Lock lock_;
    std::string name_ GUARDED_BY(lock_);
    std::optional<std::string> text_ GUARDED_BY(lock_);
    ComPtr<IUnknown> target_ GUARDED_BY(lock_);    // or a link to it
    std::optional<std::string> targetName_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
