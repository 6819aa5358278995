#include "platform/sound/SoundPlayback.h"

#include <cerrno>
#include <utility>

#include "platform/sound/Pcm.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

constexpr int kChannels = 2;
constexpr int kFirstRate = 48'000;
constexpr auto kPeriod = 10ms;
constexpr auto kStuckAfter = 1s;

bool StartWhenHalfFull(snd_pcm_t* device) {
    snd_pcm_uframes_t buffer = 0, period = 0;
    snd_pcm_sw_params_t* params = nullptr;
    snd_pcm_sw_params_alloca(&params);
    return snd_pcm_get_params(device, &buffer, &period) >= 0 && snd_pcm_sw_params_current(device, params) >= 0 &&
           snd_pcm_sw_params_set_start_threshold(device, params, buffer / 2) >= 0 &&
           snd_pcm_sw_params(device, params) >= 0;
}

}    // namespace

HRESULT SoundPlayback::Open(std::string_view name, std::chrono::milliseconds buffer,
                            std::unique_ptr<SoundPlayback>& playback) {
    return ComCall([&] {
        const QuietAlsa quiet;
        auto pcm = std::make_unique<Pcm>();
        if (HRESULT hr = pcm->Open(name, SoundDirection::Playback, false); FAILED(hr)) return hr;
        std::unique_ptr<SoundPlayback> opened(new SoundPlayback(std::move(pcm), buffer));
        if (HRESULT hr = opened->SetRate(kFirstRate); FAILED(hr)) return hr;
        playback = std::move(opened);
        return S_OK;
    });
}

SoundPlayback::SoundPlayback(std::unique_ptr<Pcm> pcm, std::chrono::milliseconds buffer)
    : pcm_(std::move(pcm)), buffer_(buffer) {}

SoundPlayback::~SoundPlayback() = default;

HRESULT SoundPlayback::SetRate(int rate) {
    rate_ = rate;
    hasRate_ = false;
    snd_pcm_drop(pcm_->Handle());    // fails on a device that isn't set up yet, which has nothing to drop
    PcmSetup setup{.format = {kChannels, rate, 16, 0}, .buffer = buffer_, .period = kPeriod};
    if (HRESULT hr = pcm_->Configure(setup); FAILED(hr)) return hr;
    if (setup.format.nChannels != kChannels || setup.format.nBitsPerSample != 16 || !StartWhenHalfFull(pcm_->Handle()))
        return SOUND_E_NOT_READY;
    hasRate_ = setup.format.nSamplesPerSec == rate;
    return S_OK;
}

HRESULT SoundPlayback::Write(std::span<const int16_t> pairs, int rate, WhenFull whenFull) {
    const QuietAlsa quiet;
    snd_pcm_t* const device = pcm_->Handle();
    if (rate != rate_)
        if (HRESULT hr = SetRate(rate); FAILED(hr)) return hr;
    if (!hasRate_) return S_FALSE;

    bool recovered = false;
    Pcm::Clock::time_point lastProgress = Pcm::Clock::now();
    while (pairs.size() >= kChannels) {
        const snd_pcm_sframes_t written = snd_pcm_writei(device, pairs.data(), pairs.size() / kChannels);
        if (written > 0) {
            pairs = pairs.subspan(written * kChannels);
            stuck_ = recovered = false;
            lastProgress = Pcm::Clock::now();
        } else if (written == -EPIPE || written == -ESTRPIPE) {    // it ran dry, or the machine slept
            if (std::exchange(recovered, true) || snd_pcm_prepare(device) < 0) return SOUND_E_NOT_READY;
        } else if (written != 0 && written != -EAGAIN && written != -EINTR) {
            return SOUND_E_NOT_READY;
        } else if (whenFull == WhenFull::Drop || stuck_) {
            return S_FALSE;
        } else if (pcm_->WaitForDevice(lastProgress + kStuckAfter) == E_ABORT) {
            return E_ABORT;
        } else {
            stuck_ = Pcm::Clock::now() >= lastProgress + kStuckAfter;    // one more write says whether it is true
        }
    }
    return Delay() > 0ns ? S_OK : S_FALSE;    // a file or null device has swallowed it all at once
}

std::chrono::nanoseconds SoundPlayback::Delay() {
    const QuietAlsa quiet;
    snd_pcm_sframes_t queued = 0;
    if (!hasRate_ || snd_pcm_delay(pcm_->Handle(), &queued) < 0 || queued < 0) return 0ns;
    return DurationOfSamples(queued, rate_);
}

void SoundPlayback::PlayOut() {
    const QuietAlsa quiet;
    if (snd_pcm_state(pcm_->Handle()) == SND_PCM_STATE_PREPARED && Delay() > 0ns) snd_pcm_start(pcm_->Handle());
}

void SoundPlayback::Flush() {
    const QuietAlsa quiet;
    // A device that fails here fails the next Write too, which reports it.
    snd_pcm_drop(pcm_->Handle());
    snd_pcm_prepare(pcm_->Handle());
    pcm_->Resume();
}

void SoundPlayback::Interrupt() { pcm_->Interrupt(); }

}    // namespace nolvaret
