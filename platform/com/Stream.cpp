/*
 * Stores a BSTR as a count of bytes with its UTF-16 units behind it, and reads it back.
 * ReadExactly and WriteExactly make a short transfer a failure, so one result tells all.
 * ReadBstrFromStream notes the position first and seeks back to it when ReadText fails. A null
 * text is written as the count 0, an empty one as the count 2 and a zero unit.
 */
#include "platform/com/Stream.h"

#include <algorithm>
#include <string>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

constexpr uint32_t kMaxTextBytes = 1 << 30, kBlock = 1 << 20;

HRESULT ReadExactly(IStream& stream, void* bytes, uint32_t count) {
    uint32_t read = 0;
    const HRESULT hr = stream.Read(bytes, count, &read);
    return FAILED(hr) ? hr : read == count ? S_OK : E_FAIL;
}

HRESULT WriteExactly(IStream& stream, const void* bytes, uint32_t count) {
    uint32_t written = 0;
    const HRESULT hr = stream.Write(bytes, count, &written);
    return FAILED(hr) ? hr : written == count ? S_OK : E_FAIL;
}

HRESULT ReadText(IStream& stream, BStr* text) {
    uint32_t count = 0;
    if (HRESULT hr = ReadExactly(stream, &count, sizeof count); FAILED(hr) || count == 0) return hr;
    if (count > kMaxTextBytes) return E_ACCESSDENIED;
    if (count % sizeof(char16_t) != 0) return E_FAIL;
    std::u16string units;
    // The text grows by one block only after the block before has arrived. A count of 2500000 is
    // read as 1048576, 1048576 and 402848 bytes.
    for (uint32_t left = count, size = 0; left > 0; left -= size) {    // a wrong count costs no memory
        size = std::min(left, kBlock);
        units.resize(units.size() + size / sizeof(char16_t));
        char16_t* block = units.data() + units.size() - size / sizeof(char16_t);
        if (HRESULT hr = ReadExactly(stream, block, size); FAILED(hr)) return hr;
    }
    if (units.back() != 0) return E_FAIL;
    units.pop_back();
    *text = BStr(std::u16string_view(units));
    return S_OK;
}

}    // namespace

HRESULT WriteBstrToStream(BSTR text, IStream* stream) {
    if (!stream) return E_INVALIDARG;
    // The longest text has 536870911 units; with the zero that makes 2^30 bytes, just what
    // ReadText still takes.
    if (SysStringLen(text) >= kMaxTextBytes / sizeof(char16_t)) return E_ACCESSDENIED;
    const auto count = static_cast<uint32_t>(text ? (SysStringLen(text) + 1) * sizeof(char16_t) : 0);
    const HRESULT hr = WriteExactly(*stream, &count, sizeof count);
    // A BSTR has a zero unit behind its text, which the count includes.
    return FAILED(hr) || count == 0 ? hr : WriteExactly(*stream, text, count);
}

HRESULT ReadBstrFromStream(BStr* text, IStream* stream) {
    if (!stream) return E_INVALIDARG;
    *text = {};
    uint64_t position = 0;
    const bool canGoBack = SUCCEEDED(stream->Seek(0, IStream::kCurrent, &position));
    const HRESULT hr = ComCall([&] { return ReadText(*stream, text); });
    if (FAILED(hr) && canGoBack) stream->Seek(static_cast<int64_t>(position), IStream::kStart, nullptr);
    return hr;
}

}    // namespace nolvaret
