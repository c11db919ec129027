// The module's operations.
#include "common/base/copy_plane.h"
#include "common/version/version_text.h"
#include "h263enc/include/encoder.h"
#include "h263enc/include/errors.h"
#include "h263enc/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace h263enc {
namespace {

// Serves the host's calls on an encoder through a table of operations. Open checks the parameters,
// takes the memory and configures the instance. Process chooses the picture type, lets rate
// control drop the picture or set its quantiser, and codes the others into the host's buffer,
// behind a packet record unless the output is raw. Only a picture that fits is delivered and
// swapped in for the next one to predict from. PlanBuffers is the one list of buffers for taking,
// releasing and counting memory, so a new buffer belongs there.
constexpr u8 kPaddingSample = 22;

// What a picture header can tell.
bool IsCodable(const Geometry& geometry) {
    // The 9 bits of pwi reach (511 + 1) * 4 = 2048 samples. The height is bounded by the array of
    // row complexities in rate control, 72 rows of 16.
    return geometry.IsWithin(2048, 16 * kMaxRows);
}

// Compares the coded size, not the host's: 176x144 is entry 1 and so format 2. Anything else gets
// the custom format and the long header.
u32 SourceFormat(const Geometry& geometry) {
    constexpr Geometry kStandardFormats[] = {{128, 96}, {176, 144}, {352, 288}, {704, 576}, {1408, 1152}};
    for (u32 i = 0; i < std::size(kStandardFormats); ++i)
        if (kStandardFormats[i].width == geometry.CodedWidth() && kStandardFormats[i].height == geometry.CodedHeight())
            return i + 1;
    return kCustomFormat;
}

// Answers the code of the first block that could not be had.
u32 PlanBuffers(MemoryPlan& plan, H263EncHandle& encoder) {
    const Geometry& geometry = encoder.geometry;
    plan.Block(&encoder.frames.block, geometry.TwoFramesBytes());
    // The extra column is the zero vector behind the last one.
    plan.Block(&encoder.vectors.columns, geometry.MbColumns() + 1);
    if (plan.Failed()) return kErrors["ERR_VID_H263ENC_OPEN_SLOW_MEM_REF_REC"];
    plan.Block(&encoder.rtpInfo, geometry.Macroblocks());
    return plan.Failed() ? kErrors["ERR_VID_H263ENC_OPEN_SLOW_MEM_RTP_INFO"] : 0;
}

// Equal limits are allowed. The lower bit rate may be 0, but the lower frame rate must be
// positive.
u32 CheckRates(const VidEncCodecPart& codec) {
    if (!HasQpRange(codec)) return kErrors["ERR_VID_H263ENC_QP"];
    if (codec.l32BitRateMin < 0 || codec.l32BitRateMin > codec.l32BitRate) return kErrors["ERR_VID_H263ENC_BITRATE"];
    if (codec.l32FrameRateMin <= 0 || codec.l32FrameRateMin > codec.l32FrameRate)
        return kErrors["ERR_VID_H263ENC_FRAMERATE"];
    return 0;
}

bool IsPacketMode(s32 mode) {
    return mode == PACKETS_RFC_2190 || mode == PACKETS_PIECES;
}

u32 CheckParam(const VidEncCodecPart& codec) {
    if (!IsCodable({codec.l32Width, codec.l32Height})) return kErrors["ERR_VID_H263ENC_WIDTH_HEIGHT"];
    if (const u32 error = CheckRates(codec)) return error;
    if (codec.l32KeyInterval <= 0) return kErrors["ERR_VID_H263ENC_KEY_FRAME"];
    return IsPacketMode(codec.l32PacketMode) ? 0 : kErrors["ERR_VID_H263ENC_PACKET_MODE"];
}

u32 ApplyProfile(H263EncHandle& encoder, u32 word) {
    // Kept as the host gave it, so after a word of 0 GetStatus reports 0 and not QUALITY_FAST.
    encoder.toolWord = word;
    return ChooseTools(word ? word : QUALITY_FAST, encoder.tools) ? 0 : kErrors["ERR_VID_H263ENC_QUALITY_LEVEL"];
}

void Configure(H263EncHandle& encoder, const VidEncCodecPart& codec) {
    const Geometry& geometry = encoder.geometry;
    const auto* item = static_cast<const VidSwitchItem*>(codec.ptExtension);  // a list is not searched
    // The raw output item counts only when it comes first in the extension.
    encoder.raw = item && item->u32Type == VID_ITEM_ENC_RAW_OUTPUT && item->l32Value != 0;
    encoder.packetMode = codec.l32PacketMode;
    encoder.counter.keyInterval = codec.l32KeyInterval;
    encoder.header.sourceFormat = SourceFormat(geometry);
    // Both are rounded up to steps of 4, and only the width is stored less one: 640x360 gives 159
    // and 90, while a width of 130 gives 32, read back as 132.
    encoder.header.pwi = static_cast<u32>((geometry.width + 3) / 4 - 1);
    encoder.header.phi = static_cast<u32>((geometry.height + 3) / 4);
    // H.263 ties the rows of a GOB to the height: 288 lines give 1, 576 give 2 and 1152 give 4.
    encoder.gobRows = geometry.CodedHeight() <= 400 ? 1 : geometry.CodedHeight() <= 800 ? 2 : 4;
    encoder.frames.LayOut(geometry);
    encoder.rc.fit.SetLimit(VID_H263_MAX_BYTES);
    H263RateControlChange(encoder.rc, codec, geometry);
}

// Walks the same blocks as Open. The instance goes last, because the pointers to the other blocks
// and the geometry that sizes them lie in it.
u32 H263EncoderClose(void* handle) {
    if (!handle) return kErrors["ERR_VID_H263ENC_CLOSE_HANDLE"];
    auto* encoder = static_cast<H263EncHandle*>(handle);
    MemoryPlan plan = MemoryPlan::Releasing(encoder->manager);
    PlanBuffers(plan, *encoder);
    plan.Block(&encoder, 1);
    return 0;
}

u32 H263EncoderOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle) return kErrors["ERR_VID_H263ENC_OPEN_HANDLE"];
    if (!param) return kErrors["ERR_VID_H263ENC_OPEN_PARAM"];
    if (!manager) return kErrors["ERR_VID_H263ENC_OPEN_MEMHANDLE"];
    const VidEncCodecPart& codec = param->tCodec;
    if (const u32 error = CheckParam(codec)) return error;

    H263EncHandle* encoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(&encoder, 1);
    if (plan.Failed()) return kErrors["ERR_VID_H263ENC_OPEN_FAST_MEM_ENCODER"];
    // Set before anything further can fail, since Close reads both the manager and the geometry.
    encoder->manager = manager;
    encoder->geometry = {codec.l32Width, codec.l32Height};
    // From here an error may not return directly: the instance is already taken, and Close has to
    // give it back. The host's handle is written only on success.
    u32 error = ApplyProfile(*encoder, static_cast<u32>(codec.l32ToolFlags));
    if (!error) error = PlanBuffers(plan, *encoder);
    if (error) {
        H263EncoderClose(encoder);
        return error;
    }
    Configure(*encoder, codec);
    H263EncGlobalInit();
    *handle = encoder;
    return 0;
}

void TakePicture(H263EncHandle& encoder, u8* picture) {
    const Geometry& geometry = encoder.geometry;
    encoder.frames.TakeSource(picture, geometry, kPaddingSample);
    if (geometry.height != 600 || geometry.width == 1) return;  // a single column has no chroma
    // Receivers know such pictures as 608 rows high: luma and U go on with what lies behind them.
    const Planes& source = encoder.frames.source;
    // Behind the 600 luma rows lies U, and behind U lies V. Luma is short of 8 rows and U of 4,
    // which V's first rows fill.
    const s32 width = geometry.width, lumaBytes = 600 * width, chromaBytes = 300 * (width / 2);
    const s32 codedWidth = geometry.CodedWidth(), extraBytes = 8 * width;
    // The bytes are one run, cut by the coded width and not by the picture's. With a width of 792,
    // 8 * 792 = 6336 bytes fill 7 rows of 800 and 736 samples of the eighth.
    for (s32 y = 600, taken = 0; taken < extraBytes; ++y, taken += codedWidth)
        std::copy_n(picture + lumaBytes + taken, std::min(codedWidth, extraBytes - taken), source.y.At(0, y).first);
    CopyPlane(picture + lumaBytes + chromaBytes, width / 2, source.u.At(0, 300).first, source.u.stride, width / 2, 4);
}

// Answers the bytes of the picture's stream, or 0 when it is too large.
s32 EncodePicture(H263EncHandle& encoder, u8* stream, VidH263Packets& packets) {
    encoder.writer = BitWriter(stream, VID_H263_MAX_BYTES);
    WritePictHeader_c(encoder);
    if (encoder.key)
        H263EncodeIFrame(encoder);
    else
        H263EncodePFrame(encoder);
    // Overflow is asked for only after the flush, once the whole picture has been written. Coding
    // does not stop early, so the reconstruction is complete but unused when the answer is 0.
    const s32 bytes = static_cast<s32>(encoder.writer.Flush());
    if (encoder.writer.Overflow()) return 0;
    if (encoder.raw) return bytes;
    // Too many packets count as too large, just like too many bytes.
    if (encoder.packetMode == PACKETS_RFC_2190) return AddH263RTPHeader(encoder, packets) ? bytes : 0;
    AddPieces(bytes, packets);
    return bytes;
}

u32 H263EncoderProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle) return kErrors["ERR_VID_H263ENC_PROCESS_HANDLE"];
    if (!input) return kErrors["ERR_VID_H263ENC_PROCESS_INPUT"];
    if (!input->pu8Picture) return kErrors["ERR_VID_H263ENC_PROCESS_INPUT_YUV"];
    if (!output) return kErrors["ERR_VID_H263ENC_PROCESS_OUTPUT"];
    if (!output->pu8Stream) return kErrors["ERR_VID_H263ENC_PROCESS_OUTPUT_STREAM"];
    H263EncHandle& encoder = *static_cast<H263EncHandle*>(handle);
    VidH263Packets packets = {};
    // The packet record lies in front of the stream; raw output has none and starts at the first
    // byte.
    const size_t packetBytes = encoder.raw ? 0 : sizeof(packets);
    // Cleared before any way out below, so a dropped or refused picture leaves an empty record and
    // a length of 0.
    std::memset(output->pu8Stream, 0, packetBytes);
    output->l32Bytes = 0;

    encoder.key = encoder.counter.ChooseKey(input->l32ForceKey != 0);
    // A dropped picture writes no header and swaps no frames, so the temporal reference and the
    // reference picture stay as they were.
    if (H263RateControlBeforePicture(encoder.rc, encoder.key)) {
        output->l32PictureType = VID_PICTURE_NONE;
        return 0;
    }
    output->l32PictureType = encoder.key ? VID_PICTURE_I : VID_PICTURE_P;
    TakePicture(encoder, input->pu8Picture);
    const s32 bytes = EncodePicture(encoder, output->pu8Stream + packetBytes, packets);
    // No swap takes place on this path: the next P picture still predicts from the last one
    // delivered. The temporal reference has moved on, as the header was written.
    if (bytes == 0) {
        H263RateControlRefusePicture(encoder.rc, encoder.writer.Position() / 8, encoder.key);
        encoder.counter.Refuse(encoder.key, encoder.rc.pictureQp == encoder.rc.limits.maxQp, encoder.rc.inputRate);
        return kErrors["ERR_VID_H263ENC_MAX_FRAME_LEN"];
    }
    std::memcpy(output->pu8Stream, &packets, packetBytes);
    output->l32Bytes = bytes + static_cast<s32>(packetBytes);

    // Must come before Deliver, as it wants the count of the pictures before this one.
    H263RateControlAfterPicture(encoder.rc, 8 * bytes, encoder.key, encoder.counter.delivered);
    encoder.counter.Deliver(encoder.key);
    // The borders are extended while the picture is still the reconstruction; after the swap it
    // serves as reference.
    MP4EncPictureExtendBorder(encoder.frames.reconstruction, encoder.geometry);
    encoder.frames.Swap();
    return 0;
}

// Takes over only what the record names. Bad rates return before anything has changed, while a key
// interval of 0 or less or an unknown packet mode keeps the old setting. The size is not looked
// at.
u32 H263EncoderSetParam(void* handle, const VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H263ENC_SETPARAM_HANDLE"];
    H263EncHandle& encoder = *static_cast<H263EncHandle*>(handle);
    const VidEncCodecPart& codec = param->tCodec;
    if (NamesRates(codec)) {
        if (const u32 error = CheckRates(codec)) return error;
        H263RateControlChange(encoder.rc, codec, encoder.geometry);
    }
    if (codec.l32KeyInterval > 0) encoder.counter.keyInterval = codec.l32KeyInterval;
    if (IsPacketMode(codec.l32PacketMode)) encoder.packetMode = codec.l32PacketMode;
    ApplyProfile(encoder, static_cast<u32>(codec.l32ToolFlags));  // an unknown word leaves the tools as they are
    return 0;
}

u32 H263EncoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kNull = kErrors["ERR_VID_H263ENC_GETVERSION_POINTER"],
                  kShort = kErrors["ERR_VID_H263ENC_GETVERSION_INFO_LEN"];
    // Comes before the pointers are looked at, so a null buffer with too small a length answers
    // kShort.
    if (length < kVersionBufferMin) return kShort;
    return WriteVersionText("Version:video.h263enc_v301.013", buffer, length, textLength, {kNull, kNull, kShort});
}

u32 H263EncoderGetStatus(void* handle, VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H263ENC_GETSTATUS_HANDLE"];
    const H263EncHandle& encoder = *static_cast<const H263EncHandle*>(handle);
    VidEncCodecPart& codec = param->tCodec;
    codec.u32CodecId = VID_CODEC_H263;
    codec.l32ToolFlags = static_cast<s32>(encoder.toolWord);
    ReportStatus(codec, encoder.rc.limits, encoder.geometry, encoder.counter.keyInterval);
    return 0;
}

// Does nothing and reports success, even without a handle.
u32 H263EncoderDebug(void*, const char*) {
    return 0;
}

u32 H263EncoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// The answer never grows when a side shrinks, so SetParam can always go to a smaller size.
u32 H263EncoderGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H263ENC_GETMEMSIZE_INPUT_POINT"];
    constexpr s32 kPromisedRecordBytes = 5688;
    *bytes = kPromisedRecordBytes;
    // A stand-alone instance that only lends PlanBuffers its geometry and the addresses of its
    // pointers; the counting plan takes no memory.
    H263EncHandle sized = {};
    sized.geometry = {param->tCodec.l32Width, param->tCodec.l32Height};
    const Geometry& geometry = sized.geometry;
    if (!IsCodable(geometry)) return 0;  // Open tells why
    *bytes += geometry.TwoFramesBytes() + 4 * geometry.MbRows() + 8 * geometry.Macroblocks();
    MemoryPlan plan = MemoryPlan::Counting();
    // The instance itself is counted first, as Open takes it outside PlanBuffers. The answer is
    // the larger of this count and the formula above, so it is never below what the plan needs.
    plan.Block<H263EncHandle>(nullptr, 1);
    PlanBuffers(plan, sized);
    *bytes = std::max(*bytes, static_cast<s32>(plan.Bytes()));
    return 0;
}

// The entries are matched by position, so their order has to follow the fields of VidEncoderOps.
constexpr VidEncoderOps kOperations = {H263EncoderOpen,     H263EncoderProcess,          H263EncoderClose,
                                       H263EncoderSetParam, H263EncoderGetVersion,       H263EncoderGetStatus,
                                       H263EncoderDebug,    H263EncoderAnalyzeErrorCode, H263EncoderGetMemSize};

}  // namespace
}  // namespace h263enc

const VidEncoderDesc H263_ENC = {VID_CODEC_H263, &h263enc::kOperations, "H263_ENC"};

}  // namespace orv
