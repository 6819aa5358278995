/*
 * Reads pictures on a thread of its own, gives each the sound of the same stretch and passes both
 * on as one live frame. Run polls the device, and MakeFrame sets times by counting frames, not by
 * the device's clock; MissingBefore compares the two and lengthens a frame when pictures have been
 * left out. Open comes before Start, because the thread then uses the devices without a lock.
 */
#include "family/live/LiveReader.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLongestSilence{3};
constexpr int64_t kPollInterval = 2 * kMillisecond;    // libavdevice doesn't give out a descriptor to wait on

}    // namespace

HRESULT LiveReader::Open(VideoDevice::Kind kind, const std::string& videoAddress, const std::string& soundDevice) {
    if (HRESULT hr = video_.Open(kind, videoAddress); FAILED(hr)) return hr;
    if (!soundDevice.empty()) return sound_.Capture(soundDevice);
    if (kind == VideoDevice::Kind::Drawn) sound_.PlayTone();
    return S_OK;
}

HRESULT LiveReader::Start(Output output) {
    return thread_.Start("live read", [this, output = std::move(output)](ThreadControl& thread) {
        // A regular stop returns S_OK and reports nothing.
        if (FAILED(ComCall([&] { return Run(thread, output); }))) output.onFailure();
    });
}

HRESULT LiveReader::Run(ThreadControl& thread, const Output& output) {
    Clock::time_point lastPicture = Clock::now();
    while (thread.Runs()) {
        PicturePtr picture;
        if (HRESULT hr = video_.Read(&picture); FAILED(hr)) return hr;
        if (!picture) {
            // The time starts with the thread, so the first picture has three seconds too.
            if (Clock::now() - lastPicture > kLongestSilence) return Z_E_TIMEOUT;
            thread.Sleep(kPollInterval);
            continue;
        }
        ComPtr<IZFFrame_I> frame;
        if (HRESULT hr = MakeFrame(std::move(picture), &frame); FAILED(hr)) return hr;
        output.onFrame(frame.Get());
        // Taken after the output call, so that time spent there doesn't count as silence of the
        // device.
        lastPicture = Clock::now();
    }
    return S_OK;
}

// In the dark a camera sends fewer pictures than it has announced: the next one lasts for them too, with their sound.
int64_t LiveReader::MissingBefore(int64_t time) {
    const AVRational frame = av_inv_q(video_.Rate());
    const int64_t length = FromStreamTime(1, frame), passed = FromStreamTime(count_, frame);
    const int64_t late = begin_ == kNoTime || time == kNoTime ? kNoTime : time - begin_ - passed;
    if (late < -length || late > ToRefTime(kLongestSilence.count())) {    // its clock has jumped, or is faster
        // Sets the beginning so that this picture is exactly on time; later ones are measured from
        // here.
        begin_ = time == kNoTime ? kNoTime : time - passed;
        return 0;
    }
    // Rounds up from three quarters of a frame: at 40 ms each, 29 ms late adds none, 30 ms adds
    // one and 80 ms two.
    return std::max<int64_t>(0, (late + length / 4) / length);    // they don't come quite evenly
}

HRESULT LiveReader::MakeFrame(PicturePtr picture, ComPtr<IZFFrame_I>* frame) {
    const uint32_t flags = count_ == 0 ? eZFF_Live | eZFF_Break : uint32_t{eZFF_Live};
    Span span;
    span.picture = std::move(picture);
    span.rate = video_.Rate();
    // The start uses the count before it grows and the end the count after, so each end is the
    // next start. With one picture missing at count 10, the frame lasts from 10 to 12.
    span.start = FromStreamTime(count_, av_inv_q(span.rate));
    count_ += 1 + MissingBefore(span.picture->pts);
    span.end = FromStreamTime(count_, av_inv_q(span.rate));
    // The sound is taken up to the lengthened end and so covers the missing pictures as well.
    if (HRESULT hr = builder_.Build(span, sound_.Format(), sound_.TakeUntil(span.end), flags, frame); FAILED(hr))
        return hr;

    Z_AV_PROPS props{};
    (*frame)->FrameAVPropsGet(&props);
    props.bLocked = 1;    // the device keeps the pace
    return (*frame)->FrameAVPropsSet(&props);
}

}    // namespace nolvaret
