// The frames in the store: their layout, their turns as references, the pairing of fields, and the copy for the host.
#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/copy_plane.h"
#include "mpeg2dec/include/macroblock.h"
#include "runtime/include/codec_module.h"

namespace orv::mpeg2dec {
namespace {

constexpr u32 kBadSize = kErrors["ERR_VID_MPEG2DEC_INI_WIDTH_HEIGHT"];
constexpr u8 kGrey = 128;
constexpr s32 kRefreshes = 2;  // that a stream without I pictures is not shown before

u32 CheckHeaders(const Mpeg2DecHandle& decoder) {
    constexpr u32 kUnsupported = kErrors["ERR_VID_MPEG2DEC_UNSUPPORT_VOTYPEID"];
    const PictureHeader& picture = decoder.headers.picture;
    const SequenceFormat& format = decoder.headers.format;
    const auto fits = [](s32 size, s32 most) { return size > 0 && size <= most && size % 16 == 0; };
    if (!picture.picture_structure) return kUnsupported;
    if (!fits(format.horizontal_size, decoder.maxWidth) || !fits(format.vertical_size, AlignUp(decoder.maxHeight, 16)))
        return kBadSize;
    if (!decoder.hostRoom.Holds(format.horizontal_size, format.vertical_size)) return kBadSize;
    const bool knownType = picture.picture_coding_type >= PICTURE_I && picture.picture_coding_type <= PICTURE_B;
    return knownType && format.chroma_format ? 0 : kUnsupported;
}

void ForgetReferences(Mpeg2DecHandle& decoder) {
    decoder.references = 0;
    decoder.inClosedGroup = decoder.hasIPictures = false;
    decoder.refreshesToCome = 0;
}

// Frames of 4:2:2 and 4:4:4 fit only when they are smaller than the largest of 4:2:0.
u32 Mpeg2DecSetupFrames(Mpeg2DecHandle& decoder) {
    const SequenceFormat& format = decoder.headers.format;
    FrameLayout layout = {};
    layout.width = format.horizontal_size;
    layout.height = format.progressive_sequence ? format.vertical_size : AlignUp(format.vertical_size, 32);
    layout.chromaShiftX = format.chroma_format != CHROMA_444;
    layout.chromaShiftY = format.chroma_format == CHROMA_420;
    layout.blocksPerMacroblock = 4 + (8 >> (layout.chromaShiftX + layout.chromaShiftY));
    const s64 luma = s64{layout.width} * layout.height, chroma = luma >> (layout.chromaShiftX + layout.chromaShiftY);
    const s64 frameBytes = luma + 2 * chroma;
    if (3 * frameBytes > FrameStoreBytes(decoder.maxWidth, decoder.maxHeight)) return kBadSize;

    u8* next = decoder.frameStore;
    std::memset(next, kGrey, static_cast<size_t>(3 * frameBytes));
    for (PictureView* frame : {&decoder.newer, &decoder.older, &decoder.auxiliary}) {
        *frame = {{next, next + luma, next + luma + chroma}, layout.width, layout.height};
        next += frameBytes;
    }
    decoder.layout = layout;
    decoder.setUpFormat = format;
    ForgetReferences(decoder);
    return 0;
}

// When one field is lost, the other must not take a field of the next frame for it.
bool IsSecondField(const Mpeg2DecHandle& decoder) {
    const Headers& headers = decoder.headers;
    if (!decoder.firstField || headers.startsGroup || headers.format != decoder.setUpFormat) return false;
    const PictureHeader &first = decoder.firstField->header, &picture = headers.picture;
    if (headers.startsAnew && picture.picture_coding_type == PICTURE_I) return false;
    return !picture.IsFrame() && picture.Parity() != first.Parity() &&
           picture.temporal_reference == first.temporal_reference &&
           (picture.picture_coding_type == PICTURE_B) == (first.picture_coding_type == PICTURE_B);
}

bool HasReferences(const Mpeg2DecHandle& decoder) {
    const s32 needed = decoder.inClosedGroup ? 1 : 2;
    return decoder.headers.picture.picture_coding_type != PICTURE_B || decoder.references >= needed;
}

// Some streams have no I pictures, but renew their P pictures place by place, in turns. Where a host joins one, the
// first turn may still fetch samples that were there before; the second does not. As B pictures have to wait as well,
// their frame has room for a mark at every place that has been renewed.
void AwaitRefreshes(Mpeg2DecHandle& decoder, s32 count) {
    const PictureView& marks = decoder.auxiliary;
    std::memset(marks.planes[0], 0, static_cast<size_t>(marks.stride * marks.height));
    decoder.refreshesToCome = count;
}

// Whether the frame that has just been decoded can be shown. One that has lost something starts the refresh anew.
bool IsRefreshed(Mpeg2DecHandle& decoder) {
    if (!decoder.refreshesToCome) return true;
    const auto shown = static_cast<size_t>(decoder.layout.width * decoder.setUpFormat.vertical_size);
    if (decoder.damaged)
        AwaitRefreshes(decoder, kRefreshes);
    else if (!std::memchr(decoder.auxiliary.planes[0], 0, shown))
        AwaitRefreshes(decoder, decoder.refreshesToCome - 1);
    decoder.references = 1;  // too few for B pictures
    return !decoder.refreshesToCome;
}

const PictureView& CurrentFrame(const Mpeg2DecHandle& decoder) {
    return decoder.headers.picture.picture_coding_type == PICTURE_B ? decoder.auxiliary : decoder.newer;
}

PictureView FieldOf(const PictureView& frame, const FrameLayout& layout, s32 parity) {
    const auto [y, u, v] = frame.planes;
    const ptrdiff_t luma = parity * frame.stride, chroma = luma >> layout.chromaShiftX;
    return {{y + luma, u + chroma, v + chroma}, 2 * frame.stride, frame.height / 2};
}

// A new I or P frame takes the place of the older reference.
void Mpeg2DecRotateFrames(Mpeg2DecHandle& decoder, bool secondField) {
    const PictureHeader& picture = decoder.headers.picture;
    const bool reference = picture.picture_coding_type != PICTURE_B;
    if (reference && !secondField) {
        std::swap(decoder.newer, decoder.older);
        decoder.references = std::min(decoder.references + 1, 2);
    }
    PictureViews& views = decoder.views;
    // Where a B picture has but one reference, that stands in for the other.
    views.frames[0] = reference || decoder.references == 2 ? decoder.older : decoder.newer;
    views.frames[1] = decoder.newer;
    for (s32 parity = 0; parity < 2; ++parity) {
        views.currentFields[parity] = FieldOf(CurrentFrame(decoder), decoder.layout, parity);
        for (s32 direction = 0; direction < 2; ++direction)
            views.fields[direction][parity] = FieldOf(views.frames[direction], decoder.layout, parity);
    }
    const s32 parity = picture.Parity(), newest = reference ? 0 : 1;
    views.current = picture.IsFrame() ? CurrentFrame(decoder) : views.currentFields[parity];
    views.substitute = picture.IsFrame() ? views.frames[newest] : views.fields[newest][parity];
    views.marks = picture.IsFrame() ? decoder.auxiliary : FieldOf(decoder.auxiliary, decoder.layout, parity);
    if (!secondField) return;
    views.substitute = views.currentFields[1 - parity];
    // The latest field of the other parity is then the first of this very frame.
    if (reference) views.fields[0][1 - parity] = views.currentFields[1 - parity];
}

s32 MacroblocksOfPicture(const Mpeg2DecHandle& decoder) {
    return decoder.layout.width / 16 * (decoder.views.current.height / 16);
}

// A last row that is not shown need not come.
s32 ShownMacroblocks(const Mpeg2DecHandle& decoder) {
    const s32 lines = decoder.setUpFormat.vertical_size / (decoder.headers.picture.IsFrame() ? 1 : 2);
    return std::min(MacroblocksOfPicture(decoder), decoder.layout.width / 16 * ((lines + 15) / 16));
}

void Mpeg2DecDecodeSlices(Mpeg2DecHandle& decoder, Units& units) {
    const s32 all = MacroblocksOfPicture(decoder);
    decoder.macroblocks = 0;
    while (units.AtSlice()) {
        const u8 startCode = units.Code();
        const BitReader reader = units.Take();
        if (decoder.macroblocks < all)
            Mpeg2DecDecodeSlice(decoder, reader, startCode);
        else
            decoder.damaged = true;  // these belong to a picture whose header is lost
    }
    decoder.damaged |= decoder.macroblocks < ShownMacroblocks(decoder);
    Mpeg2DecReplaceMacroblocks(decoder, all);
}

// Of 4:2:2 chroma every second line is dropped, of 4:4:4 every second column too.
void CopyChroma(const FrameLayout& layout, const u8* plane, u8* out, s32 first, s32 end) {
    const s32 width = layout.width / 2;
    const ptrdiff_t stride = (layout.width >> layout.chromaShiftX) * (layout.chromaShiftY ? 1 : 2);
    if (layout.chromaShiftX)
        return CopyPlane(plane + first * stride, stride, out + first * width, width, width, end - first);
    for (s32 y = first; y < end; ++y)
        for (s32 x = 0; x < width; ++x)
            out[y * width + x] = plane[y * stride + 2 * x];
}

// The lines of the current frame that the host lacks, up to the one before `end`.
void Mpeg2DecCopyPicture(Mpeg2DecHandle& decoder, s32 end) {
    const s32 width = decoder.layout.width, height = decoder.setUpFormat.vertical_size;
    end = std::min(end, height);
    const s32 first = std::exchange(decoder.linesOut, end);
    if (!decoder.output || first >= end) return;
    const auto [y, u, v] = decoder.views.currentFields[0].planes;
    const ptrdiff_t luma = ptrdiff_t{width} * height;
    std::memcpy(decoder.output + first * width, y + first * width, static_cast<size_t>((end - first) * width));
    CopyChroma(decoder.layout, u, decoder.output + luma, first / 2, end / 2);
    CopyChroma(decoder.layout, v, decoder.output + luma + luma / 4, first / 2, end / 2);
}

// The lines of the current frame that the host lacks, and the record.
void Deliver(Mpeg2DecHandle& decoder, u32 type, u32 userValue, VidDecOutput& output) {
    Mpeg2DecCopyPicture(decoder, decoder.layout.height);
    // A sound picture counts for more than a lost field before it, unless it is predicted from that.
    if (decoder.damaged)
        output.l32NoPicture = kDecFilledPicture;
    else if (type == PICTURE_I || output.l32PictureType == VID_PICTURE_MPEG2_B)
        output.l32NoPicture = 0;
    output.l32PictureType = static_cast<s32>(type);
    output.l32Width = decoder.setUpFormat.horizontal_size;
    output.l32Height = decoder.setUpFormat.vertical_size;
    output.u32UserValue = userValue;
}

// Gives up waiting for a second field, and delivers the frame without it.
void EndLoneField(Mpeg2DecHandle& decoder, VidDecOutput& output) {
    if (!decoder.firstField) return;
    const FirstField first = *std::exchange(decoder.firstField, std::nullopt);
    if (decoder.refreshesToCome) return ForgetReferences(decoder);
    const s32 parity = first.header.Parity();
    PictureViews& views = decoder.views;
    views.current = views.currentFields[1 - parity];
    views.substitute = views.currentFields[parity];
    decoder.macroblocks = 0;
    decoder.damaged = true;
    Mpeg2DecReplaceMacroblocks(decoder, MacroblocksOfPicture(decoder));
    if (!decoder.hostRoom.Holds(decoder.layout.width, decoder.setUpFormat.vertical_size)) return;
    decoder.output = output.pu8Picture;
    decoder.linesOut = 0;
    Deliver(decoder, first.header.picture_coding_type, first.userValue, output);
}

// Forgets the references that the frame is cut off from.
void CutReferences(Mpeg2DecHandle& decoder) {
    Headers& headers = decoder.headers;
    const u32 type = headers.picture.picture_coding_type;
    const bool startsAnew = std::exchange(headers.startsAnew, false);
    const bool startsGroup = std::exchange(headers.startsGroup, false);
    if (type == PICTURE_I) {
        if (startsAnew || decoder.refreshesToCome) ForgetReferences(decoder);
        decoder.inClosedGroup = startsGroup && headers.notes.closed_gop;
        decoder.hasIPictures = true;
    } else if (startsAnew && !decoder.hasIPictures) {
        ForgetReferences(decoder);
    }
    if (type == PICTURE_P && decoder.references == 0) AwaitRefreshes(decoder, kRefreshes);
}

// Before a frame picture or a first field. Answers VID_NO_PICTURE when its references have not come.
u32 StartFrame(Mpeg2DecHandle& decoder, VidDecOutput& output) {
    EndLoneField(decoder, output);
    if (decoder.headers.format != decoder.setUpFormat)
        if (const u32 error = Mpeg2DecSetupFrames(decoder)) return error;
    CutReferences(decoder);
    decoder.damaged = false;
    return HasReferences(decoder) ? 0 : VID_NO_PICTURE;
}

}  // namespace

void Mpeg2DecOutputPicture(Mpeg2DecHandle& decoder, s32 sliceLine) {
    if (sliceLine < decoder.linesOut) {
        decoder.slicesInOrder = false;
        decoder.linesOut = 0;
    }
    if (decoder.slicesInOrder) Mpeg2DecCopyPicture(decoder, sliceLine);
}

u32 Mpeg2DecDecodePicture(Mpeg2DecHandle& decoder, Units& units, u32 userValue, VidDecOutput& output) {
    if (const u32 error = CheckHeaders(decoder)) return error;
    const PictureHeader& picture = decoder.headers.picture;
    const bool secondField = IsSecondField(decoder), completesFrame = secondField || picture.IsFrame();
    if (const u32 refusal = secondField ? 0 : StartFrame(decoder, output)) {
        units.SkipSlices();
        return refusal;
    }
    // A frame is what its first field is: a P field may complete an I frame.
    const u32 type = secondField ? decoder.firstField->header.picture_coding_type : picture.picture_coding_type;
    decoder.firstField = completesFrame ? std::nullopt : std::optional<FirstField>({picture, userValue});
    Mpeg2DecRotateFrames(decoder, secondField);
    decoder.output = completesFrame ? output.pu8Picture : nullptr;
    decoder.linesOut = 0;
    decoder.slicesInOrder = !decoder.refreshesToCome;  // else the frame may not be shown at all
    Mpeg2DecDecodeSlices(decoder, units);
    if (!completesFrame || !IsRefreshed(decoder)) return VID_NO_PICTURE;
    Deliver(decoder, type, userValue, output);
    return 0;
}

}  // namespace orv::mpeg2dec
