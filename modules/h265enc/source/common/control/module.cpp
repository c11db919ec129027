// The module's operations other than Process, and the memory of an instance.
#include <algorithm>
#include <new>

#include "common/version/version_text.h"
#include "h265enc/include/encoder.h"
#include "h265enc/include/errors.h"
#include "h265enc/include/kernels.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/memory_plan.h"

namespace orv {
namespace h265enc {
namespace {

constexpr u32 kLine = 64;  // of the cache

s64 PlaneSamples(const H265EncConfig& config) {
    return s64{config.Stride()} * (config.codedHeight + 2 * config.Border());
}

// The sizes of what each CTU has.
s32 CtuSamples(const H265EncConfig& config) {
    return config.CtuSize() * config.CtuSize();
}
s32 CusPerCtu(const H265EncConfig& config) {
    return 1 << 2 * config.splitDepth;
}

// Uniform spacing.
H265EncTile InitTiles(const H265EncConfig& config, s32 index) {
    const auto column = [&](s32 i) { return i * config.ctuColumns / config.tileColumns; };
    const auto row = [&](s32 j) { return j * config.ctuRows / config.tileRows; };
    const s32 i = index % config.tileColumns, j = index / config.tileColumns;
    return {column(i), row(j), column(i + 1) - column(i), row(j + 1) - row(j)};
}

// Noise at QP 0 takes less than half of this.
s64 MostBytes(const H265EncConfig& config, s64 ctus) {
    constexpr s64 kBytesPerLumaSample = 6, kHeaderBytes = 512;
    return std::min<s64>(config.maxPictureBytes, ctus * CtuSamples(config) * kBytesPerLumaSample + kHeaderBytes);
}

void PlanTile(MemoryPlan& plan, const H265EncConfig& config, s32 index, H265EncContext* context) {
    const H265EncTile tile = InitTiles(config, index);
    const s64 ctus = s64{tile.width} * tile.height, outputBytes = MostBytes(config, ctus);
    const bool anyLength = config.sao || ctus > config.MaxTileSlices();  // of a slice
    const s64 unitBytes = anyLength ? outputBytes : std::min(outputBytes, config.maxSliceBytes + MostBytes(config, 1));
    plan.Block(context ? &context->stream.unit : nullptr, unitBytes, kLine);
    if (index > 0) plan.Block(context ? &context->output : nullptr, outputBytes, kLine);
    if (!context) return;
    context->stream.unitCapacity = unitBytes;
    context->outputCapacity = outputBytes;
}

void PlanTiles(MemoryPlan& plan, const H265EncHandle& encoder) {
    for (s32 i = 0; i < encoder.config.TileCount(); ++i)
        PlanTile(plan, encoder.config, i, encoder.contexts ? &encoder.contexts[i] : nullptr);
}

void PlanPaddedInput(MemoryPlan& plan, H265EncHandle& encoder) {
    plan.Block(&encoder.paddedInput, s64{encoder.config.codedWidth} * encoder.config.codedHeight * 3 / 2, kLine);
}

void PlanPictures(MemoryPlan& plan, H265EncHandle& encoder) {
    const H265EncConfig& config = encoder.config;
    const s64 plane = PlaneSamples(config);
    plan.Block(&encoder.reconstruction.memory, plane * 3 / 2, kLine);
    plan.Block(&encoder.reference.memory, plane * 3 / 2, kLine);
    if (config.sao) plan.Block(&encoder.deblocked.memory, plane * 3 / 2, kLine);
    plan.Block(&encoder.halfPel.intermediate, plane, kLine);
    plan.Block(&encoder.halfPel.horizontal, plane, kLine);
    plan.Block(&encoder.halfPel.vertical, plane, kLine);
    plan.Block(&encoder.halfPel.diagonal, plane, kLine);
    if (config.Padded()) PlanPaddedInput(plan, encoder);
}

void PlanRecords(MemoryPlan& plan, H265EncHandle& encoder) {
    const H265EncConfig& config = encoder.config;
    const s64 ctus = config.CtuCount(), waiting = config.sao ? ctus : config.TileCount();
    plan.Block(&encoder.contexts, config.TileCount(), kLine);
    plan.Block(&encoder.ctus, ctus);
    plan.Block(&encoder.cus, ctus * CusPerCtu(config));
    plan.Block(&encoder.partitions, ctus * CtuSamples(config) / 16, kLine);
    plan.Block(&encoder.nodes, waiting * CtuSamples(config) / 16, kLine);
    plan.Block(&encoder.levels, waiting * CtuSamples(config) * 3 / 2, kLine);
    if (config.sao) plan.Block(&encoder.sao, ctus);
    plan.Block(&encoder.rateControl.rows, config.ctuRows);
}

void PlacePlanes(H265EncPicture& picture, const H265EncConfig& config) {
    if (!picture.memory) return;
    picture.planes = H265EncBlockBuf::Packed(picture.memory, config.Stride(), config.codedHeight + 2 * config.Border())
                         .At(config.Border(), config.Border());
}

void H265EncInitCU(H265EncCTU& ctu, const H265EncConfig& config, s32 address) {
    ctu.address = address;
    ctu.x = address % config.ctuColumns * config.CtuSize();
    ctu.y = address / config.ctuColumns * config.CtuSize();
}

// Gives a CTU its share of the arrays; without SAO those of a tile use the same nodes and levels in turn.
void CreateCUContext(H265EncCTU& ctu, const H265EncHandle& encoder, s32 tileIndex) {
    const H265EncConfig& config = encoder.config;
    const ptrdiff_t samples = CtuSamples(config), waiting = config.sao ? ctu.address : tileIndex;
    ctu.cus = encoder.cus + ptrdiff_t{ctu.address} * CusPerCtu(config);
    ctu.nodes = encoder.nodes + waiting * samples / 16;
    ctu.levels[kLuma] = encoder.levels + waiting * samples * 3 / 2;
    ctu.levels[kCb] = ctu.levels[kLuma] + samples;
    ctu.levels[kCr] = ctu.levels[kCb] + samples / 4;
}

void H265EncoderOpenInternal(H265EncHandle& encoder, s32 index) {
    H265EncContext& context = encoder.contexts[index];
    context.encoder = &encoder;
    context.config = encoder.config;
    context.index = index;
    context.tile = InitTiles(encoder.config, index);
    ForEachAddress(context, [&](s32 address) {
        H265EncInitCU(encoder.ctus[address], encoder.config, address);
        CreateCUContext(encoder.ctus[address], encoder, index);
    });
    if (encoder.config.sao) H265EncCreateNonDBFilterInfo(context);
}

LowRate ChooseLowRate(const H265EncConfig& config, const VidEncCodecPart& codec) {
    if (config.codedWidth < 1280 || config.codedHeight < 720) return LowRate::kNo;
    if (codec.l32BitRateMin <= 1024000 && codec.l32FrameRateMin > 30) return LowRate::kAlways;
    const bool fullHd = config.codedWidth >= 1920 && config.codedHeight >= 1080;
    return codec.l32BitRateMin < (fullHd ? 1000000 : 700000) ? LowRate::kWhenOverTarget : LowRate::kNo;
}

void H265EncRateControlChange(H265EncHandle& encoder, const VidEncCodecPart& codec) {
    const H265EncConfig& config = encoder.config;
    const s32 qp =
        InitalQp4DynamicKeyFrame(config.codedWidth, config.codedHeight, codec.l32FrameRate, codec.l32BitRate);
    RateControlChange(encoder.rateControl, codec,
                      {qp, s64{config.codedWidth} * config.codedHeight, config.fields, config.maxPictureBytes});
}

// Also takes what a failed Open has left.
u32 H265EncoderClose(void* handle) {
    auto* encoder = static_cast<H265EncHandle*>(handle);
    if (!encoder) return kErrors["ERR_VID_H265ENC_INPUT_PARAM"];
    encoder->workers.Close();
    OSCloseCritiSec(encoder->rateControl.lock);
    MemoryPlan plan = MemoryPlan::Releasing(encoder->manager);
    PlanTiles(plan, *encoder);
    PlanPictures(plan, *encoder);
    PlanRecords(plan, *encoder);
    plan.Block(&encoder, 1, kLine);
    return 0;
}

u32 Build(H265EncHandle& encoder, MemoryPlan& plan, const VidEncCodecPart& codec) {
    const H265EncConfig& config = encoder.config;
    PlanRecords(plan, encoder);
    if (plan.Failed()) return kErrors["ERR_VID_H265ENC_SLOW_MEM"];
    PlanPictures(plan, encoder);
    PlanTiles(plan, encoder);
    if (plan.Failed()) return kErrors["ERR_VID_H265ENC_SLOW_MEM"];

    for (H265EncPicture* picture : {&encoder.reconstruction, &encoder.reference, &encoder.deblocked})
        PlacePlanes(*picture, config);
    for (s32 i = 0; i < config.TileCount(); ++i)
        H265EncoderOpenInternal(encoder, i);
    encoder.functions = ChooseCUFunctions(config);
    encoder.lowRate = ChooseLowRate(config, codec);
    encoder.rateControl.keySizeMode = config.keySizeMode;
    encoder.rateControl.stepsDownFromQp0 = true;
    H265EncRateControlChange(encoder, codec);

    if (config.TileCount() > 1 && !(encoder.rateControl.lock = OSCreateCritiSec()))
        return kErrors["ERR_VID_H265ENC_FAST_MEM"];
    if (!encoder.workers.Open(config.TileCount(), config.cpu, false)) return kErrors["ERR_VID_H265ENC_FAST_MEM"];
    OSBindCurrentThread2CPU(config.cpu[0]);
    return 0;
}

u32 H265EncoderOpen(void** handle, const VidEncParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_VID_H265ENC_INPUT_PARAM"];
    H265EncGlobalInit();
    H265EncConfig config = {};
    if (const u32 error = CheckParam(param->tCodec)) return error;
    if (const u32 error = CheckForeignItems(param->tCodec.ptExtension)) return error;
    if (const u32 error = H265EncConfigure(config, param->tCodec)) return error;

    MemoryPlan plan = MemoryPlan::Taking(manager);
    H265EncHandle* encoder = nullptr;
    plan.Block(&encoder, 1, kLine);
    if (plan.Failed()) return kErrors["ERR_VID_H265ENC_FAST_MEM"];
    new (encoder) H265EncHandle();
    encoder->manager = manager;
    encoder->config = config;
    encoder->counter.keyInterval = param->tCodec.l32KeyInterval;
    if (const u32 error = Build(*encoder, plan, param->tCodec)) {
        H265EncoderClose(encoder);
        return error;
    }
    *handle = encoder;
    return 0;
}

u32 H265EncoderSetParams(void* handle, const VidEncParam* param) {
    if (!handle || !param) return kErrors["ERR_VID_H265ENC_INPUT_PARAM"];
    if (const u32 error = CheckRates(param->tCodec)) return error;
    H265EncRateControlChange(*static_cast<H265EncHandle*>(handle), param->tCodec);
    return 0;
}

u32 H265EncoderGetVersion(char* buffer, s32 length, s32* textLength) {
    constexpr u32 kError = kErrors["ERR_VID_H265ENC_GET_VERSION"];
    return WriteVersionText("Version: video.h265enc_v102.012", buffer, length, textLength, {kError, kError, kError});
}

u32 H265EncoderAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    return kErrors.Analyze(code, length, buffer);
}

// A record without a valid geometry is answered with the handle alone: it is for Open to name what is wrong.
s64 BytesFor(const VidEncCodecPart& codec) {
    H265EncHandle encoder = {};
    MemoryPlan plan = MemoryPlan::Counting();
    plan.Block<H265EncHandle>(nullptr, 1, kLine);
    if (H265EncConfigure(encoder.config, codec) != 0) return plan.Bytes();
    PlanRecords(plan, encoder);
    PlanPictures(plan, encoder);
    PlanTiles(plan, encoder);
    if (!encoder.config.Padded()) PlanPaddedInput(plan, encoder);
    return plan.Bytes();
}

// The frame opens a smaller size in the same memory, so the answer has room for what only some sizes need: the padded
// input, SAO, and the long slices that come sooner where fewer are allowed. The largest pictures need about 1 GB.
u32 H265EncoderGetMemSize(const VidEncParam* param, s32* bytes) {
    if (!param || !bytes) return kErrors["ERR_VID_H265ENC_GETMEMSIZE_INPUT_POINT"];
    if (const u32 error = CheckThreadItem(param->tCodec.ptExtension)) return error;
    s64 most = BytesFor(param->tCodec);
    for (const auto& [width, height] : {std::pair{kSaoWidth, kSaoHeight}, {720, 576}, {704, 576}}) {
        VidEncCodecPart smaller = param->tCodec;
        smaller.l32Width = std::min(smaller.l32Width, width);
        smaller.l32Height = std::min(smaller.l32Height, height);
        most = std::max(most, BytesFor(smaller));
    }
    *bytes = static_cast<s32>(most);
    return 0;
}

constexpr VidEncoderOps kOperations = {.Open = H265EncoderOpen,
                                       .Process = H265EncoderProcess,
                                       .Close = H265EncoderClose,
                                       .SetParam = H265EncoderSetParams,
                                       .GetVersion = H265EncoderGetVersion,
                                       .GetStatus = nullptr,
                                       .Debug = nullptr,
                                       .AnalyzeErrorCode = H265EncoderAnalyzeErrorCode,
                                       .GetMemSize = H265EncoderGetMemSize};

}  // namespace
}  // namespace h265enc

const VidEncoderDesc H265_ENC = {VID_CODEC_H265, &h265enc::kOperations, "H265_ENC"};

}  // namespace orv
