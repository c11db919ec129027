// From the host's parameter record to the settings of an encoder.
#include <algorithm>

#include "common/params/param_items.h"
#include "h264enc/include/encoder.h"
#include "h264enc/include/errors.h"

namespace orv::h264enc {
namespace {

constexpr u32 kFlagMainProfile = 0x8000, kFlagTwoBands = 0x40000;
constexpr s32 kCifMacroblocks = 22 * 18;

constexpr s32 kMaxHeight = 4080, kMaxStride = 65535;
constexpr s32 kDefaultWorkBytes = 1200000, kMinWorkBytes = 4096, kMaxWorkBytes = 2000000;
constexpr s32 kRoomForLastMacroblock = 2048;

bool CodesFields(const VidEncCodecPart& codec) {
    return codec.l32Interlaced == 1 && codec.l32InterlaceType == VID_IMAGE_FIELD;
}

bool IsCodableSize(const VidEncCodecPart& codec) {
    const s64 stride = AlignUp<s64>(codec.l32Width, 16) + 2 * kMarginColumns;
    return codec.l32Width > 0 && codec.l32Height > 0 && codec.l32Height <= kMaxHeight &&
           stride * (CodesFields(codec) ? 2 : 1) <= kMaxStride;
}

// The host's flags name a level of effort, of which the lowest counts; small values are a mask of tools already.
u32 ToolMask(u32 flags) {
    constexpr u32 kFirstLevel = 0x100;
    constexpr u32 kIdleBit = 0x02, kIdleBandsBit = 0x2000;  // switch nothing, but GetStatus reports them
    constexpr u32 kSearchTools = kToolDeblocking | kToolFullSearch, kBaselineTools = kSearchTools | kToolIntra4x4;
    constexpr u32 kMainTools = kBaselineTools | kToolCabac, kHighTools = kMainTools | kToolTransform8x8;
    constexpr struct {
        u32 flags, mask;
    } kLevels[] = {{kFirstLevel, kToolDeblocking},
                   {0x200 | 0x400, kSearchTools},
                   {0x800 | 0x1000, kBaselineTools},
                   {kFlagMainProfile, kMainTools | kIdleBit},
                   {0x10000, kHighTools},
                   {0x20000, kHighTools | kToolScalingLists | kIdleBit},
                   {kFlagTwoBands, kHighTools | kToolScalingLists | kIdleBit | kIdleBandsBit}};
    if (flags < kFirstLevel) return flags;
    for (const auto& level : kLevels)
        if (flags & level.flags) return level.mask;
    return kToolDeblocking;
}

// A stream can change these tools only with new parameter sets, so a change asks for a key picture.
void ApplyProfile(H264EncHandle& encoder, u32 flags) {
    constexpr s32 kBaseline = 66, kMain = 77, kHigh = 100;
    if (flags == 0) flags = encoder.layout.Macroblocks() <= 2 * kCifMacroblocks ? 0x800 : 0x200;
    CodingTools& tools = encoder.wantedTools;
    tools.mask = ToolMask(flags);
    tools.profileIdc = flags > kFlagMainProfile                             ? kHigh
                       : flags == kFlagMainProfile || encoder.layout.fields ? kMain
                                                                            : kBaseline;
    tools.levelIdc = flags < kFlagMainProfile ? 30 : 41;  // levels 3.0 and 4.1
    if (tools.mask != encoder.tools.mask || tools.profileIdc != encoder.tools.profileIdc)
        encoder.counter.keyOwed = true;
}

// The presets of error resilience: how many macroblocks of a CIF picture are refreshed, and in how many slices.
void ApplyECParam(H264EncHandle& encoder, s32 preset) {
    constexpr struct { s32 refreshedInCif, slices; } kPresets[] = {{0, 1}, {4, 4}, {9, 4}};
    encoder.wantedTools.constrainedIntra = true;
    if (preset < 0 || preset > 2) return;
    const s32 count = kPresets[preset].refreshedInCif * encoder.layout.Macroblocks() / kCifMacroblocks;
    SetAutoRefreshIntraParam(encoder, preset ? std::max(count, 1) : 0);
    AdjustSliceNum(encoder, kPresets[preset].slices, 0);
}

}  // namespace

s32 ItemValue(const VidEncCodecPart& codec, u32 type, s32 absent) {
    const auto* item = FindParamItem<const VidSwitchItem>(codec.ptExtension, type);
    return item ? item->l32Value : absent;
}

u32 CheckParam(const VidEncCodecPart& codec) {
    if (!IsCodableSize(codec)) return kErrors["ERR_VID_H264ENC_WIDTH_HEIGHT"];
    if (codec.l32QpMin < 0 || codec.l32QpMax > kMaxQp || codec.l32QpMin > codec.l32QpMax)
        return kErrors["ERR_VID_H264ENC_QP"];
    if (codec.l32BitRateMin <= 1000 || codec.l32BitRateMin > codec.l32BitRate)
        return kErrors["ERR_VID_H264ENC_BITRATE"];
    if (codec.l32FrameRateMin <= 0 || codec.l32FrameRate > 30 || codec.l32FrameRateMin > codec.l32FrameRate)
        return kErrors["ERR_VID_H264ENC_FRAMERATE"];
    if (codec.l32KeyInterval <= 0) return kErrors["ERR_VID_H264ENC_KEY_FRAME"];
    if (codec.l32PacketMode != 0 && codec.l32PacketMode != 1) return kErrors["ERR_VID_H264ENC_PACKET_MODE"];
    if (codec.l32CaptureRate < 1 || codec.l32CaptureRate > 60) return kErrors["ERR_VID_H264ENC_CAP_MOD"];
    if (codec.l32Interlaced == 1 &&
        (codec.l32InterlaceType < VID_IMAGE_FRAME || codec.l32InterlaceType > VID_IMAGE_FRM_I))
        return kErrors["ERR_VID_H264ENC_INTERLACE_TYPE"];
    if (codec.l32InterlaceType == VID_IMAGE_FIELD && codec.l32Height % 32 != 0)
        return kErrors["ERR_VID_H264ENC_FIELD_HEIGHT_32"];
    return 0;
}

u32 ReadLayout(const VidEncCodecPart& codec, Layout& layout) {
    if (!IsCodableSize(codec)) return kErrors["ERR_VID_H264ENC_WIDTH_HEIGHT"];
    layout.width = codec.l32Width;
    layout.height = codec.l32Height;
    layout.mbWidth = (layout.width + 15) / 16;
    layout.mbHeight = (layout.height + 15) / 16;
    layout.fields = CodesFields(codec);

    const auto* threads = FindParamItem<const VidEncThreadItem>(codec.ptExtension, VID_ITEM_ENC_THREADS);
    const s32 bandsByFlags = (static_cast<u32>(codec.l32ToolFlags) & kFlagTwoBands) ? 2 : 1;
    layout.bands = threads ? threads->l32Count : bandsByFlags;
    if (layout.bands < 1 || layout.bands > EncWorkers::kMaxShares) return kErrors["ERR_VID_H264ENC_SET_ENC_NUM_ERR"];

    layout.workBytes = Clip3(kMinWorkBytes, kMaxWorkBytes, ItemValue(codec, VID_ITEM_ENC_BS_SIZE, kDefaultWorkBytes));
    const bool large = layout.width > 720 || layout.height > 576;
    layout.outputLimit = large ? 1024000 : 512000;
    layout.sliceLimit = large ? 512 : 256;
    if (ItemValue(codec, VID_ITEM_ENC_LARGE_OUTPUT, 0) == 1)
        layout.outputLimit = layout.sliceLimit = static_cast<s32>(layout.Pixels() * 3 / 2);
    return 0;
}

void ApplySettings(H264EncHandle& encoder, const VidEncCodecPart& codec) {
    encoder.digest = ItemValue(codec, VID_ITEM_ENC_MD5_SEI, encoder.digest) != 0;
    encoder.counter.keyInterval = codec.l32KeyInterval;
    if (const auto* item = SingleItem<VidSwitchItem>(codec, VID_ITEM_ENC_ERROR_RESILIENCE))
        ApplyECParam(encoder, item->l32Value);
    ApplyProfile(encoder, static_cast<u32>(codec.l32ToolFlags));
}

void AdjustSliceNum(H264EncHandle& encoder, s32 slices, s32 bytes) {
    if (slices > 0) encoder.mbsPerSlice = (encoder.layout.Macroblocks() - 1) / slices + 1;
    if (bytes > 0) encoder.sliceBytes = Clip3(kMinWorkBytes, encoder.layout.workBytes, bytes) - kRoomForLastMacroblock;
}

void SetAutoRefreshIntraParam(H264EncHandle& encoder, s32 count) {
    if (count > encoder.layout.Macroblocks()) count = 1;
    if (count != encoder.refresh.count) encoder.refresh = {count, 0};
}

}  // namespace orv::h264enc
