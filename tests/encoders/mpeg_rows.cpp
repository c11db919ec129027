// The rows of the MPEG-4, H.263 and MPEG-2 encoders in the table that the shared encoder tests go through.
#include "encoder_rows.h"
#include "mpegenc/insides.h"

namespace orv::test {
namespace {

void DrawQuality(const Draw& draw) {
    draw.codec.l32ToolFlags = draw.dice.Pick({0, 0x100, 0x200, 0x400, 0x800, 0x800, 1, 3});
}

// At 31 our decoder smooths what it delivers, whatever it is told.
void DrawMpeg4Change(const Draw& draw) {
    DrawQuality(draw);
    draw.codec.l32QpMin = std::min(draw.codec.l32QpMin, 30);
    draw.codec.l32QpMax = std::min(draw.codec.l32QpMax, 30);
}

void DrawMpeg4Tools(const Draw& draw) {
    DrawMpeg4Change(draw);
    // The stock decoder predicts vectors unlike the standard where a picture is one macroblock wide.
    if (draw.codec.l32Width <= 16) draw.codec.l32Width += 16;
    draw.codec.ptExtension = draw.items.Add(VidSwitchItem{VID_ITEM_ENC_NO_USER_DATA, draw.dice.Number(0, 1)});
}

// A size with the macroblocks of a standard format would come back as that.
void DrawH263Tools(const Draw& draw) {
    DrawQuality(draw);
    const s32 width = AlignUp(draw.codec.l32Width, 16), height = AlignUp(draw.codec.l32Height, 16);
    if ((width == 128 && height == 96) || (width == 176 && height == 144)) {
        draw.codec.l32Width = width;
        draw.codec.l32Height = height;
    }
}

}  // namespace

constexpr EncoderRow kMpeg4Row = {.name = "mpeg4",
                                  .ending = ".m4v",
                                  .stockOptions = "-idct 14 -flags bitexact -f m4v",
                                  .insides = kMpeg4Insides,
                                  .drawTools = DrawMpeg4Tools,
                                  .drawChange = DrawMpeg4Change,
                                  .minQp = 1,
                                  .fineQp = 2,
                                  .portableTransforms = true};

constexpr EncoderRow kH263Row = {.name = "h263",
                                 .ending = ".263",
                                 .stockOptions = "-idct 14 -flags bitexact -f h263",
                                 .insides = kH263Insides,
                                 .drawTools = DrawH263Tools,
                                 .drawChange = DrawQuality,
                                 .plainItems = &kRawH263,
                                 .minQp = 1,
                                 .fineQp = 3,  // below, the 127 levels cut off large coefficients
                                 .sizeStep = 4,
                                 .portableTransforms = true};

constexpr EncoderRow kMpeg2Row = {.name = "mpeg2",
                                  .ending = ".m2v",
                                  .stockOptions = "-r 25 -f mpegvideo",  // whatever rates the stream changes between
                                  .insides = kMpeg2Insides,
                                  .drawTools = DrawQuality,
                                  .minQp = 1,
                                  .fineQp = 2,
                                  .sizeStep = 16,
                                  .leastStockPsnr = 45};

}  // namespace orv::test
