/*
 * Checks the cross filter, which blends a pixel with its four neighbours, first against slow
 * definitions and then through its handle. FilterByDefinition walks the plane and takes the inner
 * formula as a parameter, and the two definitions choose that formula and the group size. The
 * group size matters when source and output are one plane, as it decides which left neighbours are
 * already filtered. The second test opens an instance at a large size, shrinks it, filters in
 * place and then tries refused parameters.
 */
#include "imagelib/include/img_crossfilter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "imagelib/include/img_crossfilter_kernels.h"
#include "instance_memory.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

// Filters pixel by pixel in groups, each of which reads all its pixels before it writes one.
template <s32 kGroup, class Inner>
void FilterByDefinition(const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t outStride, s32 width, s32 height,
                        Inner inner) {
    const auto pixel = [&](s32 x, s32 y) -> s32 { return in[y * inStride + x]; };
    for (s32 y = 0; y < height; ++y) {
        if (y == 0 || y == height - 1 || width < 2) {
            std::copy_n(in + y * inStride, width, out + y * outStride);
            continue;
        }
        // For width 40 the groups are column 0, columns 1 to 16, 17 to 32, 33 to 38 and column 39.
        // In place, an inner pixel in a group of one sees its left neighbour filtered, while in a
        // group of 16 just the first pixel does.
        for (s32 x = 0, end; x < width; x = end) {
            const bool side = x == 0 || x == width - 1;
            end = side ? x + 1 : std::min(x + kGroup, width - 1);
            std::vector<s32> group;
            for (s32 i = x; i < end; ++i) {
                const s32 centre = pixel(i, y), up = pixel(i, y - 1), down = pixel(i, y + 1);
                // The missing neighbour at a side is mirrored, so column 0 takes column 1 twice;
                // this needs the two columns ensured above.
                const s32 left = pixel(i == 0 ? 1 : i - 1, y), right = pixel(i == width - 1 ? i - 1 : i + 1, y);
                group.push_back(side ? (4 * centre + left + right + up + down) >> 3
                                     : inner(centre, left, right, up, down));
            }
            std::copy(group.begin(), group.end(), out + y * outStride + x);
        }
    }
}

void ExactByDefinition(const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t outStride, s32 width, s32 height) {
    FilterByDefinition<1>(in, inStride, out, outStride, width, height,
                          [](s32 c, s32 l, s32 r, s32 u, s32 d) { return (4 * c + l + r + u + d) >> 3; });
}

void AveragedByDefinition(const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t outStride, s32 width, s32 height) {
    FilterByDefinition<16>(in, inStride, out, outStride, width, height, [](s32 c, s32 l, s32 r, s32 u, s32 d) {
        const auto average = [](s32 a, s32 b) { return (a + b + 1) >> 1; };
        // Each average rounds up, so the result can exceed the exact form: with u = 1 and the rest
        // 0 it is 1, where 1 >> 3 gives 0.
        return average(average(average(u, d), average(l, r)), c);
    });
}

TEST(CrossFilter, FollowsItsDefinitionIntoAnotherPlaneAndInPlace) {
    const auto anywhere = [](auto kernel, test::KernelRun& run) {
        const s32 width = run.Number(1, 70), height = run.Number(1, 9), stride = width + run.Number(0, 20);
        u8* out = run.Output<u8>(static_cast<size_t>(height * stride));
        const bool inPlace = run.Number(0, 1);
        kernel(inPlace ? out : run.Input<u8>(static_cast<size_t>(height * stride)), stride, out, stride, width, height);
    };
    test::CompareKernels("cross filter, exact", ExactByDefinition, ImgCrossFilterPlane_c, 0xFF, anywhere);
    test::CompareKernels("cross filter, averaged", AveragedByDefinition, ImgCrossFilterPlane_sse2, VID_CPU_SSE2,
                         anywhere);
}

TEST(CrossFilter, FiltersAllPlanesAtTheSizeInForce) {
    s32 bytes = 0;
    ImgCrossFilterGetMemSize(nullptr, &bytes);
    const test::InstanceMemory memory(bytes, false);
    const ImgCrossFilterParam large = {48, 32, 48, 24, 48, 32, 48, 24}, small = {16, 8, 16, 8, 16, 8, 16, 8};
    ImgCrossFilterHandle* handle = nullptr;
    ASSERT_EQ(0u, ImgCrossFilterOpen(&handle, &large, memory));
    ASSERT_EQ(0u, ImgCrossFilterSetParam(handle, &small));
    std::vector<u8> y(16 * 8), u(8 * 4), v(8 * 4);  // a chroma row between the copied ones
    for (std::vector<u8>* plane : {&y, &u, &v})
        (*plane)[plane->size() / 2 + 4] = 255;
    const ImgCrossFilterPlanes planes = {y.data(), u.data(), v.data(), y.data(), u.data(), v.data()};
    ASSERT_EQ(0u, ImgCrossFilterProcess(handle, &planes));
    // In place the exact form gives (1020 + 31 + 31) >> 3 = 135, because the left and upper
    // neighbours have already become 31. The averaged form gives 132, and the tolerance admits
    // both.
    for (const std::vector<u8>& plane : {y, u, v})
        EXPECT_NEAR(128, plane[plane.size() / 2 + 4], 17);

    const ImgCrossFilterParam bad[] = {
        {720, 8, 16, 8, 640, 8, 16, 8}, {16, 8, 0, 8, 16, 8, 16, 8}, {16, 8, 16, 8, 16, 8, 16, 0}};
    for (const u32 i : {0u, 1u, 2u})
        EXPECT_EQ(0xC3800002 + i, ImgCrossFilterSetParam(handle, &bad[i]));
    // The two codes are joined with or, so zero means that both calls succeeded. A width of 16
    // shows that the refused parameters did not replace those in force.
    ImgCrossFilterParam status = {};
    EXPECT_EQ(0u, ImgCrossFilterGetStatus(handle, &status) | ImgCrossFilterDebug(handle, ""));
    EXPECT_EQ(16, status.l32SrcWidth);
    EXPECT_EQ(0u, ImgCrossFilterClose(handle));
}

}  // namespace
}  // namespace orv
