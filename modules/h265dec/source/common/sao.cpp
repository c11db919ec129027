// Sample adaptive offset: the parameters of a CTU, and their use on stripes of deblocked lines.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

// Reads the sample adaptive offsets of a CTU from the bitstream, and later adds them to the
// deblocked picture in place. Parsing leaves three parameter sets, one for each plane, in the
// atSao of the CTU; H265DecProcessSAOStripe then walks one row of CTUs and hands each plane's
// block to the kernel. Since blocks are overwritten while neighbours still have to compare with
// their old samples, the line above is kept in apu8SaoLine and the column to the left in
// SavedColumns. Stripes have to come from top to bottom, as one leaves its last line for the next.
enum class SaoTypeIdx { kNone, kBand, kEdge };

// The first bin has a context model and tells whether there are offsets at all; the second is a
// bypass bin, 0 for band and 1 for edge.
SaoTypeIdx H265DecDecodeSaoTypeIdx(H265DecContext& context) {
    if (!GetCabacBin(context, kCtxSaoTypeIdx)) return SaoTypeIdx::kNone;
    return GetCabacBypass(context) ? SaoTypeIdx::kEdge : SaoTypeIdx::kBand;
}

// Regains the type from stored parameters: the four edge classes share the field with kSaoBand, so
// whatever is not band counts as edge.
SaoTypeIdx TypeIdxOf(const H265DecSaoCtuParam& param) {
    if (!param.applied) return SaoTypeIdx::kNone;
    return param.offsets.type == kSaoBand ? SaoTypeIdx::kBand : SaoTypeIdx::kEdge;
}

// Cr has the type and the edge class of Cb.
H265DecSaoCtuParam H265DecDecodeSaoOffset(H265DecContext& context, const H265DecSaoCtuParam* cb) {
    // For samples of eight bits the largest magnitude is (1 << (8 - 5)) - 1 = 7.
    constexpr s32 kLargestOffset = 7;
    const SaoTypeIdx typeIdx = cb ? TypeIdxOf(*cb) : H265DecDecodeSaoTypeIdx(context);
    if (typeIdx == SaoTypeIdx::kNone) return {};
    const bool band = typeIdx == SaoTypeIdx::kBand;
    SaoOffsets sao = {};
    // The four magnitudes stand together in the bitstream, before any sign, so this loop can't be
    // merged with the next.
    for (s8& offset : sao.offset)
        offset = static_cast<s8>(GetBypassUnary(context, 0, kLargestOffset));
    // A band offset has a sign in the bitstream unless it is zero. The signs of edge offsets are
    // implied, the first two positive and the last two negative: magnitudes 3, 1, 0, 2 become 3,
    // 1, 0, -2.
    for (s32 i = 0; i < 4; ++i) {
        s8& offset = sao.offset[i];
        if (band && offset != 0) offset = static_cast<s8>(GetCabacBypassSign(context, offset));
        if (!band && i >= 2) offset = static_cast<s8>(-offset);
    }
    // Cr reads a start band of its own, but no edge class: those two bits are there for luma and
    // Cb alone.
    if (band) {
        sao.type = kSaoBand;
        sao.startBand = static_cast<u8>(GetCabacBypassBits(context, 5));
    } else {
        sao.type = cb ? cb->offsets.type : static_cast<u8>(GetCabacBypassBits(context, 2));
    }
    return {true, sao};
}

// Differs from `applied`, which is also set when four zero offsets were sent. The OR is zero only
// if all four are, whatever their signs.
bool ChangesSamples(const H265DecSaoCtuParam& param) {
    const s8* const offset = param.offsets.offset;
    return (offset[0] | offset[1] | offset[2] | offset[3]) != 0;
}

// Whether a border inside the picture may be closed to the filter, as far as the picture is decoded.
bool H265DecCreateNDBFilterInfoInit(const H265DecContext& context) {
    // False lets the border test skip the lookup of neighbouring CTUs, so that just the edges of
    // the picture count.
    return context.l32Slice > 1 || !context.tPps.loopFilterAcrossTiles;
}

H265DecSaoBorders H265DecSetNDBFilterBlockBorderAvailability(const H265DecContext& context, const H265DecCU& ctu,
                                                             const Block& area, bool closedBorders) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const s32 shift = geometry.log2CtbSize, columns = geometry.CtbColumns();
    const auto reaches = [&](s32 x, s32 y) {
        // Comes first because the index below is valid for places inside the picture only.
        if (x < 0 || y < 0 || x >= geometry.picWidth || y >= geometry.picHeight) return false;
        return !closedBorders ||
               FiltersAcross(context, ctu, context.tTables.ptCtu[(y >> shift) * columns + (x >> shift)]);
    };
    // One sample beyond each side is enough to find the neighbouring CTU. With CTUs of 64, an area
    // at x = 64 that is 64 wide probes columns 63 and 128, and so CTU columns 0 and 2.
    const s32 left = area.x - 1, right = area.x + area.width, top = area.y - 1, bottom = area.y + area.height;
    return {reaches(left, area.y), reaches(right, area.y), reaches(area.x, top),  reaches(area.x, bottom),
            reaches(left, top),    reaches(right, top),    reaches(left, bottom), reaches(right, bottom)};
}

// The luma lines that get their offsets together.
struct Stripe {
    // Both have to lie in one row of CTUs, since the parameters are looked up by `top` alone.
    s32 top, bottom;
    bool closedBorders;
};

// The share that a CTU has of a stripe.
struct Share {
    const H265DecCU *ctu, *next;  // the last of a row has no next
    Block area;
    H265DecSaoBorders borders;
};

Share H265DecCreateNonDBFilterInfoLCU(const H265DecContext& context, const Stripe& stripe, const H265DecCU* ctu,
                                      s32 x) {
    // In a picture 200 wide with CTUs of 64, the one at x = 128 has room 72 and a next; the one at
    // x = 192 has room 8, so its area is 8 wide and next is null.
    const s32 size = context.tSps.geometry.CtbSize(), room = context.tSps.geometry.picWidth - x;
    const Block area = {x, stripe.top, std::min(size, room), stripe.bottom - stripe.top};
    return {ctu, room > size ? ctu + 1 : nullptr, area,
            H265DecSetNDBFilterBlockBorderAvailability(context, *ctu, area, stripe.closedBorders)};
}

// The last columns of the blocks of a plane as they were before their offsets, for the next block to compare with.
struct SavedColumns {
    u8 columns[2][kMaxCtbSize];
    const u8* left = nullptr;  // null: the picture still has it, or nobody needs it
};

// Horizontal and diagonal classes compare with samples to the left. The vertical class looks up
// and down, and bands depend on the sample alone.
bool LooksLeft(const H265DecSaoCtuParam& param) {
    return ChangesSamples(param) && param.offsets.type != kSaoVertical && param.offsets.type != kSaoBand;
}

void H265DecProcessSAOCU(H265DecContext& context, const Share& share, s32 plane, SavedColumns& saved) {
    const s32 shift = plane > 0, x = share.area.x >> shift;
    // The line above comes from the copy that the stripe before has left, because the picture
    // holds that line with its offsets already added.
    const H265DecSaoBlock block = {context.ptPicture->Sample(plane, x, share.area.y >> shift),
                                   context.ptPicture->Stride(plane),
                                   share.area.width >> shift,
                                   share.area.height >> shift,
                                   share.borders,
                                   context.tTables.apu8SaoLine[0][plane] + x,
                                   saved.left};
    // Looks ahead at the next CTU, so its parameters have to be parsed before this stripe is
    // filtered.
    const bool wanted = share.next && LooksLeft(share.next->atSao[plane]);
    // The two columns take turns: this block still reads the one that was saved for it.
    u8* const column = wanted ? saved.columns[saved.left == saved.columns[0]] : nullptr;
    // Has to run before the kernel, which overwrites this column.
    for (s32 y = 0; column && y < block.height; ++y)
        column[y] = block.samples[y * block.stride + block.width - 1];
    SparingPcm(context, plane, share.area,
               [&] { H265DecDspTable.H265DecProcessSAOCUOrg(share.ctu->atSao[plane].offsets, block); });
    // Null if the next block does not look left, which also drops the column used just now.
    saved.left = column;
}

// A plane that keeps its samples leaves the picture as it was, so null sends the next block there
// instead of to an outdated column.
void H265DecProcessSAOUnit(H265DecContext& context, const Share& share, s32 plane, SavedColumns& saved) {
    if (ChangesSamples(share.ctu->atSao[plane]))
        H265DecProcessSAOCU(context, share, plane, saved);
    else
        saved.left = nullptr;
}

void H265DecSAOProcessLCU(H265DecContext& context, const Stripe& stripe, const H265DecCU* ctu, s32 x,
                          SavedColumns (&saved)[3]) {
    // Cr needs no test, since it shares its type with Cb.
    if (!ctu->atSao[0].applied && !ctu->atSao[1].applied) return;  // and so no column was saved for it
    const Share share = H265DecCreateNonDBFilterInfoLCU(context, stripe, ctu, x);
    for (s32 plane = 0; plane < 3; ++plane)
        H265DecProcessSAOUnit(context, share, plane, saved[plane]);
}

}  // namespace

void H265DecDecodeSaoOneLcuInterleaving(H265DecContext& context) {
    H265DecSaoCtuParam* const params = context.ptCtu->atSao;
    // The flag for the left is asked first, and the one for above only if the left was not taken.
    // Without a neighbour no bin is read, or the decoder would lose its place in the bitstream.
    if (context.hasLeft && GetCabacBin(context, kCtxSaoMergeFlag)) {
        std::copy_n(context.ptCtu[-1].atSao, 3, params);
    } else if (context.hasAbove && GetCabacBin(context, kCtxSaoMergeFlag)) {
        std::copy_n(context.ptCtu[-context.tSps.geometry.CtbColumns()].atSao, 3, params);
    } else {
        // A plane whose flag is off in the slice header reads nothing, and its entry stays as it
        // was.
        if (context.tHeader.saoLuma) params[0] = H265DecDecodeSaoOffset(context, nullptr);
        if (!context.tHeader.saoChroma) return;
        params[1] = H265DecDecodeSaoOffset(context, nullptr);
        params[2] = H265DecDecodeSaoOffset(context, &params[1]);
    }
}

void H265DecProcessSAOStripe(H265DecContext& context, s32 top, s32 bottom) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    auto& lines = context.tTables.apu8SaoLine;
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0;
        std::copy_n(context.ptPicture->Sample(plane, 0, (bottom >> shift) - 1), geometry.picWidth >> shift,
                    lines[1][plane]);
    }
    const Stripe stripe = {top, bottom, H265DecCreateNDBFilterInfoInit(context)};
    const H265DecCU* ctu = context.tTables.ptCtu + (top >> geometry.log2CtbSize) * geometry.CtbColumns();
    SavedColumns saved[3];
    for (s32 x = 0; x < geometry.picWidth; x += geometry.CtbSize(), ++ctu)
        H265DecSAOProcessLCU(context, stripe, ctu, x, saved);
    // The line just kept becomes the line above for the next stripe, and the used one is free to
    // be overwritten.
    std::swap(lines[0], lines[1]);
}

}  // namespace orv::h265dec
