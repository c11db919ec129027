// The sequence header.
#include "svac2dec/include/errors.h"
#include "svac2dec/include/headers.h"

namespace orv::svac2dec {
namespace {

// Reads the sequence header in two steps, the picture format and then the coding tools, into the
// settings that picture headers are later read with. Reserved bits have to be consumed too, or the
// fields after them shift. The first unsupported value ends the reading, with sps filled only up
// to there.
u32 ReadFormat(SVAC2DecBitstream& bits, SVAC2DecSPS& sps) {
    constexpr u32 kChroma420 = 1, kNoSuchDepth = 3;
    SVAC2DecBitstreamGetBits(bits, 8, sps.u8Profile);
    if (sps.u8Profile != 17 && sps.u8Profile != 51) return kErrors["ERR_VID_SVAC2DEC_PROFILE_NO_SUPPORT"];
    SVAC2DecBitstreamGetBits(bits, 8, sps.u8Level);
    bits.Flag();  // reserved
    // Sizes are sent less one: 1919 means 1920, and a size of 0 cannot be coded.
    sps.l32Width = static_cast<s32>(bits.Bits(16)) + 1;
    sps.l32Height = static_cast<s32>(bits.Bits(16)) + 1;
    if (bits.Bits(2) != kChroma420) return kErrors["ERR_VID_SVAC2DEC_CHROMA_FORMAT_IDC_NO_SUPPORT"];
    const u32 depth = bits.Bits(2);  // 8, 10 or 12 bits
    if (depth == kNoSuchDepth) return kErrors["ERR_VID_SVAC2DEC_BITDEPTH_ERROR"];
    return depth == 0 ? 0 : kErrors["ERR_VID_SVAC2DEC_BITDEPTH_NO_SUPPORT"];
}

u32 ReadTools(SVAC2DecBitstream& bits, SVAC2DecSPS& sps) {
    constexpr u32 kLargestSvcRatio = 4;
    SVAC2DecBitstreamGetBits(bits, 3, sps.u8RefCount);
    bits.Bits(3);  // reserved
    sps.u8SbLog2 = bits.Flag() ? 4 : 3;
    sps.u8Tiles = bits.Flag();
    if (bits.Flag()) return kErrors["ERR_VID_SVAC2DEC_WPP_NO_SUPPORT"];
    sps.u8Sao = bits.Flag();
    sps.u8Alf = bits.Flag();
    sps.u8Segmentation = bits.Flag();
    // Zero means no layers; otherwise it is 1 to 4, and each picture header then carries three
    // more bits.
    sps.u8TemporalWord = static_cast<u8>(bits.Flag() ? bits.Bits(2) + 1 : 0);
    sps.u8SpatialSvc = bits.Flag();
    if (sps.u8SpatialSvc) {
        if (bits.Bits(3) > kLargestSvcRatio) return kErrors["ERR_VID_SVAC2DEC_SPATIAL_SVC_RATIO_NO_SUPPORT"];
        bits.Flag();  // concerns the upper layer
    }
    return 0;
}

}  // namespace

u32 SVAC2DecodeSPS(SVAC2DecBitstream& bits, SVAC2DecSPS& sps) {
    if (const u32 error = ReadFormat(bits, sps)) return error;
    if (const u32 error = ReadTools(bits, sps)) return error;
    // Running past the end is checked only here, so an unsupported value is reported first.
    return bits.Overrun() ? kErrors["ERR_VID_SVAC2DEC_SLICE_SPS_INVALID"] : 0;
}

}  // namespace orv::svac2dec
