// The intra decisions about whole macroblocks, and the coder of I slices.
#include "h264enc/include/instance.h"
#include "h264enc/include/kernel_parts.h"
#include "h264enc/include/portable_kernels.h"

namespace orv::h264enc {
namespace {

// Indexed by the value of Intra16x16Mode; these are the Exp-Golomb code lengths of 0 to 3.
constexpr s32 kBitsOf16x16Mode[4] = {1, 3, 3, 5};

// Predicts both chroma planes with a mode that the neighbours allow, and returns the SAD.
s32 TryChromaMode(H264EncInstance& inst, ChromaMode mode, const std::array<u8, 8> (&left)[2]) {
    // The corner and upper right bits are masked off so that the comparisons below can test for
    // equality.
    const u32 sides = inst.mb.intraAvail & (kLeft | kTop);
    for (s32 plane = 0; plane < 2; ++plane) {
        // Each mode has a buffer of its own, with U in the left half of the 16-byte rows and V in
        // the right.
        u8* const dst = inst.chroma[mode] + 8 * plane;
        const u8* const top = (plane ? inst.recon.v : inst.recon.u) - inst.picture.chromaStride;
        if (mode == kChromaHorizontal)
            H264EncDspTable.H264IntraPredict8x8Horz(dst, 16, left[plane].data());
        else if (mode == kChromaVertical)
            H264EncDspTable.H264IntraPredict8x8Vert(dst, 16, top);
        else if (sides == (kLeft | kTop))
            H264IntraPredict8x8DC_c(dst, 16, top, left[plane].data());
        else if (sides == kLeft)
            H264IntraPredict8x8DCLeft_c(dst, 16, left[plane].data());
        else if (sides == kTop)
            H264IntraPredict8x8DCTop_c(dst, 16, top);
        else
            H264IntraPredict8x8DC128_c(dst, 16);
    }
    return H264EncDspTable.H264SADUV8x8(inst.sourceChroma, inst.sourceChroma + 8, 16, inst.chroma[mode], 16);
}

// Of equal costs the first in the list stays.
void ChooseChromaMode(H264EncInstance& inst, std::initializer_list<ChromaMode> modes) {
    // Indexed by ChromaMode. DC needs no neighbour, so a list that contains it always yields a
    // mode.
    constexpr u32 kNeeds[3] = {0, kLeft, kTop};
    H264EncMBContext& mb = inst.mb;
    const ptrdiff_t stride = inst.picture.chromaStride;
    const std::array<u8, 8> left[2] = {LeftColumn<8>(inst.recon.u, stride), LeftColumn<8>(inst.recon.v, stride)};
    s32 best = kUnbeatenCost;
    for (const ChromaMode mode : modes) {
        if (kNeeds[mode] & ~mb.intraAvail) continue;
        if (const s32 sad = TryChromaMode(inst, mode, left); sad < best) {
            best = sad;
            mb.intraChromaMode = mode;
        }
    }
    // The winner's samples are still in its buffer, so nothing is predicted twice.
    mb.chromaPred = inst.chroma[mb.intraChromaMode];
}

// The 16x16 decision comes first because its cost is the one to beat. A 4x4 win lowers
// intraSadCost, so the 8x8 size then has to beat that. Use16x16Prediction must run before both:
// StartCost8x8 reads the macroblock type, and the type stays 16x16 if both sizes fail.
void DecideIntraMacroblock(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    TryIntra16x16PredModeSAD(inst, mb.intraAvail);
    Use16x16Prediction(inst);
    DecisionIntraMB8x8Chroma(inst);
    if (inst.picture.tools.Has(kToolIntra4x4)) DecisionIntraMB4x4Luma(inst, mb.intraAvail, mb.intraSadCost);
    if (inst.picture.tools.Has(kToolTransform8x8)) DecisionIntraMB8x8Luma(inst, mb.intraAvail, mb.intraSadCost);
    mb.cost = mb.intraSadCost;
}

}  // namespace

// Leaves the cheapest mode in intra16x16Mode, its cost in intraSadCost and the samples of each
// tried mode in intra16x16, where Use16x16Prediction finds them. The type of the macroblock is not
// touched.
void TryIntra16x16PredModeSAD(H264EncInstance& inst, u32 neighbours) {
    const H264EncKernelTable& dsp = H264EncDspTable;
    H264EncMBContext& mb = inst.mb;
    auto& pred = inst.intra16x16;
    const u8* const top = inst.recon.y - inst.picture.lumaStride;
    const u8* const left = inst.leftLuma;
    mb.intraSadCost = kUnbeatenCost;
    const auto offer = [&](s32 mode, s32 sad) {
        const s32 cost = sad + mb.lambda * kBitsOf16x16Mode[mode];
        // A tie keeps the earlier mode. With lambda 4, SADs of 1000 for mode 0 and 994 for mode 1
        // cost 1004 and 1006, so mode 0 stays.
        if (cost >= mb.intraSadCost) return;
        mb.intraSadCost = cost;
        mb.intra16x16Mode = static_cast<Intra16x16Mode>(mode);
    };
    const auto measure = [&](Intra16x16Mode mode) { offer(mode, dsp.SAD16x16(inst.source, 16, pred[mode], 16)); };

    if (neighbours & kLeft && neighbours & kTop) {
        s32 sads[3];
        // One call makes three predictions and their SADs, and the index into sads is the mode
        // value.
        dsp.H264IntraPredict16x16HVDC(inst.source, left, top, pred, sads);
        for (s32 mode = 0; mode < 3; ++mode)
            offer(mode, sads[mode]);
        // The plane is built from the corner sample too, so it is out of reach without that
        // neighbour.
        if (!(neighbours & kTopLeft)) return;
        dsp.H264IntraPredict16x16Plane(pred[kPlane16], 16, top, left, top[-1]);
        measure(kPlane16);
    } else if (neighbours & kTop) {
        H264IntraPredict16x16DCTop_c(pred[kDc16], 16, top);
        dsp.H264IntraPredict16x16Vert(pred[kVertical16], 16, top);
        measure(kDc16);
        measure(kVertical16);
    } else if (neighbours & kLeft) {
        H264IntraPredict16x16DCLeft_c(pred[kDc16], 16, left);
        dsp.H264IntraPredict16x16Horz(pred[kHorizontal16], 16, left);
        measure(kDc16);
        measure(kHorizontal16);
    } else {
        H264IntraPredict16x16DC128_c(pred[kDc16], 16);
        measure(kDc16);
    }
}

void Use16x16Prediction(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    mb.mbType = kI16x16;
    mb.transform8x8 = false;
    mb.lumaPred = {inst.intra16x16[mb.intra16x16Mode], 16};
}

// Measures again, by SATD, the mode that the SAD chose, so TryIntra16x16PredModeSAD must have run.
// A lower intraCostP also tightens the limit for later 4x4 and 8x8 decisions outside key pictures.
void TryIntra16x16PredModeSATD(H264EncInstance& inst) {
    H264EncMBContext& mb = inst.mb;
    s32 cost = H264EncDspTable.PixelSatd_16x16(inst.source, 16, inst.intra16x16[mb.intra16x16Mode], 16);
    // A perfect match stays at 0. Otherwise, with lambda 4 and a mode of 1 bit, 16 is added.
    if (cost) cost += mb.lambda * (kBitsOf16x16Mode[mb.intra16x16Mode] + 3);
    if (cost >= mb.intraCostP) return;
    mb.intraCostP = cost;
    Use16x16Prediction(inst);
}

// Compares SAD costs and changes the type only; mb.cost keeps its value.
void AcceptIntra16x16(H264EncInstance& inst) {
    if (inst.mb.intraSadCost < inst.mb.cost) Use16x16Prediction(inst);
}

void DecisionIntraMB8x8Chroma(H264EncInstance& inst) {
    ChooseChromaMode(inst, {kChromaDc, kChromaVertical, kChromaHorizontal});
}

// With both sides available the directional modes come first and so win ties against DC; otherwise
// DC wins them.
void DecisionInterMBIntra8x8Chroma(H264EncInstance& inst) {
    if (inst.mb.intraAvail & kLeft && inst.mb.intraAvail & kTop)
        ChooseChromaMode(inst, {kChromaHorizontal, kChromaVertical, kChromaDc});
    else
        DecisionIntraMB8x8Chroma(inst);
}

u32 EncodeISlice(H264EncInstance& inst) {
    return EncodeBand(inst, {DecideIntraMacroblock, true});
}

}  // namespace orv::h264enc
