#include "readers/ReaderCreation.h"

#include <nolvaret/Ids.h>

#include "platform/com/ClassTable.h"
#include "readers/CCoZFileDS_I.h"
#include "readers/CCoZFileImg_I.h"
#include "readers/CCoZFileSink_I.h"

namespace nolvaret {

bool IsDecoderAvailable() { return FindClass(CLSID_ZDecoderReader) != nullptr; }

HRESULT CreateDSReader(ComPtr<IZPacker_I>* reader) {
    return CreateObject<CCoZFileDS_I>(nullptr, IID_IZPacker_I, reader->PutVoid());
}

HRESULT CreateImageReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader) {
    return ComCall([&] {
        *reader = MakeObject<CCoZFileImg_I>(ownerRoot);
        return S_OK;
    });
}

HRESULT CreateSinkReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader) {
    return ComCall([&] {
        *reader = MakeObject<CCoZFileSink_I>(ownerRoot);
        return S_OK;
    });
}

HRESULT CreateLocalReaderObject(const GUID& classId, ComPtr<IZFile>* reader) {
    return CoCreateInstance(classId, nullptr, 0, IID_IZFile, reader->PutVoid());
}

}    // namespace nolvaret
