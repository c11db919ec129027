// An instance of the MPEG-4 Part 2 decoder, and the steps of a Process call. Steps that can fail return 0 or an error.
// The way of a picture:
//
//     module.cpp           a call of the host
//     stream_headers.cpp   the headers, up to vop_header.cpp
//     macroblock_loop.cpp  video packets and macroblocks, which begin with macroblock_header.h
//     intra_blocks.cpp     the samples of a macroblock, or motion_compensation.cpp
//     output.cpp           finished rows, filtered for the host
#pragma once

#include "common/bits/bit_reader.h"
#include "common/mpeg/decoded_frame.h"
#include "common/mpeg/motion_vector.h"
#include "common/mpeg/open_size.h"
#include "common/mpeg/quantiser_tables.h"
#include "mpeg4dec/include/errors.h"
#include "mpeg4dec/include/kernels.h"
#include "runtime/include/video_manager.h"

namespace orv::mpeg4dec {

using MP4DecBitReader = BitReader;
using MP4DecFrame = mpeg::DecodedFrame;
using mpeg::MotionVector;

// What a video object layer header tells.
struct MP4DecVol {
    s32 l32Width, l32Height;
    u32 l32TimeIncBits;
    u32 l32QuantPrecision;
    bool s16Interlaced;
    bool s16QuantType;  // quantised with the matrices
    bool s16QuarterSample;
    mpeg::QuantMatrix as16IntraMatrix, as16InterMatrix;
};

enum VopType { VOP_I, VOP_P, VOP_B, VOP_S, VOP_NOT_CODED = 5 };

// What the header of a video object plane tells, and the video packet that is being decoded.
struct MP4DecVop {
    VopType s16VopType;
    bool s16KeepQuant;  // in a P-VOP a macroblock starts from its predecessor's quantiser, not from the VOP's
    bool l32AltVertScan;
    s32 l32RoundingType;
    s32 l32VopQuant;
    u32 l32FcodeForward;

    s32 l32IntraDcThr;  // where the quantiser in front of a macroblock is lower, its intra DCs have codes of their own
    s32 l32RunningQuant;
    s32 packetStart;   // nothing is predicted from macroblocks of a lower number
    s32 turnedBackAt;  // 0, or the furthest macroblock from which a packet has led back to an earlier one
};

// What a macroblock leaves for its neighbours and for the next picture.
struct MP4DecMbInfo {
    MotionVector al32Mv[4];  // by luma block; a field-predicted macroblock leaves the mean of its two
    s8 s8MbType;             // set before any sample is written: MB_NOT_CODED vouches that both frames are equal here
    u8 u8Quant;              // stays through pictures in which the macroblock is not coded
};

// What an intra block leaves for the prediction of its neighbours. The edges are levels; their first is not used.
struct MP4DecBlockPred {
    s16 firstRow[8], firstColumn[8];
    s16 dc;  // with its scaler applied
};
struct MP4DecMbPred {
    MP4DecBlockPred atBlockPred[6];
};

// The macroblock that is being decoded.
struct MP4DecMacroblock {
    s32 column, row, number;
    Mp4DecMbContext place;
    MP4DecMbInfo* ptMbInfo;
    u32 u32Cbp;
    bool l32AcPred;
    bool separateDc;  // intra DCs have codes of their own
    bool s16DctType;  // each luma block holds lines of one field
    bool u8FieldPred;
    MotionVector fieldVectors[2];  // top, bottom; vertically in half lines of the frame
    s32 s8FieldRef[2];             // 1: from the bottom field
};

struct MP4DecHandle {
    alignas(16) s16 as16Coef[6][64];
    MP4DecBitReader tBitReader;
    u32 l32VolStatus;  // 0, or why no VOP can be decoded until the next good VOL
    MP4DecVol vol;
    MP4DecVop vop;

    MP4DecFrame tCurFrame, tRefFrame;
    u8* apu8FrameBuf[2];
    MP4DecMbInfo* ptMbInfoOrigin;   // in raster order
    MP4DecMbPred* intraPredictors;  // two rows of macroblocks, in turn

    mpeg::HostPicture output;
    bool l32OutputOn;
    s32 l32FilterQuantThr;  // macroblocks of a higher quantiser are smoothed for the host

    s32 l32OpenWidth, l32OpenHeight;
    mpeg::HostRoom hostRoom;
    bool checksDeinterlaceMode;
    VideoManager* ptManager;

    s32 MbWidth() const { return tCurFrame.l32MbWidth; }
    s32 MbCount() const { return tCurFrame.l32MbWidth * tCurFrame.l32MbHeight; }
};

// Takes the headers in front of the first VOP, and leaves the reader behind its start code.
u32 MP4DecParseHeaders(MP4DecHandle& decoder, const u8* data, const u8* end);
u32 MP4DecParseVopHeader(MP4DecHandle& decoder);

// With the reader in front of a resync marker of so many bits and its stuffing. The packet may bring an fcode.
u32 MP4DecParseVideoPacketHeader(MP4DecHandle& decoder, u32 markerBits, u32& fcode);

// Into the current frame and, row by row, into the output.
u32 MP4DecDecodeIVop(MP4DecHandle& decoder);
u32 MP4DecDecodePVop(MP4DecHandle& decoder);

// Reads and reconstructs the blocks of an intra macroblock; false for a wrong code.
bool MP4DecDecodeIntraBlocks(MP4DecHandle& decoder, const MP4DecMacroblock& mb);

// Predicts an inter macroblock and adds the blocks that have been read.
void MP4DecMotionCompensate(MP4DecHandle& decoder, const MP4DecMacroblock& mb);

// Copies a row of macroblocks of the current frame to the host, and smooths it there.
void MP4DecOutputRow(const MP4DecHandle& decoder, s32 row);

// Delivers the reference picture once more, unfiltered.
void MP4DecOutputPicture(const MP4DecHandle& decoder);

}  // namespace orv::mpeg4dec
