/*
 * Asks the process's one frame factory for either end of a link; a factory without the transfer
 * interface gives null, just as none does.
 */
#include "foundation/FrameTransfer.h"

#include "foundation/FrameRuntime.h"

namespace nolvaret {

std::unique_ptr<FrameExporter> MakeFrameExporter() {
    auto factory = QueryFor<IZFTransfer_I>(GetZFFactory());
    return factory ? factory->ExporterCreate_I() : nullptr;
}

std::unique_ptr<FrameImporter> MakeFrameImporter() {
    auto factory = QueryFor<IZFTransfer_I>(GetZFFactory());
    return factory ? factory->ImporterCreate_I() : nullptr;
}

}    // namespace nolvaret
