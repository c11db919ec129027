// Parameter sets, slice headers and the two private SEI messages. Those that end their unit return 0 or an error code.
#pragma once

#include "common/sei/private_data.h"
#include "h264enc/include/nal_writer.h"
#include "h264enc/include/picture.h"

namespace orv::h264enc {

u32 SeqHeaderWrite_c(H264EncBitWriter& writer, const PictureSetup& picture);
u32 PicHeaderWrite_c(H264EncBitWriter& writer, const CodingTools& tools);
void SliceHeaderWrite_c(H264EncBitWriter& writer, const PictureSetup& picture, s32 firstMb, s32 qp);

// Names the VidImageType of the pictures.
u32 UserDataWrite_c(H264EncBitWriter& writer, s32 structure);

// Decoders take the last kDigestUnitBytes of a picture for the digest's message, so it has exactly these: a packet is
// filled up with zeros, and what emulation prevention pushes beyond them is lost. `noise` fills four bytes that mean
// nothing.
void Md5CheckDataWrite(const Md5Digest& digest, u32 noise, bool packets, u8* out);

}  // namespace orv::h264enc
