// An open encoder: its settings, its pictures and its bands. The way of a picture:
//
//     process.cpp           chooses the picture's kind, codes its fields in bands with a thread each, joins their bytes
//     band_loop.cpp         there: rows, slices and macroblocks
//     intra_macroblock.cpp  decides about a macroblock, in P pictures one of the three p_coder_*.cpp
//     residual.cpp          its levels and its reconstruction
//     cavlc_writer.cpp      its syntax, or cabac_writer.cpp
//     band_deblocking.cpp   makes the reconstruction a reference
#pragma once

#include "common/rates/picture_counter.h"
#include "h264enc/include/instance.h"
#include "runtime/include/enc_workers.h"

namespace orv {
class VideoManager;
}

namespace orv::h264enc {

using H264EncRateControl = RateControl;

// What only Open sets.
struct Layout {
    s32 width, height;  // as given
    s32 mbWidth, mbHeight;
    bool fields;
    s32 bands;
    s32 workBytes;
    s32 outputLimit, sliceLimit;  // of a frame or a pair of fields

    s32 Macroblocks() const { return mbWidth * mbHeight; }
    s64 Pixels() const { return s64{256} * Macroblocks(); }
    s32 LumaStride() const { return 16 * mbWidth + 2 * kMarginColumns; }
    s32 MarginRows() const { return fields ? 2 * kFieldMarginRows : kFrameMarginRows; }
    s64 LumaBytes() const { return s64{LumaStride()} * (16 * mbHeight + 2 * MarginRows()); }
};

// Key pictures when a scene has come to rest, as long as the bitrate allows.
struct DynamicKeyFrames {
    bool on;
    bool motionSeen, calmOnce, requested;
    s64 bytesCoded;
};

struct CyclicRefresh {
    s32 count;  // macroblocks a picture; 0: off
    s32 position;
};

struct H264EncHandle {
    VideoManager* memory = nullptr;
    Layout layout = {};
    H264EncInstance* instances[EncWorkers::kMaxShares] = {};
    EncWorkers workers;
    H264EncRateControl rateControl;

    u8* pictureStore = nullptr;
    H264EncPicture recon = {}, reference = {};  // change places when a picture has been delivered
    H264EncMBInfo* mbInfo = nullptr;

    bool packets = false;
    s32 structure = 0;  // the VidImageType of interlaced input
    bool digest = false;
    CodingTools wantedTools = {};  // from the next key picture on
    CodingTools tools = {};
    s32 mbsPerSlice = 0;
    s32 sliceBytes = 0;
    CyclicRefresh refresh = {};
    IntraRegions regions = {};  // up to five, for the next P picture; no item sets them
    DynamicKeyFrames dynamicKeys = {};

    PictureCounter counter = {};
    u32 noise = 0;  // for the digest's message
};

u32 H264EncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output);

// ---- Parameters

u32 CheckParam(const VidEncCodecPart& codec);

// Reads the sizes and the items that decide on memory. Returns 0 or an error code.
u32 ReadLayout(const VidEncCodecPart& codec, Layout& layout);

// What both Open and SetParams take from a checked record, but for the rate control.
void ApplySettings(H264EncHandle& encoder, const VidEncCodecPart& codec);

// Slices a picture and the bytes at which a slice ends; values below 1 change nothing.
void AdjustSliceNum(H264EncHandle& encoder, s32 slices, s32 bytes);
void SetAutoRefreshIntraParam(H264EncHandle& encoder, s32 count);

s32 ItemValue(const VidEncCodecPart& codec, u32 type, s32 absent);

// Some items count only when they stand alone, outside a list.
template <class Item>
const Item* SingleItem(const VidEncCodecPart& codec, u32 type) {
    const auto* item = static_cast<const VidParamItem*>(codec.ptExtension);
    return item && item->u32Type == type ? reinterpret_cast<const Item*>(item) : nullptr;
}

}  // namespace orv::h264enc
