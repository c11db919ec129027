/*
 * Runs the register forms of both transforms in place, with unaligned loads and stores, so the
 * block needs no 16-byte alignment.
 */
#include "common/transform/ap922_sse2.h"

namespace orv {

void InverseDctAp922_sse2(s16* block) {
    simd::Vector rows[8];
    // Nothing is known of rows 4 to 7 here, so they are read.
    Ap922Inverse(block, true, rows);
    for (s32 y = 0; y < 8; ++y)
        simd::Store16(block + 8 * y, rows[y]);
}

void ForwardDctAp922_sse2(s16* block) {
    simd::Vector rows[8];
    for (s32 y = 0; y < 8; ++y)
        rows[y] = simd::Load16(block + 8 * y);
    Ap922Forward(rows);
    for (s32 y = 0; y < 8; ++y)
        simd::Store16(block + 8 * y, rows[y]);
}

}  // namespace orv
