// No list may come to hold itself, nor to play itself by its name.
#pragma once
#include <nolvaret/ComPtr.h>

#include <set>
#include <string>
#include <vector>

namespace nolvaret {

// Whether the object is `part`, or holds it at any depth: as an item, a break or a background, or inside one of those.
// With `followed` also what it plays by the name of another list; the names gather there.
using ListNames = std::set<std::string>;
bool HoldsObject(IUnknown* object, IUnknown* part, ListNames* followed = nullptr);
// The same seen from inside: whether the container is that object, or leads up to it. So does an item that has left it.
// An item that plays a list stands for that.
bool IsInside(IUnknown* container, IUnknown* object);
// Whether an item's object, or the container of that item, would play itself by name.
bool ClosesRing(IUnknown* object, IUnknown* container);
// With that target.
bool WouldCloseRing(IUnknown* object, const char16_t* target, const char16_t* params, IUnknown* container);
// Whether a target is that list by its own name. Two lists may be each other's background.
bool IsNameOf(IUnknown* list, const char16_t* target, const char16_t* params);

// What a client puts into a list, or into an item as its break. The caller has it from the first look until the entry
// is there, and later additions on other threads count it meanwhile: so two lists can't come to hold each other.
class Addition {
public:
    Addition(const ComPtr<IUnknown>& object, IUnknown* container);
    ~Addition();
    Addition(const Addition&) = delete;
    Addition& operator=(const Addition&) = delete;

    bool ClosesRing() const;    // the container would come to hold itself

private:
    struct Edge {
        ComPtr<IUnknown> object, container;
    };
    struct Table;
    static Table& All();
    std::vector<Edge> Earlier() const;

    const Edge edge_;    // without an object where the item gets one of its own
};

}    // namespace nolvaret
