// The object that plays an item, and who else has it.
#pragma once
#include <atomic>
#include <memory>

#include "foundation/AutoObj.h"
#include "platform/system/Lock.h"
#include "playlist/ContainerLink.h"
#include "playlist/ObjectRecord.h"

namespace nolvaret {

class CCoZItem;
class ItemFilm;

// A member of the item. Several items may play one object, also in other lists. If that is a list, it plays into one
// container at a time: that of the item to which it is bound. Any thread may call.
class ItemObject {
public:
    ItemObject(ItemFilm& item, const ContainerLink& container) : item_(item), container_(container) {}

    ComPtr<IUnknown> Get() const { return inner_.object.Get(); }            // empty for a command
    ComPtr<IUnknown> Original() const { return original_.object.Get(); }    // while a copy plays in its place
    std::shared_ptr<ObjectRecord> Record() const;
    void Begin(const ComPtr<IUnknown>& object);
    ComPtr<IUnknown> Replace(const ComPtr<IUnknown>& object);    // hands out the old one as it is
    bool Leave();                                                // before the item goes. True: nobody else plays it

    void Bind();
    void Unbind();    // another item may take it over
    bool IsUnboundList() const { return !inner_.isBound && Get().As<IZContainerItem_I>(); }
    bool IsInOtherList() const;    // which may play it later
    // The item that keeps it open in another list, since it plays there or comes next. A feed is closed all the same:
    // it may have lost its sender, or have to leave its port.
    ComPtr<CCoZItem> FindHeir() const;

    // Before a copy plays in its place, until it is taken back.
    void KeepOriginal();
    void TakeOriginalBack();

private:
    struct Bound {
        CAutoObj<IUnknown> object;
        std::atomic<bool> isBound{false};    // a list, which has our container for its own through us
    };
    ComPtr<IZLink_I> Link() const;
    bool Exchange(ComPtr<IUnknown>* object);
    void GiveUp(const ComPtr<IUnknown>& nested) const;
    void LeaveOriginal();

    ItemFilm& item_;
    const ContainerLink& container_;
    Bound inner_, original_;
    mutable Lock recordLock_;
    std::shared_ptr<ObjectRecord> record_ GUARDED_BY(recordLock_);
};

}    // namespace nolvaret
