// Every faster form of a kernel against its portable one.
#include "h264dec/include/kernels.h"
#include "h264dec/source/common/residual.h"
#include "support/kernel_calls.h"
#include "support/kernel_slots.h"

namespace orv::h264dec {
namespace {

using test::KernelRun;
using H264DecKernels = test::KernelSlots<H264DecKernelsFor>;

// Samples with room for everything that interpolation reads around a block. Some hold the extremes of the filter's
// centre samples.
const u8* Reference(KernelRun& run, s32 stride) {
    // Signs of the six-tap luma filter 1, -5, 20, 20, -5, 1. The pattern repeats every 6 lines and
    // columns, so 255 under one sign and 0 under the other drives the two-dimensional sum to an
    // extreme.
    constexpr bool kPositiveTap[6] = {true, false, true, true, false, true};
    constexpr s32 kLines = 24;
    u8* const samples = run.Input<u8>(static_cast<size_t>(kLines * stride));
    if (const s32 high = run.Pick({0, 0, 0, 1, 2}))
        for (s32 i = 0; i < kLines * stride; ++i)
            samples[i] = kPositiveTap[i / stride % 6] == (kPositiveTap[i % stride % 6] == (high == 1)) ? 255 : 0;
    return samples + 2 * stride + 8;
}

template <s32 kWidth>
constexpr auto kLuma = [](auto kernel, KernelRun& run) {
    const s32 stride = run.Pick({40, 48, 64}), dstStride = run.Pick({16, 24, 64});
    // Width 4 gets heights 4 and 8, width 8 gets 4, 8 and 16, width 16 gets 8 and 16. A value that
    // stands twice is just picked more often.
    const s32 height = run.Pick({kWidth, kWidth == 16 ? 8 : 2 * kWidth, kWidth == 8 ? 4 : kWidth});
    const u8* const src = Reference(run, stride);
    // From -1 to 2 the low two bits take each value once (-1 gives 3), so the 16 calls cover all
    // quarter-sample positions. Each call writes to a block of its own.
    for (s16 y = -1; y < 3; ++y)
        for (s16 x = -1; x < 3; ++x)
            kernel(run.Output<u8>(16 * 64), dstStride, src, stride, H264DecMv{x, y}, height);
};

constexpr auto kChroma = [](auto kernel, KernelRun& run) {
    const s32 stride = run.Pick({40, 48, 64});
    // These 19 values hold each remainder of 8 at least twice (-9 gives 7), so all eighth-sample
    // fractions can come up, with vectors of both signs.
    const H264DecMv mv = {static_cast<s16>(run.Number(-9, 9)), static_cast<s16>(run.Number(-9, 9))};
    const u8* const src = Reference(run, stride);
    kernel(run.Output<u8>(8 * 64), run.Pick({8, 24, 64}), src, stride, mv, run.Pick({2, 4, 8}));
};

constexpr auto kChromaUV = [](auto kernel, KernelRun& run) {
    const s32 stride = run.Pick({40, 48, 64});
    const H264DecMv mv = {static_cast<s16>(run.Number(-9, 9)), static_cast<s16>(run.Number(-9, 9))};
    // The planes share stride, vector and height but draw their samples separately, so a kernel
    // that mixes them up gives other output.
    const u8 *const u = Reference(run, stride), *const v = Reference(run, stride);
    u8 *const dstU = run.Output<u8>(8 * 64), *const dstV = run.Output<u8>(8 * 64);
    kernel(dstU, dstV, run.Pick({8, 24, 64}), u, v, stride, mv, run.Pick({2, 4, 8}));
};

constexpr auto kAverage = [](auto kernel, KernelRun& run) {
    // The same call serves blocks of 4, 8 and 16, so the buffers are sized for 16 lines at the
    // largest stride.
    const u8 *const a = run.Input<u8>(16 * 64), *const b = run.Input<u8>(16 * 64);
    kernel(a, run.Pick({16, 64}), b, run.Pick({16, 24}), run.Output<u8>(16 * 64), run.Pick({16, 64}),
           run.Pick({4, 8, 16}));
};

constexpr auto kWeigh = [](auto kernel, KernelRun& run) {
    const s32 width = run.Pick({2, 4, 8, 16});
    kernel(run.Output<u8>(16 * 64), run.Pick({16, 64}), width, run.Pick({width, width / 2}), run.Number(-128, 127),
           run.Number(-128, 127), run.Number(0, 7));
};

constexpr auto kWeighTwo = [](auto kernel, KernelRun& run) {
    const s32 width = run.Pick({2, 4, 8, 16});
    const u8* const other = run.Input<u8>(16 * 16);
    // The last number runs from 1 to 8 where kWeigh has 0 to 7, because the sum of two weighted
    // predictions is shifted one bit further. The first pair reaches 128, which a signed byte
    // could not hold.
    kernel(run.Output<u8>(16 * 64), run.Pick({16, 64}), other, run.Pick({8, 16}), run.Pick({width, width / 2}), width,
           run.Number(-128, 128), run.Number(-128, 128), run.Number(-128, 127), run.Number(1, 8));
};

constexpr auto kTwoLine = [](auto kernel, KernelRun& run) {
    kernel(Reference(run, 48), 48, run.Output<u8>(16 * 64), run.Pick({16, 64}));
};

// What an intra macroblock finds when it comes next.
constexpr auto kSaveNeighbour = [](auto kernel, KernelRun& run) {
    auto context = std::make_unique<H264DecSliceContext>();
    H264DecReconState& recon = context->tRecon;
    context->tPic.l32YStride = 48;
    context->tPic.l32UVStride = 24;
    context->u16MbX = static_cast<u16>(run.Pick({0, 1}));
    // The macroblock and the lines above it are outputs too, so that whatever the kernel writes
    // there takes part in the comparison.
    recon.pu8MbY = run.Output<u8>(16 * 48);
    recon.pu8MbU = run.Output<u8>(8 * 24);
    recon.pu8MbV = run.Output<u8>(8 * 24);
    recon.pu8TopY = run.Output<u8>(48);
    recon.pu8TopU = run.Output<u8>(24);
    recon.pu8TopV = run.Output<u8>(24);
    kernel(*context, kMbIntra4x4);
    // These results end up inside the context, which the run does not know. Only what is copied to
    // an output gets compared.
    const auto keep = [&](const u8* samples, size_t count) { std::memcpy(run.Output<u8>(count), samples, count); };
    keep(recon.au8LeftY, 16);
    keep(recon.au8LeftU, 8);
    keep(recon.au8LeftV, 8);
    const u8 corners[3] = {recon.u8CornerY, recon.u8CornerU, recon.u8CornerV};
    keep(corners, 3);
};

// Any coefficients: damaged streams must look the same on all processors.
constexpr auto kResidual = [](auto kernel, KernelRun& run) {
    // All zeros is a case of its own, since random values would hardly ever produce it. The 64
    // coefficients are enough for one 8x8 block or four 4x4 blocks.
    const s16* const coeff = run.Pick({0, 1}) ? run.Input<s16>(64, -2000, 2000, 16) : run.Input<s16>(64, 0, 0, 16);
    kernel(coeff, run.Output<u8>(8 * 64), run.Pick({8, 48, 64}));
};

template <s32 kModes>
constexpr auto kIntra = [](auto kernel, KernelRun& run) {
    const u8 *const top = run.Input<u8>(16), *const left = run.Input<u8>(16);
    const u8 corner = static_cast<u8>(run.Number(0, 255));
    // kModes is the last mode, not their number: kIntra<14> makes 15 calls, all with the same
    // neighbours.
    for (s32 mode = 0; mode <= kModes; ++mode)
        kernel(mode, run.Output<u8>(16 * 48), 48, top, left, corner);
};

constexpr auto kIntra8x8 = [](auto kernel, KernelRun& run) {
    // Drawn once, so all modes of a run see the same flags. The wrapper below appends them to the
    // arguments of kIntra, which knows nothing of them.
    const s32 flags = run.Pick({0, kNbTopRight, kNbTopLeft, kNbTopRight | kNbTopLeft});
    kIntra<14>([&](auto... arguments) { kernel(arguments..., flags); }, run);
};

// A whole macroblock of a picture with its neighbours' samples, and strengths as they occur: 4 fills an outer edge.
constexpr auto kDeblock = [](auto kernel, KernelRun& run) {
    auto context = std::make_unique<H264DecSliceContext>();
    auto mb = std::make_unique<H264DecMBInfo>();
    context->ptMBInfo = mb.get();
    context->tPic.l32YStride = 48;
    context->tPic.l32UVStride = 32;
    context->tPic.l32DeblockChroma = run.Pick({1, 1, 0});
    context->tSlice.s8FilterOffsetA = static_cast<s8>(run.Number(-12, 12));
    context->tSlice.s8FilterOffsetB = static_cast<s8>(run.Number(-12, 12));
    // Samples lie within spread of base, cut to 0 and 255: base 250 with spread 20 gives 230 to
    // 255.
    const s32 base = run.Number(0, 255), spread = run.Pick({2, 6, 20, 255});  // smooth areas are filtered most
    const auto plane = [&](s32 stride, s32 lines) {
        return run.Output<u8>(static_cast<size_t>(stride * lines), std::max(0, base - spread),
                              std::min(255, base + spread), 16);
    };
    // The macroblock starts behind 4 lines and 16 columns of its neighbours, in chroma behind 2
    // lines and 8 columns. Filtering the top edge reads 4 luma and 2 chroma lines above it, so
    // fewer would leave the buffer.
    context->tRecon.pu8MbY = plane(48, 20) + 4 * 48 + 16;
    context->tRecon.pu8MbU = plane(32, 10) + 2 * 32 + 8;
    context->tRecon.pu8MbV = plane(32, 10) + 2 * 32 + 8;
    for (u8* strengths : {mb->au8BsHor, mb->au8BsVer}) {
        for (s32 i = 0; i < 16; ++i)
            strengths[i] = static_cast<u8>(run.Pick({0, 1, 2, 3}));
        // A negative pick keeps the mixed strengths. Otherwise the whole edge gets one value, and
        // the mask keeps 4 away from inner edges: 4 stays 4 on edge 0 but becomes 0 on edges 1 to
        // 3.
        for (s32 edge = 0; edge < 4; ++edge)
            if (const s32 all = run.Pick({-1, -1, 0, 3, 4}); all >= 0)
                std::memset(strengths + 4 * edge, edge ? all & 3 : all, 4);
    }
    // With the offsets of -12 to 12 the sums run from -2 to 63, past both ends of the filter
    // tables' range of 0 to 51, so clamping is exercised as well.
    for (u8* qp : {&mb->u8QpY, &mb->u8QpCb, &mb->u8QpCr, &mb->u8QpAvgTop, &mb->u8QpAvgLeft, &mb->u8QpcAvgTopCb,
                   &mb->u8QpcAvgTopCr, &mb->u8QpcAvgLeftCb, &mb->u8QpcAvgLeftCr})
        *qp = static_cast<u8>(run.Number(10, 51));
    kernel(*context);
};

// Motion of a macroblock in quadrants or smaller blocks, from few vectors and pictures so that many are alike.
void MakeMotion(KernelRun& run, H264DecMbMotion& motion, bool lists, bool split) {
    for (s32 quadrant = 0; quadrant < 4; ++quadrant) {
        const s32 used = lists ? run.Pick({1, 2, 3}) : 1;  // bit 0 list 0, bit 1 list 1
        // Drawn per quadrant, as its four blocks share their pictures. Both lists can name the
        // same picture, and a used entry is never 0, which marks an unused list below.
        const u64 pictures[2] = {static_cast<u64>(run.Pick({1, 1, 2})) << 33, static_cast<u64>(run.Pick({1, 2, 2}))
                                                                                  << 33};
        for (s32 block = 4 * quadrant; block < 4 * quadrant + 4; ++block) {
            for (s32 list = 0; list < 2; ++list) {
                // Without split, the three later blocks of a quadrant copy the first one's vector.
                // Reading block - 1 stays within the quadrant, because its first block never
                // copies.
                const bool first = block % 4 == 0 || split;
                H264DecMv* const mvs = list ? motion.atMvL1 : motion.atMvL0;
                // Two such vectors differ by up to 65535, which does not fit 16 bits, so a kernel
                // that subtracts with wraparound is found out.
                const s32 far = run.Pick({0, 0, 0, 32767, -32768});
                const H264DecMv mv = {static_cast<s16>(far ? far : run.Number(-4, 4)),
                                      static_cast<s16>(run.Number(-2, 2))};
                const bool on = used >> list & 1;
                mvs[block] = !on ? H264DecMv{} : first ? mv : mvs[block - 1];
                (list ? motion.au64RefPicL1 : motion.au64RefPicL0)[quadrant] = on ? pictures[list] : 0;
            }
        }
    }
}

template <u8 kSliceType>
constexpr auto kStrength = [](auto kernel, KernelRun& run) {
    auto context = std::make_unique<H264DecSliceContext>();
    auto mb = std::make_unique<H264DecMBInfo>();
    H264DecMbNbInfo neighbours[3] = {};  // left, top, current
    // Two by two macroblocks, matching the store pitch of 2 below: the current one is entry 3,
    // with its left neighbour at 2 and its top neighbour at 1.
    std::vector<H264DecMbMotion> motion(4);
    context->ptMBInfo = mb.get();
    context->ptLeftMbNb = &neighbours[0];
    context->ptTopMbNb = &neighbours[1];
    context->ptCurMbNb = &neighbours[2];
    context->u16MbX = static_cast<u16>(run.Pick({0, 1, 1, 1}));
    context->u16MbY = static_cast<u16>(run.Pick({0, 1, 1, 1}));
    context->tPic.l32MotionStorePitch = 2;
    // Field pictures have a rule of their own: the horizontal outer edges of intra macroblocks get
    // strength 3 instead of 4.
    context->tPic.l32CurPicStruct = static_cast<u8>(run.Pick({kFrame, kFrame, kTopField}));
    context->tSlice.u8SliceType = kSliceType;
    // 2 filters within the slice only, so the slice numbers drawn below decide about the outer
    // edges.
    context->tSlice.u8DisableDeblock = static_cast<u8>(run.Pick({0, 0, 2}));
    // The two exclude each other: whole gives all 16 blocks the motion of block 0, split lets each
    // differ.
    const bool split = run.Pick({0, 0, 1}), whole = !split && run.Pick({0, 1});
    for (H264DecMbMotion& each : motion)
        MakeMotion(run, each, kSliceType == kSliceB, split);
    if (whole) {
        H264DecMbMotion& current = motion[3];
        std::fill_n(current.atMvL0, 16, current.atMvL0[0]);
        std::fill_n(current.atMvL1, 16, current.atMvL1[0]);
        std::fill_n(current.au64RefPicL0, 4, current.au64RefPicL0[0]);
        std::fill_n(current.au64RefPicL1, 4, current.au64RefPicL1[0]);
    }
    for (H264DecMbNbInfo& each : neighbours) {
        each.s8MbType = static_cast<s8>(run.Pick({kMb16x8, kMb16x8, kMb16x8, kMbIntra16x16}));
        each.u16SliceNum = static_cast<u16>(run.Pick({0, 0, 0, 1}));
        each.u8Transform8x8Flag = static_cast<u8>(run.Pick({0, 1}));
        each.u8Cbp = static_cast<u8>(run.Number(0, 15));
        each.u8QpY = each.u8QpCb = each.u8QpCr = static_cast<u8>(run.Number(0, 51));
        for (s32 i = 0; i < 4; ++i)
            for (H264DecMbEdge* edge : {&each.tBottom, &each.tRight})
                edge->au8EdgeNnz[i] = static_cast<u8>(run.Pick({0, 0, 1, 16}));
    }
    mb->ptMotion = &motion[3];
    // The macroblock and neighbours[2] describe the same thing, so type and transform flag must
    // agree whichever a kernel reads. The type must also fit the motion made above: 16x16 only if
    // whole.
    mb->s8MbType =
        IsIntra(neighbours[2].s8MbType) ? neighbours[2].s8MbType : static_cast<s8>(whole ? kMb16x16L0 : kMb8x8);
    mb->u8Transform8x8Flag = neighbours[2].u8Transform8x8Flag;
    mb->u8Split4x4 = split ? 15 : 0;
    mb->u16LumaCodedFlags = static_cast<u16>(run.Pick({0, 0, 1}) * run.Number(0, 0xFFFF));
    const auto inSlice = [&](s32 i) { return neighbours[i].u16SliceNum == neighbours[2].u16SliceNum; };
    // A neighbour needs both a place in the picture and the same slice. At column 1 with another
    // slice number, the left one exists but does not count as available.
    context->u8MbAvail = (context->u16MbX && inSlice(0) ? kNbLeft : 0) | (context->u16MbY && inSlice(1) ? kNbTop : 0);
    kernel(*context);
    const auto unfiltered = [](const u8* edge) { return std::count(edge, edge + 4, 0) == 4; };
    // Without strength on an outer edge its averages have no effect, and kernels may differ in
    // whether they write them. Zeroing keeps that from counting as a difference.
    if (unfiltered(mb->au8BsVer)) mb->u8QpAvgLeft = mb->u8QpcAvgLeftCb = mb->u8QpcAvgLeftCr = 0;
    if (unfiltered(mb->au8BsHor)) mb->u8QpAvgTop = mb->u8QpcAvgTopCb = mb->u8QpcAvgTopCr = 0;
    // Compares all bytes from the strengths up to s8MbType, so the order of fields in
    // H264DecMBInfo matters: a result moved behind s8MbType would no longer be checked.
    const size_t count = offsetof(H264DecMBInfo, s8MbType) - offsetof(H264DecMBInfo, au8BsHor);
    std::memcpy(run.Output<u8>(count), mb->au8BsHor, count);
};

// What the decoder does with these values in place of the table's kernel
void PlacedLumaDC(s16* dc, s32 scale, s32 qpDiv6) {
    const u16 scales[] = {static_cast<u16>(scale)};
    s16 coeff[256];
    PlaceLumaDC(dc, {scales, static_cast<u32>(qpDiv6)}, coeff);
    // Takes the first coefficient of each 4x4 block back into raster order. Blocks are stored
    // quadrant by quadrant, 16 coefficients each: x = 2, y = 1 is block 4 + 2 = 6, read from
    // coeff[96]. The other coefficients are not looked at.
    for (s32 y = 0; y < 4; ++y)
        for (s32 x = 0; x < 4; ++x)
            dc[4 * y + x] = coeff[16 * (8 * (y / 2) + 4 * (x / 2) + 2 * (y % 2) + x % 2)];
}

TEST_F(H264DecKernels, Prediction) {
    Compare<&Table::H264DecMcLuma4x4>(kLuma<4>);
    Compare<&Table::H264DecMcLuma8x8>(kLuma<8>);
    Compare<&Table::H264DecMcLuma16x16>(kLuma<16>);
    Compare<&Table::H264DecInterpTwoLine16x16>(kTwoLine);
    Compare<&Table::H264DecMcChroma4x4, &Table::H264DecMcChroma8x8>(kChroma);
    Compare<&Table::H264DecMcChromaUV4x4, &Table::H264DecMcChromaUV8x8>(kChromaUV);
    Compare<&Table::H264DecPixAvg4x4, &Table::H264DecPixAvg8x8, &Table::H264DecPixAvg16x16>(kAverage);
    Compare<&Table::H264DecWeightedPred>(kWeigh, 2000);
    Compare<&Table::H264DecWeightedBiPred>(kWeighTwo, 2000);
    Compare<&Table::H264DecIntraPred4x4>(kIntra<14>);
    Compare<&Table::H264DecIntraPred8x8>(kIntra8x8);
    Compare<&Table::H264DecIntraPred16x16, &Table::H264DecIntraPredChroma>(kIntra<7>);
}

TEST_F(H264DecKernels, ResidualAndWhatFollows) {
    Compare<&Table::H264DecAddiDCT8x8, &Table::H264DecAddiDCT4x4, &Table::H264DecAddiDCT4x4Quad>(kResidual);
    Compare<&Table::H264DecSaveMBNeighbour>(kSaveNeighbour);
    Compare<&Table::H264DecGetStrengthP>(kStrength<kSliceP>, 3000);
    Compare<&Table::H264DecGetStrengthB>(kStrength<kSliceB>, 3000);
    Compare<&Table::H264DecDeblockMB>(kDeblock, 3000);
    Compare<&Table::H264DecCopyPicture420>(test::kCopyPicture);
    test::CompareKernels("luma DC", PlacedLumaDC, H264DecKernelsFor(0).H264DecLumaDCIHadamard4x4, VID_CPU_DETECTED,
                         [](auto kernel, KernelRun& run) {
                             // 8 is the largest quotient that can occur, from the highest QP: 51 /
                             // 6.
                             kernel(run.Output<s16>(16, -2000, 2000), run.Number(1, 500), run.Number(0, 8));
                         });
}

}  // namespace
}  // namespace orv::h264dec
