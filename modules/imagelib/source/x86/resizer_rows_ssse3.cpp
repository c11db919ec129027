// The resizer's horizontal scaling with SSSE3.
#include <tmmintrin.h>

#include <cstring>

#include "common/simd/vectors.h"
#include "imagelib/source/x86/resizer_rows.h"

namespace orv::resizer {
namespace {

using namespace simd;

// Each column has two neighbouring samples and two weight bytes, hence 2 * column. The samples
// count as unsigned and the weights as signed; both products are added into one 16-bit sum, so
// samples 100 and 200 with weights 96 and 32 give 16000.
void StoreGroup(const ColumnTable& columns, s32 column, Vector samples, u16* sums) {
    const Vector sum = _mm_maddubs_epi16(samples, Load16(columns.weights + 2 * column));
    Store16(sums + column, sum);
}

template <s32 kPlace>
Vector InsertPair(Vector samples, const u8* pair) {
    u16 bytes;
    // The pair may stand at an odd address, so it is copied rather than read through a u16
    // pointer.
    std::memcpy(&bytes, pair, sizeof(bytes));
    return _mm_insert_epi16(samples, bytes, kPlace);
}

}  // namespace

void ScaleRow_ssse3(const ColumnTable& columns, const u8* source, u16* sums) {
    if (columns.hasWindows) {
        for (s32 i = 0; i < columns.count; i += kColumnGroup) {
            // One load covers the samples of the whole group; the places then pick two bytes for
            // each column.
            const Vector window = Load16(source + columns.windows[i / kColumnGroup]);
            StoreGroup(columns, i, _mm_shuffle_epi8(window, Load16(columns.places + 2 * i)), sums);
        }
        return;
    }
    // Without windows, each column fetches its pair from its own offset. Groups are stored whole,
    // so sums needs room up to the end of the last group.
    for (s32 i = 0; i < columns.count; i += kColumnGroup) {
        const u16* left = columns.left + i;
        Vector samples = _mm_setzero_si128();
        samples = InsertPair<0>(samples, source + left[0]);
        samples = InsertPair<1>(samples, source + left[1]);
        samples = InsertPair<2>(samples, source + left[2]);
        samples = InsertPair<3>(samples, source + left[3]);
        samples = InsertPair<4>(samples, source + left[4]);
        samples = InsertPair<5>(samples, source + left[5]);
        samples = InsertPair<6>(samples, source + left[6]);
        samples = InsertPair<7>(samples, source + left[7]);
        StoreGroup(columns, i, samples, sums);
    }
}

}  // namespace orv::resizer
