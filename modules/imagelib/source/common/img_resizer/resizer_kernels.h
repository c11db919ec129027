// The resizer's kernels. A frame kernel turns one picture or field into another layout or size; it is written once, on
// top of row kernels that have portable and faster forms with equal results.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_param.h"

namespace orv::resizer {

constexpr s32 kStripColumns = 1024;  // scaled at a time
constexpr s32 kColumnGroup = 8;      // columns that a fast kernel makes at once
constexpr s32 kWindowBytes = 16;     // samples that it can choose from

// Where the columns of a strip of a scaled row come from: two neighbouring samples each, with weights that add up to
// 8 or 64. The arrays are filled up to whole groups.
struct ColumnTable {
    s32 count;
    u16 left[kStripColumns];
    u8 weights[2 * kStripColumns];

    // When the samples of every group lie within one window: its start, and the places of the samples in it.
    bool hasWindows;
    u16 windows[kStripColumns / kColumnGroup];
    u8 places[2 * kStripColumns];
};

struct RowKernels {
    // Weighted sums of two neighbours for the columns of the table, filled up to whole groups.
    void (*ScaleRow)(const ColumnTable& columns, const u8* source, u16* sums);
    // Mix two rows of sums into samples: (upper * (one - weight) + lower * weight + rounding) / one / one.
    void (*BlendEighths)(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples);
    void (*BlendSixtyFourths)(const u16* upper, const u16* lower, s32 weight, s32 rounding, s32 count, u8* samples);
    void (*SplitPairs)(const u8* pairs, s32 count, u8* first, u8* second);
    void (*JoinPairs)(const u8* first, const u8* second, s32 count, u8* pairs);
};

extern const RowKernels kPortableRows;

// The row kernels for a processor with these VidCpuFlags.
RowKernels RowKernelsFor(u32 features);

// Whether positions between two samples go to the nearest weight; otherwise weights are cut, and some kernels place
// samples differently. Processors with SSSE3 have always rounded.
bool RoundsWeights();

// What a frame kernel works with.
struct ImgResizerWork {
    const RowKernels* rows;
    u8* scratch;  // kScratchBytes
    bool roundsWeights;
};

// With what suits this processor; selected once for the process.
ImgResizerWork WorkFor(u8* scratch);

using FrameKernel = void (*)(const ImgResizerWork& work, const Picture& source, const Picture& destination);

// Any layout into itself, and planar 4:2:0 and 4:2:2 into each other.
void CopyPlanes(const ImgResizerWork& work, const Picture& source, const Picture& destination);

// Planar 4:2:0 and 4:2:2.
void ScalePlanes(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void ScalePlanesNearest(const ImgResizerWork& work, const Picture& source, const Picture& destination);

// The luma of planar 4:2:0 and semi-planar pictures is copied, the chroma rearranged.
void ConvertPairs(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void ScaleNv12(const ImgResizerWork& work, const Picture& source, const Picture& destination);

// Packed pictures from and to planar 4:2:0.
void ConvertPackedTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void Convert420ToPacked(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void ScalePacked(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void ScalePackedTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination);  // or NV12
void Scale420ToPacked(const ImgResizerWork& work, const Picture& source, const Picture& destination);
void ConvertD1FieldsTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination);

// A kernel of the resizer: what is done to each picture or field, and how the fields are treated.
struct ImgResizerKernel {
    FrameKernel convert;
    Fields source = Fields::Whole;
    Fields destination = Fields::Whole;  // Whole takes only the first field of a source with fields
    bool cutsWeights = false;            // on every processor
    bool takesCentre704 = false;         // of 720 columns
    bool reportsSceneChange = false;
};

}  // namespace orv::resizer
