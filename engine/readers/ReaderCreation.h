// Makes the readers that a file object plays.
#pragma once
#include "packer/PackerInterfaces.h"
#include "proptree/Node.h"

namespace nolvaret {

// Whether media files can be opened at all in this process.
bool IsDecoderAvailable();

// Both use the file object's own properties, whose root is given.
HRESULT CreateImageReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader);
HRESULT CreateSinkReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader);

// The decoder reader for single frames, beside the one that plays.
HRESULT CreateLocalReaderObject(const GUID& classId, ComPtr<IZFile>* reader);

}    // namespace nolvaret
