// The state of an object that the items which play it share.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "foundation/AutoObj.h"
#include "platform/com/Object.h"
#include "playlist/DiskLook.h"
#include "playlist/ItemCue.h"
#include "playlist/ItemOpening.h"
#include "playlist/ItemUse.h"

namespace nolvaret {

// One for each object that is inside an item, across all lists. Any thread may call.
class ObjectRecord {
public:
    enum class Role {
        Player,
        Owner,    // plays a copy, and comes back to the object
    };
    // `object` is an identity, and alive until the item leaves. A command has none, and gets a record of its own.
    static std::shared_ptr<ObjectRecord> Join(IUnknown* object, IZLink_I* item, Role role = Role::Player);
    bool Leave(IZLink_I* item, Role role = Role::Player);           // true: no other item plays the object
    static std::shared_ptr<ObjectRecord> Find(IUnknown* object);    // null: no item has it

    int32_t Number() const { return number_; }    // a running one, never 0
    // The players that are still alive. Holders: with the owners.
    std::vector<ComPtr<IUnknown>> Items() const;
    std::vector<ComPtr<IUnknown>> Holders() const;

    ItemCue cue;
    ItemUse use;
    ItemOpening opening;
    DiskLook disk;
    std::atomic<int> startsSoon{0};                                    // counts those that keep it open for that
    std::atomic<std::chrono::steady_clock::time_point> openUntil{};    // see ItemCloser::KeepOpen
    std::atomic<uint64_t> sentAhead{0};    // the object's stretch: see ItemStarter::SendAhead
    std::atomic<uint64_t> seeks{0};        // counted, so that an end of stream from before a seek is ignored
    CAutoObj<IZLink_I> lastOnAir;          // of its items: the object stands where that one has left it

private:
    std::vector<ComPtr<IZLink_I>>& In(Role role) { return role == Role::Player ? players_ : owners_; }

    IUnknown* object_ = nullptr;
    int32_t number_ = 0;
    std::vector<ComPtr<IZLink_I>> players_, owners_;    // under the lock of the table of all records
};

}    // namespace nolvaret
