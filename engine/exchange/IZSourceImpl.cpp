/*
 * Hands frames to pulling readers and keeps track of client processes, through two parts that are
 * made when first needed. Both frame calls meet in Get; flush and stop touch a source only if one
 * exists.
 */
#include "exchange/IZSourceImpl.h"

#include <unistd.h>

#include "exchange/ExternalClients.h"
#include "exchange/FrameSource.h"
#include "platform/com/Object.h"

namespace nolvaret {

// Defined here, as the destructor is, because the header merely declares the types of the two lazy
// parts.
IZSourceImpl::IZSourceImpl() = default;

IZSourceImpl::~IZSourceImpl() = default;

FrameSource& IZSourceImpl::Source() { return source_.Get(Tree()); }

HRESULT IZSourceImpl::SourceFrameGet(int64_t maxWait, IZFrame** frame, int32_t flags) {
    HRESULT hr = Get(nullptr, maxWait, frame, flags);
    // Callers without a reader id see every failure, the end of the stream included, as S_FALSE;
    // SourceFrameGetEx passes the real code on.
    return FAILED(hr) ? S_FALSE : hr;
}

HRESULT IZSourceImpl::SourceFrameGetEx(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags) {
    return Get(reader, maxWait, frame, flags);
}

HRESULT IZSourceImpl::Get(int64_t* reader, int64_t maxWait, IZFrame** frame, int32_t flags) {
    return ComCall([&] {
        if (frame) *frame = nullptr;
        ComPtr<IZFFrame> taken;
        // The shift binds before the mask, so bits 8 to 15 are passed separately: flags 0x0302
        // give 3.
        HRESULT hr = Source().Get(reader, {maxWait, flags, flags >> 8 & 0xFF}, frame ? &taken : nullptr);
        if (hr == S_OK && frame) *frame = taken.As<IZFrame>().Detach();
        return hr;
    });
}

HRESULT IZSourceImpl::SourceReaderAttach_I(int64_t* reader) {
    if (!reader) return E_POINTER;
    // With id 0 this makes the reader; no frame is asked for, and the result is dropped.
    SourceFrameGetEx(reader, 0, nullptr, eFGT_Normal);
    return S_FALSE;
}

HRESULT IZSourceImpl::SourceReaderDetach_I(int64_t reader) { return Source().Remove(reader); }

HRESULT IZSourceImpl::GetCurrentProcessId(uint32_t* process) {
    if (!process) return E_POINTER;
    *process = static_cast<uint32_t>(getpid());
    return S_OK;
}

HRESULT IZSourceImpl::ClientAttach(uint32_t process) {
    return ComCall([&] { return clients_.Get().Attach(process); });
}

HRESULT IZSourceImpl::ClientDetach(uint32_t process) { return clients_.Get().Detach(process); }

HRESULT IZSourceImpl::ClientsCheck(int32_t* noClientsFd) { return clients_.Get().Check(noClientsFd); }

HRESULT IZSourceImpl::ReadersFlush_I() {
    if (FrameSource* source = source_.Made()) source->Flush();
    return S_OK;
}

HRESULT IZSourceImpl::SignalStop_I() {
    if (FrameSource* source = source_.Made()) source->End();
    return S_OK;
}

}    // namespace nolvaret
