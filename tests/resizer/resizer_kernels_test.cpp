// Every kernel of the resizer: what it makes, that its faster forms make the same, and that no size harms it.
#include "imagelib/source/common/img_resizer/resizer_selection.h"
#include "resizer_fixture.h"
#include "support/kernel_slots.h"

namespace orv::test {
namespace {

constexpr s32 F = VID_IMAGE_FRAME, D = VID_IMAGE_FIELD, I = VID_IMAGE_FRM_I;
constexpr s32 kLayouts[] = {VID_YUV_420,  VID_YUV_YV12, VID_YUV_NV12, VID_YUV_NV21,
                            VID_YUV_422P, VID_YUV_YUYV, VID_YUV_422};

// Null means that the record is refused or that no kernel handles it; callers treat both alike.
const resizer::ImgResizerKernel* FindKernel(const ImgResizerParam& param, bool nearest, bool roundsWeights) {
    const resizer::ImgResizerKernel* kernel = nullptr;
    if (!resizer::ImgResizerCheckParam(param)) resizer::ImgResizerSelectKernel(param, nearest, roundsWeights, kernel);
    return kernel;
}

// Runs a kernel with the given row kernels.
struct KernelRunner {
    const resizer::RowKernels* rows;

    void operator()(const resizer::ImgResizerKernel& kernel, bool roundsWeights, const ImgResizerParam& param,
                    const ImgPicture& source, const ImgPicture& destination) const {
        // Each run gets its own scratch, filled with a value other than zero, so that no run finds
        // rows left by an earlier one or the zeros of a fresh buffer.
        std::vector<u8> scratch(kScratchBytes, 0xEE);
        resizer::RunKernel({rows, scratch.data(), roundsWeights}, kernel, param,
                           resizer::SourcePicture(param, kernel, source), resizer::WrittenPicture(param, destination));
    }
};

// Draws a record that need not be valid: margins may exceed the picture and a pair of layouts may
// have no kernel. The caller draws again until FindKernel accepts one.
ImgResizerParam RandomParam(KernelRun& run) {
    // Nine of ten sizes are even numbers from 2 to 120, where row ends and leftovers of wide loops
    // matter most; the rest are large widths. All sizes are even because chroma is halved.
    const auto size = [&] { return run.Number(0, 9) ? 2 * run.Number(1, 60) : run.Pick({352, 704, 720, 2300}); };
    // Three of four margins are zero, the others 0, 4, 8 or 12. With more of them, small pictures
    // would be refused too often.
    const auto margin = [&] { return run.Number(0, 3) ? 0 : 4 * run.Number(0, 3); };
    const auto layout = [&] { return kLayouts[run.Number(0, std::size(kLayouts) - 1)]; };
    ImgResizerParam p = ResizerParam(layout(), size(), 4 * run.Number(1, 12), layout(), size(), 2 * run.Number(1, 24),
                                     run.Number(1, 3), run.Number(1, 3));
    // Independent draws would hardly ever agree in both sizes, so half of the records are made
    // equal on purpose to reach the kernels that copy. Margins added below can still make the used
    // areas differ.
    if (run.Number(0, 1)) {
        p.l32DstWidth = p.l32SrcWidth;
        p.l32DstHeight = p.l32SrcHeight;
    }
    for (s32 ImgResizerParam::*cut : {&ImgResizerParam::l32CutLineTop, &ImgResizerParam::l32CutLineBottom,
                                      &ImgResizerParam::l32CutPointLeft, &ImgResizerParam::l32CutPointRight})
        p.*cut = margin();
    for (s32 ImgResizerParam::*around :
         {&ImgResizerParam::l32OffsetLineTop, &ImgResizerParam::l32OffsetPointRight, &ImgResizerParam::l32FillLineTop,
          &ImgResizerParam::l32FillLineBottom, &ImgResizerParam::l32FillPointLeft, &ImgResizerParam::l32FillPointRight})
        p.*around = margin();
    // Three different colours, so that a margin written to the wrong component changes the bytes.
    p.l32FillY = 16;
    p.l32FillU = 100;
    p.l32FillV = 200;
    return p;
}

// Puts one fast row kernel after the other into the portable table.
template <auto... kSlots, class Body>
void CompareRows(Body body) {
    // The table for the processor that runs the test, so the forms compared depend on the machine.
    const resizer::RowKernels fastest = resizer::RowKernelsFor(VidCpuDetect());
    const auto compare = [&](const std::string& name, auto slot) {
        // The other slots stay portable, so a difference can come from the replaced slot alone and
        // is reported under its name.
        resizer::RowKernels rows = resizer::kPortableRows;
        rows.*slot = fastest.*slot;
        CompareKernels(name, KernelRunner{&resizer::kPortableRows}, KernelRunner{&rows}, VID_CPU_SSE2, body, 1000);
    };
    (compare(SlotName<kSlots>(), kSlots), ...);
}

TEST(ResizerKernels, AllProcessorLevelsMakeTheSamePictures) {
    const auto body = [](const auto& run, KernelRun& buffers) {
        // One run in six asks for nearest samples. Rounding of weights is drawn independently of
        // the processor, so both ways are compared on any machine.
        const bool nearest = buffers.Number(0, 5) == 0, roundsWeights = buffers.Number(0, 1);
        ImgResizerParam param;
        const resizer::ImgResizerKernel* kernel = nullptr;
        // Ends at the first record with a kernel. The flags stay as drawn, so a rare combination
        // is not lost by drawing them again.
        while (!kernel) {
            param = RandomParam(buffers);
            kernel = FindKernel(param, nearest, roundsWeights);
        }
        // The source has exactly its size, the destination has guard zones.
        TestPicture source(param.l32SrcYuvType, param.l32SrcWidth, param.l32SrcHeight);
        source.Noise(static_cast<u32>(buffers.Number(0, 1000)));
        u8* result = buffers.Output<u8>(PictureBytes(param.l32DstYuvType, param.l32DstWidth, param.l32DstHeight));
        const ImgPicture destination = {result, nullptr, nullptr, param.l32DstWidth, 0, 0};
        run(*kernel, roundsWeights, param, source.Memory(), destination);
    };
    using Rows = resizer::RowKernels;
    // The slots are compared in this order, each with the same body.
    CompareRows<&Rows::ScaleRow, &Rows::BlendEighths, &Rows::BlendSixtyFourths, &Rows::SplitPairs, &Rows::JoinPairs>(
        body);
}

// Sums of scaled noise. Weights are rounded on processors with SSSE3 and cut on others; encoders and stored pictures
// rely on both.
TEST(ResizerKernels, ScaledSamplesAreTheKnownOnes) {
    struct Case {
        s32 from, fromWidth, fromHeight, fromImage, to, width, height, image;
        // The two sums are equal where the flag makes no difference. Conversion of 720x24
        // VID_YUV_422 to VID_YUV_420 at equal size uses no scaling weights, and both are
        // 0xB31B7071.
        u32 rounded, cut;
    };
    for (const Case& c : {Case{VID_YUV_420, 46, 28, F, VID_YUV_420, 74, 20, F, 0x527B9792, 0x2DF7281C},
                          Case{VID_YUV_420, 46, 28, I, VID_YUV_420, 74, 20, F, 0xFCBE718D, 0x7A1B5DDC},
                          Case{VID_YUV_420, 46, 28, I, VID_YUV_420, 74, 20, I, 0x9FA59F5F, 0x96E16625},
                          Case{VID_YUV_420, 46, 28, F, VID_YUV_420, 74, 20, D, 0x13D00BD9, 0x306AAB43},
                          Case{VID_YUV_420, 46, 28, D, VID_YUV_420, 74, 20, D, 0x08254AE6, 0x20358F78},
                          Case{VID_YUV_420, 46, 28, D, VID_YUV_420, 74, 20, F, 0xDB16C928, 0x43EEA828},
                          Case{VID_YUV_420, 352, 288, F, VID_YUV_420, 720, 576, D, 0x9C5AE3DE, 0x1299B6E1},
                          Case{VID_YUV_420, 720, 24, D, VID_YUV_420, 46, 20, F, 0x7222AF9D, 0xA0429545},
                          Case{VID_YUV_420, 46, 28, F, VID_YUV_422P, 74, 20, F, 0x37165B98, 0xAEF0821E},
                          Case{VID_YUV_420, 46, 28, I, VID_YUV_422P, 74, 20, F, 0x2B17C44A, 0x15E4D5FD},
                          Case{VID_YUV_420, 46, 28, I, VID_YUV_422P, 74, 20, I, 0x0276A6E4, 0x6C7EF36C},
                          Case{VID_YUV_422P, 46, 28, F, VID_YUV_422P, 74, 20, F, 0xFB824C8F, 0xFB824C8F},
                          Case{VID_YUV_422P, 46, 28, I, VID_YUV_422P, 74, 20, F, 0xFDB11AFB, 0x4763D4FD},
                          Case{VID_YUV_422P, 46, 28, F, VID_YUV_420, 74, 20, F, 0x70D543B6, 0xD58A9B3E},
                          Case{VID_YUV_422P, 46, 28, I, VID_YUV_420, 74, 20, F, 0x3BC99713, 0x31EE94A8},
                          Case{VID_YUV_NV12, 46, 28, F, VID_YUV_NV12, 74, 20, F, 0xEDF487AC, 0xEDF487AC},
                          Case{VID_YUV_420, 46, 28, F, VID_YUV_422, 74, 20, F, 0x5C06678E, 0x71F1C2D4},
                          Case{VID_YUV_420, 74, 60, F, VID_YUV_422, 46, 20, F, 0x7A7D1BD6, 0x59A8E6B7},
                          Case{VID_YUV_420, 46, 28, D, VID_YUV_422, 74, 20, F, 0x7AB4B5D6, 0x4A89B0BF},
                          Case{VID_YUV_420, 46, 28, I, VID_YUV_422, 74, 20, I, 0x0AD4EF5B, 0xD28B3D11},
                          Case{VID_YUV_422, 46, 28, F, VID_YUV_422, 74, 20, F, 0x04B6608C, 0x540E6154},
                          Case{VID_YUV_422, 46, 28, I, VID_YUV_422, 74, 20, I, 0xFA7D771C, 0xDB5449C1},
                          Case{VID_YUV_422, 46, 28, I, VID_YUV_422, 74, 20, F, 0x5CAC72F0, 0x2F1AC114},
                          Case{VID_YUV_YUYV, 46, 28, F, VID_YUV_YUYV, 74, 20, F, 0xCED17546, 0xCED17546},
                          Case{VID_YUV_422, 46, 28, F, VID_YUV_420, 74, 20, F, 0xDF90410F, 0x02EECB63},
                          Case{VID_YUV_422, 74, 28, F, VID_YUV_420, 46, 36, F, 0xD56AE362, 0xFCDF8552},
                          Case{VID_YUV_422, 46, 28, F, VID_YUV_420, 74, 20, D, 0x733CE0B6, 0x758B9570},
                          Case{VID_YUV_422, 46, 28, I, VID_YUV_420, 74, 20, I, 0x2D517B32, 0x5F9F7FC6},
                          Case{VID_YUV_422, 46, 28, I, VID_YUV_420, 74, 20, F, 0x55FD4D68, 0xC28F7DC0},
                          Case{VID_YUV_YUYV, 46, 28, F, VID_YUV_NV12, 74, 20, F, 0xD25947B5, 0xD25947B5},
                          Case{VID_YUV_422, 720, 24, F, VID_YUV_420, 96, 20, F, 0xF7A4FC08, 0xBF7D09AA},
                          Case{VID_YUV_422, 720, 24, I, VID_YUV_420, 352, 20, D, 0x54697082, 0x045EABD5},
                          Case{VID_YUV_422, 720, 24, F, VID_YUV_420, 720, 24, F, 0xB31B7071, 0xB31B7071},
                          Case{VID_YUV_422, 720, 24, F, VID_YUV_420, 720, 24, D, 0x4402B011, 0x4402B011},
                          Case{VID_YUV_422, 720, 576, D, VID_YUV_420, 720, 576, D, 0x665F0EF8, 0x665F0EF8}}) {
        const ImgResizerParam param =
            ResizerParam(c.from, c.fromWidth, c.fromHeight, c.to, c.width, c.height, c.fromImage, c.image);
        TestPicture source(c.from, c.fromWidth, c.fromHeight);
        // The sums below belong to this seed and to the order in which Noise fills the bytes;
        // changing either invalidates the whole table.
        source.Noise(1);
        // The flag is passed on and not detected, so both columns are checked on any processor.
        for (const bool roundsWeights : {true, false}) {
            TestPicture result(c.to, c.width, c.height);
            // The kernel is looked up again for each flag, because the choice may depend on it.
            const resizer::ImgResizerKernel* kernel = FindKernel(param, false, roundsWeights);
            ASSERT_NE(nullptr, kernel);
            // Only the row kernels are taken from WorkFor; KernelRunner brings its own scratch.
            // The fastest forms must therefore give the same sums as slower ones.
            const KernelRunner run = {resizer::WorkFor(nullptr).rows};
            run(*kernel, roundsWeights, param, source.Memory(), result.Memory());
            // The sum depends on the order of bytes, so exchanged samples or planes change it as
            // well as wrong values. The multiplication is meant to wrap at 32 bits. Bytes that the
            // kernel leaves alone count as the zeros of a new picture.
            u32 sum = 2166136261;  // FNV-1a
            for (const u8 byte : result.Contents())
                sum = (sum ^ byte) * 16777619;
            // The message names layouts, widths and image types, since a sum alone does not tell
            // which case failed.
            EXPECT_EQ(roundsWeights ? c.rounded : c.cut, sum)
                << c.from << " " << c.fromWidth << " wide to " << c.to << " " << c.width << " wide, " << c.fromImage
                << " to " << c.image;
        }
    }
}

// At equal size samples only move: chroma rows are repeated or every second one is left out.
TEST(ResizerKernels, ConvertsLayoutsWithoutChangingSamples) {
    const s32 width = 50, height = 12;
    s32 pairs = 0;
    for (const s32 from : kLayouts)
        for (const s32 to : kLayouts) {
            const ImgResizerParam param = ResizerParam(from, width, height, to, width, height);
            // These two pairs pass through scaling even at equal size, so their samples need not
            // be the same. YUYV to NV12 is left out below for the same comparison.
            const bool resamples = from == to && (from == VID_YUV_YUYV || from == VID_YUV_NV12);
            // Opening a resizer tells whether the pair is supported; unsupported pairs are
            // skipped, not failed.
            if (resamples || (from == VID_YUV_YUYV && to == VID_YUV_NV12) || TestResizer(param).status) continue;
            // The count is checked at the end, because otherwise a conversion that is no longer
            // supported would be skipped without notice.
            ++pairs;
            TestPicture source(from, width, height);
            source.Noise(3);
            const TestPicture result = Resize(param, source);
            // The row is scaled by the ratio of heights. From 4:2:0 to 4:2:2, chroma has 6 and 12
            // rows, so result rows 0, 1, 2, 3 come from 0, 0, 1, 1. The other way they come from
            // 0, 2, 4, 6. Luma has the ratio 1 and stays in place.
            for (s32 c = 0; c < 3; ++c)
                for (s32 y = 0; y < result.Height(c); ++y)
                    for (s32 x = 0; x < result.Width(c); ++x)
                        ASSERT_EQ(source.At(c, x, y * source.Height(c) / result.Height(c)), result.At(c, x, y))
                            << from << " to " << to << ", component " << c << " at " << x << "," << y;
        }
    EXPECT_EQ(16, pairs);
}

// Weights that do not add up to one would shift the level, and a read outside the picture would
// bring in foreign values. Widths go from one chroma sample to the limits: 5964 is the widest
// source accepted for scaling in the parameter tests, 12288 the widest picture at all.
TEST(ResizerKernels, FlatPicturesStayFlatAtAnySize) {
    s32 converted = 0;
    for (const s32 from : kLayouts)
        for (const s32 to : kLayouts)
            for (const s32 sw : {2, 4, 6, 5964, 12288})
                for (const s32 dw : {2, 4, 6, 12288})
                    for (const s32 sh : {2, 4, 6})
                        for (const s32 dh : {2, 4, 6}) {
                            const ImgResizerParam param = ResizerParam(from, sw, sh, to, dw, dh);
                            // Many combinations have no kernel or are too wide to scale, and are
                            // passed over here.
                            if (TestResizer(param).status) continue;
                            ++converted;
                            TestPicture source(from, sw, sh), expected(to, dw, dh);
                            // The components get 77, 78 and 79, so exchanged chroma is found too.
                            const auto flat = [](s32 c, s32, s32) { return 77 + c; };
                            source.Draw(flat);
                            expected.Draw(flat);
                            // Whole buffers are compared, so a sample left at the background of 0
                            // fails as well.
                            ASSERT_EQ(expected.Contents(), Resize(param, source).Contents())
                                << from << " " << sw << "x" << sh << " to " << to << " " << dw << "x" << dh;
                        }
    // Guards against a change that makes nearly all combinations be skipped while the test still
    // passes.
    EXPECT_GT(converted, 1000);
}

TEST(ResizerKernels, ReportsSceneChangesOfStandardDefinitionInput) {
    // One instance serves all pictures, because the report depends on what came before: the first
    // picture at 96 counts as a change, the same picture again does not.
    TestResizer resizer(ResizerParam(VID_YUV_422, 720, 16, VID_YUV_420, 720, 16));
    TestPicture result(VID_YUV_420, 720, 16);
    // The order of the list matters. A rise of 14 from 96 to 110 is not reported, a rise of 35 to
    // 131 is. The fall of 30 to 101 is reported, but the rise of 30 back to 131 is not.
    for (const auto& [luma, changed] : std::initializer_list<std::pair<s32, s32>>{
             {96, 1}, {96, 0}, {110, 0}, {96, 0}, {131, 1}, {101, 1}, {131, 0}}) {
        TestPicture source(VID_YUV_422, 720, 16);
        // The copy in the capture is needed because C++17 lambdas cannot capture a structured
        // binding by name. Chroma stays constant, so only luma can cause a report.
        source.Draw([luma = luma](s32 c, s32, s32) { return c ? 128 : luma; });
        s32 flag = -1;
        EXPECT_EQ(0u, resizer.Process(source, result, &flag));
        EXPECT_EQ(changed, flag) << luma;
    }
}

}  // namespace
}  // namespace orv::test
