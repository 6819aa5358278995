#pragma once
#include <cstdint>

// What the output does with frames. Not the state that an object reports (eZState).
enum eRunState : int32_t {
    eRS_Running = 0,
    eRS_Paused = 1,
    eRS_Step = 2,               // paused, one more frame is to be shown
    eRS_PausedWaitBreak = 3,    // paused, new frames held back until a Break frame
    eRS_WaitBreak = 4,          // running, new frames held back until a Break frame
};
