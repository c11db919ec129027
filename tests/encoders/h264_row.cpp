// The row of the H.264 encoder in the table that the shared encoder tests go through.
#include "encoder_rows.h"
#include "h264enc/insides.h"

namespace orv::test {
namespace {

s32 ToolFlags(Dice& dice) {
    return dice.OneIn(4) ? dice.Number(0, 255)
                         : dice.Pick({0, 0x100, 0x200, 0x800, 0x8000, 0x8001, 0x10000, 0x10100, 0x20000});
}

const void* ErrorResilience(const Draw& draw) {
    return draw.items.Add(VidSwitchItem{VID_ITEM_ENC_ERROR_RESILIENCE, draw.dice.Number(0, 3)});
}

void DrawTools(const Draw& draw) {
    auto& [dice, codec, items, repeatable] = draw;
    codec.l32ToolFlags = !repeatable && dice.OneIn(10) ? 0x40000 : ToolFlags(dice);
    codec.l32PacketMode = dice.Number(0, 1);
    codec.l32Interlaced = dice.Number(0, 1);
    codec.l32InterlaceType = dice.Pick({VID_IMAGE_FRAME, VID_IMAGE_FIELD, VID_IMAGE_FIELD, VID_IMAGE_FRM_I});
    if (codec.l32InterlaceType == VID_IMAGE_FIELD) codec.l32Height = AlignUp(codec.l32Height, 32);

    for (const u32 type :
         {VID_ITEM_ENC_MD5_SEI, VID_ITEM_ENC_LARGE_OUTPUT, VID_ITEM_ENC_DYNAMIC_KEY, VID_ITEM_ENC_NAL_PAD4})
        items.Add(VidSwitchItem{type, dice.OneIn(3)});
    if (dice.OneIn(4)) items.Add(VidSwitchItem{VID_ITEM_ENC_BS_SIZE, dice.Number(-1, 9000)});
    if (dice.OneIn(4)) items.Add(VidSwitchItem{VID_ITEM_ENC_INIT_QP, dice.Number(0, 51)});
    if (!repeatable && dice.OneIn(2)) items.Add(VidEncThreadItem{VID_ITEM_ENC_THREADS, dice.Number(1, 8), 0, {}});
    codec.ptExtension = dice.OneIn(5) ? ErrorResilience(draw) : items.List();
}

void DrawChange(const Draw& draw) {
    const VidIntraRefreshItem refresh = {VID_ITEM_ENC_INTRA_REFRESH, draw.dice.Number(-1, 20),
                                         draw.dice.Number(-1, 30)};
    draw.codec.ptExtension = draw.dice.OneIn(2) ? ErrorResilience(draw) : draw.items.Add(refresh);
    if (draw.dice.OneIn(2)) draw.codec.l32ToolFlags = ToolFlags(draw.dice);
}

// A stock parser takes a digest for the beginning of the next picture, and would miss the one behind the last.
Bytes ByteStream(const Bytes& picture, const VidEncCodecPart& codec, bool last) {
    std::vector<Bytes> units = h264enc::UnitsOf(picture, codec.l32PacketMode);
    if (last && h264enc::EndsWithDigest(picture, codec.l32PacketMode)) units.pop_back();
    Bytes stream;
    for (const Bytes& unit : units) {
        stream.insert(stream.end(), {0, 0, 0, 1});
        stream.insert(stream.end(), unit.begin(), unit.end());
    }
    return stream;
}

}  // namespace

constexpr EncoderRow kH264Row = {.name = "h264",
                                 .ending = ".264",
                                 .stockOptions = "-f h264",
                                 .insides = h264enc::kInsides,
                                 .drawTools = DrawTools,
                                 .drawChange = DrawChange,
                                 .forStock = ByteStream};

}  // namespace orv::test
