// Prepares the reference of a P picture in three steps: the border, the horizontal filter's sums, and the three planes
// of half samples.
#include "h265enc/include/reference.h"

#include <algorithm>

#include "common/picture/borders.h"
#include "h265enc/include/encoder.h"
#include "h265enc/include/kernels.h"

namespace orv::h265enc {
namespace {

constexpr s32 kStripeRows = 16;

struct Rows {
    s32 first, end;

    s32 Count() const { return end - first; }
};

// The first rows also fill the border above, the last that below.
void H265EncPictureExtendBorder(const H265EncHandle& encoder, Rows lumaRows) {
    const H265EncConfig& config = encoder.config;
    for (s32 c = kLuma; c <= kCr; ++c) {
        const Plane plane = encoder.reference.planes.plane[c];
        const s32 shift = c != kLuma;
        ExtendPlaneRows(plane.samples, plane.stride, config.codedWidth >> shift, config.codedHeight >> shift,
                        config.Border() >> shift, lumaRows.first >> shift, lumaRows.end >> shift);
    }
}

// The rows, counted from the top of the border, that a vector can reach with half a sample.
Rows HalfPelRows(const H265EncConfig& config) {
    return {8, config.codedHeight + 2 * config.Border() - 9};
}

// Whole rows: at their ends the taps run into the rows beside them, where no vector reaches.
void HalfPelHorInterpolation(const H265EncHandle& encoder, Rows rows) {
    const ptrdiff_t stride = encoder.config.Stride(), at = rows.first * stride;
    H265EncDspTable.H265EncFrameFilterYHor(encoder.halfPel.intermediate + at, encoder.reference.memory + at, stride,
                                           rows.Count());
}

void HalfPelVerInterpolation(const H265EncHandle& encoder, Rows rows) {
    const H265EncKernelTable& kernels = H265EncDspTable;
    const H265EncHalfPelPlanes& planes = encoder.halfPel;
    const ptrdiff_t stride = encoder.config.Stride(), at = rows.first * stride;
    kernels.H265EncFrameFilterYMC(planes.vertical + at, encoder.reference.memory + at, stride, rows.Count());
    kernels.H265EncFrameFilterYVer(planes.diagonal + at, planes.intermediate + at, stride, rows.Count());
    kernels.H265EncFrameFilterCopyVer(planes.horizontal + at, planes.intermediate + at, stride, rows.Count());
}

}  // namespace

void StripeQueue::Finish(s32 endOfStep) {
    // Sequentially consistent for the sake of notify_all, as in RowProgress.
    if (finished_.fetch_add(1, std::memory_order_seq_cst) + 1 == endOfStep) finished_.notify_all();
}

// What is missing is at most one stripe of each other thread, which takes less time than to fall asleep and be woken.
void StripeQueue::WaitFor(s32 endOfStep) const {
    constexpr s32 kSpins = 2000;
    s32 spins = 0;
    for (s32 finished; (finished = finished_.load(std::memory_order_acquire)) < endOfStep;) {
        if (++spins < kSpins)
            __builtin_ia32_pause();
        else
            finished_.wait(finished, std::memory_order_relaxed);
    }
}

void PrepareReference(H265EncHandle& encoder) {
    const Rows halfPel = HalfPelRows(encoder.config);
    const struct {
        void (*work)(const H265EncHandle& encoder, Rows rows);
        Rows rows;
    } steps[] = {{H265EncPictureExtendBorder, {0, encoder.config.codedHeight}},
                 {HalfPelHorInterpolation, {halfPel.first - 3, halfPel.end + 4}},  // with the rows of the vertical taps
                 {HalfPelVerInterpolation, halfPel}};

    StripeQueue& queue = encoder.referenceStripes;
    s32 stripe = queue.Take(), start = 0;
    for (const auto& [work, rows] : steps) {
        const s32 end = start + (rows.Count() + kStripeRows - 1) / kStripeRows;
        for (; stripe < end; stripe = queue.Take()) {
            const s32 first = rows.first + (stripe - start) * kStripeRows;
            work(encoder, {first, std::min(first + kStripeRows, rows.end)});
            queue.Finish(end);
        }
        queue.WaitFor(end);
        start = end;
    }
}

}  // namespace orv::h265enc
