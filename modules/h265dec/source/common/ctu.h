// The steps that decode a CTU, and what they share. Places and sizes are in luma samples of the picture unless a plane
// is given.
#pragma once

#include "h265dec/include/kernels.h"
#include "h265dec/source/common/neighbours.h"

namespace orv::h265dec {

using namespace h265;

enum PartMode : s32 { kPart2Nx2N, kPart2NxN, kPartNx2N, kPartNxN, kPart2NxnU, kPart2NxnD, kPartnLx2N, kPartnRx2N };

void H265DecDecodeSaoOneLcuInterleaving(H265DecContext& context);
void H265DecDecodeCU(H265DecContext& context, s32 x, s32 y, s32 depth);

// Reads and predicts the prediction units of the current CU; tells whether the last one was merged.
bool H265DecDecodePUWise(H265DecContext& context);
void H265DecMotionCompensation(H265DecContext& context, const Block& block, const Motion& motion);

// Reads the residual of the current CU and adds it; an intra CU is predicted on the way.
void DecodeTranformTree(H265DecContext& context);

// Reads a block's levels and leaves them, scaled, in H265DecDequantScratch.
struct Residual {
    s32 extent;  // of the rows and columns that have any
    bool transformSkipped;
};
Residual DecodeResidualCoeffNxN(H265DecContext& context, s32 plane, s32 log2Size, s32 scanIndex, s32 qp);

// Predict the luma block, or both chroma blocks, of a square.
void H265DecIntraPredLuma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode);
void H265DecIntraPredChroma(H265DecContext& context, s32 x, s32 y, s32 log2Size, s32 mode);

void H265DecDeblockRow(H265DecContext& context, s32 row);
// The luma lines from `top` to before `bottom`, all of one CTU row, with their chroma. Stripes go in order.
void H265DecProcessSAOStripe(H265DecContext& context, s32 top, s32 bottom);

inline u32 GetCabacBin(H265DecContext& context, s32 index) {
    return CabacReader(context.tCabac).Decision(static_cast<u32>(index));
}
inline u32 GetCabacBypass(H265DecContext& context) {
    return CabacReader(context.tCabac).Bypass();
}
inline s32 GetCabacBypassBits(H265DecContext& context, u32 count) {
    return static_cast<s32>(CabacReader(context.tCabac).BypassBits(count));
}
// The magnitude with the sign that the next bin tells.
inline s32 GetCabacBypassSign(H265DecContext& context, s32 magnitude) {
    return GetCabacBypass(context) ? -magnitude : magnitude;
}
inline bool GetCabacTerminate(H265DecContext& context) {
    return CabacReader(context.tCabac).Terminate();
}

// Goes on counting ones from `count` up to `limit`.
inline s32 GetBypassUnary(H265DecContext& context, s32 count, s32 limit) {
    CabacReader cabac(context.tCabac);
    while (count < limit && cabac.Bypass())
        ++count;
    return count;
}

// Starts an arithmetic code at the reader's next byte; the contexts stay as they are.
inline void InitCabacDecoder(H265DecCabac& cabac, const BitReader& reader) {
    CabacReader::Start(cabac, reader.BytePointer(), reader.BytePointer() + reader.BytesLeft());
}

// The bytes that follow a terminating bin.
inline BitReader BehindArithmeticCode(const H265DecCabac& cabac) {
    const ptrdiff_t bytes = std::max<ptrdiff_t>(CabacBytesLeft(cabac), 0);
    return BitReader(cabac.pu8End - bytes, bytes);
}

inline H265DecPart& PartAt(const H265DecContext& context, s32 x, s32 y) {
    return context.tTables.ptFrontier[(x >> 2) - (y >> 2)];
}

// What it gives for a neighbour that is not available means nothing.
inline const H265DecPart& PartAt(const H265DecContext& context, const Neighbour& neighbour) {
    return PartAt(context, neighbour.x, neighbour.y);
}

// Like std::fill_n, which would put the record together anew from its fields for every copy.
template <class Record>
void FillRecords(Record* first, s32 count, const Record& record) {
    using Whole = u8 __attribute__((vector_size(16)));
    const Whole whole = std::bit_cast<Whole>(record);
    for (s32 i = 0; i < count; ++i)
        std::memcpy(static_cast<void*>(first + i), &whole, sizeof(whole));
}

inline void H265DecSetSubPart(H265DecContext& context, const Block& block, const H265DecPart& part) {
    FillRecords(&PartAt(context, block.x, block.y + block.height - 1), (block.width + block.height) / 4 - 1, part);
}

// Keeps the motion at the first sample of each 16x16 block, for the temporal prediction of later pictures.
inline void H265DecCompressMotion(H265DecContext& context, const Block& block, const Motion& motion) {
    constexpr s32 kStep = 1 << kLog2MotionBlock;
    const s32 left = AlignUp(block.x, kStep), top = AlignUp(block.y, kStep);
    const s32 right = block.x + block.width, bottom = block.y + block.height;
    if (left >= right || top >= bottom) return;
    const CollocatedMotion stored = ToCollocated(context.tLists.tMotion, motion);
    for (s32 y = top; y < bottom; y += kStep)
        FillRecords(context.ptPicture->MotionAt(left, y), (right - left + kStep - 1) / kStep, stored);
}

inline ptrdiff_t BlockIndex(const H265DecContext& context, s32 x, s32 y) {
    return (y >> 3) * context.tTables.blockStride + (x >> 3);
}

// Sets the entries of a square in a table that has one byte for each 8x8 samples.
inline void H265DecSetSubPartS8(const H265DecContext& context, void* table, s32 x, s32 y, s32 log2Size, s32 value) {
    const ptrdiff_t stride = context.tTables.blockStride;
    u8* const first = static_cast<u8*>(table) + BlockIndex(context, x, y);
    WithBlockSize(log2Size, [&]<s32 kLog2Size>() {
        constexpr s32 kBlocks = (1 << kLog2Size) / 8;
        for (s32 row = 0; row < kBlocks; ++row)
            std::fill_n(first + row * stride, kBlocks, static_cast<u8>(value));
    });
}

// Gives all four sides of a square a strength of H265DecDeblockEdgeMaps, as far as they lie on the grid.
inline void SetEdgefilterTU(H265DecContext& context, s32 x, s32 y, s32 size, u32 strength) {
    auto& lines = context.ptCtu->tEdges.lines;
    const u32 parts = ((1u << size / 4) - 1) * strength;
    x -= context.ctuX;
    y -= context.ctuY;
    // Of a 4x4 block one side lies on the grid, and both roundings find it.
    lines[kVertical][(x + 4) >> 3] |= parts << (y >> 2);
    lines[kVertical][(x + size) >> 3] |= parts << (y >> 2);
    lines[kHorizontal][(y + 4) >> 3] |= parts << (x >> 2);
    lines[kHorizontal][(y + size) >> 3] |= parts << (x >> 2);
}

// Whether the loop filters may reach from one CTU into a neighbour. The later slice decides.
inline bool FiltersAcross(const H265DecContext& context, const H265DecCU& a, const H265DecCU& b) {
    if (a.l32Tile != b.l32Tile && !context.tPps.loopFilterAcrossTiles) return false;
    return a.l32Slice == b.l32Slice || (a.l32Slice > b.l32Slice ? a : b).loopFilterAcrossSlices;
}

// The blocks of an area that are exempt from the loop filters, to or from a buffer as large as a CTB. The area is made
// of whole blocks of 8x8 luma samples.
enum class PcmCopy { kSave, kRestore };
void CopyUnfilteredBlocks(H265DecContext& context, s32 plane, const Block& area, u8* saved, PcmCopy direction);

// Runs a filter on such an area of a plane, and leaves the exempt blocks as they were.
template <class Filter>
[[gnu::always_inline]] inline void SparingPcm(H265DecContext& context, s32 plane, const Block& area, Filter filter) {
    if (!context.tSps.pcmLoopFilterDisabled) return filter();
    u8 saved[kMaxCtbSize * kMaxCtbSize];
    CopyUnfilteredBlocks(context, plane, area, saved, PcmCopy::kSave);
    filter();
    CopyUnfilteredBlocks(context, plane, area, saved, PcmCopy::kRestore);
}

}  // namespace orv::h265dec
