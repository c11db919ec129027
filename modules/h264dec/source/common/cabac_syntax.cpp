/*
 * Reads the syntax elements of a CABAC macroblock for MacroblockParser, choosing contexts by what
 * the left and upper neighbours hold. Readers are made on the spot over the one engine in the
 * slice context, so the calls must follow the order of the stream. For motion, BeginMotion loads
 * the neighbours' edges into small grids, RefIdx and Mvd pick their contexts there, and EndMotion
 * saves the bottom and right edges for later macroblocks. Running out of data is reported by
 * Finish, or by PcmSamples with a null pointer.
 */
#include "h264dec/source/common/cabac_syntax.h"

#include <cstdlib>

#include "h264dec/include/errors.h"
#include "h264dec/include/macroblock_layer.h"
#include "h264dec/source/common/macroblock_parser.h"

namespace orv::h264dec {

// A neighbour that exists and was not skipped raises the context by one: 11 to 13 in P slices, 24
// to 26 otherwise.
bool CabacSyntax::Skipped() {
    CabacReader cabac(context_.tCabac);
    const u32 first = context_.tSlice.u8SliceType == kSliceP ? 11 : 24;
    return cabac.H264DecCabacDecodeDecision(first + (hasLeft_ && left_.s8MbType != kMbSkip) +
                                            (hasTop_ && top_.s8MbType != kMbSkip)) != 0;
}

// The types behind I_NxN: `first` is the context of the luma bit. In P and B slices the two chroma bits share a
// context, as do the two mode bits.
u32 CabacSyntax::IntraMbType(u32 first, u32 step) {
    CabacReader cabac(context_.tCabac);
    if (cabac.H264DecCabacDecodeTerminate()) return 25;
    // Adds 12 for coded luma, 4 or 8 for chroma and 0 to 3 for the prediction mode. Luma 1, chroma
    // bits 1 and 0, mode bits 1 and 0 give 1 + 12 + 4 + 2 = 19. Two reads must not share one
    // unsequenced expression, or their order would be open.
    u32 type = 1 + 12 * cabac.H264DecCabacDecodeDecision(first);
    if (cabac.H264DecCabacDecodeDecision(first + 1)) type += 4 + 4 * cabac.H264DecCabacDecodeDecision(first + 1 + step);
    type += 2 * cabac.H264DecCabacDecodeDecision(first + 2 + step);
    return type + cabac.H264DecCabacDecodeDecision(first + 2 + 2 * step);
}

// Returns mb_type as the slice type numbers it, with intra types behind the inter ones: from 5 in
// P slices and from 23 in B slices. P slices never yield 4.
u32 CabacSyntax::MbType() {
    const u8 slice = context_.tSlice.u8SliceType;
    const auto decide = [&](u32 context) { return CabacReader(context_.tCabac).H264DecCabacDecodeDecision(context); };
    if (slice == kSliceI) {
        const auto other = [](const H264DecMbNbInfo& record) {
            return record.s8MbType != kMbIntra4x4 && record.s8MbType != kMbIntra8x8;
        };
        return decide(3u + (hasLeft_ && other(left_)) + (hasTop_ && other(top_))) ? IntraMbType(6, 1) : 0;
    }
    if (slice == kSliceP) {
        if (decide(14)) return 5 + (decide(17) ? IntraMbType(18, 0) : 0);
        if (decide(15)) return decide(17) ? 1 : 2;
        return decide(16) ? 3 : 0;
    }
    const auto moves = [](const H264DecMbNbInfo& record) {
        return record.s8MbType != kMbSkip && record.s8MbType != kMbDirect;
    };
    if (!decide(27u + (hasLeft_ && moves(left_)) + (hasTop_ && moves(top_)))) return 0;
    if (!decide(30)) return 1 + decide(32);
    u32 bits = decide(31);
    for (u32 i = 0; i < 3; ++i)
        bits = bits << 1 | decide(32);
    // The four bins make a number from 0 to 15. Below 8 it gives types 3 to 10; 13 leads to intra
    // types; 14 and 15 stand for 11 and 22. The rest take one more bin: 9 gives 14 or 15.
    if (bits < 8) return 3 + bits;
    if (bits == 13) return 23 + (decide(32) ? IntraMbType(33, 0) : 0);
    if (bits == 14) return 11;
    if (bits == 15) return 22;
    return 2 * bits - 4 + decide(32);
}

u32 CabacSyntax::SubMbType() {
    CabacReader cabac(context_.tCabac);
    if (context_.tSlice.u8SliceType == kSliceP) {
        if (cabac.H264DecCabacDecodeDecision(21)) return 0;
        if (!cabac.H264DecCabacDecodeDecision(22)) return 1;
        return cabac.H264DecCabacDecodeDecision(23) ? 2 : 3;
    }
    if (!cabac.H264DecCabacDecodeDecision(36)) return 0;
    if (!cabac.H264DecCabacDecodeDecision(37)) return 1 + cabac.H264DecCabacDecodeDecision(39);
    // From here the types are 3 to 6, 7 to 10, or 11 and 12. After the first two ones, the bins 1,
    // 0, 1, 0 give 7 + 2 = 9.
    u32 type = 3;
    if (cabac.H264DecCabacDecodeDecision(38)) {
        if (cabac.H264DecCabacDecodeDecision(39)) return 11 + cabac.H264DecCabacDecodeDecision(39);
        type = 7;
    }
    type += 2 * cabac.H264DecCabacDecodeDecision(39);
    return type + cabac.H264DecCabacDecodeDecision(39);
}

bool CabacSyntax::Transform8x8Flag() {
    CabacReader cabac(context_.tCabac);
    return cabac.H264DecCabacDecodeDecision(399u + (hasLeft_ && left_.u8Transform8x8Flag) +
                                            (hasTop_ && top_.u8Transform8x8Flag)) != 0;
}

s32 CabacSyntax::IntraMode() {
    CabacReader cabac(context_.tCabac);
    if (cabac.H264DecCabacDecodeDecision(68)) return -1;
    // The lowest bit comes first: bins 1, 1, 0 give mode 3.
    u32 mode = cabac.H264DecCabacDecodeDecision(69);
    mode |= cabac.H264DecCabacDecodeDecision(69) << 1;
    return static_cast<s32>(mode | cabac.H264DecCabacDecodeDecision(69) << 2);
}

u32 CabacSyntax::IntraChromaPredMode() {
    CabacReader cabac(context_.tCabac);
    if (!cabac.H264DecCabacDecodeDecision(64u + (hasLeft_ && left_.u8IntraChromaPredMode) +
                                          (hasTop_ && top_.u8IntraChromaPredMode)))
        return 0;
    if (!cabac.H264DecCabacDecodeDecision(67)) return 1;
    return 2 + cabac.H264DecCabacDecodeDecision(67);
}

s32 CabacSyntax::CodedBlockPattern(bool) {
    CabacReader cabac(context_.tCabac);
    // A missing neighbour counts as having all luma quadrants and no chroma, which raises no
    // context.
    const u32 left = hasLeft_ ? left_.u8Cbp : 0x0F, top = hasTop_ ? top_.u8Cbp : 0x0F;
    // A neighbouring quadrant without coefficients raises the context.
    u32 pattern = cabac.H264DecCabacDecodeDecision(73 + (~left >> 1 & 1) + (~top >> 1 & 2));
    // Quadrants lie 0 1 over 2 3, so later ones depend on bits of this macroblock just read. The
    // left neighbour weighs 1 and the upper one 2: for quadrant 1 those are quadrant 0 here and
    // quadrant 3 above.
    pattern |= cabac.H264DecCabacDecodeDecision(73 + (~pattern & 1) + (~top >> 2 & 2)) << 1;
    pattern |= cabac.H264DecCabacDecodeDecision(73 + (~left >> 3 & 1) + (~pattern << 1 & 2)) << 2;
    pattern |= cabac.H264DecCabacDecodeDecision(73 + (~pattern >> 2 & 1) + (~pattern & 2)) << 3;
    const u32 leftChroma = left >> 4, topChroma = top >> 4;
    if (!cabac.H264DecCabacDecodeDecision(77u + (leftChroma != 0) + 2 * (topChroma != 0)))
        return static_cast<s32>(pattern);
    return static_cast<s32>(pattern + 16 +
                            16 * cabac.H264DecCabacDecodeDecision(81u + (leftChroma == 2) + 2 * (topChroma == 2)));
}

s32 CabacSyntax::QpDelta() {
    CabacReader cabac(context_.tCabac);
    // The stored value is added as it stands, so it must be 0 or 1; a 2 would land on the context
    // of the next bin.
    if (!cabac.H264DecCabacDecodeDecision(60u + context_.u8LastQpDelta)) return 0;
    s32 code = 1;
    // The limit ends the run on damaged data. Codes 1, 2, 3, 4 mean 1, -1, 2, -2, and 53 gives 27,
    // outside the standard's range.
    for (u32 context = 62; code < 53 && cabac.H264DecCabacDecodeDecision(context); context = 63)
        ++code;
    return code & 1 ? (code + 1) / 2 : -(code / 2);
}

// Call before any RefIdx or Mvd of the macroblock. Zeroed cells make missing neighbours raise no
// context. In the grid of 3 by 3, cells 1 and 2 lie above and 3 and 6 to the left; the mvd grid
// has rows of 8, with cells 4 to 7 above and 11, 19, 27, 35 to the left.
void CabacSyntax::BeginMotion() {
    for (s32 list = 0; list < lists_; ++list) {
        std::memset(refAboveZero_[list], 0, sizeof(refAboveZero_[list]));
        std::memset(mvd_[list], 0, sizeof(mvd_[list]));
        if (hasTop_) {
            refAboveZero_[list][1] = top_.tBottom.u8RefAboveZero >> 2 * list & 1;
            refAboveZero_[list][2] = top_.tBottom.u8RefAboveZero >> (2 * list + 1) & 1;
            std::memcpy(mvd_[list][4], top_.tBottom.au8Mvd[list], 8);
        }
        if (hasLeft_) {
            refAboveZero_[list][3] = left_.tRight.u8RefAboveZero >> 2 * list & 1;
            refAboveZero_[list][6] = left_.tRight.u8RefAboveZero >> (2 * list + 1) & 1;
            for (s32 i = 0; i < 4; ++i)
                std::memcpy(mvd_[list][11 + 8 * i], left_.tRight.au8Mvd[list][i], 2);
        }
    }
}

u32 CabacSyntax::RefIdx(s32 list, u32 quadrant) {
    CabacReader cabac(context_.tCabac);
    const u8* const cell = refAboveZero_[list] + kQuadrantCell[quadrant];
    if (!cabac.H264DecCabacDecodeDecision(54u + cell[-1] + 2 * cell[-3])) return 0;
    u32 value = 1;
    // Stopping at kEntries bounds the run on damaged data and returns an index that no list entry
    // has.
    for (u32 context = 58; value < H264DecRefPicList::kEntries && cabac.H264DecCabacDecodeDecision(context);
         context = 59)
        ++value;
    return value;
}

// Sums up to 2, up to 32 and beyond select the first, second and third context. Later bins move
// from contexts + 3 to contexts + 6 and stay there. A prefix of 9 ones adds an Exp-Golomb suffix
// of order 3, and a sign follows any value but 0.
[[gnu::always_inline]] inline s32 CabacSyntax::MvdComponent(CabacReader& cabac, u32 contexts, u32 neighbourSum) {
    if (!cabac.H264DecCabacDecodeDecision(contexts + (neighbourSum > 2) + (neighbourSum > 32))) return 0;
    u32 value = 1;
    for (u32 context = contexts + 3; value < 9 && cabac.H264DecCabacDecodeDecision(context); ++value)
        context += context < contexts + 6;
    if (value == 9) value += cabac.BypassExpGolomb(3);
    return cabac.H264DecCabacDecodeBypass() ? -static_cast<s32>(value) : static_cast<s32>(value);
}

H264DecMv CabacSyntax::Mvd(s32 list, u32 block, s32 width, s32 height) {
    CabacReader cabac(context_.tCabac);
    u8(*const cell)[2] = mvd_[list] + H264DecCachePos[block];
    const s32 x = MvdComponent(cabac, 40, cell[-1][0] + cell[-8][0]);
    const s32 y = MvdComponent(cabac, 47, cell[-1][1] + cell[-8][1]);
    // Limited to fit a byte. As the sums are compared with 2 and 32 only, this changes no context
    // while the limit is above 32.
    const u8 magnitude[2] = {static_cast<u8>(std::min(std::abs(x), s32{kMvdLimit})),
                             static_cast<u8>(std::min(std::abs(y), s32{kMvdLimit}))};
    // Fills the whole partition, measured in 4x4 blocks, so that later partitions and EndMotion
    // find it.
    for (s32 row = 0; row < height; ++row)
        for (s32 column = 0; column < width; ++column)
            std::memcpy(cell[8 * row + column], magnitude, 2);
    return {static_cast<s16>(x), static_cast<s16>(y)};
}

// Call after the last partition. Cells 7 and 8 are the bottom quadrants, 5 and 8 the right ones;
// the mvd edges are cells 36 to 39 and 15, 23, 31, 39. Each list takes two bits, as BeginMotion
// reads them: list 1 with only cell 8 set gives 8.
void CabacSyntax::EndMotion() {
    H264DecMbNbInfo& record = *context_.ptCurMbNb;
    u32 bottom = 0, right = 0;
    for (s32 list = 0; list < lists_; ++list) {
        const u8* const grid = refAboveZero_[list];
        bottom |= static_cast<u32>(grid[7] | grid[8] << 1) << 2 * list;
        right |= static_cast<u32>(grid[5] | grid[8] << 1) << 2 * list;
        std::memcpy(record.tBottom.au8Mvd[list], mvd_[list][36], 8);
        for (s32 i = 0; i < 4; ++i)
            std::memcpy(record.tRight.au8Mvd[list][i], mvd_[list][15 + 8 * i], 2);
    }
    record.tBottom.u8RefAboveZero = static_cast<u8>(bottom);
    record.tRight.u8RefAboveZero = static_cast<u8>(right);
}

const u8* CabacSyntax::PcmSamples() {
    constexpr ptrdiff_t kPcmBytes = 384;
    H264DecCabacEngine& engine = context_.tCabac;
    // The samples start at the first byte that the engine has not used, counted back from its end.
    // Afterwards the engine restarts behind them, while the context states carry on unchanged.
    const ptrdiff_t left = CabacBytesLeft(engine);
    if (left < kPcmBytes) return nullptr;
    const u8* const samples = engine.pu8End - left;
    H264DecCabacDecodeInit(engine, samples + kPcmBytes, engine.pu8End);
    return samples;
}

// An earlier error takes precedence over the overrun.
u32 CabacSyntax::Finish(u32 error) {
    if (!error && CabacOverrun(context_.tCabac)) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
    return error;
}

// The parser lasts for this one call, so whatever the next macroblock needs has to be in the slice
// context.
u32 H264DecCabacDecodeMB_c(H264DecSliceContext& context) {
    return MacroblockParser<CabacSyntax>(context).Parse();
}

}  // namespace orv::h264dec
