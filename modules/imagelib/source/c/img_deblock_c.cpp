// The deblocking filter for pictures outside a codec, in plain C++.
#include <algorithm>
#include <cstdlib>

#include "common/base/copy_plane.h"
#include "imagelib/include/img_deblock_kernels.h"

namespace orv {
namespace {

constexpr s32 kLine = 8;  // pixels across an edge, which lies in their middle

// Lines are flat when so many of their steps are, of seven each.
constexpr s32 kFlatInFourLines = 20, kFlatInEightLines = 41;

// A line across an edge, step bytes from pixel to pixel.
struct Line {
    const u8* source;
    ptrdiff_t sourceStep;
    u8* out;
    ptrdiff_t outStep;

    s32 operator[](s32 i) const { return source[i * sourceStep]; }
    s32 Range() const { return std::abs((*this)[0] - (*this)[kLine - 1]); }
    s32 FlatSteps() const {
        s32 count = 0;
        for (s32 i = 0; i + 1 < kLine; ++i)
            count += std::abs((*this)[i] - (*this)[i + 1]) < 2;
        return count;
    }
    void Write(const s32 (&pixels)[kLine]) const {
        for (s32 i = 0; i < kLine; ++i)
            out[i * outStep] = static_cast<u8>(pixels[i]);
    }
};

// Moves the two pixels at the edge towards each other, by what the step there exceeds those beside it.
void Soften(const Line& line, s32 strength) {
    s32 p[kLine];
    for (s32 i = 0; i < kLine; ++i)
        p[i] = line[i];
    const s32 middle = 5 * (p[3] - p[4]) + 2 * (p[5] - p[2]);
    const s32 left = 2 * (p[0] - p[3]) + 5 * (p[2] - p[1]);
    const s32 right = 2 * (p[4] - p[7]) + 5 * (p[6] - p[5]);
    s32 excess = std::abs(middle) - std::min(std::abs(left), std::abs(right));
    if (std::abs(middle) >= 8 * strength || excess < 1) excess = 0;
    const s32 wanted = (5 * excess + 32) >> 6;
    const s32 halfway = (p[3] - p[4]) >> 1;
    s32 change = 0;
    if (middle < 0 && halfway < 0) change = std::max(halfway, -wanted);
    if (middle >= 0 && halfway > 0) change = std::min(halfway, wanted);
    p[3] -= change;
    p[4] += change;
    line.Write(p);
}

// Means over nine pixels; the outer ones stand for those beyond.
void Smooth(const Line& line) {
    constexpr s32 kWeights[] = {1, 1, 2, 2, 4, 2, 2, 1, 1};
    s32 p[kLine] = {};
    for (s32 i = 0; i < kLine; ++i)
        for (s32 j = -4; j <= 4; ++j)
            p[i] += kWeights[j + 4] * line[Clip3(0, kLine - 1, i + j)];
    for (s32& pixel : p)
        pixel >>= 4;
    line.Write(p);
}

struct Plane {
    const u8* source;
    ptrdiff_t sourceStride;
    u8* out;
    ptrdiff_t outStride;
    s32 width, height;
};

void ImgDeblockDefault4_c(const Line (&lines)[4], s32 strength) {
    for (const Line& line : lines)
        Soften(line, strength);
}

// Four rows decide together whether they are flat, the first alone whether the edge is low.
void ImgDeblockVerEdges_c(const Plane& plane, s32 strength) {
    for (s32 x = 4; x + kLine < plane.width + 4; x += kLine)
        for (s32 y = 0; y < plane.height; y += 4) {
            Line lines[4];
            s32 flat = 0;
            for (s32 i = 0; i < 4; ++i) {
                lines[i] = {plane.source + (y + i) * plane.sourceStride + x, 1,
                            plane.out + (y + i) * plane.outStride + x, 1};
                flat += lines[i].FlatSteps();
            }
            if (flat < kFlatInFourLines)
                ImgDeblockDefault4_c(lines, strength);
            else if (lines[0].Range() < 2 * strength)
                std::ranges::for_each(lines, Smooth);
        }
}

// Works on the output of the first pass. Groups of eight columns decide together.
void ImgDeblockHorEdges_c(const Plane& plane, s32 strength) {
    for (s32 y = 4; y + kLine < plane.height + 4; y += kLine)
        for (s32 x = 0; x < plane.width; x += 8) {
            const s32 end = std::min(x + 8, plane.width);
            const auto line = [&](s32 column) {
                u8* first = plane.out + y * plane.outStride + column;
                return Line{first, plane.outStride, first, plane.outStride};
            };
            s32 flat = 0;
            bool low = true;
            for (s32 i = x; i < end; ++i) {
                flat += line(i).FlatSteps();
                low &= line(i).Range() <= 2 * strength;
            }
            for (s32 i = x; i < end; ++i)
                if (flat < kFlatInEightLines)
                    Soften(line(i), strength);
                else if (low)
                    Smooth(line(i));
        }
}

void FilterPlane(const Plane& plane, s32 strength) {
    CopyPlane(plane.source, plane.sourceStride, plane.out, plane.outStride, plane.width, plane.height);
    ImgDeblockVerEdges_c(plane, strength);
    ImgDeblockHorEdges_c(plane, strength);
}

}  // namespace

void ImgDeblockPicture_c(const ImgDeblockPlanes& planes, const ImgDeblockParam& p) {
    const auto filterChroma = [&](const u8* source, u8* out) {
        FilterPlane({source, p.l32SrcChromaStride, out, p.l32DstChromaStride, p.l32SrcWidth / 2, p.l32SrcHeight / 2},
                    planes.l32Strength);
    };
    FilterPlane({planes.pu8SrcY, p.l32SrcYStride, planes.pu8DstY, p.l32DstYStride, p.l32SrcWidth, p.l32SrcHeight},
                planes.l32Strength);
    filterChroma(planes.pu8SrcU, planes.pu8DstU);
    filterChroma(planes.pu8SrcV, planes.pu8DstV);
}

}  // namespace orv
