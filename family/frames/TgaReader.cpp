/*
 * Turns a Truevision file into a top-down ARGB picture. TgaLoad checks the header, cuts the file
 * into colour map and pixel data, draws one value for each pixel from Values and lets ColourOf
 * make a colour of it. Sizes are checked against the file's length before memory is taken. The
 * caller's picture is replaced only at the very end, so a failed load leaves it as it was.
 */
#include "family/frames/TgaReader.h"

#include <cstring>
#include <optional>

namespace nolvaret {
namespace {

constexpr size_t kHeaderBytes = 18;
constexpr int kLongestRun = 128;

// Rounds up: 15 bits take 2 bytes.
int ToBytes(int bits) { return (bits + 7) / 8; }

uint32_t LittleEndian(std::string_view bytes) {
    uint32_t value = 0;
    // The cast to uint8_t keeps bytes from 0x80 up from spreading their sign into the higher bits.
    // The bytes 34 12 give 0x1234; more than four don't fit.
    for (size_t i = 0; i < bytes.size(); ++i) value |= uint32_t{static_cast<uint8_t>(bytes[i])} << 8 * i;
    return value;
}

struct Header {
    enum Kind { kMapped = 1, kTrueColour = 2, kGrey = 3 };

    explicit Header(std::string_view file) : bytes(file.substr(0, kHeaderBytes)) {}
    int Number(size_t at, size_t size = 1) const { return static_cast<int>(LittleEndian(bytes.substr(at, size))); }

    // Must stay the first member: the numbers below are read from it as they are initialised, in
    // the order of declaration.
    const std::string_view bytes;
    // The bit of value 8 means runs and is split off: kind 10 becomes 2 with inRuns set.
    const int idBytes = Number(0), mapType = Number(1), kind = Number(2) & ~8;
    const bool inRuns = Number(2) & 8;
    const int mapFirst = Number(3, 2), mapLength = Number(5, 2), mapDepth = Number(7);
    const int width = Number(12, 2), height = Number(14, 2), depth = Number(16);
    const bool hasAlphaBits = Number(17) & 15, isTopDown = Number(17) & 32;
};

bool IsColourDepth(int bits) { return bits == 15 || bits == 16 || bits == 24 || bits == 32; }

// The values of the pixels in the order of the file: colours, or places in the colour map.
class Values {
public:
    Values(std::string_view data, const Header& header)
        : data_(data), bytes_(size_t(ToBytes(header.depth))), inRuns_(header.inRuns) {}

    // An upper bound, not a count. With 3-byte pixels, 400 bytes hold at most 133 plain ones, but
    // 100 runs of 128 in 4 bytes each, so 12800.
    int64_t Most() const {
        return int64_t(inRuns_ ? data_.size() / (1 + bytes_) * kLongestRun : data_.size() / bytes_);
    }
    bool IsInsideRun() const { return left_ > 0; }

    std::optional<uint32_t> Next() {
        if (!inRuns_) return Take(bytes_);
        if (left_ > 0) {
            --left_;
            return repeats_ ? value_ : Take(bytes_);
        }
        const std::optional<uint32_t> run = Take(1);
        if (!run) return std::nullopt;
        // The top bit tells a repeated value from a row of separate ones; the other seven count
        // the pixels after the first. 0x82 stands for one value shown three times: it is returned
        // now and twice more from left_.
        repeats_ = *run & 0x80;
        left_ = *run & 0x7F;
        return value_ = Take(bytes_);
    }

private:
    std::optional<uint32_t> Take(size_t bytes) {
        if (data_.size() < bytes) return std::nullopt;
        const uint32_t value = LittleEndian(data_.substr(0, bytes));
        data_.remove_prefix(bytes);
        return value;
    }

    std::string_view data_;
    const size_t bytes_;
    const bool inRuns_;
    uint32_t left_ = 0;    // of this run
    bool repeats_ = false;
    std::optional<uint32_t> value_;
};

// As 0xAARRGGBB.
std::optional<uint32_t> ColourOf(uint32_t value, const Header& header, std::string_view map) {
    int depth = header.depth;
    if (header.kind == Header::kMapped) {
        // The map may begin at a number other than 0: with mapFirst 16, value 20 is entry 4, and
        // value 15 is refused.
        const int64_t entry = int64_t{value} - header.mapFirst;
        if (entry < 0 || entry >= header.mapLength) return std::nullopt;
        depth = header.mapDepth;
        value = LittleEndian(map.substr(size_t(entry * ToBytes(depth)), size_t(ToBytes(depth))));
    }
    // 24 bits carry no alpha and become opaque. Little-endian reading has already put 32 bits in
    // the order 0xAARRGGBB.
    if (depth >= 24) return depth == 32 ? value : value | 0xFF000000;
    // The top bit counts as alpha only if the header announces alpha bits; otherwise the pixel is
    // opaque.
    const uint32_t alpha = !header.hasAlphaBits || (value & 0x8000) ? 0xFF000000 : 0;
    // Moves each five bits to the top of their own byte: an opaque 0x7C00 becomes 0xFFF80000.
    return alpha | (value & 0x7C00) << 9 | (value & 0x03E0) << 6 | (value & 0x001F) << 3;
}

}    // namespace

// Wider than what TgaLoad takes: grey pictures pass here and fail there.
bool IsTarga(std::string_view file) {
    if (file.size() < kHeaderBytes) return false;
    const Header header(file);
    return header.kind >= Header::kMapped && header.kind <= Header::kGrey &&
           header.mapType == (header.kind == Header::kMapped) && (header.depth == 8 || IsColourDepth(header.depth)) &&
           header.width > 0 && header.height > 0;
}

HRESULT TgaLoad(std::string_view file, Picture* picture) {
    if (!IsTarga(file)) return E_FAIL;
    const Header header(file);
    const bool isMapped = header.kind == Header::kMapped;
    if (header.kind == Header::kGrey || !IsColourDepth(isMapped ? header.mapDepth : header.depth)) return E_FAIL;
    if (isMapped && header.depth > 16) return E_FAIL;

    const size_t mapAt = kHeaderBytes + size_t(header.idBytes);
    const size_t mapBytes = isMapped ? size_t(header.mapLength * ToBytes(header.mapDepth)) : 0;
    if (file.size() < mapAt + mapBytes) return E_FAIL;
    const std::string_view map = file.substr(mapAt, mapBytes);
    Values values(file.substr(mapAt + mapBytes), header);
    const int64_t pixels = int64_t{header.width} * header.height;
    // Comes before the allocation, so that a tiny file which claims 65535 by 65535 pixels costs no
    // memory. The product needs 64 bits.
    if (pixels * 4 > INT32_MAX || pixels > values.Most()) return E_FAIL;

    Picture made;
    if (HRESULT hr = MakeArgbPicture(header.width, header.height, &made); FAILED(hr)) return hr;
    const ImagePlane rows = made.View().planes[0];
    for (int y = 0; y < header.height; ++y) {
        // Files that begin with the bottom row are turned over: their first row goes to height -
        // 1.
        uint8_t* row = rows.data + rows.pitch * (header.isTopDown ? y : header.height - 1 - y);
        for (int x = 0; x < header.width; ++x) {
            std::optional<uint32_t> pixel = values.Next();
            if (pixel) pixel = ColourOf(*pixel, header, map);
            if (!pixel) return E_FAIL;
            std::memcpy(row + 4 * x, &*pixel, 4);
        }
    }
    // A run must end with the last pixel. Bytes that follow the pixels are ignored.
    if (values.IsInsideRun()) return E_FAIL;
    *picture = std::move(made);
    return S_OK;
}

}    // namespace nolvaret
