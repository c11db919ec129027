// The current macroblock as the deblocking filters want it.
#pragma once

#include "common/h264/macroblock_edges.h"
#include "h264dec/include/slice_context.h"

namespace orv::h264dec {
namespace {

inline h264::MacroblockEdges EdgesOf(const H264DecSliceContext& context) {
    const H264DecMBInfo& mb = *context.ptMBInfo;
    return {.vertical = mb.au8BsVer,
            .horizontal = mb.au8BsHor,
            .luma = {mb.u8QpY, mb.u8QpAvgLeft, mb.u8QpAvgTop},
            .cb = {mb.u8QpCb, mb.u8QpcAvgLeftCb, mb.u8QpcAvgTopCb},
            .cr = {mb.u8QpCr, mb.u8QpcAvgLeftCr, mb.u8QpcAvgTopCr},
            .offsets = {context.tSlice.s8FilterOffsetA, context.tSlice.s8FilterOffsetB}};
}

}  // namespace
}  // namespace orv::h264dec
