#include "runtime/include/dec_deinterlace.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "runtime/source/c/dec_deinterlace_lines.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

struct Form {
    const char* name;
    DecDeinterlaceKernel* kernel;
    bool keepsLastBottomLine;
};

const Form kForms[] = {
    {"median", DecDeinterlaceMedian_c, false},
    {"median sse2", DecDeinterlaceMedian_sse2, true},
    {"line double", DecDeinterlaceLineDouble_c, false},
    {"motion adaptive", DecDeinterlaceMotionAdaptive_c, true},
    {"motion adaptive sse2", DecDeinterlaceMotionAdaptive_sse2, true},
    {"motion edge", DecDeinterlaceMotionEdge_c, true},
    {"motion edge sse2", DecDeinterlaceMotionEdge_sse2, true},
};

// Deinterlaces planes of interleaved lines, one after the other, in buffers of exactly the documented sizes.
class Deinterlacer {
 public:
    Deinterlacer(const Form& form, s32 width, s32 height)
        : form_(form),
          width_(width),
          height_(height),
          work_(DecDeinterlaceWorkBytes(width)),
          history_(DecDeinterlaceHistoryBytes(width, height)) {}

    std::vector<u8> operator()(const std::vector<u8>& in) {
        std::vector<u8> out(in.size());
        form_.kernel({in.data(), in.data() + width_, 2 * width_, out.data(), out.data() + width_, 2 * width_, width_,
                      height_, work_.data(), history_.data()});
        return out;
    }

 private:
    const Form& form_;
    s32 width_, height_;
    std::vector<u8> work_, history_;
};

TEST(DecDeinterlace, FlatPlanesOfAnySizeStayFlatAndTheLastLinesFollowTheForm) {
    for (const Form& form : kForms) {
        for (const auto& [width, height] : {std::pair{1, 1}, {1, 2}, {2, 3}, {8, 4}, {17, 7}, {48, 16}, {360, 6}}) {
            SCOPED_TRACE(testing::Message() << form.name << " " << width << "x" << height);
            const std::vector<u8> flat(static_cast<size_t>(width * height), 77);
            Deinterlacer deinterlace(form, width, height);
            for (s32 picture = 0; picture < 3; ++picture)
                ASSERT_EQ(flat, deinterlace(flat));
            if (height % 2) continue;
            std::vector<u8> in = flat;
            std::fill(in.end() - width, in.end(), u8{200});
            EXPECT_EQ(form.keepsLastBottomLine ? 200 : 77, deinterlace(in).back());
        }
    }
}

// Slanted waves that move sideways; the two fields of a picture show them half a picture's time apart.
constexpr s32 kWidth = 176, kHeight = 96;

std::vector<u8> Scene(double topTime, double bottomTime) {
    std::vector<u8> plane;
    for (s32 y = 0; y < kHeight; ++y)
        for (s32 x = 0; x < kWidth; ++x)
            plane.push_back(
                static_cast<u8>(128 + 100 * std::sin((x + y * 0.7 - 6 * (y % 2 ? bottomTime : topTime)) * 0.25) + 0.5));
    return plane;
}

double MeanSquareError(const std::vector<u8>& a, const std::vector<u8>& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum / static_cast<double>(a.size());
}

TEST(DecDeinterlace, TakesOutCombingAndKeepsStillPicturesSharp) {
    constexpr double kLineDoublingLoss = 77;
    for (const Form& form : kForms) {
        SCOPED_TRACE(form.name);
        Deinterlacer moving(form, kWidth, kHeight), still(form, kWidth, kHeight);
        const bool readsBothFields = form.kernel != DecDeinterlaceLineDouble_c;
        for (s32 t = 0; t < 4; ++t) {
            const std::vector<u8> original = Scene(t, t), combed = Scene(t, t + 0.5);
            EXPECT_LT(MeanSquareError(moving(combed), original), MeanSquareError(combed, original) / 10);
            EXPECT_LT(MeanSquareError(still(Scene(0, 0)), Scene(0, 0)), kLineDoublingLoss / (readsBothFields ? 9 : 1));
        }
    }
}

// The portable median but for the last line, and the portable edge-directed form deciding for 16 pixels at a time.
void MedianThatKeepsTheLastLine(const DecFieldPlane& plane) {
    DecDeinterlaceMedian_c(plane);
    LinePairs{plane}.KeepLastBottomLine();
}
void MotionEdgeInGroups(const DecFieldPlane& plane) {
    DeinterlaceAdaptive<PlainLines<16>, true>({plane});
}

TEST(DecDeinterlace, FasterFormsEqualThePortableArithmetic) {
    const auto twoPictures = [](auto kernel, test::KernelRun& run) {
        const s32 width = run.Number(1, 100), height = run.Number(1, 12), stride = width + run.Number(0, 9);
        const auto bytes = static_cast<size_t>(height * stride);
        u8* work = run.Input<u8>(static_cast<size_t>(DecDeinterlaceWorkBytes(width)));
        u8* history = run.Output<u8>(static_cast<size_t>(DecDeinterlaceHistoryBytes(width, height)));
        for (s32 picture = 0; picture < 2; ++picture) {
            u8* in = run.Input<u8>(bytes);
            u8* out = run.Output<u8>(bytes);
            kernel(DecFieldPlane{in, in + stride, 2 * stride, out, out + stride, 2 * stride, width, height, work,
                                 history});
        }
    };
    test::CompareKernels("median", MedianThatKeepsTheLastLine, DecDeinterlaceMedian_sse2, VID_CPU_SSE2, twoPictures);
    test::CompareKernels("motion adaptive", DecDeinterlaceMotionAdaptive_c, DecDeinterlaceMotionAdaptive_sse2,
                         VID_CPU_SSE2, twoPictures);
    test::CompareKernels("motion edge", MotionEdgeInGroups, DecDeinterlaceMotionEdge_sse2, VID_CPU_SSE2, twoPictures);
    test::CompareKernels("motion edge, SSSE3", MotionEdgeInGroups, DecDeinterlaceMotionEdge_ssse3, VID_CPU_SSSE3,
                         twoPictures);
}

}  // namespace
}  // namespace orv
