/*
 * Draws the incoming picture over the outgoing one, in place, for one band of rows at a given
 * progress. Each factory captures its parameters by value in a Wipe. Most go through RowByRow,
 * which hands their code one Row after another; the grid wipes add CellByCell, which asks only for
 * the order of the cells. Edges are computed from the size of the whole picture and the row's
 * place in it, so bands fit together however it is cut; only the squares of PixelateWipe need
 * bands that begin at certain rows. The spare row is scratch space, overwritten at will, so bands
 * drawn at the same time need one each.
 */
#include "transitions/Wipes.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>

namespace nolvaret {
namespace {

constexpr int kStrips = 16;
constexpr int kWhole = 128;    // the share of a picture that shows alone

// Halves go up, below zero too: 2.5 gives 3, -2.5 gives -2.
int Nearest(double value) { return static_cast<int>(std::floor(value + 0.5)); }

// Where piece `index` of `count` equal ones begins, and which piece holds that pixel.
int PieceStart(int index, int count, int length) {
    // Rounded up, to agree with PieceAt: 4 pieces of 10 pixels begin at 0, 3, 5 and 8, and PieceAt
    // gives 0 for pixel 2 and 1 for pixel 3. Each piece ends where the next begins; with more
    // pieces than pixels some are empty.
    return static_cast<int>((int64_t{index} * length + count - 1) / count);
}
int PieceAt(int pixel, int count, int length) { return static_cast<int>(int64_t{pixel} * count / length); }

// Blends pixels in place. Each byte of `shares` tells how much of that byte of `incoming` shows.
void BlendByShares(uint32_t* canvas, const uint32_t* incoming, const uint32_t* shares, int pixels) {
    auto* out = reinterpret_cast<uint8_t*>(canvas);
    const auto *in = reinterpret_cast<const uint8_t*>(incoming), *share = reinterpret_cast<const uint8_t*>(shares);
    for (int i = 0; i < 4 * pixels; ++i) {
        // At most 255 * 128 + 64 = 32704, so 16 bits are enough. Shares of 0 and 128 give back
        // either byte unchanged.
        const auto sum = static_cast<uint16_t>(out[i] * (kWhole - share[i]) + in[i] * share[i] + kWhole / 2);
        out[i] = static_cast<uint8_t>(sum / kWhole);
    }
}

// The same for three samples of 10 bits: one share counts for all.
void BlendTenBits(uint32_t* canvas, const uint32_t* incoming, const uint32_t* shares, int pixels) {
    for (int i = 0; i < pixels; ++i) {
        const uint32_t share = shares[i] & 0xFF;
        uint32_t mixed = 0;
        // The samples begin at bits 2, 12 and 22; the two lowest bits come out as 0.
        for (int at = 2; at < 32; at += 10) {
            const uint32_t sum = (canvas[i] >> at & 1023) * (kWhole - share) + (incoming[i] >> at & 1023) * share;
            mixed |= (sum + kWhole / 2) / kWhole << at;
        }
        canvas[i] = mixed;
    }
}

uint32_t InEveryByte(int share) { return static_cast<uint32_t>(share) * 0x01010101; }

// One row of a band.
struct Row {
    // `y` counts from the top of the picture, though the pointers below are already at this row.
    int width, height, y;
    double progress;
    uint32_t* canvas;
    const uint32_t* incoming;
    uint32_t* spare;
    bool hasTenBits;

    // Blends pixels from `first` on, each by its share.
    void Blend(int first, const uint32_t* shares, int pixels) const {
        (hasTenBits ? BlendTenBits : BlendByShares)(canvas + first, incoming + first, shares, pixels);
    }

    // How much of a length the wipe has covered.
    int Covered(int length) const { return Nearest(progress * length); }

    // The incoming picture shows from `begin` to before `end`.
    void Reveal(int begin, int end) const {
        // Callers rely on this clamping: the edge of a strip, for one, may lie outside the row on
        // either side.
        begin = std::max(begin, 0);
        end = std::min(end, width);
        if (begin < end) std::copy(incoming + begin, incoming + end, canvas + begin);
    }
    void RevealAll() const { Reveal(0, width); }

    // The same, for the pixels at whose centre x the value slope * x + offset is above 0.
    void RevealWhere(double slope, double offset, int begin, int end) const {
        if (slope == 0) return Reveal(begin, offset > 0 ? end : begin);
        // Clamped before the rounding, as a slope close to 0 puts the edge beyond what an int can
        // hold. Rounding then tests the centres: with the edge at 3.2 pixel 3 is right of it, its
        // centre being at 3.5; with 3.7 it is not.
        const int edge = Nearest(std::clamp<double>(-offset / slope, begin, end));
        if (slope > 0)
            Reveal(edge, end);
        else
            Reveal(begin, edge);
    }

    // The outgoing picture moves right by so many pixels, left if they are negative.
    void MoveCanvas(int by) const {
        // Source and target overlap, so a move to the left copies forwards and one to the right
        // backwards. The pixels left free keep their old content until RevealMoved covers them.
        if (by < 0) std::copy(canvas - by, canvas + width, canvas);
        if (by > 0) std::copy_backward(canvas, canvas + width - by, canvas + width);
    }
    // Draws what lies between `begin` and `end` of the incoming picture after such a move.
    void RevealMoved(int by, int begin, int end) const {
        if (begin < end) std::copy(incoming + (begin - by), incoming + (end - by), canvas + begin);
    }

    // A whole row of a picture, narrowed to lie between `begin` and `end`.
    void Squeeze(const uint32_t* picture, int begin, int end) const {
        if (begin >= end) return;
        // Steps in 32.32 fixed point, starting half a step in: 100 pixels squeezed into 50 take
        // pixels 1, 3, up to 99. The last index stays below `width`. `picture` must not be the
        // canvas, which is overwritten on the way.
        const uint64_t step = (uint64_t(width) << 32) / uint64_t(end - begin);
        uint64_t source = step / 2;
#pragma GCC unroll 8
        for (int x = begin; x < end; ++x, source += step) canvas[x] = picture[source >> 32];
    }
};

Row RowOf(const WipeBand& band, int index) {
    const ptrdiff_t first = ptrdiff_t{index} * band.width;
    return {band.width,          band.height,           band.top + index, band.progress,
            band.canvas + first, band.incoming + first, band.spareRow,    band.hasTenBits};
}

template <class DrawRow>
Wipe RowByRow(DrawRow drawRow) {
    return {[drawRow](const WipeBand& band) {
        for (int i = 0; i < band.rows; ++i) drawRow(RowOf(band, i));
    }};
}

// turnOf(column, row): how many cells come before that one.
template <class TurnOf>
Wipe CellByCell(int columns, int rows, TurnOf turnOf) {
    return RowByRow([=](const Row& row) {
        // turnOf must give each cell its own number from 0 on, without gaps. A grid of 16 by 16 at
        // progress 0.5 then shows turns 0 to 127.
        const int shown = row.Covered(columns * rows), cellRow = PieceAt(row.y, rows, row.height);
        for (int column = 0; column < columns; ++column)
            if (turnOf(column, cellRow) < shown)
                row.Reveal(PieceStart(column, columns, row.width), PieceStart(column + 1, columns, row.width));
    });
}

struct Span {
    int begin, end;
};

// What is covered of one of the blinds.
Span CoveredOfBand(const Row& row, int band, int bands, int length, bool fromEnd) {
    const int begin = PieceStart(band, bands, length), end = PieceStart(band + 1, bands, length);
    // Band 1 of 4 in a length of 10 goes from 3 to 5. Half-way it shows pixel 3, or pixel 4 if it
    // fills from the end.
    const int covered = row.Covered(end - begin);
    return fromEnd ? Span{end - covered, end} : Span{begin, begin + covered};
}

// The same for the same number in every frame and every run.
uint32_t Scramble(uint32_t number) {
    for (int round = 0; round < 2; ++round) {
        number = (number + 1) * 0x9E3779B1;
        number ^= number >> 15;
    }
    return number * 0x9E3779B1;
}

void DrawSquares(const WipeBand& band, int size) {
    const uint32_t share = InEveryByte(Nearest(band.progress * kWhole));
    for (int top = 0; top < band.rows; top += size) {
        const int rows = std::min(size, band.rows - top);
        const Row middle = RowOf(band, top + rows / 2);
        std::fill_n(band.spareRow, band.width, share);
        // The middle row is blended on the canvas first, and only then may the spare row change
        // from shares to colours. Each square takes the colour of its middle pixel.
        middle.Blend(0, band.spareRow, band.width);
        for (int left = 0; left < band.width; left += size) {
            const int columns = std::min(size, band.width - left);
            std::fill_n(band.spareRow + left, columns, middle.canvas[left + columns / 2]);
        }
        for (int i = top; i < top + rows; ++i) std::copy_n(band.spareRow, band.width, RowOf(band, i).canvas);
    }
}

// The edge of a gradient wipe, along a length that it crosses.
class SoftEdge {
public:
    SoftEdge(double size, double progress, int length, bool reverse)
        : length_(length),
          soft_(Nearest(size * length)),
          front_(Nearest(progress * (length + soft_))),
          reverse_(reverse) {}

    int ShareAt(int pixel) const {
        // With a length of 100, a size of 0.25 and progress 0.4, the front is at 50 and 25 pixels
        // are soft: pixel 24 gets 128, pixel 25 gets 123, pixel 49 gets 5 and pixel 50 nothing.
        // The + 1 below also avoids a division by 0 for a hard edge.
        const int behindFront = front_ - (reverse_ ? length_ - 1 - pixel : pixel);
        return std::clamp(Nearest(behindFront * double{kWhole} / (soft_ + 1)), 0, kWhole);
    }
    Span Blended() const { return InPicture(front_ - soft_, front_); }
    Span Passed() const { return InPicture(0, front_ - soft_); }

private:
    Span InPicture(int from, int to) const {
        from = std::clamp(from, 0, length_);
        to = std::clamp(to, 0, length_);
        // In reverse the span is mirrored: 25 to 50 of 100 becomes 50 to 75.
        return reverse_ ? Span{length_ - to, length_ - from} : Span{from, to};
    }

    // The order of these members matters: front_ is computed from soft_.
    int length_, soft_;
    int front_;    // counted from where the edge comes in
    bool reverse_;
};

}    // namespace

Wipe BarnWipe(bool vertical, bool opens) {
    return RowByRow([=](const Row& row) {
        const int length = vertical ? row.width : row.height;
        // What each door leaves at its side: half-way through 100 pixels that is 25, so opening
        // shows 25 to 75 and closing shows the rest.
        const int door = Nearest((opens ? 1 - row.progress : row.progress) * length / 2);
        if (!vertical) {
            if ((row.y >= door && row.y < length - door) == opens) row.RevealAll();
        } else if (opens) {
            row.Reveal(door, length - door);
        } else {
            row.Reveal(0, door);
            row.Reveal(length - door, length);
        }
    });
}

Wipe BlindsWipe(int bands, BlindsDirection direction) {
    const bool fromEnd = direction == BlindsDirection::Up || direction == BlindsDirection::Left;
    if (direction == BlindsDirection::Down || direction == BlindsDirection::Up)
        return RowByRow([=](const Row& row) {
            const Span span = CoveredOfBand(row, PieceAt(row.y, bands, row.height), bands, row.height, fromEnd);
            if (row.y >= span.begin && row.y < span.end) row.RevealAll();
        });
    return RowByRow([=](const Row& row) {
        for (int band = 0; band < bands; ++band) {
            const Span span = CoveredOfBand(row, band, bands, row.width, fromEnd);
            row.Reveal(span.begin, span.end);
        }
    });
}

Wipe InsetWipe() {
    return RowByRow([](const Row& row) {
        if (row.y < row.Covered(row.height)) row.Reveal(0, row.Covered(row.width));
    });
}

Wipe GradientWipe(double size, bool downwards, bool reverse) {
    if (downwards)
        return RowByRow([=](const Row& row) {
            const int share = SoftEdge(size, row.progress, row.height, reverse).ShareAt(row.y);
            // A row that is wholly one picture needs no blending; with a share of 0 the empty
            // range leaves the canvas as it is.
            if (share == 0 || share == kWhole) return row.Reveal(0, share ? row.width : 0);
            std::fill_n(row.spare, row.width, InEveryByte(share));
            row.Blend(0, row.spare, row.width);
        });
    return {[=](const WipeBand& band) {
        const SoftEdge edge(size, band.progress, band.width, reverse);
        const Span blended = edge.Blended(), passed = edge.Passed();
        const int first = blended.begin, pixels = blended.end - first;
        // The shares are the same for each row, so they are worked out once per band.
        for (int x = 0; x < pixels; ++x) band.spareRow[x] = InEveryByte(edge.ShareAt(first + x));
        for (int i = 0; i < band.rows; ++i) {
            const Row row = RowOf(band, i);
            row.Reveal(passed.begin, passed.end);
            row.Blend(first, band.spareRow, pixels);
        }
    }};
}

// A hand has passed the pixels that lie on one side of its line, so each row has one edge on each side of the pivot.
Wipe RadialWipe(RadialStyle style) {
    constexpr double kPi = std::numbers::pi;
    if (style == RadialStyle::Radial)
        return RowByRow([](const Row& row) {
            const double angle = row.progress * kPi / 2;    // from the top edge
            // A pixel is passed when its own angle is smaller than the hand's, which is x * sin >
            // y * cos. At 45 degrees row 10 shows what lies right of 10.5.
            row.RevealWhere(std::sin(angle), -(row.y + 0.5) * std::cos(angle), 0, row.width);
        });
    return RowByRow([style](const Row& row) {
        const double angle = row.progress * (style == RadialStyle::Clock ? 2 * kPi : kPi);    // from twelve
        const int middle = row.width / 2;
        // atMiddle is the row's height above the centre times the sine. Less the cosine times the
        // distance to the right, it is above 0 for what the hand has passed.
        const double cosine = std::cos(angle), atMiddle = (row.height / 2.0 - row.y - 0.5) * std::sin(angle);
        if (angle < kPi) {
            row.RevealWhere(-cosine, atMiddle + cosine * middle, middle, row.width);
            if (style == RadialStyle::Wedge) row.RevealWhere(cosine, atMiddle - cosine * middle, 0, middle);
        } else {
            // Only the clock's hand gets beyond six: the right half is done, and the same line now
            // divides the left one.
            row.Reveal(middle, row.width);
            row.RevealWhere(-cosine, atMiddle + cosine * middle, 0, middle);
        }
    });
}

Wipe SlideWipe(int bands, SlideStyle style) {
    return RowByRow([=](const Row& row) {
        const int width = row.width, covered = row.Covered(width);
        // With Swap the pictures part until half-way and then return. At a width of 100 and 30
        // covered, both have moved by 30, and the new one shows its pixels 40 to 69 at 70 to 99.
        // With 70 covered they have also moved by 30, but the new one lies in front, from 30 on.
        const int outgoingBy = style == SlideStyle::Swap ? std::min(covered, width - covered) : covered;
        const int incomingBy = style == SlideStyle::Hide ? 0 : style == SlideStyle::Push ? width - covered : outgoingBy;
        if (PieceAt(row.y, bands, row.height) % 2 == 0) {
            row.MoveCanvas(-outgoingBy);
            row.RevealMoved(incomingBy, width - covered, width);
        } else {
            row.MoveCanvas(outgoingBy);
            row.RevealMoved(-incomingBy, 0, covered);
        }
    });
}

Wipe SpiralWipe(int columns, int rows) {
    return CellByCell(columns, rows, [=](int column, int row) {
        const int ring = std::min({column, row, columns - 1 - column, rows - 1 - row});
        const int across = columns - 2 * ring, down = rows - 2 * ring, x = column - ring, y = row - ring;
        const int outside = columns * rows - across * down;
        const bool isTopOrRight = y == 0 || x == across - 1;
        // Top and right side count up from the ring's corner, the others count back from its full
        // round. In a grid of 4 by 4 the outer corners get 0, 3, 6 and 9, and the inner ring
        // begins at 12. A ring that is one cell wide or high takes only the first way.
        return outside + (isTopOrRight ? x + y : 2 * (across + down - 2) - x - y);
    });
}

// Odd rows run backwards: with 3 columns, row 1 has the turns 5, 4, 3 from left to right.
Wipe ZigzagWipe(int columns, int rows) {
    return CellByCell(columns, rows,
                      [=](int column, int row) { return row * columns + (row % 2 ? columns - 1 - column : column); });
}

Wipe StretchWipe(StretchStyle style) {
    return RowByRow([style](const Row& row) {
        const int covered = row.Covered(row.width), left = style == StretchStyle::Spin ? (row.width - covered) / 2 : 0;
        if (style == StretchStyle::Push) {
            // Squeezed straight from the canvas, the old picture would be read where it has
            // already been overwritten.
            std::copy_n(row.canvas, row.width, row.spare);
            row.Squeeze(row.spare, covered, row.width);
        }
        row.Squeeze(row.incoming, left, left + covered);
    });
}

Wipe PixelateWipe(int largestSquare) {
    // With 50 as the largest, squares measure 26 at progress 0.25 and 50 at 0.5. The same function
    // serves as rowsTogether, because DrawSquares starts its squares at the band's first row.
    auto sizeAt = [=](double progress) { return 1 + Nearest((largestSquare - 1) * (1 - std::abs(2 * progress - 1))); };
    return {[sizeAt](const WipeBand& band) { DrawSquares(band, sizeAt(band.progress)); }, sizeAt};
}

Wipe RandomBarsWipe(bool vertical) {
    // A line's number is fixed while the limit grows, so a line once shown stays.
    auto isShown = [](int line, double progress) { return Scramble(line) < progress * UINT32_MAX; };
    if (!vertical)
        return RowByRow([isShown](const Row& row) {
            if (isShown(row.y, row.progress)) row.RevealAll();
        });
    return {[isShown](const WipeBand& band) {
        uint32_t* mask = band.spareRow;
        for (int x = 0; x < band.width; ++x) mask[x] = isShown(x, band.progress) ? UINT32_MAX : 0;
        for (int i = 0; i < band.rows; ++i) {
            const Row row = RowOf(band, i);
            // Takes the incoming pixel where the mask is all ones and keeps the canvas where it is
            // 0.
            for (int x = 0; x < row.width; ++x) row.canvas[x] ^= (row.canvas[x] ^ row.incoming[x]) & mask[x];
        }
    }};
}

Wipe StripsWipe(bool leftwards, bool downwards) {
    return RowByRow([=](const Row& row) {
        const int strip = PieceAt(downwards ? row.y : row.height - 1 - row.y, kStrips, row.height);
        // Each strip is a sixteenth of the width behind the one before. With 160 pixels at
        // progress 0.5, strip 0 has covered 155 and strip 15 has covered 5. The factor 2 lets the
        // last strip finish too; early and late values fall outside the row, and Reveal cuts them.
        const int covered = Nearest((2 * row.progress - (strip + 0.5) / kStrips) * row.width);
        if (leftwards)
            row.Reveal(row.width - covered, row.width);
        else
            row.Reveal(0, covered);
    });
}

}    // namespace nolvaret
