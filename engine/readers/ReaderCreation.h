// Makes the readers that a file object plays.
#pragma once
#include "packer/PackerInterfaces.h"
#include "proptree/Node.h"

namespace nolvaret {

// Whether this process has the media reader. Without it every media file goes through a filter graph.
bool IsDecoderAvailable();

HRESULT CreateDSReader(ComPtr<IZPacker_I>* reader);

// Both read the file object's properties, whose root is given. `target`: the options of a target that isn't the
// object's present one.
HRESULT CreateImageReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader,
                          const XMLParse::XMLNodePtr& target = {});
HRESULT CreateSinkReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader,
                         const XMLParse::XMLNodePtr& target = {});

// The decoder reader for single frames, beside the one that plays.
HRESULT CreateLocalReaderObject(const GUID& classId, ComPtr<IZFile>* reader);
// Tells a reader not to start a server process of its own. E_NOINTERFACE: it has no properties.
HRESULT ConfigureReaderObject(IUnknown* reader);

}    // namespace nolvaret
