// Draws the text that a stream carries into the delivered picture, in solid white.
#pragma once

#include <climits>
#include <span>

#include "runtime/include/video_manager.h"
#include "svac2dec/include/extensions.h"
#include "svac2dec/include/kernels.h"

struct FT_LibraryRec_;
struct FT_FaceRec_;

namespace orv::svac2dec {

// Starts as all zeros; the font and the canvas are taken when the first text comes. A host that has run out of files or
// memory gets its text back at a later key picture.
struct SVAC2DecOsdRenderer {
    bool bTried;  // since the last key picture
    FT_LibraryRec_* ptLibrary;
    FT_FaceRec_* ptFace;
    u8* pu8Canvas;  // null: no text can be drawn
};

// The picture is planar 4:2:0 without gaps.
void SVAC2DecFrontToImage(SVAC2DecOsdRenderer& renderer, VideoManager* manager, const SVAC2DecExtensionInfo& info,
                          bool keyPicture, u8* picture, s32 width, s32 height);
void SVAC2DecCloseOsd(SVAC2DecOsdRenderer& renderer, VideoManager* manager);

// The folders that hold the system's fonts
std::span<const char* const> GetSystemFontPath();

struct SystemFont {
    char path[PATH_MAX] = "";

    explicit operator bool() const { return path[0] != 0; }  // whether there is one
};

// The font for text among the files below these folders: one of the eight that cameras reckon with, else any with
// Chinese glyphs, else any with Latin ones.
SystemFont GetSystemDefaultFont(std::span<const char* const> folders);

// Pads right-aligned lines, unseen; a font that has it counts as Chinese.
constexpr char32_t kWideCharacter = U'\u7518';

}  // namespace orv::svac2dec
