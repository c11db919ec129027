// What all forms of the boundary strengths share.
#pragma once

#include "svacdec/include/qp_tables.h"
#include "svacdec/include/slice_context.h"

namespace orv::svacdec {
namespace {  // the including file may be compiled for another processor

inline void SetEdgeQuantisers(const SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    const s32 qp = mb.u8Qp, left = context.ptLeftMbNb->u8Qp, top = context.ptTopMbNb->u8Qp;
    const auto mean = [](s32 a, s32 b) { return static_cast<u8>((a + b + 1) >> 1); };
    mb.u8QpEdgeLeft = mean(left, qp);
    mb.u8QpEdgeTop = mean(top, qp);
    mb.u8QpChromaEdgeLeft = mean(kChromaQp[left], kChromaQp[qp]);
    mb.u8QpChromaEdgeTop = mean(kChromaQp[top], kChromaQp[qp]);
}

}  // namespace
}  // namespace orv::svacdec
