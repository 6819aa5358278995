// A sender for tests, with real frames.
#pragma once
#include <nolvaret/BStr.h>

#include "exchange/FrameSource.h"
#include "exchange/IZSenderImpl.h"
#include "family/frames/FrameFactory.h"
#include "foundation/Clock.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "tests/packer/TestObjects.h"

namespace nolvaret {

// Being inline, this is one variable for the whole program, so the registration runs once however
// many tests include the header.
inline const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

inline constexpr int64_t kFrame = 40 * kMillisecond;    // at 25 frames a second

// The number-th frame of a stream: a small picture and its sound.
inline ComPtr<IZFFrame_I> StreamFrame(int number, uint32_t flags = 0) {
    // 1920 samples at 48000 Hz last 40 ms, just as long as the picture. Frame n runs from n to n +
    // 1 times kFrame, so consecutive numbers join without a gap and a skipped number leaves one.
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, 64, 32, 0, eZI_Progressive, 4, 3, 25.0, eZST_Default, eZ3D_None};
    props.audProps = {2, 48000, 16, 0};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, 1920, nullptr, frame.Put());
    Z_TIME time{number * kFrame, (number + 1) * kFrame, {}, flags};
    time.tcFrame.eTCFlags = eZTCF_Invalid;
    frame->FrameTimeSet(&time);
    return frame;
}

inline Z_TIME TimeOf(IZFrame* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    return time;
}

class TestSender final : public ComObject<TestSender, IZSenderImpl> {
public:
    using Exposes = Interfaces<IZSender_I, IZSource, IZFExternal>;

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }
    void OutputFormat(Z_AV_PROPS* format) override { format->vidProps.nWidth = 64; }

    // Waits for a receiver first; any answer but S_OK is returned at once and the frame isn't
    // sent.
    HRESULT Put(int number, uint32_t flags = 0, int32_t internalReceiver = 0) {
        const ComPtr<IZFFrame_I> frame = StreamFrame(number, flags);
        if (HRESULT hr = AwaitReceiver_I(frame.Get(), internalReceiver); hr != S_OK) return hr;
        return ChannelsPutFrame_I(Identity(), frame.Get(), Serve::All, internalReceiver);
    }
    // Goes straight to the frame source, without the wait for a receiver that Put begins with.
    HRESULT SourcePutFrame(IUnknown* frame, bool wait) {
        return Source().Put(frame, wait ? FrameSource::Wait::ForReader : FrameSource::Wait::Shortly);
    }
    std::string Stat(std::string_view name) { return tree.Get("stat::" + std::string(name), std::string_view()); }

    PropertyTree tree;

private:
    // The destructor of the base class would be too late for this: by then tree is destroyed and
    // Tree() no longer leads here.
    void FinalRelease() override { SenderClose_I(); }
};

}    // namespace nolvaret
