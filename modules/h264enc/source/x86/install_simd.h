// All vector kernels, in the form that suits the including file's instruction set.
#pragma once

#include "h264enc/source/x86/costs_simd.h"
#include "h264enc/source/x86/deblocking_simd.h"
#include "h264enc/source/x86/interpolation_simd.h"
#include "h264enc/source/x86/intra_prediction_simd.h"
#include "h264enc/source/x86/levels_simd.h"
#include "h264enc/source/x86/quantisers_simd.h"
#include "h264enc/source/x86/search_points_simd.h"
#include "h264enc/source/x86/transforms_simd.h"

namespace orv::h264enc {
namespace {

void InstallVectorKernels(H264EncKernels& kernels) {
    for (const auto install : {InstallCosts, InstallSearchPoints, InstallInterpolation, InstallTransforms,
                               InstallQuantisers, InstallLevels, InstallIntraPrediction, InstallDeblocking})
        install(kernels);
    InstallIntraModes(kernels);
}

}  // namespace
}  // namespace orv::h264enc
