// The lists of this process by their names, also those that nobody can play yet since they haven't started.
#pragma once
#include <nolvaret/ComPtr.h>

#include <string_view>

struct IZLink_I;

namespace nolvaret {

// Its own list, for as long as it lives.
class AllLists {
public:
    explicit AllLists(IUnknown* list);
    ~AllLists();
    AllLists(const AllLists&) = delete;
    AllLists& operator=(const AllLists&) = delete;

    static ComPtr<IUnknown> Find(std::string_view name);

private:
    const ComPtr<IZLink_I> link_;
};

}    // namespace nolvaret
