// Everything that the resizer can do: a frame kernel, and how the fields of source and destination reach it.
//
// In the names Fld stands for two fields one after the other, FrmI for fields whose lines alternate, and D1 for 720
// columns. With SSSE3 the same kernels run on faster rows and round their weights, unless they say otherwise.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

// ---- Planar 4:2:0

inline constexpr ImgResizerKernel ImgCopy420 = {CopyPlanes};
// The kernel runs once for each field and sees it as a picture of its own.
inline constexpr ImgResizerKernel ImgCopy420Fld = {CopyPlanes, Fields::Stacked, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvert420To420Fld = {CopyPlanes, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvert420FldTo420 = {CopyPlanes, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420 = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale420Fld = {ScalePlanes, Fields::Stacked, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScale420To420Fld = {ScalePlanes, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScale420FldTo420 = {ScalePlanes, Fields::Stacked, Fields::Alternate};
// Each field is scaled by itself, so lines taken at different times are not mixed.
inline constexpr ImgResizerKernel ImgScale420FrmI = {ScalePlanes, Fields::Alternate, Fields::Alternate};
// The destination stays Whole, so it is filled from the first field alone: of 576 source lines,
// 288 are used.
inline constexpr ImgResizerKernel ImgScale420FrmIToFrame = {ScalePlanes, Fields::Alternate};
// Drops 8 columns on each side of 720 and scales columns 8 to 711.
inline constexpr ImgResizerKernel ImgScale420FldToSmall = {
    .convert = ScalePlanes, .source = Fields::Stacked, .takesCentre704 = true};
inline constexpr ImgResizerKernel ImgScaleNearest420 = {ScalePlanesNearest};
// The whole frame is scaled, and its lines are dealt to the fields.
inline constexpr ImgResizerKernel ImgScaleCifTo420Fld = {ScalePlanes, Fields::Whole, Fields::Woven};

// ---- Planar 4:2:2

inline constexpr ImgResizerKernel ImgCopy422P = {CopyPlanes};
// The same entry as for a plain copy. A kernel gets no layout apart from the two pictures, so
// CopyPlanes tells from them what to do with the chroma.
inline constexpr ImgResizerKernel ImgConvert422PTo420 = {CopyPlanes};
inline constexpr ImgResizerKernel ImgConvert420To422P = {CopyPlanes};
// Chroma lines alternate between the fields too. Going field by field keeps each one's chroma with
// its own luma when 4:2:0 chroma is spread over twice as many lines.
inline constexpr ImgResizerKernel ImgConvert420To422PFrmI = {CopyPlanes, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgConvert420FldTo422PFrmI = {CopyPlanes, Fields::Stacked, Fields::Alternate};
// Keeps cut weights even where the processor would round: a position worth 5.6 eighths counts as
// 5, not 6. Changing the flag changes the samples that come out.
inline constexpr ImgResizerKernel ImgScale422P = {.convert = ScalePlanes, .cutsWeights = true};
inline constexpr ImgResizerKernel ImgScale422PFrmITop = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale422PTo420 = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale422PFrmITopTo420 = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420To422P = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale420FrmITopTo422P = {ScalePlanes, Fields::Alternate};
// Unlike the entry above, this one names fields for the destination as well, so both source fields
// are used.
inline constexpr ImgResizerKernel ImgScale420To422PFrmI = {ScalePlanes, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleNearest422P = {ScalePlanesNearest};

// ---- NV12 and NV21

inline constexpr ImgResizerKernel ImgConvert420ToNv12 = {ConvertPairs};
// The entries for NV12 and NV21 are alike in both directions; the order of each chroma pair has to
// come from the pictures.
inline constexpr ImgResizerKernel ImgConvert420ToNv21 = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12To420 = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv21To420 = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12ToNv21 = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv21ToNv12 = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12To420Fld = {ConvertPairs, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvertNv21To420Fld = {ConvertPairs, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScaleNv12 = {.convert = ScaleNv12, .cutsWeights = true};

// ---- YUYV

inline constexpr ImgResizerKernel ImgConvert420ToYuyv = {Convert420ToPacked};
inline constexpr ImgResizerKernel ImgConvertYuyvTo420 = {ConvertPackedTo420};
// The YUYV scalers cut their weights on every processor. The UYVY ones below share ScalePacked and
// ScalePackedTo420 but follow the processor, so the two orders may differ slightly in their
// samples.
inline constexpr ImgResizerKernel ImgScaleYuyv = {.convert = ScalePacked, .cutsWeights = true};
inline constexpr ImgResizerKernel ImgScaleYuyvToNv12 = {.convert = ScalePackedTo420, .cutsWeights = true};

// ---- To UYVY

inline constexpr ImgResizerKernel ImgCopyUyvy = {CopyPlanes};
inline constexpr ImgResizerKernel ImgScaleUyvy = {ScalePacked};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmI = {ScalePacked, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmIToFrame = {ScalePacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgConvert420ToUyvy = {Convert420ToPacked};
// The fields are joined into one frame before the conversion, which then runs once.
// ImgScale420FldToUyvy below takes them one by one instead.
inline constexpr ImgResizerKernel ImgConvert420FldToUyvy = {Convert420ToPacked, Fields::Woven};
inline constexpr ImgResizerKernel ImgScale420ToUyvy = {Scale420ToPacked};
inline constexpr ImgResizerKernel ImgScale420FldToUyvy = {Scale420ToPacked, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420ToUyvyFrmI = {Scale420ToPacked, Fields::Alternate, Fields::Alternate};

// ---- From UYVY to planar 4:2:0

inline constexpr ImgResizerKernel ImgConvertUyvyTo420 = {ConvertPackedTo420};
inline constexpr ImgResizerKernel ImgConvertUyvyTo420Fld = {ConvertPackedTo420, Fields::Alternate, Fields::Stacked};
// Both sides stay Whole although the source has fields: the kernel gets the two at once and deals
// with them itself.
inline constexpr ImgResizerKernel ImgConvertUyvyFldTo420Fld = {ConvertD1FieldsTo420};
// This entry and the next are the only ones that report a change of scene, which ImgResizerProcess
// writes to the destination's flag.
inline constexpr ImgResizerKernel ImgConvertUyvyD1To420 = {.convert = ConvertPackedTo420, .reportsSceneChange = true};
// The frame is converted as a whole and its lines are then dealt to the two fields, unlike
// ImgConvertUyvyTo420Fld, which converts each field by itself.
inline constexpr ImgResizerKernel ImgConvertUyvyD1To420Fld = {
    .convert = ConvertPackedTo420, .destination = Fields::Woven, .reportsSceneChange = true};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420 = {ScalePackedTo420};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420Fld = {ScalePackedTo420, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420FrmI = {ScalePackedTo420, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmITo420 = {ScalePackedTo420, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyD1ToSmall420 = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .takesCentre704 = true};
// The centre 704 columns go to the 352 of CIF at exactly 2 to 1; all 720 would give an uneven
// ratio. Only the first field is used, as the destination is Whole.
inline constexpr ImgResizerKernel ImgScaleUyvyD1To420Cif = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .takesCentre704 = true};
// Differs from the entry above only in where the first field lies: in the upper half instead of on
// every second line.
inline constexpr ImgResizerKernel ImgScaleUyvyD1FldTo420Cif = {
    .convert = ScalePackedTo420, .source = Fields::Stacked, .takesCentre704 = true};
// With fields on both sides, each source field is scaled into its own half of the destination.
inline constexpr ImgResizerKernel ImgScaleUyvyD1To420CifFld = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .destination = Fields::Stacked, .takesCentre704 = true};

}  // namespace orv::resizer
