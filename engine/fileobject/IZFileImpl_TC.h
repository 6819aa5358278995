// The half of IZFile that counts in timecodes, over the half that counts in seconds.
#pragma once
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <string_view>

#include "fileobject/FilmTimecodes.h"
#include "foundation/TimecodeState.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// Any thread may call.
class IZFileImpl_TC : public IZFile, public IZFilmTimecodes_I {
public:
    HRESULT FileInOutSet(double in, double out) override;
    HRESULT FilePosSetTC(const Z_TIMECODE* position) override;
    HRESULT FilePosGetTC(Z_TIMECODE* position) override;
    HRESULT FileInOutSetTC(const Z_TIMECODE* in, const Z_TIMECODE* out) override;
    HRESULT FileInOutGetTC(Z_TIMECODE* in, Z_TIMECODE* out, int32_t* outSpecified) override;
    HRESULT FileFrameGetByTC(const Z_TIMECODE* position, IZFrame** frame) override;

    HRESULT FrameFind_I(const Z_TIMECODE* timecode, double* seconds) override;
    HRESULT TimecodeGet_I(double seconds, Z_TIMECODE* timecode) override;

    // When that frame begins. A missing or invalid timecode, or an unknown frame rate, gives the default.
    double TimecodeToSeconds(const Z_TIMECODE* timecode, double otherwise);
    Z_TIMECODE TimeToTimecode(double seconds);
    // The timecode of time 0. An empty text takes it away again.
    void ParseTimecodeText(std::string_view text, bool fromUser, DropFrame drop = DropFrame::FromTimecode);
    void StampTimecode(Z_TIME* time, bool isRelayed);    // of an outgoing frame

    // Whether in and out were last given as timecodes, so that they are saved as such.
    bool InOutByTimecode() const { return inOutByTimecode_; }

protected:
    virtual PropertyTree& Tree() = 0;
    virtual double TimecodeRate() = 0;    // frames per second; 0: unknown
    virtual HRESULT FileInOutSet_I(double in, double out) = 0;
    // Points that came before the rate was known; null: that one stays. Whoever can keep them does.
    virtual HRESULT KeepInOutTC(const Z_TIMECODE* in, const Z_TIMECODE* out);

private:
    template <class Body>
    auto WithTimecodes(Body body);
    double TimecodePreroll();

    Lock lock_;
    TimecodeState timecodes_ GUARDED_BY(lock_);
    std::atomic<bool> inOutByTimecode_{false};
};

}    // namespace nolvaret
