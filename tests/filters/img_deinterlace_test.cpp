/*
 * Checks the repair of combed lines against a definition, then whole pictures through the handle.
 * RepairByDefinition walks the odd lines in blocks and asks a rule whether neighbouring lines
 * differ more than lines of the same field; if so, it interpolates the odd line. The two
 * definitions supply different rules and limits. Deinterlacer wraps one instance together with its
 * memory, and the remaining tests feed it waves, flat pictures and refused parameters.
 */
#include "imagelib/include/img_deinterlace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "imagelib/include/img_deinterlace_kernels.h"
#include "instance_memory.h"
#include "support/kernel_harness.h"

namespace orv {
namespace {

// Repairs lines 1, 3, 5 and on in blocks of 8 pixels. The rules see the differences between four lines in turn.
template <class Rule>
void RepairByDefinition(const DecFieldPlane& plane, s32 lines, s32 width, Rule combed) {
    // The bottom field starts one line below the top field, so the distance of the two pointers is
    // the stride of the whole picture.
    const ptrdiff_t stride = plane.outBottom - plane.outTop;
    // Going down matters. A block is judged by lines y - 1 to y + 2, and the odd line y + 2 must
    // still be unrepaired then; even lines are never written.
    for (s32 y = 1; y < 2 * lines; y += 2)
        for (s32 x = 0; x < width; x += 8) {
            const s32 end = std::min(x + 8, width);
            const auto pixel = [&](s32 line, s32 i) -> u8& { return plane.outTop[(y - 1 + line) * stride + i]; };
            const auto difference = [&](s32 a, s32 b) {
                s32 sum = 0;
                for (s32 i = x; i < end; ++i)
                    sum += std::abs(pixel(a, i) - pixel(b, i));
                return sum;
            };
            // The first two sums compare lines of different fields, the last two lines of the same
            // field.
            if (!combed(difference(0, 1), difference(1, 2), difference(0, 2), difference(1, 3))) continue;
            for (s32 i = x; i < end; ++i)
                pixel(1, i) = static_cast<u8>((pixel(0, i) + pixel(2, i) + 1) / 2);
        }
}

void CombRepairByDefinition(const DecFieldPlane& plane) {
    // Stopping two line pairs early means that a height of 4 repairs nothing. The margin of 16
    // applies to sums over a block: odd lines that are 2 higher on a flat area give 16 < 32 / 2 -
    // 16 + 16 in no case, as 0 < 16 - 16 fails, while 3 higher gives 0 < 24 - 16 and is repaired.
    RepairByDefinition(plane, plane.height / 2 - 2, plane.width, [](s32 d01, s32 d12, s32 d02, s32 d13) {
        return std::min(d02, d13) < std::min(d01, d12) && (d02 + d13) / 2 < (d01 + d12) / 2 - 16;
    });
}
void PlainCombRepairByDefinition(const DecFieldPlane& plane) {
    // This form has no margin, goes one odd line further and leaves an incomplete block at the
    // right alone: at width 12, columns 8 to 11 stay as they are.
    RepairByDefinition(plane, plane.height / 2 - 1, plane.width / 8 * 8,
                       [](s32 d01, s32 d12, s32 d02, s32 d13) { return d01 + d12 > d02 + d13; });
}

TEST(Deinterlace, CombRepairFollowsItsDefinition) {
    const auto inPlace = [](auto kernel, test::KernelRun& run) {
        // Widths in steps of 4 give incomplete blocks of 4 pixels about half the time, where the
        // two forms differ.
        const s32 width = 4 * run.Number(1, 12), height = 4 * run.Number(1, 6), stride = width + run.Number(0, 9);
        u8* plane = run.Output<u8>(static_cast<size_t>(height * stride));
        const s32 moved = run.Number(0, 30);
        // Dividing by 8 leaves noise of 0 to 31, and the odd lines are raised by up to 30. So some
        // blocks are clearly combed, some hardly, and both outcomes of the rules occur.
        for (s32 i = 0; i < height * stride; ++i)
            plane[i] = static_cast<u8>(plane[i] / 8 + (i / stride % 2 ? moved : 0));
        // Source and output fields are the same memory, and each field skips the other's lines
        // with a doubled stride.
        kernel(DecFieldPlane{plane, plane + stride, 2 * stride, plane, plane + stride, 2 * stride, width, height,
                             nullptr, nullptr});
    };
    test::CompareKernels("comb repair", CombRepairByDefinition, ImgDeinterlaceCombRepair_c, ~0u, inPlace);
    test::CompareKernels("comb repair, plain sums", PlainCombRepairByDefinition, ImgDeinterlaceCombRepair_sse2,
                         VID_CPU_SSE2, inPlace);
}

struct Deinterlacer {
    explicit Deinterlacer(const ImgDeinterlaceParam& param, bool tracked = true) : memory(Bytes(param), tracked) {
        EXPECT_EQ(0u, ImgDeinterlaceOpen(&handle, &param, memory));
    }
    // The body of a destructor runs before the members are destroyed, so the instance is closed
    // while its memory still exists.
    ~Deinterlacer() { EXPECT_EQ(0u, ImgDeinterlaceClose(handle)); }

    static s32 Bytes(const ImgDeinterlaceParam& param) {
        s32 bytes = 0;
        EXPECT_EQ(0u, ImgDeinterlaceGetMemSize(&param, &bytes));
        return bytes;
    }
    void operator()(std::vector<u8>& picture) {
        // Just the start of the picture is passed. The other planes follow it without a gap, which
        // is how Scene lays them out.
        const ImgPicture planes = {picture.data(), nullptr, nullptr, 0, 0, 0};
        EXPECT_EQ(0u, ImgDeinterlaceProcess(handle, &planes));
    }

    test::InstanceMemory memory;
    ImgDeinterlaceHandle* handle = nullptr;
};

constexpr s32 kWidth = 104, kHeight = 64;

// Contiguous planes with waves that move sideways between the fields; combed or not.
std::vector<u8> Scene(double bottomTime) {
    std::vector<u8> picture;
    for (const s32 part : {1, 2, 2})
        for (s32 y = 0; y < kHeight / part; ++y)
            for (s32 x = 0; x < kWidth / part; ++x)
                picture.push_back(static_cast<u8>(
                    128 + 90 * std::sin((x + 0.5 * y - (y % 2 ? 9 * bottomTime : 0)) * 0.2 * part) + 0.5));
    return picture;
}

// The same picture with each plane's even lines first.
std::vector<u8> StackFields(const std::vector<u8>& picture) {
    std::vector<u8> stacked;
    const u8* plane = picture.data();
    for (const s32 part : {1, 2, 2}) {
        const s32 width = kWidth / part, height = kHeight / part;
        for (const s32 first : {0, 1})
            for (s32 y = first; y < height; y += 2)
                stacked.insert(stacked.end(), plane + y * width, plane + (y + 1) * width);
        plane += width * height;
    }
    return stacked;
}

double SquareError(const std::vector<u8>& a, const std::vector<u8>& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum / static_cast<double>(a.size());
}

TEST(Deinterlace, TakesOutCombingInEveryModeAndFieldOrder) {
    for (s32 mode = 0; mode < 4; ++mode) {
        SCOPED_TRACE(mode);
        const std::vector<u8> combed = Scene(1);
        std::vector<u8> picture = combed, stacked = StackFields(combed);
        // The temporary opens an instance, filters one picture and closes again, so no mode
        // inherits state from another.
        Deinterlacer({kWidth, kHeight, kWidth, 0, mode, VID_IMAGE_FRM_I})(picture);
        // The still scene is the goal, and at least four fifths of the squared error caused by
        // combing must be gone.
        EXPECT_LT(SquareError(picture, Scene(0)), SquareError(combed, Scene(0)) / 5);
        if (mode == 0) continue;
        Deinterlacer({kWidth, kHeight, kWidth, 0, mode, VID_IMAGE_FIELD})(stacked);
        // The order of lines in memory must not affect the result, down to the last pixel.
        EXPECT_EQ(StackFields(picture), stacked);
    }
}

TEST(Deinterlace, ServesEverySizeThatFitsTheMemoryOfOpen) {
    for (const bool tracked : {false, true}) {
        const ImgDeinterlaceParam opened = {64, 48, 64, 32, 3, VID_IMAGE_FRAME};
        Deinterlacer deinterlace(opened, tracked);
        std::mt19937 random(5);
        for (s32 round = 0; round < 200; ++round) {
            const s32 width = 8 * static_cast<s32>(random() % 16 + 1), height = 8 * static_cast<s32>(random() % 12 + 1);
            const ImgDeinterlaceParam param = {width, height, width, 0, static_cast<s32>(random() % 4), 3};
            // Acceptance depends on the bytes needed and not on either dimension: a picture wider
            // than 64 may pass if it is low enough.
            const bool fits = Deinterlacer::Bytes(param) <= Deinterlacer::Bytes(opened);
            EXPECT_EQ(fits, ImgDeinterlaceSetParam(deinterlace.handle, &param) == 0) << width << "x" << height;
            if (!fits) continue;
            // A flat picture has nothing to repair in any mode, so a pixel other than 90 would
            // come from a wrong size or from old contents of the work memory.
            const std::vector<u8> flat(static_cast<size_t>(width * height * 3 / 2), 90);
            std::vector<u8> picture = flat;
            deinterlace(picture);
            ASSERT_EQ(flat, picture);
        }
    }
}

TEST(Deinterlace, ChecksItsParameters) {
    EXPECT_EQ(214672, Deinterlacer::Bytes({720, 576, 0, 0, 0, 0}));
    Deinterlacer deinterlace({16, 16, 18, 0, 0, VID_IMAGE_FRAME});
    // Every entry breaks one rule. Width 12 is refused, as are a height of 0, strides below 16 for
    // luma or 8 for chroma, and mode 4. Image type 4 is refused in mode 1 and type 2 in mode 0.
    const std::pair<ImgDeinterlaceParam, u32> bad[] = {
        {{12, 16, 16, 8, 0, 1}, 0xC7400005}, {{16, 0, 16, 8, 0, 1}, 0xC7400006},  {{16, 16, 15, 8, 0, 1}, 0xC7400007},
        {{16, 16, 16, 7, 0, 1}, 0xC7400007}, {{16, 16, 16, 8, 4, 1}, 0xC7400015}, {{16, 16, 16, 8, 1, 4}, 0xC7400016},
        {{16, 16, 16, 8, 0, 2}, 0xC7400016}};
    for (const auto& [param, error] : bad)
        EXPECT_EQ(error, ImgDeinterlaceSetParam(deinterlace.handle, &param));
    ImgDeinterlaceParam status;
    EXPECT_EQ(0u, ImgDeinterlaceGetStatus(deinterlace.handle, &status));
    // The instance was opened with stride 18 and chroma stride 0, and the zero was replaced by
    // half of 18. The refused parameters have left that in place.
    EXPECT_EQ(9, status.l32ChromaStride);
}

}  // namespace
}  // namespace orv
