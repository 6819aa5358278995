// Frames into and out of messages: the two ends of foundation/FrameTransfer.h.
#pragma once
#include "foundation/FrameTransfer.h"

namespace nolvaret {

std::unique_ptr<FrameExporter> CreateExporter();
std::unique_ptr<FrameImporter> CreateImporter();

}    // namespace nolvaret
