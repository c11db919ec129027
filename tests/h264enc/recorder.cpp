#include "h264enc/recorder.h"

#include <algorithm>

#include "common/base/copy_plane.h"

namespace orv::h264enc {
namespace {

constexpr size_t kGuardBytes = 64;
constexpr u8 kGuard = 0xA5;

// Rounded like a sine, from -64 to 64, with a period of 256.
s32 Wave(s32 phase) {
    const s32 height = (phase & 127) * (128 - (phase & 127)) / 64;
    return phase & 128 ? -height : height;
}

// At a position in quarter samples.
s32 Texture(s32 x, s32 y) {
    return 128 + Wave(2 * x + Wave(y) / 2) * 3 / 4 + Wave(3 * y) * Wave(x / 2) / 100 + Wave(13 * x + 9 * y) / 4;
}

s32 SampleOf(Scene scene, s32 x, s32 y, s32 time, std::minstd_rand& random) {
    if (scene == Scene::kNoise) return static_cast<s32>(random() >> 8 & 255);
    if (scene == Scene::kCard) return (x / 16 + y / 16 + time / 2) % 2 * 255;
    if (scene == Scene::kStill) return Texture(4 * x, 4 * y);
    const s32 speed = scene == Scene::kRacing ? 7 * (time % 2 ? time : -time) : time;
    const s32 patch = (x / 24 * 5 + y / 24 * 3) % 8;
    if (patch == 0) return Texture(4 * x - 10 * speed, 4 * y + 5 * speed);
    if (patch == 3) return 60 + time * 37 % 100 + (x + time * y) % 16 / 8 * (time % 3) * 30;
    return Texture(4 * x + 5 * speed, 4 * y - 3 * speed);
}

Bytes Reconstruction(const H264EncHandle& encoder) {
    const s32 width = encoder.layout.width, height = encoder.layout.height, stride = encoder.layout.LumaStride();
    Bytes samples(static_cast<size_t>(width * height * 3 / 2));
    CopyPlane(encoder.reference.y, stride, samples.data(), width, width, height);
    CopyPlane(encoder.reference.u, stride / 2, samples.data() + width * height, width / 2, width / 2, height / 2);
    CopyPlane(encoder.reference.v, stride / 2, samples.data() + width * height * 5 / 4, width / 2, width / 2,
              height / 2);
    return samples;
}

bool EndsWithDigest(const Bytes& picture, bool packets) {
    const Bytes last = UnitsOf(picture, packets).back();
    return (last[0] & 31) == kNalSei;
}

}  // namespace

VidEncParam Record(s32 width, s32 height, u32 flags, const void* items) {
    VidEncParam param = {};
    VidEncCodecPart& codec = param.tCodec;
    codec.u32CodecId = VID_CODEC_H264;
    codec.l32Width = width;
    codec.l32Height = height;
    codec.l32FrameRate = codec.l32FrameRateMin = codec.l32CaptureRate = 25;
    codec.l32BitRate = codec.l32BitRateMin = 2000 + width * height * 20;
    codec.l32QpMax = kMaxQp;
    codec.l32KeyInterval = 100;
    codec.l32ToolFlags = static_cast<s32>(flags);
    codec.ptExtension = items;
    return param;
}

VidEncParam WithQp(VidEncParam param, s32 qp) {
    param.tCodec.l32QpMin = param.tCodec.l32QpMax = qp;
    return param;
}

VidEncParam WithFields(VidEncParam param) {
    param.tCodec.l32Interlaced = 1;
    param.tCodec.l32InterlaceType = VID_IMAGE_FIELD;
    return param;
}

Items::Items(std::initializer_list<VidSwitchItem> switches, s32 bands)
    : switches_(switches), threads_{VID_ITEM_ENC_THREADS, bands, 0, {}} {
    for (const VidSwitchItem& item : switches_)
        pointers_.push_back(reinterpret_cast<const VidParamItem*>(&item));
    if (bands) pointers_.push_back(reinterpret_cast<const VidParamItem*>(&threads_));
    list_ = {VID_PARAM_LIST_MAGIC, static_cast<s32>(pointers_.size()), pointers_.data()};
}

Bytes MakePicture(Scene scene, s32 width, s32 height, s32 time) {
    std::minstd_rand random(static_cast<u32>(time + 1));
    Bytes samples;
    samples.reserve(static_cast<size_t>(width * height * 3 / 2));
    for (s32 plane = 0; plane < 3; ++plane)
        for (s32 y = 0; y < height; y += plane ? 2 : 1)
            for (s32 x = 0; x < width; x += plane ? 2 : 1)
                samples.push_back(ClipU8(SampleOf(scene, x, y, time, random)) ^ (plane == 2 ? 255 : 0));
    return samples;
}

std::vector<Bytes> UnitsOf(const Bytes& picture, bool packets) {
    std::vector<Bytes> units;
    if (packets) {
        auto next = picture.begin() + kPacketTableBytes;
        for (s32 i = 0; i < kPacketTableEntries && VidPacketLength(picture.data(), i); ++i) {
            units.emplace_back(next, next + VidPacketLength(picture.data(), i));
            next += std::ssize(units.back());
        }
        EXPECT_TRUE(next == picture.end());
        return units;
    }
    const Bytes startCode = {0, 0, 0, 1};
    for (auto next = picture.begin(); next != picture.end();) {
        const auto first = next + 4;
        next = std::search(first, picture.end(), startCode.begin(), startCode.end());
        units.emplace_back(first, next);
    }
    return units;
}

Recorder::Recorder(const VidEncParam& record) : param(record), codec(H264_ENC, record) {
    EXPECT_EQ(codec.opened, 0u);
    const auto [width, height] = std::pair{record.tCodec.l32Width, record.tCodec.l32Height};
    const bool large = ItemValue(record.tCodec, VID_ITEM_ENC_LARGE_OUTPUT, 0) == 1;
    buffer_.assign(
        static_cast<size_t>(large ? VID_H264_LARGE_MAX_BYTES(width, height) : VID_H264_MAX_BYTES(width, height)) +
            kGuardBytes,
        kGuard);
}

u32 Recorder::Encode(Scene scene, bool forceKey) {
    Bytes samples = MakePicture(scene, param.tCodec.l32Width, param.tCodec.l32Height, time++);
    const VidEncInput input = {samples.data(), forceKey, 0};
    output = {buffer_.data(), -1, -1};
    const u32 result = codec.Process(input, output);
    EXPECT_EQ(Bytes(buffer_.end() - kGuardBytes, buffer_.end()), Bytes(kGuardBytes, kGuard));
    EXPECT_EQ(output.l32Bytes == 0, output.l32PictureType == VID_PICTURE_NONE);
    EXPECT_TRUE(result == 0 || output.l32Bytes == 0);
    if (output.l32Bytes > 0) {
        pictures.emplace_back(buffer_.begin(), buffer_.begin() + output.l32Bytes);
        reconstructions.push_back(Reconstruction(Handle()));
    }
    return result;
}

void Recorder::EncodeMany(Scene scene, s32 count) {
    for (s32 i = 0; i < count; ++i)
        ASSERT_EQ(Encode(scene), 0u) << "picture " << time - 1;
}

void Recorder::ExpectDecodes() const {
    const VidSwitchItem checkDigest = {VID_ITEM_DEC_DIGEST_CHECK, 1};
    VidDecParam record = {};
    record.tCodec = {VID_CODEC_H264, 0, AlignUp(param.tCodec.l32Width, 16), AlignUp(param.tCodec.l32Height, 16),
                     &checkDigest};
    test::CodecInstance decoder(H264_DEC, record);
    ASSERT_EQ(decoder.opened, 0u);
    Bytes samples(static_cast<size_t>(record.tCodec.l32MaxWidth * record.tCodec.l32MaxHeight * 3 / 2));
    size_t decoded = 0;
    for (size_t i = 0; decoded < pictures.size(); ++i) {
        VidDecInput input = {};
        input.u8Flush = i >= pictures.size();
        if (!input.u8Flush) {
            input.pu8Stream = pictures[i].data();
            input.l32Length = static_cast<s32>(pictures[i].size());
        }
        VidDecOutItem digest = {VID_ITEM_DEC_OUT_DIGEST, 0, {}, 0};
        VidDecOutput result = {};
        result.pu8Picture = samples.data();
        result.ptItems = &digest;
        const u32 answer = decoder.Process(input, result);
        if (!input.u8Flush && EndsWithDigest(pictures[i], param.tCodec.l32PacketMode)) {
            EXPECT_EQ(digest.l32Value, 1) << "picture " << i;
        }
        if (answer == VID_NO_PICTURE && !input.u8Flush) continue;
        ASSERT_EQ(answer, 0u) << "picture " << i;
        const Bytes& expected = reconstructions[decoded++];
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), samples.begin())) << "picture " << decoded - 1;
    }
}

}  // namespace orv::h264enc
