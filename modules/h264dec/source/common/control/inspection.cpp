#include "h264dec/include/inspection.h"

#include <cstdio>
#include <cstring>

#include "h264dec/include/errors.h"

namespace orv::h264dec {

u32 H264DecProbeSize(H264DecMTDecoder& decoder, const u8* input, s32 bytes, s32& width, s32& height) {
    if (bytes <= 0 || bytes > decoder.tConfig.l32BufferBytes) return kErrors["ERR_VID_H264DEC_INPUTBS_LEN_OUT_RANGE"];
    const s32 recordBytes = VidUnpackInput(input, bytes, decoder.pu8Records);
    H264DecAccessUnit unit;
    if (const u32 error = H264DecDetectAccessUnit(decoder, decoder.pu8Records, recordBytes, unit)) return error;
    if (!unit.u8HasSlice) return VID_NO_PICTURE;
    width = unit.tSps.CroppedWidth();
    height = unit.tSps.CroppedHeight();
    return 0;
}

bool H264DecHasUnitType30(const u8* input, s32 bytes) {
    constexpr u8 kStartCode[] = {0, 0, 0, 1};
    for (s32 header = sizeof kStartCode; header < bytes; ++header) {
        const u8* const before = input + header - sizeof kStartCode;
        if ((input[header] & 31) == 30 && std::memcmp(before, kStartCode, sizeof kStartCode) == 0) return true;
    }
    return false;
}

void H264ReconPixelValidMap_Save(const ValidMap& map, const char* fileName) {
    constexpr int kWhite = 255, kBlack = 0, kNoColour = 128;
    std::FILE* file = std::fopen(fileName, "a+b");
    if (!file) file = std::fopen(fileName, "wb");
    if (!file) {
        std::printf("H264ReconPixelValidMap_Save to file [%s]:open failed\r\n", fileName);
        return;
    }
    for (s32 y = 0; y < map.height; ++y)
        for (s32 x = 0; x < map.width; ++x)
            std::fputc(map.bits[y * map.stride + x / 8] >> x % 8 & 1 ? kWhite : kBlack, file);
    for (s32 i = 0; i < map.width * map.height / 2; ++i)
        std::fputc(kNoColour, file);
    std::fclose(file);
}

}  // namespace orv::h264dec
