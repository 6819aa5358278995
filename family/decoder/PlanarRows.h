// Rows of planar YUV pictures of any depth and subsampling, as the formats of frames take them: in 4:2:2.
#pragma once
#include "family/decoder/FFmpeg.h"
#include "video/PixelRows.h"

namespace nolvaret {

class PlanarRows {
public:
    // False when the picture isn't planar YUV.
    bool Open(const AVFrame& picture);

    // What ReadRow needs of memory for rows that can't be used where they are.
    size_t ScratchBytes() const { return size_t(width_ + 64) * 14; }

    // Y, Cb and Cr in 8 bits, video range.
    void ReadRow(int row, uint8_t* scratch, RowPointers* planes) const;
    // The same in 10 bits, packed as "v210".
    void ReadRowV210(int row, uint8_t* scratch, uint8_t* packed) const;

private:
    struct Samples {
        const uint8_t* data;
        int count;
    };
    Samples SamplesOf(int plane, int row) const;    // of the plane's own rows
    template <class Sample>
    const Sample* InDepth(const Samples& samples, int plane, int bits, Sample* buffer) const;
    template <class Sample>
    const Sample* ChromaOfField(int plane, int row, int bits, Sample* buffer) const;
    template <class Sample>
    const Sample* Chroma(int plane, int row, int bits, Sample* buffer) const;

    const AVFrame* picture_ = nullptr;
    int width_ = 0, depth_ = 8;
    int chromaX_ = 1, chromaY_ = 1;    // pixels to one sample, as powers of two
    bool isFullRange_ = false;
};

}    // namespace nolvaret
