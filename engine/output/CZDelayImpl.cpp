#include "output/CZDelayImpl.h"

#include <nolvaret/BStr.h>

#include <condition_variable>
#include <optional>
#include <utility>

#include "formats/NodeExport.h"
#include "foundation/FrameRuntime.h"
#include "foundation/SimpleThread.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "platform/com/ClassTable.h"

namespace nolvaret {
namespace {

constexpr Option<bool> kEnabled{"mdelay.enabled", false};
constexpr Option<bool> kLivePreview{"mdelay.live_preview", false};
constexpr Undeclared<bool> kAsync{"mdelay.async", false};

constexpr std::string_view kEngineOptions[] = {
    "mdelay.time",
    "mdelay.quality",
    "mdelay.split_progressive",
    "mdelay.buffer_path",
    "mdelay.buffer_duration",
    "mdelay.buffer_size_mem",
    "mdelay.delete_on_close",
    "mdelay.reset_on_open",
    "mdelay.static_mute",
    "mdelay.static_deinterlace",
};

// What the engine calls the option at this path of the object; empty when it is none of the engine's.
std::optional<std::string_view> EngineOption(std::string_view path) {
    std::string_view name;
    if (!StartsWithNoCase(path, "object::", &name)) return std::nullopt;
    for (std::string_view option : kEngineOptions)
        if (EqualNoCase(name, option)) return option;
    return std::nullopt;
}

// Null when the engine gives no frame, for whatever reason.
ComPtr<IZFFrame_I> PassThrough(IZPlugin* engine, IUnknown* sender, IZFFrame_I* frame) {
    ComPtr<IUnknown> result;
    ComCall([&] { return engine->OnMediaReceive(0, sender, frame, result.Put()); });
    return result.As<IZFFrame_I>();
}

}    // namespace

// Calls the engine beside the frame thread, for one frame at a time.
class CZDelayImpl::Worker {
public:
    explicit Worker(IZPlugin* engine) : engine_(engine) {}
    ~Worker() { Stop(); }

    HRESULT Start() { return thread_.Start("delay", this, &Worker::DelayBufferThread); }
    void Stop() {
        thread_.Stop();
        Hold hold(lock_);
        stopped_ = true;
        done_.notify_all();
    }

    // Hands over a frame, and gives the engine's answer to the one before. Null for the first.
    ComPtr<IZFFrame_I> Exchange(ComPtr<IZFFrame_I> frame) {
        Hold hold(lock_);
        while (input_ && !stopped_) done_.wait(hold);
        std::swap(input_, frame);
        thread_.Signal();
        return std::exchange(result_, nullptr);
    }

private:
    void DelayBufferThread(ThreadControl& thread) {
        while (thread.Wait()) {
            const ComPtr<IZFFrame_I> frame = Input();
            if (!frame) continue;
            ComPtr<IZFFrame_I> result = PassThrough(engine_.Get(), nullptr, frame.Get());
            Hold hold(lock_);
            std::swap(result_, result);
            input_.Reset();
            done_.notify_all();
        }
    }
    ComPtr<IZFFrame_I> Input() {
        Hold hold(lock_);
        return input_;
    }

    const ComPtr<IZPlugin> engine_;
    Lock lock_;
    std::condition_variable_any done_;
    ComPtr<IZFFrame_I> input_ GUARDED_BY(lock_);    // until its result is there
    ComPtr<IZFFrame_I> result_ GUARDED_BY(lock_);
    bool stopped_ GUARDED_BY(lock_) = false;
    CSimpleThread<Worker> thread_;
};

void CZDelayImpl::InitDefaults(PropertyTree& tree, std::function<void(IZFFrame_I*)> showLive) {
    tree_ = &tree;
    showLive_ = std::move(showLive);
    enabled_.Bind(tree, kEnabled, "object");
    livePreview_.Bind(tree, kLivePreview, "object");
    async_.Bind(tree, kAsync, "object");
}

void CZDelayImpl::CreateDelayObject() {
    StopAndRelease();
    engine_.Set(CreateClass<IZDelay>(CLSID_ZDelay));
    ApplyOptions({}, {});
}

// ---- Options ----

std::optional<HRESULT> CZDelayImpl::ApplyOptions(std::string_view path, std::string_view value) {
    const ComPtr<IZProps> engine = engine_.Get().As<IZProps>();
    if (!engine) return std::nullopt;
    if (path.empty()) FlattenNodeTree(tree_->GetPropsNode("object"), engine.Get(), kEngineOptions);
    if (const std::optional<std::string_view> option = EngineOption(path))
        return engine->PropsSet(BStr(*option), BStr(value));
    return std::nullopt;
}

std::optional<HRESULT> CZDelayImpl::PropsGet(std::string_view path, BSTR* value) {
    if (!value) return std::nullopt;
    const ComPtr<IZDelay> engine = engine_.Get();
    if (EqualNoCase(path, "object::mdelay.available")) {
        int64_t first = 0, last = 0;
        if (engine) engine->DelayRangeGet(&first, &last);
        *value = BStr(FormatFixed(ToSeconds(last - first), 2)).Detach();
        return first == last ? S_FALSE : S_OK;
    }
    const ComPtr<IZProps> props = engine.As<IZProps>();
    const std::optional<std::string_view> option = props ? EngineOption(path) : std::nullopt;
    if (!option) return std::nullopt;
    return props->PropsGet(BStr(*option), value);
}

// ---- Frames ----

HRESULT CZDelayImpl::ProcessFrame(IUnknown* sender, ComPtr<IZFFrame_I>* frame) {
    const ComPtr<IZDelay> engine = engine_.Get();
    if (enabled_.Get() && (!engine || FAILED(engine->DelayCheck()))) enabled_.Set(false);
    if (!enabled_.Get()) {
        if (engine) Close();
        return S_FALSE;
    }
    const ComPtr<IZPlugin> plugin = engine.As<IZPlugin>();
    if (!plugin) return S_FALSE;
    if (livePreview_.Get()) showLive_(frame->Get());

    ComPtr<IZFFrame_I> delayed;
    if (!async_.Get()) {
        StopAndRelease();
        delayed = PassThrough(plugin.Get(), sender, frame->Get());
    } else if (const std::shared_ptr<Worker> worker = EnsureWorker(plugin.Get())) {
        ComPtr<IZFFrame_I> copy;    // the caller may go on with this frame, and change its sound
        if (SUCCEEDED(CloneFrame(frame->Get(), copy.Put(), eZFC_Reference)))
            delayed = worker->Exchange(std::move(copy));
    }
    if (!delayed) return S_FALSE;
    *frame = std::move(delayed);
    return S_OK;
}

// Null when no thread can be had.
std::shared_ptr<CZDelayImpl::Worker> CZDelayImpl::EnsureWorker(IZPlugin* engine) {
    Hold hold(lock_);
    if (worker_) return worker_;
    auto worker = std::make_shared<Worker>(engine);
    if (SUCCEEDED(worker->Start())) worker_ = std::move(worker);
    return worker_;
}

void CZDelayImpl::StopAndRelease() {
    Hold hold(lock_);
    const std::shared_ptr<Worker> worker = std::exchange(worker_, nullptr);
    hold.unlock();
    if (worker) worker->Stop();
}

// The frame that the worker has belongs to the time before the flush too.
void CZDelayImpl::Flush(IUnknown* sender, uint32_t flags) {
    StopAndRelease();
    if (const ComPtr<IZPlugin> engine = engine_.Get().As<IZPlugin>()) engine->OnMediaFlush(0, sender, flags);
}

void CZDelayImpl::Notify(IUnknown* sender, uint32_t flags) {
    if (const ComPtr<IZPlugin> engine = engine_.Get().As<IZPlugin>()) engine->OnMediaEnd(0, sender, flags);
}

void CZDelayImpl::Close() {
    StopAndRelease();
    if (const ComPtr<IZDelay> engine = engine_.Get()) engine->DelayClose();
}

}    // namespace nolvaret
