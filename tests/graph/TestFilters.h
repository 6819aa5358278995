// Filters that only connect: a test says which types their pins take and offer.
#pragma once
#include <nolvaret/Text.h>

#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "platform/com/ClassTable.h"
#include "platform/filters/BasePin.h"
#include "platform/filters/DeviceList.h"
#include "platform/filters/GraphClasses.h"
#include "platform/filters/Topology.h"

namespace nolvaret {

inline CAMMediaType Packets(const GUID& major, uint32_t code) {
    CAMMediaType type(major, SubtypeFromCode(code));
    type.bFixedSizeSamples = false;
    return type;
}

class TestFilter : public BaseFilter, public IFileSourceFilter {
public:
    struct Output {
        std::string name;
        CAMMediaType type;
    };
    // One input for each of `takes`, by its subtype.
    void AddPins(const std::vector<CAMMediaType>& takes, const std::vector<Output>& gives) {
        for (const CAMMediaType& type : takes) inputs_.emplace_back(*this, "In").type = type;
        for (const Output& output : gives) outputs_.emplace_back(*this, output.name).type = output.type;
    }

    HRESULT Load(const char16_t* path, const AM_MEDIA_TYPE*) override {
        path_ = ToUtf8(path);
        return onLoad ? onLoad(path_) : S_OK;
    }
    HRESULT GetCurFile(char16_t** path, AM_MEDIA_TYPE*) override { return GiveTaskText(path_, path); }

    std::function<HRESULT(const std::string& path)> onLoad;
    std::function<HRESULT(FILTER_STATE)> onState;
    inline static int alive = 0;

protected:
    TestFilter() { ++alive; }
    ~TestFilter() { --alive; }

private:
    struct In final : PinObject<In, InputPin> {
        using PinObject::PinObject;
        using Exposes = Interfaces<IPin, IMemInputPin>;
        bool Accepts(const AM_MEDIA_TYPE& offered) override { return offered.subtype == type.subtype; }
        HRESULT OnSample(IMediaSample*) override { return S_OK; }
        CAMMediaType type;
    };
    struct Out final : PinObject<Out, OutputPin> {
        using PinObject::PinObject;
        using Exposes = Interfaces<IPin>;
        std::vector<CAMMediaType> OfferedTypes() override { return {type}; }
        CAMMediaType type;
    };

    GUID ClassId() const override { return GUID_NULL; }
    IPin* PinAt(size_t index) override {
        if (index < inputs_.size()) return &inputs_[index];
        return index - inputs_.size() < outputs_.size() ? &outputs_[index - inputs_.size()] : nullptr;
    }
    HRESULT OnStateChanged(FILTER_STATE, FILTER_STATE to) override { return onState ? onState(to) : S_OK; }

    std::deque<In> inputs_;
    std::deque<Out> outputs_;
    std::string path_;
};

class PlainFilter final : public ComObject<PlainFilter, TestFilter> {
public:
    using Exposes = Interfaces<IBaseFilter>;
};
class LoadingFilter final : public ComObject<LoadingFilter, TestFilter> {
public:
    using Exposes = Interfaces<IBaseFilter, IFileSourceFilter>;
};

template <class Filter = PlainFilter>
ComPtr<Filter> MakeFilter(const std::vector<CAMMediaType>& takes, const std::vector<TestFilter::Output>& gives) {
    ComPtr<Filter> filter = MakeObject<Filter>();
    filter->AddPins(takes, gives);
    return filter;
}

// Enters what `make` gives into class table and device list. Each call of it needs a lambda of its own.
template <class Make>
void InstallFilter(const std::string& name, const GUID& classId, FilterRole role, Make) {
    RegisterClasses(
        {{classId, [](IUnknown*, const GUID& id, void** object) { return Make()()->QueryInterface(id, object); }}});
    RegisterFilters({{name, classId, role}});
}

inline ComPtr<IGraphBuilder> MakeGraph() {
    RegisterGraphClasses();
    return CreateClass<IGraphBuilder>(CLSID_FilterGraph);
}

inline std::vector<std::string> FilterNamesOf(IFilterGraph* graph) {
    std::vector<std::string> names;
    for (const ComPtr<IBaseFilter>& filter : FiltersOf(graph)) names.push_back(NameOf(filter.Get()));
    return names;
}

// ---- A small family of them ----

inline constexpr uint32_t kCodedVideo = 0x34363248;    // "H264"
inline constexpr uint32_t kCodedAudio = 0x55, kUnknownCode = 0x5A5A5A5A;

CAMMediaType PictureType();
CAMMediaType SoundType(uint16_t tag = WAVE_FORMAT_PCM);

// "Test Splitter", which is also the ASF reader, offers a pin for each letter of the file's name before its point:
// v coded pictures, y pixels, a coded sound, p PCM, i interleaved, x pictures and z sound that nothing decodes; it
// refuses a name with "bad". "Test Video Decoder" and "Other Video Decoder", "Test Audio Decoder", "DV Splitter".
void InstallTestFilters();

}    // namespace nolvaret
