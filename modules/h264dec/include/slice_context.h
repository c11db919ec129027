// How a picture flows through the decoder
//
// 1. The front end reads parameter sets and slice headers, chooses a frame store, builds the reference lists and fills
//    the H264DecSliceContext of its sub-decoder: once per picture `tPic` (then H264DecResetSubDecoder), once per slice
//    `tSlice`, the lists, the weights and the scale tables.
// 2. It calls H264DecDecodeSliceData with the slice's payload. That is the macroblock loop: it parses macroblocks
//    (CAVLC or CABAC) into a batch of up to kMbBatch H264DecMBInfo records and has their boundary strengths computed.
// 3. When the batch is full, and when the slice ends for whatever reason, the loop hands each record to H264DecReconMB
//    (prediction, residual), then each to H264DecFinishMB (deblocking, borders). Nothing of a slice is left when
//    H264DecDecodeSliceData returns.
// 4. With several pictures in flight the loop asks H264DecRowSync to wait for reference lines, and reports its own.
//
// All of this runs in the thread that decodes the picture; nothing here locks.
#pragma once

#include "common/bits/bit_reader.h"
#include "common/picture/valid_map.h"
#include "h264dec/include/cabac.h"
#include "h264dec/include/macroblock.h"
#include "h264dec/include/recon_state.h"
#include "h264dec/include/ref_pic.h"
#include "orvcodec/orvcodec.h"
#include "runtime/include/memory_plan.h"

namespace orv::h264dec {

struct H264DecSliceContext;

// What the front end's ring of workers offers the macroblock loop; both functions stand in sub_decoder.cpp. Lines count
// from 0 in the current picture: lines of the field in field pictures.
struct H264DecRowSync {
    // Returns when every picture in the slice's lists has its samples, borders and motion final down to `line`
    // (of a field reference: its own lines; of a frame: frame lines). Lines below the picture mean all of it.
    void (*WaitRefLine)(void* user, const H264DecSliceContext& context, s32 line);
    // Macroblock row `mbRow` is reconstructed and deblocked; the row below still changes its last lines.
    void (*PublishRow)(void* user, const H264DecSliceContext& context, s32 mbRow);
    void* user;
};

enum H264DecSliceType : u8 { kSliceP = 0, kSliceB = 1, kSliceI = 2 };

// The picture being decoded. Sizes are those of the picture itself: of the field for a field picture.
struct H264DecPictureState {
    u8* pu8PicY;  // first sample of each plane
    u8* pu8PicU;
    u8* pu8PicV;
    s32 l32YStride;  // bytes from line to line of this picture: doubled for a field
    s32 l32UVStride;
    u16 u16PicWidthInMbs;
    u16 u16PicHeightInMbs;
    s32 l32MbCount;       // macroblocks to decode: all, or the upper half in private mode 26
    s32 l32CodedMbCount;  // macroblocks in the stream: all of them in private mode 26 too
    s32 l32CurPoc;        // PicOrderCnt of the picture
    s32 l32CurPicStruct;  // H264DecPicStruct
    u8 u8NalRefIdc;       // not 0: a reference picture, which needs borders
    s32 l32DeblockChroma;
    u8* pu8ValidMap;                 // bit of the first luma sample; null: no map
    H264DecMbMotion* ptMotionStore;  // motion records of this frame or field; every picture has them
    s32 l32MotionStorePitch;         // records from one macroblock row to the next: doubled for a field
    VidMbInfo* ptMbInfoOut;          // null: not wanted

    ValidMap Validity() const { return {pu8ValidMap, l32YStride / 8, 16 * u16PicWidthInMbs, 16 * u16PicHeightInMbs}; }
};

// The values of a slice header and its parameter sets that macroblocks depend on.
struct H264DecSliceParams {
    s32 l32FirstMbInSlice;
    u8 u8SliceType;          // H264DecSliceType
    u8 u8SliceQp;            // SliceQPY, 0..51
    u8 u8CabacInitIdc;       // 0..2
    u8 u8NumRefIdxL0Active;  // 1..32
    u8 u8NumRefIdxL1Active;
    u8 u8DirectSpatialMvPredFlag;
    u8 u8DisableDeblock;  // disable_deblocking_filter_idc, 0..2
    s8 s8FilterOffsetA;   // twice the coded offsets, -12..12
    s8 s8FilterOffsetB;
    s8 s8ChromaQpOffset;  // -12..12
    s8 s8SecondChromaQpOffset;
    u8 u8EntropyCodingMode;  // 1 CABAC
    u8 u8ConstrainedIntraPredFlag;
    u8 u8Transform8x8ModeFlag;
    u8 u8Direct8x8InferenceFlag;
};

// Weighted prediction; components are Y, Cb, Cr.
struct H264DecWeights {
    u8 u8WeightedPred;    // predictions from one list are weighted: P with weighted_pred_flag, B with idc 1
    u8 u8WeightedBiPred;  // predictions from two lists are weighted: B with idc 1 or 2
    u8 u8LumaLog2WD;      // 0..7; 5 for implicit weights
    u8 u8ChromaLog2WD;
    using ByReference = s16[32][3];
    ByReference as16WeightL0, as16WeightL1, as16OffsetL0, as16OffsetL1;
    s16 as16BiWeightL0[32][32][3];  // [index in list 0][index in list 1]
    s16 as16BiWeightL1[32][32][3];

    const ByReference& Weights(s32 list) const { return list == 0 ? as16WeightL0 : as16WeightL1; }
    ByReference& Weights(s32 list) { return list == 0 ? as16WeightL0 : as16WeightL1; }
    const ByReference& Offsets(s32 list) const { return list == 0 ? as16OffsetL0 : as16OffsetL1; }
    ByReference& Offsets(s32 list) { return list == 0 ? as16OffsetL0 : as16OffsetL1; }
};

// weightScale x normAdjust by qP % 6, in the order in which coefficients are stored.
struct alignas(16) H264DecLevelScale {
    u16 au16LevelScale4x4[6][6][16];  // Intra Y, Inter Y, Intra Cb, Intra Cr, Inter Cb, Inter Cr
    u16 au16LevelScale8x8[2][6][64];  // Intra Y, Inter Y
};

constexpr s32 kSamePoc = 9999;  // no scaling: both references have the same picture order count

// Everything the macroblocks of a slice need. The front end fills the first group; the rest belongs to the macroblock
// loop and the reconstruction.
struct alignas(16) H264DecSliceContext {
    H264DecPictureState tPic;
    H264DecSliceParams tSlice;
    H264DecRefPicList tRefList0;  // empty in I slices
    H264DecRefPicList tRefList1;  // empty in P slices
    // Temporal direct, by list-0 index: -1024..1023, or kSamePoc.
    s32 al32DistScaleFactor[32];
    H264DecWeights tWeights;
    H264DecLevelScale tScale;
    const H264DecRowSync* ptSync;  // null: one picture at a time

    // Position of the current macroblock, in parsing and then again in reconstruction. Side by side they would be
    // copied by one load, which waits until the separate stores before it have reached the cache.
    u16 u16MbX;
    u8 u8MbAvail;  // neighbours in the current slice: bit 0 left, 1 top, 2 top right, 3 top left
    u16 u16MbY;
    s32 l32CurMbAddr;  // next macroblock to parse; behind the last one the picture is complete
    s32 l32SliceNum;   // of the picture, from 0
    s32 l32MaxMvY;     // largest vertical component in the batch, both lists; never below 0
    s32 l32MbSkipRun;  // CAVLC: macroblocks still to skip; -1: read mb_skip_run first
    u8 u8CurQp;        // QPY that the next mb_qp_delta counts from
    u8 u8CurQpCb;      // and the chroma quantisers that go with it
    u8 u8CurQpCr;
    s8 s8MbQpDelta;         // of the latest macroblock; 0 when it had none
    u8 u8DirectRefMissing;  // temporal direct met a reference that list 0 lacks
    BitReader tReader;      // the slice data; CABAC slices move on to the engine
    H264DecCabacEngine tCabac;

    H264DecMBInfo* ptMBInfo;  // the current macroblock
    H264DecMBInfo atMBInfoBatch[kMbBatch];
    s32 l32MBInfoBatchIdx;  // records in the batch

    // The slice's references as H264DecMbMotion names pictures: [list][index + 1], 0 in front for a list not used.
    u64 au64RefPic[2][H264DecRefPicList::kEntries + 1];

    // The current macroblock's neighbours. The ring holds width + 2 records, by macroblock address: the row above and
    // the current one up to here.
    H264DecMbNbInfo* ptMbNbRing;
    H264DecMbNbInfo* ptCurMbNb;
    H264DecMbNbInfo* ptLeftMbNb;     // in front of the current record in the ring
    H264DecMbNbInfo* ptTopLeftMbNb;  // this and the next two follow it
    H264DecMbNbInfo* ptTopMbNb;
    H264DecMbNbInfo* ptTopRightMbNb;
    alignas(16) s8 as8NnzCache[48];  // coefficients per 4x4 block, see H264DecCachePos

    H264DecReconState tRecon;
};

// Lists the blocks that depend on the picture width; the context is null in a plan that only counts.
void H264DecPlanSliceContext(MemoryPlan& plan, H264DecSliceContext* context, s32 maxWidthInMbs);

// Call when tPic has been filled for a new picture.
void H264DecResetSubDecoder(H264DecSliceContext& context);

// Decodes the macroblocks of a slice; the reader stands behind its header. Returns 0 or an ERR_VID_H264DEC_ code; what
// was parsed before an error is reconstructed. l32CurMbAddr tells where the slice ended.
u32 H264DecDecodeSliceData(H264DecSliceContext& context, const BitReader& reader);

// Call before the first macroblock of a slice is reconstructed.
void H264DecReconStartSlice(H264DecSliceContext& context);

// Reconstructs the macroblock that ptMBInfo, u16MbX and u16MbY name into the picture.
// `nextMbType` is the type of the following record of the batch, kMbIntra16x16 behind the last one.
// Returns 0 or an ERR_VID_H264DEC_ code.
u32 H264DecReconMB(H264DecSliceContext& context, s32 nextMbType);

// Deblocks that macroblock and extends the borders beside it. Later macroblocks may have been reconstructed meanwhile.
void H264DecFinishMB(H264DecSliceContext& context);

}  // namespace orv::h264dec
