// The samples of a macroblock: its predictions, and its blocks on top of them.
#include "common/base/copy_plane.h"
#include "common/mpeg/clamped_fetch.h"
#include "mpeg2dec/include/kernels.h"
#include "mpeg2dec/include/macroblock.h"

namespace orv::mpeg2dec {
namespace {

// A part of a macroblock, as wide as it is, in luma samples of a frame or a field.
struct Part {
    // Held by reference, so the view must outlive the part. If it is a field, y and height count
    // field lines.
    const PictureView& picture;
    s32 x, y, height;
};

// Only in damaged streams do vectors leave the picture.
[[gnu::noinline]] void PredictFromOutside(PredictionKernel* kernel, u8* dst, const mpeg::Plane& plane, s32 x, s32 y,
                                          s32 height) {
    // Interpolation between samples needs one column and one row more than it writes, hence 17 by
    // height + 1. Narrower chroma uses the same block and leaves the rest unread.
    mpeg::FetchedBlock fetched;
    mpeg::FetchClamped(fetched, plane, x, y, 16 + 1, height + 1, 1);
    kernel(dst, plane.stride, fetched.samples, mpeg::FetchedBlock::kStride, height);
}

// The planes from `first` to before `end`, which are smaller than luma by the shifts.
[[gnu::always_inline]] inline void PredictPlanes(const Part& part, const PictureView& reference, s32 width, s32 first,
                                                 s32 end, s32 shiftX, s32 shiftY, MotionVector vector, bool average,
                                                 bool inside) {
    // Chroma vectors are halved towards zero.
    const s32 vectorX = shiftX ? vector.x / 2 : vector.x, vectorY = shiftY ? vector.y / 2 : vector.y;
    // One choice serves all planes of the call, since they share shifts and vector. The index
    // shiftX gives 16 samples for full width planes and 8 for halved ones.
    const auto kernel =
        Mpeg2DecDspTable.Mpeg2DecFormComponentPrediction[average][shiftX][mpeg::HalfSampleOf(vectorX, vectorY)];
    const s32 x = part.x >> shiftX, y = part.y >> shiftY, height = part.height >> shiftY;
    // The shift rounds down, so that the remaining half sample points right or down, as the
    // kernels expect: -3 becomes -2 whole samples and a half to the right.
    const s32 fromX = x + (vectorX >> 1), fromY = y + (vectorY >> 1);
    // The same stride steps through source and destination, so both must be frames or both fields,
    // never one of each.
    const ptrdiff_t stride = reference.stride >> shiftX;
    for (s32 plane = first; plane < end; ++plane) {
        u8* const dst = part.picture.planes[plane] + y * stride + x;
        const u8* const src = reference.planes[plane];
        if (inside) [[likely]]
            kernel(dst, stride, src + fromY * stride + fromX, stride, height);
        else
            PredictFromOutside(kernel, dst, {src, stride, width >> shiftX, reference.height >> shiftY}, fromX, fromY,
                               height);
    }
}

void Mpeg2DecFormPrediction(const FrameLayout& layout, const Part& part, const PictureView& reference,
                            MotionVector vector, bool average) {
    // In half samples. Where luma stays inside, chroma does.
    const s32 x = 2 * part.x + vector.x, y = 2 * part.y + vector.y;
    // The last allowed position is a whole sample, and an odd one before it still has its extra
    // column. With a width of 720 the limit is 1408: 1407 starts at column 703 and reads up to
    // 719, while 1409 would need column 720.
    const bool inside = x >= 0 && x <= 2 * (layout.width - 16) && y >= 0 && y <= 2 * (reference.height - part.height);
    // Luma, then both chroma planes; 4:2:0 has its own call for the sake of constant shifts.
    PredictPlanes(part, reference, layout.width, 0, 1, 0, 0, vector, average, inside);
    if (layout.chromaShiftY) [[likely]]
        PredictPlanes(part, reference, layout.width, 1, 3, 1, 1, vector, average, inside);
    else
        PredictPlanes(part, reference, layout.width, 1, 3, layout.chromaShiftX, 0, vector, average, inside);
}

// The vector to the field of the other parity, which lies so many field periods back; the coded one spans two.
MotionVector Mpeg2DecDualPrimeArithmetic(MotionVector vector, MotionVector correction, s32 periods, s32 parity) {
    // Halves are rounded away from zero: over one period 3 gives 2 and -3 gives -2, over three
    // periods they give 5 and -5.
    const auto scale = [periods](s32 component) { return (periods * component + (component > 0)) >> 1; };
    // Lines of the field with parity 1 lie half a field line below those of the other. The 1 or
    // -1, in half samples, makes up for that.
    return mpeg::VectorOf(scale(vector.x) + correction.x, scale(vector.y) + correction.y + (parity ? 1 : -1));
}

// The prediction from the same parity has to come first, because the second one is averaged with
// what it wrote.
void PredictDualPrime(const Mpeg2DecHandle& decoder, const Part& part, s32 parity, MotionVector vector,
                      MotionVector correction, s32 periods) {
    const auto& fields = decoder.views.fields[0];
    Mpeg2DecFormPrediction(decoder.layout, part, fields[parity], vector, false);
    Mpeg2DecFormPrediction(decoder.layout, part, fields[1 - parity],
                           Mpeg2DecDualPrimeArithmetic(vector, correction, periods, parity), true);
}

void PredictInFramePicture(const Mpeg2DecHandle& decoder, const Macroblock& mb, s32 direction, bool average) {
    const PictureViews& views = decoder.views;
    // A single vector moves all 16 lines of the frame, so the fields need no separate treatment.
    if (mb.motionType == MOTION_FRAME)
        return Mpeg2DecFormPrediction(decoder.layout, {views.current, 16 * mb.column, 16 * mb.row, 16},
                                      views.frames[direction], mb.vectors[0][direction], average);
    for (s32 parity = 0; parity < 2; ++parity) {
        const Part part = {views.currentFields[parity], 16 * mb.column, 8 * mb.row, 8};
        // The slice layer keeps vertical field vectors of frame pictures doubled, in units of the
        // frame. A coded 5 is stored as 10 and becomes 5 again here.
        const MotionVector doubled = mb.vectors[parity][direction], vector = mpeg::VectorOf(doubled.x, doubled.y >> 1);
        // The field shown first lies one period after the nearest field of the other parity, the
        // second lies three after its own: with the top field first, the bottom one looks back
        // past the current top and the reference bottom field.
        const bool firstField = decoder.headers.picture.top_field_first == (parity == 0);
        if (mb.motionType == MOTION_DUAL_PRIME)
            PredictDualPrime(decoder, part, parity, vector, mb.dualPrimeCorrection, firstField ? 1 : 3);
        else
            Mpeg2DecFormPrediction(decoder.layout, part, views.fields[direction][mb.fieldSelect[parity][direction]],
                                   vector, average);
    }
}

void PredictInFieldPicture(const Mpeg2DecHandle& decoder, const Macroblock& mb, s32 direction, bool average) {
    const PictureViews& views = decoder.views;
    // With 16x8 motion the upper and lower halves have a vector and a field selection of their
    // own; otherwise entry 0 covers all 16 lines.
    const s32 parts = mb.motionType == MOTION_16X8 ? 2 : 1;
    for (s32 i = 0; i < parts; ++i) {
        const Part part = {views.current, 16 * mb.column, 16 * mb.row + 8 * i, parts == 2 ? 8 : 16};
        const MotionVector vector = mb.vectors[i][direction];
        // In a field picture the other parity is one period back. For a second field that is the
        // first of the same frame, which Mpeg2DecRotateFrames has put into fields[0].
        if (mb.motionType == MOTION_DUAL_PRIME)
            PredictDualPrime(decoder, part, decoder.headers.picture.Parity(), vector, mb.dualPrimeCorrection, 1);
        else
            Mpeg2DecFormPrediction(decoder.layout, part, views.fields[direction][mb.fieldSelect[i][direction]], vector,
                                   average);
    }
}

void Mpeg2DecFormPredictions(const Mpeg2DecHandle& decoder, const Macroblock& mb) {
    const auto predict = [&](s32 direction, bool average) {
        if (decoder.headers.picture.IsFrame())
            PredictInFramePicture(decoder, mb, direction, average);
        else
            PredictInFieldPicture(decoder, mb, direction, average);
    };
    // Forward must come before backward, which averages with it when both are set and overwrites
    // when it stands alone.
    if (mb.flags & mpeg::MPEG2_MB_FORWARD) predict(0, false);
    if (mb.flags & mpeg::MPEG2_MB_BACKWARD) predict(1, mb.flags & mpeg::MPEG2_MB_FORWARD);
}

// Sample columns within the macroblock's part of a plane, by block index. Blocks 8 to 11 exist
// only in 4:4:4 and form the right half of chroma.
constexpr u8 kBlockColumns[12] = {0, 8, 0, 8, 0, 0, 0, 0, 8, 8, 8, 8};

// Chroma of 4:2:2 has a second row of blocks, that of 4:4:4 a second column too. Field DCT applies where there are two
// rows.
void AddBlocks(Mpeg2DecHandle& decoder, const Macroblock& mb) {
    const FrameLayout& layout = decoder.layout;
    const PictureView& picture = decoder.views.current;
    // A copy, because taking the coded blocks uses up the bits and the loop ends when none are
    // left.
    u32 pattern = mb.pattern;
    // Coefficients are stored without gaps for uncoded blocks: if only blocks 1 and 4 are coded,
    // they are in blocks[0] and blocks[1].
    for (s32 packed = 0; pattern; ++packed) {
        const s32 index = mpeg::TakeCodedBlock(pattern, layout.blocksPerMacroblock);
        const s32 chroma = index >= 4, shiftX = chroma & layout.chromaShiftX, shiftY = chroma & layout.chromaShiftY;
        // Chroma of 4:2:0 has a single row of blocks, so there is no second one to interleave
        // with.
        const s32 fieldDct = mb.fieldDct & !shiftY;
        const s32 x = (16 * mb.column >> shiftX) + kBlockColumns[index];
        const s32 y = (16 * mb.row >> shiftY) + (index >> 1 & 1) * (fieldDct ? 1 : 8);
        const ptrdiff_t stride = picture.stride >> shiftX;
        s16* const block = decoder.blocks[packed];
        // The transform must precede the addition, which reads its result from the same block.
        Mpeg2DecDspTable.Mpeg2DecIdct8x8(block, mb.places[packed]);
        Mpeg2DecDspTable.Mpeg2DecAddBlock(picture.planes[ComponentOf(index)] + y * stride + x, block,
                                          stride << fieldDct, !(mb.flags & mpeg::MPEG2_MB_INTRA));
    }
}

// Fills the whole 16 by 16 place with ones, as IsRefreshed searches the shown area for any zero
// left. In a field picture the view's doubled stride marks just the lines of that field.
void Mark(const PictureView& marks, const Macroblock& mb) {
    for (s32 line = 0; line < 16; ++line)
        std::memset(marks.planes[0] + (16 * mb.row + line) * marks.stride + 16 * mb.column, 1, 16);
}

// To the same place of the current picture.
void CopyMacroblocks(const Mpeg2DecHandle& decoder, const PictureView& from, s32 column, s32 row, s32 count) {
    for (s32 plane = 0; plane < 3; ++plane) {
        const s32 shiftX = plane ? decoder.layout.chromaShiftX : 0,
                  lines = 16 >> (plane ? decoder.layout.chromaShiftY : 0);
        const ptrdiff_t stride = from.stride >> shiftX, start = row * lines * stride + (16 * column >> shiftX);
        CopyPlane(from.planes[plane] + start, stride, decoder.views.current.planes[plane] + start, stride,
                  16 * count >> shiftX, lines);
    }
}

}  // namespace

// Gives the same samples as prediction with a zero vector and no blocks, for a run of skipped
// macroblocks in a P picture. In a field picture the source is the reference field of the same
// parity.
void Mpeg2DecCopyMacroblocks(const Mpeg2DecHandle& decoder, s32 column, s32 row, s32 count) {
    const PictureHeader& picture = decoder.headers.picture;
    const PictureViews& views = decoder.views;
    CopyMacroblocks(decoder, picture.IsFrame() ? views.frames[0] : views.fields[0][picture.Parity()], column, row,
                    count);
}

void Mpeg2DecReplaceMacroblocks(Mpeg2DecHandle& decoder, s32 end) {
    const s32 columns = decoder.layout.width / 16;
    // The counter is a reference, so the decoder's own count advances to `end`. If it is already
    // there or beyond, nothing is copied and decoded macroblocks stay.
    for (s32& next = decoder.macroblocks; next < end; ++next)
        CopyMacroblocks(decoder, decoder.views.substitute, next % columns, next / columns, 1);
}

[[gnu::flatten]] void Mpeg2DecReconstructMacroblock(Mpeg2DecHandle& decoder, const Macroblock& mb) {
    // Intra macroblocks take nothing from earlier frames, so they alone count as renewed while a
    // refresh is awaited.
    if (decoder.refreshesToCome && (mb.flags & mpeg::MPEG2_MB_INTRA)) [[unlikely]]
        Mark(decoder.views.marks, mb);
    // Predictions go first, since the blocks of a macroblock that is not intra are added to the
    // samples they leave in the picture.
    Mpeg2DecFormPredictions(decoder, mb);
    AddBlocks(decoder, mb);
}

}  // namespace orv::mpeg2dec
