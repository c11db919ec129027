// The one-dimensional inverse transforms, written once for single values and for vectors of them.
//
// A `Lanes` class supplies the arithmetic on its type Value, 16 bits in each lane:
//     Add, Sub             wrap
//     LooseSub             may keep more bits
//     Dot(a, b, k, l)      a * k + b * l as a Sum of 32 bits; Sums have + and -
//     Round(sum)           (sum + 8192) >> 14, back in 16 bits
//     Scale(a, k)          Round(a * k)
#pragma once

#include "common/base/types.h"

namespace orv::svac2dec {
namespace {  // the including file may be compiled for another processor

constexpr s32 kTransformBits = 14;

// 16384 * cos(k * pi / 64), and 16384 * 2/3 * sqrt(2) * sin(k * pi / 9)
constexpr s32 kCos[32] = {16384, 16364, 16305, 16207, 16069, 15893, 15679, 15426, 15137, 14811, 14449,
                          14053, 13623, 13160, 12665, 12140, 11585, 11003, 10394, 9760,  9102,  8423,
                          7723,  7005,  6270,  5520,  4756,  3981,  3196,  2404,  1606,  804};
constexpr s32 kSin[5] = {0, 5283, 9929, 13377, 15212};

// The bits that the second pass leaves below the residual
constexpr s32 FinalShift(s32 side) {
    return side == 4 ? 4 : side == 8 ? 5 : 6;
}

// The residual of a block that has only its first coefficient; it is rounded in both passes.
constexpr s32 DcResidual(s16 coefficient, s32 side) {
    const auto pass = [](s32 value) {
        return static_cast<s16>((value * kCos[16] + (1 << (kTransformBits - 1))) >> kTransformBits);
    };
    return (pass(pass(coefficient)) + (1 << (FinalShift(side) - 1))) >> FinalShift(side);
}

template <class Lanes>
struct Networks {
    using Value = typename Lanes::Value;
    using Sum = typename Lanes::Sum;

    [[gnu::always_inline]] static Value Mix(Value a, Value b, s32 k, s32 l) {
        return Lanes::Round(Lanes::Dot(a, b, k, l));
    }
    [[gnu::always_inline]] static Value Negated(Value a) { return Lanes::Sub(Value{}, a); }

    // ---- The DCT. Its inputs are in[0], in[kStep] and so on; those from in[kUsed] on are zero and are not read.

    // Turns two inputs by the angle p into the two ends of the odd half.
    template <s32 kStep, s32 kUsed>
    [[gnu::always_inline]] static void RotateInputs(const Value* in, s32 i, s32 j, s32 p, Value& low, Value& high) {
        const auto mix = [&](s32 k, s32 l) __attribute__((always_inline)) {
            const bool hasI = i * kStep < kUsed, hasJ = j * kStep < kUsed;
            if (hasI && hasJ) return Mix(in[i * kStep], in[j * kStep], k, l);
            return hasI ? Lanes::Scale(in[i * kStep], k) : hasJ ? Lanes::Scale(in[j * kStep], l) : Value{};
        };
        low = mix(kCos[p], -kCos[32 - p]);
        high = mix(kCos[32 - p], kCos[p]);
    }

    // The turns between the stages: one for the outer pairs of a group, one for its inner pairs.
    [[gnu::always_inline]] static void TurnOuter(Value& low, Value& high, s32 p) {
        const Value a = low, b = high;
        low = Mix(a, b, -kCos[32 - p], kCos[p]);
        high = Mix(a, b, kCos[p], kCos[32 - p]);
    }
    [[gnu::always_inline]] static void TurnInner(Value& low, Value& high, s32 p) {
        const Value a = low, b = high;
        low = Mix(a, b, -kCos[p], -kCos[32 - p]);
        high = Mix(a, b, -kCos[32 - p], kCos[p]);
    }

    // Sums and differences of values at mirrored places in each run of kRun; every second run takes them backwards.
    template <s32 kRun, s32 kCount>
    [[gnu::always_inline]] static void Butterflies(Value (&v)[kCount]) {
#pragma GCC unroll 8
        for (s32 pair = 0; pair < kCount / 2; ++pair) {
            const s32 run = pair / (kRun / 2), k = pair % (kRun / 2);
            const s32 near = run * kRun + k, far = run * kRun + kRun - 1 - k;
            const s32 first = run % 2 ? far : near, second = run % 2 ? near : far;
            const Value a = v[first], b = v[second];
            v[first] = Lanes::Add(a, b);
            v[second] = Lanes::Sub(a, b);
        }
    }

    // The odd half of a DCT of 2 * kHalf points
    template <s32 kStep, s32 kUsed, s32 kHalf>
    [[gnu::always_inline]] static void OddHalf(const Value* in, Value (&v)[kHalf]) {
        // The odd inputs meet in bit-reversed order, each with its mirror image.
        constexpr s32 kFirstInputs[] = {1, 17, 9, 25, 5, 21, 13, 29};
        constexpr s32 kLast = kHalf - 1, kScale = 16 / kHalf;
#pragma GCC unroll 8
        for (s32 k = 0; k < kHalf / 2; ++k) {
            const s32 i = (kFirstInputs[k] - 1) / kScale + 1;
            RotateInputs<kStep, kUsed>(in, i, 2 * kHalf - i, 32 - i * kScale, v[k], v[kLast - k]);
        }
        if constexpr (kHalf == 16) {
            Butterflies<2>(v);
            TurnOuter(v[1], v[14], 28);
            TurnInner(v[2], v[13], 28);
            TurnOuter(v[5], v[10], 12);
            TurnInner(v[6], v[9], 12);
        }
        if constexpr (kHalf >= 8) {
            Butterflies<kHalf / 4>(v);
#pragma GCC unroll 2
            for (s32 k = kHalf / 8; k < kHalf / 4; ++k) {
                TurnOuter(v[k], v[kLast - k], 24);
                TurnInner(v[k + kHalf / 8], v[kLast - k - kHalf / 8], 24);
            }
        }
        if constexpr (kHalf >= 4) {
            Butterflies<kHalf / 2>(v);
#pragma GCC unroll 4
            for (s32 k = kHalf / 4; k < kHalf / 2; ++k)
                TurnOuter(v[k], v[kLast - k], 16);
        }
    }

    template <s32 kPoints, s32 kUsed = kPoints, s32 kStep = 1>
    [[gnu::always_inline]] static void SVAC2DecIDdct(const Value* in, Value* out) {
        if constexpr (kPoints == 2) {
            RotateInputs<kStep, kUsed>(in, 0, 1, 16, out[1], out[0]);
        } else {
            constexpr s32 kHalf = kPoints / 2;
            Value even[kHalf], odd[kHalf];
            SVAC2DecIDdct<kHalf, kUsed, 2 * kStep>(in, even);
            OddHalf<kStep, kUsed>(in, odd);
#pragma GCC unroll 16
            for (s32 k = 0; k < kHalf; ++k) {
                out[k] = Lanes::Add(even[k], odd[kHalf - 1 - k]);
                out[kPoints - 1 - k] = Lanes::Sub(even[k], odd[kHalf - 1 - k]);
            }
        }
    }

    // ---- The ADST

    [[gnu::always_inline]] static void SVAC2DecIADst4(const Value* in, Value* out) {
        const Sum first = Lanes::Dot(in[0], in[2], kSin[1], kSin[4]) + Lanes::Dot(in[1], in[3], kSin[3], kSin[2]);
        const Sum second = Lanes::Dot(in[0], in[2], kSin[2], -kSin[1]) + Lanes::Dot(in[1], in[3], kSin[3], -kSin[4]);
        const Sum last = Lanes::Dot(in[0], in[2], kSin[1] + kSin[2], kSin[4] - kSin[1]) +
                         Lanes::Dot(in[1], in[3], -kSin[3], kSin[2] - kSin[4]);
        out[2] = Lanes::Scale(Lanes::LooseSub(in[0], Lanes::LooseSub(in[2], in[3])), kSin[3]);
        out[0] = Lanes::Round(first);
        out[1] = Lanes::Round(second);
        out[3] = Lanes::Round(last);
    }

    // Turns the pairs at a and b by the angles p and q, and leaves the rounded sums in the first, the differences in
    // the second. A negative q mirrors the second pair.
    [[gnu::always_inline]] static void TurnAndCombine(Value* a, Value* b, s32 p, s32 q) {
        const Sum a0 = Lanes::Dot(a[0], a[1], kCos[p], kCos[32 - p]),
                  a1 = Lanes::Dot(a[0], a[1], kCos[32 - p], -kCos[p]);
        const Sum b0 =
            q > 0 ? Lanes::Dot(b[0], b[1], kCos[q], kCos[32 - q]) : Lanes::Dot(b[0], b[1], -kCos[32 + q], kCos[-q]);
        const Sum b1 =
            q > 0 ? Lanes::Dot(b[0], b[1], kCos[32 - q], -kCos[q]) : Lanes::Dot(b[0], b[1], kCos[-q], kCos[32 + q]);
        a[0] = Lanes::Round(a0 + b0);
        a[1] = Lanes::Round(a1 + b1);
        b[0] = Lanes::Round(a0 - b0);
        b[1] = Lanes::Round(a1 - b1);
    }

    // The first stage: each even input with its mirror image
    template <s32 kPoints>
    [[gnu::always_inline]] static void AdstInputs(const Value* in, Value (&v)[kPoints]) {
#pragma GCC unroll 8
        for (s32 k = 0; k < kPoints; k += 2) {
            v[k] = in[kPoints - 1 - k];
            v[k + 1] = in[k];
        }
#pragma GCC unroll 4
        for (s32 k = 0; k < kPoints / 2; k += 2) {
            const s32 p = (2 * k + 1) * 16 / kPoints;
            TurnAndCombine(v + k, v + k + kPoints / 2, p, p + 16);
        }
    }

    // Sums into the first kCount values, differences into the next; `loose` ones go straight into a product.
    template <s32 kCount>
    [[gnu::always_inline]] static void SumsAndDifferences(Value* v, bool loose) {
#pragma GCC unroll 4
        for (s32 k = 0; k < kCount; ++k) {
            const Value a = v[k], b = v[k + kCount];
            v[k] = Lanes::Add(a, b);
            v[k + kCount] = loose ? Lanes::LooseSub(a, b) : Lanes::Sub(a, b);
        }
    }

    // (a * signA + b * signB) / sqrt(2)
    [[gnu::always_inline]] static Value Diagonal(Value a, Value b, s32 signA, s32 signB) {
        return Mix(a, b, signA * kCos[16], signB * kCos[16]);
    }

    [[gnu::always_inline]] static void SVAC2DecIADst8(const Value* in, Value* out) {
        Value v[8];
        AdstInputs(in, v);
        SumsAndDifferences<2>(v, true);
        TurnAndCombine(v + 4, v + 6, 8, -8);
        out[0] = v[0];
        out[1] = Negated(v[4]);
        out[2] = Diagonal(v[6], v[7], 1, 1);
        out[3] = Negated(Diagonal(v[2], v[3], 1, 1));
        out[4] = Diagonal(v[2], v[3], 1, -1);
        out[5] = Negated(Diagonal(v[6], v[7], 1, -1));
        out[6] = v[5];
        out[7] = Negated(v[1]);
    }

    [[gnu::always_inline]] static void SVAC2DecIADst16(const Value* in, Value* out) {
        Value v[16];
        AdstInputs(in, v);
        SumsAndDifferences<4>(v, true);
        TurnAndCombine(v + 8, v + 12, 4, -4);
        TurnAndCombine(v + 10, v + 14, 20, -20);
        SumsAndDifferences<2>(v, false);
        SumsAndDifferences<2>(v + 8, false);
        TurnAndCombine(v + 4, v + 6, 8, -8);
        TurnAndCombine(v + 12, v + 14, 8, -8);
        out[0] = v[0];
        out[1] = Negated(v[8]);
        out[2] = v[12];
        out[3] = Negated(v[4]);
        out[4] = Diagonal(v[6], v[7], 1, 1);
        out[5] = Diagonal(v[14], v[15], -1, -1);
        out[6] = Diagonal(v[10], v[11], 1, 1);
        out[7] = Diagonal(v[2], v[3], -1, -1);
        out[8] = Diagonal(v[2], v[3], 1, -1);
        out[9] = Diagonal(v[10], v[11], -1, 1);
        out[10] = Diagonal(v[14], v[15], 1, -1);
        out[11] = Diagonal(v[6], v[7], -1, 1);
        out[12] = v[5];
        out[13] = Negated(v[13]);
        out[14] = v[9];
        out[15] = Negated(v[1]);
    }

    // `in` and `out` are different arrays.
    template <s32 kPoints>
    [[gnu::always_inline]] static void SVAC2DecIADst(const Value* in, Value* out) {
        if constexpr (kPoints == 4) SVAC2DecIADst4(in, out);
        if constexpr (kPoints == 8) SVAC2DecIADst8(in, out);
        if constexpr (kPoints == 16) SVAC2DecIADst16(in, out);
    }
};

}  // namespace
}  // namespace orv::svac2dec
