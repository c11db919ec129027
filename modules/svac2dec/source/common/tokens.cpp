// The coefficients of a transform block.
#include <array>

#include "svac2dec/include/block_layer.h"
#include "svac2dec/include/quantiser.h"
#include "svac2dec/source/common/token_tables.h"

namespace orv::svac2dec {
namespace {

// All that the reader needs at one position of a scan
struct ScanStep {
    // The place of the coefficient in the block. It addresses both the stored energies and the
    // output coefficients.
    u16 index;
    u16 neighbour[2];  // earlier coefficients whose size is the context
    u16 bandOffset;    // of the band's probabilities in CoefProbs
};

// The last dimension of CoefProbs, which is the distance in bytes from one context to the next.
constexpr s32 kProbsOfContext = std::extent_v<CoefProbs, 2>;
// The values index the three probabilities of a context, in the order in which the questions are
// asked.
enum TokenDecision { kMoreTokens, kNotZero, kNotOne };

// Counts the starts at or before the position, so position 0 is band 0. Position 13 falls into
// band 5 of a 4x4 block, but into band 4 of a larger one, where band 5 begins at 21.
constexpr s32 BandOf(s32 side, s32 position) {
    const s32 starts[] = {1, 3, 6, 10, side == 4 ? 13 : 21};
    return static_cast<s32>(std::upper_bound(std::begin(starts), std::end(starts), position) - starts);
}

// The neighbours lie above and to the left; row scans take the left one twice, column scans the one above, and so do
// the first row and column.
enum ScanKind { kDefaultScan, kRowScan, kColumnScan };

template <s32 kSide>
constexpr std::array<ScanStep, kSide * kSide> MakeScan(const u16 (&order)[kSide * kSide], ScanKind kind) {
    // Step 0 keeps its zeros: index 0 in band 0. Its neighbours are not read, since the caller
    // supplies the context of the first coefficient.
    std::array<ScanStep, kSide* kSide> steps = {};
    for (s32 position = 1; position < kSide * kSide; ++position) {
        const u16 index = order[position];
        // At the border these values wrap around or land in the row before, and the branches below
        // replace them. With a side of 4, index 2 gets 65534 above and takes 1 instead; index 8
        // gets 7 to the left and takes 4.
        u16 above = static_cast<u16>(index - kSide), left = static_cast<u16>(index - 1);
        if (index < kSide || (kind == kRowScan && index % kSide != 0))
            above = left;
        else if (index % kSide == 0 || kind == kColumnScan)
            left = above;
        steps[position] = {
            index, {above, left}, static_cast<u16>(BandOf(kSide, position) * kCoefContexts * kProbsOfContext)};
    }
    return steps;
}

// The entries must stand in the order of ScanKind, which indexes them.
constexpr std::array kScans4x4 = {MakeScan<4>(kDefaultScan4x4, kDefaultScan), MakeScan<4>(kRowScan4x4, kRowScan),
                                  MakeScan<4>(kColumnScan4x4, kColumnScan)};
constexpr std::array kScans8x8 = {MakeScan<8>(kDefaultScan8x8, kDefaultScan), MakeScan<8>(kRowScan8x8, kRowScan),
                                  MakeScan<8>(kColumnScan8x8, kColumnScan)};
constexpr std::array kScans16x16 = {MakeScan<16>(kDefaultScan16x16, kDefaultScan),
                                    MakeScan<16>(kRowScan16x16, kRowScan), MakeScan<16>(kColumnScan16x16, kColumnScan)};
constexpr std::array kScan32x32 = MakeScan<32>(kDefaultScan32x32, kDefaultScan);

// The transform type picks the scan for sizes up to 16x16; 32x32 has one scan whatever the type.
const ScanStep* SVAC2DecGetScan(s32 txSize, SVAC2DecTxType type) {
    const ScanKind kind = type == SVAC2_TX_ADST_DCT ? kRowScan : type == SVAC2_TX_DCT_ADST ? kColumnScan : kDefaultScan;
    if (txSize == kTx4x4) return kScans4x4[kind].data();
    if (txSize == kTx8x8) return kScans8x8[kind].data();
    return txSize == kTx16x16 ? kScans16x16[kind].data() : kScan32x32.data();
}

// Values from 5 on: a category, then bits that are added to its first value.
struct Category {
    u8 first;
    u8 bits;
    u8 probs[14];
};
// The ranges join without gaps: 5 to 6, 7 to 10, 11 to 18, 19 to 34, 35 to 66, and from 67 on.
constexpr Category kCategories[] = {{5, 1, {159}},
                                    {7, 2, {165, 145}},
                                    {11, 3, {173, 148, 140}},
                                    {19, 4, {176, 155, 140, 135}},
                                    {35, 5, {180, 157, 141, 134, 130}},
                                    {67, 14, {254, 254, 254, 252, 249, 243, 230, 196, 177, 153, 140, 133, 130, 129}}};

struct Token {
    s32 magnitude;
    u8 energy;  // what it counts for in the context of later coefficients
};

// A magnitude of 2 or more: 2, 3 or 4, or one of the six categories.
[[gnu::always_inline]] inline Token ReadLargeToken(SVAC2DecReader& reader, const u8* probs) {
    if (!SVAC2DecRead(reader, probs[0])) {
        if (!SVAC2DecRead(reader, probs[1])) return {2, 2};
        return {3 + ReadDigit(reader, probs[2]), 3};
    }
    s32 number;
    if (!SVAC2DecRead(reader, probs[3])) {
        number = ReadDigit(reader, probs[4]);
    } else {
        // The first digit chooses between categories 2 and 3 and categories 4 and 5, and either
        // pair has its own probability for the second digit. The digits 1 and 0 give category 4,
        // the magnitudes from 35 on.
        const s32 pair = ReadDigit(reader, probs[5]);
        number = 2 + 2 * pair + ReadDigit(reader, probs[6 + pair]);
    }
    const Category& category = kCategories[number];
    // The most significant bit comes first: in category 1 the bits 1 and 0 make 2, so the
    // magnitude is 7 + 2 = 9.
    s32 extra = 0;
    for (s32 i = 0; i < category.bits; ++i)
        extra = 2 * extra + ReadDigit(reader, category.probs[i]);
    return {category.first + extra, number < 2 ? u8{4} : u8{5}};
}

// The hottest loop of the decoder.
[[gnu::noinline]] s32 SVAC2DecCoefs(SVAC2DecBlockContext& block, const CoefProbs& bands, s32 ctx, const ScanStep* scan,
                                    s32 txSize, const DequantPair& steps) {
    // Needs no clearing, because a step looks back at coefficients passed earlier in the scan, and
    // passing one stores its energy, even for a zero.
    u8 energy[32 * 32];
    const u8* const allProbs = reinterpret_cast<const u8*>(bands);
    const ScanStep* const end = scan + (16 << 2 * txSize);
    // The largest transform takes its coefficients halved.
    const s32 shift = txSize == kTx32x32;
    // The loop works on a local copy of the reader, so it has to be written back before the
    // function returns.
    SVAC2DecReader reader = block.tReader;
    const ScanStep* at = scan;
    const u8* probs = bands[0][ctx];
    // Steps on and picks the probabilities from the mean energy of the neighbours, rounded up:
    // energies 2 and 3 give context 3. At the end it stops before it touches a step behind the
    // scan.
    const auto advance = [&] {
        if (++at == end) return false;
        const u32 meanEnergy = (1u + energy[at->neighbour[0]] + energy[at->neighbour[1]]) >> 1;
        probs = allProbs + at->bandOffset + kProbsOfContext * meanEnergy;
        return true;
    };
    // Behind a zero there is always another token.
    const auto skipZeros = [&] {
        // Zeros can run up to the end of the scan. Then `at` equals `end`, and these zeros are
        // part of the returned count.
        while (!SVAC2DecRead(reader, probs[kNotZero])) {
            energy[at->index] = 0;
            if (!advance()) return false;
        }
        return true;
    };
    while (SVAC2DecRead(reader, probs[kMoreTokens]) && skipZeros()) {
        // The table has no row for probability 0, so its first row belongs to probability 1.
        const Token token = SVAC2DecRead(reader, probs[kNotOne])
                                ? ReadLargeToken(reader, kParetoProbs[probs[kNotOne] - 1])
                                : Token{1, 1};
        const s32 magnitude = SVAC2DecDequantise(token.magnitude, steps[at != scan], shift);
        // Sign is 0 or -1, and the next line negates without a branch: (5 ^ -1) + 1 is -5. Zeros
        // are not stored, so their places keep what the buffer held before.
        const s32 sign = -SVAC2DecReadBit(reader);
        block.as16Coefs[at->index] = static_cast<s16>((magnitude ^ sign) - sign);
        energy[at->index] = token.energy;
        if (!advance()) break;
    }
    block.tReader = reader;
    return static_cast<s32>(at - scan);
}

// The flags along one side of a transform block, as one word
template <class Flags>
bool AnyFlag(const u8* flags) {
    // Copied rather than cast, as the flags need not be aligned for the word.
    Flags word;
    std::memcpy(&word, flags, sizeof word);
    return word != 0;
}

// The context of the first coefficient is the number of sides, 0 to 2, that have a flag set.
template <class Flags>
s32 SVAC2DecGetEntropyCtx(const u8* above, const u8* left) {
    return AnyFlag<Flags>(above) + AnyFlag<Flags>(left);
}

// Flags outside the picture stay 0.
template <class Flags>
void SVAC2DecSetContexts(u8* flags, bool coded, s32 inside) {
    constexpr s32 kCount = sizeof(Flags);
    constexpr Flags kOnes = static_cast<Flags>(0x0101010101010101);
    // The shift drops the flags at the far end, as the first flag is the lowest byte: four flags
    // with 3 inside give 0x00010101. With more inside than the block covers, nothing is dropped.
    const Flags word = coded ? static_cast<Flags>(kOnes >> 8 * std::max(kCount - inside, 0)) : 0;
    std::memcpy(flags, &word, sizeof word);
}

template <class Flags>
s32 ReadWithFlags(SVAC2DecContext& context, const TransformBlock& transform, SVAC2DecTxType type,
                  const DequantPair& steps) {
    // There is one flag for every four samples, so the width of the word fixes the transform size:
    // one byte gives 0, eight bytes give 3.
    constexpr s32 kTxSize = std::countr_zero(sizeof(Flags));
    SVAC2DecBlockContext& block = context.tBlock;
    u8* const above = block.atPlane[transform.plane].pu8AboveContext + transform.column;
    u8* const left = block.atPlane[transform.plane].pu8LeftContext + transform.row;
    const CoefProbs& probs = context.tProbs.au8Coef[kTxSize][transform.plane > 0][block.ptInfo->IsInter()];
    // The flags of earlier blocks are read here as context, so this has to come before they are
    // overwritten below.
    const s32 eob = SVAC2DecCoefs(block, probs, SVAC2DecGetEntropyCtx<Flags>(above, left),
                                  SVAC2DecGetScan(kTxSize, type), kTxSize, steps);
    const s32 shift = PlaneShift(transform.plane);
    // Counts the flags from this block to the picture's edge. With 3 columns inside and a shift of
    // 1, the plane has 3 flags, and a block at column 2 has 1 of them inside.
    SVAC2DecSetContexts<Flags>(above, eob > 0, (2 * block.l32MiColsInside >> shift) - transform.column);
    SVAC2DecSetContexts<Flags>(left, eob > 0, (2 * block.l32MiRowsInside >> shift) - transform.row);
    return eob;
}

}  // namespace

s32 SVAC2DecBlockTokens(SVAC2DecContext& context, const TransformBlock& transform, SVAC2DecTxType type,
                        const DequantPair& steps) {
    switch (transform.txSize) {
        case kTx4x4:
            return ReadWithFlags<u8>(context, transform, type, steps);
        case kTx8x8:
            return ReadWithFlags<u16>(context, transform, type, steps);
        case kTx16x16:
            return ReadWithFlags<u32>(context, transform, type, steps);
        default:
            return ReadWithFlags<u64>(context, transform, type, steps);
    }
}

}  // namespace orv::svac2dec
