/*
 * Passes frames from any thread through a stream that belongs to that thread. OnMediaReceive finds
 * the stream through ThisCaller, filters, returns the first result and keeps the rest for calls
 * without a frame. The lock covers the list of callers but not the filtering, so two threads can
 * filter at once.
 */
#include "family/effects/ZFilters.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "family/effects/EffectGraph.h"
#include "family/effects/PictureStream.h"
#include "family/effects/SampleStream.h"
#include "platform/system/PlainNumbers.h"

namespace nolvaret {
namespace {

constexpr size_t kMostCallers = 3;    // the two sides of a transition, and one that is about to begin

}    // namespace

struct FilterPlugin::Caller {
    // Right because ThisCaller makes the object on the very thread it is for.
    const std::thread::id thread = std::this_thread::get_id();
    std::unique_ptr<FilterStream> stream;
    FilterStream::Frames results;    // not yet taken
};

void FilterPlugin::InitFilter(std::string_view option) {
    chain_.Bind(Tree(), Option<std::string>{option, ""});
    EffectGraph::LoadLibrary();
}

HRESULT FilterPlugin::OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) {
    if (!newFrame) return E_POINTER;
    *newFrame = nullptr;
    const PlainNumbers numbers;
    return ComCall([&] {
        const std::shared_ptr<Caller> caller = ThisCaller();
        // Taken out at once, so nothing old is left after a failure. Of two results the first is
        // returned now and the second on a call without a frame; another such call gives S_FALSE.
        FilterStream::Frames results = std::exchange(caller->results, {});
        if (frame) {
            results.clear();
            const ComPtr<IZFFrame_I> input = QueryFor<IZFFrame_I>(frame);
            if (!input) return E_NOINTERFACE;
            if (HRESULT hr = caller->stream->Filter(chain_.Get(), input.Get(), &results); FAILED(hr)) return hr;
        }
        if (results.empty()) return S_FALSE;
        caller->results.assign(results.begin() + 1, results.end());
        *newFrame = results.front().Detach();
        return S_OK;
    });
}

std::shared_ptr<FilterPlugin::Caller> FilterPlugin::ThisCaller() {
    Hold hold(lock_);
    const auto known = std::find_if(callers_.begin(), callers_.end(),
                                    [](const auto& caller) { return caller->thread == std::this_thread::get_id(); });
    if (known != callers_.end()) {
        // Moves this caller to the end, so the one at the front is the one unused for longest.
        std::rotate(known, known + 1, callers_.end());
        return callers_.back();
    }
    auto caller = std::make_shared<Caller>();
    caller->stream = MakeStream();
    if (!callers_.empty()) caller->stream->GoOnBehind(*callers_.back()->stream);
    // If the thread of the dropped caller is still filtering, the pointer it got from here keeps
    // the object alive; its next call gets a new stream.
    if (callers_.size() == kMostCallers) callers_.erase(callers_.begin());
    return callers_.emplace_back(std::move(caller));
}

std::unique_ptr<FilterStream> ZAudioFilter::MakeStream() { return std::make_unique<SampleStream>(); }
std::unique_ptr<FilterStream> ZVideoFilter::MakeStream() { return std::make_unique<PictureStream>(); }

}    // namespace nolvaret
