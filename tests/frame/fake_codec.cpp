/*
 * Stands in for the real encoders and decoders behind their descriptor tables, so that tests can
 * drive the frame around them. Each call takes its answer from the thread's script and leaves what
 * it saw in the thread's record. Open takes two blocks from the video manager and fills the second
 * with a pattern; Process and Close check that pattern, so a stray write by anybody else shows up
 * as damage. The encoder copies the picture it is given, and the decoder paints a computed one.
 * Handles must go through Open, then Process, then Close.
 */
#include "fake_codec.h"

#include <algorithm>
#include <cstring>

#include "common/errors/error_names.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/video_manager.h"

namespace orv {

FakeScript& Script() {
    // Lives as long as the thread, so settings carry over from call to call until somebody assigns
    // a fresh script.
    static thread_local FakeScript script;
    return script;
}

FakeRecord& Record() {
    static thread_local FakeRecord record;
    return record;
}

// Luma rises by 10 every 8 columns and by 1 every line: x = 32, y = 0 gives 40. Large places wrap
// at 256. Chroma is flat, 150 in plane 1 and 200 in plane 2.
uint8_t FakeSample(int plane, int x, int y) {
    return static_cast<uint8_t>(plane == 0 ? x / 8 * 10 + y : 100 + 50 * plane);
}

namespace {

struct FakeCodec {
    VideoManager* manager;
    u8* memory;  // the rest of what GetMemSize answered
    s32 memoryBytes;
    s32 width, height;
};

constexpr u8 kPattern = 0x5A;

bool IsIntact(const FakeCodec& codec) {
    return std::all_of(codec.memory, codec.memory + codec.memoryBytes, [](u8 byte) { return byte == kPattern; });
}

void Sizes(const VidEncParam& param, FakeCodec& codec) {
    codec.width = param.tCodec.l32Width;
    codec.height = param.tCodec.l32Height;
}

void Sizes(const VidDecParam& param, FakeCodec& codec) {
    codec.width = param.tCodec.l32MaxWidth;
    codec.height = param.tCodec.l32MaxHeight;
}

u32 Code(FakeCodec& codec, const VidEncInput* input, VidEncOutput* output) {
    // One luma byte a pixel and two quarter-size chroma planes: 64x48 gives 4608 bytes, and that
    // many are read from the input.
    const s32 bytes = codec.width * codec.height * 3 / 2;
    Record().picture.assign(input->pu8Picture, input->pu8Picture + bytes);
    Record().forceKey = input->l32ForceKey;
    output->l32Bytes = bytes;
    output->l32PictureType = VID_PICTURE_I;
    return Script().processAnswer;
}

u32 Code(FakeCodec& codec, VidDecInput* input, VidDecOutput* output) {
    const s32 width = Script().width ? Script().width : codec.width;
    const s32 height = Script().height ? Script().height : codec.height;
    Record().decodedInto = output->pu8Picture;
    output->u8LastPicture = 1;
    // A plain error returns before a sample is written, yet the record and the last-picture flag
    // are already set. With writesInSpite the picture is painted and the error still returned at
    // the end.
    if (Script().processAnswer && !Script().writesInSpite) return Script().processAnswer;
    if (Script().writesInSpite) output->l32NoPicture = kDecFilledPicture;
    // The planes follow each other without padding, whatever stride the caller has in mind; chroma
    // sides round down when the picture's are odd.
    u8* sample = output->pu8Picture;
    for (int plane = 0; plane < 3; ++plane)
        for (int y = 0; y < (plane ? height / 2 : height); ++y)
            for (int x = 0; x < (plane ? width / 2 : width); ++x)
                *sample++ = FakeSample(plane, x, y);
    output->l32Width = width;
    output->l32Height = height;
    output->l32PictureType = VID_PICTURE_P;
    output->l32ImageType = Script().imageType;
    output->u32UserValue = input->u32UserValue;
    return Script().processAnswer;
}

// A codec that takes kBytesAPixel / 8 of the picture's area.
template <class Param, class Input, class Output, u32 kId, s32 kEighths>
struct Fake {
    // The product is formed in 64 bits, so large sides don't overflow before the division. 64x48
    // with 8 eighths gives 3072 / 8 * 8 + 1024 = 4096 bytes.
    static u32 GetMemSize(const Param* param, s32* bytes) {
        FakeCodec sizes = {};
        Sizes(*param, sizes);
        *bytes = static_cast<s32>(s64{sizes.width} * sizes.height / 8 * kEighths + 1024);
        return 0;
    }

    static u32 Open(void** handle, const Param* param, VideoManager* manager) {
        Record().codecId = kId;
        if (Script().openAnswer) return Script().openAnswer;
        auto* codec = static_cast<FakeCodec*>(VideoManagerSlowMalloc(manager, sizeof(FakeCodec), 16));
        if (!codec) return kFakeCodecError;
        s32 bytes = 0;
        GetMemSize(param, &bytes);
        codec->manager = manager;
        // Both blocks have to fit into what GetMemSize answered, so the codec's own record and 32
        // further bytes come off first.
        const s32 rest = bytes - static_cast<s32>(sizeof(FakeCodec)) - 32;
        codec->memoryBytes = kId == VID_CODEC_H265 ? rest / 8 : rest;  // some codecs answer more than they take
        codec->memory = static_cast<u8*>(VideoManagerSlowMalloc(manager, codec->memoryBytes, 16));
        if (!codec->memory) return kFakeCodecError;
        std::memset(codec->memory, kPattern, static_cast<size_t>(codec->memoryBytes));
        Sizes(*param, *codec);
        *handle = codec;
        // Counted after both allocations have succeeded, since a failed Open gets no Close and the
        // fixture compares the two counts.
        ++Record().opened;
        return 0;
    }

    static u32 Process(void* handle, Input* input, Output* output) {
        auto& codec = *static_cast<FakeCodec*>(handle);
        Record().codecId = kId;
        // Or-ed in, so that a later intact check can't wipe out damage found earlier.
        Record().damaged |= !IsIntact(codec);
        return Code(codec, input, output);
    }

    static u32 Close(void* handle) {
        auto* codec = static_cast<FakeCodec*>(handle);
        // The check has to come before the memory goes back, and the pattern block goes back
        // before the record that holds its pointer.
        Record().damaged |= !IsIntact(*codec);
        VideoManagerSlowFree(codec->manager, codec->memory);
        VideoManagerSlowFree(codec->manager, codec);
        ++Record().closed;
        return Script().closeAnswer;
    }

    static u32 SetParam(void*, const Param*) { return Script().setParamAnswer; }

    static u32 GetVersion(char* buffer, s32, s32* textLength) {
        std::strcpy(buffer, "fake");
        *textLength = 4;
        return 0;
    }

    static u32 GetStatus(void*, Param* param) {
        param->tCodec.u32CodecId = kId;
        return 0;
    }

    static u32 Debug(void*, const char* command) {
        return std::strstr(command, "h=vid/enc/h264_1") ? 0 : kFakeCodecError;
    }

    static u32 AnalyzeErrorCode(u32 code, s32 length, char* buffer) {
        static constexpr const char* kNames[] = {"ERR_VID_FAKE"};
        return ErrorNames(kFakeCodecError, kNames).Analyze(code, length, buffer);
    }

    static constexpr VidCodecOps<Param, Input, Output> kFull = {
        Open, Process, Close, SetParam, GetVersion, GetStatus, Debug, AnalyzeErrorCode, GetMemSize};
    // Leaves GetStatus, Debug and AnalyzeErrorCode null, so the frame also meets codecs without
    // these entries. The initializers go by position and must keep the order of the table.
    static constexpr VidCodecOps<Param, Input, Output> kLean = {Open,    Process, Close,   SetParam,  GetVersion,
                                                                nullptr, nullptr, nullptr, GetMemSize};
};

template <u32 kId, s32 kEighths>
using FakeEncoder = Fake<VidEncParam, const VidEncInput, VidEncOutput, kId, kEighths>;
template <u32 kId, s32 kEighths>
using FakeDecoder = Fake<VidDecParam, VidDecInput, VidDecOutput, kId, kEighths>;

}  // namespace

// The H.265 pair takes more memory than the H.264 pair, and SVAC2 more than SVAC.
const VidEncoderDesc H264_ENC = {VID_CODEC_H264, &FakeEncoder<VID_CODEC_H264, 8>::kFull, "H264_ENC"};
const VidEncoderDesc H265_ENC = {VID_CODEC_H265, &FakeEncoder<VID_CODEC_H265, 16>::kLean, "H265_ENC"};
const VidEncoderDesc JPEG_ENC = {VID_CODEC_JPEG, &FakeEncoder<VID_CODEC_JPEG, 1>::kFull, "JPEG_ENC"};
const VidDecoderDesc H264_DEC = {VID_CODEC_H264, &FakeDecoder<VID_CODEC_H264, 8>::kFull, "H264_DEC"};
const VidDecoderDesc H265_DEC = {VID_CODEC_H265, &FakeDecoder<VID_CODEC_H265, 16>::kLean, "H265_DEC"};
const VidDecoderDesc JPEG_DEC = {VID_CODEC_JPEG, &FakeDecoder<VID_CODEC_JPEG, 1>::kFull, "JPEG_DEC"};
const VidDecoderDesc SVAC_DEC = {VID_CODEC_SVAC, &FakeDecoder<VID_CODEC_SVAC, 8>::kFull, "SVAC_DEC"};
const VidDecoderDesc SVAC2_DEC = {VID_CODEC_SVAC2, &FakeDecoder<VID_CODEC_SVAC2, 24>::kLean, "SVAC2_DEC"};

}  // namespace orv
