/*
 * Makes reader objects and hands each out through the caller's pointer, with an HRESULT for the
 * outcome. The image and sink readers are built directly from the owner's property root; the
 * decoder reader is created by its class id and then told to start no server.
 */
#include "readers/ReaderCreation.h"

#include <nolvaret/Ids.h>

#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "readers/CCoZFileDS_I.h"
#include "readers/CCoZFileImg_I.h"
#include "readers/CCoZFileSink_I.h"

namespace nolvaret {

bool IsDecoderAvailable() { return FindClass(CLSID_ZDecoderReader) != nullptr; }

HRESULT CreateDSReader(ComPtr<IZPacker_I>* reader) {
    return CreateObject<CCoZFileDS_I>(nullptr, IID_IZPacker_I, reader->PutVoid());
}

HRESULT CreateImageReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader,
                          const XMLParse::XMLNodePtr& target) {
    return ComCall([&] {
        *reader = MakeObject<CCoZFileImg_I>(ownerRoot, target);
        return S_OK;
    });
}

HRESULT CreateSinkReader(const XMLParse::XMLNodePtr& ownerRoot, ComPtr<IZPacker_I>* reader,
                         const XMLParse::XMLNodePtr& target) {
    return ComCall([&] {
        *reader = MakeObject<CCoZFileSink_I>(ownerRoot, target);
        return S_OK;
    });
}

HRESULT CreateLocalReaderObject(const GUID& classId, ComPtr<IZFile>* reader) {
    // Only a failed creation is reported. A reader that can't be configured is still handed out.
    const HRESULT hr = CoCreateInstance(classId, nullptr, 0, IID_IZFile, reader->PutVoid());
    if (SUCCEEDED(hr)) ConfigureReaderObject(reader->Get());    // optional: ours never starts one by itself
    return hr;
}

HRESULT ConfigureReaderObject(IUnknown* reader) {
    // Only a missing property interface is passed on; any other failure to set the option counts
    // as S_OK.
    return PropsSetAny(reader, "external_process", "false") == E_NOINTERFACE ? E_NOINTERFACE : S_OK;
}

}    // namespace nolvaret
