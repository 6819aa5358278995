// Frame-rate correction for live input: pictures come when they come, and leave one per period with their sound.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>

#include <deque>
#include <functional>

#include "foundation/SimpleThread.h"
#include "proptree/Option.h"
#include "sink/SinkSound.h"

namespace nolvaret {

// It never makes the source wait: a full queue drops pictures, an empty one repeats the last. Any thread may call.
// Options, requests ("packer.…") and statistics ("stat::packer.…") are in the tree.
class ZFPacker2 {
public:
    // Gets each finished frame on the worker thread, with no lock held. It may stop or destroy the packer.
    using Deliver = std::function<void(IZFFrame* frame)>;

    ZFPacker2(PropertyTree& tree, Deliver deliver);
    ~ZFPacker2() { Close(); }

    // Pictures are taken from now until Close. Declares and applies the limits of the buffers.
    void Open();
    // Waits for the worker, unless that is the caller, and drops what is buffered.
    void Close();

    // The first one starts the worker. E_INVALIDARG: 10 frames a second or less can't start it. S_FALSE: closed.
    HRESULT PutVideo(IUnknown* frame);
    HRESULT PutAudio(const Z_AUD_PROPS& format, const void* data, int32_t bytes) {
        return sound_.PutAudio(format, data, bytes);
    }

private:
    struct Queued {
        ComPtr<IZFFrame> frame;
        int64_t putTime = 0;    // on the output clock
    };
    // What stays the same while the worker runs.
    struct Run {
        double rate = 0;
        double duration = 0;    // of a frame, 100 ns; 0: there is no run
        int64_t timeBase = 0;
        eZInterlace interlace = eZI_Default;

        int64_t StartOf(int64_t index) const { return RoundToInt64(double(index) * duration); }
    };
    struct Period {
        int64_t index = 0;
        ComPtr<IZFFrame> frame;    // none: nothing queued, and nothing to repeat
        bool isRepeat = false;
        int64_t queued = 0;    // frames left in the queue
    };

    // The streaming thread
    double ChooseRate(double frameRate);
    void MeasureInput(int32_t minFrames, int32_t maxFrames);
    void DropOverflow(int32_t minFrames, IZFFrame& next) REQUIRES(lock_);
    void Start(IZFFrame& frame, double rate) REQUIRES(lock_);
    void ResetVideo();

    // The worker
    void WorkerThread(ThreadControl& thread, const Run& run);
    int64_t WaitForPeriod(ThreadControl& thread, const Run& run, int64_t lastIndex);
    void WaitForSyncPoint(ThreadControl& thread, const Run& run);
    void TakeFrame(Period* period, int64_t* putTime);
    void ServeSyncRequests() REQUIRES(lock_);
    void Stamp(const Period& period, const Run& run, int64_t lastIndex);

    bool TakeRequest(std::string_view name) { return RemoveNodeAttribute(tree_.FindPropsNode(), name); }
    XMLParse::XMLNodePtr Stats() { return tree_.GetPropsNode("stat"); }

    PropertyTree& tree_;
    const Deliver deliver_;
    Bound<double> bufferMinMs_, bufferMaxMs_;
    Bound<bool> repeats_;
    SinkSound sound_;
    ZClock clock_;    // reads 0 at the start of a run
    ZAverageTime inputIntervals_{30}, outputIntervals_{30};

    Lock lock_;    // > the nodes' locks
    bool isOpen_ GUARDED_BY(lock_) = false;
    Run run_ GUARDED_BY(lock_);
    std::deque<Queued> queue_ GUARDED_BY(lock_);
    ComPtr<IZFFrame> lastFrame_ GUARDED_BY(lock_);
    int32_t skipped_ GUARDED_BY(lock_) = 0, repeated_ GUARDED_BY(lock_) = 0;
    CSimpleThread<ZFPacker2> worker_;
};

}    // namespace nolvaret
