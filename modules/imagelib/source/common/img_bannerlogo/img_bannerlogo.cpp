/*
 * Draws logos that may move, and banners, into successive pictures, and keeps each logo's place
 * from one picture to the next. SetAll checks a record, builds a changed composition and puts it
 * in place as a whole. DrawAll then goes through it once a picture: the banner with a logo's index
 * is painted first, the logo over it, and the logo's two axes move on. Since each processing call
 * advances the motion, it has to be called once for each picture shown. Pixels are handled by the
 * logo and banner layers, whose errors are passed on unchanged.
 */
#include "imagelib/include/img_bannerlogo.h"

#include <tuple>
#include <utility>

#include "common/errors/error_names.h"
#include "common/params/param_items.h"
#include "common/version/version_text.h"
#include "imagelib/include/img_banner_layer.h"
#include "imagelib/include/img_logo_axis.h"
#include "imagelib/include/img_logo_layer.h"
#include "imagelib/include/img_overlay.h"

namespace orv {
namespace {

// Codes follow the place in this list, counted from 0xC140003C, the first one after the banner's
// end mark. The order is therefore part of the interface.
constexpr const char* kNames[] = {"ERR_IMG_BANNERLOGO_OPEN_POINTER",
                                  "ERR_IMG_BANNERLOGO_SETPARAM_POINTER",
                                  "ERR_IMG_BANNERLOGO_SET_ENABLE",
                                  "ERR_IMG_BANNERLOGO_CLOSE_HANDLE",
                                  "ERR_IMG_BANNERLOGO_CLOSE_MEMHANDLE",
                                  "ERR_IMG_BANNERLOGO_PROCESS_POINTER",
                                  "ERR_IMG_BANNERLOGO_PROCESS_PRIVATE_POINTER",
                                  "ERR_IMG_BANNERLOGO_DATA_POINTER",
                                  "ERR_IMG_BANNERLOGO_IMAGE_PARAM",
                                  "ERR_IMG_BANNERLOGO_IMAGE_YUVTYPE",
                                  "ERR_IMG_BANNERLOGO_YUYV_NOT_SUPPORT_FIELD",
                                  "ERR_IMG_BANNERLOGO_IMAGE_IMAGETYPE",
                                  "ERR_IMG_BANNERLOGO_LOGO_NUM",
                                  "ERR_IMG_BANNERLOGO_LOGO_DATA",
                                  "ERR_IMG_BANNERLOGO_LOGO_WINDOW",
                                  "ERR_IMG_BANNERLOGO_LOGO_STEP",
                                  "ERR_IMG_BANNERLOGO_VER_POINTER",
                                  "ERR_IMG_BANNERLOGO_MALLOC_MEMORY",
                                  "ERR_IMG_BANNERLOGO_FREE_MEMORY",
                                  "ERR_IMG_BANNERLOGO_BUFFERLEN",
                                  "ERR_IMG_BANNERLOGO_STATUS_INPUT_POINTER",
                                  "ERR_IMG_BANNERLOGO_REF_WIDTH",
                                  "ERR_IMG_BANNERLOGO_REF_HEIGHT",
                                  "ERR_IMG_BANNERLOGO_WINDOW_WIDTH",
                                  "ERR_IMG_BANNERLOGO_WINDOW_HEIGHT",
                                  "ERR_IMG_BANNERLOGO_WINDOW_LEFT",
                                  "ERR_IMG_BANNERLOGO_WINDOW_TOP",
                                  "ERR_IMG_BANNERLOGO_ANALYZE_ERROR_CODE_HANDLE",
                                  "ERR_IMG_BANNERLOGO_END"};
constexpr ErrorNames kErrors(0xC140003C, kNames);
// The end mark is the 29th name, so its code is 0xC140003C + 0x1C; a changed number of names stops
// the build.
static_assert(kErrors["ERR_IMG_BANNERLOGO_END"] == 0xC1400058);

// Where and when a logo is drawn. The axes are scaled to the picture, the entry is as the host gave it.
struct ImgBannerLogoState {
    ImgBannerLogoEntry entry;  // as it was when the logo started
    VidOverlayPicture picture;
    // Kept apart from the entry because SetLogo may replace the distances there with -1, while
    // ImgBannerLogoGetStatus has to report the original ones.
    s32 pauseDistanceX, pauseDistanceY;  // as the host gave them
    bool enabled;
    bool inUse;  // the host keeps what the entry points to
    ImgLogoAxis x, y;
    s64 pictures;     // since the start
    s64 lastPicture;  // of a logo with a number of passes
    ImgLogoMovement movement;
    ImgLogoTextColours textColours;

    // A negative number of passes never ends. Zero is not over either; ImgBannerLogoMoveLogo tests
    // for it separately.
    bool IsOver() const { return entry.l32Passes > 0 && pictures > lastPicture; }
};

// All that drawing reads and changes between pictures. It is a plain value, so an assignment takes
// a full snapshot, as SetAll and ImgBannerLogoRemember do. The logo's samples are held by pointer
// and are not part of the copy.
struct Composition {
    ImgBannerLogoState logos[IMG_BANNERLOGO_MAX];
    ImgBannerLayer banners[IMG_BANNERLOGO_MAX];
    VidOverlayPicture picture;
    s32 logoCount, bannerCount;
};

// Either sign of field drawing makes the vertical positions and cuts keep to larger steps, see
// StartAxis and FindPlace.
bool DrawsFields(const VidOverlayPicture& picture) {
    return picture.l32ImageType == VID_IMAGE_FIELD || picture.l32PicMode == IMG_PICMODE_FIELDS;
}

// ---- Checks -----------------------------------------------------------------------------------------------------

u32 CheckPicture(const VidOverlayPicture& picture) {
    if (picture.l32Width < 1 || picture.l32Height < 1) return kErrors["ERR_IMG_BANNERLOGO_IMAGE_PARAM"];
    if (!ImgIsOverlayLayout(picture.l32YuvType)) return kErrors["ERR_IMG_BANNERLOGO_IMAGE_YUVTYPE"];
    if (picture.l32YuvType == VID_YUV_YUYV && picture.l32ImageType == VID_IMAGE_FIELD)
        return kErrors["ERR_IMG_BANNERLOGO_YUYV_NOT_SUPPORT_FIELD"];
    if (picture.l32ImageType < VID_IMAGE_FRAME || picture.l32ImageType > VID_IMAGE_FRM_I)
        return kErrors["ERR_IMG_BANNERLOGO_IMAGE_IMAGETYPE"];
    return 0;
}

// A window may stick out of the picture but must overlap it.
u32 CheckLogo(const ImgBannerLogoEntry& entry, const VidOverlayPicture& picture) {
    if (!entry.pu8Logo || !entry.pu8Alpha) return kErrors["ERR_IMG_BANNERLOGO_LOGO_DATA"];
    // The reference sizes have to be positive before anything is scaled, as they are the divisors
    // of lengths and steps.
    if (entry.l32RefWidth < 1) return kErrors["ERR_IMG_BANNERLOGO_REF_WIDTH"];
    if (entry.l32RefHeight < 1) return kErrors["ERR_IMG_BANNERLOGO_REF_HEIGHT"];
    const s64 width = ImgScaled(entry.l32WindowWidth, picture.l32Width, entry.l32RefWidth);
    const s64 left = ImgScaled(entry.l32WindowLeft, picture.l32Width, entry.l32RefWidth);
    const s64 height = ImgScaled(entry.l32WindowHeight, picture.l32Height, entry.l32RefHeight);
    const s64 top = ImgScaled(entry.l32WindowTop, picture.l32Height, entry.l32RefHeight);
    if (width < 1) return kErrors["ERR_IMG_BANNERLOGO_WINDOW_WIDTH"];
    if (height < 1) return kErrors["ERR_IMG_BANNERLOGO_WINDOW_HEIGHT"];
    // A window 100 wide may start at -99, where one column still shows, but not at -100; nor may
    // it start at the picture's width.
    if (left <= -width || left >= picture.l32Width) return kErrors["ERR_IMG_BANNERLOGO_WINDOW_LEFT"];
    if (top <= -height || top >= picture.l32Height) return kErrors["ERR_IMG_BANNERLOGO_WINDOW_TOP"];
    return 0;
}

u32 CheckParam(const ImgBannerLogoParam& param) {
    if (const u32 error = CheckPicture(param.tPicture)) return error;
    const s32 logos = param.l32LogoCount, banners = param.l32BannerCount;
    // The counts bound the loops over fixed arrays, here and in SetAll, so they are tested before
    // any entry is read. A record with neither logo nor banner is refused.
    if (logos < 0 || logos > IMG_BANNERLOGO_MAX || banners < 0 || banners > IMG_BANNERLOGO_MAX || logos + banners == 0)
        return kErrors["ERR_IMG_BANNERLOGO_LOGO_NUM"];
    for (s32 i = 0; i < logos; ++i)
        if (const u32 error = CheckLogo(param.atLogo[i], param.tPicture)) return error;
    // Other banner values are left to ImgBannerSetup. The references are tested here because
    // SetBanner scales by them and then replaces them before that check runs.
    for (s32 i = 0; i < banners; ++i) {
        if (param.atBanner[i].l32RefWidth < 1) return kErrors["ERR_IMG_BANNERLOGO_REF_WIDTH"];
        if (param.atBanner[i].l32RefHeight < 1) return kErrors["ERR_IMG_BANNERLOGO_REF_HEIGHT"];
    }
    return 0;
}

// ---- Starting logos ---------------------------------------------------------------------------------------------

// A distance between pauses that the steps never meet switches the pauses off; the host can read that in its record.
void MarkUnreachablePause(s32& distance, s32 step) {
    // With step 8 a distance of 96 stays, 100 becomes -1, and 5, being shorter than one step, is
    // left alone.
    if (step != 0 && distance >= std::abs(step) && distance % step != 0) distance = -1;
}

// One direction of an entry.
struct Route {
    s32 window, windowLength;
    s32 logo;
    s32 sampling;  // logo pixels that one drawn pixel stands for; 0: scaled like the other lengths
    s32 start;
    s32 step;
    s32 pauseDistance, pauseLength;
};

ImgLogoAxis StartAxis(const Route& route, s32 picture, s32 reference, bool fieldLines) {
    const auto scaled = [&](s64 length) { return ImgScaled(length, picture, reference); };
    ImgLogoAxis axis = {};
    axis.picture = picture;
    // Clearing the lowest bit rounds down to an even start, for negative values too: -3 becomes
    // -4.
    axis.window = scaled(route.window) & ~s64{1};
    axis.windowLength = scaled(route.windowLength);
    axis.logo = route.sampling ? route.logo / route.sampling : scaled(route.logo);
    axis.position = scaled(route.start);
    axis.pauseLength = route.pauseLength;
    // A direction without a step keeps its place and needs neither stride nor pause distance.
    if (route.step == 0) return axis;

    // Computed in tenths and rounded to the nearest whole. Step 5 from a reference of 1920 to a
    // picture of 720 gives 18 tenths, plus 5 is 23, so 2.
    const s64 rounded = (std::abs(route.step) * s64{10} * picture / reference + 5) / 10;
    // A slow logo on a small picture would round to no motion at all, so the stride is at least 1,
    // or 2 lines when fields are drawn.
    const s64 stride = std::max<s64>(rounded, fieldLines ? 2 : 1);
    axis.step = route.step < 0 ? -stride : stride;
    // Fields need the window on a multiple of four lines: each field then starts on an even line
    // of its own, as halved chroma requires.
    if (fieldLines) axis.window &= ~s64{3};
    // Rounded down to a multiple of the stride so that the motion can meet it: a distance of 100
    // with stride 8 becomes 96. For -1 the distance stays 0.
    if (route.pauseDistance != -1) axis.pauseDistance = std::abs(scaled(route.pauseDistance)) / stride * stride;
    return axis;
}

void ImgBannerLogoInitLogo(ImgBannerLogoState& logo, const ImgBannerLogoEntry& entry, const VidOverlayPicture& picture,
                           const ImgLogoSampling& sampling) {
    logo.entry = entry;
    logo.picture = picture;
    logo.pictures = 0;
    // Measured movement and text colours belong to the logo shown before and would be wrong for a
    // new one.
    logo.movement = {};
    logo.textColours = {};
    logo.x = StartAxis({.window = entry.l32WindowLeft,
                        .windowLength = entry.l32WindowWidth,
                        .logo = entry.l32LogoWidth,
                        .sampling = sampling.columns,
                        .start = entry.l32StartX,
                        .step = entry.s16StepX,
                        .pauseDistance = entry.l32PauseDistanceX,
                        .pauseLength = entry.l32PauseLength},
                       picture.l32Width, entry.l32RefWidth, false);
    // The vertical step changes its sign on the way into the axis, so code that tests y.step, such
    // as Park, sees the opposite of the entry's sign.
    logo.y = StartAxis({.window = entry.l32WindowTop,
                        .windowLength = entry.l32WindowHeight,
                        .logo = entry.l32LogoHeight,
                        .sampling = sampling.lines,
                        .start = entry.l32StartY,
                        .step = -entry.s16StepY,
                        .pauseDistance = entry.l32PauseDistanceY,
                        .pauseLength = entry.l32PauseLength},
                       picture.l32Height, entry.l32RefHeight, DrawsFields(picture));
    // Needs both finished axes, as the length of a pass depends on their scaled steps and lengths.
    logo.lastPicture = ImgBannerLogoCycleLength(logo.x, logo.y, entry.l32Passes);
}

// Everything that makes a logo start again when it changes. A moving logo goes on when only its start is another.
auto Identity(const ImgBannerLogoEntry& e) {
    // Logo, alpha and text layout are compared by pointer. New samples in the same buffer do not
    // restart a logo; the same samples in another buffer do.
    const bool moves = e.s16StepX || e.s16StepY;
    return std::make_tuple(e.pu8Logo, e.pu8Alpha, e.l32LogoWidth, e.l32LogoHeight, e.l32LogoYuvType, e.u32UserWord,
                           e.l32RefWidth, e.l32RefHeight, e.u8Opaque, moves ? 0 : e.l32StartY, moves ? 0 : e.l32StartX,
                           e.s16StepX, e.s16StepY, e.l32Passes, e.l32PauseDistanceX, e.l32PauseDistanceY,
                           e.l32PauseLength, e.l32WindowTop, e.l32WindowLeft, e.l32WindowWidth, e.l32WindowHeight,
                           e.l32TextMode, e.l32LineHeight, e.l32CharNum, e.pu8TextLayout);
}

// ---- Drawing ----------------------------------------------------------------------------------------------------

// The place of a logo along one direction, and what the window and the picture cut off.
struct Place {
    s32 start, cutStart, cutEnd;
};

// Cuts the logo to the window and the picture, then rounds for chroma. With a window at 100, 200
// long, and a logo of 50, position -20 starts at 100 with 20 cut off in front; position 170 starts
// at 270 with 20 cut off behind.
Place FindPlace(const ImgLogoAxis& axis, bool fieldLines) {
    const s64 at = axis.window + axis.position;
    const s64 start = std::max({at, axis.window, s64{0}});
    const s64 end = std::min(axis.window + axis.windowLength, axis.picture);
    const s64 cutUnit = fieldLines ? 4 : 2;
    const auto rounded = [](s64 length, s64 unit) { return static_cast<s32>(length / unit * unit); };
    // The cut at the end is limited to what the cut at the start has left over, so the two
    // together never exceed the logo.
    const s64 cutStart = start - at, cutEnd = Clip3<s64>(0, axis.logo - cutStart, at + axis.logo - end);
    return {rounded(start, 2), rounded(cutStart, cutUnit), rounded(cutEnd, cutUnit)};
}

ImgLogoParam LogoParam(const ImgBannerLogoEntry& entry, const VidOverlayPicture& picture, const Place& x,
                       const Place& y) {
    ImgLogoParam param = {};
    VidLogoPart& logo = param.tLogo;
    logo.pu8Logo = entry.pu8Logo;
    logo.pu8Alpha = entry.pu8Alpha;
    logo.l32Opaque = entry.u8Opaque;
    logo.l32LogoWidth = entry.l32LogoWidth;
    logo.l32LogoHeight = entry.l32LogoHeight;
    logo.l32LogoYuvType = entry.l32LogoYuvType;
    logo.l32Top = y.start;
    logo.l32Left = x.start;
    logo.l32CutTop = y.cutStart;
    logo.l32CutBottom = y.cutEnd;
    logo.l32CutLeft = x.cutStart;
    logo.l32CutRight = x.cutEnd;
    logo.l32RefWidth = entry.l32RefWidth;
    logo.l32RefHeight = entry.l32RefHeight;
    logo.l32TextMode = entry.l32TextMode;
    logo.l32LineHeight = entry.l32LineHeight;
    logo.l32CharNum = entry.l32CharNum;
    logo.pu8TextLayout = entry.pu8TextLayout;
    param.tPicture = picture;
    return param;
}

// The layer is built anew for each picture because place and cuts change. Movement and text
// colours go in before ImgLogoSetLayer and are fetched after the drawing, which carries them to
// the next picture; after an error the old ones remain.
u32 DrawLogo(ImgBannerLogoState& logo, const ImgPicture& planes) {
    const Place x = FindPlace(logo.x, false), y = FindPlace(logo.y, DrawsFields(logo.picture));
    ImgLogoLayer layer = {};
    layer.cutsCountPicture = true;
    layer.movement = logo.movement;
    layer.textColours = logo.textColours;
    if (const u32 error = ImgLogoSetLayer(layer, LogoParam(logo.entry, logo.picture, x, y))) return error;
    ImgLogoDrawLayer(layer, planes);
    logo.movement = layer.movement;
    logo.textColours = layer.textColours;
    return 0;
}

// Where a logo waits that has made its passes.
void Park(ImgBannerLogoState& logo) {
    if (logo.x.step != 0)
        logo.x.position = logo.x.step > 0 ? -logo.x.logo : logo.x.windowLength;
    else if (logo.y.step != 0)
        logo.y.position = logo.y.step < 0 ? -logo.y.logo : logo.y.windowLength;
}

// Draws a logo with its banner, if it has one, and moves it on.
u32 ImgBannerLogoMoveLogo(ImgBannerLogoState& logo, const ImgBannerLayer* banner, const ImgPicture& planes) {
    // A disabled logo also hides the banner of its index, and its pictures are not counted.
    if (!logo.enabled) return 0;
    ++logo.pictures;
    // With no passes to make, or all of them made, neither the logo nor its banner is drawn.
    if (logo.entry.l32Passes == 0 || logo.IsOver()) {
        Park(logo);
        return 0;
    }
    if (banner) ImgBannerDrawLayer(*banner, planes);
    // An axis that has left is brought back and the logo is skipped for this picture, though its
    // banner has been painted. If both are outside, the vertical one is handled at a later
    // picture.
    for (ImgLogoAxis* axis : {&logo.x, &logo.y}) {
        if (!axis->IsOutside()) continue;
        axis->ComeBack();
        // Its way to the other side is no step to measure.
        if (axis == &logo.x && logo.movement.pictures == 1) logo.movement = {};
        return 0;
    }
    // The axes move on after a successful drawing, so after an error the logo stays in place,
    // although the picture has been counted.
    if (const u32 error = DrawLogo(logo, planes)) return error;
    logo.x.Advance();
    logo.y.Advance();
    return 0;
}

// With one logo and three banners, banner 0 goes under logo 0, and banners 1 and 2 are painted
// last, over whatever is there. The first error ends the drawing and leaves what has been painted
// so far.
u32 DrawAll(Composition& composition, ImgPicture planes) {
    if (!ImgCompleteOverlayPlanes(composition.picture, planes)) return kErrors["ERR_IMG_BANNERLOGO_DATA_POINTER"];
    const s32 logos = composition.logoCount, banners = composition.bannerCount;
    for (s32 i = 0; i < logos; ++i) {
        const ImgBannerLayer* banner = i < banners ? &composition.banners[i] : nullptr;
        if (const u32 error = ImgBannerLogoMoveLogo(composition.logos[i], banner, planes)) return error;
    }
    for (s32 i = logos; i < banners; ++i)
        ImgBannerDrawLayer(composition.banners[i], planes);
    return 0;
}

// ---- Parameters -------------------------------------------------------------------------------------------------

bool IsSameFormat(const VidOverlayPicture& a, const VidOverlayPicture& b) {
    return a.l32Width == b.l32Width && a.l32Height == b.l32Height && a.l32YuvType == b.l32YuvType &&
           a.l32ImageType == b.l32ImageType;
}

bool ImgBannerLogoEntryChanged(const ImgBannerLogoState& logo, const ImgBannerLogoEntry& entry,
                               const VidOverlayPicture& picture) {
    return !IsSameFormat(picture, logo.picture) || Identity(entry) != Identity(logo.entry);
}

// Starts the logo of an entry, or leaves it on its way when the entry asks SetParam for that; a new one
// then stays hidden.
u32 SetLogo(ImgBannerLogoState& logo, ImgBannerLogoEntry& entry, const VidOverlayPicture& picture, bool opening) {
    // Saved first, because the next two calls may overwrite the distances in the host's record.
    const s32 pauseDistanceX = entry.l32PauseDistanceX, pauseDistanceY = entry.l32PauseDistanceY;
    // Has to come before the comparisons below: the stored entry holds marked distances, so an
    // unmarked one would look changed and restart the logo at each call.
    MarkUnreachablePause(entry.l32PauseDistanceX, entry.s16StepX);
    MarkUnreachablePause(entry.l32PauseDistanceY, entry.s16StepY);
    // Marks the slot as used and looks at what it was before. A logo released by
    // ImgBannerLogoSwitchOff and given again unchanged is not new, and so can go on from its
    // place.
    const bool isNew = !std::exchange(logo.inUse, true) && Identity(entry) != Identity(logo.entry);
    const auto* item = FindParamItem<const VidLogoStepItem>(entry.ptItem, VID_ITEM_LOGO_STEP);
    const bool leave = item && !item->l32Apply && !opening;
    // A visible logo cannot be left on its way when the picture's format changes, as its axes are
    // scaled to the old format. A hidden one is accepted.
    if (leave && !isNew)
        return logo.enabled && !IsSameFormat(picture, logo.picture) ? kErrors["ERR_IMG_BANNERLOGO_SET_ENABLE"] : 0;

    logo.enabled = !leave && (!item || item->l32Enable);
    // Without an item, an unchanged logo goes on undisturbed, while one that has made its passes
    // starts again. An item that asks to be applied restarts the logo in any case.
    if (!item && !isNew && !logo.IsOver() && !ImgBannerLogoEntryChanged(logo, entry, picture)) return 0;
    // Setting a trial layer checks the entry and finds the kernel, whose sampling StartAxis needs
    // for the logo's drawn size. The place does not matter yet, so it is zero.
    ImgLogoLayer trial = {};
    if (const u32 error = ImgLogoSetLayer(trial, LogoParam(entry, picture, {}, {}))) return error;
    ImgBannerLogoInitLogo(logo, entry, picture, trial.kernel->sampling);
    logo.pauseDistanceX = pauseDistanceX;
    logo.pauseDistanceY = pauseDistanceY;
    return 0;
}

// Scales the banner exactly to the picture and then names the picture's size as the reference.
// ImgBannerSetup thus finds a ratio of 1 and does not scale a second time.
u32 SetBanner(ImgBannerLayer& layer, const VidBannerPart& banner, const VidOverlayPicture& picture) {
    const auto across = [&](s32 length) {
        return static_cast<s32>(ImgScaled(length, picture.l32Width, banner.l32RefWidth));
    };
    const auto down = [&](s32 length) {
        return static_cast<s32>(ImgScaled(length, picture.l32Height, banner.l32RefHeight));
    };
    ImgBannerParam param = {banner, picture};
    param.tBanner.l32Width = across(banner.l32Width);
    param.tBanner.l32Height = down(banner.l32Height);
    // ImgBannerSetup refuses negative starts, so a banner that begins before the edge is moved to
    // it.
    param.tBanner.l32Left = std::max(across(banner.l32Left), 0);
    param.tBanner.l32Top = std::max(down(banner.l32Top), 0);
    param.tBanner.l32RefWidth = picture.l32Width;
    param.tBanner.l32RefHeight = picture.l32Height;
    return ImgBannerSetup(layer, param);
}

// Works on a copy, so that a refused record changes nothing.
u32 SetAll(Composition& composition, ImgBannerLogoParam& param, bool opening) {
    if (const u32 error = CheckParam(param)) return error;
    Composition changed = composition;
    for (s32 i = 0; i < param.l32LogoCount; ++i)
        if (const u32 error = SetLogo(changed.logos[i], param.atLogo[i], param.tPicture, opening)) return error;
    // The host may release what it takes away, so that is not remembered.
    std::fill(changed.logos + param.l32LogoCount, std::end(changed.logos), ImgBannerLogoState{});
    // Banners have no motion to keep and are set up afresh each time. Layers beyond the count keep
    // their old content, but DrawAll does not reach them.
    for (s32 i = 0; i < param.l32BannerCount; ++i)
        if (const u32 error = SetBanner(changed.banners[i], param.atBanner[i], param.tPicture)) return error;
    changed.picture = param.tPicture;
    changed.logoCount = param.l32LogoCount;
    changed.bannerCount = param.l32BannerCount;
    // The one place where the composition changes; each return above leaves the old one drawing as
    // before.
    composition = changed;
    return 0;
}

// The host's entry, in which a moving logo starts from where it is now. Given back it changes nothing.
void ReportLogo(const ImgBannerLogoState& logo, ImgBannerLogoEntry& entry) {
    // The item pointer belongs to the caller's record, so it is saved across the assignment of the
    // whole entry.
    const void* item = entry.ptItem;
    const auto place = [](const ImgLogoAxis& axis, s32 start, s32 reference) {
        // Scales the other way, from picture to reference: position 360 on a picture of 720 with
        // reference 1920 is reported as 960. What rounding loses does no harm, since Identity
        // ignores the start of a moving logo.
        return axis.step == 0 ? start : static_cast<s32>(ImgScaled(axis.position, reference, axis.picture));
    };
    entry = logo.entry;
    entry.ptItem = item;
    entry.l32StartX = place(logo.x, entry.l32StartX, entry.l32RefWidth);
    entry.l32StartY = place(logo.y, entry.l32StartY, entry.l32RefHeight);
    entry.l32PauseDistanceX = logo.pauseDistanceX;
    entry.l32PauseDistanceY = logo.pauseDistanceY;
}

}  // namespace

// ImgBannerLogoOpen fills the composition but not the remembered one, so ImgBannerLogoRemember has
// to come before ImgBannerLogoRestore.
struct ImgBannerLogoHandle : ImgHandle {
    Composition composition;
    Composition remembered;
};

u32 ImgBannerLogoOpen(ImgBannerLogoHandle** handle, ImgBannerLogoParam* param, VideoManager* manager) {
    if (!handle || !param || !manager) return kErrors["ERR_IMG_BANNERLOGO_OPEN_POINTER"];
    // Starts from an empty composition, and nothing is taken from the manager until the record is
    // accepted. As this is an opening, a step item cannot hold a logo back by not being applied,
    // but it can still disable it.
    Composition composition = {};
    if (const u32 error = SetAll(composition, *param, true)) return error;
    constexpr u32 kNoMemory = kErrors["ERR_IMG_BANNERLOGO_MALLOC_MEMORY"];
    ImgBannerLogoHandle* taken;
    if (const u32 error = ImgTakeHandle(taken, manager, {kNoMemory, kNoMemory, kNoMemory})) return error;
    taken->composition = composition;
    *handle = taken;
    return 0;
}

// Uses the luma pointer alone and derives the other planes from the stored format;
// ImgBannerLogoProcessPrivate takes all pointers from the caller.
u32 ImgBannerLogoProcess(ImgBannerLogoHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_BANNERLOGO_PROCESS_POINTER"];
    return DrawAll(handle->composition, ImgContiguousPicture(handle->composition.picture, picture->pu8Y));
}

u32 ImgBannerLogoProcessPrivate(ImgBannerLogoHandle* handle, const ImgPicture* picture) {
    if (!handle || !picture) return kErrors["ERR_IMG_BANNERLOGO_PROCESS_PRIVATE_POINTER"];
    return DrawAll(handle->composition, *picture);
}

// Copies places and counters along with the entries, so the logos go on in this handle from where
// the other one has them. The remembered composition is not touched.
void ImgBannerLogoTakeOver(ImgBannerLogoHandle* handle, const ImgBannerLogoHandle* other) {
    handle->composition = other->composition;
}

// Keeps entries and places, and drawing goes on as before. The next ImgBannerLogoSetParam can then
// tell a returning logo, which continues, from a different one, which counts as new.
void ImgBannerLogoSwitchOff(ImgBannerLogoHandle* handle) {
    for (ImgBannerLogoState& logo : handle->composition.logos)
        logo.inUse = false;
}

void ImgBannerLogoRemember(ImgBannerLogoHandle* handle) {
    handle->remembered = handle->composition;
}

// Motion is undone as well: pictures processed since ImgBannerLogoRemember no longer count, and
// the logos stand where they stood then.
void ImgBannerLogoRestore(ImgBannerLogoHandle* handle) {
    handle->composition = handle->remembered;
}

u32 ImgBannerLogoClose(ImgBannerLogoHandle* handle) {
    if (!handle) return kErrors["ERR_IMG_BANNERLOGO_CLOSE_HANDLE"];
    if (!handle->ptManager) return kErrors["ERR_IMG_BANNERLOGO_CLOSE_MEMHANDLE"];
    return ImgReleaseHandle(handle, kErrors["ERR_IMG_BANNERLOGO_FREE_MEMORY"]);
}

// The record is not const because unreachable pause distances are marked in it for the host to
// read.
u32 ImgBannerLogoSetParam(ImgBannerLogoHandle* handle, ImgBannerLogoParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_BANNERLOGO_SETPARAM_POINTER"];
    return SetAll(handle->composition, *param, false);
}

u32 ImgBannerLogoGetVersion(char* buffer, s32 length, s32* textLength) {
    return WriteVersionText("BannerLogo Version: imagelib_v300.BannerLogo.008", buffer, length, textLength,
                            {kErrors["ERR_IMG_BANNERLOGO_VER_POINTER"], kErrors["ERR_IMG_BANNERLOGO_VER_POINTER"],
                             kErrors["ERR_IMG_BANNERLOGO_BUFFERLEN"]});
}

// Logos are reported in the host's own reference units, banners as scaled, with the picture's size
// as reference. Given back for the same picture, both come out the same. The item pointers in the
// caller's record are read and kept.
u32 ImgBannerLogoGetStatus(ImgBannerLogoHandle* handle, ImgBannerLogoParam* param) {
    if (!handle || !param) return kErrors["ERR_IMG_BANNERLOGO_STATUS_INPUT_POINTER"];
    const Composition& composition = handle->composition;
    param->tPicture = composition.picture;
    param->l32LogoCount = composition.logoCount;
    param->l32BannerCount = composition.bannerCount;
    for (s32 i = 0; i < composition.logoCount; ++i)
        ReportLogo(composition.logos[i], param->atLogo[i]);
    for (s32 i = 0; i < composition.bannerCount; ++i)
        param->atBanner[i] = composition.banners[i].param.tBanner;
    return 0;
}

// Also names the errors of the logos and banners, which are passed on.
u32 ImgBannerLogoAnalyzeErrorCode(u32 code, s32 length, char* buffer) {
    if (!buffer) return kErrors["ERR_IMG_BANNERLOGO_ANALYZE_ERROR_CODE_HANDLE"];
    // A table that does not know the code passes it on to the next; this module's own names come
    // last and their answer is final.
    for (const auto analyze : {ImgLogoAnalyzeErrorCode, ImgBannerAnalyzeErrorCode})
        if (const u32 answer = analyze(code, length, buffer); answer != VID_ERR_CODE_UNKNOWN) return answer;
    return kErrors.Analyze(code, length, buffer);
}

u32 ImgBannerLogoDebug(ImgBannerLogoHandle*, const char*) {
    return 0;
}

u32 ImgBannerLogoGetMemSize(const ImgBannerLogoParam*, s32* bytes) {
    *bytes = ImgMemSize<ImgBannerLogoHandle>(53320);
    return 0;
}

}  // namespace orv
