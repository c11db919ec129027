// Prepares the reference of a P picture in three steps, each shared by all threads: the border, the horizontal
// filter's sums, and the three planes of half samples.
#include <algorithm>

#include "common/picture/borders.h"
#include "h265enc/include/encoder.h"
#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {

constexpr s32 kHalf = 2;          // in quarter samples
constexpr s32 kRowsTogether = 8;  // the kernels run down strips, whose rows should stay in the cache

struct Rows {
    s32 first, end;

    s32 Count() const { return end - first; }
    Rows Share(s32 share, s32 shares) const {
        return {first + Count() * share / shares, first + Count() * (share + 1) / shares};
    }
};

// The first share also fills the border above, the last that below.
void H265EncPictureExtendBorder(const H265EncHandle& encoder, s32 share) {
    const H265EncConfig& config = encoder.config;
    for (s32 c = kLuma; c <= kCr; ++c) {
        const Plane plane = encoder.reference.planes.plane[c];
        const s32 shift = c != kLuma;
        const s32 width = config.codedWidth >> shift, height = config.codedHeight >> shift;
        const s32 border = config.Border() >> shift;
        const Rows rows = Rows{0, height}.Share(share, config.TileCount());
        ExtendPlaneRows(plane.samples, plane.stride, width, height, border, rows.first, rows.end);
    }
}

// The rows, counted from the top of the border, that a vector can reach with half a sample.
Rows HalfPelRows(const H265EncConfig& config) {
    return {8, config.codedHeight + 2 * config.Border() - 9};
}

// Whole rows: at their ends the taps run into the rows beside them, where no vector reaches.
void HalfPelHorInterpolation(const H265EncHandle& encoder, s32 share) {
    const ptrdiff_t stride = encoder.config.Stride();
    const Rows needed = HalfPelRows(encoder.config);
    const Rows rows = Rows{needed.first - 3, needed.end + 4}.Share(share, encoder.config.TileCount());
    for (s32 y = rows.first; y < rows.end; y += kRowsTogether)
        H265EncDspTable.H265EncFilterYHor(encoder.halfPel.intermediate + y * stride, stride,
                                          encoder.reference.memory + y * stride, stride, static_cast<s32>(stride),
                                          std::min(kRowsTogether, rows.end - y), kHalf);
}

void HalfPelVerInterpolation(const H265EncHandle& encoder, s32 share) {
    const H265EncHalfPelPlanes& planes = encoder.halfPel;
    const ptrdiff_t stride = encoder.config.Stride();
    const s32 width = static_cast<s32>(stride);
    const Rows rows = HalfPelRows(encoder.config).Share(share, encoder.config.TileCount());
    for (s32 y = rows.first; y < rows.end; y += kRowsTogether) {
        const ptrdiff_t at = y * stride;
        const s32 height = std::min(kRowsTogether, rows.end - y);
        const s16* const sums = planes.intermediate + at;
        H265EncDspTable.H265EncFilterYMC(planes.vertical + at, stride, encoder.reference.memory + at, stride, width,
                                         height, kHalf, true);
        H265EncDspTable.H265EncFilterCopyVer(planes.horizontal + at, stride, sums, stride, width, height);
        H265EncDspTable.H265EncFilterYVer(planes.diagonal + at, stride, sums, stride, width, height, kHalf);
    }
}

}  // namespace

void PrepareReference(H265EncHandle& encoder) {
    for (const auto step : {H265EncPictureExtendBorder, HalfPelHorInterpolation, HalfPelVerInterpolation})
        encoder.workers.Run([&](s32 share) { step(encoder, share); });
}

}  // namespace orv::h265enc
