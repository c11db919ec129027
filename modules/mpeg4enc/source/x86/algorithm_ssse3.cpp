// The SSSE3 kernels of search and events.
#include <tmmintrin.h>

#include "common/pixels/sad_simd.h"
#include "common/scans/zigzag.h"
#include "mpeg4enc/include/encoder.h"
#include "mpeg4enc/include/kernels.h"

namespace orv::mpeg4enc {
namespace {

using namespace simd;

// For each quarter of a block in raster order, the shuffles that bring its levels to their places in the scan.
struct ScanShuffles {
    s8 byQuarter[4][64];
};
constexpr ScanShuffles kScanShuffles = [] {
    constexpr s8 kTakeZero = -1;
    ScanShuffles shuffles = {};
    for (s32 quarter = 0; quarter < 4; ++quarter) {
        for (s32 place = 0; place < 64; ++place) {
            const s32 index = kZigzag8x8[place];
            shuffles.byQuarter[quarter][place] = index / 16 == quarter ? static_cast<s8>(index % 16) : kTakeZero;
        }
    }
    return shuffles;
}();

u64 ShuffledScanMask(const s16* levels) {
    Vector scanned[4] = {};
    for (s32 quarter = 0; quarter < 4; ++quarter) {
        const Vector bytes = _mm_packs_epi16(Load16(levels + 16 * quarter), Load16(levels + 16 * quarter + 8));
        const s8* shuffles = kScanShuffles.byQuarter[quarter];
        for (s32 i = 0; i < 4; ++i)
            scanned[i] = _mm_or_si128(scanned[i], _mm_shuffle_epi8(bytes, Load16(shuffles + 16 * i)));
    }
    u64 zeros = 0;
    for (s32 i = 0; i < 4; ++i)
        zeros |= static_cast<u64>(_mm_movemask_epi8(_mm_cmpeq_epi8(scanned[i], _mm_setzero_si128()))) << 16 * i;
    return ~zeros;
}

}  // namespace

void MP4EncBsWriteInterBlockResidual_ssse3(const s16* levels, BitWriter& writer) {
    WriteBlockEvents(levels, ShuffledScanMask(levels), false, writer);
}

// In one function, the rows of cur are loaded once for all three sums.
[[gnu::flatten]] u32 MP4EncSAD16x16Intra_ssse3(const u8* cur, ptrdiff_t curStride, const u8* ref, ptrdiff_t refStride,
                                               s32* deviation) {
    const u32 sad = Sad<16, 16>(cur, curStride, ref, refStride);
    *deviation = static_cast<s32>(Deviation16x16(cur, curStride));
    return sad;
}

}  // namespace orv::mpeg4enc
