// The records that 32-bit hosts fill in their own memory keep their places.
#include <cstddef>

#include "imagelib/include/img_banner.h"
#include "imagelib/include/img_logo.h"
#include "imagelib/include/img_resizer.h"
#include "orvcodec/orvcodec.h"

namespace orv {
namespace {

// The numbers given to the two macros are those of a build with four-byte pointers. With wider
// pointers the left side of the || is already true, so these checks pass whatever the layout.
constexpr bool k32Bit = sizeof(void*) == 4;

// The field names are still compiled where the check can't fail, so a renamed or removed field
// breaks a 64-bit build too.
#define ORV_PLACE(record, field, offset) static_assert(!k32Bit || offsetof(record, field) == (offset))
#define ORV_SIZE(record, bytes) static_assert(!k32Bit || sizeof(record) == (bytes))

// The places hang on the sizes of the nested parts: tLogo at 0x84 plus the 80 bytes of VidLogoPart
// gives l32BannerOn at 0xD4, and tBanner at 0xD8 plus 28 gives l32BannerLogoOn at 0xF4. A part
// that grows moves what lies behind it.
ORV_SIZE(VidEncParam, 5356);
ORV_PLACE(VidEncParam, tCodec.l32Width, 0x08);
ORV_PLACE(VidEncParam, tCodec.l32ToolFlags, 0x2C);
ORV_PLACE(VidEncParam, tCodec.ptExtension, 0x3C);
ORV_PLACE(VidEncParam, tInput, 0x48);
ORV_PLACE(VidEncParam, tPicture, 0x60);
ORV_PLACE(VidEncParam, tPicture.l32ChromaStride, 0x74);
ORV_PLACE(VidEncParam, tOverlay.l32LogoOn, 0x80);
ORV_PLACE(VidEncParam, tOverlay.tLogo, 0x84);
ORV_PLACE(VidEncParam, tOverlay.l32BannerOn, 0xD4);
ORV_PLACE(VidEncParam, tOverlay.tBanner, 0xD8);
ORV_PLACE(VidEncParam, tOverlay.l32BannerLogoOn, 0xF4);
ORV_PLACE(VidEncParam, tOverlay.tBannerLogo, 0xF8);
ORV_PLACE(VidEncParam, tMotion.l32Mode, 0x14C8);
ORV_PLACE(VidEncParam, tMotion.pu8Result, 0x14D0);
ORV_PLACE(VidEncParam, tMotion.u8UserByte, 0x14D8);
ORV_PLACE(VidEncParam, tMotion.ptParam, 0x14DC);
ORV_PLACE(VidEncParam, ptPreProc, 0x14E8);

// The overlay part is laid out as in VidEncParam: tBannerLogo lies 0x78 behind l32LogoOn in both
// records.
ORV_SIZE(VidDecParam, 5312);
ORV_PLACE(VidDecParam, tCodec.l32MaxWidth, 0x08);
ORV_PLACE(VidDecParam, tCodec.ptExtension, 0x10);
ORV_PLACE(VidDecParam, tOutput, 0x20);
ORV_PLACE(VidDecParam, ptCrop, 0x3C);
ORV_PLACE(VidDecParam, tOverlay.l32LogoOn, 0x48);
ORV_PLACE(VidDecParam, tOverlay.tBannerLogo, 0xC0);
ORV_PLACE(VidDecParam, tMotion.l32Mode, 0x1490);
ORV_PLACE(VidDecParam, tMotion.ptParam, 0x14A4);
ORV_PLACE(VidDecParam, ptMode, 0x14B0);

ORV_SIZE(VidEncInput, 12);
ORV_SIZE(VidEncOutput, 12);
ORV_SIZE(VidDecInput, 24);
ORV_PLACE(VidDecInput, u8Flush, 0x10);
ORV_PLACE(VidDecInput, u32Flags, 0x14);
ORV_SIZE(VidDecOutput, 44);
static_assert(sizeof(VidMbInfo) == 6);
ORV_PLACE(VidDecOutput, u8LastPicture, 0x1C);
ORV_PLACE(VidDecOutput, ptItems, 0x24);
ORV_SIZE(VidDecCropParam, 48);
ORV_PLACE(VidDecOutItem, l32ValidArea, 0x30);
ORV_SIZE(VidParamList, 12);

// Items without pointers are the same in both builds.
static_assert(sizeof(VidSwitchItem) == 8);
static_assert(sizeof(VidDeinterlaceItem) == 12);
static_assert(sizeof(VidStructHintItem) == 16);
static_assert(sizeof(VidDecThreadItem) == 12);
static_assert(sizeof(VidIntraRefreshItem) == 12);
static_assert(sizeof(VidEncThreadItem) == 44);
static_assert(sizeof(H265EncExtParam) == 376);
static_assert(sizeof(VidLogoStepItem) == 12);
// The last four of the 52 bytes are l32ValidArea, at the 0x30 checked above.
static_assert(sizeof(VidDecOutItem) == 52);

ORV_SIZE(VidLogoPart, 80);
ORV_SIZE(VidBannerPart, 28);
ORV_SIZE(ImgLogoParam, 100);
ORV_SIZE(ImgBannerParam, 48);
ORV_SIZE(ImgResizerParam, 128);
ORV_PLACE(ImgResizerParam, ptExtension, 112);
ORV_SIZE(ImgMotionParam, 152);
ORV_PLACE(ImgMotionParam, atArea, 24);
ORV_SIZE(ImgBannerLogoEntry, 112);
ORV_PLACE(ImgBannerLogoEntry, s16StepX, 48);
ORV_PLACE(ImgBannerLogoEntry, l32WindowTop, 68);
ORV_PLACE(ImgBannerLogoEntry, ptItem, 100);
// 4032 is 36 times the 112 bytes of an ImgBannerLogoEntry, and the 1008 bytes from atBanner to
// tPicture are 9 times that.
ORV_SIZE(ImgBannerLogoParam, 5068);
ORV_PLACE(ImgBannerLogoParam, atBanner, 4032);
ORV_PLACE(ImgBannerLogoParam, tPicture, 5040);

}  // namespace
}  // namespace orv
