// The state of an object that the items which play it share.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "platform/com/Object.h"
#include "playlist/ItemCue.h"
#include "playlist/ItemOpening.h"
#include "playlist/ItemUse.h"

namespace nolvaret {

// One for each object that is inside an item, across all lists. Any thread may call.
class ObjectRecord {
public:
    // `object` is an identity, and alive until the item leaves. A command has none, and gets a record of its own.
    static std::shared_ptr<ObjectRecord> Join(IUnknown* object, IZLink_I* item);
    bool Leave(IZLink_I* item);                                     // true: no other item plays the object
    static std::shared_ptr<ObjectRecord> Find(IUnknown* object);    // null: no item plays it

    int32_t Number() const { return number_; }      // a running one, never 0
    std::vector<ComPtr<IUnknown>> Items() const;    // those that are still alive

    ItemCue cue;
    ItemUse use;
    ItemOpening opening;
    std::atomic<int> startsSoon{0};     // counts those that keep it open for that
    std::atomic<uint64_t> delays{0};    // counted: how often its close was put off
    std::atomic<uint64_t> seeks{0};     // counted, so that an end of stream from before a seek is ignored

private:
    IUnknown* object_ = nullptr;
    int32_t number_ = 0;
    std::vector<ComPtr<IZLink_I>> items_;    // under the lock of the table of all records
};

}    // namespace nolvaret
