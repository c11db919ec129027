// Pictures with interleaved samples, as source or destination: packed pixels, or pairs of chroma samples.
#include <algorithm>
#include <new>

#include "imagelib/source/c/resizer_scaler.h"

namespace orv::resizer {
namespace {

// Packed pixels are luma and chroma samples in turn: in UYVY the chroma comes first, in YUYV the luma.
void SplitPacked(const ImgResizerWork& work, s32 yuvType, const u8* packed, s32 pixels, u8* luma, u8* chroma) {
    // There is one luma and one chroma byte for a pixel, so the pixels are also the number of
    // pairs, and both outputs receive that many bytes. A type other than YUYV is read as chroma
    // first.
    const bool lumaFirst = yuvType == VID_YUV_YUYV;
    work.rows->SplitPairs(packed, pixels, lumaFirst ? luma : chroma, lumaFirst ? chroma : luma);
}

void JoinPacked(const ImgResizerWork& work, s32 yuvType, const u8* luma, const u8* chroma, s32 pixels, u8* packed) {
    const bool lumaFirst = yuvType == VID_YUV_YUYV;
    work.rows->JoinPairs(lumaFirst ? luma : chroma, lumaFirst ? chroma : luma, pixels, packed);
}

// The pairs of NV12 have U first, those of NV21 V.
void SplitChroma(const ImgResizerWork& work, s32 yuvType, const u8* pairs, s32 count, u8* u, u8* v) {
    // Counts are pairs, that is, samples of U or of V, not bytes. A type other than NV21 is read
    // as U first.
    const bool vFirst = yuvType == VID_YUV_NV21;
    work.rows->SplitPairs(pairs, count, vFirst ? v : u, vFirst ? u : v);
}

void JoinChroma(const ImgResizerWork& work, s32 yuvType, const u8* u, const u8* v, s32 count, u8* pairs) {
    const bool vFirst = yuvType == VID_YUV_NV21;
    work.rows->JoinPairs(vFirst ? v : u, vFirst ? u : v, count, pairs);
}

s32 LumaWidth(const Picture& picture) {
    // The width of a packed plane counts groups of two pixels in four bytes: 360 groups are 720
    // luma samples.
    return ImgIsPacked(picture.yuvType) ? 2 * picture.planes[0].width : picture.planes[0].width;
}

// Where the samples of a row come from, and how they are weighed.
struct AcrossRule {
    // Luma is indexed by destination pixel, chroma by group. The callers below pass the same axis
    // for both.
    Axis luma, chroma;
    bool chromaNearLuma;  // chroma starts from the sample next to its luma sample: U and V may differ by one
    Precision precision;
};

constexpr s32 kStripGroups = kStripColumns / 2;  // a group is two pixels with their U and V

// Scales the rows of a strip, luma and chroma, from a source of any layout.
class Strip {
 public:
    // In the scratch block.
    static Strip& Make(const ImgResizerWork& work, const Picture& source, const AcrossRule& rule, s32 firstGroup,
                       s32 groups) {
        // The strip lives in the scratch block itself, so the next Make overwrites it and its
        // reference ends there. While a strip is in use, nothing else may write to work.scratch.
        static_assert(sizeof(Strip) <= kScratchBytes);
        return *new (work.scratch) Strip(work, source, rule, firstGroup, groups);
    }

    void ScaleLuma(const RowMix& mix, u8* samples) {
        const auto fetch = [this](s32 row, u16(&sums)[1][kStripColumns]) {
            const u8* luma = source_.planes[0].Row(row);
            if (ImgIsPacked(source_.yuvType)) {
                // The groups must cover the columns from the first left one to the one after the
                // last: left columns 5 to 10 need samples 5 to 11, which are in groups 2 to 5. As
                // split samples keep their places, the column table fits both the plane's own row
                // and the split one.
                SplitSource(row, luma_.left[0] / 2, (luma_.left[luma_.count - 1] + 1) / 2);
                luma = sourceLuma_;
            }
            work_.rows->ScaleRow(luma_, luma, sums[0]);
        };
        lumaRows_.Write(*work_.rows, mix, precision_, luma_.count, fetch, {samples});
    }

    // U and V have column tables of their own because they may start from different source
    // samples, but they share the row mix.
    void ScaleChroma(const RowMix& mix, u8* u, u8* v) {
        const auto fetch = [this](s32 row, u16(&sums)[2][kStripColumns]) {
            const u8 *sourceU, *sourceV;
            FindChroma(row, sourceU, sourceV);
            work_.rows->ScaleRow(u_, sourceU, sums[0]);
            work_.rows->ScaleRow(v_, sourceV, sums[1]);
        };
        chromaRows_.Write(*work_.rows, mix, precision_, u_.count, fetch, {u, v});
    }

    // Scales luma and chroma into the strip's part of a packed row.
    void WritePacked(const RowMix& luma, const RowMix& chroma, s32 yuvType, u8* packed) {
        // Samples are scaled apart and interleaved afterwards: U and V first become one chroma
        // row, which then has as many samples as the luma row and can be paired with it.
        ScaleLuma(luma, scaledLuma_);
        ScaleChroma(chroma, scaledU_, scaledV_);
        work_.rows->JoinPairs(scaledU_, scaledV_, u_.count, scaledChroma_);
        JoinPacked(work_, yuvType, scaledLuma_, scaledChroma_, luma_.count, packed);
    }

    void WritePairs(const RowMix& mix, u8* pairs) {
        // U goes first, as in NV12.
        ScaleChroma(mix, scaledU_, scaledV_);
        work_.rows->JoinPairs(scaledU_, scaledV_, u_.count, pairs);
    }

 private:
    // The column tables are made once and serve all rows of the strip. Work and source are kept by
    // reference and must outlive it.
    Strip(const ImgResizerWork& work, const Picture& source, const AcrossRule& rule, s32 firstGroup, s32 groups)
        : work_(work), source_(source), precision_(rule.precision) {
        const s32 sourceWidth = LumaWidth(source);
        FillColumns(luma_, rule.luma, 2 * firstGroup, 2 * groups, sourceWidth, precision_);
        ColumnWriter u(u_, sourceWidth / 2, precision_.one), v(v_, sourceWidth / 2, precision_.one);
        for (s32 group = firstGroup; group < firstGroup + groups; ++group) {
            // Positions have 16 fraction bits, and the shift leaves the whole sample.
            const s32 luma = static_cast<s32>(rule.luma[2 * group] >> 16);
            const s32 chroma = static_cast<s32>(rule.chroma[group] >> 16);
            const s32 weight = precision_.Weight(rule.chroma[group]);
            // With chromaNearLuma, luma sample 5 takes U from sample 3 and V from sample 2, while
            // luma sample 4 takes both from 2. The weight comes from the chroma position in either
            // case.
            u.Add(rule.chromaNearLuma ? (luma + 1) / 2 : chroma, weight);
            v.Add(rule.chromaNearLuma ? luma / 2 : chroma, weight);
        }
        u.Finish();
        v.Finish();
    }

    // The chroma samples of a row, at least those that the strip needs.
    void FindChroma(s32 row, const u8*& u, const u8*& v) {
        if (source_.planeCount == 3) {
            u = PairedRow(source_.planes[1], row, sourceU_);
            v = PairedRow(source_.planes[2], row, sourceV_);
            return;
        }
        // One plane means packed pixels, two mean a plane of chroma pairs. The width of either
        // plane is also its number of U samples.
        const bool packed = source_.planeCount == 1;
        const Plane& plane = source_.planes[packed ? 0 : 1];
        // V never starts to the right of U, so V's first column and U's last one bound the range
        // for both. One more sample is needed for the right neighbour, unless the plane ends
        // there.
        const s32 first = v_.left[0], last = std::min(u_.left[u_.count - 1] + 1, plane.width - 1);
        // This also overwrites sourceLuma_, which does no harm because ScaleLuma splits its row
        // anew before it reads that buffer.
        if (packed) SplitSource(row, first, last);
        const u8* pairs = packed ? sourceChroma_ : plane.Row(row);
        work_.rows->SplitPairs(pairs + 2 * first, last + 1 - first, sourceU_ + first, sourceV_ + first);
        u = sourceU_;
        v = sourceV_;
    }

    // Takes the groups from the first to the last out of a packed row; they keep their places.
    void SplitSource(s32 row, s32 first, s32 last) {
        // A group takes four packed bytes and yields two samples for each buffer: groups 3 to 5
        // are six pixels from byte 12 on, stored from index 6.
        SplitPacked(work_, source_.yuvType, source_.planes[0].Row(row) + 4 * first, 2 * (last + 1 - first),
                    sourceLuma_ + 2 * first, sourceChroma_ + 2 * first);
    }

    const ImgResizerWork& work_;
    const Picture& source_;
    const Precision precision_;
    ColumnTable luma_, u_, v_;
    ScaledRows<1> lumaRows_;
    ScaledRows<2> chromaRows_;
    // These hold a whole source row, although a strip fills just a part, since samples keep their
    // places. The scaled buffers below start at the strip's own first column and need no more than
    // its width.
    u8 sourceLuma_[IMG_RESIZER_MAX_WIDTH], sourceChroma_[IMG_RESIZER_MAX_WIDTH], sourceU_[IMG_RESIZER_MAX_WIDTH / 2],
        sourceV_[IMG_RESIZER_MAX_WIDTH / 2];
    u8 scaledLuma_[kStripColumns], scaledChroma_[kStripColumns], scaledU_[kStripGroups], scaledV_[kStripGroups];
};

// Calls body(strip, first group) for all strips of a row.
template <class Body>
void ForEachStrip(const ImgResizerWork& work, const Picture& source, const AcrossRule& rule, s32 groups,
                  const Body& body) {
    // The body finishes all rows of a strip before the next one is made in the same memory. The
    // last strip takes the groups that are left.
    for (s32 first = 0; first < groups; first += kStripGroups)
        body(Strip::Make(work, source, rule, first, std::min(kStripGroups, groups - first)), first);
}

// The source row that has the number of the last destination row is taken alone.
RowMix KeepLastRow(const RowMix& mix, s32 destinationRows) {
    return {mix.upper, mix.upper == destinationRows - 1 ? 0 : mix.weight};
}

}  // namespace

void ConvertPairs(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    // The copy of the picture's description with one plane restricts CopyPlanes to luma; the
    // chroma follows below in the layout it needs.
    Picture luma = destination;
    luma.planeCount = 1;
    CopyPlanes(work, source, luma);
    const Plane &from = source.planes[1], &to = destination.planes[1];
    for (s32 row = 0; row < to.height; ++row) {
        if (source.planeCount == 3) {
            JoinChroma(work, destination.yuvType, from.Row(row), source.planes[2].Row(row), to.width, to.Row(row));
        } else if (destination.planeCount == 3) {
            SplitChroma(work, source.yuvType, from.Row(row), to.width, to.Row(row), destination.planes[2].Row(row));
        } else {
            // From pairs to pairs the samples pass through the scratch block, U in one half and V
            // in the other, which is how NV12 and NV21 turn into each other. A row may have at
            // most IMG_RESIZER_MAX_WIDTH / 2 pairs.
            u8 *u = work.scratch, *v = work.scratch + IMG_RESIZER_MAX_WIDTH / 2;
            SplitChroma(work, source.yuvType, from.Row(row), to.width, u, v);
            JoinChroma(work, destination.yuvType, u, v, to.width, to.Row(row));
        }
    }
}

void ScaleNv12(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    Picture luma = destination;
    luma.planeCount = 1;
    ScalePlanes(work, source, luma);
    const Plane &from = source.planes[1], &to = destination.planes[1];
    const Precision precision = {8, work.roundsWeights, true};
    const Axis across = AlignCorners(from.width, to.width), down = AlignCorners(from.height, to.height);
    // A chroma pair counts as one group here, so the strips run over to.width pairs, two bytes
    // each. Luma is already done by ScalePlanes.
    ForEachStrip(work, source, {across, across, false, precision}, to.width, [&](Strip& strip, s32 firstGroup) {
        for (s32 row = 0; row < to.height; ++row)
            strip.WritePairs(MixAt(down[row], from.height, precision), to.Row(row) + 2 * firstGroup);
    });
}

void ConvertPackedTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    static_assert(IMG_RESIZER_MAX_WIDTH <= kScratchBytes);
    const Plane &from = source.planes[0], &luma = destination.planes[0];
    const Plane &u = destination.planes[1], &v = destination.planes[2];
    u8* chroma = work.scratch;
    for (s32 row = 0; row < luma.height; ++row) {
        SplitPacked(work, source.yuvType, from.Row(row), luma.width, luma.Row(row), chroma);
        // Chroma comes from the even rows alone; that of odd rows is split off and dropped. If
        // luma has 5 rows and U has 2, the height check keeps row 4 from writing a third chroma
        // row.
        if (row % 2 == 0 && row / 2 < u.height) work.rows->SplitPairs(chroma, u.width, u.Row(row / 2), v.Row(row / 2));
    }
}

void Convert420ToPacked(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    const Plane &to = destination.planes[0], &u = source.planes[1], &v = source.planes[2];
    u8* chroma = work.scratch;
    for (s32 row = 0; row < to.height; ++row) {
        // A joined chroma row stays in the scratch block for the odd row after it, so rows 0 and 1
        // both use chroma row 0.
        if (row % 2 == 0) work.rows->JoinPairs(u.Row(row / 2), v.Row(row / 2), to.width, chroma);
        JoinPacked(work, destination.yuvType, source.planes[0].Row(row), chroma, 2 * to.width, to.Row(row));
    }
}

void ScalePacked(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    const Plane& to = destination.planes[0];
    const Precision precision = {64, work.roundsWeights, true};
    const Axis across = SpreadOver(LumaWidth(source) - 3, LumaWidth(destination));
    const Axis down = SpreadOver(source.planes[0].height - 1, to.height);
    ForEachStrip(work, source, {across, across, false, precision}, to.width, [&](Strip& strip, s32 firstGroup) {
        for (s32 row = 0; row < to.height; ++row) {
            // Packed pictures have chroma in every row, so luma and chroma share one mix.
            const RowMix mix = KeepLastRow(MixAt(down[row], source.planes[0].height, precision), to.height);
            strip.WritePacked(mix, mix, destination.yuvType, to.Row(row) + 4 * firstGroup);
        }
    });
}

void ScalePackedTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    const Plane &luma = destination.planes[0], &u = destination.planes[1], &v = destination.planes[2];
    const Precision precision = {work.roundsWeights ? 8 : 64, work.roundsWeights, true};
    const Axis across = SpreadOver(LumaWidth(source) - 3, luma.width);
    const Axis down = SpreadOver(source.planes[0].height - 1, luma.height);
    // Without rounded weights U and V start from the samples nearest to their luma sample; with
    // them both follow the chroma axis.
    const AcrossRule rule = {across, across, !work.roundsWeights, precision};
    ForEachStrip(work, source, rule, luma.width / 2, [&](Strip& strip, s32 firstGroup) {
        for (s32 row = 0; row < luma.height; ++row) {
            const bool odd = row % 2;
            RowMix mix = MixAt(down[row], source.planes[0].height, precision);
            if (odd && !work.roundsWeights) mix = KeepLastRow(mix, luma.height);
            strip.ScaleLuma(mix, luma.Row(row) + 2 * firstGroup);
            // Even rows supply the chroma, with the mix of their luma. An even row without a
            // chroma row of its own, at the end of an odd height, writes luma only.
            if (odd || row / 2 >= u.height) continue;
            if (destination.planeCount == 2)
                strip.WritePairs(mix, u.Row(row / 2) + 2 * firstGroup);
            else
                strip.ScaleChroma(mix, u.Row(row / 2) + firstGroup, v.Row(row / 2) + firstGroup);
        }
    });
}

void Scale420ToPacked(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    const Plane &luma = source.planes[0], &chroma = source.planes[1], &to = destination.planes[0];
    const Precision precision = {work.roundsWeights ? 64 : 8, work.roundsWeights, false};
    // Luma and chroma have one step: the chroma's where weights are rounded, else the luma's. Rounding also keeps
    // mixing the last two chroma rows, where otherwise the last one is taken alone.
    const Axis across =
        work.roundsWeights ? SpreadOver(chroma.width - 1, to.width) : SpreadOver(luma.width - 1, 2 * to.width);
    const Axis down = SpreadOver(luma.height - 1, to.height);
    const AcrossRule rule = {across, across, false, precision};
    // With 144 chroma rows the upper one stops at 142 if weights are rounded, so 142 and 143 are
    // still mixed, and else at 143, which is taken alone. The maximum keeps a single chroma row at
    // index 0.
    const s32 lastPair = std::max(chroma.height - (work.roundsWeights ? 2 : 1), 0);
    ForEachStrip(work, source, rule, to.width, [&](Strip& strip, s32 firstGroup) {
        for (s32 row = 0; row < to.height; ++row) {
            const RowMix lumaMix = MixAt(down[row], luma.height, precision);
            // The shift by 17 halves the luma position: at luma row 7.5 the upper chroma row is 3.
            // Its weight is taken from the fraction of the luma position.
            const s32 upper = std::min(static_cast<s32>(down[row] >> 17), lastPair);
            const RowMix chromaMix = {upper, upper < chroma.height - 1 ? precision.Weight(down[row]) : 0};
            strip.WritePacked(lumaMix, chromaMix, destination.yuvType, to.Row(row) + 4 * firstGroup);
        }
    });
}

// Each field is made of the source rows 0, 4, 8, ... followed by 1, 5, 9, ..., the second one two rows further down.
void ConvertD1FieldsTo420(const ImgResizerWork& work, const Picture& source, const Picture& destination) {
    const Plane &from = source.planes[0], &luma = destination.planes[0];
    // The luma height should be a multiple of four, so that a field splits into two equal halves
    // and fieldRow / half is 0 or 1.
    const s32 fieldRows = luma.height / 2, half = fieldRows / 2;
    u8* chroma = work.scratch;
    for (s32 row = 0; row < luma.height; ++row) {
        const s32 field = row / fieldRows, fieldRow = row % fieldRows;
        // With 576 luma rows a field has 288 and a half 144: rows 0 and 143 come from source rows
        // 0 and 572, rows 144 and 287 from 1 and 573, and the second field begins at row 288 with
        // source row 2.
        SplitPacked(work, source.yuvType, from.Row(4 * (fieldRow % half) + 2 * field + fieldRow / half), luma.width,
                    luma.Row(row), chroma);
        // Chroma is taken from every other row within a field, so the fields stay apart in U and V
        // as well.
        if (fieldRow % 2 == 0)
            work.rows->SplitPairs(chroma, from.width, destination.planes[1].Row(row / 2),
                                  destination.planes[2].Row(row / 2));
    }
}

}  // namespace orv::resizer
