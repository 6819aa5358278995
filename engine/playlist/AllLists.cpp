/*
 * Keeps one table of links for the whole process, which each AllLists object enters when it is
 * made and leaves when it goes, and searches it by name.
 */
#include "playlist/AllLists.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Interfaces.h>

#include <vector>

#include "foundation/TextTools.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

struct ListTable {
    Lock lock;
    std::vector<ComPtr<IZLink_I>> links GUARDED_BY(lock);
};

ListTable& Lists() {
    static ListTable& table = *new ListTable;    // lists may outlive main
    return table;
}

}    // namespace

AllLists::AllLists(IUnknown* list) : link_(QueryFor<IZLink_I>(list)) {
    Hold hold(Lists().lock);
    Lists().links.push_back(link_);
}

AllLists::~AllLists() {
    Hold hold(Lists().lock);
    std::erase(Lists().links, link_);
}

ComPtr<IUnknown> AllLists::Find(std::string_view name) {
    std::vector<ComPtr<IZLink_I>> links;
    {
        // Copied, so that the calls into the lists below run without the lock, and lists can come
        // and go meanwhile.
        Hold hold(Lists().lock);
        links = Lists().links;
    }
    for (const ComPtr<IZLink_I>& link : links) {
        ComPtr<IUnknown> list = ComPtr<IUnknown>::Attach(link->LinkedObject_I());
        const ComPtr<IZObject> object = list.As<IZObject>();
        BStr own;
        // Case doesn't count, and of several lists with one name the earliest in the table wins.
        if (object && SUCCEEDED(object->ObjectNameGet(own.Put())) && EqualNoCase(own.Utf8(), name)) return list;
    }
    return nullptr;
}

}    // namespace nolvaret
