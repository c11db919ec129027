// Everything that the resizer can do: a frame kernel, and how the fields of source and destination reach it.
//
// In the names Fld stands for two fields one after the other, FrmI for fields whose lines alternate, and D1 for 720
// columns. With SSSE3 the same kernels run on faster rows and round their weights, unless they say otherwise.
#pragma once

#include "imagelib/source/common/img_resizer/resizer_kernels.h"

namespace orv::resizer {

// ---- Planar 4:2:0

inline constexpr ImgResizerKernel ImgCopy420_c = {CopyPlanes};
inline constexpr ImgResizerKernel ImgCopy420Fld_c = {CopyPlanes, Fields::Stacked, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvert420To420Fld_c = {CopyPlanes, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvert420FldTo420_c = {CopyPlanes, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420_c = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale420Fld_c = {ScalePlanes, Fields::Stacked, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScale420To420Fld_c = {ScalePlanes, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScale420FldTo420_c = {ScalePlanes, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420FrmI_c = {ScalePlanes, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420FrmIToFrame_c = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420FldToSmall_c = {
    .convert = ScalePlanes, .source = Fields::Stacked, .takesCentre704 = true};
inline constexpr ImgResizerKernel ImgScaleNearest420_c = {ScalePlanesNearest};
// The whole frame is scaled, and its lines are dealt to the fields.
inline constexpr ImgResizerKernel ImgScaleCifTo420Fld_ssse3 = {ScalePlanes, Fields::Whole, Fields::Woven};

// ---- Planar 4:2:2

inline constexpr ImgResizerKernel ImgCopy422P_c = {CopyPlanes};
inline constexpr ImgResizerKernel ImgConvert422PTo420_c = {CopyPlanes};
inline constexpr ImgResizerKernel ImgConvert420To422P_c = {CopyPlanes};
inline constexpr ImgResizerKernel ImgConvert420To422PFrmI_c = {CopyPlanes, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgConvert420FldTo422PFrmI_c = {CopyPlanes, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale422P_c = {.convert = ScalePlanes, .cutsWeights = true};
inline constexpr ImgResizerKernel ImgScale422PFrmITop_c = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale422PTo420_c = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale422PFrmITopTo420_c = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420To422P_c = {ScalePlanes};
inline constexpr ImgResizerKernel ImgScale420FrmITopTo422P_c = {ScalePlanes, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420To422PFrmI_c = {ScalePlanes, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleNearest422P_c = {ScalePlanesNearest};

// ---- NV12 and NV21

inline constexpr ImgResizerKernel ImgConvert420ToNv12_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvert420ToNv21_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12To420_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv21To420_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12ToNv21_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv21ToNv12_c = {ConvertPairs};
inline constexpr ImgResizerKernel ImgConvertNv12To420Fld_c = {ConvertPairs, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvertNv21To420Fld_c = {ConvertPairs, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScaleNv12_c = {.convert = ScaleNv12, .cutsWeights = true};

// ---- YUYV

inline constexpr ImgResizerKernel ImgConvert420ToYuyv_c = {Convert420ToPacked};
inline constexpr ImgResizerKernel ImgConvertYuyvTo420_c = {ConvertPackedTo420};
inline constexpr ImgResizerKernel ImgScaleYuyv_c = {.convert = ScalePacked, .cutsWeights = true};
inline constexpr ImgResizerKernel ImgScaleYuyvToNv12_c = {.convert = ScalePackedTo420, .cutsWeights = true};

// ---- To UYVY

inline constexpr ImgResizerKernel ImgCopyUyvy_c = {CopyPlanes};
inline constexpr ImgResizerKernel ImgScaleUyvy_c = {ScalePacked};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmI_c = {ScalePacked, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmIToFrame_c = {ScalePacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgConvert420ToUyvy_c = {Convert420ToPacked};
inline constexpr ImgResizerKernel ImgConvert420FldToUyvy_c = {Convert420ToPacked, Fields::Woven};
inline constexpr ImgResizerKernel ImgScale420ToUyvy_c = {Scale420ToPacked};
inline constexpr ImgResizerKernel ImgScale420FldToUyvy_c = {Scale420ToPacked, Fields::Stacked, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScale420ToUyvyFrmI_c = {Scale420ToPacked, Fields::Alternate, Fields::Alternate};

// ---- From UYVY to planar 4:2:0

inline constexpr ImgResizerKernel ImgConvertUyvyTo420_c = {ConvertPackedTo420};
inline constexpr ImgResizerKernel ImgConvertUyvyTo420Fld_c = {ConvertPackedTo420, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgConvertUyvyFldTo420Fld_c = {ConvertD1FieldsTo420};
inline constexpr ImgResizerKernel ImgConvertUyvyD1To420_c = {.convert = ConvertPackedTo420, .reportsSceneChange = true};
inline constexpr ImgResizerKernel ImgConvertUyvyD1To420Fld_c = {
    .convert = ConvertPackedTo420, .destination = Fields::Woven, .reportsSceneChange = true};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420_c = {ScalePackedTo420};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420Fld_c = {ScalePackedTo420, Fields::Alternate, Fields::Stacked};
inline constexpr ImgResizerKernel ImgScaleUyvyTo420FrmI_c = {ScalePackedTo420, Fields::Alternate, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyFrmITo420_c = {ScalePackedTo420, Fields::Alternate};
inline constexpr ImgResizerKernel ImgScaleUyvyD1ToSmall420_c = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .takesCentre704 = true};
inline constexpr ImgResizerKernel ImgScaleUyvyD1To420Cif_c = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .takesCentre704 = true};
inline constexpr ImgResizerKernel ImgScaleUyvyD1FldTo420Cif_c = {
    .convert = ScalePackedTo420, .source = Fields::Stacked, .takesCentre704 = true};
inline constexpr ImgResizerKernel ImgScaleUyvyD1To420CifFld_c = {
    .convert = ScalePackedTo420, .source = Fields::Alternate, .destination = Fields::Stacked, .takesCentre704 = true};

}  // namespace orv::resizer
