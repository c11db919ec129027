/*
 * Sets up an encoder with a default record, feeds it synthetic pictures and takes its output
 * apart. Scene and Noise fill one shared 4:2:0 picture and pass it to Encode, which returns the
 * status, the picture type and a copy of the bytes. Unit types and sizes are then read off that
 * copy by its start codes. Reconstruction looks into the encoder's handle instead, so it shows the
 * reference planes as they stand after the latest call.
 */
#include "encoder_fixture.h"

#include <algorithm>
#include <random>

#include "common/base/copy_plane.h"

namespace orv::h265enc {
namespace {

std::vector<Bytes::const_iterator> StartCodes(const Bytes& stream) {
    const u8 code[] = {0, 0, 0, 1};
    std::vector<Bytes::const_iterator> starts;
    // The search resumes one byte after a hit, so the same code is not found twice. A unit behind
    // a three-byte code would count as part of the one before it.
    for (auto at = stream.begin(); (at = std::search(at, stream.end(), code, code + 4)) != stream.end(); ++at)
        starts.push_back(at);
    return starts;
}

// Falls from period / 2 to 0 and rises again: with 150, a value of 0 gives 75, 75 gives 0 and 149
// gives 74. Values must not be negative, or the result leaves that range.
s32 Triangle(s32 value, s32 period) {
    return std::abs(value % period - period / 2);
}

}  // namespace

Record::Record(s32 width, s32 height) {
    codec.u32CodecId = VID_CODEC_H265;
    codec.l32Width = width;
    codec.l32Height = height;
    codec.l32FrameRate = codec.l32FrameRateMin = codec.l32CaptureRate = 25;
    codec.l32QpMax = 51;
    codec.l32KeyInterval = 50;
    SetBitrates(200000, 200000);

    tools_.u32Type = VID_ITEM_H265_ENC_PARAM;
    tools_.u32CtuSize = 64;
    tools_.u32MaxCuDepth = 3;
    tools_.u32Log2MaxTu = 5;
    tools_.u32Log2MinTu = tools_.u32InterTuDepth = tools_.u32IntraTuDepth = 2;
    tools_.u32Deblocking = tools_.u32TileColumns = tools_.u32TileRows = 1;
}

void Record::SetBitrates(s32 lower, s32 upper) {
    codec.l32BitRateMin = lower;
    codec.l32BitRate = upper;
}

// The extension points at the member itself, so changes made through the returned reference reach
// the record. SetItem replaces it, and the other way round.
H265EncExtParam& Record::Tools() {
    codec.ptExtension = &tools_;
    return tools_;
}

void Record::SetItem(u32 type, s32 value) {
    item_ = {type, value, 0, {}};
    codec.ptExtension = &item_;
}

std::vector<s32> Coded::UnitTypes() const {
    std::vector<s32> types;
    for (const auto start : StartCodes(stream))
        types.push_back(start[4] >> 1);
    return types;
}

std::vector<size_t> Coded::UnitSizes() const {
    auto starts = StartCodes(stream);
    // The end closes the last unit; a stream without a start code yields no sizes.
    starts.push_back(stream.end());
    std::vector<size_t> sizes;
    for (size_t i = 1; i < starts.size(); ++i)
        sizes.push_back(static_cast<size_t>(starts[i] - starts[i - 1]));
    return sizes;
}

Encoder::Encoder(const Record& record)
    : CodecInstance(H265_ENC, record.param), width_(record.codec.l32Width), height_(record.codec.l32Height) {
    if (opened != 0) return;
    picture_.resize(static_cast<size_t>(width_ * height_ * 3 / 2));
    buffer_.resize(VID_H265_MAX_BYTES(width_, height_));
}

Coded Encoder::Scene(bool forceKey) {
    std::minstd_rand grain(static_cast<u32>(++time_));
    u8* sample = picture_.data();
    for (s32 y = 0; y < height_ * 3 / 2; ++y)  // the chroma planes are just more rows
        for (s32 x = 0; x < width_; ++x) {
            // Four units are one sample, so the two parts move by 5 / 4 and 14 / 4 samples a
            // picture, and both by 3 / 4 of a row: fractional motion.
            const s32 u = 4 * x + (x + y / 2 < width_ * 2 / 3 ? 5 : 14) * time_, v = 4 * y + 3 * time_;
            // At most 30 + 75 + 61 + 40 + 3 = 209, so the cast does not wrap.
            const s32 texture = Triangle(u, 150) + Triangle(u + 2 * v, 122) + (u / 90 + v / 70) % 2 * 40;
            *sample++ = static_cast<u8>(30 + texture + static_cast<s32>(grain() % 4));
        }
    return Encode(forceKey);
}

Coded Encoder::Noise(bool forceKey) {
    // Noise does not advance the time, so calls in a row draw the same samples.
    std::minstd_rand random(static_cast<u32>(time_));
    std::ranges::generate(picture_, [&] { return static_cast<u8>(random() >> 8); });
    return Encode(forceKey);
}

Coded Encoder::Encode(bool forceKey) {
    const VidEncInput input = {picture_.data(), forceKey, 0};
    VidEncOutput output = {buffer_.data(), 1, -1};
    const u32 status = Process(input, output);
    return {status, output.l32PictureType, Bytes(buffer_.begin(), buffer_.begin() + output.l32Bytes)};
}

Bytes Encoder::Reconstruction() const {
    Bytes picture(picture_.size());
    const auto packed = H265EncBlockBuf::Packed(picture.data(), width_, height_);
    for (s32 c = kLuma; c <= kCr; ++c) {
        const Plane from = Handle().reference.planes.plane[c], to = packed.plane[c];
        CopyPlane(from.samples, from.stride, to.samples, to.stride, c ? width_ / 2 : width_, c ? height_ / 2 : height_);
    }
    return picture;
}

}  // namespace orv::h265enc
