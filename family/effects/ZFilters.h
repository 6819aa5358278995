// The two filter objects: the chain is set as their option "afilter" or "vfilter", and frames pass through IZPlugin.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "framework/IZPropsImpl.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"

namespace nolvaret {

class FilterStream;

// Any thread may call. During a transition the frames of two items pass a list's filter at once, each on its own
// thread and perhaps in its own format: so every calling thread has a stream of its own.
class FilterPlugin : public IZPropsImpl, public IZPlugin {
public:
    // Without a frame: the second result of this thread's last one. Without a result the frame goes on unfiltered.
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) override;
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return S_OK; }    // the next frame is a Break

protected:
    void InitFilter(std::string_view option);    // from the constructor
    virtual std::unique_ptr<FilterStream> MakeStream() = 0;

private:
    struct Caller;
    std::shared_ptr<Caller> ThisCaller();

    Bound<std::string> chain_;
    Lock lock_;
    std::vector<std::shared_ptr<Caller>> callers_ GUARDED_BY(lock_);    // the latest last
};

class ZAudioFilter final : public ComObject<ZAudioFilter, FilterPlugin> {
public:
    using Exposes = Interfaces<IZPlugin, IZProps>;
    ZAudioFilter() { InitFilter("afilter"); }

private:
    std::unique_ptr<FilterStream> MakeStream() override;
};

class ZVideoFilter final : public ComObject<ZVideoFilter, FilterPlugin> {
public:
    using Exposes = Interfaces<IZPlugin, IZProps>;
    ZVideoFilter() { InitFilter("vfilter"); }

private:
    std::unique_ptr<FilterStream> MakeStream() override;
};

}    // namespace nolvaret
