#include "platform/com/Stream.h"

#include <string>

#include "platform/com/Object.h"

namespace nolvaret {
namespace {

constexpr uint32_t kMaxTextBytes = 1 << 20;

class MemoryStream final : public ComObject<MemoryStream, IStream> {
public:
    using Exposes = Interfaces<IStream>;

    HRESULT Read(void* bytes, uint32_t count, uint32_t* read) override {
        if (!bytes) return E_POINTER;
        const size_t copied = bytes_.copy(static_cast<char*>(bytes), count, position_);
        position_ += copied;
        if (read) *read = static_cast<uint32_t>(copied);
        return S_OK;
    }

    HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) override {
        if (!bytes) return E_POINTER;
        return ComCall([&] {
            bytes_.replace(position_, count, static_cast<const char*>(bytes), count);
            position_ += count;
            if (written) *written = count;
            return S_OK;
        });
    }

    HRESULT Seek(int64_t move, uint32_t origin, uint64_t* position) override {
        const auto from = static_cast<int64_t>(origin == kStart ? 0 : origin == kCurrent ? position_ : bytes_.size());
        if (origin > kEnd || move < -from || move > std::ssize(bytes_) - from) return E_INVALIDARG;
        position_ = static_cast<size_t>(from + move);
        if (position) *position = position_;
        return S_OK;
    }

private:
    std::string bytes_;
    size_t position_ = 0;
};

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
    std::u16string units(count / sizeof(char16_t), 0);
    if (HRESULT hr = ReadExactly(stream, units.data(), count); FAILED(hr)) return hr;
    if (units.back() != 0) return E_FAIL;
    units.pop_back();
    *text = BStr(std::u16string_view(units));
    return S_OK;
}

}    // namespace

ComPtr<IStream> CreateMemoryStream() { return MakeObject<MemoryStream>(); }

HRESULT WriteBstrToStream(BSTR text, IStream* stream) {
    if (!stream) return E_INVALIDARG;
    if (SysStringLen(text) >= kMaxTextBytes / sizeof(char16_t)) return E_ACCESSDENIED;
    const auto count = static_cast<uint32_t>(text ? (SysStringLen(text) + 1) * sizeof(char16_t) : 0);
    const HRESULT hr = WriteExactly(*stream, &count, sizeof count);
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
