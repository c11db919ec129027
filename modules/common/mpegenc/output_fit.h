// Keeps pictures within the most bytes that an encoder writes, by the sizes of earlier ones.
#pragma once

#include <algorithm>

#include "common/base/types.h"

namespace orv::mpegenc {

class OutputFit {
 public:
    void SetLimit(s64 bytes) { mostBytes_ = bytes * 7 / 8; }

    // What the bit rate allows a picture may be more than the output can take.
    s64 BoundBits(s64 bits) const { return std::min(bits, 8 * mostBytes_); }

    // The quantiser at which a picture of this size would have fitted. Sizes change less than the quantiser does, so
    // another refusal may follow, but no run of them.
    s32 QpAfterRefusal(s32 qp, s64 bytes) const { return FinestQp(qp * bytes); }

    // While nothing moves the quantiser sinks, and the next key picture would not fit: the last one tells, delivered or
    // not.
    void NoteKey(s32 qp, s64 bytes) { lastKey_ = qp * bytes; }
    s32 FinestKeyQp() const { return FinestQp(lastKey_); }

 private:
    s32 FinestQp(s64 qpTimesBytes) const { return static_cast<s32>(std::min<s64>(qpTimesBytes / mostBytes_, 31)); }

    s64 mostBytes_ = 0;
    s64 lastKey_ = 0;  // its quantiser times its bytes
};

}  // namespace orv::mpegenc
