// Macroblocks that no slice brought get a content that does not depend on what their frame store held before.
#include <algorithm>
#include <cstring>

#include "common/base/copy_plane.h"
#include "h264dec/include/sub_decoder.h"
#include "h264dec/source/common/recon.h"

namespace orv::h264dec {
namespace {

// The newest reference frame other than the picture's own, once it is finished; or null.
const H264DecFrameStore* AwaitSubstitute(const H264DecSubDecoder& sub) {
    for (s32 i = sub.tRefs.l32Count - 1; i >= 0; --i) {
        const H264DecFrameStore* store = sub.tRefs.atFrame[i].ptStore;
        if (!store || store == sub.ptStore) continue;
        for (const RowProgress& rows : store->atRows)
            rows.WaitFor(std::numeric_limits<s32>::max());
        return store;
    }
    return nullptr;
}

void ConcealBlock(u8* plane, const u8* substitute, ptrdiff_t stride, s32 mbX, s32 mbY, s32 size) {
    constexpr u8 kGrey = 128;
    const ptrdiff_t offset = (mbY * stride + mbX) * size;
    if (substitute) return CopyPlane(substitute + offset, stride, plane + offset, stride, size, size);
    for (s32 y = 0; y < size; ++y)
        std::memset(plane + offset + y * stride, kGrey, static_cast<size_t>(size));
}

}  // namespace

void H264DecConcealUpTo(H264DecSubDecoder& sub, s32 end) {
    const H264DecPictureState& picture = sub.tContext.tPic;
    s32& address = sub.tContext.l32CurMbAddr;
    if (address >= end) return;
    const H264DecFrameStore* const substitute = AwaitSubstitute(sub);
    const H264DecPlanes from = substitute ? H264DecPlanesOf(*substitute, picture.l32CurPicStruct) : H264DecPlanes{};
    for (; address < end; ++address) {
        const s32 x = address % picture.u16PicWidthInMbs, y = address / picture.u16PicWidthInMbs;
        ConcealBlock(picture.pu8PicY, from.pu8Y, picture.l32YStride, x, y, 16);
        ConcealBlock(picture.pu8PicU, from.pu8U, picture.l32UVStride, x, y, 8);
        ConcealBlock(picture.pu8PicV, from.pu8V, picture.l32UVStride, x, y, 8);
        H264DecMbMotion& motion = picture.ptMotionStore[ptrdiff_t{y} * picture.l32MotionStorePitch + x] = {};
        std::fill_n(motion.as8RefIdxL0, 16, s8{H264DEC_REF_NOT_USED});
        std::fill_n(motion.as8RefIdxL1, 16, s8{H264DEC_REF_NOT_USED});
        // The next slice filters its edges against this.
        H264DecMbNbInfo& neighbour = sub.tContext.ptMbNbRing[address % (picture.u16PicWidthInMbs + 2)] = {};
        neighbour.s8MbType = kMbIntra16x16;
        neighbour.u16SliceNum = kNoSlice;
        if (picture.ptMbInfoOut) picture.ptMbInfoOut[address] = {};
        if (x + 1 == picture.u16PicWidthInMbs) H264DecExtendMBBorder(picture, y);
    }
}

}  // namespace orv::h264dec
