// A frame with a time, a record and sound, as small as packers need it.
#pragma once
#include <cstring>
#include <functional>
#include <vector>

#include "foundation/FrameInterfaces.h"
#include "platform/com/Object.h"

namespace nolvaret {

class TestFrame final : public ComObject<TestFrame, IZFFrame_I> {
public:
    using Exposes = Interfaces<IZFFrame_I, IZFrame>;

    // With onCopy set, a query for IZFFrame_I is answered by the frame that onCopy gives, while
    // other interfaces still come from this object. onCopy must return a frame, and not this one,
    // or the query would call itself without end.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (id != IID_IZFFrame || !onCopy) return ComObject::QueryInterface(id, object);
        return onCopy()->QueryInterface(id, object);
    }
    HRESULT FrameAVPropsGet(Z_AV_PROPS* out) override { return *out = props, S_OK; }
    HRESULT FrameAVPropsSet(const Z_AV_PROPS* in) override { return props = *in, S_OK; }
    HRESULT FrameTimeGet(Z_TIME* out) override { return *out = time, S_OK; }
    HRESULT FrameTimeSet(const Z_TIME* in) override { return time = *in, S_OK; }
    // The pointer leads into the vector itself, so it holds until the vector is resized or the
    // frame goes.
    HRESULT FrameVideoGetBytes(int32_t* size, uint8_t** out) override { return Give(video, size, out); }
    HRESULT FrameAudioGetBytes(int32_t* size, uint8_t** out) override { return Give(audio, size, out); }
    HRESULT FrameDataGet(uint32_t, int32_t*, const uint8_t**) override { return Z_E_NOT_FOUND; }
    HRESULT FrameDataGetByIndex(int32_t, uint32_t*, int32_t*, const uint8_t**) override { return Z_E_NOT_FOUND; }
    HRESULT FrameDataSet(uint32_t, int32_t, const void*) override { return E_NOTIMPL; }
    // The kind is only recorded in cloneKind and changes nothing about the copy, which gets its
    // own buffers. Detach passes the one reference to the caller.
    HRESULT FrameClone(IZFrame** clone, uint32_t kind, eZFCC) override {
        auto copy = MakeObject<TestFrame>();
        copy->cloneKind = kind;
        copy->time = time, copy->props = props, copy->video = video, copy->audio = audio;
        return *clone = copy.Detach(), S_OK;
    }
    HRESULT FrameCut(IZFrame**, int32_t, const Z_RECT*) override { return E_NOTIMPL; }
    // Fills with zeros first, so null data gives silence of the wanted size. The size must not be
    // negative, since assign takes it as an unsigned count.
    HRESULT FrameAudioSet_I(int32_t size, const void* data) override {
        audio.assign(size, 0);
        if (data && size > 0) std::memcpy(audio.data(), data, size);
        return S_OK;
    }
    HRESULT FrameAllGet_I(Z_TIME* outTime, Z_AV_PROPS* outProps, int32_t* audioSize, uint8_t** outAudio,
                          int32_t* videoSize, uint8_t** outVideo) override {
        if (outTime) *outTime = time;
        if (outProps) *outProps = props;
        Give(audio, audioSize, outAudio);
        return Give(video, videoSize, outVideo);
    }
    HRESULT FrameDataTake_I(IZFrame*) override { return S_OK; }
    HRESULT FrameVideoIdGet_I(int64_t* id) override { return *id = videoId, S_OK; }
    HRESULT FrameLend_I() override { return S_OK; }
    HRESULT FrameTakeBack_I(bool) override { return S_OK; }

    Z_TIME time{};
    Z_AV_PROPS props{};
    std::vector<uint8_t> video, audio;
    int64_t videoId = 1;                           // equal for frames that show the same picture
    // Stays -1 for a frame that isn't a clone; 64 bits hold that beside the whole range of the
    // unsigned kind.
    int64_t cloneKind = -1;                        // how it was made from another frame
    std::function<ComPtr<IZFFrame_I>()> onCopy;    // gives the frame that the runtime copies in place of this one

private:
    // Both outputs are optional. An empty buffer gives null, because data() of an empty vector
    // need not be null.
    static HRESULT Give(std::vector<uint8_t>& data, int32_t* size, uint8_t** out) {
        if (size) *size = static_cast<int32_t>(data.size());
        if (out) *out = data.empty() ? nullptr : data.data();
        return S_OK;
    }
};

}    // namespace nolvaret
