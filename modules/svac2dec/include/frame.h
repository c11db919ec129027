// A decoded picture, and what a picture knows of those it predicts from.
#pragma once

#include "runtime/include/row_progress.h"
#include "svac2dec/include/block_types.h"
#include "svac2dec/include/extensions.h"

namespace orv::svac2dec {

// Planes have no border: prediction copies what reaches outside. Their memory covers whole areas of 64x64 luma samples,
// since transform blocks overhang the picture, and kernels may read 16 bytes beyond the end of a line.
struct SVAC2DecPicPlanes {
    static constexpr s32 kAreaSide = 64;

    u8* apu8Plane[kPlanes];
    ptrdiff_t aStride[kPlanes];
    s32 l32Width, l32Height;

    s32 Width(s32 plane) const { return (l32Width + PlaneShift(plane)) >> PlaneShift(plane); }
    s32 Height(s32 plane) const { return (l32Height + PlaneShift(plane)) >> PlaneShift(plane); }
    u8* At(s32 plane, s32 x, s32 y) const { return apu8Plane[plane] + y * aStride[plane] + x; }
};

struct SVAC2DecDpbFrame {
    // Written by the thread that decodes the picture
    SVAC2DecPicPlanes tPlanes;
    BlockMotion* ptMotion;          // of every unit; key pictures leave it alone
    RowProgress l32DecodedLcuNum;   // superblocks whose motion is stored
    RowProgress l32DecodedLcuRows;  // luma lines that have passed all filters

    // The calling thread's
    u8* pu8Memory;
    s64 s64DecodeCount;
    s32 l32PictureNumber;
    s32 l32Holds;  // by pictures in flight, by the output, and as the previous picture
    u8 u8InUse;    // can be found as a reference
    u8 u8Marked;   // is wanted as one; u8InUse follows at the next complete release
    u8 u8Inter;
    bool bSound;  // neither damaged nor predicted from anything that is; known when the picture has ended
    u32 u32UserValue;
    SVAC2DecExtensionInfo tExtensions;
};

// How positions map into a reference of another size.
struct SVAC2DecScaleFactors {
    static constexpr s32 kBits = 14, kOne = 1 << kBits, kInvalid = -1;

    s32 l32XScale, l32YScale;
    s32 l32XStep, l32YStep;  // sixteenths of a reference sample for each predicted one

    s32 ScaledX(s32 value) const { return static_cast<s32>(s64{value} * l32XScale >> kBits); }
    s32 ScaledY(s32 value) const { return static_cast<s32>(s64{value} * l32YScale >> kBits); }
};

inline bool SVAC2DecIsValidScale(const SVAC2DecScaleFactors& scale) {
    return scale.l32XScale != scale.kInvalid && scale.l32YScale != scale.kInvalid;
}

inline bool SVAC2DecIsScaled(const SVAC2DecScaleFactors& scale) {
    return (scale.l32XScale != scale.kOne || scale.l32YScale != scale.kOne) && SVAC2DecIsValidScale(scale);
}

// A reference may be from a sixteenth to twice as large as the picture.
inline SVAC2DecScaleFactors SVAC2DecSetupScaleFactorsForFrame(s32 refWidth, s32 refHeight, s32 width, s32 height) {
    using Scale = SVAC2DecScaleFactors;
    if (refWidth > 2 * width || refHeight > 2 * height || 16 * refWidth < width || 16 * refHeight < height)
        return {Scale::kInvalid, Scale::kInvalid, 16, 16};
    const s32 x = static_cast<s32>(s64{refWidth} * Scale::kOne / width);
    const s32 y = static_cast<s32>(s64{refHeight} * Scale::kOne / height);
    return {x, y, 16 * x >> Scale::kBits, 16 * y >> Scale::kBits};
}

struct SVAC2DecRefBuffer {
    SVAC2DecDpbFrame* ptFrame;  // null: the slot is empty
    SVAC2DecScaleFactors tScale;
};

}  // namespace orv::svac2dec
