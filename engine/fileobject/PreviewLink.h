// The object that shows a player's frames on a screen: made with the player, fed by it, and told its options.
#pragma once
#include <nolvaret/Interfaces.h>

#include <optional>
#include <string_view>

#include "foundation/AutoObj.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

class IZProxyImpl2;

// A member of the player. Without a preview class in this process everything here does nothing.
class PreviewLink {
public:
    void Create();
    void Release() { preview_.Release(); }
    ComPtr<IZObject> Get() const { return preview_.Get(); }

    // Frames flow from a start of the player to its close.
    void Connect(IUnknown* player, IZProxyImpl2& output, PropertyTree& options);
    void Disconnect(IZProxyImpl2& output);

    // The player's options that concern the preview: all, or one that has changed. Nothing: it is none of them.
    void SetOptions(PropertyTree& options);
    std::optional<HRESULT> SetOption(std::string_view path, std::string_view value);

private:
    CAutoObj<IZObject> preview_;
};

}    // namespace nolvaret
