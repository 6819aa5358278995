// The frame factory: one object for the process, which makes all frames.
#pragma once
#include <nolvaret/Frames.h>

namespace nolvaret {

// Made on first use and never destroyed, so it is lent without a reference. It answers IZFFactory, IZFBuffersAllocator,
// IZFHelper_I, IZFSideData, IZFProps and IZProps.
IUnknown* FrameFactory();

// The entry of CLSID_ZFFactory in the class table.
HRESULT CreateFrameFactory(IUnknown* outer, const GUID& id, void** object);

}    // namespace nolvaret
