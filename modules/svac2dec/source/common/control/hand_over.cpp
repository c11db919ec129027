// Gives a picture its context, its frame and its references, and takes them back when it has ended.
#include <cstring>

#include "runtime/include/block_carver.h"
#include "runtime/include/codec_module.h"
#include "runtime/include/dec_workers.h"
#include "svac2dec/include/decoder.h"
#include "svac2dec/include/errors.h"
#include "svac2dec/include/loop_filters.h"

namespace orv::svac2dec {
namespace {

constexpr u32 kNoTables = kErrors["ERR_VID_SVAC2DEC_SLOW_MEM_CONTEXT_BUFFERS"];

// There is room for every tool, whatever the sequence uses: memory that is not touched costs nothing.
s64 CarveTables(BlockCarver carver, const SVAC2DecSPS& sps, SVAC2DecTables& tables) {
    constexpr s32 kLineMargin = 32;  // on both sides, for the filters' taps and vectors
    // The block tables have one entry for each unit of the picture, while the line buffers and
    // above contexts span whole superblocks, so their width is rounded up.
    const s64 units = s64{sps.MiCols()} * sps.MiRows(), columns = SVAC2DecMiColsAlignedToSB(sps, sps.MiCols());
    tables.ptBlocks = carver.Part<SVAC2DecModeInfo>(units);
    tables.pptGrid = carver.Part<const SVAC2DecModeInfo*>(units);
    tables.ptSuperblocks = carver.Part<SVAC2DecSuperblock>(s64{sps.SbCols()} * sps.SbRows());
    tables.pu8AbovePartition = carver.Part<u8>(columns);
    // With 240 columns of 8 samples this is 1920 + 64 = 1984. Chroma lines use the same stride, as
    // there is only one lineStride for the three planes.
    const s64 stride = columns * kMiSize + 2 * kLineMargin;
    tables.lineStride = static_cast<ptrdiff_t>(stride);
    for (s32 plane = 0; plane < kPlanes; ++plane) {
        tables.apu8AboveContext[plane] = carver.Part<u8>(2 * columns >> PlaneShift(plane));
        tables.apu8SaoLines[plane] =
            carver.Part<u8>(stride * ((sps.SbSize() >> PlaneShift(plane)) + kFilterLag + 1), kLineMargin);
    }
    tables.pu8AlfLines = carver.Part<u8>(stride * (sps.SbSize() + kFilterLag + 2 * kAlfRows), kLineMargin);
    return carver.Bytes();
}

// Keeps the tables as long as the grid stays the same, and otherwise replaces them. CarveTables
// runs twice: on an empty carver it only adds up the size, then it sets the pointers within the
// real block. Both passes must ask for the same parts in the same order, which is why they share
// one function.
u32 SVAC2DecUpdateTables(SVAC2DecTables& tables, VideoManager* manager, const SVAC2DecSPS& sps) {
    // The pointer has to be tested too: after a failed allocation tFor already describes this
    // grid, but pu8Memory is null, so the next picture tries again.
    if (tables.pu8Memory && tables.tFor.SameGrid(sps)) return 0;
    SVAC2DecFreeTables(tables, manager);
    tables.pu8Memory = static_cast<u8*>(
        VideoManagerHeapMalloc(manager, CarveTables(BlockCarver(), sps, tables), BlockCarver::kAlignment));
    tables.tFor = sps;
    CarveTables(BlockCarver(tables.pu8Memory), sps, tables);
    return tables.pu8Memory ? 0 : kNoTables;
}

// Takes the two maps when the first picture with segmentation arrives and keeps them from then on.
// The size is not compared again, so a change of picture size must go through SVAC2DecStartAnew,
// which drops them.
u32 ProvideSegmentMaps(SVAC2DecMTDecoder& decoder) {
    if (decoder.pu8SegmentMemory || !decoder.tHeaders.tPps.tSegmentation.u8Enabled) return 0;
    const s64 units = s64{decoder.tSps.MiCols()} * decoder.tSps.MiRows();
    const auto carve = [&](BlockCarver carver) {
        decoder.tSegmentMaps = {carver.Part<u8>(units), carver.Part<u8>(units)};
        return carver.Bytes();
    };
    decoder.pu8SegmentMemory =
        static_cast<u8*>(VideoManagerHeapMalloc(decoder.ptManager, carve(BlockCarver()), BlockCarver::kAlignment));
    carve(BlockCarver(decoder.pu8SegmentMemory, BlockCarver::kClear));
    return decoder.pu8SegmentMemory ? 0 : kNoTables;
}

void SVAC2SwapCurrentAndLastSegMap(SVAC2DecSegmentMaps& maps) {
    std::swap(maps.pu8Current, maps.pu8Previous);
}

// Fills atRef from the distances in the reference set. Entries beyond l32Count stay empty, and
// HoldReferences and IsSound rely on that to pass over them. A single missing frame fails the
// whole picture.
u32 FindReferences(SVAC2DecDpb& dpb, SVAC2DecContext& context) {
    const SVAC2DecRefSet& set = context.tPps.tRefSet;
    std::fill_n(context.atRef, kMaxRefs, SVAC2DecRefBuffer{});
    for (s32 i = 0; i < set.l32Count; ++i) {
        SVAC2DecDpbFrame* const frame = SVAC2DecGetRefBufferIdx(dpb, context.tPps.l32PictureNumber, set.as8Distance[i]);
        if (!frame) return kErrors["ERR_VID_SVAC2DEC_DROP_FRAME"];
        frame->u8Marked = 1;
        context.atRef[i] = {frame, SVAC2DecSetupScaleFactorsForFrame(frame->tPlanes.l32Width, frame->tPlanes.l32Height,
                                                                     context.tSps.l32Width, context.tSps.l32Height)};
    }
    // One reference of a usable size is enough for an inter picture. An empty set gives false
    // here, which only matters if the picture is inter.
    const bool anyFits = std::any_of(context.atRef, context.atRef + set.l32Count,
                                     [](const SVAC2DecRefBuffer& ref) { return SVAC2DecIsValidScale(ref.tScale); });
    return anyFits || !context.tPps.u8Inter ? 0 : kErrors["ERR_VID_SVAC2DEC_REF_FRAME_HAS_INVALID_SIZE"];
}

// The picture just before, when its vectors are to be used
SVAC2DecDpbFrame* SVAC2DecGetPrevBufferIdx(const SVAC2DecDpb& dpb, const SVAC2DecContext& context) {
    SVAC2DecDpbFrame* const previous = dpb.ptPrevious;
    // Only the direct predecessor will do: with the buffer's count at 42, the previous frame must
    // carry 41. A gap means that another picture came between.
    const bool usable = previous && previous->u8Inter && previous->s64DecodeCount + 1 == dpb.s64DecodeCount;
    return usable && context.tPps.u8Inter && context.tSps.UsesPreviousVectors() ? previous : nullptr;
}

// Takes the frames that a picture reads (1), or gives them back (-1).
void HoldReferences(const SVAC2DecContext& context, s32 change) {
    for (const SVAC2DecRefBuffer& ref : context.atRef)
        if (ref.ptFrame) ref.ptFrame->l32Holds += change;
    // The previous picture may be among the references as well. It then gets two holds here and
    // loses two later, so the count still comes out even.
    if (context.ptPrevious) context.ptPrevious->l32Holds += change;
}

u32 GetRecFrame(SVAC2DecMTDecoder& decoder, SVAC2DecContext& context, u32 userValue) {
    if (const u32 error = GetFreeFrameTmp(decoder.tDpb, decoder.ptManager, context.tSps, context.tPps, context.ptFrame))
        return error;
    context.ptFrame->u32UserValue = userValue;
    context.ptFrame->tExtensions = decoder.tExtensions;
    context.ptFrame->bSound = decoder.tHeaders.bSound;
    // This hold belongs to the picture's outcome and is separate from those of HoldReferences.
    // SVAC2DecMarkDpbFrameFree gives it back.
    ++context.ptFrame->l32Holds;
    return 0;
}

// Fills the context, and brings the instance to the state behind the picture.
u32 PreparePicture(SVAC2DecMTDecoder& decoder, SVAC2DecContext& context, u32 userValue) {
    // The context gets its own copies, so the instance can go on to the next headers while a
    // worker still decodes this picture.
    context.tSps = decoder.tSps;
    context.tPps = decoder.tHeaders.tPps;
    context.tProbs = decoder.tHeaders.tProbs;
    if (const u32 error = SVAC2DecUpdateTables(context.tTables, decoder.ptManager, decoder.tSps)) return error;
    if (const u32 error = ProvideSegmentMaps(decoder)) return error;
    if (const u32 error = FindReferences(decoder.tDpb, context)) return error;
    context.ptPrevious = SVAC2DecGetPrevBufferIdx(decoder.tDpb, context);
    if (const u32 error = GetRecFrame(decoder, context, userValue)) return error;
    // The steps that can fail lie before this one, and GetRecFrame takes its hold only on success.
    // An error return therefore leaves no hold behind that nobody would give back.
    HoldReferences(context, 1);
    SVAC2SwapFrameBuffers(decoder.tDpb, *context.ptFrame, context.tPps.tRefSet);
    // The context must take the maps before the swap. What is the current map for this picture
    // then becomes the previous one for the next. Pictures without segmentation do not swap, so
    // the last map survives them.
    context.tSegmentMaps = decoder.tSegmentMaps;
    if (context.tPps.tSegmentation.u8Enabled) SVAC2SwapCurrentAndLastSegMap(decoder.tSegmentMaps);
    return 0;
}

// The frames that the picture builds on have ended before it.
bool IsSound(const SVAC2DecContext& context) {
    return context.u32Status == 0 && !context.bMisread && context.ptFrame->bSound &&
           (!context.ptPrevious || context.ptPrevious->bSound) &&
           std::ranges::all_of(context.atRef, [](const auto& ref) { return !ref.ptFrame || ref.ptFrame->bSound; });
}

// Pictures end in the order in which they began.
void SVAC2DecExitDecAccessUnit(SVAC2DecMTDecoder& decoder, const SVAC2DecContext& context) {
    // Until now bSound held only the verdict on the headers. IsSound reads that value and adds the
    // decoding result and the state of the frames used, so a damaged reference passes its mark on
    // to the pictures built on it.
    context.ptFrame->bSound = IsSound(context);
    HoldReferences(context, -1);
    // Outcomes are added in decoding order and pictures end in that order, so the first one in
    // flight is this picture's. The search has no check for a miss: SVAC2DecHandOver must have
    // added the outcome beforehand.
    SVAC2DecOutcome& outcome = *std::ranges::find_if(decoder.tOutcomes, &SVAC2DecOutcome::bInFlight);
    outcome.bInFlight = false;
    // A fault already found in the access unit takes precedence over the status of decoding.
    if (outcome.u32Status == 0) outcome.u32Status = context.u32Status;
    // Failed pictures stay in the list even if their output is not wanted, so the error is not
    // lost. An unwanted picture without an error gives up its frame and its entry at once.
    if (outcome.u32Status != 0 || outcome.bWanted) return;
    SVAC2DecMarkDpbFrameFree(outcome.ptFrame);
    decoder.tOutcomes.Take(&outcome);
}

// Each picture with segmentation needs the whole map of the one before.
bool UsesWorkers(const SVAC2DecMTDecoder& decoder) {
    const SVAC2DecSPS& sps = decoder.tSps;
    return decoder.tConfig.l32Workers > 0 && !sps.u8Segmentation && DecUsesWorkers(s64{sps.l32Width} * sps.l32Height);
}

}  // namespace

void SVAC2DecMarkDpbFrameFree(SVAC2DecDpbFrame* frame) {
    // Frees no memory; it only drops one hold. Null is accepted.
    if (frame) --frame->l32Holds;
}

u32 SVAC2DecHandOver(SVAC2DecMTDecoder& decoder, const SVAC2DecAccessUnit& unit, const VidDecInput& input) {
    const SVAC2DecNaluChain units = unit.tBehindHeader;
    const bool threaded = UsesWorkers(decoder);
    // Context 0 is also a member of the ring, so a worker could still be using it. Ending all
    // pictures first keeps the order too.
    if (!threaded) SVAC2DecCollectAll(decoder);
    SVAC2DecContext& context = threaded ? decoder.tRing.Next() : *decoder.aptContext[0];
    if (const u32 error = PreparePicture(decoder, context, input.u32UserValue)) return error;
    // This has to precede the start of decoding, since SVAC2DecExitDecAccessUnit looks for the
    // entry.
    decoder.tOutcomes.Add({.ptFrame = context.ptFrame,
                           .u32Status = unit.u32Fault,
                           .bInFlight = true,
                           .bWanted = !(VidDecFlags(input) & VID_DECFLAG_NO_OUTPUT)});
    if (threaded) {
        // The worker reads the units after this call has returned, so it needs a copy of its own.
        // l32Bytes must not exceed tConfig.l32BufferBytes, the size with which pu8UnitCopy was
        // taken.
        std::memcpy(context.pu8UnitCopy, units.pu8Records, static_cast<size_t>(units.l32Bytes));
        context.tUnits = {context.pu8UnitCopy, units.l32Bytes};
        if (decoder.tRing.Full()) SVAC2DecoderThreadWaitFinish(decoder);
        decoder.tRing.Start();
    } else {
        context.tUnits = units;
        SVAC2DecProcessContext(context);
        SVAC2DecExitDecAccessUnit(decoder, context);
    }
    return 0;
}

void SVAC2DecoderThreadWaitFinish(SVAC2DecMTDecoder& decoder) {
    if (SVAC2DecContext* const oldest = decoder.tRing.Collect()) SVAC2DecExitDecAccessUnit(decoder, *oldest);
}

void SVAC2DecCollectFinished(SVAC2DecMTDecoder& decoder) {
    decoder.tRing.CollectFinished([&](SVAC2DecContext& context) { SVAC2DecExitDecAccessUnit(decoder, context); });
}

void SVAC2DecCollectAll(SVAC2DecMTDecoder& decoder) {
    decoder.tRing.Drain([&](SVAC2DecContext& context) { SVAC2DecExitDecAccessUnit(decoder, context); });
}

// No picture may be in flight here, because contexts hold pointers into the segment maps that are
// freed.
void SVAC2DecStartAnew(SVAC2DecMTDecoder& decoder) {
    SVAC2DecForgetReferences(decoder.tDpb);
    if (decoder.pu8SegmentMemory) VideoManagerHeapFree(decoder.ptManager, decoder.pu8SegmentMemory);
    decoder.pu8SegmentMemory = nullptr;
}

void SVAC2DecFreeTables(SVAC2DecTables& tables, VideoManager* manager) {
    if (tables.pu8Memory) VideoManagerHeapFree(manager, tables.pu8Memory);
    // Resetting the record clears pu8Memory, so a second call frees nothing.
    tables = {};
}

}  // namespace orv::svac2dec
