// benchmark_jpeg WIDTH HEIGHT QUALITY <pictures.yuv >pictures.jpg: encodes every picture and decodes it again, and
// tells on standard error how many milliseconds of processor time each took. scripts/benchmark needs it because
// orvconvert handles one JPEG picture a run, which would measure the start of a process.
#include <orvcodec/orvcodec.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <vector>

namespace {

void Check(uint32_t error) {
    if (!error) return;
    std::fprintf(stderr, "error 0x%08X\n", error);
    std::exit(1);
}

template <class Call>
double Milliseconds(Call call) {
    const std::clock_t start = std::clock();
    Check(call());
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 4) return 2;
    const int32_t width = std::atoi(arguments[1]), height = std::atoi(arguments[2]);
    const VidPictureDesc desc = {VID_YUV_420, VID_IMAGE_FRAME, width, height, width, width / 2};

    VidEncParam encParam = {};
    encParam.tCodec.u32CodecId = VID_CODEC_JPEG;
    encParam.tCodec.l32Width = width;
    encParam.tCodec.l32Height = height;
    encParam.tCodec.l32ToolFlags = std::atoi(arguments[3]);
    encParam.tInput = encParam.tPicture = desc;
    VideoUnitEncoder* encoder = nullptr;
    Check(VideoUnitEncoderOpen(&encoder, &encParam));

    VidDecParam decParam = {};
    decParam.tCodec = {VID_CODEC_JPEG, 0, width, height, nullptr};
    decParam.tOutput = desc;
    VideoUnitDecoder* decoder = nullptr;
    Check(VideoUnitDecoderOpen(&decoder, &decParam));

    std::vector<uint8_t> picture(width * height * 3 / 2), stream(VID_JPEG_MAX_BYTES(width, height));
    double encoding = 0, decoding = 0;
    int pictures = 0;
    for (; std::fread(picture.data(), picture.size(), 1, stdin) == 1; ++pictures) {
        const VidEncInput raw = {picture.data(), 0, 0};
        VidEncOutput coded = {stream.data(), 0, 0};
        encoding += Milliseconds([&] { return VideoUnitEncoderProcess(encoder, &raw, &coded); });
        std::fwrite(stream.data(), 1, coded.l32Bytes, stdout);

        VidDecInput input = {};
        input.pu8Stream = stream.data();
        input.l32Length = coded.l32Bytes;
        VidDecOutput output = {};
        output.pu8Picture = picture.data();
        decoding += Milliseconds([&] { return VideoUnitDecoderProcess(decoder, &input, &output); });
    }
    std::fprintf(stderr, "%f %f\n", encoding / pictures, decoding / pictures);
    Check(VideoUnitEncoderClose(encoder));
    Check(VideoUnitDecoderClose(decoder));
}
