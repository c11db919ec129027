// The row of the H.265 encoder in the table that the shared encoder tests go through.
#include "encoder_rows.h"
#include "h265enc/insides.h"

namespace orv::test {
namespace {

H265EncExtParam OwnRecord(const Draw& draw) {
    const auto number = [&](s32 low, s32 high) { return static_cast<u32>(draw.dice.Number(low, high)); };
    const s32 log2Ctu = draw.dice.Number(4, 6), depth = draw.dice.Number(1, log2Ctu - 2);
    const s32 log2MinTu = draw.dice.OneIn(3) ? draw.dice.Number(2, std::min(log2Ctu - depth, 5)) : 2;
    H265EncExtParam tools = {};
    tools.u32Type = VID_ITEM_H265_ENC_PARAM;
    tools.u32CtuSize = 1u << log2Ctu;
    tools.u32MaxCuDepth = static_cast<u32>(depth);
    tools.u32Log2MinTu = static_cast<u32>(log2MinTu);
    tools.u32Log2MaxTu = number(log2MinTu, std::min(log2Ctu, 5));
    tools.u32InterTuDepth = number(1, 3);
    tools.u32IntraTuDepth = number(1, 3);
    for (u32* flag : {&tools.u32Deblocking, &tools.u32Amp, &tools.u32FilterAcrossTiles, &tools.u32FilterAcrossSlices})
        *flag = number(0, 1);
    tools.u32TileColumns = draw.repeatable ? 1 : number(1, 2);
    tools.u32TileRows = draw.repeatable ? 1 : number(1, 2);
    tools.u32CuFlags = number(0, 3);
    tools.l32KeySizeMode = draw.dice.Number(0, 2);
    return tools;
}

void DrawTools(const Draw& draw) {
    auto& [dice, codec, items, repeatable] = draw;
    if (dice.OneIn(2)) items.Add(VidSwitchItem{VID_ITEM_ENC_BS_SIZE, dice.Number(1, 3000)});
    if (!repeatable) items.Add(VidEncThreadItem{VID_ITEM_ENC_THREADS, dice.Number(1, 8), 0, {}});
    codec.ptExtension = dice.OneIn(3) ? items.List() : items.Add(OwnRecord(draw));
}

}  // namespace

constexpr EncoderRow kH265Row = {
    .name = "h265", .ending = ".265", .stockOptions = "-f hevc", .insides = kH265Insides, .drawTools = DrawTools};

}  // namespace orv::test
