// The ends that the manager gives a graph which it builds by itself. They hold the place of the engine's sink until the
// builder takes them out: they accept decoded pictures or sound, and drop what comes.
#pragma once
#include "platform/filters/BasePin.h"
#include "platform/filters/GraphInterfaces.h"
#include "platform/filters/MemoryAllocator.h"

namespace nolvaret {

class Renderer : public BaseFilter {
protected:
    ~Renderer() = default;

    virtual bool Accepts(const AM_MEDIA_TYPE& type) const = 0;

private:
    class Input final : public PinObject<Input, InputPin> {
    public:
        using PinObject::PinObject;
        using Exposes = Interfaces<IPin, IMemInputPin>;

    private:
        bool Accepts(const AM_MEDIA_TYPE& type) override { return static_cast<Renderer&>(Owner()).Accepts(type); }
        ComPtr<IMemAllocator> CreateAllocator() override { return CreateMemoryAllocator(); }
        HRESULT OnSample(IMediaSample*) override { return S_OK; }
        HRESULT OnEndOfStream() override {
            Owner().NotifyComplete();
            return S_OK;
        }
    };

    IPin* PinAt(size_t index) override { return index == 0 ? &input_ : nullptr; }

    Input input_{*this, "Input"};
};

class VideoRenderer final : public ComObject<VideoRenderer, Renderer, IBasicVideo> {
public:
    using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist, IBasicVideo>;

private:
    GUID ClassId() const override { return CLSID_VideoRenderer; }
    // Packets come with the description of their stream, and in any size.
    bool Accepts(const AM_MEDIA_TYPE& type) const override {
        return type.majortype == MEDIATYPE_Video && !type.pUnk && type.bFixedSizeSamples;
    }
};

class AudioRenderer final : public ComObject<AudioRenderer, Renderer, IBasicAudio> {
public:
    using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist, IBasicAudio>;

private:
    GUID ClassId() const override { return CLSID_AudioRenderer; }
    bool Accepts(const AM_MEDIA_TYPE& type) const override {
        return type.majortype == MEDIATYPE_Audio &&
               (type.subtype == MEDIASUBTYPE_PCM || type.subtype == MEDIASUBTYPE_IEEE_FLOAT);
    }
};

}    // namespace nolvaret
