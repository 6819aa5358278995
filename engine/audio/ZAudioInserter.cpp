/*
 * A capture thread reads packets from one sound device into a buffer that Take empties frame by
 * frame, in the format that the caller asks for. Start and Stop change the device under
 * `deviceLock_`, while the buffer, the options and the flags shared with the thread are under
 * `lock_`, which is taken second. Packets are dropped until a first Take has named a format. After
 * that the thread wakes a waiting Take once enough has come, or as soon as the device gives
 * nothing.
 */
#include "audio/ZAudioInserter.h"

#include <algorithm>
#include <cstring>

#include "audio/CaptureStatistics.h"
#include "foundation/ValueText.h"
#include "platform/sound/SoundCapture.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr milliseconds kNoDataAfter = 200ms;
constexpr milliseconds kGiveUpCheck = 10ms;

bool IsNumericText(std::string_view text) {
    // Only the characters are checked, not the form, so "-" and "1.2" pass too.
    return !text.empty() && text.find_first_not_of("0123456789.-") == text.npos;
}

// A number stands for that entry of the list, or the last one; a device that is called so comes first.
std::string ResolveDevice(const std::string& name) {
    if (!IsNumericText(name)) return name;
    const std::vector<std::string> devices = EnumAudioDevices();
    const int32_t index = ParseInt(name);
    if (index < 0 || std::ranges::find(devices, name) != devices.end()) return name;
    // The list is never empty, as the loopback is added to it, so `size() - 1` can't wrap. With
    // three devices "7" gives index 2.
    return devices[std::min(size_t(index), devices.size() - 1)];
}

}    // namespace

std::vector<std::string> EnumAudioDevices() {
    std::vector<std::string> devices = ListSoundDevices(SoundDirection::Capture);
    devices.emplace_back(kLoopbackSoundDevice);
    return devices;
}

// Defined here, where SoundCapture is a complete type, as the `unique_ptr` member needs.
ZAudioInserter::ZAudioInserter() = default;

ZAudioInserter::~ZAudioInserter() { Stop(); }

// ---- The device ----

HRESULT ZAudioInserter::Start(const std::string& device, const Z_AUD_PROPS* wanted, XMLParse::XMLNodePtr options) {
    Hold holdDevice(deviceLock_);
    if (device.empty() && !capture_) return E_INVALIDARG;
    // The name is compared as it was passed, not as it was resolved: "0" and then the full name of
    // that same device open it again. While the device stays open, `wanted` has no effect.
    if (!capture_ || (!device.empty() && device != device_))
        if (HRESULT hr = OpenDevice(device, wanted, options); FAILED(hr)) return hr;
    {
        Hold hold(lock_);
        // The old node leaves with the parameter, after `lock_` is free.
        std::swap(options_, options);
    }
    if (thread_.GetState() != WorkerThread::State::None) return S_OK;
    const HRESULT hr =
        thread_.Start("sound capture", [this, capture = capture_.get()](ThreadControl&) { Run(*capture); });
    // Without its thread an open device would make the next Start believe that it only has to pass
    // options.
    if (FAILED(hr)) StopCapture();
    return hr;
}

HRESULT ZAudioInserter::OpenDevice(const std::string& device, const Z_AUD_PROPS* wanted,
                                   const XMLParse::XMLNodePtr& options) {
    StopCapture();
    const CaptureRequest request{.format = wanted ? *wanted : Z_AUD_PROPS{},
                                 .buffer = milliseconds(GetNodeAttribute(options, "ext_audio.wasapi_buffer_msec", 0)),
                                 .period = milliseconds(GetNodeAttribute(options, "ext_audio.wasapi_period_msec", 0)),
                                 .exclusive = GetNodeAttribute(options, "audio.exclusive_mode", false)};
    if (HRESULT hr = SoundCapture::Open(ResolveDevice(device), request, capture_); FAILED(hr)) return hr;
    device_ = device;
    WriteOpenStatistics(options, capture_->Info());
    // This comes before the thread starts, so that a Take in between waits for the first packet
    // instead of reporting an empty device.
    Hold hold(lock_);
    deviceFormat_ = capture_->Info().format;
    noData_ = false;
    return S_OK;
}

void ZAudioInserter::Stop() {
    Hold hold(deviceLock_);
    StopCapture();
}

void ZAudioInserter::StopCapture() {
    // The order matters: Run leaves its loop only on E_ABORT, so the capture is stopped before the
    // thread is. The object may go only after that, since Run holds a reference to it.
    if (capture_) capture_->Stop();
    thread_.Stop();
    capture_.reset();
    // With the thread gone, no late packet can set the flag back to false.
    SetNoData();
    Hold hold(lock_);
    buffer_.ResetAndRelease(true);
}

Z_AUD_PROPS ZAudioInserter::DeviceFormat() const {
    Hold hold(lock_);
    return deviceFormat_;
}

// ---- The capture thread ----

void ZAudioInserter::Run(SoundCapture& capture) {
    const CaptureInfo& info = capture.Info();
    // Slow devices get two periods: one of 150 ms waits for 300 ms, one of 10 ms for the usual 200
    // ms.
    const milliseconds timeout = std::max(kNoDataAfter, std::chrono::ceil<milliseconds>(2 * info.period));
    PacketStatistics statistics(info.format);
    HRESULT hr;
    do {
        hr = ComCall([&] {
            SoundPacket packet;
            if (HRESULT read = capture.Read(packet, timeout); FAILED(read)) return read;
            statistics.Add(packet, Options());
            OnAudioData(info.format, packet.bytes);
            return S_OK;
        });
        // Other failures don't end the thread. It reads on, and the next good packet clears the
        // flag in OnAudioData.
        if (FAILED(hr)) SetNoData();
    } while (hr != E_ABORT);
}

XMLParse::XMLNodePtr ZAudioInserter::Options() const {
    Hold hold(lock_);
    return options_;
}

void ZAudioInserter::OnAudioData(const Z_AUD_PROPS& format, std::span<const uint8_t> bytes) {
    Hold hold(lock_);
    noData_ = false;
    if (!buffer_.IsReady()) return;    // no frame has asked yet
    buffer_.PutInterleaved(&format, bytes.data(), std::ssize(bytes), false, false);
    // Drops what is older than a second: of 48480 samples at 48 kHz the first 480 go.
    buffer_.Remove(std::max(buffer_.GetLengthSamples() - buffer_.Format().nSamplesPerSec, 0));
    // `wanted_` is 0 while nobody waits, and a waiting Take sleeps on through packets that don't
    // yet suffice.
    if (wanted_ > 0 && buffer_.GetLengthSamples() >= wanted_) changed_.notify_all();
}

void ZAudioInserter::SetNoData() {
    Hold hold(lock_);
    noData_ = true;
    changed_.notify_all();
}

// ---- Frames ----

HRESULT ZAudioInserter::Take(const Request& request) {
    const auto deadline = std::chrono::steady_clock::now() + request.maxWait;
    for (;;) {
        {
            Hold hold(lock_);
            if (noData_) return Z_E_EMPTY;
            // Asked before SetFormat, which makes the buffer ready.
            const bool isFirst = !buffer_.IsReady();
            if (buffer_.SetFormat(&request.format) < 0) return AUDIO_E_FORMAT;
            if (isFirst) return S_FALSE;
            // Checked before the deadline, so a `maxWait` of zero still gets sound that is already
            // there.
            if (buffer_.GetLengthSamples() >= request.samples) {
                CopyOut(request);
                return S_OK;
            }
            const auto now = std::chrono::steady_clock::now();
            if (now >= deadline) return Z_E_TIMEOUT;
            wanted_ = request.samples;
            // The wait frees the lock, so a Stop can come in between; each round therefore checks
            // flag and format again. It lasts 10 ms at most, so that `giveUp` is asked regularly.
            changed_.wait_until(hold, std::min(deadline, now + kGiveUpCheck));
            wanted_ = 0;
        }
        if (request.giveUp()) return E_ABORT;
    }
}

// A backlog would make the sound late for good, so its oldest part goes.
void ZAudioInserter::CopyOut(const Request& request) {
    // Take has made sure that `held` is at least `samples`. With 3000 held and 800 wanted, a break
    // keeps 1200, of which 400 remain after the copy. Otherwise 3000 is more than 2400, so 803 are
    // kept and 3 remain.
    const int32_t held = buffer_.GetLengthSamples(), samples = request.samples, afterBreak = (3 * samples + 1) / 2;
    if (request.isBreak && held > afterBreak)
        buffer_.Remove(held - afterBreak);
    else if (held > 3 * samples)
        buffer_.Remove(std::max(held - (samples + 3), 0));
    for (size_t channel = 0; channel < request.planes.size(); ++channel)
        if (uint8_t* plane = request.planes[channel])
            std::memcpy(plane, buffer_.GetChannelPtrAt(int(channel), 0), size_t(samples) * buffer_.SampleBytes());
    buffer_.Remove(samples);
}

}    // namespace nolvaret
