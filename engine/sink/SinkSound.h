// The sound of the sink's packer: it comes in blocks of any length, and leaves with the pictures, frame by frame.
#pragma once
#include <nolvaret/Frames.h>

#include <condition_variable>
#include <optional>

#include "audio/AudioLimits.h"
#include "audio/ZAudioBuffer2.h"
#include "audio/ZAudioCalc.h"
#include "foundation/TimeStats.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// A streaming thread puts, the packer's worker attaches, any thread resets. No wait is longer than 10 ms: live sound is
// dropped or made up rather than waited for. Statistics go below "stat" in the tree.
class SinkSound {
public:
    explicit SinkSound(PropertyTree& tree) : tree_(tree) {}

    void SetLimits(int64_t minimum, int64_t maximum);    // 100 ns

    // Interleaved. At the maximum the oldest sound goes, down to the minimum.
    HRESULT PutAudio(const Z_AUD_PROPS& format, const void* data, int32_t bytes);
    // Gives the frame the samples of its time; false when there is no sound, or silence had to do. At the `first` frame
    // of a run, sound that piled up before it is dropped.
    bool AttachAudio(bool first, IZFFrame& frame);
    void ResetAudio();

private:
    void MeasureInput(const Z_AUD_PROPS& format, int32_t bytes) REQUIRES(lock_);
    void DropOverflow() REQUIRES(lock_);
    void FlushAudio(int64_t keep) REQUIRES(lock_);
    bool WaitForSamples(Hold& hold, int32_t samples) REQUIRES(lock_);
    void ReadIntoFrame(IZFFrame& frame, const Z_AUD_PROPS& format, int32_t samples) REQUIRES(lock_);
    void Remove(int32_t samples) REQUIRES(lock_);
    XMLParse::XMLNodePtr Stats() { return tree_.GetPropsNode("stat"); }

    PropertyTree& tree_;
    Lock lock_;    // > the nodes' locks
    std::condition_variable_any changed_;
    std::optional<ZAudioBufferTime> buffer_ GUARDED_BY(lock_);    // from the first put on
    AudioLimits limits_ GUARDED_BY(lock_);
    bool isReady_ GUARDED_BY(lock_) = false;    // the minimum was reached, and it hasn't run short since
    bool hasRoom_ GUARDED_BY(lock_) = true;
    ZAudioCalc calculator_ GUARDED_BY(lock_);

    ZAverageTime intervals_{30};
    ZRateCalculator rate_{512, ZRateCalculator::Mode::Increments, 8};
    ZAverageCalc clockDifferenceMs_{256};
};

}    // namespace nolvaret
