// What a command item has the list do when it is reached.
#pragma once
#include <nolvaret/ComPtr.h>

#include <string>
#include <string_view>

#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// A member of the item. Any thread may call. The parameters are one text, or the item's own properties.
class ItemCommand {
public:
    explicit ItemCommand(PropertyTree& props) : props_(props) {}

    // Properties that the list reads of every item. All others are parameters.
    static constexpr std::string_view kOfEveryItem[] = {"skip", "schedule_waitstart", "target"};
    static bool IsParameter(std::string_view name);

    struct Values {
        std::string name;     // empty: none
        std::string param;    // properties as a list: "a='1' b='two words'"
        ComPtr<IUnknown> target;
    };
    Values Get() const;
    bool IsSet() const;
    // The parameter text alone; empty when the properties are the parameters.
    std::string ParamText() const;

    // A list of attributes as `param` replaces the item's properties; any other text removes them.
    void Set(std::string_view name, std::string_view param, IUnknown* target);
    void SetName(std::string_view name);
    // Leaves the properties alone; an empty text makes them the parameters.
    void SetParamText(std::string_view param);

private:
    PropertyTree& props_;
    mutable Lock lock_;
    std::string name_ GUARDED_BY(lock_), param_ GUARDED_BY(lock_);
    ComPtr<IUnknown> target_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
