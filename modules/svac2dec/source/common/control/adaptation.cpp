// Only tests reach this file.
#include "svac2dec/include/adaptation.h"

#include <numeric>

namespace orv::svac2dec {
namespace {

// Moves probabilities towards what the symbol counts of a picture showed, and keeps the saved
// contexts that later pictures start from. Every merge starts from the saved value, not from the
// current one, and writes its result to the current set. Trees and transform sizes are first
// broken down into two-way decisions, which all end in Merge. SVAC2DecFinishProbs drives this at
// the end of a picture and then stores the result if a refresh is asked for;
// SVAC2DecResetSavedContexts sets the starting point.
constexpr s8 kIntraModeTree[] = {0, 2, -1, 4, -13, 6, 8, 12, -27, 10, -20, -16, -6, 14, -9, 16, -23, -31};

// The observed probability weighs up to `fullWeight` of 256; it does so from `fullCount` decisions on.
u8 Merge(u8 saved, u64 zeros, u64 ones, u64 fullCount, u64 fullWeight) {
    const u64 total = zeros + ones;
    // Without decisions there is nothing to learn, and the division below would be by zero.
    if (total == 0) return saved;
    // The share of zeros in 256ths, rounded: 3 zeros and 1 one give (768 + 2) / 4 = 192. The clip
    // keeps out 0 and 256, so neither outcome becomes impossible and the value fits a byte.
    const u64 observed = Clip3<u64>(1, 255, (256 * zeros + total / 2) / total);
    // Few decisions weigh little: 4 of 20 with a full weight of 128 give 512 / 20 = 25. A saved
    // value of 128 and an observed one of 192 then merge to 134.
    const u64 weight = fullWeight * std::min(total, fullCount) / fullCount;
    return static_cast<u8>((saved * (256 - weight) + observed * weight + 128) >> 8);
}

u8 SVAC2DecModeMvMergeProbs(u8 saved, u64 zeros, u64 ones) {
    // From 20 decisions on, the observed value counts for half.
    constexpr u64 kFullCount = 20, kFullWeight = 128;
    return Merge(saved, zeros, ones, kFullCount, kFullWeight);
}

// A decision, or a table of them
void MergeDecisions(u8 saved, const u32 (&counts)[2], u8& probability) {
    probability = SVAC2DecModeMvMergeProbs(saved, counts[0], counts[1]);
}

template <class Probs, class Counts, size_t N>
void MergeDecisions(const Probs (&saved)[N], const Counts (&counts)[N], Probs (&probs)[N]) {
    // Recurses through the dimensions until one pair of counts is left. Plain arrays bring no
    // namespace for a later lookup, so the overload for a single decision must stay declared above
    // this template.
    for (size_t i = 0; i < N; ++i)
        MergeDecisions(saved[i], counts[i], probs[i]);
}

// Returns the number of symbols below the node.
u64 SVAC2TreeMergePorbsImpl(s32 node, const s8* tree, const u8* saved, const u32* counts, u8* probs) {
    // A positive entry is the index of the next pair, while zero or a negative one is a leaf
    // holding the negated symbol. In kIntraModeTree, entry 0 is the leaf of symbol 0 and entry 1
    // leads to the pair at 2, whose first entry is the leaf of symbol 1.
    const auto below = [&](s32 next) {
        return next > 0 ? SVAC2TreeMergePorbsImpl(next, tree, saved, counts, probs) : counts[-next];
    };
    const u64 zeros = below(tree[node]), ones = below(tree[node + 1]);
    // Each node takes two entries, so the pair at index 4 uses probability 2. The counts of whole
    // subtrees decide it, which is why both sides are summed first.
    probs[node / 2] = SVAC2DecModeMvMergeProbs(saved[node / 2], zeros, ones);
    return zeros + ones;
}

// A tree, or one for each context
void SVAC2DecTreeMergeProbs(const s8* tree, const u8* saved, const u32* counts, u8* probs) {
    SVAC2TreeMergePorbsImpl(0, tree, saved, counts, probs);
}

// A row of counts must have one entry more than its row of probabilities, or this overload does
// not match.
template <size_t kContexts, size_t kNodes>
void SVAC2DecTreeMergeProbs(const s8* tree, const u8 (&saved)[kContexts][kNodes],
                            const u32 (&counts)[kContexts][kNodes + 1], u8 (&probs)[kContexts][kNodes]) {
    for (size_t i = 0; i < kContexts; ++i)
        SVAC2DecTreeMergeProbs(tree, saved[i], counts[i], probs[i]);
}

void AdaptBands(const CoefProbs& saved, const TokenCounts (&counts)[kCoefBands][kCoefContexts], u64 fullWeight,
                CoefProbs& probs) {
    constexpr u64 kFullCount = 24;
    for (s32 band = 0; band < kCoefBands; ++band) {
        // The number of contexts depends on the band; the rest of the table is left as it is.
        for (s32 ctx = 0; ctx < CoefContextsOfBand(band); ++ctx) {
            const TokenCounts& n = counts[band][ctx];
            // Three decisions in sequence: end or more, zero or not, one or larger. If the end was
            // asked for 10 times and came 4 times, the first is 4 against 6. The subtraction
            // relies on u32End never exceeding u32EndAsked.
            const u64 decisions[3][2] = {{n.u32End, n.u32EndAsked - n.u32End},
                                         {n.u32Zero, u64{n.u32One} + n.u32Larger},
                                         {n.u32One, n.u32Larger}};
            for (s32 node = 0; node < 3; ++node)
                probs[band][ctx][node] =
                    Merge(saved[band][ctx][node], decisions[node][0], decisions[node][1], kFullCount, fullWeight);
        }
    }
}

void SVAC2DecAdaptCoefProbsOutsize(bool interPicture, const SVAC2DecProbContext& saved,
                                   const SVAC2DecFrameCounts& counts, SVAC2DecProbContext& probs) {
    // The limit of the observed share: a half for inter pictures, 112 / 256 or 7/16 for intra
    // ones.
    const u64 fullWeight = interPicture ? 128 : 112;
    for (s32 txSize = 0; txSize < kTxSizes; ++txSize)
        for (s32 chroma = 0; chroma < 2; ++chroma)
            for (s32 inter = 0; inter < 2; ++inter)
                AdaptBands(saved.au8Coef[txSize][chroma][inter], counts.atCoef[txSize][chroma][inter], fullWeight,
                           probs.au8Coef[txSize][chroma][inter]);
}

void SVAC2DecAdaptModeProbs(bool switchableFilter, const SVAC2DecProbContext& saved, const SVAC2DecFrameCounts& counts,
                            SVAC2DecProbContext& probs) {
    MergeDecisions(saved.au8IntraInter, counts.au32IntraInter, probs.au8IntraInter);
    MergeDecisions(saved.au8CompInter, counts.au32CompInter, probs.au8CompInter);
    MergeDecisions(saved.au8CompRef, counts.au32CompRef, probs.au8CompRef);
    for (size_t ctx = 0; ctx < std::size(probs.au8SingleRef); ++ctx)
        for (s32 node = 0; node < 2; ++node)
            MergeDecisions(saved.au8SingleRef[ctx][node], counts.au32SingleRef[ctx][node],
                           probs.au8SingleRef[ctx][node]);
    SVAC2DecTreeMergeProbs(kInterModeTree, saved.au8InterMode, counts.au32InterMode, probs.au8InterMode);
    SVAC2DecTreeMergeProbs(kIntraModeTree, saved.au8YMode, counts.au32YMode, probs.au8YMode);
    SVAC2DecTreeMergeProbs(kIntraModeTree, saved.au8UvMode, counts.au32UvMode, probs.au8UvMode);
    SVAC2DecTreeMergeProbs(kPartitionTree, saved.au8Partition, counts.au32Partition, probs.au8Partition);
    SVAC2DecTreeMergeProbs(kDeltaQTree, saved.au8DeltaQ, counts.au32DeltaQ, probs.au8DeltaQ);
    // With a fixed filter the blocks make no choice to learn from, so the current probabilities
    // stay.
    if (switchableFilter)
        SVAC2DecTreeMergeProbs(kInterpFilterTree, saved.au8InterpFilter, counts.au32InterpFilter,
                               probs.au8InterpFilter);
    MergeDecisions(saved.au8Skip, counts.au32Skip, probs.au8Skip);
}

void SVAC2DecAdaptMVProbs(bool highPrecision, const MvProbs& saved, const SVAC2DecFrameCounts& counts, MvProbs& probs) {
    SVAC2DecTreeMergeProbs(kMvJointTree, saved.au8Joints, counts.au32MvJoints, probs.au8Joints);
    for (s32 i = 0; i < 2; ++i) {
        const MvComponentProbs& from = saved.atComponent[i];
        const MvComponentCounts& n = counts.atMvComponent[i];
        MvComponentProbs& to = probs.atComponent[i];
        MergeDecisions(from.u8Sign, n.au32Sign, to.u8Sign);
        SVAC2DecTreeMergeProbs(kMvClassTree, from.au8Classes, n.au32Classes, to.au8Classes);
        MergeDecisions(from.u8Class0, n.au32Class0, to.u8Class0);
        MergeDecisions(from.au8Bits, n.au32Bits, to.au8Bits);
        SVAC2DecTreeMergeProbs(kMvFractionTree, from.au8Class0Fraction, n.au32Class0Fraction, to.au8Class0Fraction);
        SVAC2DecTreeMergeProbs(kMvFractionTree, from.au8Fraction, n.au32Fraction, to.au8Fraction);
        // Without high precision the last two probabilities of both components keep their values.
        if (!highPrecision) continue;
        MergeDecisions(from.u8Class0Hp, n.au32Class0Hp, to.u8Class0Hp);
        MergeDecisions(from.u8Hp, n.au32Hp, to.u8Hp);
    }
}

// Each decision of a transform size parts one size from all larger ones.
template <size_t kSizes>
void SVAC2DecTXCountsToBranchCounts(const u32 (&sizes)[kSizes], u64 (&branches)[kSizes - 1][2]) {
    // Counts of 5, 3 and 2 become the decisions 5 against 5 and 3 against 2. The largest size
    // needs no decision of its own.
    for (size_t i = 0; i + 1 < kSizes; ++i) {
        branches[i][0] = sizes[i];
        // The 64-bit start value makes the whole sum 64 bits wide, so large counts cannot wrap.
        branches[i][1] = std::accumulate(sizes + i + 1, sizes + kSizes, u64{0});
    }
}

template <size_t kSizes>
void MergeTxSizes(const u8 (&saved)[2][kSizes - 1], const u32 (&counts)[2][kSizes], u8 (&probs)[2][kSizes - 1]) {
    for (s32 ctx = 0; ctx < 2; ++ctx) {
        u64 branches[kSizes - 1][2];
        SVAC2DecTXCountsToBranchCounts(counts[ctx], branches);
        for (size_t i = 0; i + 1 < kSizes; ++i)
            probs[ctx][i] = SVAC2DecModeMvMergeProbs(saved[ctx][i], branches[i][0], branches[i][1]);
    }
}

}  // namespace

void SVAC2DecAdaptProbs(const SVAC2DecPPS& pps, const SVAC2DecProbContext& saved, const SVAC2DecFrameCounts& counts,
                        SVAC2DecProbContext& probs) {
    SVAC2DecAdaptCoefProbsOutsize(pps.u8Inter, saved, counts, probs);
    // Intra pictures adapt only their coefficient probabilities.
    if (!pps.u8Inter) return;
    SVAC2DecAdaptModeProbs(pps.u8InterpFilter == kSwitchableFilter, saved, counts, probs);
    SVAC2DecAdaptMVProbs(pps.u8HighPrecisionMv, saved.tMv, counts, probs.tMv);
}

// Separate from SVAC2DecAdaptProbs, which leaves the probabilities of transform sizes untouched.
void SVAC2DecAdaptTxProbs(const TxProbs& saved, const TxCounts& counts, TxProbs& probs) {
    MergeTxSizes(saved.au8Tx8, counts.au32Tx8, probs.au8Tx8);
    MergeTxSizes(saved.au8Tx16, counts.au32Tx16, probs.au8Tx16);
    MergeTxSizes(saved.au8Tx32, counts.au32Tx32, probs.au8Tx32);
}

// An intra picture overwrites all saved contexts whatever the rule says; an inter picture follows
// eReset.
void SVAC2DecResetSavedContexts(const SVAC2DecPPS& pps, const ContextRules& rules, const SVAC2DecProbContext& probs,
                                SavedContexts& saved) {
    if (!pps.u8Inter || rules.eReset == ContextReset::kAll)
        std::ranges::fill(saved.atContext, probs);
    else if (rules.eReset == ContextReset::kInUse)
        saved.atContext[saved.l32Index] = probs;
    // The index returns to 0 on every path, and only after the context in use has been overwritten
    // through it.
    saved.l32Index = 0;
}

void SVAC2DecFinishProbs(const SVAC2DecPPS& pps, const ContextRules& rules, bool corrupted,
                         const SVAC2DecFrameCounts& counts, SVAC2DecProbContext& probs, SavedContexts& saved) {
    // A reference into the saved set: it is the base of the adaptation and afterwards the target
    // of the refresh.
    SVAC2DecProbContext& inUse = saved.atContext[saved.l32Index];
    if (!corrupted && !rules.bErrorResilient && !rules.bFrameParallel) SVAC2DecAdaptProbs(pps, inUse, counts, probs);
    // Independent of the adaptation: a corrupted or error-resilient picture still stores its
    // probabilities here, just without the counts merged in.
    if (rules.bRefresh) inUse = probs;
}

}  // namespace orv::svac2dec
