// What every filter does alike: its place in a graph, clock, state and the list of its pins.
//
//   class Decoder final : public ComObject<Decoder, BaseFilter> {
//   public:
//       using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist>;
//       ...
//   private:
//       DecoderInput input_{*this, "In"};      // see BasePin.h
//       DecoderOutput output_{*this, "Out"};
//   };
#pragma once
#include <atomic>
#include <string>
#include <string_view>

#include "platform/com/Object.h"
#include "platform/filters/FilterInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. The hooks run with no lock held, so they may call other filters and clients; the graph's
// manager makes one change of state at a time.
class BaseFilter : public IBaseFilter {
public:
    HRESULT GetClassID(GUID* classId) override;
    HRESULT Stop() override { return SetState(State_Stopped); }
    HRESULT Pause() override { return SetState(State_Paused); }
    HRESULT Run(int64_t startTime) override;
    HRESULT GetState(uint32_t timeoutMs, FILTER_STATE* state) override;
    HRESULT SetSyncSource(IReferenceClock* clock) override;
    HRESULT GetSyncSource(IReferenceClock** clock) override;
    HRESULT EnumPins(IEnumPins** pins) override;
    HRESULT FindPin(const char16_t* id, IPin** pin) override;
    HRESULT QueryFilterInfo(FILTER_INFO* info) override;
    HRESULT JoinFilterGraph(IFilterGraph* graph, const char16_t* name) override;
    HRESULT QueryVendorInfo(char16_t**) override { return E_NOTIMPL; }

    FILTER_STATE State() const { return state_; }
    int64_t StartTime() const { return startTime_; }    // of the last Run
    ComPtr<IFilterGraph> Graph() const;                 // empty outside a graph, and once that has gone
    ComPtr<IReferenceClock> Clock() const;
    void NotifyComplete();    // EC_COMPLETE to the graph

protected:
    ~BaseFilter() = default;

    virtual GUID ClassId() const = 0;
    // Null past the last one. A pin that was listed once lives as long as its filter.
    virtual IPin* PinAt(size_t index) = 0;
    // State() is `to` already. Any step occurs, also from stopped straight to running and back. After a failure the
    // state is `from` again, unless the filter was to stop.
    virtual HRESULT OnStateChanged(FILTER_STATE /*from*/, FILTER_STATE /*to*/) { return S_OK; }
    virtual void OnLeftGraph() {}

private:
    HRESULT SetState(FILTER_STATE to);

    std::atomic<FILTER_STATE> state_ = State_Stopped;
    std::atomic<int64_t> startTime_ = 0;
    mutable Lock filterLock_;
    ComPtr<IZLink_I> graph_ GUARDED_BY(filterLock_);    // the graph owns the filter
    std::string name_ GUARDED_BY(filterLock_);
    ComPtr<IReferenceClock> clock_ GUARDED_BY(filterLock_);
};

// A text for a caller who frees it with CoTaskMemFree, and the way back, which frees it.
HRESULT GiveTaskText(std::string_view text, char16_t** result);
std::string TakeTaskText(char16_t* text);

// Cuts what doesn't fit.
void CopyName(std::string_view name, char16_t (&target)[kFilterNameSize]);

}    // namespace nolvaret
