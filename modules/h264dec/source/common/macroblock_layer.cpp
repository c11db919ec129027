/*
 * Instantiates the shared macroblock parser for CABAC and for CAVLC behind two plain functions,
 * each of which parses one macroblock with a fresh parser.
 */
#include "h264dec/include/macroblock_layer.h"

#include "h264dec/source/common/cabac_syntax.h"
#include "h264dec/source/common/cavlc_syntax.h"
#include "h264dec/source/common/macroblock_parser.h"

namespace orv::h264dec {

u32 H264DecCabacDecodeMB_c(H264DecSliceContext& context) {
    return MacroblockParser<CabacSyntax>(context).Parse();
}

u32 H264DecCavlcDecodeMB_c(H264DecSliceContext& context) {
    return MacroblockParser<CavlcSyntax>(context).Parse();
}

}  // namespace orv::h264dec
