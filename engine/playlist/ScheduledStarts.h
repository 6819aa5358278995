// What the list does for its scheduler.
#pragma once
#include "playlist/ItemList.h"
#include "playlist/Scheduler.h"

namespace nolvaret {

class PlaylistParts;

// Towards the list the scheduler's thread is one more client.
class ScheduledStarts final : public ScheduleTarget {
public:
    explicit ScheduledStarts(PlaylistParts& list) : list_(list) {}

    IUnknown* Identity() override;
    // Opens the item on the pool, so that a slow one holds up no other entry. What is on air is left alone.
    std::shared_ptr<void> PrepareTask(IZItem* item) override;
    // A command is executed. Any other item goes on air from its start, in one step, also when the list is stopped or
    // plays inside another one. Z_E_INDEX: it isn't in the list.
    HRESULT SchedulerPosSet_I(IZItem* item, StartTime::Kind kind) override;

private:
    bool ComesByItself(const ItemList::Item& item) const;

    PlaylistParts& list_;
};

}    // namespace nolvaret
