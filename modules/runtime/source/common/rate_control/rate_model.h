// What the routines of pictures and of rows share.
#pragma once

#include "runtime/include/rate_control.h"

namespace orv {

// a * b / c toward zero; where the product is too large, nearly so and at most 2^40.
inline s64 ScaleBits(s64 a, s64 b, s64 c) {
    constexpr double kLimit = 0x1p40, kExactBelow = 0x1p62;
    const double product = static_cast<double>(a) * static_cast<double>(b);
    if (product > -kExactBelow && product < kExactBelow) return a * b / c;
    return static_cast<s64>(Clip3(-kLimit, kLimit, product / static_cast<double>(c)));
}

// Average mode: the bits of the rows so far, and what the model expects of the others at this QP.
s64 EstimatePictureBits(const RateControl& rc, s32 qp);

// Average mode: the bucket holds less than half a picture.
inline bool BucketNearlyEmpty(const RateControl& rc) {
    return rc.bucket.fullness < rc.bucket.size / rc.frameRate / 2;
}

inline bool BucketNearlyFull(const RateControl& rc) {
    return rc.bucket.fullness > 2 * rc.bucket.size / 3;
}

}  // namespace orv
