// IZProps for every object: its own tree of properties, and the way to the objects that answer some names for it.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/RWSynchro.h"
#include "framework/PropsRoutes.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call. Nothing here waits for a frame: what frames read and write is bound to the tree (Option.h) and
// never asks for the lock of this class.
//
// IZFProps has the methods of IZProps, so a class may answer either or both.
class IZPropsImpl : public IZFProps {
public:
    HRESULT PropsSet(const char16_t* name, const char16_t* value) override;
    HRESULT PropsGet(const char16_t* name, BSTR* value) override;
    HRESULT PropsGetCount(const char16_t* node, int32_t* count) override;
    HRESULT PropsGetByIndex(const char16_t* node, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) override;
    HRESULT PropsRemove(const char16_t* name) override;
    HRESULT PropsInfoGet(const char16_t* name, eZInfoType type, BSTR* info) override;
    HRESULT PropsOptionGetCount(const char16_t* name, int32_t* count) override;
    HRESULT PropsOptionGetByIndex(const char16_t* name, int32_t index, BSTR* value, BSTR* help) override;
    HRESULT PropsOptionSetByIndex(const char16_t* name, int32_t index) override;
    HRESULT PropsOptionGet(const char16_t* name, int32_t* index, BSTR* value, BSTR* help) override;

    // The object's own properties. An object whose other parts ask for Tree() too forwards that to this one.
    PropertyTree& Tree() { return tree_; }

    // Held for reading, it keeps clients from changing options. The object's other locks are never taken under it.
    CRWSynchroLiteRW& PropsLock() { return lock_; }

protected:
    // From the constructor of an object that sends names to others, with its table.
    void InitProps(const PropsRouting& routing) { routing_ = &routing; }

    // The object that answers the names of a route; empty while there is none, and then they are looked up here. Asked
    // anew at every call, with no lock held; it must not wait for a frame.
    virtual ComPtr<IUnknown> GetPropsRedirect(PropsPeer) { return nullptr; }

    // A client has set one of the object's own properties, which is stored already. Without a path everything was set.
    // The result becomes that of PropsSet. No lock is held.
    virtual HRESULT OnPropsSet(std::string_view /*path*/, std::string_view /*value*/) { return S_OK; }

private:
    struct Target {
        ComPtr<IZProps> props;
        std::u16string name;
    };
    Target FindPropsTarget(std::string_view name, PropsCall call) EXCLUDES(lock_);
    std::optional<HRESULT> GetLiveValue(std::string_view name, BSTR* value) EXCLUDES(lock_);

    HRESULT GetLocal(const std::string& path, BSTR* value);
    HRESULT SetLocal(const std::string& path, const std::string& value);
    HRESULT RemoveLocal(const std::string& path);

    // An attribute or a child of a node.
    struct Entry {
        std::string name;
        std::optional<std::string> value;
        bool isNode = false;
        bool isOfRoot = false;    // listed by "_info_", which is no path to it
    };
    HRESULT GetLocalEntry(const std::string& path, int32_t index, Entry* entry);
    std::vector<std::string> GetChoices(const std::string& path);

    PropertyTree tree_;
    CRWSynchroLiteRW lock_;
    const PropsRouting* routing_ = nullptr;
};

}    // namespace nolvaret
