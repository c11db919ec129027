// The temporal noise filter with SSE2.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "common/simd/vectors.h"
#include "imagelib/include/img_temporalfilter_kernels.h"

namespace orv {
namespace {

using namespace simd;

constexpr s32 kWindow = 16;  // a pixel is judged by the 16x16 around it: 7 before, 8 behind
constexpr s32 kBehind = 8;
constexpr s32 kIndexes = 64;  // of mean differences, in quarters

constexpr double Exp(double x) {
    double sum = 1, term = 1;
    for (s32 i = 1; i < 20; ++i)
        sum += term *= x / 1024 / i;
    for (s32 i = 0; i < 10; ++i)
        sum *= sum;
    return sum;
}

// Weights of the last output by noise level and difference: a bell that is as wide as the noise.
constexpr auto ImgTemporalFilterWeightTable = [] {
    std::array<std::array<u8, kIndexes>, kImgNoiseLevels> table{};
    for (s32 level = 0; level < kImgNoiseLevels; ++level)
        for (s32 i = 0; i < kIndexes; ++i) {
            const s32 width = std::max(level, 1);
            const s32 weight = 2 * static_cast<s32>(128 * Exp(-0.5 * i * i / (width * width)));
            table[level][i] = static_cast<u8>(Clip3(1, 255, weight));
        }
    return table;
}();
static_assert(ImgTemporalFilterWeightTable[1][2] == 34 && ImgTemporalFilterWeightTable[4][5] == 116 &&
              ImgTemporalFilterWeightTable[29][29] == 154);

// The kernel's memory. Rows are rounded up to whole registers.
struct Work {
    Work(u8* memory, s32 paddedWidth)
        : rowBytes(AlignUp(paddedWidth, 16)),
          columns(reinterpret_cast<u16*>(memory) + 8),
          rows(memory + 2 * rowBytes + 48),
          indexes(rows + kWindow * rowBytes) {
        std::memset(memory, 0, static_cast<size_t>(indexes - memory));
    }
    u8* Row(s32 y) const { return rows + (y & (kWindow - 1)) * rowBytes; }

    ptrdiff_t rowBytes;
    u16* columns;  // sums of the rows below, between margins of zeros
    u8* rows;      // differences between the pictures in the 16 rows of the window
    u8* indexes;   // of the row that is filtered
};

// Row y takes the place of row y - 16 in the window. The first row, and rows past the last, count as equal.
void EnterRow(const ImgNoisePlane& plane, const Work& work, s32 y) {
    u8* row = work.Row(y);
    const bool counts = y > 0 && y < plane.height;
    const ptrdiff_t offset = counts ? ptrdiff_t{y} * plane.width : 0;
    const u8 *current = plane.current + offset, *previous = plane.previous + offset;
    const Vector zero = _mm_setzero_si128();
    s32 x = 0;
    for (; x + 16 <= plane.width; x += 16) {
        const Vector a = counts ? Load16(current + x) : zero, b = counts ? Load16(previous + x) : zero;
        const Vector entering = Difference(a, b), leaving = Load16(row + x);
        const auto update = [&](u16* columns, Vector in, Vector out) {
            Store16(columns, _mm_add_epi16(Load16(columns), _mm_sub_epi16(in, out)));
        };
        update(work.columns + x, LowWords(entering), LowWords(leaving));
        update(work.columns + x + 8, HighWords(entering), HighWords(leaving));
        Store16(row + x, entering);
    }
    for (; x < plane.width; ++x) {
        const u8 entering = static_cast<u8>(counts ? std::abs(current[x] - previous[x]) : 0);
        work.columns[x] = static_cast<u16>(work.columns[x] + entering - row[x]);
        row[x] = entering;
    }
    work.columns[0] = 0;  // nor does the first column count
}

// Sums of 4, 8 and then 16 neighbouring columns, eight at a time.
void FindIndexes(const Work& work) {
    const auto fours = [](const u16* columns) {
        return _mm_add_epi16(_mm_add_epi16(Load16(columns), Load16(columns + 1)),
                             _mm_add_epi16(Load16(columns + 2), Load16(columns + 3)));
    };
    const auto eights = [](Vector four, Vector next) {
        const Vector fourOn = _mm_unpacklo_epi64(_mm_unpackhi_epi64(four, four), next);
        return _mm_add_epi16(four, fourOn);
    };
    const u16* columns = work.columns - (kWindow - kBehind - 1);
    Vector four = fours(columns + 8), eight = eights(fours(columns), four);
    const auto nextSums = [&](s32 x) {
        const Vector nextFour = fours(columns + x + 16), nextEight = eights(four, nextFour);
        const Vector sums = _mm_add_epi16(eight, nextEight);
        four = nextFour;
        eight = nextEight;
        return _mm_srli_epi16(sums, 6);
    };
    for (s32 x = 0; x < work.rowBytes; x += 16) {
        const Vector low = nextSums(x), high = nextSums(x + 8);
        Store16(work.indexes + x, _mm_min_epu8(_mm_packus_epi16(low, high), Bytes(kIndexes - 1)));
    }
}

// Leans towards the last output where the pictures differ by no more than noise.
void BlendRow(const ImgNoisePlane& plane, const Work& work, s32 y, const std::array<u8, kIndexes>& weights) {
    u8 *current = plane.current + ptrdiff_t{y} * plane.width, *previous = plane.previous + ptrdiff_t{y} * plane.width;
    u8* row = work.indexes;
    for (s32 x = 0; x < plane.width; ++x)
        row[x] = weights[row[x]];
    const Vector half = Bytes(128);
    // current * 256 + (previous - current) * weight + 128
    const auto blend = [&](Vector scaled, Vector a, Vector b, Vector weight) {
        return _mm_srli_epi16(_mm_add_epi16(scaled, _mm_mullo_epi16(_mm_sub_epi16(b, a), weight)), 8);
    };
    s32 x = 0;
    for (; x + 16 <= plane.width; x += 16) {
        const Vector a = Load16(current + x), b = Load16(previous + x), weight = Load16(row + x);
        const Vector low = blend(_mm_unpacklo_epi8(half, a), LowWords(a), LowWords(b), LowWords(weight));
        const Vector high = blend(_mm_unpackhi_epi8(half, a), HighWords(a), HighWords(b), HighWords(weight));
        const Vector result = _mm_packus_epi16(low, high);
        Store16(current + x, result);
        Store16(previous + x, result);
    }
    for (; x < plane.width; ++x)
        current[x] = previous[x] = static_cast<u8>((current[x] * 256 + (previous[x] - current[x]) * row[x] + 128) >> 8);
}

// Every fourth pixel; neighbours count apart, so that equal ones do not wait for each other.
struct Histogram {
    std::array<std::array<u32, kIndexes>, 2> counters{};

    void Count(const u8* indexes, s32 width) {
        for (s32 x = 0; x < width; x += 4) {
            ++counters[0][indexes[x]];
            ++counters[1][indexes[x + 2]];
        }
    }
    s32 MostFrequentLevel() const {
        s32 best = 0;
        const auto count = [this](s32 i) { return counters[0][i] + counters[1][i]; };
        for (s32 i = 1; i < kImgNoiseLevels; ++i)
            if (count(i) > count(best)) best = i;
        return best;
    }
};

}  // namespace

s32 ImgTemporalFilterPlane_sse2(const ImgNoisePlane& plane, s32 level, u8* memory) {
    const Work work(memory, plane.paddedWidth);
    Histogram histogram;
    for (s32 y = -kBehind; y < plane.paddedHeight; ++y) {
        EnterRow(plane, work, y + kBehind);
        if (y < 0) continue;
        FindIndexes(work);
        if (y % 2 == 0) histogram.Count(work.indexes, plane.paddedWidth);
        if (y < plane.height) BlendRow(plane, work, y, ImgTemporalFilterWeightTable[level]);
    }
    return histogram.MostFrequentLevel();
}

void ImgTemporalFilterFrame_sse2(const ImgNoisePlane (&planes)[3], s32 (&levels)[3], u8* work) {
    for (s32 i = 0; i < 3; ++i)
        levels[i] = ImgTemporalFilterPlane_sse2(planes[i], levels[i], work);
}

}  // namespace orv
