// The JPEG decoder's instance: what it keeps from picture to picture, and the steps of decoding one.
#pragma once

#include "common/errors/error_names.h"
#include "common/jpeg/huffman_table.h"
#include "jpegdec/include/jpeg_reader.h"
#include "runtime/include/video_manager.h"

namespace orv::jpegdec {

inline constexpr const char* kErrorNames[] = {
    "ERR_VID_JPEGDEC_OPEN_INPUT_POINT",
    "ERR_VID_JPEGDEC_OPEN_MEM_HANDLE",
    "ERR_VID_JPEGDEC_MALLOC_DEC_HANDLE",
    "ERR_VID_JPEGDEC_MALLOC_MB_BUF",
    "ERR_VID_JPEGDEC_PROC_INPUT_POINT",
    "ERR_VID_JPEGDEC_SETPARAM_INPUT_POINT",
    "ERR_VID_JPEGDEC_WIDTH_HEIGHT",
    "ERR_VID_JPEGDEC_GET_VERSION",
    "ERR_VID_JPEGDEC_GETSTATUS_INPUT_POINT",
    "ERR_VID_JPEGDEC_GETMEMSIZE_INPUT_POINT",
    "ERR_VID_JPEGDEC_CLOSE_INPUT_POINT",
    "ERR_VID_JPEGDEC_MAX_WIDTH_HEIGHT",
    "ERR_VID_JPEGDEC_UNEXPECTED_BYTE",
    "ERR_VID_JPEGDEC_HEADER_LASTBLOCK",
    "ERR_VID_JPEGDEC_HEADER_SOF0",
    "ERR_VID_JPEGDEC_HEADER_DRI",
    "ERR_VID_JPEGDEC_DQT_ID",
    "ERR_VID_JPEGDEC_DHT_TYPE",
    "ERR_VID_JPEGDEC_DHT_ID",
    "ERR_VID_JPEGDEC_DHT_LESS_BYTE",
    "ERR_VID_JPEGDEC_HEADER_SOS",
    "ERR_VID_JPEGDEC_HEADER_LESS_BYTE",
    "ERR_VID_JPEGDEC_SOF0_HEIGHT",
    "ERR_VID_JPEGDEC_SOF0_COMNUM",
    "ERR_VID_JPEGDEC_SOF0_COMID",
    "ERR_VID_JPEGDEC_SOF0_FACTOR",
    "ERR_VID_JPEGDEC_SOF0_QTID",
    "ERR_VID_JPEGDEC_SCAN_LESS_BYTE",
    "ERR_VID_JPEGDEC_APP0_MJPEG_TYPE",
    "ERR_VID_JPEGDEC_APP0_LEN_LESS",
    "ERR_VID_JPEGDEC_APP1_LEN_LESS",
    "ERR_VID_JPEGDEC_APPLE_MJPGA_LOSS",
    "ERR_VID_JPEGDEC_SOF_UNSUPPORT",
    "ERR_VID_JPEGDEC_DAC_UNSUPPORT",
    "ERR_VID_JPEGDEC_DHP_UNSUPPORT",
    "ERR_VID_JPEGDEC_EXP_UNSUPPORT",
    "ERR_VID_JPEGDEC_CREATE_THREAD",
    "ERR_VID_JPEGDEC_SLOWMEM_PERSIST_MT_BSBUF",
    "ERR_VID_JPEGDEC_MALLOC_BS_BUF",
    "ERR_VID_JPEGDEC_MALLOC_DPB_YUV_BUF",
    "ERR_VID_JPEGDEC_PROCESS_PTDECINPUT_BS",
    "ERR_VID_JPEGDEC_PROCESS_BS_LEN_ZERO",
    "ERR_VID_JPEGDEC_END",
};
inline constexpr ErrorNames kErrors(0xA3000001, kErrorNames);
static_assert(kErrors["ERR_VID_JPEGDEC_END"] == 0xA300002B);

// Which lines of the output picture a JPEG picture fills.
enum JpegDecFieldMode : s32 { JPEG_DEC_FRAME = 0, JPEG_DEC_FIRST_FIELD = 1, JPEG_DEC_SECOND_FIELD = 2 };

struct JpegFrameComponent {
    u8 id;
    u8 u8H;  // blocks in an MCU
    u8 u8V;
    u8 u8Tq;

    bool operator==(const JpegFrameComponent&) const = default;
};

// From the frame header. The first component is luma; the other two are sampled half as densely across, and down
// as well when luma has two rows of blocks in an MCU.
struct JpegFrame {
    s32 width;
    s32 height;
    JpegFrameComponent components[3];

    bool HalfChromaHeight() const { return components[0].u8V == 2; }
    bool operator==(const JpegFrame&) const = default;
};

struct JpegScanComponent {
    u8 component;
    u8 u8Td;
    u8 u8Ta;
};

struct JpegScan {
    s32 l32ScanCompNum;  // 1 or 3
    JpegScanComponent components[3];
};

// In coding order; the first value is 0 until the table comes.
using JpegDecQuantTable = u16[64];

struct JpegDecHandle {
    VideoManager* ptMem;
    u32 u32MaxWidth;
    u32 u32MaxHeight;
    u32 u32MjpgNextField;  // of the last Motion-JPEG format A picture: the offset of its second field
    bool hasFirstField;    // the last picture was one, and is whole

    // Tables and size stay for pictures that do not bring their own.
    JpegFrame tFrame;  // width 0: none yet
    JpegDecQuantTable atQuantTab[4];
    JpegHuffmanTable atDcTable[4];
    JpegHuffmanTable atAcTable[4];

    // Of the picture that is being decoded.
    s32 l32FieldMode;
    u16 u16RestartInterval;  // MCUs; 0: no restart markers
};

// Starts a picture: default Huffman tables, a frame, no restart markers.
void JpegDecResetPicture(JpegDecHandle& decoder);

// Reads marker segments up to and including the next scan header.
u32 JpegDecParseHeaders(JpegDecHandle& decoder, JpegReader& reader, JpegScan& scan);

// Decodes the scan into a contiguous planar 4:2:0 picture of the frame's size, of twice its height for a field.
u32 JpegDecDecodeScan(const JpegDecHandle& decoder, const JpegScan& scan, JpegReader& reader, u8* picture);

}  // namespace orv::jpegdec
