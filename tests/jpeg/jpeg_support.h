// Pictures and JPEG files for the tests of both codecs.
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "support/codec_instance.h"

namespace orv::test {

using Bytes = std::vector<u8>;

inline VidDecParam JpegDecParam(s32 maxWidth, s32 maxHeight) {
    VidDecParam param = {};
    param.tCodec = {VID_CODEC_JPEG, 0, maxWidth, maxHeight, nullptr};
    return param;
}

inline VidEncParam JpegEncParam(s32 width, s32 height, s32 quality, s32 layout = VID_YUV_420) {
    VidEncParam param = {};
    param.tCodec.u32CodecId = VID_CODEC_JPEG;
    param.tCodec.l32Width = width;
    param.tCodec.l32Height = height;
    param.tCodec.l32ToolFlags = quality;
    param.tCodec.l32InterlaceType = layout;
    return param;
}

struct DecodedJpeg {
    u32 result;
    VidDecOutput output;
};

// Input and picture lie in blocks of their very size, so that a sanitizer sees every byte too far.
inline DecodedJpeg DecodeJpeg(CodecInstance<VidDecoderOps>& decoder, const Bytes& file, Bytes& picture) {
    const Bytes exact(file);
    VidDecInput input = {};
    input.pu8Stream = exact.data();
    input.l32Length = static_cast<s32>(exact.size());
    DecodedJpeg decoded = {};
    decoded.output.pu8Picture = picture.data();
    decoded.result = decoder.Process(input, decoded.output);
    return decoded;
}

// Decodes a good file by itself; the picture has the size of the file's.
inline Bytes DecodeJpeg(const Bytes& file) {
    CodecInstance decoder(JPEG_DEC, JpegDecParam(1024, 1024));
    Bytes picture(1024 * 1024 * 3 / 2);
    const DecodedJpeg decoded = DecodeJpeg(decoder, file, picture);
    EXPECT_EQ(0u, decoded.result);
    picture.resize(static_cast<size_t>(decoded.output.l32Width) * decoded.output.l32Height * 3 / 2);
    return picture;
}

inline Bytes EncodeJpeg(const VidEncParam& param, Bytes picture) {
    CodecInstance encoder(JPEG_ENC, param);
    EXPECT_EQ(0u, encoder.opened);
    Bytes file(static_cast<size_t>(VID_JPEG_MAX_BYTES(param.tCodec.l32Width, param.tCodec.l32Height)));
    VidEncInput input = {picture.data(), 0, 0};
    VidEncOutput output = {file.data(), 0, 0};
    EXPECT_EQ(0u, encoder.Process(input, output));
    file.resize(static_cast<size_t>(output.l32Bytes));
    return file;
}

// Soft shapes, an edge and a little noise, in planar form with chroma planes of half the width.
inline Bytes DrawPicture(s32 width, s32 height, s32 chromaHeight) {
    std::mt19937 random(5);
    Bytes picture;
    const auto plane = [&](s32 columns, s32 rows, double step) {
        for (s32 y = 0; y < rows; ++y)
            for (s32 x = 0; x < columns; ++x) {
                const double shapes = 50 * std::sin(x * step) + 40 * std::cos(y * step * 0.7 + x * 0.02);
                const double edge = x + y > columns ? 20 : 0;
                picture.push_back(ClipU8(static_cast<s32>(120 + shapes + edge) + static_cast<s32>(random() % 5)));
            }
    };
    plane(width, height, 0.11);
    plane(width / 2, chromaHeight, 0.13);
    plane(width / 2, chromaHeight, 0.07);
    return picture;
}

}  // namespace orv::test
