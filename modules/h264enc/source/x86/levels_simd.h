// Vector forms of scans, counts, costs and run-level forms. Blocks of levels are looked at through masks with a bit for
// each position.
#pragma once

#include "h264enc/source/x86/simd_tools.h"

namespace orv::h264enc {
namespace {

#ifdef __SSSE3__

// For each vector of the result and each of the input, the bytes that the one takes from the other.
template <const auto& kOrder>
struct ScanShuffles {
    static constexpr s32 kVectors = kOrder.size() / 8;
    alignas(16) s8 bytes[kVectors][kVectors][16];
    bool used[kVectors][kVectors];

    constexpr ScanShuffles() : bytes(), used() {
        for (s32 i = 0; i < 16 * kVectors; ++i) {
            const s32 from = kOrder[i / 2];
            used[i / 16][from / 8] = true;
            for (s32 in = 0; in < kVectors; ++in)
                bytes[i / 16][in][i % 16] = static_cast<s8>(in == from / 8 ? from % 8 * 2 + i % 2 : -1);
        }
    }
};

template <const auto& kOrder, s32 kBlocks>
void Scan(s16* out, const s16* in) {
    static constexpr ScanShuffles<kOrder> kShuffles;
    constexpr s32 kVectors = kShuffles.kVectors;
    for (s32 block = 0; block < kBlocks; ++block, in += 8 * kVectors) {
#pragma GCC unroll 8
        for (s32 to = 0; to < kVectors; ++to, out += 8) {
            Vector result = _mm_setzero_si128();
#pragma GCC unroll 8
            for (s32 from = 0; from < kVectors; ++from)
                if (kShuffles.used[to][from])
                    result = _mm_or_si128(result, _mm_shuffle_epi8(LoadAligned16(in + 8 * from),
                                                                   LoadAligned16(kShuffles.bytes[to][from])));
            Store16(out, result);
        }
    }
}

#else

// Eight levels in scan order: those that are not in their place already are inserted one by one.
template <const auto& kOrder, s32 kFirst, s32... kLanes>
[[gnu::always_inline]] inline Vector ScannedVector(const s16* in, std::integer_sequence<s32, kLanes...>) {
    Vector levels = LoadAligned16(in + kFirst);
    ((levels = kOrder[kFirst + kLanes] == kFirst + kLanes
                   ? levels
                   : _mm_insert_epi16(levels, in[kOrder[kFirst + kLanes]], kLanes)),
     ...);
    return levels;
}

template <const auto& kOrder, s32 kFirst = 0>
[[gnu::always_inline]] inline void ScanBlock(s16* out, const s16* in) {
    Store16(out + kFirst, ScannedVector<kOrder, kFirst>(in, std::make_integer_sequence<s32, 8>{}));
    if constexpr (kFirst + 8 < kOrder.size()) ScanBlock<kOrder, kFirst + 8>(out, in);
}

template <const auto& kOrder, s32 kBlocks>
void Scan(s16* out, const s16* in) {
    for (s32 block = 0; block < kBlocks; ++block)
        ScanBlock<kOrder>(out + block * kOrder.size(), in + block * kOrder.size());
}

#endif

void ScanZigzag2x2(s16* out, const s16* in) {
    Store8(out, Load8(in));
}

// Sixteen levels as saturated bytes.
inline Vector LevelBytes(const s16* values) {
    return _mm_packs_epi16(LoadAligned16(values), LoadAligned16(values + 8));
}

inline Vector Zeros(Vector bytes) {
    return _mm_cmpeq_epi8(bytes, _mm_setzero_si128());
}

inline u32 LevelMask(Vector bytes) {
    return static_cast<u32>(_mm_movemask_epi8(Zeros(bytes))) ^ 0xFFFF;
}

inline s32 CountLevels(Vector bytes) {
    return Total(_mm_sad_epu8(_mm_min_epu8(bytes, simd::Bytes(1)), _mm_setzero_si128()));
}

s32 ArrayNonZeroCount4(const s16* values) {
    return CountLevels(_mm_packs_epi16(Load8(values), _mm_setzero_si128()));
}

s32 ArrayNonZeroCount16(const s16* values) {
    return CountLevels(LevelBytes(values));
}

// A level costs 1 for each of these that holds: fewer than 1, than 3, than 6 zeros lie before it. That is the
// same as a level, or the block's start, within that distance.
inline Vector CostsOfOnes(Vector levels, s32 start) {
    const Vector ones = _mm_min_epu8(levels, simd::Bytes(1));
    const Vector within1 = _mm_or_si128(_mm_slli_si128(ones, 1), _mm_cvtsi32_si128(1 << (8 * start)));
    const Vector within2 = _mm_or_si128(within1, _mm_slli_si128(within1, 1));
    const Vector within3 = _mm_or_si128(within1, _mm_slli_si128(within2, 1));
    const Vector within6 = _mm_or_si128(within3, _mm_slli_si128(within3, 3));
    return _mm_andnot_si128(Zeros(levels), _mm_add_epi8(within1, _mm_add_epi8(within3, within6)));
}

// `largest` holds the levels plus 1, which makes -1, 0 and 1 into 0 to 2.
inline s32 TotalCost(Vector costs, Vector largest) {
    const s32 cost = Total(_mm_sad_epu8(costs, _mm_setzero_si128()));
    return AllZero(_mm_subs_epu8(largest, simd::Bytes(2))) ? cost : kCostOfLargeLevel;
}

s32 H264CoeffCost(const s16* scanned, s32 count) {
    // Of 15 levels the second load takes the eighth again.
    const Vector rest = count == 16 ? Load16(scanned + 8) : _mm_srli_si128(Load16(scanned + 7), 2);
    const Vector levels = _mm_packs_epi16(Load16(scanned), rest);
    return TotalCost(CostsOfOnes(levels, 0), _mm_add_epi8(levels, simd::Bytes(1)));
}

s32 GetResidualCoeffMulti(const s16* scanned, s32 start, u8* counts) {
    Vector costs = _mm_setzero_si128(), largest = costs;
    for (s32 block = 0; block < 4; ++block) {
        const Vector levels = LevelBytes(scanned + 16 * block);
        counts[kAreaInCache[block]] = static_cast<u8>(CountLevels(levels));
        costs = _mm_add_epi8(costs, CostsOfOnes(levels, start));
        largest = _mm_max_epu8(largest, _mm_add_epi8(levels, simd::Bytes(1)));
    }
    return TotalCost(costs, largest);
}

// `mask` has a bit for each level among `count` positions.
inline void ToRunLevels(H264EncResidualBlock& block, const s16* scanned, u32 mask, s32 count) {
    mask = 2 * mask + 1;  // the lowest bit stands before the block
    const auto highest = [&] { return 31 - __builtin_clz(mask); };
    const s32 last = highest();
    s32 total = 0;
    for (s32 position = last; position > 0; ++total) {
        block.levels[total] = scanned[position - 1];
        mask ^= 1u << position;
        const s32 next = highest();
        block.runs[total] = static_cast<u8>(position - next - 1);
        position = next;
    }
    block.totalCoeff = static_cast<u8>(total);
    block.totalZeros = static_cast<u8>(last - total);
    block.maxNumCoeff = static_cast<u8>(count);
    FindTrailingOnes(block);
}

void GetResidualCoeff16(H264EncResidualBlock& block, const s16* scanned, s32 start) {
    ToRunLevels(block, scanned + start, LevelMask(LevelBytes(scanned)) >> start, 16 - start);
}

void GetResidualCoeffUV(H264EncResidualBlock& block, const s16* scanned) {
    ToRunLevels(block, scanned, LevelMask(_mm_packs_epi16(Load8(scanned), _mm_setzero_si128())), 4);
}

void InstallLevels(H264EncKernelTable& table) {
    table.ScanZigzag2x2 = ScanZigzag2x2;
    table.ScanZigzag4x4 = Scan<kZigzagDc, 1>;
    table.ScanZigzag4x4Field = Scan<kFieldDc, 1>;
    table.ScanZigzag8x8 = Scan<kZigzag4, 4>;
    table.ScanZigzag8x8Field = Scan<kField4, 4>;
    table.ScanZigzag8x8DCT8 = Scan<kZigzag8, 1>;
    table.ScanZigzag8x8FieldDCT8 = Scan<kField8, 1>;
    table.ArrayNonZeroCount4 = ArrayNonZeroCount4;
    table.ArrayNonZeroCount16 = ArrayNonZeroCount16;
    table.H264CoeffCost = H264CoeffCost;
    table.GetResidualCoeffMulti = GetResidualCoeffMulti;
    table.GetResidualCoeff16 = GetResidualCoeff16;
    table.GetResidualCoeffUV = GetResidualCoeffUV;
}

}  // namespace
}  // namespace orv::h264enc
