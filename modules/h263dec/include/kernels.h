// The table through which the decoder reaches its kernels: one for the whole process. It starts out with the portable
// kernels; H263DecGlobalInit puts in the SSE2 forms. They give the same results but for the inverse DCT: the portable
// one is Chen and Wang's, the other that of AP-922, and their samples may differ by 1.
#pragma once

#include "common/mpeg/half_sample.h"

namespace orv::h263dec {

using mpeg::PixAvgKernel;
using BlockStoreKernel = void(u8* dst, const s16* block, ptrdiff_t stride);

struct H263DecKernelTable {
    BlockStoreKernel* H263DecPutBlock8x8;
    // Prediction at whole samples, in the centre between them, and at horizontal and vertical halves
    PixAvgKernel* H263DecMemCopy8x8;
    PixAvgKernel *H263DecPixAvgC16x16, *H263DecPixAvgH16x16, *H263DecPixAvgV16x16;
    PixAvgKernel* H263DecMemCopy16x16MC;
    PixAvgKernel *H263DecPixAvgC8x8, *H263DecPixAvgH8x8, *H263DecPixAvgV8x8;
    void (*H263DecDequantInter)(s16* dst, const s16* src, s32 qp);
    // In place
    void (*H263DecIDCT8x8)(s16* block);
    BlockStoreKernel* H263DecAddBlock8x8;

    // Only tests read these.
    void (*H263DecDequantIntra)(s16* dst, const s16* src, s32 qp, s32 dcScaler);
};

extern H263DecKernelTable H263DecDspTable;

// Selects the kernels, once for the process; every Open calls it.
void H263DecGlobalInit();

// The kernels for a processor with these VidCpuFlags.
H263DecKernelTable H263DecKernelsFor(u32 features);

void H263DecInitSSE2Functions(H263DecKernelTable& table);

}  // namespace orv::h263dec
