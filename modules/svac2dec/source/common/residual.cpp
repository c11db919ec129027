// Chooses the inverse transform of a block. A short scan stays in the first rows, so only these have to be cleared.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

// Clears kRows rows from the start of a block that is kSide coefficients wide. <8, 4> clears 32
// coefficients, which are 64 bytes.
template <s32 kSide, s32 kRows = kSide>
void ClearRows(s16* coefs) {
    std::memset(coefs, 0, kSide * kRows * sizeof *coefs);
}

// The clearing comes after the kernel, which takes the coefficients as its input. Both kernels
// share one clearing, since a block has just 16 coefficients.
void SVAC2DecIDct4x4Add(s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    (eob == 1 ? SVAC2DecDspTable.SVAC2DecIDct4x41Add : SVAC2DecDspTable.SVAC2DecIDct4x416Add)(coefs, dst, stride);
    ClearRows<4>(coefs);
}

void SVAC2DecIDct8x8Add(s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (eob == 1) {
        SVAC2DecDspTable.SVAC2DecIDct8x81Add(coefs, dst, stride);
        // With an end of 1 the scan has got no further than its first position, so there is a
        // single coefficient to reset.
        coefs[0] = 0;
    } else if (eob <= 12) {
        SVAC2DecDspTable.SVAC2DecIDct8x812Add(coefs, dst, stride);
        // The limit in the condition and the rows cleared belong together: a scan of up to 12
        // positions has to stay within these 4 rows. Raising the limit alone would leave old
        // coefficients behind for a later block.
        ClearRows<8, 4>(coefs);
    } else {
        SVAC2DecDspTable.SVAC2DecIDct8x864Add(coefs, dst, stride);
        ClearRows<8>(coefs);
    }
}

void SVAC2DecIDct16x16Add(s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (eob == 1) {
        SVAC2DecDspTable.SVAC2DecIDct16x161Add(coefs, dst, stride);
        coefs[0] = 0;
    } else if (eob <= 10) {
        SVAC2DecDspTable.SVAC2DecIDct16x1610Add(coefs, dst, stride);
        // Up to 10 positions stay within 4 rows, so 64 of the 256 coefficients are cleared.
        ClearRows<16, 4>(coefs);
    } else {
        SVAC2DecDspTable.SVAC2DecIDct16x16256Add(coefs, dst, stride);
        ClearRows<16>(coefs);
    }
}

void SVAC2DecIDct32x32Add(s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (eob == 1) {
        SVAC2DecDspTable.SVAC2DecIDct32x321Add(coefs, dst, stride);
        coefs[0] = 0;
    } else if (eob <= 34) {
        SVAC2DecDspTable.SVAC2DecIDct32x3234Add(coefs, dst, stride);
        // Up to 34 positions stay within 8 rows, so 256 of the 1024 coefficients are cleared.
        ClearRows<32, 8>(coefs);
    } else {
        SVAC2DecDspTable.SVAC2DecIDct32x321024Add(coefs, dst, stride);
        ClearRows<32>(coefs);
    }
}

// `eob` matters only to the plain DCT. The other types have one kernel for the full block, and the
// full block is cleared after it.
void SVAC2DecIHt4x4Add(SVAC2DecTxType type, s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (type == SVAC2_TX_DCT_DCT) return SVAC2DecIDct4x4Add(coefs, dst, stride, eob);
    SVAC2DecDspTable.SVAC2DecIHt4x416Add(coefs, dst, stride, type);
    ClearRows<4>(coefs);
}

void SVAC2DecIHt8x8Add(SVAC2DecTxType type, s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (type == SVAC2_TX_DCT_DCT) return SVAC2DecIDct8x8Add(coefs, dst, stride, eob);
    SVAC2DecDspTable.SVAC2DecIHt8x864Add(coefs, dst, stride, type);
    ClearRows<8>(coefs);
}

void SVAC2DecIHt16x16Add(SVAC2DecTxType type, s16* coefs, u8* dst, ptrdiff_t stride, s32 eob) {
    if (type == SVAC2_TX_DCT_DCT) return SVAC2DecIDct16x16Add(coefs, dst, stride, eob);
    SVAC2DecDspTable.SVAC2DecIHt16x16256Add(coefs, dst, stride, type);
    ClearRows<16>(coefs);
}

}  // namespace

void SVAC2DecInvTransformBlock(s16* coefs, s32 txSize, SVAC2DecTxType type, u8* dst, ptrdiff_t stride, s32 eob) {
    switch (txSize) {
        case kTx4x4:
            return SVAC2DecIHt4x4Add(type, coefs, dst, stride, eob);
        case kTx8x8:
            return SVAC2DecIHt8x8Add(type, coefs, dst, stride, eob);
        case kTx16x16:
            return SVAC2DecIHt16x16Add(type, coefs, dst, stride, eob);
        // The largest size has no choice of type: `type` is ignored here and the DCT is used.
        default:
            return SVAC2DecIDct32x32Add(coefs, dst, stride, eob);
    }
}

void SVAC2DecDequantBlock(s16* coefs, s32 txSize, const DequantPair& steps) {
    const SVAC2DecKernelTable& table = SVAC2DecDspTable;
    // Indexed by the transform size, so the order must follow the kTx constants. There is no
    // default as in the switch above: `txSize` has to be below kTxSizes.
    DequantKernel* const kernels[kTxSizes] = {table.SVAC2DecDeQuant4x4, table.SVAC2DecDeQuant8x8,
                                              table.SVAC2DecDeQuant16x16, table.SVAC2DecDeQuant32x32};
    // The last argument is true for 32x32 alone.
    kernels[txSize](coefs, steps, txSize == kTx32x32);
}

}  // namespace orv::svac2dec
