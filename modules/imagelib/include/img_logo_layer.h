// A logo ready to be drawn, as the logo module and the compositor hold it.
#pragma once

#include "imagelib/include/img_logo.h"

namespace orv {

constexpr s32 IMG_LOGO_CHAR_MAX = 1000;

// Logo columns and lines that one drawn pixel stands for; 0: the logo is scaled to the picture.
struct ImgLogoSampling {
    s32 l32Columns, l32Lines;
};

// Follows a logo from picture to picture, so that its odd lines can be drawn half a step further.
struct ImgLogoMovement {
    s32 l32Left, l32CutLeft, l32CutRight;
    s32 l32Step;      // columns a picture, measured between the first two pictures; positive to the left
    s32 l32Pictures;  // drawn so far; stays at 2
};

struct ImgLogoLayer {
    ImgLogoParam tParam;
    ImgLogoSampling tSampling;
    ImgLogoMovement tMovement;
    bool bTextFresh;                    // no letter has a colour yet
    u8 au8TextLuma[IMG_LOGO_CHAR_MAX];  // of each letter in the last picture
};

// Changes nothing when it refuses the parameters.
u32 ImgLogoSetLayer(ImgLogoLayer& layer, const ImgLogoParam& param);
void ImgLogoDrawLayer(ImgLogoLayer& layer, const ImgPicture& planes);

// A line of samples that lie step bytes apart.
struct ImgLogoLine {
    const u8* pu8First;
    s32 l32Step;
};

// Mixes a line of the logo into a line of the picture; without alpha it replaces it.
void ImgLogoBlend_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count);

// Where a scaled line lies in the logo: between two lines, and from which column on.
struct ImgLogoScaling {
    ptrdiff_t logoToLower, alphaToLower;  // bytes from the upper line to the lower one
    s32 l32LowerWeight;                   // eighths, 0 to 7
    s64 start, step;                      // column of the first sample and from sample to sample, in 1/65536
    s32 l32LastColumn;
};

// The same with each sample mixed from four neighbours in the logo, whose lines are given from column 0 on.
void ImgLogoBlendScaled_c(u8* line, s32 step, ImgLogoLine logo, ImgLogoLine alpha, s32 count,
                          const ImgLogoScaling& scaling);

}  // namespace orv
