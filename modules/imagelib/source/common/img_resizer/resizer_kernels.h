// The resizer's kernels. A frame kernel turns one picture or field into another of the same or another size; it is
// written once, on top of row kernels that have portable and faster forms with equal results.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_picture.h"

namespace orv::resizer {

// Where the columns of a strip of a scaled row come from: two neighbouring samples each, with weights that add up to
// 8 or 64. The arrays are filled up to a multiple of 16 columns.
constexpr s32 kStripColumns = 1024;
struct ColumnTable {
    s32 count;
    u16 left[kStripColumns];
    u8 weights[2 * kStripColumns];
};

struct RowKernels {
    // Weighted sums of two neighbours for the columns of the table.
    void (*ScaleRow)(const ColumnTable& columns, const u8* source, u16* sums);
    // Mixes two rows of sums in eighths into samples.
    void (*BlendRows)(const u16* upper, const u16* lower, s32 lowerWeight, s32 count, u8* samples);
};

extern const RowKernels kPortableRows;

// What a frame kernel works with.
struct Tools {
    const RowKernels* rows;
    u8* scratch;         // kScratchBytes
    bool roundsWeights;  // positions between samples are rounded to the nearest weight, else cut
};

// The forms for this processor; selected once for the process.
Tools SelectTools(u8* scratch);

using FrameKernel = void (*)(const Tools& tools, const Picture& source, const Picture& destination);

// Planar pictures of any chroma height.
void CopyPlanes(const Tools& tools, const Picture& source, const Picture& destination);
void ScalePlanes(const Tools& tools, const Picture& source, const Picture& destination);
void ScalePlanesNearest(const Tools& tools, const Picture& source, const Picture& destination);

// A kernel of the resizer: what is done to each picture or field, and how the fields are treated.
struct ImgResizerKernel {
    FrameKernel convert;
    Fields source = Fields::Whole;
    Fields destination = Fields::Whole;  // Whole takes only the first field of a source with fields
};

}  // namespace orv::resizer
