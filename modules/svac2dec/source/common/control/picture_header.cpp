// The fixed-length part of the picture header.
#include <cstring>

#include "svac2dec/include/errors.h"
#include "svac2dec/include/headers.h"

namespace orv::svac2dec {
namespace {

// Reads one picture header bit by bit into the header state, then passes the bytes after it to a
// second reader for the compressed header with the probabilities. The state outlives the picture:
// stored reference sets, filter deltas, segment features and probabilities carry over unless
// replaced, so headers have to be parsed in decoding order. Pictures without u8Inter first reset
// what they must not inherit. The order of the reads is the format itself: one bit too many or too
// few shifts all that follows. An error leaves the state half updated.
constexpr u32 kBadHeader = kErrors["ERR_VID_SVAC2DEC_DROP_FRAME"];

// The picture number that ends in this 8-bit counter and lies nearest to the last one. It wraps as unsigned numbers do.
s32 SVAC2DecSetPocMsb(s32 lastNumber, s32 counter) {
    // With 254 as the last number and a counter of 3 the step is -251, which becomes 5 and gives
    // 259, whose low byte is 3 again.
    s32 step = counter - (lastNumber & 255);
    if (step <= -128)
        step += 256;
    else if (step >= 128)
        step -= 256;
    return static_cast<s32>(static_cast<u32>(lastNumber) + static_cast<u32>(step));
}

// How often the superblock is quartered down to the smallest node that may change the quantiser.
u8 SVAC2RbReadMdSize(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps) {
    const u32 depth = bits.Bits(3);
    // Each quartering lowers the block size by kPartitionSplit. Three bits can say up to 7 but
    // u8SbLog2 is 3 or 4, so a greater depth takes kBlock64x64.
    return static_cast<u8>(depth <= sps.u8SbLog2 ? sps.SbBlockSize() - kPartitionSplit * depth : u32{kBlock64x64});
}

void SVAC2DecSetDefaultLFDeltas(SVAC2DecLoopFilterParam& filter) {
    filter = {.u8Level = 0, .u8Sharpness = 0, .u8DeltaEnabled = 1, .as8RefDelta = {1, 0, -1, -1}, .as8ModeDelta = {}};
}

// Has to run before the loop filter is read, since that changes only the deltas it is sent.
// l32LastRefCount stays as it is, so the next inter header masks with the count of the inter
// header before this picture.
void SVAC2DecSetupPastIndependence(SVAC2DecHeaderState& state) {
    state.tPps.tRefSet = {};
    state.tPps.tSegmentation.u8Absolute = 0;
    SVAC2DecSetDefaultLFDeltas(state.tPps.tLoopFilter);
    SVAC2DecDefaultCoefProbsTmp(state.tProbs);
    SVAC2DecInitModeProbs(state.tProbs);
    SVAC2DecInitMvProbsTmp(state.tProbs);
}

u32 ReadRefSet(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecHeaderState& state) {
    if (sps.u8RefCount > kMaxRefs) return kBadHeader;
    SVAC2DecRefSet& set = state.tPps.tRefSet;
    // The mask comes before the count, so it is as long as the count of the header before.
    set.u8RefreshMask = static_cast<u8>(bits.Bits(5) & ((1u << state.l32LastRefCount) - 1));
    // Only now may the old count be replaced: with 2 before, a mask of 0b10110 was cut to 0b00010.
    set.l32Count = state.l32LastRefCount = sps.u8RefCount;
    const bool isExplicit = bits.Flag();
    // The slot is used either way: an explicit header rewrites its distances and leaves them for
    // later headers, any other takes what the slot already holds.
    s8* const stored = state.as8StoredSets[bits.Bits(6)];
    for (s32 i = 0; i < set.l32Count; ++i) {
        if (isExplicit) {
            // The sign bit is in the stream only for the entry numbered kFixedRef; the short
            // circuit keeps the others from consuming one. Future pictures get a negative
            // distance.
            const bool future = i + 1 == kFixedRef && bits.Flag();
            const s32 magnitude = static_cast<s32>(bits.Bits(6));
            stored[i] = static_cast<s8>(future ? -magnitude : magnitude);
        }
        set.as8Distance[i] = stored[i];
    }
    SVAC2DecBitstreamGetBits(bits, 3, set.l32ExtraCount);
    // Extra distances go behind the regular ones, carry no sign and are not kept in the stored
    // set.
    for (s32 i = 0; i < set.l32ExtraCount; ++i)
        SVAC2DecBitstreamGetBits(bits, 6, set.as8Distance[set.l32Count + i]);
    return 0;
}

u32 SVAC2DecReadInterpFilter(SVAC2DecBitstream& bits, SVAC2DecPPS& pps) {
    constexpr u8 kFilterOfCode[] = {1, 0, 2, 3};
    pps.u8InterpFilter = kSwitchableFilter;
    if (bits.Flag()) return 0;
    const u32 code = bits.Bits(3);
    // Three bits reach 7 but only codes 0 to 3 name a filter, with the first two swapped: code 0
    // gives filter 1.
    if (code >= std::size(kFilterOfCode)) return kBadHeader;
    pps.u8InterpFilter = kFilterOfCode[code];
    return 0;
}

void SVAC2DecSetupLoopfilter(SVAC2DecBitstream& bits, SVAC2DecLoopFilterParam& filter) {
    SVAC2DecBitstreamGetBits(bits, 6, filter.u8Level);
    SVAC2DecBitstreamGetBits(bits, 3, filter.u8Sharpness);
    filter.u8DeltaEnabled = bits.Flag();
    if (!filter.u8DeltaEnabled || !bits.Flag()) return;
    // A delta without its flag keeps the value of an earlier header or the default of the last
    // reset.
    for (s8& delta : filter.as8RefDelta)
        if (bits.Flag()) delta = static_cast<s8>(SVAC2DecRbSvlc(bits, 6));
    for (s8& delta : filter.as8ModeDelta)
        if (bits.Flag()) delta = static_cast<s8>(SVAC2DecRbSvlc(bits, 6));
}

void SVAC2DecReadAlfCoeff(SVAC2DecBitstream& bits, bool luma, SVAC2DecALFParam& alf) {
    alf.u8FilterCount = static_cast<u8>(luma ? bits.Bits(4) + 1 : 1);
    alf.u16Pattern = 0;
    u32 region = 0;
    for (s32 filter = 0; filter < alf.u8FilterCount; ++filter) {
        if (filter > 0) {
            // Each later filter sends its distance from the region before: 5 and then 4 set bits 5
            // and 9 of the pattern. With as many filters as regions, every region starts its own
            // and no distance is sent.
            region += alf.u8FilterCount == kAlfRegions ? 1 : bits.Bits(4);
            if (region < kAlfRegions) alf.u16Pattern |= static_cast<u16>(1 << region);
        }
        for (s8& coefficient : alf.as8Coef[filter])
            coefficient = SVAC2DecReadUvlc(bits);
    }
}

void SVAC2SetupAlfParam(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecPPS& pps) {
    // The flags of all planes come before the first plane's coefficients, hence two loops.
    for (SVAC2DecALFParam& alf : pps.atAlf)
        alf.u8Enabled = sps.u8Alf && bits.Flag();
    for (s32 plane = 0; plane < kPlanes; ++plane)
        if (pps.atAlf[plane].u8Enabled) SVAC2DecReadAlfCoeff(bits, plane == 0, pps.atAlf[plane]);
}

s8 SVAC2DecReadDeltaQ(SVAC2DecBitstream& bits) {
    // Without the flag the delta is 0, not the one of the picture before.
    return static_cast<s8>(bits.Flag() ? SVAC2DecRbSvlc(bits, 4) : 0);
}

void SVAC2DecSetupQuantization(SVAC2DecBitstream& bits, SVAC2DecPPS& pps) {
    SVAC2DecBitstreamGetBits(bits, 8, pps.u8BaseQIndex);
    pps.s8LumaDcDelta = SVAC2DecReadDeltaQ(bits);
    pps.s8ChromaDcDelta = SVAC2DecReadDeltaQ(bits);
    pps.s8ChromaAcDelta = SVAC2DecReadDeltaQ(bits);
}

void SVACDec2ClearAllSegFeatures(SVAC2DecSegmentation& segmentation) {
    std::memset(segmentation.as16FeatureData, 0, sizeof segmentation.as16FeatureData);
    std::memset(segmentation.au8FeatureMask, 0, sizeof segmentation.au8FeatureMask);
}

void SVAC2DecEenableSegFeature(SVAC2DecSegmentation& segmentation, s32 segment, SegFeature feature) {
    segmentation.au8FeatureMask[segment] |= static_cast<u8>(1 << feature);
}

void SVAC2DecSetSegData(SVAC2DecSegmentation& segmentation, s32 segment, SegFeature feature, s32 value) {
    segmentation.as16FeatureData[segment][feature] = static_cast<s16>(value);
}

void ReadSegmentFeatures(SVAC2DecBitstream& bits, SVAC2DecSegmentation& segmentation) {
    segmentation.u8Absolute = bits.Flag();
    // Features are sent as a full set: clearing first switches off whatever this header does not
    // flag.
    SVACDec2ClearAllSegFeatures(segmentation);
    for (s32 segment = 0; segment < kSegments; ++segment) {
        for (const SegFeature feature : {kSegQuantiser, kSegFilterLevel, kSegReference, kSegSkip}) {
            if (!bits.Flag()) continue;
            SVAC2DecEenableSegFeature(segmentation, segment, feature);
            // The width just holds the largest value: a maximum of 63 takes 6 bits. A maximum of 0
            // takes none, and the flag alone says it all.
            const u32 width = std::bit_width(static_cast<u32>(SVAC2DecSegFeatureDataMax(feature)));
            if (width == 0) continue;
            const s32 value =
                SVAC2DecIsSegFeatureSigned(feature) ? SVAC2DecRbSvlc(bits, width) : static_cast<s32>(bits.Bits(width));
            SVAC2DecSetSegData(segmentation, segment, feature, value);
        }
    }
}

void SVAC2DecSetSegmentation(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecSegmentation& segmentation) {
    const auto optionalProb = [&bits] { return static_cast<u8>(bits.Flag() ? bits.Bits(8) : 255); };
    segmentation.u8Enabled = sps.u8Segmentation && bits.Flag();
    segmentation.u8UpdateMap = segmentation.u8Enabled && bits.Flag();
    // The temporal flag and the probabilities are assigned only along with a new map; otherwise
    // they are left over from an earlier header.
    if (segmentation.u8UpdateMap) {
        for (u8& probability : segmentation.au8TreeProbs)
            probability = optionalProb();
        segmentation.u8TemporalUpdate = bits.Flag();
        for (u8& probability : segmentation.au8PredictionProbs)
            probability = segmentation.u8TemporalUpdate ? optionalProb() : u8{255};
    }
    // Without this flag the features of an earlier header stay in place.
    if (segmentation.u8Enabled && bits.Flag()) ReadSegmentFeatures(bits, segmentation);
}

}  // namespace

u32 SVAC2DecodePPS(SVAC2DecBitstream& bits, const SVAC2DecSPS& sps, SVAC2DecHeaderState& state) {
    SVAC2DecPPS& pps = state.tPps;
    const s32 lastNumber = pps.l32PictureNumber;
    pps.l32PictureNumber = SVAC2DecSetPocMsb(lastNumber, static_cast<s32>(bits.Bits(8)));
    if (sps.u8TemporalWord != 0) bits.Bits(3);  // the picture's layer
    pps.u8Inter = bits.Flag();
    pps.u8DeltaQ = !sps.u8Segmentation && bits.Flag();
    if (pps.u8DeltaQ) pps.u8DeltaQSize = SVAC2RbReadMdSize(bits, sps);
    if (pps.u8Inter) {
        if (const u32 error = ReadRefSet(bits, sps, state)) return error;
        pps.u8HighPrecisionMv = bits.Flag();
        if (const u32 error = SVAC2DecReadInterpFilter(bits, pps)) return error;
    } else {
        SVAC2DecSetupPastIndependence(state);
    }
    SVAC2DecSetupLoopfilter(bits, pps.tLoopFilter);
    for (u8& enable : pps.SVAC2DecSaoEnable)
        enable = sps.u8Sao && bits.Flag();
    SVAC2SetupAlfParam(bits, sps, pps);
    SVAC2DecSetupQuantization(bits, pps);
    SVAC2DecSetSegmentation(bits, sps, pps.tSegmentation);
    if (const u32 error = SVAC2DecSetupTileInfo(bits, sps, pps.tTiles)) return error;
    SVAC2DecBitstreamByteAlign(bits);

    SVAC2DecReader reader;
    const u8* const compressed = bits.BytePointer();
    // None of the reads above checks for the end of the data, so this one test covers them all.
    if (bits.Overrun() || SVAC2DecReaderInit(reader, compressed, static_cast<s32>(bits.BytesLeft()))) return kBadHeader;
    SVAC2DecReadCompressedHeader(reader, pps, state.tProbs);
    if (SVAC2ReaderHasError(reader)) return kBadHeader;
    // A key picture needs nothing before it; an inter picture follows only a sound one and must
    // not repeat its number.
    const bool follows = !pps.u8Inter || (state.bSound && pps.l32PictureNumber != lastNumber);
    // SVAC2DecSkipEnd stands first so that it runs even when follows is false. An unsound picture
    // is only marked, not reported as an error.
    state.bSound = SVAC2DecSkipEnd(reader, compressed) && follows;
    return 0;
}

}  // namespace orv::svac2dec
