/*
 * Draws one step of a wipe by cutting the pictures into bands of rows that run in parallel. Each
 * band is converted to a 32-bit canvas, wiped there and written back over the incoming picture.
 * The wipe is kept until another type is asked for.
 */
#include "transitions/DXTransitionState.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "platform/system/ParallelFor.h"
#include "transitions/TransitionType.h"
#include "video/Convert.h"
#include "video/Geometry.h"
#include "video/PixelPaths.h"

namespace nolvaret {
namespace {

constexpr int kBandRows = 16;     // both bands of a 1080-line picture fit a core's cache
constexpr int kChromaRows = 4;    // share their chroma in interlaced 4:2:0

// Rounds 16 up to a multiple of what the wipe and the chroma need: rowsTogether 6 gives a group of
// 12 and bands of 24 rows. It must not return 0, which would divide by zero.
int BandRows(const Wipe& wipe, double progress) {
    const int group = std::lcm(wipe.rowsTogether ? wipe.rowsTogether(progress) : 1, kChromaRows);
    return (kBandRows + group - 1) / group * group;
}

ImageView CanvasView(uint32_t* pixels, int width, int rows, bool hasTenBits) {
    Z_VID_PROPS format = ArgbFormat(width, rows);
    if (hasTenBits) format.fccType = eZFCC_r210;
    format.nRowBytes = 4 * width;
    return MakeImageView(format, pixels);
}

// To ARGB32 or r210, through the wipe, and back.
HRESULT WipeRows(const Wipe& wipe, double progress, const ImageView& outgoing, const ImageView& incoming, int top,
                 int rows) {
    const int width = incoming.width;
    const size_t pixels = size_t(width) * size_t(rows);
    thread_local std::vector<uint32_t> memory;    // the conversions use the thread's scratch block themselves
    // Room for two canvases and one spare row for the wipe. It only grows, so later bands on the
    // thread reuse it.
    memory.resize(std::max(memory.size(), 2 * pixels + size_t(width)));
    uint32_t *canvas = memory.data(), *other = canvas + pixels;

    const bool hasTenBits = HasTenBits(outgoing.format) && HasTenBits(incoming.format);
    const ImageView canvasView = CanvasView(canvas, width, rows, hasTenBits);
    const Z_RECT part{0, top, width, top + rows};
    // The same rows are source and target, so they must be copied to the second canvas before the
    // result is written.
    const ImageView result = RegionView(incoming, part);
    if (HRESULT hr = ConvertImage(RegionView(outgoing, part), canvasView); FAILED(hr)) return hr;
    if (HRESULT hr = ConvertImage(result, CanvasView(other, width, rows, hasTenBits)); FAILED(hr)) return hr;
    wipe.draw({width, incoming.height, top, rows, progress, canvas, other, other + pixels, hasTenBits});
    return ConvertImage(canvasView, result);
}

}    // namespace

HRESULT DXTransitionState::DXTransitionExecute(const ImageView& outgoing, const ImageView& incoming, double position,
                                               std::string_view type) {
    if (type != typeText_) {
        transform_ = CreateDXTransform(type);
        typeText_ = type;
    }
    if (!transform_ || !incoming || outgoing.width != incoming.width || outgoing.height != incoming.height)
        return E_INVALIDARG;
    if (position >= 1) return S_OK;
    // Written this way, the test also sends NaN here.
    if (!(position > 0)) return ConvertImage(outgoing, incoming);

    // 1080 lines in bands of 16 make 68 bands, the last with 8 rows.
    const int rows = BandRows(transform_, position), height = incoming.height;
    return ParallelFor((height + rows - 1) / rows, [&](int band) {
        return WipeRows(transform_, position, outgoing, incoming, band * rows, std::min(rows, height - band * rows));
    });
}

}    // namespace nolvaret
