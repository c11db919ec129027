// Which references an inter block uses, and the contexts of these decisions. References are numbered from 1 to 5.
// Contexts run from 0 to 4, and are fixed by the format case by case: there is no formula behind them.
#include "svac2dec/include/block_layer.h"

namespace orv::svac2dec {
namespace {

using Block = SVAC2DecModeInfo;

constexpr s32 kNeutral = 2;  // the context without inter neighbours

// A single block has kNoRef as its second reference, so the second test can match only for a
// compound block.
bool Uses(const Block& block, s32 ref) {
    return block.Ref(0) == ref || block.Ref(1) == ref;
}

// The inter blocks among the neighbours above and to the left. No context depends on which is which, so a single
// reference stands before a compound one.
struct Neighbours {
    // kNone covers missing neighbours as well as intra ones. kAlone means that the other neighbour
    // does not exist, kBesideIntra that it exists but is intra. The last three have two inter
    // blocks.
    enum Kind { kNone, kAlone, kBesideIntra, kSingles, kMixed, kCompounds };
    Kind kind;
    // Both are null for kNone, so the context functions return before they touch `first`. `second`
    // is set only for the last three kinds.
    const Block *first, *second;
};

Neighbours InterNeighbours(const SVAC2DecBlockContext& block) {
    const Block* a = block.ptAbove && block.ptAbove->IsInter() ? block.ptAbove : nullptr;
    const Block* b = block.ptLeft && block.ptLeft->IsInter() ? block.ptLeft : nullptr;
    if (!a && !b) return {Neighbours::kNone, nullptr, nullptr};
    if (!a || !b)
        return {block.ptAbove && block.ptLeft ? Neighbours::kBesideIntra : Neighbours::kAlone, a ? a : b, nullptr};
    // With one compound block this moves it to the second place. If `a` is still compound
    // afterwards, both are. Two compounds merely change places, which no context notices.
    if (a->IsCompound()) std::swap(a, b);
    return {a->IsCompound()   ? Neighbours::kCompounds
            : b->IsCompound() ? Neighbours::kMixed
                              : Neighbours::kSingles,
            a, b};
}

// Works on the plain neighbours instead of InterNeighbours, because an intra block counts here as
// well. The comparisons add up as 0 or 1.
s32 SVAC2DecGetRefModeCtx(const SVAC2DecBlockContext& block) {
    const Block *a = block.ptAbove, *b = block.ptLeft;
    if (!a && !b) return 1;
    if (!a || !b) {
        const Block& only = a ? *a : *b;
        return only.IsCompound() ? 3 : only.Ref(0) == kFixedRef;
    }
    if (a->IsCompound()) std::swap(a, b);
    if (a->IsCompound()) return 4;
    // `a` is now the single or intra block beside a compound one: 3 if it is intra or uses the
    // fixed reference, otherwise 2.
    if (b->IsCompound()) return 2 + (a->Ref(0) == kFixedRef || !a->IsInter());
    // Gives 1 when exactly one of the two uses the fixed reference. If both use it the result is
    // 0, the same as for none.
    return (a->Ref(0) == kFixedRef) != (b->Ref(0) == kFixedRef);
}

// Two compound neighbours say something about a later reference only when they agree.
s32 ContextOfCompounds(const Neighbours& n, s32 ref) {
    // The second reference of a compound block is kFixedRef in both, so equal first references
    // mean equal pairs, and looking at one block is enough below.
    if (n.first->Ref(0) != n.second->Ref(0)) return kNeutral;
    return Uses(*n.first, ref) ? 3 : 0;
}

// Context of the decision between reference 1 and the later ones. Two singles with references 1
// and 4 give 2 * 1 + 2 * 0 = 2, and two with reference 1 give 4.
s32 SVAC2DecGetPredContextSingleRefP1(const Neighbours& n) {
    if (n.kind == Neighbours::kNone) return kNeutral;
    const bool first = Uses(*n.first, 1), second = n.second && Uses(*n.second, 1);
    if (n.kind == Neighbours::kSingles) return 2 * first + 2 * second;
    if (n.kind == Neighbours::kMixed) return 3 * first + second;
    // Left are the kinds with one inter block, and two compounds. `first` is compound in the
    // latter case, so the single branch never has a second block to consider.
    return n.first->IsCompound() ? 1 + (first || second) : 4 * first;
}

// Context of the decision between reference 2 and the later ones. A single neighbour with
// reference 1 gets values of its own, apart from those that use neither 1 nor 2.
s32 SVAC2DecGetPredContextSingleRefP2(const Neighbours& n) {
    if (n.kind == Neighbours::kNone) return kNeutral;
    const s32 ref = n.first->Ref(0);
    const bool first = Uses(*n.first, 2), second = n.second && Uses(*n.second, 2);
    switch (n.kind) {
        case Neighbours::kAlone:
            return n.first->IsCompound() ? 3 * first : ref == 1 ? 2 : 4 * first;
        case Neighbours::kBesideIntra:
            return n.first->IsCompound() ? 1 + 2 * first : ref == 1 ? 3 : 4 * first;
        case Neighbours::kSingles:
            if (ref == 1 && n.second->Ref(0) == 1) return 3;
            // Exactly one or none of the two has reference 1 here. References 1 and 2 give 4, 1
            // and 3 give 0, and 2 and 3 give 2.
            return ref == 1 || n.second->Ref(0) == 1 ? 4 * (first || second) : 2 * first + 2 * second;
        case Neighbours::kMixed:
            // `first` is the single block. A single 3 beside a compound without 2 gives 0; a
            // single 4 beside a compound with 2 gives 1 + 2 = 3.
            return first ? 3 + second : ref == 3 ? second : 1 + 2 * second;
        default:
            return ContextOfCompounds(n, 2);
    }
}

// For the decision between the target, 3 or 4, and the references behind it
s32 SVAC2DecGetPredContextSingleRefP3P4(const Neighbours& n, s32 target) {
    if (n.kind == Neighbours::kNone) return kNeutral;
    const bool first = Uses(*n.first, target), second = n.second && Uses(*n.second, target);
    // The reference right after the target counts apart from those further on: 4 for target 3, and
    // 5 for target 4.
    const bool firstIsNext = Uses(*n.first, target + 1);
    switch (n.kind) {
        case Neighbours::kAlone:
            if (!n.first->IsCompound()) return first ? 4 : 2;
            // With target 3 a compound block can only give 1 or 2, whether it uses the target or
            // not. A pair whose variable reference is 4 gives 1 for target 3, and 3 for target 4.
            return first && target == 4 ? 3 : firstIsNext ? 1 : 2;
        case Neighbours::kBesideIntra:
            if (n.first->IsCompound()) return 1 + 2 * first;
            return first ? 4 : firstIsNext ? 0 : target == 4 ? 2 : 3;
        case Neighbours::kSingles:
            // Two singles of which one uses the target give 2 for target 3, but 3 for target 4.
            // Without any use the results are 0 and 2.
            return target == 3 ? 2 * (first + second) : 2 + first + second;
        case Neighbours::kMixed:
            if (first) return 3 + second;
            // The 0 needs a single 5 beside a compound that does not use 4, and exists for target
            // 4 alone.
            return target == 4 && firstIsNext && !second ? 0 : 2;
        default:
            return ContextOfCompounds(n, target);
    }
}

// In the contexts of compound blocks a neighbour counts with its first reference: the variable one, or its only one.
s32 SVAC2DecGetPredContextCompRefP(const Neighbours& n) {
    if (n.kind == Neighbours::kNone) return kNeutral;
    // True for the variable references that come after 1 in ReadVariableRef: 2, 4 and 5.
    const auto isLater = [](s32 ref) { return ref != 1 && ref != kFixedRef; };
    const s32 a = n.first->Ref(0);
    if (n.kind == Neighbours::kAlone) return isLater(a) ? 0 : 3 + n.first->IsCompound();
    if (n.kind == Neighbours::kBesideIntra) return isLater(a) ? 1 : 3;
    const s32 b = n.second->Ref(0);
    if (a == b && isLater(a)) return 0;
    // Equal later references have already returned 0, so equal ones here are both 1.
    if (n.kind == Neighbours::kCompounds) return a == b ? 4 : 2;
    // Equal references are now both 1 or both the fixed one and give 3. One of each gives 4. In
    // the remaining cases at least one is later, as with 2 and 4, and the result is 1.
    if (n.kind == Neighbours::kSingles) return a == b ? 3 : !isLater(a) && !isLater(b) ? 4 : 1;
    // `a` belongs to the single block and `b` to the compound one. Two later references that
    // differ, such as 2 and 4, give 4 just as two that are not later.
    return isLater(a) == isLater(b) ? 4 : isLater(b) ? 1 : 2;
}

// For the decision between the target, 2 or 4, and the variable references behind it
s32 ContextOfLaterCompRef(const Neighbours& n, s32 target) {
    if (n.kind == Neighbours::kNone) return kNeutral;
    // The fixed reference is never a candidate for the variable one, so it does not count as
    // earlier even if its number is below the target.
    const auto isEarlier = [target](s32 ref) { return ref < target && ref != kFixedRef; };
    const s32 a = n.first->Ref(0);
    if (n.kind == Neighbours::kBesideIntra) return a == target ? 3 : 1;
    if (n.kind == Neighbours::kAlone) {
        // A lone compound block runs opposite to a lone single one: using the target gives the
        // lowest context, 0, and not using it the highest.
        if (n.first->IsCompound()) return a == target ? 0 : 4;
        return a == target ? 3 : isEarlier(a) ? 2 : 1;
    }
    const s32 b = n.second->Ref(0);
    if (a == b) return a == target ? 4 : 0;
    // Two singles or two compounds with different references. Mixed pairs go on to the finer cases
    // below, where `a` is the single block.
    if (n.kind != Neighbours::kMixed) return a == target || b == target ? 3 : 1;
    if (b == target) return 3;
    // For target 4, a single 4 beside a compound with 2 gives 2, and beside a compound with 5 it
    // gives 3.
    if (a == target) return isEarlier(b) ? 2 : 3;
    return isEarlier(a) || isEarlier(b) ? 2 : 1;
}

s32 SVAC2DecGetPredContextCompRefP1(const Neighbours& n) {
    return ContextOfLaterCompRef(n, 2);
}

s32 SVAC2DecGetPredContextCompRefP2(const Neighbours& n) {
    return ContextOfLaterCompRef(n, 4);
}

bool SVAC2DecReadBlockRefMode(SVAC2DecContext& context) {
    // A mode fixed for the whole picture takes nothing from the reader.
    if (context.tPps.u8RefMode != kRefsByBlock) return context.tPps.u8RefMode == kCompoundRefs;
    return SVAC2DecRead(context.tBlock.tReader, context.tProbs.au8CompInter[SVAC2DecGetRefModeCtx(context.tBlock)]);
}

// The first decision is read even where there is only one reference.
s8 ReadSingleRef(SVAC2DecContext& context, const Neighbours& n) {
    SVAC2DecReader& reader = context.tBlock.tReader;
    const auto& probs = context.tProbs.au8SingleRef;
    const s32 count = context.tPps.tRefSet.l32Count;
    if (!SVAC2DecRead(reader, probs[SVAC2DecGetPredContextSingleRefP1(n)][0])) return 1;
    // Each set bit moves on to the next reference. The count is tested before the read, so the
    // last possible reference takes no bit: with a count of 3, two set bits give 3 and the reader
    // stays there. Reading one more would shift everything that follows in the tile.
    if (count == 2 || !SVAC2DecRead(reader, probs[SVAC2DecGetPredContextSingleRefP2(n)][1])) return 2;
    if (count == 3 || !SVAC2DecRead(reader, probs[SVAC2DecGetPredContextSingleRefP3P4(n, 3)][2])) return 3;
    if (count == 4 || !SVAC2DecRead(reader, probs[SVAC2DecGetPredContextSingleRefP3P4(n, 4)][3])) return 4;
    return 5;
}

// Candidates come in the order 1, 2, 4, 5. The fixed reference takes up one of the count, so a
// count of 3 leaves two candidates and a single decision.
s8 ReadVariableRef(SVAC2DecContext& context, const Neighbours& n) {
    SVAC2DecReader& reader = context.tBlock.tReader;
    const auto& probs = context.tProbs.au8CompRef;
    const s32 count = context.tPps.tRefSet.l32Count;
    if (!SVAC2DecRead(reader, probs[SVAC2DecGetPredContextCompRefP(n)][0])) return 1;
    if (count == 3 || !SVAC2DecRead(reader, probs[SVAC2DecGetPredContextCompRefP1(n)][1])) return 2;
    if (count == 4 || !SVAC2DecRead(reader, probs[SVAC2DecGetPredContextCompRefP2(n)][2])) return 4;
    return 5;
}

}  // namespace

void SVAC2DecReadRefFrames(SVAC2DecContext& context) {
    SVAC2DecModeInfo& info = *context.tBlock.ptInfo;
    s8* const refs = info.tMotion.as8Ref;
    const SVAC2DecSegmentation& segmentation = context.tPps.tSegmentation;
    // Set before the cases, so that the block is single unless the compound branch overwrites it.
    refs[1] = kNoRef;
    // A segment that prescribes its reference leaves nothing to read, neither the mode nor the
    // reference.
    if (SVACdecSegfeatureActive(segmentation, info.u8SegmentId, kSegReference)) {
        refs[0] = static_cast<s8>(SVAC2DecGetSegData(segmentation, info.u8SegmentId, kSegReference));
    } else if (SVAC2DecReadBlockRefMode(context)) {
        refs[0] = ReadVariableRef(context, InterNeighbours(context.tBlock));
        refs[1] = kFixedRef;
    } else {
        refs[0] = ReadSingleRef(context, InterNeighbours(context.tBlock));
    }
}

}  // namespace orv::svac2dec
