// What macroblocks of all slice types have in common: skip runs, the type, the quantiser and the residual.
#include "svacdec/source/common/macroblock_layer.h"

#include <algorithm>

#include "svacdec/include/errors.h"
#include "svacdec/include/kernel_forms.h"
#include "svacdec/include/qp_tables.h"
#include "svacdec/source/common/code_tables.h"

namespace orv::svacdec {
namespace {

// Marks a whole list as unused in a macroblock's motion.
constexpr SVACDecListMotion kNoMotion = SVACDecListMotion::Uniform(kRefUnused);

// A run of n skipped macroblocks is followed by a coded one.
bool IsSkipped(SVACDecSliceContext& context) {
    // A negative run means that the next one has yet to be read. A run of 2 gives true, true and
    // false and ends at -1, so the macroblock after the coded one reads again. The limit keeps a
    // huge code from turning negative in the cast.
    if (context.l32SkipRun < 0) context.l32SkipRun = static_cast<s32>(std::min<u32>(context.tReader.Ue(), INT16_MAX));
    return context.l32SkipRun-- > 0;
}

// Quantisers wrap around at 256; those beyond the tables are refused in the end.
bool ReadQpDelta(SVACDecSliceContext& context) {
    // With a fixed quantiser the stream holds no delta, so no bits may be read.
    if (context.tSliceState.u8FixedSliceQp) return true;
    const s32 delta = context.tReader.Se();
    if (delta < -32 || delta > 31) return false;
    context.u8Qp = static_cast<u8>(context.u8Qp + delta);
    return true;
}

u32 DecodeIntra(SVACDecSliceContext& context, u32 type) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    // List 1 was already marked unused by SVACDecDecodeMB_c.
    mb.tMotion.atList[0] = kNoMotion;
    if (const u32 error = SVACDecDecodeIntraMB(context, type)) return error;
    // Without coded blocks neither a delta nor levels follow in the stream.
    if (mb.u8Cbp == 0) return 0;
    if (!ReadQpDelta(context)) return kErrors["ERR_VID_SVACDEC_INTRA_DELTA_QP"];
    if (const u32 error = SVACDecDecodeIntraResidual(context)) return error;
    return SVACDecDecodeChromaResidual(context);
}

// What follows the vectors.
u32 DecodeInterTail(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    // Otherwise the value that DecodeInPOrBSlice took from the slice stays.
    if (context.tSliceState.u8MbWeighting) mb.u8WeightFlag = static_cast<u8>(context.tReader.Flag());
    const u32 code = context.tReader.Ue();
    if (code >= std::size(kInterCbp)) return kErrors["ERR_VID_SVACDEC_INTER_MB_CBP"];
    mb.u8Cbp = kInterCbp[code];
    if (mb.u8Cbp == 0) return 0;
    if (!ReadQpDelta(context)) return kErrors["ERR_VID_SVACDEC_INTER_DELTA_QP"];
    if (const u32 error = SVACDecDecodeInterResidual(context)) return error;
    return SVACDecDecodeChromaResidual(context);
}

u32 DecodeInISlice(SVACDecSliceContext& context) {
    const u32 type = context.tReader.Ue();
    return type < kIntraMbTypes ? DecodeIntra(context, type) : kErrors["ERR_VID_SVACDEC_INTRA_MB_TYPE"];
}

u32 DecodeInPOrBSlice(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    const bool bidirectional = context.tSliceState.u8SliceType == kSliceB;
    mb.u8WeightFlag = context.tSliceState.u8WeightTable;
    // A skipped macroblock reads nothing further and keeps the current quantiser.
    if (IsSkipped(context)) {
        mb.s8MbType = kMbSkip;
        mb.u8Cbp = 0;
        (bidirectional ? SVACDecDeriveDirect : SVACDecDeriveSkip)(context);
        return 0;
    }
    // Intra types follow the inter ones. In P slices 0 to 3 are inter and 4 to 68 intra, so 4
    // becomes intra type 0; in B slices intra begins at 23.
    const u32 type = context.tReader.Ue(), interTypes = bidirectional ? kBInterMbTypes : kPInterMbTypes;
    if (type >= interTypes + kIntraMbTypes) return kErrors["ERR_VID_SVACDEC_INTER_MB_TYPE"];
    if (type >= interTypes) return DecodeIntra(context, type - interTypes);
    if (!bidirectional)
        SVACDecDecodePMB(context, type);
    else if (const u32 error = SVACDecDecodeBMB(context, type))
        return error;
    return DecodeInterTail(context);
}

}  // namespace

u32 SVACDecDecodeMB_c(SVACDecSliceContext& context) {
    SVACDecMBInfo& mb = *context.ptMBInfo;
    // Set in advance, since the intra and P paths in this file fill only list 0.
    mb.tMotion.atList[1] = kNoMotion;
    const u32 error = context.tSliceState.u8SliceType == kSliceI ? DecodeInISlice(context) : DecodeInPOrBSlice(context);
    if (error) return error;
    // Checked once for all paths. The quantiser carries over from one macroblock to the next.
    if (context.u8Qp > kMaxQp) return kErrors["ERR_VID_SVACDEC_INVALID_QP_VALUE"];

    // What later macroblocks read as their neighbour. It is filled in last, so after an error
    // these fields keep their former values.
    SVACDecMbNbInfo& record = *context.ptCurMbNb;
    record.tMotion = mb.tMotion;
    record.u8MbType = static_cast<u8>(mb.s8MbType);
    record.u8Cbp = mb.u8Cbp;
    record.u8Qp = mb.u8Qp = context.u8Qp;
    return 0;
}

}  // namespace orv::svacdec
