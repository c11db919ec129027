// Intra prediction: which samples around a block may be used, what stands in for the others, and the predictors.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// A bit for each part along the two lines, counted from the corner.
struct H265DecIntraNeighbour {
    u32 above, left;
    bool corner;
};

// Only intra blocks count, with constrained intra prediction.
void LeaveOutInterParts(const H265DecContext& context, s32 x, s32 y, H265DecIntraNeighbour& available) {
    const auto isInter = [&](s32 atX, s32 atY) {
        return context.tTables.pu8Kind[BlockIndex(context, atX, atY)] == kBlockInter;
    };
    for (s32 i = 0; i < 16; ++i) {
        if ((available.above >> i & 1) && isInter(x + 4 * i, y - 1)) available.above ^= 1u << i;
        if ((available.left >> i & 1) && isInter(x - 1, y + 4 * i)) available.left ^= 1u << i;
    }
    available.corner = available.corner && !isInter(x - 1, y - 1);
}

[[gnu::always_inline]] inline H265DecIntraNeighbour FindAvailable(const H265DecContext& context, s32 x, s32 y,
                                                                  s32 size) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const Block block = {x, y, size, size};
    const auto line = [size](bool near, bool far, s32 room) {
        const u32 half = (1u << size / 4) - 1, whole = (1u << (std::min(2 * size, room) >> 2)) - 1;
        return (near ? half : 0) | (far ? whole - half : 0);
    };
    H265DecIntraNeighbour available = {
        line(H265DecIsAboveAvail(context, y), H265DecIsAboveRightAvail(context, block), geometry.picWidth - x),
        line(H265DecIsLeftAvail(context, x), H265DecIsBelowLeftAvail(context, block), geometry.picHeight - y),
        H265DecIsAboveLeftAvail(context, x, y)};
    if (context.tPps.constrainedIntraPred) LeaveOutInterParts(context, x, y, available);
    return available;
}

// The samples above a block's first and left of it.
struct Surroundings {
    const u8 *above, *left;
    ptrdiff_t stride;
    s32 partSize;
};

// For lines with gaps: from the lower end of the left line to the right end of the upper one, what is missing repeats
// the sample before it.
void SubstituteSamples(IntraReferences& references, const Surroundings& from, s32 size, H265DecIntraNeighbour has) {
    u8 last = has.left     ? from.left[(static_cast<s32>(std::bit_width(has.left)) * from.partSize - 1) * from.stride]
              : has.corner ? from.above[-1]
                           : from.above[std::countr_zero(has.above) * from.partSize];
    for (s32 y = 2 * size - 1; y >= 0; --y)
        references.left[1 + y] = last = has.left >> (y / from.partSize) & 1 ? from.left[y * from.stride] : last;
    references.left[0] = references.above[0] = last = has.corner ? from.above[-1] : last;
    for (s32 x = 0; x < 2 * size; ++x)
        references.above[1 + x] = last = has.above >> (x / from.partSize) & 1 ? from.above[x] : last;
}

template <s32 kSize>
[[gnu::always_inline]] inline void H265DecFillRefSamples(IntraReferences& references, const Surroundings& from,
                                                         H265DecIntraNeighbour has) {
    if ((has.above & (has.above + 1)) | (has.left & (has.left + 1)))
        return SubstituteSamples(references, from, kSize, has);
    const s32 aboveCount = std::countr_one(has.above) * from.partSize,
              leftCount = std::countr_one(has.left) * from.partSize;
    references.above[0] = references.left[0] = has.corner  ? from.above[-1]
                                               : has.left  ? *from.left
                                               : has.above ? *from.above
                                                           : 128;
    if (has.above) std::memcpy(references.above + 1, from.above, 2 * kSize);
    for (s32 y = 0; y < leftCount; y += 2) {
        references.left[1 + y] = from.left[y * from.stride];
        references.left[2 + y] = from.left[(y + 1) * from.stride];
    }
    // The lines have room for a whole length behind any sample.
    std::memset(references.above + 1 + aboveCount, references.above[aboveCount], 2 * kSize);
    std::memset(references.left + 1 + leftCount, references.left[leftCount], 2 * kSize);
}

// The block is given in the samples of its plane.
template <s32 kLog2Size>
[[gnu::always_inline]] inline void PredictBlock(H265DecContext& context, s32 plane, s32 x, s32 y, s32 mode,
                                                H265DecIntraNeighbour available) {
    constexpr s32 kSize = 1 << kLog2Size;
    const H265DecKernelTable& table = H265DecDspTable;
    const bool luma = plane == 0, filterEdges = luma && kSize < 32;
    const ptrdiff_t stride = context.ptPicture->Stride(plane);
    u8* const dst = context.ptPicture->Sample(plane, x, y);
    const bool topOfCtu = y << !luma == context.ctuY;
    const u8* const above = topOfCtu ? context.tTables.apu8IntraLine[~context.l32CtuRow & 1][plane] + x : dst - stride;

    IntraReferences plain, smoothed;
    H265DecFillRefSamples<kSize>(plain, {above, dst - 1, stride, luma ? 4 : 2}, available);
    const bool smooth = luma && UsesSmoothedReferences(mode, kLog2Size);
    if (smooth) table.H265DecInitRefLuma(smoothed, plain, kLog2Size, context.tSps.strongIntraSmoothing);
    const IntraReferences& references = smooth ? smoothed : plain;

    if (mode == kIntraPlanar) {
        table.H265DecIntraPredPlanarTable[kLog2Size - 2](dst, stride, references, kLog2Size);
    } else if (mode == kIntraDc) {
        table.H265DecIntraPredDCTable[kLog2Size - 2](dst, stride, references, kLog2Size);
        if (filterEdges) FilterDcEdges(dst, stride, references, kLog2Size);
    } else if (mode >= kIntraDiagonal) {
        table.H265DecIntraPredAngTable[kLog2Size - 2](dst, stride, references, kLog2Size, mode, filterEdges);
    } else {
        u8 transposed[kSize * kSize];
        table.H265DecIntraPredAngTable[kLog2Size - 2](transposed, kSize, references, kLog2Size, mode, filterEdges);
        table.H265DecIntraPredictTranspose(dst, stride, transposed, kSize, kSize);
    }
}

}  // namespace

void H265DecIntraPredLuma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode) {
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        if constexpr (kLog2Size <= 5)
            PredictBlock<kLog2Size>(context, 0, x, y, mode, FindAvailable(context, x, y, 1 << kLog2Size));
    });
}

void H265DecIntraPredChroma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode) {
    WithBlockSize(log2Size - 1, [&]<s32 kLog2Size>() {
        if constexpr (kLog2Size <= 4) {
            const H265DecIntraNeighbour available = FindAvailable(context, x, y, 2 << kLog2Size);
            for (s32 plane = 1; plane < 3; ++plane)
                PredictBlock<kLog2Size>(context, plane, x >> 1, y >> 1, mode, available);
        }
    });
}

}  // namespace orv::h265dec
