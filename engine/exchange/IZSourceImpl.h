// The pulled side of a sender: readers that take its frames at their own pace.
#pragma once
#include <memory>

#include "exchange/ExchangeInterfaces.h"
#include "foundation/OnDemand.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

class ExternalClients;
class FrameSource;

// Any thread may call; frames are put by one at a time. A reader is made by its first call, with id 0, and has a queue
// of its own, of a few frames: a slow one loses the oldest.
class IZSourceImpl : public IZSource_I, public IZFExternal {
public:
    // ---- IZSource_I ----
    HRESULT SourceFrameGet(int64_t maxWait, IZFrame** frame, int32_t flags) override;
    HRESULT SourceFrameGetEx(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags) override;
    HRESULT SourceReaderAttach_I(int64_t* reader) override;
    HRESULT SourceReaderDetach_I(int64_t reader) override;

    // ---- IZFExternal, which IZSource_I repeats ----
    HRESULT GetCurrentProcessId(uint32_t* process) override;
    HRESULT ClientAttach(uint32_t process) override;
    HRESULT ClientDetach(uint32_t process) override;
    HRESULT ClientsCheck(int32_t* noClientsFd) override;

    // ---- For the object itself ----

    // Readers get what is queued, then E_ABORT until the next pure Break frame.
    HRESULT ReadersFlush_I();
    // Readers get what is queued, then Z_E_END_OF_MEDIA until the next pure Break frame.
    HRESULT SignalStop_I();

protected:
    IZSourceImpl();
    ~IZSourceImpl();

    FrameSource& Source();
    bool HasSource() const { return source_.Made(); }    // since it was first needed

    virtual PropertyTree& Tree() = 0;

private:
    HRESULT Get(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags);

    LazyPart<FrameSource> source_;
    LazyPart<ExternalClients> clients_;
};

}    // namespace nolvaret
