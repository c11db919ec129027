// Intra prediction: which samples around a block may be used, what stands in for the others, and the predictors.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// A bit for each part along the two lines, counted from the corner.
struct H265DecIntraNeighbour {
    u32 above, left;
    bool corner;
};

// Which parts around a square may be predicted from. With constrained intra prediction only intra parts may.
template <bool kConstrained>
class Availability {
 public:
    Availability(const H265DecContext& context, s32 x, s32 y, s32 size)
        : context_(context),
          corners_(H265DecDeriveLeftTopBottomIdxGeneral({x, y, size, size})),
          parts_(size / kPartSize) {}

    [[gnu::always_inline]] H265DecIntraNeighbour Find() const {
        return {H265DecIsAboveAvail() | H265DecIsAboveRightAvail() << parts_,
                H265DecIsLeftAvail() | H265DecIsBelowLeftAvail() << parts_, H265DecIsAboveLeftAvail()};
    }

 private:
    bool Usable(const Neighbour& part) const {
        return part.available &&
               (!kConstrained || context_.tTables.pu8Kind[BlockIndex(context_, part.x, part.y)] != kBlockInter);
    }

    // A bit for each part along a side. Inside the picture, all of them are available or none is.
    template <class PartAlong>
    u32 Side(s32 count, PartAlong partAlong) const {
        if (!kConstrained) return partAlong(0).available ? (1u << count) - 1 : 0;
        u32 flags = 0;
        for (s32 i = 0; i < count; ++i)
            flags |= u32{Usable(partAlong(i))} << i;
        return flags;
    }

    bool H265DecIsAboveLeftAvail() const { return Usable(H265DecGetPUAboveLeft(context_, corners_.topLeft)); }

    u32 H265DecIsAboveAvail() const {
        const Place first = corners_.topLeft;
        return Side(parts_, [&](s32 i) { return H265DecGetPUAbove(context_, {first.x + i * kPartSize, first.y}); });
    }

    u32 H265DecIsLeftAvail() const {
        const Place first = corners_.topLeft;
        return Side(parts_, [&](s32 i) { return H265DecGetPULeft(context_, {first.x, first.y + i * kPartSize}); });
    }

    u32 H265DecIsAboveRightAvail() const {
        const s32 room = ((context_.tSps.geometry.picWidth - corners_.topRight.x) >> 2) - 1;
        return Side(std::min(parts_, room),
                    [&](s32 i) { return H265DecGetPUAboveRightAdi(context_, corners_.topRight, i + 1); });
    }

    u32 H265DecIsBelowLeftAvail() const {
        const s32 room = ((context_.tSps.geometry.picHeight - corners_.bottomLeft.y) >> 2) - 1;
        return Side(std::min(parts_, room),
                    [&](s32 i) { return H265DecGetPUBelowLeftAdi(context_, corners_.bottomLeft, i + 1); });
    }

    const H265DecContext& context_;
    const Corners corners_;
    const s32 parts_;
};

[[gnu::noinline]] H265DecIntraNeighbour FindIntraParts(const H265DecContext& context, s32 x, s32 y, s32 size) {
    return Availability<true>(context, x, y, size).Find();
}

[[gnu::always_inline]] inline H265DecIntraNeighbour FindAvailable(const H265DecContext& context, s32 x, s32 y,
                                                                  s32 size) {
    if (context.tPps.constrainedIntraPred) return FindIntraParts(context, x, y, size);
    return Availability<false>(context, x, y, size).Find();
}

// The samples above a block's first and left of it.
struct Surroundings {
    const u8 *above, *left;
    ptrdiff_t stride;
    s32 partSize;
};

// The first sample that is available, from the lower end of the left line to the right end of the upper one.
u8 FirstAvailable(const Surroundings& from, H265DecIntraNeighbour has) {
    if (has.left) return from.left[(static_cast<s32>(std::bit_width(has.left)) * from.partSize - 1) * from.stride];
    return has.corner ? from.above[-1] : from.above[std::countr_zero(has.above) * from.partSize];
}

// For lines with gaps: along that same way, what is missing repeats the sample before it.
void SubstituteSamples(IntraReferences& references, const Surroundings& from, s32 size, H265DecIntraNeighbour has) {
    u8 last = FirstAvailable(from, has);
    for (s32 y = 2 * size - 1; y >= 0; --y) {
        if (has.left >> (y / from.partSize) & 1) last = from.left[y * from.stride];
        references.left[1 + y] = last;
    }
    if (has.corner) last = from.above[-1];
    references.left[0] = references.above[0] = last;
    for (s32 x = 0; x < 2 * size; ++x) {
        if (has.above >> (x / from.partSize) & 1) last = from.above[x];
        references.above[1 + x] = last;
    }
}

template <s32 kSize>
[[gnu::always_inline]] inline void H265DecFillRefSamples(IntraReferences& references, const Surroundings& from,
                                                         H265DecIntraNeighbour has) {
    references.above[1 + 2 * kSize] = references.left[1 + 2 * kSize] = 0;
    const u32 gaps = (has.above & (has.above + 1)) | (has.left & (has.left + 1));  // ones behind the first zero
    if (gaps != 0) return SubstituteSamples(references, from, kSize, has);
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

// Of a block that is given in the samples of its plane. The line above a CTU is kept apart from the loop filters.
[[gnu::always_inline]] inline Surroundings SurroundingsOf(const H265DecContext& context, s32 plane, s32 x, s32 y) {
    const s32 shift = plane > 0;
    const ptrdiff_t stride = context.ptPicture->Stride(plane);
    const u8* const first = context.ptPicture->Sample(plane, x, y);
    const bool firstLineOfCtu = y << shift == context.ctuY;
    const s32 parityAbove = ~context.l32CtuRow & 1;
    const u8* const above = firstLineOfCtu ? context.tTables.apu8IntraLine[parityAbove][plane] + x : first - stride;
    return {above, first - 1, stride, kPartSize >> shift};
}

// The references of Cb and Cr, for a square that is given in luma samples.
template <s32 kLog2Size>
[[gnu::always_inline]] inline void H265DecInitRefChroma(const H265DecContext& context, s32 x, s32 y,
                                                        IntraReferences (&references)[2]) {
    const H265DecIntraNeighbour available = FindAvailable(context, x, y, 2 << kLog2Size);
    for (s32 plane = 1; plane < 3; ++plane)
        H265DecFillRefSamples<1 << kLog2Size>(references[plane - 1], SurroundingsOf(context, plane, x >> 1, y >> 1),
                                              available);
}

// The references that a luma mode uses; the smoothed ones are made only when it does.
[[gnu::always_inline]] inline const IntraReferences& H265DecGetRealRefPtr(const H265DecSPS& sps, s32 mode, s32 log2Size,
                                                                          const IntraReferences& plain,
                                                                          IntraReferences& smoothed) {
    if (!UsesSmoothedReferences(mode, log2Size)) return plain;
    H265DecDspTable.H265DecInitRefLuma(smoothed, plain, log2Size, sps.strongIntraSmoothing);
    return smoothed;
}

template <s32 kLog2Size>
[[gnu::always_inline]] inline void PredictBlock(u8* dst, ptrdiff_t stride, const IntraReferences& references, s32 mode,
                                                bool filterEdges) {
    constexpr s32 kSize = 1 << kLog2Size, kEntry = kLog2Size - 2;
    const H265DecKernelTable& table = H265DecDspTable;
    if (mode == kIntraPlanar) {
        table.H265DecIntraPredPlanarTable[kEntry](dst, stride, references, kLog2Size);
    } else if (mode == kIntraDc) {
        table.H265DecIntraPredDCTable[kEntry](dst, stride, references, kLog2Size);
        if (filterEdges) FilterDcEdges(dst, stride, references, kLog2Size);
    } else if (mode >= kIntraDiagonal) {
        table.H265DecIntraPredAngTable[kEntry](dst, stride, references, kLog2Size, mode, filterEdges);
    } else {
        u8 transposed[kSize * kSize];
        table.H265DecIntraPredAngTable[kEntry](transposed, kSize, references, kLog2Size, mode, filterEdges);
        table.H265DecIntraPredictTranspose(dst, stride, transposed, kSize, kSize);
    }
}

}  // namespace

void H265DecIntraPredLuma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode) {
    const H265DecDpbFrame& picture = *context.ptPicture;
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        if constexpr (kLog2Size <= 5) {
            constexpr s32 kSize = 1 << kLog2Size;
            IntraReferences plain, smoothed;
            const H265DecIntraNeighbour available = FindAvailable(context, x, y, kSize);
            H265DecFillRefSamples<kSize>(plain, SurroundingsOf(context, 0, x, y), available);
            const IntraReferences& references = H265DecGetRealRefPtr(context.tSps, mode, kLog2Size, plain, smoothed);
            PredictBlock<kLog2Size>(picture.Sample(0, x, y), picture.Stride(0), references, mode, kSize < 32);
        }
    });
}

void H265DecIntraPredChroma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode) {
    const H265DecDpbFrame& picture = *context.ptPicture;
    WithBlockSize(log2Size - 1, [&]<s32 kLog2Size>() {
        if constexpr (kLog2Size <= 4) {
            IntraReferences references[2];
            H265DecInitRefChroma<kLog2Size>(context, x, y, references);
            for (s32 plane = 1; plane < 3; ++plane)
                PredictBlock<kLog2Size>(picture.Sample(plane, x >> 1, y >> 1), picture.Stride(1), references[plane - 1],
                                        mode, false);
        }
    });
}

}  // namespace orv::h265dec
