// The module's operations.
#include "common/version/version_text.h"
#include "mpeg2enc/include/encoder.h"
#include "mpeg2enc/include/errors.h"
#include "mpeg2enc/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace mpeg2enc {
namespace {

constexpr u32 kNullPointer = kErrors["ERR_VID_MPEG2ENC_INPUT_POINT"];
constexpr s32 kWholeSamplesOnly = 0x200;  // of the tool flags, when no other is set

// All that the encoder reads of a host's record.
struct Mpeg2EncOpenParam {
    Geometry geometry;
    s32 keyInterval;
    Mpeg2EncRates rates;
    bool halfSamples;

    // Capture rates other than 30 count as 25, the two that the sequence header can tell.
    // CheckRates therefore need not look at the frame rate.
    static Mpeg2EncOpenParam Of(const VidEncCodecPart& codec) {
        return {.geometry = {codec.l32Width, codec.l32Height},
                .keyInterval = codec.l32KeyInterval,
                .rates = {codec.l32BitRate, codec.l32CaptureRate == 30 ? 30 : 25, codec.l32QpMin, codec.l32QpMax},
                .halfSamples = codec.l32ToolFlags != kWholeSamplesOnly};
    }
};

// Each key picture repeats the sequence and group headers, so decoding can begin at it.
// FewestBytes uses the same function, which keeps its count in step with real pictures.
void WriteHeaders(BitWriter& writer, const Geometry& geometry, s32 frameRate, bool key) {
    if (key) {
        Mpeg2EncWriteSequenceHeader(writer, geometry, frameRate);
        Mpeg2EncWriteGOPHeader(writer);
    }
    Mpeg2EncWritePictureHeader(writer, key);
}

// Of a flat grey key picture: none takes fewer.
s64 FewestBytes(const Geometry& geometry) {
    BitWriter writer;  // without a buffer it only counts
    WriteHeaders(writer, geometry, 25, true);
    // Flushed before the slice, so that the headers are counted once and the slice, with its
    // padding to a whole byte, once per row. With 36 rows the result is the headers plus 36 times
    // the slice.
    const s64 headers = writer.Flush();
    Mpeg2EncWriteSliceHeader(writer, geometry, 0, 31);
    SliceContext slice;
    // With zero levels and zero predictors, each DC difference is 0 and no other event follows.
    // Intra macroblocks are never skipped, so `atEdge` does not matter.
    Mpeg2EncMBInfo grey = {};
    grey.intra = true;
    for (s32 column = 0; column < geometry.MbColumns(); ++column)
        Mpeg2EncWriteMacroblock(writer, slice, grey, true, false);
    return headers + (writer.Flush() - headers) * geometry.MbRows();
}

// The limits come first, so that macroblocks are counted only for sizes within them. A size whose
// plainest key picture would exceed the stream buffer is refused at once, since no quantiser could
// make it fit.
u32 CheckSize(const Geometry& geometry) {
    const bool good =
        geometry.IsWithin(kMaxSize, kMaxSize) && !geometry.IsPadded() && FewestBytes(geometry) <= VID_MPEG2_MAX_BYTES;
    return good ? 0 : kErrors["ERR_VID_MPEG2ENC_WIDTH_HEIGHT"];
}

// The slice header tells the quantiser in five bits, where 0 is forbidden; hence 1 to 31.
u32 CheckRates(const Mpeg2EncRates& rates) {
    if (rates.bitRate <= 0) return kErrors["ERR_VID_MPEG2ENC_BITRATE"];
    if (rates.minQp < 1 || rates.minQp > 31) return kErrors["ERR_VID_MPEG2ENC_MINQP"];
    if (rates.maxQp < 1 || rates.maxQp > 31) return kErrors["ERR_VID_MPEG2ENC_MAXQP"];
    return 0;
}

u32 Mpeg2EncClose(void* handle) {
    if (!handle) return kNullPointer;
    auto* encoder = static_cast<Mpeg2EncHandle*>(handle);
    // The manager, the frame block's address and its size are all read from the record, so the
    // record must be released last.
    MemoryPlan plan = MemoryPlan::Releasing(encoder->manager);
    plan.Block(&encoder->frames.block, encoder->geometry.TwoFramesBytes());
    plan.Block(&encoder, 1);
    return 0;
}

// The checks run before anything is taken, and `*handle` is written only on success.
u32 Mpeg2EncCreate(void** handle, const Mpeg2EncOpenParam& param, VideoManager* manager) {
    const Geometry& geometry = param.geometry;
    if (const u32 error = CheckSize(geometry)) return error;
    if (param.keyInterval <= 0) return kErrors["ERR_VID_MPEG2ENC_GOBLEN"];
    if (const u32 error = CheckRates(param.rates)) return error;

    Mpeg2EncHandle* encoder = nullptr;
    MemoryPlan plan = MemoryPlan::Taking(manager);
    plan.Block(&encoder, 1);
    if (encoder) {
        // Manager and geometry are set before the frames are asked for, because Mpeg2EncClose
        // needs both if that second block fails.
        encoder->manager = manager;
        encoder->geometry = geometry;
        plan.Block(&encoder->frames.block, geometry.TwoFramesBytes());
    }
    if (plan.Failed()) {
        // When not even the record was obtained, this is a call with null, which returns at once;
        // its answer is dropped.
        Mpeg2EncClose(encoder);
        return kErrors["ERR_VID_MPEG2ENC_MEMMALLOC"];
    }
    encoder->frames.LayOut(geometry);
    encoder->halfSamples = param.halfSamples;
    encoder->counter.keyInterval = param.keyInterval;
    // Equal to the rate control's rate from the start, so with unchanged rates the first key
    // picture is not preceded by a sequence end.
    encoder->toldFrameRate = param.rates.frameRate;
    Mpeg2EncRcInit(encoder->rc, param.rates);
    *handle = encoder;
    return 0;
}

u32 Mpeg2EncOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kNullPointer;
    Mpeg2EncGlobalInit();  // the check of the size writes macroblocks
    return Mpeg2EncCreate(handle, Mpeg2EncOpenParam::Of(param->tCodec), manager);
}

void Mpeg2EncEncodePicture(Mpeg2EncHandle& encoder) {
    Mpeg2EncRcClampQP(encoder.rc, encoder.key);
    // Within a sequence the rate must stay.
    if (encoder.key && encoder.toldFrameRate != encoder.rc.rates.frameRate) Mpeg2EncWriteSequenceEnd(encoder.writer);
    WriteHeaders(encoder.writer, encoder.geometry, encoder.rc.rates.frameRate, encoder.key);
    // Called once the headers are written, so that the position handed over is where the first row
    // begins.
    Mpeg2EncRcPictureInit(encoder.rc, encoder.geometry.MbRows(), encoder.writer.Position());
    if (encoder.key)
        Mpeg2EncCodeIFrame(encoder);
    else
        Mpeg2EncCodePFrame(encoder);
    Mpeg2EncRcPictureEnd(encoder.rc);
}

u32 Mpeg2EncProcess(void* handle, const VidEncInput* input, VidEncOutput* output) {
    if (!handle || !input || !output || !input->pu8Picture || !output->pu8Stream) return kNullPointer;
    Mpeg2EncHandle& encoder = *static_cast<Mpeg2EncHandle*>(handle);
    // The choice must precede the coding, since headers, quantiser and macroblock types all depend
    // on it. The counter learns the outcome only at the end, through Refuse or Deliver.
    encoder.key = encoder.counter.ChooseKey(input->l32ForceKey != 0);
    encoder.frames.TakeSource(input->pu8Picture, encoder.geometry);
    // The host's buffer must hold VID_MPEG2_MAX_BYTES; its length is not asked for.
    encoder.writer = BitWriter(output->pu8Stream, VID_MPEG2_MAX_BYTES);
    Mpeg2EncEncodePicture(encoder);
    const s64 bytes = encoder.writer.Flush();
    output->l32PictureType = encoder.key ? VID_PICTURE_I : 0;  // hosts know P pictures by 0 here
    // A refused picture never reaches the decoder, so the frames are not swapped and toldFrameRate
    // stays. The next P picture then still predicts from the last one delivered.
    if (encoder.writer.Overflow()) {
        const Mpeg2EncRates& rates = encoder.rc.rates;
        // The second argument tells that the picture was already coded with the coarsest quantiser
        // allowed. It is read before the rate control handles the refusal.
        encoder.counter.Refuse(encoder.key, encoder.rc.referenceQp >= rates.maxQp, rates.frameRate);
        Mpeg2EncRcRefusePicture(encoder.rc, bytes, encoder.key);
        output->l32Bytes = 0;
        return kErrors["ERR_VID_MPEG2ENC_BITSTREAM_EXCEED_128K"];
    }
    output->l32Bytes = static_cast<s32>(bytes);
    // Only key pictures carry the sequence header, so a rate changed in between, say from 25 to
    // 30, is told at the next one, behind a sequence end.
    if (encoder.key) encoder.toldFrameRate = encoder.rc.rates.frameRate;
    Mpeg2EncRcFrameUpdate(encoder.rc, 8 * bytes, encoder.key);
    // The reconstruction just made becomes the reference for the next picture.
    encoder.frames.Swap();
    encoder.counter.Deliver(encoder.key);
    return 0;
}

// Bad values leave what they would set as it is.
u32 Mpeg2EncSetParams(void* handle, const VidEncParam* record) {
    // The interval and the rates are judged apart, but the rates are taken all or none: one bad
    // quantiser bound also drops a new bit rate. The answer is 0 either way. Size and half-sample
    // choice stay as they were at opening.
    if (!handle || !record) return kNullPointer;
    Mpeg2EncHandle& encoder = *static_cast<Mpeg2EncHandle*>(handle);
    const auto param = Mpeg2EncOpenParam::Of(record->tCodec);
    if (param.keyInterval > 0) encoder.counter.keyInterval = param.keyInterval;
    if (CheckRates(param.rates) == 0) Mpeg2EncRcChange(encoder.rc, param.rates);
    return 0;
}

u32 Mpeg2EncGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("Version: video.mpeg2enc_v100.004", buffer, length, textLength,
                            {kNullPointer, kNullPointer, kErrors["ERR_VID_MPEG2ENC_BUFFER_LEN"]});
}

u32 Mpeg2EncGetStatus(void*, VidEncParam*) {
    return 0;
}

u32 Mpeg2EncDebug(void*, const char*) {
    return 0;
}

// Unlike the other modules, it answers with codes of its own.
u32 Mpeg2EncAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kNullPointer;
    // The start and end values only bound the range and are not errors themselves.
    if (code <= kErrors["ERR_VID_MPEG2ENC_START_VALUE"] || code >= kErrors["ERR_VID_MPEG2ENC_END_VALUE"])
        return kErrors["ERR_VID_MPEG2ENC_ERRORCODE_UNFOUND"];
    return kErrors.Analyze(code, length, buffer) ? kErrors["ERR_VID_MPEG2ENC_ERRORCODE_LENGTH_EXCESS_BUFLEN"] : 0;
}

u32 Mpeg2EncGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_MPEG2ENC_GETMEMSIZE_INPUT_POINT"];
    // A fixed figure, so that the answer does not vary with the record's layout; the build stops
    // if the record outgrows it. For sizes beyond the limits it is the whole answer, without an
    // error.
    constexpr s32 kPromisedRecordBytes = 11864;
    static_assert(sizeof(Mpeg2EncHandle) + 2 * 16 <= kPromisedRecordBytes);  // with the alignment of both blocks
    const Geometry geometry = {param->tCodec.l32Width, param->tCodec.l32Height};
    *bytes = kPromisedRecordBytes + (geometry.IsWithin(kMaxSize, kMaxSize) ? geometry.TwoFramesBytes() : 0);
    return 0;
}

// Filled by place, so the order must follow the members of VidEncoderOps.
constexpr VidEncoderOps kOperations = {Mpeg2EncOpen,      Mpeg2EncProcess,          Mpeg2EncClose,
                                       Mpeg2EncSetParams, Mpeg2EncGetVersion,       Mpeg2EncGetStatus,
                                       Mpeg2EncDebug,     Mpeg2EncAnalyzeErrorCode, Mpeg2EncGetMemSize};

}  // namespace
}  // namespace mpeg2enc

const VidEncoderDesc MPEG2_ENC = {VID_CODEC_MPEG2, &mpeg2enc::kOperations, "MPEG2_ENC"};

}  // namespace orv
