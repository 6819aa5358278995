// The first filter of a graph: it opens a file itself and offers a pin for each stream of pictures or sound.
#pragma once
#include <deque>
#include <memory>
#include <string>

#include "family/filters/SplitterPin.h"
#include "family/filters/SplitterRun.h"
#include "packer/ReaderHost.h"

namespace nolvaret {

// Any thread may call. Only the streams of active pins are read. PCM leaves decoded, all else as packets.
class Splitter final : public ComObject<Splitter, BaseFilter, IFileSourceFilter, IZLoadedFile_I, IZSignal_I> {
public:
    using Exposes = Interfaces<IBaseFilter, IMediaFilter, IPersist, IFileSourceFilter, IZLoadedFile_I, IZSignal_I>;

    // Once; then E_UNEXPECTED. After a failure there are no pins, and another file may be tried.
    HRESULT Load(const char16_t* path, const AM_MEDIA_TYPE* type) override;
    HRESULT GetCurFile(char16_t** path, AM_MEDIA_TYPE* type) override;
    std::string StartTimecodeGet_I() override;
    StreamSignal SignalGet_I() override;

    // ---- For the pins. Media times ----
    // The sink tells every pin, so only the first active one is heard. While stopped the time is only kept.
    // VFW_E_WRONG_STATE from inside a delivery.
    HRESULT Seek(const SplitterPin& asking, int64_t time);
    int64_t Position() const;    // of the last seek
    int64_t Duration();          // 0: unknown
    bool CanSeek() const;

private:
    GUID ClassId() const override;
    IPin* PinAt(size_t index) override { return OwnPinAt(index); }
    HRESULT OnStateChanged(FILTER_STATE from, FILTER_STATE to) override;

    SplitterPin* OwnPinAt(size_t index);
    SplitterPin* Leader();    // the first active pin, else the first
    HRESULT StartRun();
    void StopRun();

    mutable Lock lock_;    // > the lock of the run
    std::unique_ptr<SplitFile> file_ GUARDED_BY(lock_);
    std::deque<SplitterPin> pins_ GUARDED_BY(lock_);
    std::shared_ptr<SplitterRun> run_ GUARDED_BY(lock_);    // holds the pins, and so this filter, until the stop
    int64_t position_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
