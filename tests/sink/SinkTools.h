// A graph of two filters: a source that sends what the test gives it, and the sink.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "family/frames/FrameFactory.h"
#include "formats/MediaTypes.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RefTime.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/BasePin.h"
#include "platform/filters/GraphClasses.h"
#include "platform/filters/GraphInterfaces.h"
#include "platform/filters/MediaSample.h"
#include "platform/filters/SeekingForwarder.h"
#include "platform/filters/Topology.h"
#include "sink/SinkFilter.h"
#include "tests/sink/SinkReceiver.h"

namespace nolvaret {

using Bytes = std::vector<uint8_t>;

// Builds a small graph in which a test plays the source: it makes media types and samples,
// connects pins to the sink and keeps what the sink gives its receiver. Connect adds a pin to the
// source, gives it the one type it offers and joins it to the input that InputFor picks; Send then
// wraps bytes and times in a sample and returns the sink's answer. The options tree is shared with
// the sink, so a test can change it at any time. Picture and Sound give bytes that fit the default
// types.
inline CAMMediaType VideoType(eZFCC code = eZFCC_UYVY, int width = 16, int height = 8, int64_t duration = 400'000,
                              int stride = 0) {
    CAMMediaType type;
    EXPECT_EQ(CreateVideoMediaType(&type, code, FORMAT_VideoInfo, width, height, stride, true), S_OK);
    // In units of 100 ns: 400'000 is 25 pictures a second, and 0 leaves the type without a rate.
    // The cast holds only because the type was made with FORMAT_VideoInfo.
    reinterpret_cast<VIDEOINFOHEADER*>(type.pbFormat)->AvgTimePerFrame = duration;
    return type;
}

inline CAMMediaType AudioType(int channels = 2, int rate = 48000, int bits = 16) {
    const Z_AUD_PROPS format{channels, rate, bits, 0};
    const WAVEFORMATEX wave = AudioPropsToWaveFormat(&format);
    return CAMMediaType(MEDIATYPE_Audio, MEDIASUBTYPE_PCM, FORMAT_WaveFormatEx, sizeof wave, &wave);
}

// Its buffer has exactly these bytes, so that the address sanitizer sees a read past them.
class TestSample final : public ComObject<TestSample, CMediaSample> {
public:
    using Exposes = Interfaces<IMediaSample>;
    // The bytes are moved into the member first, so that the base is given an address that lasts
    // as long as the sample.
    TestSample(Bytes bytes, int64_t start, int64_t stop) : bytes_(std::move(bytes)) {
        Reset(bytes_.data(), int32_t(bytes_.size()));
        SetActualDataLength(int32_t(bytes_.size()));
        SetTime(&start, &stop);
    }

private:
    // The base points into this, so it must not grow or be replaced.
    Bytes bytes_;
};

class SourcePin final : public PinObject<SourcePin, OutputPin, SeekingForwarder> {
public:
    using PinObject::PinObject;
    using Exposes = Interfaces<IPin, IMediaSeeking>;

    // A source that can't seek must not show the interface at all, so it is hidden unless the test
    // sets seeks.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        return id == IID_IMediaSeeking && !seeks ? E_NOINTERFACE : PinObject::QueryInterface(id, object);
    }
    // Without an expectation gmock answers these with 0, which is S_OK.
    MOCK_METHOD(HRESULT, SetPositions, (int64_t*, uint32_t, int64_t*, uint32_t), (override));
    MOCK_METHOD(HRESULT, SetRate, (double), (override));
    MOCK_METHOD(HRESULT, ConvertTimeFormat, (int64_t*, const GUID*, int64_t, const GUID*), (override));

    HRESULT Send(Bytes bytes, int64_t start, int64_t stop) {
        return Deliver(MakeObject<TestSample>(std::move(bytes), start, stop).Get());
    }

    // Must be set before the pin is connected, as it is all that the pin offers.
    CAMMediaType type;
    bool seeks = false;

private:
    std::vector<CAMMediaType> OfferedTypes() override { return {type}; }
    ComPtr<IMediaSeeking> SeekingTarget() override { return nullptr; }
};

class Source final : public ComObject<Source, BaseFilter> {
public:
    using Exposes = Interfaces<IBaseFilter>;
    // A deque, since adding at its end leaves the other pins where they are: tests hold references
    // to them, and the graph pointers.
    std::deque<SourcePin> pins;

private:
    GUID ClassId() const override { return GUID_NULL; }
    // Null past the last pin.
    IPin* PinAt(size_t index) override { return index < pins.size() ? &pins[index] : nullptr; }
};

class SinkTest : public testing::Test {
protected:
    // As in a file's graph, the sink reads a tree that has none of its options.
    SinkTest() {
        // The classes must be registered before the graph is created from its class id.
        RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}});
        RegisterGraphClasses();
        graph = CreateClass<IGraphBuilder>(CLSID_FilterGraph);
        control = graph.As<IMediaControl>();
        CreateSinkFilter(sink.Put(), options);
        sink.As<IZSinkDS>()->ReceiverSet(receiver.Get(), nullptr, false);
        graph->AddFilter(source.Get(), u"Source");
        graph->AddFilter(sink.Get(), u"Sink");
    }
    // Stops the graph while the filters and the receiver still exist; the members go only after
    // this body.
    ~SinkTest() override { control->Stop(); }

    void Set(std::string_view name, std::string_view value) { SetNodeAttribute(options, name, value, true); }
    std::string Get(std::string_view name) { return GetNodeAttribute(options, name, std::string_view("none")); }

    // To the pin for pictures, or the free one for sound.
    SourcePin& Connect(const CAMMediaType& type) {
        // The pin stays in the source for the whole test, so the reference given back stays good.
        SourcePin& pin = source->pins.emplace_back(*source, "Out");
        pin.type = type;
        EXPECT_EQ(graph->ConnectDirect(&pin, InputFor(type).Get(), nullptr), S_OK);
        return pin;
    }
    ComPtr<IPin> InputFor(const CAMMediaType& type) {
        const PinList inputs = PinsOf(sink.Get());
        // The last input is the free one for sound; after each connection another takes its place,
        // so a second call leads to a second pin.
        return type.majortype == MEDIATYPE_Video ? inputs.front() : inputs.back();
    }

    XMLParse::XMLNodePtr options = XMLParse::CreateNode("reader");
    ComPtr<SinkReceiver> receiver = MakeObject<SinkReceiver>();
    ComPtr<Source> source = MakeObject<Source>();
    ComPtr<IBaseFilter> sink;
    ComPtr<IGraphBuilder> graph;
    ComPtr<IMediaControl> control;
};

// UYVY takes two bytes a pixel, so this is 256 bytes.
inline Bytes Picture(uint8_t value = 128) { return Bytes(16 * 8 * 2, value); }                      // of VideoType()
inline Bytes Sound(int samples, uint8_t value = 1) { return Bytes(size_t(samples) * 4, value); }    // of AudioType()

}    // namespace nolvaret
