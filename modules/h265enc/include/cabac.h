// The arithmetic coder of a slice with its models, and how both begin.
#pragma once

#include "common/cabac/cabac_encoder.h"
#include "common/h265/cabac_contexts.h"
#include "h265enc/include/bit_stream.h"

namespace orv::h265enc {

struct H265EncCabac {
    CabacEncoder coder;
    CabacState states[h265::kContextCount];
};

inline CabacState H265EncCabacInitEntry(s32 initValue, s32 qp) {
    return CabacInitialState(h265::ContextSlope(initValue), h265::ContextOffset(initValue), qp);
}

inline void H265EncCabacCtxInit(H265EncCabac& cabac, bool intraSlice, s32 qp) {
    for (s32 i = 0; i < h265::kContextCount; ++i)
        cabac.states[i] = H265EncCabacInitEntry(h265::kContextInitValues[intraSlice ? 0 : 1][i], qp);
}

// The code follows the slice header in the stream's unit.
inline void H265EncCabacEncodeInit(H265EncCabac& cabac, const H265EncBitStream& stream, s64 headerBytes) {
    cabac.coder = CabacEncoder(stream.unit, stream.unitCapacity, headerBytes);
}

}  // namespace orv::h265enc
