// Sample adaptive offset: the parameters of a CTU, and their use on stripes of deblocked lines.
#include "h265dec/source/common/ctu.h"

namespace orv::h265dec {
namespace {

enum class SaoTypeIdx { kNone, kBand, kEdge };

SaoTypeIdx H265DecDecodeSaoTypeIdx(H265DecContext& context) {
    if (!GetCabacBin(context, kCtxSaoTypeIdx)) return SaoTypeIdx::kNone;
    return GetCabacBypass(context) ? SaoTypeIdx::kEdge : SaoTypeIdx::kBand;
}

SaoTypeIdx TypeIdxOf(const H265DecSaoCtuParam& param) {
    if (!param.applied) return SaoTypeIdx::kNone;
    return param.offsets.type == kSaoBand ? SaoTypeIdx::kBand : SaoTypeIdx::kEdge;
}

// Cr has the type and the edge class of Cb.
H265DecSaoCtuParam H265DecDecodeSaoOffset(H265DecContext& context, const H265DecSaoCtuParam* cb) {
    constexpr s32 kLargestOffset = 7;
    const SaoTypeIdx typeIdx = cb ? TypeIdxOf(*cb) : H265DecDecodeSaoTypeIdx(context);
    if (typeIdx == SaoTypeIdx::kNone) return {};
    const bool band = typeIdx == SaoTypeIdx::kBand;
    SaoOffsets sao = {};
    for (s8& offset : sao.offset)
        offset = static_cast<s8>(GetBypassUnary(context, 0, kLargestOffset));
    for (s32 i = 0; i < 4; ++i)
        if (band ? sao.offset[i] != 0 && GetCabacBypass(context) : i >= 2)
            sao.offset[i] = static_cast<s8>(-sao.offset[i]);
    if (band) sao.startBand = static_cast<u8>(GetCabacBypassBits(context, 5));
    sao.type = band ? u8{kSaoBand} : cb ? cb->offsets.type : static_cast<u8>(GetCabacBypassBits(context, 2));
    return {true, sao};
}

bool ChangesSamples(const H265DecSaoCtuParam& param) {
    const s8* const offset = param.offsets.offset;
    return (offset[0] | offset[1] | offset[2] | offset[3]) != 0;
}

// Of the part of a CTU between two luma lines.
H265DecSaoBorders H265DecSetNDBFilterBlockBorderAvailability(const H265DecContext& context, const H265DecCU* ctu,
                                                             const Block& area) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const s32 shift = geometry.log2CtbSize, columns = geometry.CtbColumns();
    const auto reaches = [&](s32 x, s32 y) {
        if (x < 0 || y < 0 || x >= geometry.picWidth || y >= geometry.picHeight) return false;
        return FiltersAcross(context, *ctu, context.tTables.ptCtu[(y >> shift) * columns + (x >> shift)]);
    };
    const s32 left = area.x - 1, right = area.x + area.width, top = area.y - 1, bottom = area.y + area.height;
    return {reaches(left, area.y), reaches(right, area.y), reaches(area.x, top),  reaches(area.x, bottom),
            reaches(left, top),    reaches(right, top),    reaches(left, bottom), reaches(right, bottom)};
}

// The last column of each block is saved before the block changes, for the next one to compare with.
void H265DecProcessSAOUnit(H265DecContext& context, s32 plane, s32 top, s32 bottom) {
    const H265DecGeometry& geometry = context.tSps.geometry;
    const H265DecDpbFrame& picture = *context.ptPicture;
    const s32 shift = plane > 0, size = geometry.CtbSize();
    const H265DecCU* ctu = context.tTables.ptCtu + (top >> geometry.log2CtbSize) * geometry.CtbColumns();
    u8 columns[2][kMaxCtbSize];
    const u8* left = nullptr;
    for (s32 x = 0; x < geometry.picWidth; x += size, ++ctu) {
        if (!ChangesSamples(ctu->atSao[plane])) {
            left = nullptr;
            continue;
        }
        const Block area = {x, top, std::min(size, geometry.picWidth - x), bottom - top};
        const H265DecSaoBlock block = {picture.Sample(plane, x >> shift, top >> shift),
                                       picture.Stride(plane),
                                       area.width >> shift,
                                       area.height >> shift,
                                       H265DecSetNDBFilterBlockBorderAvailability(context, ctu, area),
                                       context.tTables.apu8SaoLine[0][plane] + (x >> shift),
                                       left};
        const bool wanted = x + size < geometry.picWidth && ChangesSamples(ctu[1].atSao[plane]) &&
                            ctu[1].atSao[plane].offsets.type != kSaoVertical &&
                            ctu[1].atSao[plane].offsets.type != kSaoBand;
        u8* const saved = wanted ? columns[left == columns[0]] : nullptr;
        for (s32 y = 0; saved && y < block.height; ++y)
            saved[y] = block.samples[y * block.stride + block.width - 1];
        SparingPcm(context, plane, area,
                   [&] { H265DecDspTable.H265DecProcessSAOCUOrg(ctu->atSao[plane].offsets, block); });
        left = saved;
    }
}

}  // namespace

void H265DecDecodeSaoOneLcuInterleaving(H265DecContext& context) {
    H265DecSaoCtuParam* const params = context.ptCtu->atSao;
    if (context.hasLeft && GetCabacBin(context, kCtxSaoMergeFlag)) {
        std::copy_n(context.ptCtu[-1].atSao, 3, params);
    } else if (context.hasAbove && GetCabacBin(context, kCtxSaoMergeFlag)) {
        std::copy_n(context.ptCtu[-context.tSps.geometry.CtbColumns()].atSao, 3, params);
    } else {
        if (context.tHeader.saoLuma) params[0] = H265DecDecodeSaoOffset(context, nullptr);
        if (!context.tHeader.saoChroma) return;
        params[1] = H265DecDecodeSaoOffset(context, nullptr);
        params[2] = H265DecDecodeSaoOffset(context, &params[1]);
    }
}

void H265DecProcessSAOStripe(H265DecContext& context, s32 top, s32 bottom) {
    auto& lines = context.tTables.apu8SaoLine;
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shift = plane > 0;
        std::copy_n(context.ptPicture->Sample(plane, 0, (bottom >> shift) - 1), context.tSps.geometry.picWidth >> shift,
                    lines[1][plane]);
        H265DecProcessSAOUnit(context, plane, top, bottom);
        std::swap(lines[0][plane], lines[1][plane]);
    }
}

}  // namespace orv::h265dec
