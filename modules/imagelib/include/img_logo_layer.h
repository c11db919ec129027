// A logo ready to be drawn, as the logo module and the compositor hold it.
#pragma once

#include <bitset>

#include "imagelib/include/img_logo.h"

namespace orv {

constexpr s32 IMG_LOGO_CHAR_MAX = 1000;

// Logo columns and lines that one drawn pixel stands for; 0: the logo is scaled to the picture.
struct ImgLogoSampling {
    s32 columns, lines;
};

// Follows a logo from picture to picture, so that its odd lines can be drawn half a step further.
struct ImgLogoMovement {
    s32 left, cutLeft, cutRight;
    s32 step;      // columns a picture, measured between the first two pictures; positive to the left
    s32 pictures;  // drawn so far; stays at 2
};

// The colour that each letter of a text had when it was last drawn, if it has been.
struct ImgLogoTextColours {
    std::bitset<IMG_LOGO_CHAR_MAX> chosen, light;
};

struct ImgLogoLayer;

// Draws the visible part of a logo, with the content of its odd lines so many pixels further left.
using ImgLogoDraw = void(ImgLogoLayer& layer, const ImgPicture& planes, s32 shift);

// Each serves fields as well as frames, and 4:2:0 stands for NV12 too. The text kernel also draws on UYVY.
ImgLogoDraw ImgLogoBlend420Frame_c, ImgLogoBlendPackedFrame_c, ImgLogoText420Frame_c;
ImgLogoDraw ImgLogoBlend420FrameScale_c, ImgLogoBlendPackedFrameScale_c;

// When the odd lines of a moving logo are drawn half a step further: where l32PicMode asks for it, or also where the
// picture's type tells of two fields.
enum class ImgLogoSmoothing { kNever, kByPicMode, kFields };

struct ImgLogoKernel {
    ImgLogoDraw* draw;
    ImgLogoSampling sampling;
    ImgLogoSmoothing smoothing;
};

// For sizes above 0. Null when the logo cannot be drawn on such pictures.
const ImgLogoKernel* ImgLogoSelectKernel(const ImgLogoParam& param);

struct ImgLogoLayer {
    ImgLogoParam param;
    const ImgLogoKernel* kernel;
    bool cutsCountPicture;  // always; else those of texts and packed layouts count the logo's own pixels
    ImgLogoMovement movement;
    ImgLogoTextColours textColours;
};

// Changes nothing when it refuses the parameters. The letters keep their colours.
u32 ImgLogoSetLayer(ImgLogoLayer& layer, const ImgLogoParam& param);
void ImgLogoDrawLayer(ImgLogoLayer& layer, const ImgPicture& planes);

// A line of samples that lie step bytes apart.
struct ImgLogoLine {
    const u8* first;
    s32 step;
};

// Mixes a line of the logo into a line of the picture; without alpha it replaces it.
void ImgLogoBlend_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count);

// A scaled line lies between two lines of the logo.
struct ImgLogoLinePair {
    const u8 *upper, *lower;
    s32 step;
};

struct ImgLogoScaling {
    s32 lowerWeight;  // eighths, 0 to 7
    s64 start, step;  // column of the first sample and from sample to sample, in 1/65536
    s32 lastColumn;
};

// The same with each sample mixed from four neighbours in the logo.
void ImgLogoBlendScaled_c(u8* line, s32 step, ImgLogoLinePair logo, ImgLogoLinePair alpha, s32 count,
                          const ImgLogoScaling& scaling);

}  // namespace orv
