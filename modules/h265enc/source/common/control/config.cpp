// Checks the host's records and derives the configuration from them.
#include "h265enc/include/config.h"

#include <algorithm>
#include <bit>

#include "common/params/param_items.h"
#include "h265enc/include/errors.h"

namespace orv::h265enc {
namespace {

static_assert(sizeof(H265EncExtParam) == 376 && offsetof(H265EncExtParam, al32Cpu) == 64 &&
              offsetof(H265EncExtParam, u32CuFlags) == 360);

using H265EncSliceSizeItem = VidSwitchItem;

constexpr s32 kMaxCodedSide = 8184;  // vectors that reach from one side beyond the other still fit 16 bits
constexpr s32 kDefaultSliceBytes = 1200;

constexpr H265EncExtParam DefaultTools() {
    H265EncExtParam tools = {};
    tools.u32Type = VID_ITEM_H265_ENC_PARAM;
    tools.u32CtuSize = 64;
    tools.u32MaxCuDepth = 3;
    tools.u32Log2MaxTu = 5;
    tools.u32Log2MinTu = 2;
    tools.u32InterTuDepth = tools.u32IntraTuDepth = 2;
    tools.u32Deblocking = 1;
    tools.u32TileColumns = tools.u32TileRows = 1;
    return tools;
}

// The record counts only in place of a list, not within one.
const H265EncExtParam* OwnRecord(const void* extension) {
    const auto* item = static_cast<const VidParamItem*>(extension);
    return item && item->u32Type == VID_ITEM_H265_ENC_PARAM ? static_cast<const H265EncExtParam*>(extension) : nullptr;
}

u32 CheckSize(const VidEncCodecPart& codec) {
    const auto good = [](s32 side) { return side > 0 && side % 2 == 0 && side <= kMaxCodedSide; };
    return good(codec.l32Width) && good(codec.l32Height) ? 0 : kErrors["ERR_VID_H265ENC_WIDTH_HEIGHT"];
}

u32 CheckQpAndRates(const VidEncCodecPart& codec) {
    if (codec.l32QpMin < 0 || codec.l32QpMax > 51 || codec.l32QpMin > codec.l32QpMax)
        return kErrors["ERR_VID_H265ENC_QP"];
    if (codec.l32BitRateMin <= 1000 || codec.l32BitRateMin > codec.l32BitRate)
        return kErrors["ERR_VID_H265ENC_BITRATE"];
    if (codec.l32FrameRateMin <= 0 || codec.l32FrameRate > 60 || codec.l32FrameRateMin > codec.l32FrameRate)
        return kErrors["ERR_VID_H265ENC_FRAMERATE"];
    return 0;
}

u32 CheckCaptureRate(const VidEncCodecPart& codec) {
    return codec.l32CaptureRate >= 1 && codec.l32CaptureRate <= 60 ? 0 : kErrors["ERR_VID_H265ENC_CAP_MOD"];
}

u32 CheckH265EncParam(const H265EncExtParam& tools) {
    const u64 tiles = u64{tools.u32TileColumns} * tools.u32TileRows;
    if (tiles < 1 || tiles > kMaxTiles) return kErrors["ERR_VID_H265ENC_SET_ENC_NUM_ERR"];
    if (tools.u32CtuSize != 16 && tools.u32CtuSize != 32 && tools.u32CtuSize != 64)
        return kErrors["ERR_VID_H265ENC_LCU_SIZE"];
    const u32 log2Ctu = static_cast<u32>(std::countr_zero(tools.u32CtuSize));
    if (tools.u32MaxCuDepth > log2Ctu - 2) return kErrors["ERR_VID_H265ENC_MIN_PARTITION_SIZE"];
    if (tools.u32Log2MinTu < 2 || tools.u32Log2MaxTu < tools.u32Log2MinTu || tools.u32Log2MaxTu > std::min(5u, log2Ctu))
        return kErrors["ERR_VID_H265ENC_TU_SIZE"];
    if (tools.u32MaxCuDepth == 0 || tools.u32Log2MinTu > log2Ctu - tools.u32MaxCuDepth)
        return kErrors["ERR_VID_H265ENC_TUMIN_GREATER_THAN_CUMIN"];
    for (const u32 depth : {tools.u32InterTuDepth, tools.u32IntraTuDepth})
        if (depth == 0 || depth - 1 > log2Ctu - tools.u32Log2MinTu)
            return kErrors["ERR_VID_H265ENC_MAX_TUDEPTH_INTER_INTRA"];
    return 0;
}

void TakeGeometry(H265EncConfig& config, const VidEncCodecPart& codec, s32 ctuSize) {
    config.width = codec.l32Width;
    config.height = codec.l32Height;
    config.codedWidth = AlignUp(config.width, ctuSize);
    config.codedHeight = AlignUp(config.height, ctuSize);
    config.log2CtuSize = std::countr_zero(static_cast<u32>(ctuSize));
    config.ctuColumns = config.codedWidth / ctuSize;
    config.ctuRows = config.codedHeight / ctuSize;
    const bool small = config.codedWidth <= 720 && config.codedHeight <= 576;
    config.maxSlices = small ? 512 : 1024;
    config.maxPictureBytes = small ? 5120000 : 10240000;
}

void TakeTools(H265EncConfig& config, const H265EncExtParam& tools) {
    config.splitDepth = static_cast<s32>(tools.u32MaxCuDepth) - 1;
    config.log2MaxTu = static_cast<s32>(tools.u32Log2MaxTu);
    config.log2MinTu = static_cast<s32>(tools.u32Log2MinTu);
    config.interTuDepth = static_cast<s32>(tools.u32InterTuDepth);
    config.intraTuDepth = static_cast<s32>(tools.u32IntraTuDepth);
    config.amp = tools.u32Amp != 0;
    config.rectangular = (tools.u32CuFlags & H265_ENC_RECTANGULAR) != 0;
    config.intraNxN = (tools.u32CuFlags & H265_ENC_INTRA_NXN) != 0;
    config.only16x16 =
        config.splitDepth > 0 && config.CtuSize() >> config.splitDepth == 16 && !config.amp && !tools.u32CuFlags;
    config.sao = config.width == kSaoWidth && config.height == kSaoHeight;
    config.deblocking = tools.u32Deblocking || config.sao;
    config.acrossTiles = tools.u32FilterAcrossTiles != 0;
    config.acrossSlices = tools.u32FilterAcrossSlices != 0;
    config.tileColumns = static_cast<s32>(tools.u32TileColumns);
    config.tileRows = static_cast<s32>(tools.u32TileRows);
    for (s32 i = 0; i < kMaxTiles; ++i)
        config.cpu[i] = tools.l32CpuFlag ? tools.al32Cpu[i] : -1;
    config.keySizeMode = tools.l32KeySizeMode;
}

// To a host the count means threads, so it shrinks to what the picture has room for.
void TakeThreadItem(H265EncConfig& config, const VidEncThreadItem& threads) {
    config.tileRows = std::min(threads.l32Count, config.ctuRows);
    if (threads.l32CpuFlag) std::copy_n(threads.al32Cpu, kMaxTiles, config.cpu);
}

}  // namespace

u32 CheckParam(const VidEncCodecPart& codec) {
    if (const u32 error = CheckSize(codec)) return error;
    if (const u32 error = CheckQpAndRates(codec)) return error;
    if (codec.l32KeyInterval <= 0) return kErrors["ERR_VID_H265ENC_KEY_FRAME"];
    if (const u32 error = CheckCaptureRate(codec)) return error;
    if (codec.l32Interlaced == 1 &&
        (codec.l32InterlaceType < VID_IMAGE_FRAME || codec.l32InterlaceType > VID_IMAGE_FRM_I))
        return kErrors["ERR_VID_H265ENC_INTERLACE_TYPE"];
    return 0;
}

u32 CheckRates(const VidEncCodecPart& codec) {
    if (const u32 error = CheckQpAndRates(codec)) return error;
    return CheckCaptureRate(codec);
}

u32 CheckThreadItem(const void* extension) {
    const auto* threads = FindParamItem<const VidEncThreadItem>(extension, VID_ITEM_ENC_THREADS);
    const bool good = !threads || (threads->l32Count >= 1 && threads->l32Count <= kMaxTiles);
    return good ? 0 : kErrors["ERR_VID_H265ENC_SET_ENC_NUM_ERR"];
}

u32 CheckForeignItems(const void* extension) {
    for (const u32 type : {VID_ITEM_ENC_MD5_SEI, VID_ITEM_ENC_NAL_PAD4})
        if (FindParamItem<const VidParamItem>(extension, type)) return kErrors["ERR_VID_H265ENC_INVALID_RESERVED"];
    return 0;
}

u32 H265EncConfigure(H265EncConfig& config, const VidEncCodecPart& codec) {
    const H265EncExtParam* record = OwnRecord(codec.ptExtension);
    const H265EncExtParam tools = record ? *record : DefaultTools();
    if (const u32 error = CheckSize(codec)) return error;
    if (const u32 error = CheckH265EncParam(tools)) return error;
    if (const u32 error = CheckThreadItem(codec.ptExtension)) return error;

    TakeGeometry(config, codec, static_cast<s32>(tools.u32CtuSize));
    if (std::max(config.codedWidth, config.codedHeight) > kMaxCodedSide) return kErrors["ERR_VID_H265ENC_WIDTH_HEIGHT"];
    TakeTools(config, tools);
    if (config.tileColumns > config.ctuColumns || config.tileRows > config.ctuRows)
        return kErrors["ERR_VID_H265ENC_SET_ENC_NUM_ERR"];
    if (const auto* threads = FindParamItem<const VidEncThreadItem>(codec.ptExtension, VID_ITEM_ENC_THREADS))
        TakeThreadItem(config, *threads);
    const auto* sliceSize = FindParamItem<const H265EncSliceSizeItem>(codec.ptExtension, VID_ITEM_ENC_BS_SIZE);
    config.maxSliceBytes = sliceSize ? Clip3(0, config.maxPictureBytes, sliceSize->l32Value) : kDefaultSliceBytes;
    config.fields = codec.l32Interlaced == 1 && codec.l32InterlaceType == VID_IMAGE_FIELD;
    return 0;
}

}  // namespace orv::h265enc
