// A frame's own sound, drawn into its picture: level bars, and the waveform of the first channel.
#pragma once
#include "proptree/Node.h"
#include "video/FrameContent.h"

namespace nolvaret {

// Both draw in place, on a picture that is the caller's own, as the options "overlay_rms.*" and "overlay_waveform.*" of
// the node say. Frames without measured levels, and those in v210, stay as they are.

void DrawRmsOverlay(const FrameContent& frame, const XMLParse::XMLNodePtr& options);

// Only into UYVY, HDYC and YUY2, and only integer samples of 16 and 32 bits. The lowest value is drawn at the top.
void DrawWaveformOverlay(const FrameContent& frame, const XMLParse::XMLNodePtr& options);

}    // namespace nolvaret
