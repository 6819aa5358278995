/*
 * Passes frames from the second eye's thread to the first eye's through a slot for one frame, and
 * joins two pictures into one. Offer fills the slot and blocks until Take empties it, which keeps
 * the threads in step. Callers fetch the count from Flushes beforehand and pass it in: once Flush
 * or Close has raised it, a wait with the old count ends.
 */
#include "packer/StereoPair.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "formats/PixelFormats.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"

namespace nolvaret {

uint64_t StereoPair::Flushes() {
    Hold hold(lock_);
    return flushes_;
}

// S_OK: the frame was taken; S_FALSE: it was refused or withdrawn. After Flush only a frame with
// isBreak gets in, and it opens the way for those behind it.
HRESULT StereoPair::Offer(IZFFrame_I* frame, bool isBreak, uint64_t flushes) {
    // The other thread still reads the picture when the sender has its frame back.
    ComPtr<IZFFrame_I> clone;
    if (HRESULT hr = CloneFrame(frame, clone.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    const IZFFrame_I* mine = clone.Get();
    Hold hold(lock_);
    if (flushes != flushes_ || (waitsForBreak_ && !isBreak)) return S_FALSE;
    waitsForBreak_ = secondEnded_ = false;
    // firstEnded_ stays set until the next Take, Flush or Close, so that meanwhile no offer waits
    // for a thread that has left.
    auto isOver = [&]() REQUIRES(lock_) { return flushes != flushes_ || firstEnded_; };
    while (offered_ && !isOver()) changed_.wait(hold);
    if (isOver()) return S_FALSE;
    std::swap(offered_, clone);
    changed_.notify_all();
    while (offered_ == mine && !isOver()) changed_.wait(hold);
    if (offered_ != mine) return S_OK;
    std::swap(offered_, clone);    // the first eye's thread didn't take it
    return S_FALSE;
}

// S_OK with an empty frame: the second eye has ended, and nothing was left in the slot. *frame
// must come in empty, as the swap would put its old content there.
HRESULT StereoPair::Take(uint64_t flushes, ComPtr<IZFFrame_I>* frame) {
    Hold hold(lock_);
    firstEnded_ = false;
    while (!offered_ && !secondEnded_ && flushes == flushes_) changed_.wait(hold);
    if (flushes != flushes_) return S_FALSE;
    std::swap(*frame, offered_);
    changed_.notify_all();
    return S_OK;
}

void StereoPair::EndFirst() {
    Hold hold(lock_);
    firstEnded_ = true;
    changed_.notify_all();
}

void StereoPair::EndSecond() {
    Hold hold(lock_);
    secondEnded_ = true;
    changed_.notify_all();
}

void StereoPair::Flush() {
    Hold hold(lock_);
    ++flushes_;
    waitsForBreak_ = true;
    secondEnded_ = firstEnded_ = false;
    changed_.notify_all();
}

// Unlike after Flush, the next frame needs no break.
void StereoPair::Close() {
    Hold hold(lock_);
    ++flushes_;
    waitsForBreak_ = secondEnded_ = firstEnded_ = false;
    changed_.notify_all();
}

ComPtr<IZFFrame_I> JoinSideBySide(IZFFrame_I* first, IZFFrame_I* second) {
    Z_AV_PROPS props, other;
    Z_TIME time;
    int32_t audioSize, size, otherSize;
    uint8_t *audio, *picture, *otherPicture;
    first->FrameAllGet_I(&time, &props, &audioSize, &audio, &size, &picture);
    second->FrameAllGet_I(nullptr, &other, nullptr, nullptr, &otherSize, &otherPicture);
    Z_VID_PROPS& video = props.vidProps;
    int32_t oneRow = GetFourCCRowBytes(video.fccType, video.nWidth);
    int32_t bothRows = GetFourCCRowBytes(video.fccType, 2 * video.nWidth);
    int32_t stride = std::abs(video.nRowBytes), height = std::abs(video.nHeight);
    if (!picture || !otherPicture || IsPlanarFourCC(video.fccType) || video.fccType != other.vidProps.fccType ||
        oneRow <= 0 || bothRows > stride)
        return nullptr;

    ComPtr<IZFFrame_I> joined;
    if (FAILED(CreatePlainFrame(bothRows * height, joined.Put()))) return nullptr;
    uint8_t* output;
    joined->FrameVideoGetBytes(nullptr, &output);
    // What a smaller second picture doesn't cover stays zero.
    std::memset(output, 0, static_cast<size_t>(bothRows) * height);
    int32_t otherRow = GetFourCCRowBytes(video.fccType, other.vidProps.nWidth);
    int32_t otherStride = other.vidProps.nRowBytes ? std::abs(other.vidProps.nRowBytes) : otherRow;
    // No row outside either picture, and no second picture past its half.
    auto copy = [&](const uint8_t* from, int32_t fromSize, int32_t fromStride, int32_t bytes, int32_t rows,
                    int32_t at) {
        // The last row may lack its padding: of 20 bytes with stride 8 and 4 bytes a row, y = 2
        // ends at 20 and is copied, y = 3 would end at 28.
        for (int64_t y = 0; y < rows && y * fromStride + bytes <= fromSize; ++y)
            std::memcpy(output + y * bothRows + at, from + y * fromStride, static_cast<size_t>(bytes));
    };
    copy(picture, size, stride, oneRow, height, 0);
    copy(otherPicture, otherSize, otherStride, std::min(otherRow, bothRows - oneRow),
         std::min(height, std::abs(other.vidProps.nHeight)), oneRow);

    video.nWidth *= 2;
    video.nRowBytes = bothRows;
    video.e3DFormat = eZ3D_SideBySide;
    joined->FrameAVPropsSet(&props);
    joined->FrameAudioSet_I(audioSize, audio);
    joined->FrameTimeSet(&time);
    joined->FrameDataTake_I(first);
    CopyAttachments(first, joined.Get());
    return joined;
}

}    // namespace nolvaret
