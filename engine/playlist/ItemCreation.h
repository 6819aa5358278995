// From what a client names to an item that can play it.
#pragma once
#include "playlist/CCoZItem.h"

namespace nolvaret {

// What a client gives for a new item. Texts may be null.
struct ItemOrder {
    IUnknown* object = nullptr;    // plays it; or, with the parameter "copy", is only the pattern
    const char16_t* path = nullptr;
    const char16_t* params = nullptr;
};

// How the item's object starts out.
enum class Opening {
    Closed,    // until it is needed
    Open,      // so that a file that can't be played isn't taken into the list
    Playing,
};

// `container`: the list, unless the item stands for itself. A failure leaves nothing behind.
HRESULT CreateItemObject(const ItemOrder& order, Opening opening, IUnknown* container, ComPtr<CCoZItem>* item);

// The object that plays the items of an XML element of this name: "file", "playlist" or "live". E_FAIL for others.
HRESULT CreateInnerObject(std::string_view kind, ComPtr<IZObject>* object);

}    // namespace nolvaret
