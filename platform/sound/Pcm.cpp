#include "platform/sound/Pcm.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <optional>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace nolvaret {
namespace {

constexpr unsigned kMaxChannels = 32;

struct SampleFormat {
    int bits;
    snd_pcm_format_t alsa;
};
// In the order in which they stand in for one that the device lacks.
constexpr SampleFormat kSampleFormats[] = {{16, SND_PCM_FORMAT_S16_LE},
                                           {32, SND_PCM_FORMAT_S32_LE},
                                           {24, SND_PCM_FORMAT_S24_3LE},
                                           {-32, SND_PCM_FORMAT_FLOAT_LE}};

std::optional<SampleFormat> NearestSampleFormat(snd_pcm_t* pcm, snd_pcm_hw_params_t* params, int wantedBits) {
    if (wantedBits == 20) wantedBits = 24;    // both take three bytes
    std::optional<SampleFormat> nearest;
    for (const SampleFormat& format : kSampleFormats) {
        if (snd_pcm_hw_params_test_format(pcm, params, format.alsa) < 0) continue;
        if (!nearest || format.bits == wantedBits) nearest = format;
    }
    return nearest;
}

// Empty for a name that must not reach ALSA.
std::string AlsaName(std::string_view name, SoundDirection direction) {
    if (name.empty() || name == kDefaultSoundDevice) return "default";
    if (name == kLoopbackSoundDevice && direction == SoundDirection::Capture) return "pulse:DEVICE=@DEFAULT_MONITOR@";
    const std::vector<std::string> listed = ListSoundDevices(direction);
    return std::find(listed.begin(), listed.end(), name) == listed.end() ? "" : std::string(name);
}

timespec TimeUntil(Pcm::Clock::time_point deadline) {
    const int64_t ns = std::max<int64_t>(std::chrono::nanoseconds(deadline - Pcm::Clock::now()).count(), 0);
    return {ns / 1'000'000'000, ns % 1'000'000'000};
}

}    // namespace

QuietAlsa::QuietAlsa()
    : previous_(snd_lib_error_set_local([](const char*, int, const char*, int, const char*, va_list) {})) {}

Pcm::Pcm() : interrupt_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (interrupt_ < 0) throw std::system_error(errno, std::generic_category());
}

Pcm::~Pcm() {
    const QuietAlsa quiet;
    if (handle_) snd_pcm_close(handle_);
    close(interrupt_);
}

HRESULT Pcm::Open(std::string_view name, SoundDirection direction, bool exact) {
    if (snd_pcm_t* const before = std::exchange(handle_, nullptr)) snd_pcm_close(before);
    const std::string alsaName = AlsaName(name, direction);
    if (alsaName.empty()) return Z_E_NO_ENTRY;
    const snd_pcm_stream_t stream =
        direction == SoundDirection::Capture ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK;
    constexpr int kNoConversions = SND_PCM_NO_AUTO_RESAMPLE | SND_PCM_NO_AUTO_CHANNELS | SND_PCM_NO_AUTO_FORMAT;
    snd_pcm_t* handle = nullptr;
    if (snd_pcm_open(&handle, alsaName.c_str(), stream, SND_PCM_NONBLOCK | (exact ? kNoConversions : 0)) < 0)
        return SOUND_E_NOT_READY;
    handle_ = handle;
    return S_OK;
}

HRESULT Pcm::Configure(PcmSetup& setup) {
    snd_pcm_hw_params_t* params = nullptr;
    snd_pcm_hw_params_alloca(&params);
    if (snd_pcm_hw_params_any(handle_, params) < 0 ||
        snd_pcm_hw_params_set_access(handle_, params, SND_PCM_ACCESS_RW_INTERLEAVED) < 0)
        return SOUND_E_NOT_READY;

    const std::optional<SampleFormat> samples = NearestSampleFormat(handle_, params, setup.format.nBitsPerSample);
    unsigned channels = std::min<unsigned>(setup.format.nChannels, kMaxChannels);
    unsigned rate = setup.format.nSamplesPerSec;
    unsigned periodUs = setup.period.count(), bufferUs = setup.buffer.count(), minPeriodUs = 0;
    const bool accepted = samples && snd_pcm_hw_params_set_format(handle_, params, samples->alsa) >= 0 &&
                          snd_pcm_hw_params_set_channels_near(handle_, params, &channels) >= 0 &&
                          snd_pcm_hw_params_set_rate_near(handle_, params, &rate, nullptr) >= 0 &&
                          snd_pcm_hw_params_get_period_time_min(params, &minPeriodUs, nullptr) >= 0 &&
                          snd_pcm_hw_params_set_period_time_near(handle_, params, &periodUs, nullptr) >= 0 &&
                          snd_pcm_hw_params_set_buffer_time_near(handle_, params, &bufferUs, nullptr) >= 0 &&
                          channels <= kMaxChannels && rate > 0 && snd_pcm_hw_params(handle_, params) >= 0;
    if (!accepted) return SOUND_E_NOT_READY;

    using std::chrono::microseconds;
    setup.format = {static_cast<int32_t>(channels), static_cast<int32_t>(rate), samples->bits, 0};
    setup.buffer = microseconds(bufferUs);
    setup.period = microseconds(periodUs);
    setup.minPeriod = microseconds(minPeriodUs);
    return S_OK;
}

HRESULT Pcm::WaitForDevice(Clock::time_point deadline) {
    return Wait(deadline, std::max(snd_pcm_poll_descriptors_count(handle_), 0));
}

bool Pcm::SleepUntil(Clock::time_point time) { return Wait(time, 0) != E_ABORT; }

HRESULT Pcm::Wait(Clock::time_point deadline, int deviceDescriptors) {
    std::vector<pollfd> descriptors(1 + deviceDescriptors, pollfd{interrupt_, POLLIN, 0});
    pollfd* const ofDevice = descriptors.data() + 1;
    if (deviceDescriptors && snd_pcm_poll_descriptors(handle_, ofDevice, deviceDescriptors) < 0) return S_OK;
    do {
        const timespec left = TimeUntil(deadline);
        if (ppoll(descriptors.data(), descriptors.size(), &left, nullptr) <= 0) continue;
        if (descriptors[0].revents) return E_ABORT;
        // A plug-in wakes its descriptors for reasons of its own, and only this call tells which.
        unsigned short events = 0;
        if (snd_pcm_poll_descriptors_revents(handle_, ofDevice, deviceDescriptors, &events) < 0 || events) return S_OK;
    } while (Clock::now() < deadline);
    return Z_E_TIMEOUT;
}

void Pcm::Interrupt() { eventfd_write(interrupt_, 1); }

void Pcm::Resume() {
    eventfd_t count = 0;
    eventfd_read(interrupt_, &count);
}

}    // namespace nolvaret
