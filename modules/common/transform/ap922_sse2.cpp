#include "common/transform/ap922_sse2.h"

namespace orv {

void InverseDctAp922_sse2(s16* block) {
    __m128i rows[8];
    Ap922Inverse(block, true, rows);
    for (s32 i = 0; i < 8; ++i)
        reinterpret_cast<__m128i*>(block)[i] = rows[i];
}

void ForwardDctAp922_sse2(s16* block) {
    __m128i rows[8];
    for (s32 i = 0; i < 8; ++i)
        rows[i] = reinterpret_cast<const __m128i*>(block)[i];
    Ap922Forward(rows);
    for (s32 i = 0; i < 8; ++i)
        reinterpret_cast<__m128i*>(block)[i] = rows[i];
}

}  // namespace orv
