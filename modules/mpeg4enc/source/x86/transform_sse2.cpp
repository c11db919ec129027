// Transforms, quantises and reconstructs blocks with SSE2.
#include "mpeg4enc/source/x86/transform_simd.h"

namespace orv::mpeg4enc {

u32 Mp4Transform_sse2(const Samples& src, const Samples& pred, s16* levels, s32 qp, s32 dcScaler, const Samples& rec) {
    return dcScaler > 0 ? TransformIntra(src, levels, qp, dcScaler, rec) : TransformInter(src, pred, levels, qp, rec);
}

u32 Mp4TransformMulti_sse2(const Samples& src, const Samples* pred, s16 (*levels)[64], s32 qp, s32 dcScaler,
                           const Samples& rec) {
    return TransformLumaBlocks<Mp4Transform_sse2>(src, pred, levels, qp, dcScaler, rec);
}

}  // namespace orv::mpeg4enc
