// The kernels of sample adaptive offset and of the adaptive loop filter.
#include "svac2dec/include/kernel_forms.h"

namespace orv::svac2dec {

// The offsets work as in H.265, so its block routine does the job.
void SVAC2DecSaoOnBlock_c(const h265::SaoOffsets& sao, const u8* src, ptrdiff_t srcStride, u8* dst, ptrdiff_t dstStride,
                          s32 width, s32 height) {
    h265::SaoBlock(sao, src, srcStride, dst, dstStride, width, height);
}

// Source and destination must be separate, because each sum needs unfiltered neighbours, and the
// source needs a margin as wide as the filter reaches.
void SVAC2DecFilterCompRegion_c(const s16* weights, const u8* src, ptrdiff_t srcStride, u8* __restrict dst,
                                ptrdiff_t dstStride, s32 width, s32 height) {
    for (s32 y = 0; y < height; ++y, src += srcStride, dst += dstStride) {
        for (s32 x = 0; x < width; ++x) {
            s32 sum = weights[kAlfPairs] * src[x] + (1 << (kAlfBits - 1));
            for (s32 k = 0; k < kAlfPairs; ++k) {
                // The two samples of a pair lie opposite each other around the centre and share
                // one weight, so a single offset, subtracted and added, finds both.
                const ptrdiff_t place = kAlfPlaces[k].row * srcStride + kAlfPlaces[k].column;
                sum += weights[k] * static_cast<s16>(src[x - place] + src[x + place]);
            }
            dst[x] = ClipU8(sum >> kAlfBits);
        }
    }
}

}  // namespace orv::svac2dec
