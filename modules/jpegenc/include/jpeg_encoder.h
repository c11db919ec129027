// The JPEG encoder's instance, and the coding of a picture.
#pragma once

#include "common/errors/error_names.h"
#include "jpegenc/include/jpeg_block.h"
#include "jpegenc/include/jpeg_writer.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/video_manager.h"

namespace orv::jpegenc {

inline constexpr const char* kErrorNames[] = {
    "ERR_VID_JPEGENC_START_VALUE",           "ERR_VID_JPEGENC_OPEN_INPUT_POINT",
    "ERR_VID_JPEGENC_OPEN_MEM_HANDLE",       "ERR_VID_JPEGENC_MALLOC_ENC_HANDLE",
    "ERR_VID_JPEGENC_PROC_INPUT_POINT",      "ERR_VID_JPEGENC_SETPARAM_INPUT_POINT",
    "ERR_VID_JPEGENC_WIDTH_HEIGHT",          "ERR_VID_JPEGENC_GET_VERSION",
    "ERR_VID_JPEGENC_GETSTATUS_INPUT_POINT", "ERR_VID_JPEGENC_GETMEMSIZE_INPUT_POINT",
    "ERR_VID_JPEGENC_QUALITY_LEVEL",         "ERR_VID_JPEGENC_CLOSE_INPUT_POINT",
    "ERR_VID_JPEGENC_STREAM_BUFFER_FULL",
};
// A code is the base plus the index of its name, so the last of the 13 names gets 0xA300000C. A
// name inserted or moved changes the codes behind it; the assertion catches a shift of the last
// one.
inline constexpr ErrorNames kErrors(0xA3000000, kErrorNames);
static_assert(kErrors["ERR_VID_JPEGENC_STREAM_BUFFER_FULL"] == 0xA300000C);

struct JpegEncHandle {
    VideoManager* ptMem;
    s32 l32Width;
    s32 l32Height;
    u32 u32Quality;
    u32 u32Layout;  // VID_YUV_420 or VID_YUV_422P
    JpegQuantizer tLuma;
    JpegQuantizer tChroma;

    // Also the vertical sampling factor in the frame header and the divisor of the chroma height:
    // an MCU covers 16x16 luma samples with 2 and 16x8 with 1.
    s32 LumaBlockRows() const { return u32Layout == VID_YUV_420 ? 2 : 1; }  // in an MCU
};

// Refills both quantisers. The quality must be 1 to 100, since 0 would divide by zero.
void JpegEncSetQuality(JpegEncHandle& encoder, s32 quality);

void JpegEncWriteHeaders(JpegWriter& writer, const JpegEncHandle& encoder);

// Codes a contiguous planar picture into a whole file.
u32 JpegEncEncodePicture(const JpegEncHandle& encoder, const u8* picture, JpegWriter& writer);

}  // namespace orv::jpegenc
