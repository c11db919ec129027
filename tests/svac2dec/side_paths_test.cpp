// The routines that no stream reaches.
#include <memory>
#include <random>

#include "stream_writer.h"
#include "svac2dec/include/adaptation.h"
#include "svac2dec/include/block_layer.h"
#include "svac2dec/include/whole_picture_filters.h"

namespace orv::svac2dec {
namespace {

template <class Visit>
void ForEachSample(const SVAC2DecPicPlanes& planes, Visit visit) {
    for (s32 plane = 0; plane < kPlanes; ++plane)
        for (s32 y = 0; y < planes.Height(plane); ++y)
            for (s32 x = 0; x < planes.Width(plane); ++x)
                visit(*planes.At(plane, x, y), x, y);
}

// Planes of another picture's size
struct Copy : SVAC2DecPicPlanes {
    explicit Copy(const SVAC2DecPicPlanes& picture) : SVAC2DecPicPlanes(picture) {
        for (s32 plane = 0; plane < kPlanes; ++plane) {
            aStride[plane] = AlignUp(l32Width, kMiSize) >> PlaneShift(plane);
            memory[plane].resize(static_cast<size_t>(aStride[plane] * AlignUp(l32Height, kMiSize)));
            apu8Plane[plane] = memory[plane].data();
        }
    }
    Bytes memory[kPlanes];
};

// Runs filters with the blocks of the decoded picture on gentle noise, which every edge filter changes.
Bytes Filtered(const SVAC2DecContext& context, const std::function<void()>& filters) {
    std::minstd_rand noise;
    ForEachSample(context.ptFrame->tPlanes, [&](u8& sample, s32 x, s32 y) {
        sample = static_cast<u8>(100 + (x / 8 + y / 8) % 3 * 4 + noise() % 2);
    });
    filters();
    Bytes samples;
    ForEachSample(context.ptFrame->tPlanes, [&](u8 sample, s32, s32) { samples.push_back(sample); });
    return samples;
}

TEST(Svac2SidePaths, MasksAndWholePicturesGiveWhatRowsGive) {
    const Fields fourTiles = [](BitWriter& bits) { bits.Bits(0b1110, 4); };
    for (u32 seed = 1; seed <= 12; ++seed) {
        const Sequence sequence = {.width = seed % 2 ? 536u : 280u,
                                   .height = 256 - 9 * seed,
                                   .large = seed % 2 == 1,
                                   .tiles = true,
                                   .filters = true};
        Decoder decoder;
        Bytes grey, noise;
        for (u32 tile = 0; tile < 4; ++tile) {
            grey = grey + Slice();
            noise = noise + Slice(4 * seed + tile, 30000);
        }
        ASSERT_EQ("I", decoder.Decode(sequence.Header() + Picture{.tileFields = fourTiles}.Header(sequence) + grey));
        decoder.Decode(Picture{.number = 1, .distances = {1, 1}, .tileFields = fourTiles}.Header(sequence) + noise);

        const SVAC2DecContext& context = *decoder.Insides().aptContext[0];
        const s32 units = context.tSps.SbUnits();
        const Bytes byRows = Filtered(context, [&] {
            for (s32 row = 0; row < context.tSps.SbRows(); ++row) {
                SVAC2LoopFilterRows(context, {row * units, (row + 1) * units, false});
                SVAC2DecSaoDecodeRow(context, row);
                SVAC2DecAlfDecodeProcessOneLine(context, row);
            }
        });
        const SVAC2DecPicPlanes& picture = context.ptFrame->tPlanes;
        const Copy read(picture), kept(picture);
        const auto whole = [&](bool lumaOnly) {
            return Filtered(context, [&] {
                SVAC2DecLoopFilterFromMasks(context, {0, context.l32MiRows, lumaOnly});
                SVAC2DecSaoSaveFrame(picture, {read, kept});
                SVAC2DecSaoFrameProcess(context, read);
                SVAC2DecAlfDecodeProcess(context, read);
            });
        };
        EXPECT_TRUE(byRows == whole(false)) << "seed " << seed;
        EXPECT_FALSE(byRows == whole(true)) << "seed " << seed;

        const auto offsets = [&](s32 planesUndone) {
            return Filtered(context, [&] {
                SVAC2DecSaoSaveFrame(picture, {read, kept});
                SVAC2DecSaoFrameProcess(context, read);
                for (s32 plane = 0; plane < planesUndone; ++plane)
                    SVAC2DecRestoreBufForSAO(picture, kept, plane);
            });
        };
        const Bytes untouched = Filtered(context, [] {});
        EXPECT_FALSE(untouched == offsets(0)) << "seed " << seed;
        EXPECT_TRUE(untouched == offsets(kPlanes)) << "seed " << seed;
    }
}

// Strips with wide and inner edges against the same edges filtered one by one
TEST(Svac2SidePaths, StripsPairTheirSegmentsWithoutChangingThem) {
    constexpr ptrdiff_t kPitch = 80, kOrigin = 8 * kPitch + 8;
    auto context = std::make_unique<SVAC2DecContext>();
    SVAC2DecLoopFilterFrameInit(*context);
    const SVAC2DecLoopFilterThresh* limits = context->atFilterThresh;
    const u8 levels[8] = {20, 20, 30, 9, 40, 63, 5, 25};
    const EdgeStrip upper = {0x03, 0x0C, 0x30, 0xAC, levels}, lower = {0x01, 0x16, 0x60, 0xC4, levels};
    const auto segment = [](EdgeStrip strip, s32 k) {
        for (u32* mask : {&strip.wide, &strip.eight, &strip.four, &strip.inner})
            *mask &= 1u << k;
        return strip;
    };
    Bytes before(32 * kPitch);
    std::minstd_rand noise;
    for (size_t i = 0; i < before.size(); ++i)
        before[i] = static_cast<u8>(100 + (i / 8 + i / (8 * kPitch)) % 2 * 5 + noise() % 2);

    Bytes together = before, apart = before;
    SVAC2DecFilterSelectivelyHoriz(&together[kOrigin], kPitch, limits, upper);
    SVAC2DecFilterSelectivelyVertRow2(&together[kOrigin + 8 * kPitch], kPitch, limits, upper, lower);
    for (s32 k = 0; k < 8; ++k)
        SVAC2DecFilterSelectivelyHoriz(&apart[kOrigin], kPitch, limits, segment(upper, k));
    for (s32 k = 0; k < 8; ++k) {
        SVAC2DecFilterSelectivelyVertRow2(&apart[kOrigin + 8 * kPitch], kPitch, limits, segment(upper, k), {});
        SVAC2DecFilterSelectivelyVertRow2(&apart[kOrigin + 8 * kPitch], kPitch, limits, {}, segment(lower, k));
    }
    EXPECT_EQ(apart, together);
    EXPECT_NE(before, together);

    // A flat step of 8, across the wide filter
    Bytes step(16 * 8, 100);
    std::fill(step.begin() + 8 * 8, step.end(), 108);
    SVAC2DecDspTable.SVAC2DecLPFHorizontal16(&step[8 * 8], 8, limits[30], 1);
    EXPECT_EQ((Bytes{100, 101, 102, 104, 105, 107, 107, 108}),
              (Bytes{step[32], step[40], step[48], step[56], step[64], step[72], step[80], step[88]}));
}

// A ramp in a reference of another size comes out with its slope scaled.
TEST(Svac2SidePaths, PredictsFromScaledReferences) {
    const auto decodeKey = [](Decoder& decoder, const Sequence& sequence) -> SVAC2DecContext& {
        EXPECT_EQ("I", decoder.Decode(sequence.Header() + Picture{}.Header(sequence) + Slice()));
        return *decoder.Insides().aptContext[0];
    };
    for (const u32 refSide : {128u, 96u, 32u}) {
        Decoder current, other;
        SVAC2DecContext& context = decodeKey(current, {});  // its last block is the whole picture
        SVAC2DecDpbFrame& reference = *decodeKey(other, {.width = refSide, .height = refSide}).ptFrame;
        ForEachSample(reference.tPlanes, [](u8& sample, s32 x, s32 y) { sample = static_cast<u8>(x + y); });
        const s32 side = static_cast<s32>(refSide);
        context.atRef[0] = {&reference, SVAC2DecSetupScaleFactorsForFrame(side, side, 64, 64)};
        context.tBlock.ptInfo->tMotion = {{{16, 32}, {}}, {1, kNoRef}};  // 2 down, 4 right
        SVAC2DecBuildInterPredictorsMB(context);
        for (s32 y = 4; y < 52; ++y)
            for (s32 x = 4; x < 52; ++x)
                ASSERT_NEAR((x + 4 + y + 2) * side / 64.0, *context.ptFrame->tPlanes.At(0, x, y), 0.75)
                    << x << ", " << y;
    }
    EXPECT_TRUE(SVAC2DecIsValidScale(SVAC2DecSetupScaleFactorsForFrame(128, 4, 64, 64)));
    EXPECT_FALSE(SVAC2DecIsValidScale(SVAC2DecSetupScaleFactorsForFrame(129, 64, 64, 64)));
    EXPECT_FALSE(SVAC2DecIsValidScale(SVAC2DecSetupScaleFactorsForFrame(64, 3, 64, 64)));
}

TEST(Svac2SidePaths, RoundsMeanVectorsAwayFromZero) {
    SVAC2DecModeInfo info = {};
    info.atSubMv[1][0] = {-3, 6};
    EXPECT_TRUE((MotionVector{-2, 3} == SVAC2DecModeInfoMVPredQ2(info, 0, 1, 3)));
    EXPECT_TRUE((MotionVector{-1, 2} == SVAC2DecModenfoMVPredQ4(info, 0)));
}

TEST(Svac2SidePaths, AdaptsProbabilitiesToCounts) {
    SVAC2DecProbContext saved = {};
    SVAC2DecDefaultCoefProbsTmp(saved);
    SVAC2DecInitModeProbs(saved);
    SVAC2DecInitMvProbsTmp(saved);
    SVAC2DecPPS pps = {};
    pps.u8Inter = 1;
    SVAC2DecFrameCounts counts = {};
    const auto adapted = [&] {
        SVAC2DecProbContext probs = saved;
        SVAC2DecAdaptProbs(pps, saved, counts, probs);
        return probs;
    };
    const SVAC2DecProbContext unmoved = adapted();
    EXPECT_EQ(0, std::memcmp(&saved, &unmoved, sizeof saved));

    counts.au32Skip[1][0] = 5;
    counts.au32Partition[0][kPartitionSplit] = 100;
    counts.au32SingleRef[0][2][0] = counts.atMvComponent[0].au32Hp[0] = 100;
    counts.atCoef[0][0][0][0][0] = {.u32Zero = 0, .u32One = 15, .u32Larger = 15, .u32End = 0, .u32EndAsked = 0};
    const SVAC2DecProbContext probs = adapted();
    EXPECT_EQ(144, probs.au8Skip[1]);  // an eighth of the way from 128 to 255
    EXPECT_EQ((Bytes{100, 62, 71}), Bytes(probs.au8Partition[0], probs.au8Partition[0] + 3));  // half way to 1
    EXPECT_EQ((Bytes{195, 15, 156}), Bytes(probs.au8Coef[0][0][0][0][0], probs.au8Coef[0][0][0][0][0] + 3));
    EXPECT_EQ(saved.au8SingleRef[0][2], probs.au8SingleRef[0][2]);
    EXPECT_EQ(128, probs.tMv.atComponent[0].u8Hp);
    pps.u8HighPrecisionMv = 1;
    EXPECT_EQ(192, adapted().tMv.atComponent[0].u8Hp);

    // Key pictures adapt the coefficients alone, and more slowly.
    pps.u8Inter = 0;
    EXPECT_EQ(128, adapted().au8Skip[1]);
    EXPECT_EQ(159, adapted().au8Coef[0][0][0][0][0][2]);

    // Transform sizes only on request: ten each of 8x8 and 32x32, where all four are allowed
    counts.tTx.au32Tx32[0][kTx8x8] = counts.tTx.au32Tx32[0][kTx32x32] = 10;
    TxProbs sizes = saved.tTx;
    SVAC2DecAdaptTxProbs(saved.tTx, counts.tTx, sizes);
    EXPECT_EQ((Bytes{2, 132, 28}), Bytes(sizes.au8Tx32[0], sizes.au8Tx32[0] + 3));
}

TEST(Svac2SidePaths, SavesProbabilitiesAsTheRulesSay) {
    const auto withSkip = [](u8 probability) {
        SVAC2DecProbContext probs = {};
        probs.au8Skip[0] = probability;
        return probs;
    };
    SavedContexts saved = {};
    const auto savedSkips = [&saved] {
        Bytes skips;
        for (const SVAC2DecProbContext& probs : saved.atContext)
            skips.push_back(probs.au8Skip[0]);
        return skips;
    };
    SVAC2DecPPS pps = {};
    SVAC2DecResetSavedContexts(pps, {}, withSkip(128), saved);
    pps.u8Inter = 1;
    SVAC2DecResetSavedContexts(pps, {}, withSkip(1), saved);
    saved.l32Index = 2;
    SVAC2DecResetSavedContexts(pps, {.eReset = ContextReset::kInUse}, withSkip(2), saved);
    EXPECT_EQ((Bytes{128, 128, 2, 128}), savedSkips());

    SVAC2DecFrameCounts counts = {};
    counts.au32Skip[0][0] = 5;
    // The rules, whether the picture is corrupted, and the first saved probability behind a picture that had 50
    const std::tuple<ContextRules, bool, s32> cases[] = {
        {{}, false, 50},
        {{.bFrameParallel = false}, false, 144},
        {{.bFrameParallel = false}, true, 50},
        {{.bErrorResilient = true, .bFrameParallel = false}, false, 50},
        {{.bFrameParallel = false, .bRefresh = false}, false, 128}};
    for (const auto& [rules, corrupted, expected] : cases) {
        SVAC2DecResetSavedContexts(pps, {.eReset = ContextReset::kAll}, withSkip(128), saved);
        SVAC2DecProbContext probs = withSkip(50);
        SVAC2DecFinishProbs(pps, rules, corrupted, counts, probs, saved);
        EXPECT_EQ(expected, savedSkips()[0]);
    }
}

TEST(Svac2SidePaths, TakesALowerLayerIntoThePool) {
    const Sequence sequence = {.width = 37, .height = 21, .svcRatio = 0};
    Decoder decoder;
    SVAC2DecMTDecoder& insides = decoder.Insides();
    ASSERT_EQ("I", decoder.Decode(sequence.Header() + Picture{}.Header(sequence) + Slice()));
    const Copy lower(insides.aptContext[0]->ptFrame->tPlanes);
    ForEachSample(lower, [](u8& sample, s32 x, s32 y) { sample = static_cast<u8>(x + 3 * y); });
    const auto copyBehind = [&](u32 number) {
        EXPECT_EQ("P", decoder.Decode(Picture{.number = number, .distances = {1, 1}}.Header(sequence) + Slice()));
        return SVAC2DecCopyInterLayerPicture(insides.tDpb, insides.tSps, insides.tHeaders.tPps, lower);
    };
    EXPECT_FALSE(copyBehind(1));  // the frame has no memory yet
    ASSERT_TRUE(copyBehind(2));
    ForEachSample(insides.tDpb.atFrame[kInterLayerFrame].tPlanes,
                  [](u8 sample, s32 x, s32 y) { EXPECT_EQ(x + 3 * y, sample); });
}

TEST(Svac2SidePaths, AddsLosslessResiduals) {
    const auto residual = [](std::vector<s16> coefs, s32 eob) {
        coefs.resize(16);
        Bytes samples(16, 10);
        SVAC2DecIWht4x4Add(coefs.data(), samples.data(), 4, eob);
        return samples;
    };
    EXPECT_EQ(Bytes{11} + Bytes(15, 10), residual({4, 400}, 1));
    EXPECT_EQ(Bytes(4, 13) + Bytes(12, 12), residual({40}, 16));
    const Bytes row = {12, 12, 8, 8};
    EXPECT_EQ(row + row + row + row, residual({0, 32}, 16));
}

TEST(Svac2SidePaths, DequantisesWholeBlocks) {
    alignas(16) s16 coefs[32 * 32] = {-7, 3};
    coefs[1023] = -1;
    SVAC2DecDequantBlock(coefs, kTx32x32, {40, 53});
    EXPECT_EQ(std::tuple(-140, 79, -26), std::tuple(coefs[0], coefs[1], coefs[1023]));
    for (const auto& [qIndex, number] : {std::pair(0, 0), {4, 1}, {244, 61}, {245, 62}, {250, 63}, {300, 63}})
        EXPECT_EQ(number, SVAC2DecQindextoQuantizer(qIndex));
}

TEST(Svac2SidePaths, ReaderKnowsHowFarItHasCome) {
    const Bytes zeros(20);
    SVAC2DecReader reader;
    EXPECT_FALSE(SVAC2DecReaderInit(reader, zeros.data(), 20));
    SVAC2DecReadLiteral(reader, 20);
    EXPECT_EQ(4, SVAC2DecReaderFindEnd(reader) - zeros.data());  // it looks 8 bits ahead
    for (s32 bits = 20; bits < 20 * 8 + kMaxOverrunBits; ++bits)
        SVAC2DecReadBit(reader);
    EXPECT_FALSE(SVAC2ReaderHasError(reader));
    EXPECT_EQ(kBadCode, SVAC2DecReadBoolUvlc(reader));  // zeros for ever
    EXPECT_TRUE(SVAC2ReaderHasError(reader));
}

TEST(Svac2SidePaths, PassesOverTheEndOfATile) {
    // Behind four bytes of which the last is partly used: the rest of that, another byte, and a zero that pads
    for (const auto& [last, end] : {std::pair<u8, s32>(0xA5, 5), {0xC5, 6}}) {
        const Bytes data = {0x12, 0x34, 0x56, 0x78, last, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
        for (const s32 left : {0, 4, 6}) {
            SVAC2DecReader reader;
            SVAC2DecReaderInit(reader, data.data(), end + left);
            SVAC2DecReadLiteral(reader, 20);
            EXPECT_EQ(left <= 4, SVAC2DecSkipEnd(reader, data.data())) << left << " bytes more than should be left";
            EXPECT_EQ(end, SVAC2DecReaderFindEnd(reader) - data.data());
        }
    }
}

}  // namespace
}  // namespace orv::svac2dec
