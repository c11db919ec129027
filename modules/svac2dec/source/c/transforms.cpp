// The inverse transforms, in which whatever leaves 16 bits wraps, and dequantisation.
#include "svac2dec/include/kernel_forms.h"
#include "svac2dec/include/quantiser.h"
#include "svac2dec/include/transform_networks.h"

namespace orv::svac2dec {
namespace {

// The arithmetic with which Networks handles one value at a time. Values are 32 bits wide but are
// brought back to 16 after each step, except in LooseSub.
struct SingleLane {
    using Value = s32;
    using Sum = u32;  // may overflow: Round keeps none of the top bits

    // Wraps and does not saturate: 32767 + 1 gives -32768.
    static Value Add(Value a, Value b) { return static_cast<s16>(a + b); }
    static Value Sub(Value a, Value b) { return static_cast<s16>(a - b); }
    // The difference of two 16-bit values keeps its 17th bit here.
    static Value LooseSub(Value a, Value b) { return a - b; }
    // Unsigned, because overflow of signed products would be undefined; the low 32 bits are the
    // same either way.
    static Sum Dot(Value a, Value b, s32 k, s32 l) {
        return static_cast<Sum>(a) * static_cast<Sum>(k) + static_cast<Sum>(b) * static_cast<Sum>(l);
    }
    // The shift brings zeros in at the top even for a negative sum; the cast to 16 bits drops them
    // and restores the sign.
    static Value Round(Sum sum) { return static_cast<s16>((sum + (1 << (kTransformBits - 1))) >> kTransformBits); }
    static Value Scale(Value a, s32 k) { return Round(Dot(a, 0, k, 0)); }
};

// One function for each size serves rows and columns alike, with the kind of transform chosen at
// run time.
template <s32 kSide>
[[gnu::noinline]] void TransformLine(const s32 (&in)[kSide], s32 (&out)[kSide], bool adst) {
    if (adst)
        Networks<SingleLane>::SVAC2DecIADst<kSide>(in, out);
    else
        Networks<SingleLane>::SVAC2DecIDdct<kSide>(in, out);
}

// Only the first `rows` rows of the coefficients are read.
template <s32 kSide>
void TransformAndAdd(const s16* coefs, u8* dst, ptrdiff_t stride, s32 rows, SVAC2DecTxType type = SVAC2_TX_DCT_DCT) {
    constexpr s32 kShift = FinalShift(kSide);
    // Cleared at the start, because rows that are skipped or lie past `rows` write nothing. Row
    // results are stored transposed, so that each column lies in one piece for the second pass.
    s32 columns[kSide][kSide] = {}, in[kSide], out[kSide];
    for (s32 y = 0; y < rows; ++y, coefs += kSide) {
        // A row of zeros transforms to zeros, which are there already.
        if (std::count(coefs, coefs + kSide, 0) == kSide) continue;
        std::copy_n(coefs, kSide, in);
        // The type is tested as bits: SVAC2_TX_DCT_ADST switches the rows to the ADST,
        // SVAC2_TX_ADST_DCT the columns, and a type with both bits switches both.
        TransformLine(in, out, type & SVAC2_TX_DCT_ADST);
        for (s32 x = 0; x < kSide; ++x)
            columns[x][y] = out[x];
    }
    for (s32 x = 0; x < kSide; ++x) {
        TransformLine(columns[x], out, type & SVAC2_TX_ADST_DCT);
        // Only here is the result scaled down, with rounding, and clipped to a byte together with
        // the prediction.
        for (s32 y = 0; y < kSide; ++y)
            dst[y * stride + x] = ClipU8(dst[y * stride + x] + ((out[y] + (1 << (kShift - 1))) >> kShift));
    }
}

// Adds one residual to the whole block. Only the first coefficient is read, so the others have to
// be zero.
template <s32 kSide>
void AddDc(const s16* coefs, u8* dst, ptrdiff_t stride) {
    const s32 residual = DcResidual(coefs[0], kSide);
    for (s32 y = 0; y < kSide; ++y, dst += stride)
        for (s32 x = 0; x < kSide; ++x)
            dst[x] = ClipU8(dst[x] + residual);
}

// Works in place. The first coefficient takes dcAndAc[0], the rest dcAndAc[1]. The sign is set
// aside and put back, so 5 and -5 scale to the same size before the cast to 16 bits.
void Dequantise(s16* coefs, s32 count, const s16* dcAndAc, s32 shift) {
    for (s32 i = 0; i < count; ++i) {
        const s32 magnitude = SVAC2DecDequantise(std::abs(coefs[i]), dcAndAc[i > 0], shift);
        coefs[i] = static_cast<s16>(coefs[i] < 0 ? -magnitude : magnitude);
    }
}

}  // namespace

void SVAC2DecIDct32x321024Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<32>(coefs, dst, stride, 32);
}

// For blocks whose coefficients lie in the first 8 rows; what lies below is not looked at, but all
// 32 columns are still transformed.
void SVAC2DecIDct32x3234Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<32>(coefs, dst, stride, 8);
}

void SVAC2DecIDct32x321Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    AddDc<32>(coefs, dst, stride);
}

// The type chooses DCT or ADST for each direction; the IDct forms leave it at DCT for both.
void SVAC2DecIHt16x16256Add_c(const s16* coefs, u8* dst, ptrdiff_t stride, SVAC2DecTxType type) {
    TransformAndAdd<16>(coefs, dst, stride, 16, type);
}

void SVAC2DecIDct16x16256Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<16>(coefs, dst, stride, 16);
}

// Reads 4 of the 16 rows, so the caller must know that the others are zero.
void SVAC2DecIDct16x1610Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<16>(coefs, dst, stride, 4);
}

void SVAC2DecIDct16x161Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    AddDc<16>(coefs, dst, stride);
}

void SVAC2DecIHt8x864Add_c(const s16* coefs, u8* dst, ptrdiff_t stride, SVAC2DecTxType type) {
    TransformAndAdd<8>(coefs, dst, stride, 8, type);
}

void SVAC2DecIDct8x864Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<8>(coefs, dst, stride, 8);
}

// The upper half of the block is read: 4 rows of 8.
void SVAC2DecIDct8x812Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<8>(coefs, dst, stride, 4);
}

void SVAC2DecIDct8x81Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    AddDc<8>(coefs, dst, stride);
}

void SVAC2DecIHt4x416Add_c(const s16* coefs, u8* dst, ptrdiff_t stride, SVAC2DecTxType type) {
    TransformAndAdd<4>(coefs, dst, stride, 4, type);
}

void SVAC2DecIDct4x416Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    TransformAndAdd<4>(coefs, dst, stride, 4);
}

void SVAC2DecIDct4x41Add_c(const s16* coefs, u8* dst, ptrdiff_t stride) {
    AddDc<4>(coefs, dst, stride);
}

// Goes through all 1024 coefficients, however few of them are set.
void SVAC2DecDeQuant32x32_c(s16* coefs, const s16* dcAndAc, s32 shift) {
    Dequantise(coefs, 32 * 32, dcAndAc, shift);
}

void SVAC2DecDeQuant16x16_c(s16* coefs, const s16* dcAndAc, s32 shift) {
    Dequantise(coefs, 16 * 16, dcAndAc, shift);
}

void SVAC2DecDeQuant8x8_c(s16* coefs, const s16* dcAndAc, s32 shift) {
    Dequantise(coefs, 8 * 8, dcAndAc, shift);
}

void SVAC2DecDeQuant4x4_c(s16* coefs, const s16* dcAndAc, s32 shift) {
    Dequantise(coefs, 4 * 4, dcAndAc, shift);
}

}  // namespace orv::svac2dec
