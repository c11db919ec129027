// Only tests reach this file.
#include "runtime/include/dec_color_convert.h"

#include <algorithm>
#include <initializer_list>

#include "common/base/copy_plane.h"
#include "runtime/source/c/dec_color_convert_bgr.h"

namespace orv {

namespace {

// Converts pictures between planar 4:2:0 and packed 4:2:2 or BGR, repairs combs in place, and
// sorts lines between a frame and its two fields. The functions that take a whole picture by one
// pointer check its sizes here first and return without touching the output when these do not fit.
// The kernels check nothing and count on even sizes. Some conversions and the comb repair go
// through DecColorConvTable, other formats through constant pointers, and the field functions
// through neither.
bool IsConvertible(s32 width, s32 height, s32 stride) {
    return width > 0 && height > 0 && width % 2 == 0 && height % 2 == 0 && stride >= width;
}

// The place of luma in each pair of bytes of a packed 4:2:2 picture.
enum LumaByte { kYuyv = 0, kUyvy = 1 };

// With fields, every line takes the chroma of its own field.
template <LumaByte kLuma, bool kFields>
void Pack422(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    for (s32 row = 0; row < picture.height; ++row) {
        const u8* y = picture.y + row * picture.lumaStride;
        const s32 chromaRow = kFields ? std::min(row / 4 * 2 + row % 2, picture.height / 2 - 1) : row / 2;
        const ptrdiff_t chroma = chromaRow * picture.chromaStride;
        u8* out = packed + row * packedStride;
        for (s32 x = 0; x < picture.width / 2; ++x) {
            // The bytes become Y, U, Y, V with kYuyv and U, Y, V, Y with kUyvy.
            out[4 * x + 1 - kLuma] = picture.u[chroma + x];
            out[4 * x + kLuma] = y[2 * x];
            out[4 * x + 3 - kLuma] = picture.v[chroma + x];
            out[4 * x + 2 + kLuma] = y[2 * x + 1];
        }
    }
}

// Chroma is the mean of two lines.
template <LumaByte kLuma>
void Unpack422(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    // Each step reads and writes two lines, so an odd height would run one line past both
    // pictures.
    for (s32 row = 0; row < picture.height; row += 2) {
        const u8 *upper = packed + row * packedStride, *lower = upper + packedStride;
        u8 *y = picture.y + row * picture.lumaStride, *next = y + picture.lumaStride;
        const ptrdiff_t chroma = row / 2 * picture.chromaStride;
        for (s32 x = 0; x < picture.width; ++x) {
            y[x] = upper[2 * x + kLuma];
            next[x] = lower[2 * x + kLuma];
        }
        for (s32 x = 0; x < picture.width / 2; ++x) {
            const s32 u = 4 * x + 1 - kLuma, v = u + 2;
            picture.u[chroma + x] = static_cast<u8>((upper[u] + lower[u] + 1) >> 1);
            picture.v[chroma + x] = static_cast<u8>((upper[v] + lower[v] + 1) >> 1);
        }
    }
}

// Chroma is that of the mean colour of four pixels.
template <s32 kPixelBytes>
void ConvertFromBgr(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    for (s32 row = 0; row < picture.height; row += 2)
        for (s32 x = 0; x < picture.width; x += 2) {
            s32 blue = 0, green = 0, red = 0;
            for (const s32 i : {0, 1, 2, 3}) {
                const s32 line = row + i / 2, column = x + i % 2;
                const u8* pixel = packed + line * packedStride + kPixelBytes * column;
                // The weights add up to 220, so white gives 56100 >> 8 = 219 and a luma of 235: no
                // clipping is needed.
                picture.y[line * picture.lumaStride + column] =
                    static_cast<u8>(((66 * pixel[2] + 129 * pixel[1] + 25 * pixel[0]) >> 8) + 16);
                blue += pixel[0];
                green += pixel[1];
                red += pixel[2];
            }
            const ptrdiff_t chroma = row / 2 * picture.chromaStride + x / 2;
            // The shift by 10 covers 8 bits of the weights and 2 for the sum of four pixels. The
            // weights of each line cancel out, so grey gives exactly 128, and the extremes, 16 and
            // 239, fit into a byte.
            picture.u[chroma] = static_cast<u8>(((112 * blue - 38 * red - 74 * green) >> 10) + 128);
            picture.v[chroma] = static_cast<u8>(((112 * red - 94 * green - 18 * blue) >> 10) + 128);
        }
}

// Calls Copy(source, sourceStride, out, outStride, width, height) for each plane.
template <class Copy>
void ForEachPlane(const DecPlanes<const u8>& source, const DecPlanes<u8>& out, Copy copy) {
    copy(source.y, source.lumaStride, out.y, out.lumaStride, out.width, out.height);
    copy(source.u, source.chromaStride, out.u, out.chromaStride, out.width / 2, out.height / 2);
    copy(source.v, source.chromaStride, out.v, out.chromaStride, out.width / 2, out.height / 2);
}

// The initialisers are matched by position, so their order must follow the members of
// DecColorConvKernels.
constexpr DecColorConvKernels kPortableKernels = {DecI420ToBGR24_c, DecI420ToUYVY_c, DecBGR24ToI420_c, DecUYVYToI420_c,
                                                  DecCombRepair8_c};

}  // namespace

void DecI420ToUYVY_c(const Picture420& picture, u8* packed, ptrdiff_t packedStride) {
    Pack422<kUyvy, false>(picture, packed, packedStride);
}

void DecUYVYToI420_c(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    Unpack422<kUyvy>(packed, packedStride, picture);
}

void DecBGR24ToI420_c(const u8* packed, ptrdiff_t packedStride, const DecPlanes<u8>& picture) {
    ConvertFromBgr<3>(packed, packedStride, picture);
}

// No lock guards this table: it may be changed only while no other thread converts.
DecColorConvKernels DecColorConvTable = kPortableKernels;

// The coarse factors make this differ slightly from DecI420ToBGR24_c: grey with luma 235 gives 253
// here and 254 there.
DecToPackedKernel* const DecI420ToBGR32 = ConvertToBgr<kCoarseBgrFactors, 4>;
DecToPackedKernel* const DecI420ToYUYV = Pack422<kYuyv, false>;
DecToPackedKernel* const DecI420ToYUYVField = Pack422<kYuyv, true>;
DecToPackedKernel* const DecI420ToUYVYField = Pack422<kUyvy, true>;
DecFromPackedKernel* const DecBGR32ToI420 = ConvertFromBgr<4>;
DecFromPackedKernel* const DecYUYVToI420 = Unpack422<kYuyv>;

void DecPostProcInitCOnly() {
    DecColorConvTable = kPortableKernels;
}

void DecColorConvertFromI420(u8* packed, const u8* picture, s32 width, s32 height, s32 stride, s32 type) {
    if (!IsConvertible(width, height, stride) || (type != DEC_PACKED_BGR24 && type != DEC_PACKED_UYVY)) return;
    const DecPlanes<const u8> planes(picture, width, height, stride);
    const bool bgr = type == DEC_PACKED_BGR24;
    // The stride counts pixels on both sides; a packed line takes 3 or 2 bytes for each.
    const ptrdiff_t packedStride = ptrdiff_t{stride} * (bgr ? 3 : 2);
    DecToPackedKernel* const convert = bgr ? DecColorConvTable.DecI420ToBGR24 : DecColorConvTable.DecI420ToUYVY;
    // Starting at the last packed line with a negative stride stores the picture bottom line
    // first.
    convert({planes.y, planes.u, planes.v, planes.lumaStride, planes.chromaStride, width, height},
            packed + (height - 1) * packedStride, -packedStride);
}

void DecColorConvertToI420(u8* picture, const u8* packed, s32 width, s32 height, s32 stride, s32 type) {
    if (!IsConvertible(width, height, stride)) return;
    // Packed lines are read from the first one down, not upwards as DecColorConvertFromI420 writes
    // them. With another type neither kernel runs and the planes keep their contents.
    if (type == DEC_PACKED_BGR24)
        DecColorConvTable.DecBGR24ToI420(packed, 3 * ptrdiff_t{stride}, {picture, width, height, stride});
    if (type == DEC_PACKED_UYVY)
        DecColorConvTable.DecUYVYToI420(packed, 2 * ptrdiff_t{stride}, {picture, width, height, stride});
}

void DecCombRepair(u8* picture, s32 width, s32 height, s32 stride) {
    if (!IsConvertible(width, height, stride)) return;
    const DecPlanes<u8> planes(picture, width, height, stride);
    DecColorConvTable.DecCombRepair8(planes.y, planes.lumaStride, width, height);
    for (u8* chroma : {planes.u, planes.v})
        DecColorConvTable.DecCombRepair8(chroma, planes.chromaStride, width / 2, height / 2);
}

void DecFieldsToFrame(const u8* fields, s32 fieldsStride, u8* frame, s32 frameStride, s32 width, s32 height) {
    if (!IsConvertible(width, height, fieldsStride) || !IsConvertible(width, height, frameStride)) return;
    ForEachPlane({fields, width, height, fieldsStride}, {frame, width, height, frameStride},
                 [](const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t outStride, s32 planeWidth, s32 lines) {
                     // The top field gets the extra line of an odd count: height 6 has 3 chroma
                     // lines, of which 0 and 2 are top and 1 is bottom.
                     const s32 topLines = (lines + 1) / 2;
                     // Lines change places, so the two buffers must not overlap.
                     CopyPlane(in, inStride, out, 2 * outStride, planeWidth, topLines);
                     CopyPlane(in + topLines * inStride, inStride, out + outStride, 2 * outStride, planeWidth,
                               lines / 2);
                 });
}

void DecFrameToFields(const u8* frame, u8* fields, s32 width, s32 height) {
    // The width also serves as the stride of both buffers, so neither may have padding.
    if (!IsConvertible(width, height, width)) return;
    ForEachPlane({frame, width, height, width}, {fields, width, height, width},
                 [](const u8* in, ptrdiff_t inStride, u8* out, ptrdiff_t outStride, s32 planeWidth, s32 lines) {
                     const s32 topLines = (lines + 1) / 2;
                     CopyPlane(in, 2 * inStride, out, outStride, planeWidth, topLines);
                     CopyPlane(in + inStride, 2 * inStride, out + topLines * outStride, outStride, planeWidth,
                               lines / 2);
                 });
}

}  // namespace orv
