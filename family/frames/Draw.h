// Drawing on pictures of any format.
#pragma once
#include <cstdint>
#include <string>

#include "video/ImageView.h"

namespace nolvaret {

// Lays a picture in premultiplied ARGB32 over the target, its top left corner at x, y; what lies outside is left away.
// VIDEO_E_NO_CONVERSION for a format that nothing is drawn on; then the target is unchanged.
HRESULT BlendImage(const ImageView& target, const ImageView& layer, int x, int y);

// `overlay` in ARGB32 as such a layer: every pixel times `opacity`, and times the brightness of the mask, which is
// ARGB32 too and may be empty. Outside the mask nothing shows.
void WriteLayer(const ImageView& overlay, const ImageView& mask, double opacity, const ImageView& layer);

// One colour, 0xAABBGGRR, over the whole layer.
void FillLayer(const ImageView& layer, uint32_t colour);

struct TextStyle {
    double lineHeight;     // rows
    double pixelAspect;    // width of a pixel to its height
    uint32_t colour;       // 0xAABBGGRR
};
struct TextExtent {
    int width, height;
};
TextExtent MeasureText(const std::string& text, const TextStyle& style);
// From the top left corner of the layer, over what is there. Characters that the built-in font lacks show as a box.
void DrawText(const ImageView& layer, const std::string& text, const TextStyle& style);

}    // namespace nolvaret
