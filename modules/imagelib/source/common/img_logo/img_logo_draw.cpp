// Draws logos and texts: finds the visible part of the logo, and where each of its lines comes from and goes to.
#include <cstdlib>

#include "imagelib/include/img_logo_layer.h"
#include "imagelib/include/img_overlay.h"

namespace orv {
namespace {

constexpr u8 IMG_LOGO_TEXT_LIGHT = 240;
constexpr u8 IMG_LOGO_TEXT_DARK = 16;
constexpr s64 kOne = 1 << 16;      // one logo sample in a Span
constexpr s64 kEighth = kOne / 8;  // finer positions are not told apart

// What is drawn along one direction: sample i shows the logo at start + i * step.
struct Span {
    s64 start, step;
    s32 count;
    s32 last;  // logo sample that may be read

    Span Between(s32 first, s32 end) const { return {start + first * step, step, end - first, last}; }
};

// The logo's pixels or its alpha bytes.
struct Source {
    const u8* first;  // null: no alpha
    ptrdiff_t stride;
    s32 step;

    const u8* At(s64 line, s64 sample) const {
        return first ? first + static_cast<ptrdiff_t>(line * stride + sample * step) : nullptr;
    }
};

// The samples of one kind: luma, one chroma, or all bytes of a packed picture.
struct Component {
    ImgLines picture;
    s32 top;  // line and byte where the logo begins in the picture
    ptrdiff_t left;
    s32 step;  // bytes from sample to sample
    Source logo, alpha;
    s32 samplesPerPair;  // of neighbouring pixels
    s32 linesPerPair;

    s64 Samples(s64 pixels) const { return pixels * samplesPerPair / 2; }
    s64 Lines(s64 pixels) const { return pixels * linesPerPair / 2; }
    u8* At(s32 line, s32 sample) const { return picture[top + line] + left + ptrdiff_t{sample} * step; }

    // What lies further down and to the right in the picture.
    Component From(s32 line, s32 sample) const {
        Component part = *this;
        part.top += line;
        part.left += ptrdiff_t{sample} * step;
        return part;
    }
};

// A logo over a picture.
struct Scene {
    Scene(const ImgLogoParam& param, const ImgPicture& planes)
        : logo(param.tLogo),
          picture(param.tPicture),
          planes(planes),
          packed(ImgIsPacked(picture.l32YuvType)),
          fields(picture.l32ImageType == VID_IMAGE_FIELD) {}

    const VidLogoPart& logo;
    const VidOverlayPicture& picture;
    const ImgPicture& planes;
    bool packed, fields;

    const u8* Alpha(ptrdiff_t offset) const { return (logo.l32Opaque & 255) == 255 ? nullptr : logo.pu8Alpha + offset; }
    s64 FreeColumns() const { return picture.l32Width - logo.l32Left; }
    s64 FreeLines() const { return picture.l32Height - logo.l32Top; }
};

// ---- Layouts ----------------------------------------------------------------------------------------------------

Component PackedSamples(const Scene& scene, s32 offset, s32 samplesPerPair) {
    const VidLogoPart& logo = scene.logo;
    const s32 step = 4 / samplesPerPair;
    const ptrdiff_t stride = ptrdiff_t{2} * logo.l32LogoWidth;
    return {.picture = ImgLines::Luma(scene.picture, scene.planes),
            .top = logo.l32Top,
            .left = ptrdiff_t{2} * logo.l32Left + offset,
            .step = step,
            .logo = {logo.pu8Logo + offset, stride, step},
            .alpha = {scene.Alpha(offset), stride, step},
            .samplesPerPair = samplesPerPair,
            .linesPerPair = 2};
}

Component Luma(const Scene& scene) {
    const VidLogoPart& logo = scene.logo;
    if (scene.packed) return PackedSamples(scene, scene.picture.l32YuvType == VID_YUV_422 ? 1 : 0, 2);
    return {.picture = ImgLines::Luma(scene.picture, scene.planes),
            .top = logo.l32Top,
            .left = logo.l32Left,
            .step = 1,
            .logo = {logo.pu8Logo, logo.l32LogoWidth, 1},
            .alpha = {scene.Alpha(0), logo.l32LogoWidth, 1},
            .samplesPerPair = 2,
            .linesPerPair = 2};
}

// Index 0 is U, 1 is V. In the planar layouts both share their alpha bytes.
Component Chroma(const Scene& scene, s32 index) {
    const VidLogoPart& logo = scene.logo;
    if (scene.packed) return PackedSamples(scene, 2 * index + (scene.picture.l32YuvType == VID_YUV_422 ? 0 : 1), 1);
    const bool interleaved = scene.picture.l32YuvType == VID_YUV_NV12;
    const s32 step = interleaved ? 2 : 1;
    const s32 width = logo.l32LogoWidth / 2;
    const ptrdiff_t lumaBytes = ptrdiff_t{logo.l32LogoWidth} * logo.l32LogoHeight;
    const ptrdiff_t fromUToV = interleaved ? 1 : ptrdiff_t{width} * (logo.l32LogoHeight / 2);
    u8* plane = interleaved ? scene.planes.pu8U + index : index ? scene.planes.pu8V : scene.planes.pu8U;
    return {.picture = ImgLines::Chroma(scene.picture, scene.planes, plane),
            .top = scene.fields ? logo.l32Top / 4 * 2 : logo.l32Top / 2,  // begins in the first field
            .left = logo.l32Left / 2 * step,
            .step = step,
            .logo = {logo.pu8Logo + lumaBytes + index * fromUToV, interleaved ? logo.l32LogoWidth : width, step},
            .alpha = {scene.Alpha(lumaBytes), width, 1},
            .samplesPerPair = 1,
            .linesPerPair = 1};
}

// ---- Lines ------------------------------------------------------------------------------------------------------

void DrawLine(const Component& component, u8* target, const Span& columns, s64 line, s32 lastLine) {
    const s64 upper = std::min<s64>(line / kOne, lastLine), lower = std::min<s64>(upper + 1, lastLine);
    const s32 lowerWeight = static_cast<s32>(line % kOne / kEighth);
    const Source &logo = component.logo, &alpha = component.alpha;
    if (lowerWeight == 0 && columns.start % kOne == 0 && columns.step % kOne == 0) {
        const s64 first = columns.start / kOne;
        const s32 step = static_cast<s32>(columns.step / kOne);
        ImgLogoBlend_c(target, component.step, {logo.At(upper, first), logo.step * step},
                       {alpha.At(upper, first), alpha.step * step}, columns.count);
    } else {
        ImgLogoBlendScaled_c(target, component.step, {logo.At(upper, 0), logo.At(lower, 0), logo.step},
                             {alpha.At(upper, 0), alpha.At(lower, 0), alpha.step}, columns.count,
                             {lowerWeight, columns.start, columns.step, columns.last});
    }
}

// The content of odd lines is drawn shift pixels further left, or right when negative, within the same edges.
void Draw(const Component& component, const Span& columns, const Span& lines, s32 shift) {
    const s32 shifted = static_cast<s32>(component.Samples(std::abs(shift)));
    const Span odd = shift > 0 ? columns.Between(shifted, columns.count) : columns.Between(0, columns.count - shifted);
    for (s32 y = 0; y < lines.count; ++y) {
        u8* target = component.At(y, y % 2 && shift < 0 ? shifted : 0);
        DrawLine(component, target, y % 2 ? odd : columns, lines.start + y * lines.step, lines.last);
    }
}

// ---- Logos at the picture's scale, or every second or fourth pixel of them --------------------------------------

// What is drawn of the logo, in its own pixels.
struct Part {
    s64 column, line, columns, lines;
};

// The cuts count units of so many logo pixels. Those at the sides may be rounded down to whole chroma pairs.
Part VisiblePart(const Scene& scene, const ImgLogoSampling& sampling, const ImgLogoSampling& cutUnit, bool wholePairs) {
    const VidLogoPart& logo = scene.logo;
    const s64 evenOnly = wholePairs ? ~s64{1} : ~s64{0};
    const s64 left = s64{logo.l32CutLeft} * cutUnit.columns & evenOnly;
    const s64 right = s64{logo.l32CutRight} * cutUnit.columns & evenOnly;
    const s64 top = s64{logo.l32CutTop} * cutUnit.lines, bottom = s64{logo.l32CutBottom} * cutUnit.lines;
    return {left, top, std::min(logo.l32LogoWidth - left - right, scene.FreeColumns() * sampling.columns),
            std::min(logo.l32LogoHeight - top - bottom, scene.FreeLines() * sampling.lines)};
}

Span SampledColumns(const Component& component, const Part& part, s32 step) {
    const s64 first = component.Samples(part.column) + (step == 2 ? 1 : 0);  // the second of each two
    return {first * kOne, step * kOne, static_cast<s32>(component.Samples(part.columns / step)), INT32_MAX};
}

Span SampledLines(const Component& component, const Part& part, s32 step, bool fields) {
    const s32 count = static_cast<s32>(component.Lines(part.lines / step));
    return {component.Lines(part.line) * kOne, step * kOne, fields ? count & ~1 : count, INT32_MAX};
}

void DrawSampled(const Scene& scene, const Component& component, const Part& part, const ImgLogoSampling& sampling,
                 s32 shift) {
    Draw(component, SampledColumns(component, part, sampling.columns),
         SampledLines(component, part, sampling.lines, scene.fields), shift);
}

// ---- Logos scaled to the picture --------------------------------------------------------------------------------

// Samples first to end - 1 of a logo that is scaled so that its first and last sample stay the first and the last.
Span ScaledSpan(s64 logo, s64 scaled, s64 first, s64 end) {
    if (scaled < 2) return {};
    const s64 step = (logo - 1) * kOne / (scaled - 1);
    return {first * step, step, static_cast<s32>(end - first), static_cast<s32>(logo - 1)};
}

s64 PackedStep(s32 reference, s32 picture) {
    return reference < picture ? (reference - 1) * kOne / (picture - 1) : reference * kOne / picture;
}

struct Cuts {
    s32 left, right, top, bottom;
};

// What a line of a packed picture shows: so many of its pixels from so many of the logo's.
struct PackedRun {
    s32 target, pixels;
    s64 start, columns;  // start in 1/65536
};

// Luma is drawn in two halves, of which the second begins exactly in the middle of the columns.
void DrawPackedRun(const Scene& scene, const PackedRun& run, s32 lastColumn, const Span& lines, s32 y) {
    const s64 step = PackedStep(scene.logo.l32RefWidth, scene.picture.l32Width), line = lines.start + y * lines.step;
    const s32 half = run.pixels / 2;
    if (half <= 0) return;
    const auto draw = [&](const Component& component, s32 target, s64 first, s32 last) {
        DrawLine(component, component.At(y, target), {first, step, half, last}, line, lines.last);
    };
    draw(Luma(scene), run.target, run.start, lastColumn);
    draw(Luma(scene), run.target + half, run.start + run.columns / 2 * kOne, lastColumn);
    for (const s32 index : {0, 1})
        draw(Chroma(scene, index), run.target / 2, run.start / 2, lastColumn / 2);
}

// ---- Texts ------------------------------------------------------------------------------------------------------

// Visits the letters in reading order with their numbers and their places in the text, in logo pixels.
template <class Visit>
void ForEachLetter(const VidLogoPart& logo, Visit visit) {
    const u8* width = logo.pu8TextLayout;
    s32 letter = 0;
    for (s64 top = 0; top + logo.l32LineHeight <= logo.l32LogoHeight; top += logo.l32LineHeight, ++width) {
        for (s64 left = 0; *width; left += *width++) {
            if (letter == IMG_LOGO_CHAR_MAX) return;
            visit(letter++, Part{left, top, *width, logo.l32LineHeight});
        }
    }
}

// A letter keeps its colour until the background has clearly changed.
u8 ChooseTextLuma(ImgLogoTextColours& colours, s32 letter, u64 background) {
    const auto index = static_cast<size_t>(letter);
    const u64 brightestUnderLight = !colours.chosen[index] ? 128 : colours.light[index] ? 160 : 99;
    colours.chosen[index] = true;
    colours.light[index] = background <= brightestUnderLight;
    return colours.light[index] ? IMG_LOGO_TEXT_LIGHT : IMG_LOGO_TEXT_DARK;
}

// Draws a letter light or dark, as the mean of its background asks.
void DrawLetter(Component cell, const Span& columns, const Span& lines, bool fields, s32 letter,
                ImgLogoTextColours& colours) {
    u64 sum = 0, count = 0;
    for (s32 y = 0; y < lines.count; ++y) {
        if (fields && (cell.top + y) % 2) continue;
        for (s32 x = 0; x < columns.count; ++x, ++count)
            sum += *cell.At(y, x);
    }
    if (count == 0) return;
    const u8 luma = ChooseTextLuma(colours, letter, sum / count);
    if (cell.alpha.first) cell.logo = {&luma, 0, 0};
    Draw(cell, columns, lines, 0);
}

}  // namespace

// ---- The kernels ------------------------------------------------------------------------------------------------

void ImgLogoBlend420Frame_c(ImgLogoLayer& layer, const ImgPicture& planes, s32 shift) {
    const Scene scene(layer.param, planes);
    const ImgLogoSampling& sampling = layer.kernel->sampling;
    Part part = VisiblePart(scene, sampling, sampling, scene.fields);
    part.columns &= ~s64{sampling.columns == 4 ? 7 : 3};
    for (const Component& component : {Luma(scene), Chroma(scene, 0), Chroma(scene, 1)})
        DrawSampled(scene, component, part, sampling, shift);
}

void ImgLogoBlendPackedFrame_c(ImgLogoLayer& layer, const ImgPicture& planes, s32 shift) {
    const Scene scene(layer.param, planes);
    const ImgLogoSampling& sampling = layer.kernel->sampling;
    DrawSampled(scene, PackedSamples(scene, 0, 4), VisiblePart(scene, sampling, sampling, true), sampling,
                shift / 2 * 2);
}

// The cuts count pixels of the picture.
void ImgLogoBlend420FrameScale_c(ImgLogoLayer& layer, const ImgPicture& planes, s32 shift) {
    const Scene scene(layer.param, planes);
    const VidLogoPart& logo = scene.logo;
    const s64 width = s64{logo.l32LogoWidth} * scene.picture.l32Width / logo.l32RefWidth;
    const s64 height = s64{logo.l32LogoHeight} * scene.picture.l32Height / logo.l32RefHeight;
    const s32 evenOnly = scene.picture.l32YuvType == VID_YUV_NV12 && !scene.fields ? ~1 : ~0;
    const s64 left = logo.l32CutLeft & evenOnly;
    const s64 right = std::min(width - (logo.l32CutRight & evenOnly), left + scene.FreeColumns());
    s64 top = logo.l32CutTop, bottom = std::min(height - logo.l32CutBottom, top + scene.FreeLines());
    if (right - left < 2 || bottom - top < 2) return;
    if (scene.fields) {
        top = AlignUp<s64>(top, 4);
        bottom &= ~s64{3};
    }
    for (const Component& component : {Luma(scene), Chroma(scene, 0), Chroma(scene, 1)}) {
        const auto samples = [&](s64 pixels) { return component.Samples(pixels); };
        const auto lines = [&](s64 pixels) { return component.Lines(pixels); };
        Draw(component, ScaledSpan(samples(logo.l32LogoWidth), samples(width), samples(left), samples(right)),
             ScaledSpan(lines(logo.l32LogoHeight), lines(height), lines(top), lines(bottom)), shift);
    }
}

// The host's cuts make the logo smaller before it is scaled, the compositor's hide some of the picture's pixels.
void ImgLogoBlendPackedFrameScale_c(ImgLogoLayer& layer, const ImgPicture& planes, s32 shift) {
    const Scene scene(layer.param, planes);
    const VidLogoPart& logo = scene.logo;
    const VidOverlayPicture& picture = scene.picture;
    const Cuts cuts = {logo.l32CutLeft & ~1, logo.l32CutRight & ~1, logo.l32CutTop, logo.l32CutBottom};
    const Cuts before = layer.cutsCountPicture ? Cuts{} : cuts, hidden = layer.cutsCountPicture ? cuts : Cuts{};
    const s64 columns = s64{logo.l32LogoWidth} - before.left - before.right;
    const s64 bottom = s64{logo.l32LogoHeight} - before.bottom;
    const s64 width = columns * picture.l32Width / logo.l32RefWidth;
    const s64 height = (bottom - before.top) * picture.l32Height / logo.l32RefHeight;
    const s64 stepX = PackedStep(logo.l32RefWidth, picture.l32Width);
    const s64 stepY = PackedStep(logo.l32RefHeight, picture.l32Height);
    const Span lines = {before.top * kOne + hidden.top * stepY + kEighth / 2, stepY,
                        static_cast<s32>(std::min(height - hidden.top - hidden.bottom, scene.FreeLines())),
                        static_cast<s32>(bottom - 1)};
    const auto shifted = [&](s32 pixels) {
        const s64 visible = std::min(width - hidden.left - hidden.right, scene.FreeColumns()) - std::abs(pixels);
        return PackedRun{std::max(-pixels, 0), static_cast<s32>(visible),
                         (before.left + std::max(pixels, 0)) * kOne + hidden.left * stepX,
                         visible == width ? columns : visible * logo.l32RefWidth / picture.l32Width};
    };
    if (width < 2) return;
    const PackedRun even = shifted(0), odd = shifted(shift / 2 * 2);
    const s32 lastColumn = static_cast<s32>(before.left + columns - 1);
    for (s32 y = 0; y < lines.count; ++y)
        DrawPackedRun(scene, y % 2 ? odd : even, lastColumn, lines, y);
}

// The host's cuts count pixels of the text.
void ImgLogoText420Frame_c(ImgLogoLayer& layer, const ImgPicture& planes, s32) {
    const Scene scene(layer.param, planes);
    const ImgLogoSampling& sampling = layer.kernel->sampling;
    Part part = VisiblePart(scene, sampling, layer.cutsCountPicture ? sampling : ImgLogoSampling{1, 1}, scene.packed);
    part.columns &= ~s64{3};
    const auto columnsOf = [&](const Component& c) { return SampledColumns(c, part, sampling.columns); };
    const auto linesOf = [&](const Component& c) { return SampledLines(c, part, sampling.lines, scene.fields); };
    if (!scene.packed)
        for (const Component& chroma : {Chroma(scene, 0), Chroma(scene, 1)})
            Draw(chroma, columnsOf(chroma), linesOf(chroma), 0);

    const Component luma = Luma(scene), uyvyChroma = PackedSamples(scene, 0, 2);  // a byte beside each pixel's luma
    const Span columns = columnsOf(luma), lines = linesOf(luma);
    // Of two columns the second is drawn, of two lines the first.
    const auto column = [&](s64 x) {
        return static_cast<s32>(Clip3<s64>(0, part.columns, x - part.column) / sampling.columns);
    };
    const auto line = [&](s64 y) {
        return static_cast<s32>((Clip3<s64>(0, part.lines, y - part.line) + sampling.lines - 1) / sampling.lines);
    };
    ForEachLetter(scene.logo, [&](s32 number, const Part& letter) {
        const s32 left = column(letter.column), right = column(letter.column + letter.columns);
        const s32 top = line(letter.line), bottom = line(letter.line + letter.lines);
        if (left >= right || top >= bottom) return;
        const Span across = columns.Between(left, right), down = lines.Between(top, bottom);
        DrawLetter(luma.From(top, left), across, down, scene.fields, number, layer.textColours);
        if (scene.packed) Draw(uyvyChroma.From(top, left), across, down, 0);
    });
}

}  // namespace orv
