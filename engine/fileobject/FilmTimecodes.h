// The timecodes of a file object's target: what counts there, for the item around it.
#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZFilmTimecodes_I, "B3F60A2E-9D47-4C15-8E7B-20C5D1A96F38")

// Any thread may call.
struct IZFilmTimecodes_I : IUnknown {
    // When the frame of that timecode begins, or a little later, in seconds. FILE_E_WRONG_STATE: the frame rate isn't
    // known yet.
    virtual HRESULT FrameFind_I(const Z_TIMECODE* timecode, double* seconds) = 0;
    virtual HRESULT TimecodeGet_I(double seconds, Z_TIMECODE* timecode) = 0;    // an invalid one without a frame rate
};
