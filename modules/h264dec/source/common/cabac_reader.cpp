/*
 * Sets up arithmetic decoding: one function places the engine on a byte range, the other derives
 * the context states from tables and quantiser.
 */
#include "h264dec/source/common/cabac_reader.h"

#include "h264dec/include/slice_context.h"

namespace orv::h264dec {

void H264DecCabacDecodeInit(H264DecCabacEngine& engine, const u8* data, const u8* end) {
    constexpr ptrdiff_t kShort = sizeof(engine.au8Short);
    ptrdiff_t bytes = end - data;
    // Short data moves to the end of the engine's own buffer, behind zeros. The local copy allows
    // data to point into that same buffer.
    if (bytes < kShort) {
        u8 copy[kShort] = {};
        std::memcpy(copy + kShort - bytes, data, static_cast<size_t>(bytes));
        std::memcpy(engine.au8Short, copy, kShort);
        end = engine.au8Short + kShort;
    }
    engine.pu8End = end;
    engine.position = -bytes;
    engine.value = 0;
    engine.u32Range = 510;
    engine.l32BitsLeft = -9;
    CabacReader(engine).Fetch();
}

void H264DecCabacCtxInit(H264DecCabacEngine& engine, u8 sliceType, s32 qp, u8 cabacInitIdc) {
    const h264::CabacContextInit* init = h264::kCabacContextInit[sliceType == kSliceI ? 3 : cabacInitIdc];
    for (s32 i = 0; i < h264::kCabacContexts; ++i) {
        const s32 state = Clip3(1, 126, ((init[i].m * qp) >> 4) + init[i].n);
        // The low bit is the likelier bin value. State 60 gives 3 << 1 = 6, state 70 gives 6 << 1
        // | 1 = 13.
        engine.atContext[i] = kCabacStates[state <= 63 ? (63 - state) << 1 : (state - 64) << 1 | 1];
    }
}

}  // namespace orv::h264dec
