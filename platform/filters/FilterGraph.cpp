/*
 * Holds the filters of a graph, connects their pins and moves them together between stopped,
 * paused and running. RenderFile builds a chain from the front: it tries splitters, Render tries
 * renderers for each of their outputs, and Connect puts a decoder in between where a direct
 * connection fails. The list, the load terms and the set of ends still playing share lock_, which
 * is released before filters or pins are called; loops therefore walk the copy from Filters().
 * State changes are serialized by changeLock_, and filters and connections can be changed only
 * while the graph is stopped.
 */
#include "platform/filters/FilterGraph.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <chrono>
#include <map>

#include "platform/com/ClassTable.h"
#include "platform/filters/Enumerator.h"

namespace nolvaret {

namespace {

class MonotonicClock final : public ComObject<MonotonicClock, IReferenceClock> {
public:
    using Exposes = Interfaces<IReferenceClock>;

    // In units of 100 ns, so one second is 10,000,000. The steady clock doesn't jump when the
    // system time is set.
    HRESULT GetTime(int64_t* time) override {
        if (!time) return E_POINTER;
        *time = std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count() / 100;
        return S_OK;
    }
};

// Null if there is no such pin; CheckCanConnect turns that into E_POINTER, so callers here pass
// the result on untested.
ComPtr<IPin> FirstPin(IBaseFilter* filter, PIN_DIRECTION direction) {
    const PinList pins = PinsOf(filter, direction);
    return pins.empty() ? nullptr : pins.front();
}

// Whether samples arrive here and go no further.
bool IsEnd(IBaseFilter* filter) {
    // A renderer that nothing feeds doesn't count, or ExpectCompletion would wait for an end that
    // gets no samples.
    return !FirstPin(filter, PINDIR_OUTPUT) && FiltersFrom(filter, PINDIR_INPUT).size() > 1;
}

// Every filter before those that feed it.
FilterList EndsFirst(const FilterList& filters) {
    // A filter has more followers than any filter it feeds, so sorting by their number is enough:
    // in source, decoder, renderer the renderer comes first and the source last. Filters with
    // equal numbers keep their order in the list.
    std::multimap<size_t, ComPtr<IBaseFilter>> byFollowers;
    for (const ComPtr<IBaseFilter>& filter : filters)
        byFollowers.emplace(FiltersFrom(filter.Get(), PINDIR_OUTPUT).size(), filter);
    FilterList ordered;
    for (const auto& [followers, filter] : byFollowers) ordered.push_back(filter);
    return ordered;
}

}    // namespace

FilterGraph::FilterGraph() : clock_(MakeObject<MonotonicClock>()) {}

// Stop comes first because RemoveFilter refuses while the graph isn't stopped.
void FilterGraph::FinalRelease() {
    Stop();
    for (const ComPtr<IBaseFilter>& filter : Filters()) RemoveFilter(filter.Get());    // pins hold each other
}

// ---- Filters ----

FilterList FilterGraph::Filters() const {
    Hold hold(lock_);
    return filters_;
}

// With "Decoder" and "Decoder 2" taken, a wanted "Decoder" becomes "Decoder 3".
std::string FilterGraph::FreeName(const std::string& wanted) const {
    std::set<std::string> taken;
    for (const ComPtr<IBaseFilter>& filter : Filters()) taken.insert(NameOf(filter.Get()));
    std::string name = wanted;
    for (int number = 2; taken.contains(name); ++number) name = wanted + ' ' + std::to_string(number);
    return name;
}

// The filter enters the list only after it has agreed to join. VFW_S_DUPLICATE_NAME is a success:
// the filter is in the graph, under another name than the wanted one.
HRESULT FilterGraph::AddFilter(IBaseFilter* filter, const char16_t* name) {
    if (!filter) return E_POINTER;
    if (state_ != State_Stopped) return VFW_E_NOT_STOPPED;
    return ComCall([&] {
        const std::string wanted = ToUtf8(name), given = FreeName(wanted);
        if (HRESULT hr = filter->JoinFilterGraph(this, ToUtf16(given).c_str()); FAILED(hr)) return hr;
        filter->SetSyncSource(clock_.Get());
        Hold hold(lock_);
        filters_.emplace_back(filter);
        return given == wanted ? S_OK : VFW_S_DUPLICATE_NAME;
    });
}

HRESULT FilterGraph::RemoveFilter(IBaseFilter* filter) {
    if (!filter) return E_POINTER;
    if (state_ != State_Stopped) return VFW_E_NOT_STOPPED;
    return ComCall([&] {
        // The list may have held the last reference, and the filter is still needed below.
        const ComPtr<IBaseFilter> leaving(filter);
        {
            Hold hold(lock_);
            if (std::erase(filters_, leaving) == 0) return VFW_E_NOT_IN_GRAPH;
        }
        for (const ComPtr<IPin>& pin : PinsOf(filter)) {
            // The peer must be fetched before the pin disconnects and forgets it. Both sides are
            // disconnected, since each holds a reference to the other.
            if (const ComPtr<IPin> peer = PeerOf(pin.Get())) peer->Disconnect();
            pin->Disconnect();
        }
        filter->SetSyncSource(nullptr);
        filter->JoinFilterGraph(nullptr, nullptr);
        return S_OK;
    });
}

// Lists the filters as they were at the call; later changes neither show up nor put the enumerator
// out of sync.
HRESULT FilterGraph::EnumFilters(IEnumFilters** filters) {
    return ComCall([&] { return CComDSEnum<IEnumFilters>::Create(filters, Filters()); });
}

void FilterGraph::LoadTermsSet_I(const LoadTerms& terms) {
    Hold hold(lock_);
    loadTerms_ = terms;
}

LoadTerms FilterGraph::LoadTermsGet_I() const {
    Hold hold(lock_);
    return loadTerms_.value_or(LoadTerms());
}

// ---- Connections ----

HRESULT FilterGraph::CheckCanConnect(IPin* output, IPin* input) const {
    if (!output || !input) return E_POINTER;
    if (state_ != State_Stopped) return VFW_E_NOT_STOPPED;
    const ComPtr<IBaseFilter> from = FilterOf(output), to = FilterOf(input);
    const FilterList filters = Filters();
    if (!Contains(filters, from.Get()) || !Contains(filters, to.Get())) return VFW_E_NOT_IN_GRAPH;
    if (!HasDirection(output, PINDIR_OUTPUT) || !HasDirection(input, PINDIR_INPUT)) return VFW_E_INVALID_DIRECTION;
    if (PeerOf(output) || PeerOf(input)) return VFW_E_ALREADY_CONNECTED;
    // With A feeding B, a connection from B's output to A's input is refused, because B is already
    // among the filters that A leads to.
    return Contains(FiltersFrom(to.Get(), PINDIR_OUTPUT), from.Get()) ? VFW_E_CIRCULAR_GRAPH : S_OK;
}

HRESULT FilterGraph::ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) {
    return ComCall([&] {
        if (HRESULT hr = CheckCanConnect(output, input); FAILED(hr)) return hr;
        return output->Connect(input, type);
    });
}

HRESULT FilterGraph::Disconnect(IPin* pin) {
    if (!pin) return E_POINTER;
    return state_ == State_Stopped ? pin->Disconnect() : VFW_E_NOT_STOPPED;
}

// Tries the classes of a role in the order of the list and keeps the first filter that `use`
// succeeds with. The result is otherwise the last failure, or VFW_E_NOT_FOUND if no filter could
// be created.
HRESULT FilterGraph::TryFilters(FilterRole role, const char16_t* name,
                                const std::function<HRESULT(IBaseFilter*)>& use) {
    HRESULT hr = VFW_E_NOT_FOUND;
    for (const GUID& classId : FilterClasses(role)) {
        const ComPtr<IBaseFilter> filter = CreateClass<IBaseFilter>(classId);
        if (!filter) continue;
        // The filter must be in the graph before `use` runs, as CheckCanConnect accepts only pins
        // of its filters.
        if (hr = AddFilter(filter.Get(), name); FAILED(hr)) continue;
        if (hr = ComCall([&] { return use(filter.Get()); }); SUCCEEDED(hr)) return S_OK;
        // This also undoes connections that `use` made before it failed, so the next candidate
        // finds the output pin free.
        RemoveFilter(filter.Get());
    }
    return hr;
}

HRESULT FilterGraph::Connect(IPin* output, IPin* input) {
    return ComCall([&] {
        if (HRESULT hr = CheckCanConnect(output, input); FAILED(hr)) return hr;
        if (SUCCEEDED(output->Connect(input, nullptr))) return S_OK;
        // The decoder's input goes first, since a decoder can usually name its output types only
        // when it knows what it is fed.
        const HRESULT hr = TryFilters(FilterRole::Decoder, u"Decoder", [&](IBaseFilter* decoder) {
            const HRESULT fed = ConnectDirect(output, FirstPin(decoder, PINDIR_INPUT).Get(), nullptr);
            return FAILED(fed) ? fed : ConnectDirect(FirstPin(decoder, PINDIR_OUTPUT).Get(), input, nullptr);
        });
        return FAILED(hr) ? VFW_E_CANNOT_CONNECT : S_OK;
    });
}

HRESULT FilterGraph::Render(IPin* output) {
    if (!output) return E_POINTER;
    if (state_ != State_Stopped) return VFW_E_NOT_STOPPED;
    const HRESULT hr = ComCall([&] {
        // Connect may add a decoder of its own, so a renderer that can't take the output directly
        // still gets its chance.
        return TryFilters(FilterRole::Renderer, u"Renderer", [&](IBaseFilter* renderer) {
            return Connect(output, FirstPin(renderer, PINDIR_INPUT).Get());
        });
    });
    return FAILED(hr) ? VFW_E_CANNOT_RENDER : S_OK;
}

HRESULT FilterGraph::RenderFile(const char16_t* path) {
    if (!path) return E_POINTER;
    const auto render = [&](IBaseFilter* splitter) {
        const ComPtr<IFileSourceFilter> file = QueryFor<IFileSourceFilter>(splitter);
        if (HRESULT hr = file ? file->Load(path, nullptr) : E_NOINTERFACE; FAILED(hr)) return hr;
        // One rendered output is enough: if the sound finds a renderer and the picture doesn't,
        // the file counts as rendered and the other pin stays free. If none does, the splitter is
        // removed and the next one tried.
        HRESULT hr = VFW_E_CANNOT_RENDER;
        for (const ComPtr<IPin>& pin : PinsOf(splitter, PINDIR_OUTPUT))
            if (SUCCEEDED(Render(pin.Get()))) hr = S_OK;
        return hr;
    };
    return ComCall([&] { return TryFilters(FilterRole::Splitter, u"Splitter", render); });
}

// ---- States ----

HRESULT FilterGraph::GetState(uint32_t, FILTER_STATE* state) {
    if (!state) return E_POINTER;
    *state = state_;
    return S_OK;
}

HRESULT FilterGraph::SetState(FILTER_STATE state) {
    // Tested before the lock, so that a filter which calls back from its own Run, Pause or Stop
    // gets an error instead of waiting for the change it is part of. Other threads wait.
    if (changer_ == std::this_thread::get_id()) return VFW_E_WRONG_STATE;
    Hold hold(changeLock_);
    if (state_ == state) return S_OK;
    changer_ = std::this_thread::get_id();
    const HRESULT hr = ComCall([&] { return SetFilterStates(state); });
    // A start that fails halfway stops all filters again, and the caller still gets the first
    // error.
    if (FAILED(hr) && state != State_Stopped) ComCall([&] { return SetFilterStates(State_Stopped); });
    changer_ = std::thread::id();
    return hr;
}

HRESULT FilterGraph::SetFilterStates(FILTER_STATE state) {
    // Only when leaving the stopped state: going from paused to running must not bring back ends
    // that have already completed.
    if (state_ == State_Stopped) ExpectCompletion();
    if (state != State_Stopped) state_ = state;    // the graph counts as stopped only while all filters are
    int64_t now = 0;
    // Read once, so that all filters run from the same start time.
    clock_->GetTime(&now);
    HRESULT result = S_OK;
    for (const ComPtr<IBaseFilter>& filter : EndsFirst(Filters())) {
        const HRESULT hr = state == State_Running  ? filter->Run(now)
                           : state == State_Paused ? filter->Pause()
                                                   : filter->Stop();
        // A start gives up at the first failure. A stop goes on to the remaining filters and
        // reports the last failure, and the graph then counts as stopped.
        if (FAILED(hr) && state != State_Stopped) return hr;
        if (FAILED(hr)) result = hr;
    }
    state_ = state;
    return result;
}

// ---- Events and seeking ----

void FilterGraph::ExpectCompletion() {
    // The addresses only serve to recognize the sender in Notify and are never turned back into
    // pointers.
    std::set<intptr_t> ends;
    for (const ComPtr<IBaseFilter>& filter : Filters())
        if (IsEnd(filter.Get())) ends.insert(reinterpret_cast<intptr_t>(filter.Get()));
    Hold hold(lock_);
    playingEnds_ = std::move(ends);
}

HRESULT FilterGraph::Notify(int32_t code, intptr_t first, intptr_t second) {
    return ComCall([&] {
        if (code == EC_COMPLETE) {
            Hold hold(lock_);
            // With two ends, the first completion leaves one in the set and is swallowed; the
            // second empties it and is queued, with 0 in place of the filter. A repeated
            // completion, or one from a filter not in the set, is swallowed too.
            if (playingEnds_.erase(std::exchange(second, 0)) == 0 || !playingEnds_.empty()) return S_OK;
        }
        QueueEvent(code, first, second);
        return S_OK;
    });
}

// The first filter in the list that can seek and has no output pins; null if there is none.
ComPtr<IMediaSeeking> FilterGraph::SeekingTarget() {
    for (const ComPtr<IBaseFilter>& filter : Filters())
        if (ComPtr<IMediaSeeking> seeking = filter.As<IMediaSeeking>();
            seeking && !FirstPin(filter.Get(), PINDIR_OUTPUT))
            return seeking;
    return nullptr;
}

HRESULT FilterGraph::SetPositions(int64_t* current, uint32_t currentFlags, int64_t* stop, uint32_t stopFlags) {
    return ComCall([&] {
        // Ends that had completed may play again after the seek. Unless they are back in the set
        // beforehand, their next completion would be swallowed.
        ExpectCompletion();
        return SeekingForwarder::SetPositions(current, currentFlags, stop, stopFlags);
    });
}

}    // namespace nolvaret
