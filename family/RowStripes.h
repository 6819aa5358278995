// Pixel work in stripes of rows, shared by the cores.
#pragma once
#include <algorithm>

#include "platform/system/ParallelFor.h"

namespace nolvaret {

inline constexpr int kRowsAtOnce = 32;    // even in both fields

// job(begin, end): the rows of one stripe.
HRESULT ForStripes(int rows, auto&& job) {
    return ParallelFor((rows + kRowsAtOnce - 1) / kRowsAtOnce, [&](int part) {
        const int begin = part * kRowsAtOnce;
        job(begin, std::min(rows, begin + kRowsAtOnce));
        return S_OK;
    });
}

}    // namespace nolvaret
