// IZScheduler: the tasks of a playlist, commands that run at their time of day.
#pragma once
#include <nolvaret/Interfaces.h>

namespace nolvaret {

class PlaylistParts;

// Items of the list that have a start time are entries of the same schedule. Counts and indexes leave them out.
class IZSchedulerImpl : public IZScheduler {
public:
    HRESULT SchedulerGetCount(int32_t* count) override;
    // -1 is the next task to run, -2 the one after it.
    HRESULT SchedulerGetByIndex(int32_t index, Z_DATETIME* time, BSTR* command, IZItem** task) override;
    HRESULT SchedulerGetByTime(const Z_DATETIME* from, Z_DATETIME* time, BSTR* command, IZItem** task) override;
    HRESULT SchedulerGetNext(int32_t allTasks, int32_t index, Z_DATETIME* time, BSTR* command, IZItem** task) override;
    HRESULT SchedulerCommandAdd(const Z_DATETIME* time, const char16_t* command, const char16_t* param,
                                IUnknown* target, IZItem** task) override;
    HRESULT SchedulerAdd(const Z_DATETIME*, IUnknown*, const char16_t*, const char16_t*, IZItem**) override {
        return E_NOTIMPL;
    }
    // S_FALSE when it removed the task, S_OK when there was none: clients count on that.
    HRESULT SchedulerRemove(IZItem* task) override;
    HRESULT SchedulerRemoveByIndex(int32_t index, int32_t extraCount) override;
    HRESULT SchedulerStatGet(IZItem* task, Z_DATETIME* lastRun, int32_t* runCount) override;

protected:
    virtual PlaylistParts& List() = 0;
};

}    // namespace nolvaret
