// A player that only converts, and frames that can be told apart after it.
#pragma once
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <cmath>
#include <condition_variable>
#include <cstring>
#include <functional>
#include <mutex>

#include "family/frames/FrameFactory.h"
#include "formats/AudioProps.h"
#include "formats/FormatSlots.h"
#include "foundation/FrameRuntime.h"
#include "output/CActiveAVConverter.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Object.h"
#include "proptree/PropertyTree.h"
#include "video/FrameContent.h"
#include "video/ImageView.h"

namespace nolvaret::convert {

// The comma operator registers the factory and then yields true, so the registration runs while
// static objects are set up, before any test makes a frame. As an inline variable it runs once for
// the program, however many test files include this header.
inline const bool kFramesMade = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

inline Z_VID_PROPS Video(double rate, eZInterlace interlace = eZI_Progressive, int width = 64, int height = 32) {
    return {eZVF_Custom, eZFCC_UYVY, width, height, 0, interlace, 16, 9, rate, eZST_Default, eZ3D_None};
}

// Frames in a row: picture n is of the one brightness 20 + n, and the sound counts its samples.
class Source {
public:
    explicit Source(Z_VID_PROPS video, Z_AUD_PROPS audio = {2, 48000, 16, 0}) {
        props_.vidProps = video;
        props_.audProps = audio;
    }

    ComPtr<IZFFrame_I> Next(uint32_t flags = 0) {
        // Both ends are worked out from the frame number instead of adding up a duration, so
        // rounding doesn't pile up and each frame starts where the last one ended. Times are in
        // units of 100 ns: at 25 frames per second, frame 1 runs from 400000 to 800000. The rate
        // must not be 0.
        const int64_t start = std::llround(number_ * 1e7 / props_.vidProps.dblRate);
        const int64_t end = std::llround((number_ + 1) * 1e7 / props_.vidProps.dblRate);
        std::vector<uint8_t> pixels(size_t(props_.vidProps.nWidth * props_.vidProps.nHeight) * 2, 128);
        // In UYVY the odd bytes are brightness; the even ones stay at 128, which is no colour. The
        // numbers start again after 200 pictures, so picture 200 looks like picture 0.
        for (size_t i = 1; i < pixels.size(); i += 2) pixels[i] = uint8_t(20 + number_ % 200);
        std::vector<int16_t> samples;
        // sample_ runs on from frame to frame, so a frame gets the samples between the last end
        // and its own. At 25 frames per second and 48000 Hz that is 1920 for each channel.
        for (; AudioPropsTimeToSamples(&props_.audProps, end) > sample_; ++sample_)
            samples.insert(samples.end(), size_t(props_.audProps.nChannels), ValueAt(sample_));
        ComPtr<IZFFrame_I> frame;
        EXPECT_EQ(FactoryCreateFrameFromMem(props_, pixels.data(), int(samples.size()) / props_.audProps.nChannels,
                                            samples.data(), frame.Put()),
                  S_OK);
        // number_ moves on only here, after both times and the brightness have used it. The first
        // frame of a source carries eZFF_Break, which marks the start of a new film.
        Z_TIME time{start, end, {}, number_++ == 0 ? flags | eZFF_Break : flags};
        frame->FrameTimeSet(&time);
        return frame;
    }

    // Never 0, which is silence.
    static int16_t ValueAt(int64_t sample) { return int16_t(sample % 30000 + 1); }

private:
    Z_AV_PROPS props_{};
    int number_ = 0;
    int64_t sample_ = 0;
};

// What left the player.
struct Sent {
    ComPtr<IZFFrame_I> frame;
    FrameContent content;

    explicit Sent(IZFFrame_I* sent) : frame(sent) { content.Read(sent); }
    uint32_t Flags() const { return content.time.eFFlags; }
    int64_t Start() const { return content.time.rtStartTime; }
    int64_t Length() const { return content.time.rtEndTime - content.time.rtStartTime; }
    // The number of the picture that a row shows.
    int Picture(int row = 0) const {
        const ImageView view = MakeImageView(content.props.vidProps, content.video);
        // Byte 1 of a row is the brightness of its first pixel as long as the output is UYVY. A
        // value of 24 gives picture 4.
        return view.planes[0].data[row * view.planes[0].pitch + 1] - 20;
    }
    std::vector<int16_t> Sound() const {    // of the first channel
        // Without sound the channel count may be 0, and the divisions below need at least 1.
        const int channels = std::max(content.props.audProps.nChannels, 1);
        std::vector<int16_t> samples(size_t(content.audioBytes) / 2 / size_t(channels));
        for (size_t i = 0; i < samples.size(); ++i)
            std::memcpy(&samples[i], content.audio + i * 2 * size_t(channels), 2);
        return samples;
    }
};

class Player final : public ComObject<Player, IUnknown, ConverterOwner> {
public:
    using Exposes = Interfaces<IUnknown>;
    explicit Player(CActiveAVConverter::Player kind = CActiveAVConverter::Player::Playlist) : converter(*this, kind) {}

    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }
    FormatSlots& Formats() override { return formats; }
    double ConversionRate() override { return rate; }
    bool IsStopping() override { return stopping; }
    bool IsPausing() override { return pausing; }
    HRESULT OutputFrame(const char16_t*, IUnknown* sender, IZFFrame_I* frame) override {
        // The callback runs before the lock is taken, so it may block or stop the converter while
        // a test still reads the list. A frame is recorded after its callback has returned, even
        // if that failed.
        const HRESULT hr = onFrame ? onFrame(sender, frame) : S_OK;
        std::lock_guard hold(lock_);
        sent_.emplace_back(frame);
        changed_.notify_all();
        return hr;
    }

    void Want(const Z_VID_PROPS& video) {
        FormatSlots::Stored<Z_VID_PROPS> stored;
        formats.SetVideo(eZFT_Convert, &video, &stored);
    }
    void Want(const Z_AUD_PROPS& audio) {
        FormatSlots::Stored<Z_AUD_PROPS> stored;
        formats.SetAudio(eZFT_Convert, &audio, &stored);
    }
    HRESULT Put(IZFFrame_I* frame) { return converter.ConvertAndOutputFrame(u"test", nullptr, frame); }
    void Close() {
        // The flag has to be set before Wake(), or a woken wait would find no reason to end and go
        // back to sleep.
        stopping = true;
        converter.Wake();
        converter.StopOutputThread();
    }

    // Returns a copy of everything sent since the start, which may be more than was asked for.
    // Nothing is ever taken off the list, so an index stays valid between calls. There is no time
    // limit, and WaitFor(0) returns at once.
    std::vector<Sent> WaitFor(size_t frames) {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return sent_.size() >= frames; });
        return sent_;
    }
    int64_t Statistic(std::string_view name) { return tree.Get("stat::" + std::string(name), int64_t(-1)); }

    struct AtEnd {
        // Calling an empty std::function throws, and most tests set none.
        ~AtEnd() {
            if (call) call();
        }
        std::function<void()> call;
    } atEnd;    // called when everything below has gone

    PropertyTree tree;
    FormatSlots formats;
    std::atomic<double> rate{1};
    // Atomic because a test changes these while another thread may be converting.
    std::atomic<bool> stopping{false}, pausing{false};
    // Read without a lock, so set it before the first Put().
    std::function<HRESULT(IUnknown* sender, IZFFrame_I* frame)> onFrame;
    CActiveAVConverter converter;

private:
    // lock_, changed_ and sent_ are declared after converter and so destroyed before it. Output
    // has to end before that, as a late OutputFrame() would still use them.
    void FinalRelease() override { Close(); }

    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Sent> sent_;
};

}    // namespace nolvaret::convert
