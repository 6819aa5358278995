// What can still be expected of an object that plays. "Running" in eZState only says what a client has asked for.
#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZPlayPhase_I, "A47E0D92-6C1B-4F58-93D5-2B7E81F6C03A")

enum ePlayPhase : int32_t {
    ePP_Failed = -1,    // its target didn't open, or has left it without a reader
    ePP_Closed = 0,
    ePP_Stopped = 1,    // open; plays when it is started
    ePP_Opening = 2,    // frames will come, but perhaps not soon
    ePP_Running = 3,    // frames come as fast as they are taken; also in a pause
    ePP_Ended = 4,      // none comes before a seek, a turn or another start
};

struct IZPlayPhase_I : IUnknown {
    // Any thread may ask; it never waits. An end belongs to its stretch: each start, seek, turn, change of target and
    // stop, and takes an end back with it.
    //
    // The object is "ended" before its receiver is told so through ReceiverPutEOS_I. A receiver that answers E_ABORT
    // hasn't taken the end; then the object goes on, and may tell it again.
    virtual HRESULT PlayPhaseGet_I(ePlayPhase* phase, uint64_t* stretch) = 0;
};
