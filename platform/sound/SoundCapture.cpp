#include "platform/sound/SoundCapture.h"

#include <algorithm>
#include <cerrno>
#include <tuple>
#include <utility>

#include "platform/sound/Pcm.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr milliseconds kDefaultBuffer = 100ms, kDefaultPeriod = 10ms;
constexpr milliseconds kLongestPeriod = 1s, kLongestBuffer = 10s;
constexpr int kHighestRate = 768'000;
constexpr auto kTryAgainAfter = 1s;

PcmSetup SetupFor(const CaptureRequest& request) {
    const Z_AUD_PROPS& wanted = request.format;
    PcmSetup setup;
    setup.format.nChannels = wanted.nChannels > 0 ? wanted.nChannels : 2;
    setup.format.nSamplesPerSec = wanted.nSamplesPerSec > 0 ? std::min(wanted.nSamplesPerSec, kHighestRate) : 48'000;
    setup.format.nBitsPerSample = wanted.nBitsPerSample ? wanted.nBitsPerSample : 16;
    const milliseconds period = request.period > 0ms ? std::min(request.period, kLongestPeriod) : kDefaultPeriod;
    const milliseconds buffer = request.buffer > 0ms ? std::min(request.buffer, kLongestBuffer) : kDefaultBuffer;
    setup.period = period;
    setup.buffer = std::max(buffer, 2 * period);    // one period fills while the other is read
    return setup;
}

int64_t SamplesIn(std::chrono::duration<double> time, int rate) {
    return static_cast<int64_t>(time.count() * rate + 0.5);
}

}    // namespace

HRESULT SoundCapture::Open(std::string_view name, const CaptureRequest& request,
                           std::unique_ptr<SoundCapture>& capture) {
    return ComCall([&] {
        const QuietAlsa quiet;
        auto pcm = std::make_unique<Pcm>();
        if (HRESULT hr = pcm->Open(name, SoundDirection::Capture, request.exclusive); FAILED(hr)) return hr;
        PcmSetup setup = SetupFor(request);
        if (FAILED(pcm->Configure(setup))) {    // some devices refuse unusual times instead of rounding them
            setup = SetupFor({.format = request.format});
            if (HRESULT hr = pcm->Configure(setup); FAILED(hr)) return hr;
        }
        const CaptureInfo info{.format = setup.format,
                               .buffer = setup.buffer,
                               .period = setup.period,
                               .minPeriod = setup.minPeriod,
                               .defaultPeriod = kDefaultPeriod,
                               .latency = setup.period};
        capture.reset(new SoundCapture(std::move(pcm), name, request.exclusive, info));
        return S_OK;
    });
}

SoundCapture::SoundCapture(std::unique_ptr<Pcm> pcm, std::string_view name, bool exact, const CaptureInfo& info)
    : pcm_(std::move(pcm)),
      name_(name),
      exact_(exact),
      info_(info),
      packetSamples_(std::max<int>(SamplesIn(info.period, info.format.nSamplesPerSec), 1)),
      bytes_(snd_pcm_frames_to_bytes(pcm_->Handle(), packetSamples_)) {}

SoundCapture::~SoundCapture() = default;

HRESULT SoundCapture::Read(SoundPacket& packet, milliseconds timeout) {
    const QuietAlsa quiet;
    const Clock::time_point deadline = Clock::now() + timeout;
    if (lost_)
        if (HRESULT hr = Reopen(deadline); FAILED(hr)) return hr;
    const HRESULT hr = ReadDevice(packet, deadline);
    if (hr == SOUND_E_NOT_READY) lost_ = Clock::now();
    return hr;
}

HRESULT SoundCapture::Reopen(Clock::time_point deadline) {
    const Clock::time_point next = *lost_ + kTryAgainAfter;
    if (!pcm_->SleepUntil(std::min(next, deadline))) return E_ABORT;
    if (next > deadline) return SOUND_E_NOT_READY;
    lost_ = Clock::now();
    PcmSetup setup{.format = info_.format, .buffer = info_.buffer, .period = info_.period};
    if (FAILED(pcm_->Open(name_, SoundDirection::Capture, exact_)) || FAILED(pcm_->Configure(setup)))
        return SOUND_E_NOT_READY;
    const auto fields = [](const Z_AUD_PROPS& format) {
        return std::tuple(format.nChannels, format.nSamplesPerSec, format.nBitsPerSample);
    };
    if (fields(setup.format) != fields(info_.format)) return SOUND_E_NOT_READY;    // another one has its name now
    lost_.reset();
    started_ = Clock::now();
    received_ = 0;
    overrun_ = true;
    return S_OK;
}

HRESULT SoundCapture::ReadDevice(SoundPacket& packet, Clock::time_point deadline) {
    snd_pcm_t* const device = pcm_->Handle();
    if (started_ == Clock::time_point{}) started_ = lastEnd_ = Clock::now();
    if (snd_pcm_state(device) == SND_PCM_STATE_PREPARED && snd_pcm_start(device) < 0) return SOUND_E_NOT_READY;

    const Clock::time_point earliest = EarliestNextPacket();
    if (!pcm_->SleepUntil(std::min(earliest, deadline))) return E_ABORT;
    if (earliest > deadline) return Z_E_TIMEOUT;

    std::fill(bytes_.begin(), bytes_.end(), 0);    // a file device leaves them as they are once its file has ended
    for (;;) {
        const snd_pcm_sframes_t read = snd_pcm_readi(device, bytes_.data(), packetSamples_);
        if (read > 0) {
            packet = MakePacket(static_cast<int>(read));
            return S_OK;
        }
        if (read == -EPIPE || read == -ESTRPIPE) {
            overrun_ = true;
            if (snd_pcm_prepare(device) < 0 || snd_pcm_start(device) < 0) return SOUND_E_NOT_READY;
        } else if (read != 0 && read != -EAGAIN && read != -EINTR) {
            return SOUND_E_NOT_READY;
        }
        if (HRESULT hr = pcm_->WaitForDevice(deadline); FAILED(hr)) return hr;
        if (Clock::now() >= deadline) return Z_E_TIMEOUT;
    }
}

void SoundCapture::Stop() { pcm_->Interrupt(); }

// File and null devices have no clock and would give sound at any speed. No card's clock is 1 % fast, so this never
// holds a real one back.
SoundCapture::Clock::time_point SoundCapture::EarliestNextPacket() const {
    const std::chrono::nanoseconds recorded =
        DurationOfSamples(received_ + packetSamples_, info_.format.nSamplesPerSec);
    return started_ + recorded - recorded / 101;
}

SoundPacket SoundCapture::MakePacket(int samples) {
    const int rate = info_.format.nSamplesPerSec;
    snd_pcm_sframes_t unread = 0;
    if (snd_pcm_delay(pcm_->Handle(), &unread) < 0 || unread < 0) unread = 0;
    const Clock::time_point time = Clock::now() - DurationOfSamples(unread + samples, rate);
    if (overrun_ && time > lastEnd_) position_ += SamplesIn(time - lastEnd_, rate);

    const size_t size = snd_pcm_frames_to_bytes(pcm_->Handle(), samples);
    const SoundPacket packet{{bytes_.data(), size}, samples, position_, time, std::exchange(overrun_, false)};
    received_ += samples;
    position_ += samples;
    lastEnd_ = time + DurationOfSamples(samples, rate);
    return packet;
}

}    // namespace nolvaret
