#include "svac2dec/include/osd.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <bit>
#include <cstring>
#include <mutex>
#include <string_view>

namespace orv::svac2dec {
namespace {

// The canvas is a 4:2:0 overlay, followed by its alpha planes. These keep the picture everywhere, so only the opaque
// white of the glyphs shows. What falls outside is clipped.
constexpr s32 kCanvasWidth = 4096, kCanvasHeight = 540;
constexpr s32 kLumaBytes = kCanvasWidth * kCanvasHeight, kCanvasBytes = kLumaBytes * 3 / 2;
constexpr u8 kWhite = 255, kColourless = 128, kKeepPicture = 255;

constexpr s32 kFontUnit = 64;  // FreeType counts sixty-fourths of a sample

// FreeType can crash when it runs out of memory while it prepares a font's own hints.
constexpr s32 kLoadFlags = FT_LOAD_RENDER | FT_LOAD_NO_BITMAP | FT_LOAD_FORCE_AUTOHINT;

// The search walks through folders, so what it finds serves all instances. Where there are only fonts of no use, it
// takes the better part of a second: each time twice as many key pictures pass before it is tried again.
SystemFont FindFont() {
    static std::mutex mutex;
    static SystemFont font;
    static u32 attempts;
    const std::lock_guard lock(mutex);
    if (!font && std::has_single_bit(++attempts)) font = GetSystemDefaultFont(GetSystemFontPath());
    return font;
}

void OpenRenderer(SVAC2DecOsdRenderer& renderer, VideoManager* manager) {
    SVAC2DecCloseOsd(renderer, manager);  // gives back what an earlier attempt has taken
    renderer.bTried = true;
    const SystemFont font = FindFont();
    if (!font || FT_Init_FreeType(&renderer.ptLibrary) != 0) return;
    if (FT_New_Face(renderer.ptLibrary, font.path, 0, &renderer.ptFace) != 0) return;
    renderer.pu8Canvas = static_cast<u8*>(VideoManagerHeapMalloc(manager, 2 * kCanvasBytes, 16));
    if (!renderer.pu8Canvas) return;
    std::memset(renderer.pu8Canvas, 0, kLumaBytes);
    std::memset(renderer.pu8Canvas + kLumaBytes, kColourless, kCanvasBytes - kLumaBytes);
    std::memset(renderer.pu8Canvas + kCanvasBytes, kKeepPicture, kCanvasBytes);
}

struct Lines {
    std::string_view line[10];  // further ones are not drawn
    s32 count;
};

// Empty lines are dropped.
Lines SplitStr(std::string_view text) {
    Lines lines = {};
    while (!text.empty() && lines.count < std::ssize(lines.line)) {
        const size_t length = std::min(text.find('\n'), text.size());
        if (length > 0) lines.line[lines.count++] = text.substr(0, length);
        text.remove_prefix(std::min(length + 1, text.size()));
    }
    return lines;
}

// Takes one character off a UTF-8 text; a broken one gives the replacement character.
char32_t TakeCharacter(std::string_view& text) {
    constexpr char32_t kReplacement = U'\uFFFD';
    const u8 first = static_cast<u8>(text.front());
    text.remove_prefix(1);
    const s32 bytes = std::countl_one(first);
    if (bytes == 0) return first;
    if (bytes == 1 || bytes > 4) return kReplacement;
    char32_t character = first & (0x7F >> bytes);
    for (s32 i = 1; i < bytes; ++i) {
        if (text.empty() || (text.front() & 0xC0) != 0x80) return kReplacement;
        character = character << 6 | (text.front() & 0x3F);
        text.remove_prefix(1);
    }
    return character;
}

// The lines of one record on the canvas
class TextBlock {
 public:
    TextBlock(const SVAC2DecOsdRenderer& renderer, s32 lines)
        : lineHeight(static_cast<s32>(renderer.ptFace->size->metrics.height / kFontUnit)),
          height(Clip3(0, kCanvasHeight, lines * lineHeight)),
          face_(renderer.ptFace),
          canvas_(renderer.pu8Canvas) {
        std::memset(canvas_, 0, static_cast<size_t>(height) * kCanvasWidth);
    }

    void DrawLine(s32 number, std::string_view text, size_t padding) {
        const s32 baseline = number * lineHeight + static_cast<s32>(face_->size->metrics.ascender / kFontUnit);
        s32 pen = 0;
        for (size_t i = 0; (i < padding || !text.empty()) && pen < kCanvasWidth; ++i) {
            if (FT_Load_Char(face_, i < padding ? kWideCharacter : TakeCharacter(text), kLoadFlags) != 0) continue;
            const FT_GlyphSlot glyph = face_->glyph;
            if (i >= padding) DrawGlyph(glyph->bitmap, pen + glyph->bitmap_left, baseline - glyph->bitmap_top);
            lastAdvance = static_cast<s32>(glyph->advance.x / kFontUnit);
            pen += lastAdvance;
        }
        width = Clip3(width, kCanvasWidth, pen);
    }

    const s32 lineHeight, height;
    s32 width = 0, lastAdvance = 0;

 private:
    void DrawGlyph(const FT_Bitmap& bitmap, s32 left, s32 top) {
        const s32 rows = std::min(static_cast<s32>(bitmap.rows), height - top);
        const s32 columns = std::min(static_cast<s32>(bitmap.width), kCanvasWidth - left);
        for (s32 y = std::max(-top, 0); y < rows; ++y)
            for (s32 x = std::max(-left, 0); x < columns; ++x)
                if (bitmap.buffer[y * bitmap.pitch + x] != 0) canvas_[(top + y) * kCanvasWidth + left + x] = kWhite;
    }

    const FT_Face face_;
    u8* const canvas_;
};

struct Position {
    s32 left, top;
};

// Blocks keep about a character's distance from the picture's edges.
Position Place(const SVAC2DecOSDInfo& osd, const TextBlock& block, s32 width, s32 height) {
    const s32 rightmost = width - block.width - block.lastAdvance, lowest = height - block.height - block.lineHeight;
    const s32 margin = std::max(block.lastAdvance, block.lineHeight);
    switch (osd.u8Layout) {
        case kOsdRightAligned:
            return {std::min<s32>(osd.u16Left, rightmost), std::min<s32>(osd.u16Top, lowest)};
        case kOsdBottomLeft:
            return {block.lastAdvance, lowest};
        case kOsdTopRight:
            return {width - block.width - margin, osd.u16Top == block.lineHeight ? block.lineHeight : margin};
        default:
            return {osd.u16Left, osd.u16Top};
    }
}

void Overlay(const u8* canvas, const TextBlock& block, Position at, u8* picture, s32 width, s32 height) {
    const ptrdiff_t lumaBytes = ptrdiff_t{width} * height;
    const SVAC2DecOverlayPicture planes = {picture, picture + lumaBytes, picture + lumaBytes + lumaBytes / 4, width,
                                           width / 2};
    const SVAC2DecOverlay overlay = {.pu8Samples = canvas,
                                     .pu8Alpha = canvas + kCanvasBytes,
                                     .l32Width = kCanvasWidth,
                                     .l32Height = kCanvasHeight,
                                     .l32Top = at.top,
                                     .l32Left = at.left,
                                     .l32CropTop = 0,
                                     .l32CropBottom = kCanvasHeight - block.height,
                                     .l32CropLeft = 0,
                                     .l32CropRight = kCanvasWidth - block.width,
                                     .l32DstWidth = width,
                                     .l32DstHeight = height};
    SVAC2DecDspTable.SVAC2DecAddLogo420Frame(planes, overlay);
}

}  // namespace

void SVAC2DecFrontToImage(SVAC2DecOsdRenderer& renderer, VideoManager* manager, const SVAC2DecExtensionInfo& info,
                          bool keyPicture, u8* picture, s32 width, s32 height) {
    constexpr size_t kWideCharacterBytes = 3;
    constexpr u32 kDpi = 72;  // a point is a sample
    size_t widest = 0;        // in bytes, of all right-aligned records so far
    if (keyPicture) renderer.bTried = false;
    for (const SVAC2DecOSDInfo& osd : std::span(info.atOsd, static_cast<size_t>(info.l32OsdCount))) {
        const Lines lines = SplitStr(osd.acText);
        if (lines.count == 0) continue;
        if (!renderer.pu8Canvas && !renderer.bTried) OpenRenderer(renderer, manager);
        const s32 size = osd.u8Size * kFontUnit;
        if (!renderer.pu8Canvas || FT_Set_Char_Size(renderer.ptFace, size, size, kDpi, kDpi) != 0) return;

        const bool padded = osd.u8Layout == kOsdRightAligned;
        for (s32 i = 0; padded && i < lines.count; ++i)
            widest = std::max(widest, lines.line[i].size());
        TextBlock block(renderer, lines.count);
        for (s32 i = 0; i < lines.count; ++i)
            block.DrawLine(i, lines.line[i], padded ? (widest - lines.line[i].size()) / kWideCharacterBytes : 0);
        Overlay(renderer.pu8Canvas, block, Place(osd, block, width, height), picture, width, height);
    }
}

void SVAC2DecCloseOsd(SVAC2DecOsdRenderer& renderer, VideoManager* manager) {
    if (renderer.pu8Canvas) VideoManagerHeapFree(manager, renderer.pu8Canvas);
    if (renderer.ptFace) FT_Done_Face(renderer.ptFace);
    if (renderer.ptLibrary) FT_Done_FreeType(renderer.ptLibrary);
    renderer = {};
}

}  // namespace orv::svac2dec
