// The manager of a graph: owns its filters, connects them, and takes them from state to state.
#pragma once
#include <atomic>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/com/Object.h"
#include "platform/filters/DeviceList.h"
#include "platform/filters/GraphEvents.h"
#include "platform/filters/LoadTerms.h"
#include "platform/filters/SeekingForwarder.h"
#include "platform/filters/Topology.h"

namespace nolvaret {

// It has no thread. One thread at a time builds; any may change the state, seek and notify, also a streaming thread
// from inside a delivery. The last reference stops the graph and takes it apart.
class FilterGraph final : public ComObject<FilterGraph, IGraphBuilder, IMediaControl, GraphEvents, IMediaEventSink,
                                           SeekingForwarder, IZLoadTerms_I> {
public:
    using Exposes = Interfaces<IGraphBuilder, IFilterGraph, IMediaControl, IMediaEventEx, IMediaEventSink,
                               IMediaSeeking, IZLoadTerms_I>;

    FilterGraph();

    HRESULT AddFilter(IBaseFilter* filter, const char16_t* name) override;
    HRESULT RemoveFilter(IBaseFilter* filter) override;
    HRESULT EnumFilters(IEnumFilters** filters) override;
    HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) override;
    HRESULT Disconnect(IPin* pin) override;
    HRESULT Connect(IPin* output, IPin* input) override;
    HRESULT Render(IPin* output) override;
    HRESULT RenderFile(const char16_t* path) override;

    // Complete when they return. A filter that fails to start leaves the graph stopped. VFW_E_WRONG_STATE from inside
    // another change.
    HRESULT Run() override { return SetState(State_Running); }
    HRESULT Pause() override { return SetState(State_Paused); }
    HRESULT Stop() override { return SetState(State_Stopped); }
    HRESULT GetState(uint32_t timeoutMs, FILTER_STATE* state) override;

    HRESULT Notify(int32_t code, intptr_t first, intptr_t second) override;
    HRESULT SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) override;

    void LoadTermsSet_I(const LoadTerms& terms) override;
    LoadTerms LoadTermsGet_I() const override;

private:
    void FinalRelease() override;
    ComPtr<IMediaSeeking> SeekingTarget() override;

    FilterList Filters() const;
    std::string FreeName(const std::string& wanted) const;
    HRESULT CheckCanConnect(IPin* output, IPin* input) const;
    // Adds a new filter of each class with that role, until `use` succeeds with one; the others are removed again.
    HRESULT TryFilters(FilterRole role, const char16_t* name, const std::function<HRESULT(IBaseFilter*)>& use);

    HRESULT SetState(FILTER_STATE state);
    HRESULT SetFilterStates(FILTER_STATE state);
    void ExpectCompletion();

    const ComPtr<IReferenceClock> clock_;
    Lock changeLock_;    // one change of state at a time; no delivery waits for it by itself > lock_
    std::atomic<std::thread::id> changer_{};
    std::atomic<FILTER_STATE> state_ = State_Stopped;

    mutable Lock lock_;
    std::optional<LoadTerms> loadTerms_ GUARDED_BY(lock_);
    FilterList filters_ GUARDED_BY(lock_);
    std::set<intptr_t> playingEnds_ GUARDED_BY(lock_);    // which have not told EC_COMPLETE yet
};

}    // namespace nolvaret
