// Makes frames of a picture device and a sound device, on a thread that never waits for the receiver.
#pragma once
#include <nolvaret/ComPtr.h>

#include <functional>
#include <string>

#include "family/decoder/FrameBuilder.h"
#include "family/live/LiveSound.h"
#include "family/live/VideoDevice.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

class LiveReader {
public:
    // Called on the reader's thread, which the destructor waits for: neither may block.
    struct Output {
        std::function<void(IZFFrame_I*)> onFrame;    // live, with times from 0 without gaps
        std::function<void()> onFailure;             // the picture device has failed or hangs: the last call
    };

    ~LiveReader() { thread_.Stop(); }

    // Without a sound device a drawn signal brings a tone, and a camera silence.
    HRESULT Open(VideoDevice::Kind kind, const std::string& videoAddress, const std::string& soundDevice);
    HRESULT Start(Output output);

private:
    HRESULT Run(ThreadControl& thread, const Output& output);
    HRESULT MakeFrame(PicturePtr picture, ComPtr<IZFFrame_I>* frame);
    int64_t MissingBefore(int64_t time);

    VideoDevice video_;
    LiveSound sound_;
    FrameBuilder builder_{eZFCC_Default};
    int64_t count_ = 0;          // of frames, with the missing ones
    int64_t begin_ = kNoTime;    // by the device's clock
    CSimpleThread<LiveReader> thread_;
};

}    // namespace nolvaret
