// From the levels of an H.265 block to its samples. Levels and coefficients lie row after row.
#pragma once

#include "common/base/arithmetic.h"
#include "common/h265/tables.h"
#include "common/h265/transform_matrices.h"

namespace orv::h265 {

// With flat scaling; the two blocks may be the same.
using DequantiseKernel = void(s16* coefficients, const s16* levels, s32 log2Size, s32 qp);

// dst = Clip1(prediction + inverse transform); dst may be the prediction.
using InverseTransformKernel = void(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                                    const s16* coefficients);

// dst = Clip1(prediction + residual), for a square of 4 to 32; dst may be the prediction.
using AddResidualKernel = void(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                               const s16* residual, s32 size);

constexpr s32 kColumnPassShift = 7, kRowPassShift = 12;

namespace {  // the including file may be compiled for another processor

inline s16 ScaleToWord(s32 value, s32 shift) {
    return ClipS16((value + (1 << (shift - 1))) >> shift);
}

inline void Dequantise(s16* coefficients, const s16* levels, s32 log2Size, s32 qp) {
    const s32 scale = kLevelScale[qp % 6] << qp / 6;
    for (s32 i = 0; i < 1 << 2 * log2Size; ++i)
        coefficients[i] = ScaleToWord(levels[i] * scale, log2Size - 1);
}

inline void AddResidual(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                        const s16* residual, s32 size) {
    for (s32 y = 0; y < size; ++y, dst += dstStride, prediction += predictionStride, residual += size)
        for (s32 x = 0; x < size; ++x)
            dst[x] = ClipU8(prediction[x] + residual[x]);
}

// Column i of the input becomes row i of the output.
template <s32 kSize, bool kDst>
void InversePass(s16* out, const s16* in, s32 shift) {
    for (s32 i = 0; i < kSize; ++i) {
        s32 sums[kSize] = {};
        for (s32 k = 0; k < kSize; ++k) {
            const s32 value = in[k * kSize + i];
            const s8* const basis = kDst ? kDstMatrix[k] : kDctMatrix[k * 32 / kSize];
            for (s32 j = 0; j < kSize && value != 0; ++j)
                sums[j] += value * basis[j];
        }
        for (s32 j = 0; j < kSize; ++j)
            out[i * kSize + j] = ScaleToWord(sums[j], shift);
    }
}

template <s32 kSize, bool kDst = false>
void InverseTransform(u8* dst, ptrdiff_t dstStride, const u8* prediction, ptrdiff_t predictionStride,
                      const s16* coefficients) {
    s16 between[kSize * kSize], residual[kSize * kSize];
    InversePass<kSize, kDst>(between, coefficients, kColumnPassShift);
    InversePass<kSize, kDst>(residual, between, kRowPassShift);
    AddResidual(dst, dstStride, prediction, predictionStride, residual, kSize);
}

}  // namespace
}  // namespace orv::h265
