// The faster forms of the resizer's row kernels.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

void BlendEighths_sse2(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples);
void BlendSixtyFourths_sse2(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples);
// Here count means pairs, so pairs spans 2 * count bytes. The outputs must not overlap it, because
// the last block may read input again after earlier stores.
void SplitPairs_sse2(const u8* pairs, s32 count, u8* first, u8* second);
void JoinPairs_sse2(const u8* first, const u8* second, s32 count, u8* pairs);
void ScaleRow_ssse3(const ColumnTable& columns, const u8* source, u16* sums);

}  // namespace orv::resizer
