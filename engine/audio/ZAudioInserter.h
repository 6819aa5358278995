// Records from one sound device, and hands its sound out frame by frame (takes options).
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "audio/ZAudioBuffer2.h"
#include "foundation/SimpleThread.h"
#include "proptree/Node.h"

namespace nolvaret {

class SoundCapture;

// What can be recorded from: the machine's inputs, then its loopback.
std::vector<std::string> EnumAudioDevices();

// Any thread may call. The capture thread calls no client, so Stop may wait for it with any lock held.
class ZAudioInserter {
public:
    ZAudioInserter();
    ~ZAudioInserter();

    // `device`: a listed name, a position in the list, or "default"; empty: the one that is open. That one stays open
    // and only gets the new options, where the statistics go too. Z_E_NO_ENTRY for any other name; after a failure
    // nothing is recorded.
    HRESULT Start(const std::string& device, const Z_AUD_PROPS* wanted, XMLParse::XMLNodePtr options);
    void Stop();    // also ends a Take that waits

    Z_AUD_PROPS DeviceFormat() const;

    struct Request {
        Z_AUD_PROPS format;    // sound is converted to it as it comes
        int32_t samples;
        std::span<uint8_t* const> planes;    // for each channel from the first on; null skips one
        bool isBreak;                        // a new stretch begins: less of the backlog is kept
        std::chrono::microseconds maxWait;
        const std::function<bool()>& giveUp;    // asked during the wait, with no lock held
    };
    // Moves the oldest sound into the planes, or leaves them as they are. S_FALSE: the first request, which only
    // names the format. Z_E_TIMEOUT: too little came. Z_E_EMPTY, without a wait: the device gives nothing. E_ABORT.
    HRESULT Take(const Request& request);

private:
    HRESULT OpenDevice(const std::string& device, const Z_AUD_PROPS* wanted, const XMLParse::XMLNodePtr& options)
        REQUIRES(deviceLock_);
    void StopCapture() REQUIRES(deviceLock_);
    void Run(SoundCapture& capture);
    XMLParse::XMLNodePtr Options() const;
    void OnAudioData(const Z_AUD_PROPS& format, std::span<const uint8_t> bytes);
    void SetNoData();
    void CopyOut(const Request& request) REQUIRES(lock_);

    Lock deviceLock_;    // > lock_; the capture thread never takes it
    std::string device_ GUARDED_BY(deviceLock_);
    std::unique_ptr<SoundCapture> capture_ GUARDED_BY(deviceLock_);
    CSimpleThread<ZAudioInserter> thread_;

    mutable Lock lock_;
    std::condition_variable_any changed_;
    XMLParse::XMLNodePtr options_ GUARDED_BY(lock_);
    Z_AUD_PROPS deviceFormat_ GUARDED_BY(lock_){};
    ZAudioBuffer2 buffer_ GUARDED_BY(lock_);    // the newest second
    int32_t wanted_ GUARDED_BY(lock_) = 0;      // samples that a Take waits for
    bool noData_ GUARDED_BY(lock_) = true;
};

}    // namespace nolvaret
