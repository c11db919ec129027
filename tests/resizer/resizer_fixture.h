// Pictures of every layout in buffers of exactly their size, and a resizer that opens, converts and closes.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "imagelib/include/img_resizer.h"
#include "imagelib/source/common/img_resizer/resizer_picture.h"
#include "support/error_names.h"

namespace orv::test {

// Packed layouts and planar 4:2:2 take two bytes per pixel, the 4:2:0 layouts one and a half, so a
// 16x8 picture has 256 or 192 bytes. Width and height must be even, or the halved chroma sizes
// below would not add up to this.
inline size_t PictureBytes(s32 yuvType, s32 width, s32 height) {
    const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(height);
    return ImgIsPacked(yuvType) || yuvType == VID_YUV_422P ? 2 * luma : luma * 3 / 2;
}

// A contiguous picture whose samples are reached by component (0 Y, 1 U, 2 V) and place in the component's own grid.
class TestPicture {
 public:
    TestPicture(s32 yuvType, s32 width, s32 height, u8 value = 0)
        : type_(yuvType), width_(width), height_(height), bytes_(PictureBytes(yuvType, width, height), value) {}

    s32 Width(s32 component) const { return component ? width_ / 2 : width_; }
    // Chroma has half the rows in the 4:2:0 layouts; packed and planar 4:2:2 keep one chroma row
    // per luma row.
    s32 Height(s32 component) const {
        return component && !ImgIsPacked(type_) && type_ != VID_YUV_422P ? height_ / 2 : height_;
    }

    u8& At(s32 component, s32 x, s32 y) { return bytes_[Offset(component, x, y)]; }
    u8 At(s32 component, s32 x, s32 y) const { return bytes_[Offset(component, x, y)]; }

    // The chroma pointers are null because the planes follow luma without a gap. The luma stride
    // counts pixels, so packed layouts give the width too although their rows have twice as many
    // bytes. The pointer is valid as long as this picture lives.
    ImgPicture Memory() { return {bytes_.data(), nullptr, nullptr, width_, width_ / 2, 0}; }
    const std::vector<u8>& Contents() const { return bytes_; }

    // value(component, x, y) gives each sample.
    template <class Value>
    TestPicture& Draw(Value value) {
        for (s32 c = 0; c < 3; ++c)
            for (s32 y = 0; y < Height(c); ++y)
                for (s32 x = 0; x < Width(c); ++x)
                    At(c, x, y) = static_cast<u8>(value(c, x, y));
        return *this;
    }

    // The C++ standard prescribes the sequence of mt19937, so a seed gives the same bytes with any
    // library and tests can store sums of results as constants.
    TestPicture& Noise(u32 seed) {
        std::mt19937 random(seed);
        for (u8& byte : bytes_)
            byte = static_cast<u8>(random() >> 13);
        return *this;
    }

 private:
    size_t Offset(s32 c, s32 x, s32 y) const {
        const s32 luma = width_ * height_;
        switch (type_) {
            case VID_YUV_422:
                // Bytes run U Y V Y: two pixels share four bytes, with U at 4x, V at 4x + 2 and
                // luma at 2x + 1.
                return static_cast<size_t>(2 * width_ * y + (c ? 4 * x + (c == 2 ? 2 : 0) : 2 * x + 1));
            case VID_YUV_YUYV:
                return static_cast<size_t>(2 * width_ * y + (c ? 4 * x + (c == 2 ? 3 : 1) : 2 * x));
            case VID_YUV_NV12:
            case VID_YUV_NV21:
                // V is the second byte of a pair in NV12 and the first in NV21; comparing the two
                // conditions covers both.
                return static_cast<size_t>(c ? luma + y * width_ + 2 * x + ((c == 2) == (type_ == VID_YUV_NV12))
                                             : y * width_ + x);
            default: {
                // YV12 stores V before U, the other planar layouts U before V. In a 16x8
                // VID_YUV_420 picture U starts at 128 and V at 128 + 8 * 4 = 160.
                const bool second = (c == 2) == (type_ != VID_YUV_YV12);
                const s32 chroma = width_ / 2 * Height(1);
                return static_cast<size_t>(c ? luma + (second ? chroma : 0) + y * (width_ / 2) + x : y * width_ + x);
            }
        }
    }

    s32 type_, width_, height_;
    std::vector<u8> bytes_;
};

inline ImgResizerParam ResizerParam(s32 sourceType, s32 sourceWidth, s32 sourceHeight, s32 type, s32 width, s32 height,
                                    s32 sourceImage = VID_IMAGE_FRAME, s32 image = VID_IMAGE_FRAME) {
    ImgResizerParam param = {};
    param.l32SrcWidth = sourceWidth;
    param.l32SrcHeight = sourceHeight;
    param.l32SrcYuvType = sourceType;
    param.l32SrcImageType = sourceImage;
    param.l32DstWidth = width;
    param.l32DstHeight = height;
    param.l32DstYuvType = type;
    param.l32DstImageType = image;
    return param;
}

// An instance with a memory manager of exactly the size that it asks for.
class TestResizer {
 public:
    explicit TestResizer(const ImgResizerParam& param) {
        VideoManagerConfig config = {};
        // This must succeed for refused records too, because tests pass those through here to read
        // the error of the opening.
        EXPECT_EQ(0u, ImgResizerGetMemSize(&param, &config.l32ArenaBytes));
        EXPECT_EQ(0, VideoManagerOpen(&manager_, &config));
        // The result is stored, not checked, so that a test can expect a refusal.
        status = ImgResizerOpen(&handle, &param, manager_);
    }
    ~TestResizer() {
        // A refused opening leaves no handle to close. An open instance is closed before the
        // manager it was opened with.
        if (handle) {
            EXPECT_EQ(0u, ImgResizerClose(handle));
        }
        VideoManagerClose(manager_);
    }
    TestResizer(const TestResizer&) = delete;
    TestResizer& operator=(const TestResizer&) = delete;

    u32 Process(TestPicture& source, TestPicture& destination, s32* sceneChange = nullptr) {
        const ImgPicture from = source.Memory();
        ImgPicture to = destination.Memory();
        const u32 result = ImgResizerProcess(handle, &from, &to);
        if (sceneChange) *sceneChange = to.l32Flag;
        return result;
    }

    ImgResizerHandle* handle = nullptr;
    u32 status;

 private:
    VideoManager* manager_ = nullptr;
};

inline std::string ErrorName(u32 code) {
    return test::ErrorName(ImgResizerAnalyzeErrorCode, code, "ERR_IMG_RESIZER_");
}

inline TestPicture Resize(const ImgResizerParam& param, TestPicture& source, u8 background = 0) {
    TestPicture result(param.l32DstYuvType, param.l32DstWidth, param.l32DstHeight, background);
    TestResizer resizer(param);
    // EXPECT is used because ASSERT cannot leave a function that returns a value. After a refusal
    // the caller gets a picture of plain background.
    EXPECT_EQ("", ErrorName(resizer.status));
    if (resizer.status == 0) {
        EXPECT_EQ("", ErrorName(resizer.Process(source, result)));
    }
    return result;
}

}  // namespace orv::test
