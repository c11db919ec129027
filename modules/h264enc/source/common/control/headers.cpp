#include "h264enc/include/headers.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "orvcodec/orvcodec.h"

namespace orv::h264enc {
namespace {

constexpr s32 kHighProfile = 100;
constexpr s32 kPicInitQp = 30;
constexpr u32 kCounterBits = 4;  // of frame_num and pic_order_cnt_lsb

// Every weight is 16.
void ScalingList(BitWriter& bits, s32 size) {
    bits.Flag(true);  // seq_scaling_list_present_flag
    bits.Se(16 - 8);
    for (s32 i = 1; i < size; ++i)
        bits.Se(0);
}

void WriteHighProfileFormat(BitWriter& bits, bool scalingLists) {
    bits.Ue(1);        // chroma_format_idc: 4:2:0
    bits.Ue(0);        // bit_depth_luma_minus8
    bits.Ue(0);        // bit_depth_chroma_minus8
    bits.Flag(false);  // qpprime_y_zero_transform_bypass_flag
    bits.Flag(scalingLists);
    for (s32 list = 0; scalingLists && list < 8; ++list)
        ScalingList(bits, list < 6 ? 16 : 64);
}

void WriteCropping(BitWriter& bits, const PictureSetup& picture) {
    const s32 right = 16 * picture.mbWidth - picture.source.width,
              bottom = 16 * picture.mbHeight - picture.source.height;
    bits.Flag(right || bottom);
    if (right || bottom)
        for (const s32 samples : {0, right, 0, bottom})
            bits.Ue(static_cast<u32>(samples / 2));
}

// A user_data_unregistered message with our UUID.
u32 WriteUserData(H264EncBitWriter& writer, std::span<const u8> data) {
    constexpr u8 kPayloadType = 5;
    constexpr u8 kUuid[] = {0xDC, 0x45, 0xE9, 0xBD, 0xE6, 0xD9, 0x48, 0xB7,
                            0x96, 0x2C, 0xD8, 0x20, 0xD9, 0x23, 0xEE, 0xEF};
    BeginUnit(writer, kNalSei);
    writer.bits.Bits(kPayloadType, 8);
    writer.bits.Bits(static_cast<u32>(sizeof(kUuid) + data.size()), 8);
    for (const u8 byte : kUuid)
        writer.bits.Bits(byte, 8);
    for (const u8 byte : data)
        writer.bits.Bits(byte, 8);
    return EndUnit(writer);
}

}  // namespace

u32 SeqHeaderWrite_c(H264EncBitWriter& writer, const PictureSetup& picture) {
    BeginUnit(writer, kNalSps);
    BitWriter& bits = writer.bits;
    bits.Bits(static_cast<u32>(picture.tools.profileIdc), 8);
    bits.Bits(0, 8);  // no constraint flags
    bits.Bits(static_cast<u32>(picture.tools.levelIdc), 8);
    bits.Ue(0);  // seq_parameter_set_id
    if (picture.tools.profileIdc == kHighProfile) WriteHighProfileFormat(bits, picture.tools.Has(kToolScalingLists));
    bits.Ue(kCounterBits - 4);
    bits.Ue(0);  // pic_order_cnt_type
    bits.Ue(kCounterBits - 4);
    bits.Ue(picture.field ? 2 : 1);  // num_ref_frames
    bits.Flag(false);                // gaps_in_frame_num_value_allowed_flag
    bits.Ue(static_cast<u32>(picture.mbWidth - 1));
    bits.Ue(static_cast<u32>(picture.mbHeight - 1));
    bits.Flag(!picture.field);            // frame_mbs_only_flag
    if (picture.field) bits.Flag(false);  // mb_adaptive_frame_field_flag
    bits.Flag(picture.field);             // direct_8x8_inference_flag
    WriteCropping(bits, picture);
    bits.Flag(false);  // vui_parameters_present_flag
    return EndUnit(writer);
}

u32 PicHeaderWrite_c(H264EncBitWriter& writer, const CodingTools& tools) {
    BeginUnit(writer, kNalPps);
    BitWriter& bits = writer.bits;
    bits.Ue(0);  // pic_parameter_set_id
    bits.Ue(0);  // seq_parameter_set_id
    bits.Flag(tools.Has(kToolCabac));
    bits.Flag(false);  // bottom_field_pic_order_in_frame_present_flag
    bits.Ue(0);        // num_slice_groups_minus1
    bits.Ue(0);        // one reference in list 0
    bits.Ue(0);        // and in list 1
    bits.Bits(0, 3);   // no weighted prediction
    bits.Se(kPicInitQp - 26);
    bits.Se(kPicInitQp - 26);  // pic_init_qs_minus26
    bits.Se(0);                // chroma_qp_index_offset
    bits.Flag(true);           // deblocking_filter_control_present_flag
    bits.Flag(tools.constrainedIntra);
    bits.Flag(false);  // redundant_pic_cnt_present_flag
    if (tools.profileIdc == kHighProfile) {
        bits.Flag(tools.Has(kToolTransform8x8));
        bits.Flag(false);  // pic_scaling_matrix_present_flag
        bits.Se(0);        // second_chroma_qp_index_offset
    }
    return EndUnit(writer);
}

void SliceHeaderWrite_c(H264EncBitWriter& writer, const PictureSetup& picture, s32 firstMb, s32 qp) {
    constexpr u32 kSliceP = 0, kSliceI = 2, kCounterMask = (1 << kCounterBits) - 1;
    BeginUnit(writer, picture.key ? kNalIdrSlice : kNalSlice);
    BitWriter& bits = writer.bits;
    bits.Ue(static_cast<u32>(firstMb));
    bits.Ue(picture.key ? kSliceI : kSliceP);
    bits.Ue(0);  // pic_parameter_set_id
    bits.Bits(picture.frameCounter & kCounterMask, kCounterBits);
    if (picture.field) {
        bits.Flag(true);
        bits.Flag(picture.bottomField);
    }
    if (picture.key) bits.Ue(picture.idrPicId);
    bits.Bits(picture.orderCounter & kCounterMask, kCounterBits);
    if (picture.key) {
        bits.Bits(0, 2);  // no_output_of_prior_pics_flag, long_term_reference_flag
    } else {
        bits.Bits(0, 3);  // the default number of references, their default list, the sliding window
        if (picture.tools.Has(kToolCabac)) bits.Ue(0);  // cabac_init_idc
    }
    bits.Se(qp - kPicInitQp);
    const bool deblocking = picture.tools.Has(kToolDeblocking);
    bits.Ue(!deblocking);
    if (deblocking) {
        bits.Se(0);  // slice_alpha_c0_offset_div2
        bits.Se(0);  // slice_beta_offset_div2
    }
}

u32 UserDataWrite_c(H264EncBitWriter& writer, s32 structure) {
    constexpr u8 kTags[][10] = {"V603FRAME", "V603FIELD", "V603FRM_I"};
    return WriteUserData(writer, kTags[structure - VID_IMAGE_FRAME]);
}

void Md5CheckDataWrite(const Md5Digest& digest, u32 noise, bool packets, u8* out) {
    // Behind the tag twice: two bytes of noise, half of the digest. Only the second half keeps its zeros.
    constexpr s32 kFirstHalf = 4, kSecondHalf = 14;
    u8 data[24] = "ORM";
    std::memcpy(data + kFirstHalf, &noise, 2);
    std::memcpy(data + kFirstHalf + 2, digest.data(), 8);
    noise >>= 16;
    std::memcpy(data + kSecondHalf, &noise, 2);
    std::replace(data + kFirstHalf, data + kSecondHalf + 2, u8{0}, u8{0xFF});
    std::memcpy(data + kSecondHalf + 2, digest.data() + 8, 8);

    u8 work[kDigestUnitBytes], message[2 * kDigestUnitBytes] = {};
    H264EncBitWriter writer = {};
    writer.work = work;
    writer.workBytes = sizeof(work);
    writer.packets = packets;
    BitStreamInit_c(writer, message, sizeof(message));
    WriteUserData(writer, data);
    std::memcpy(out, message, kDigestUnitBytes);
}

}  // namespace orv::h264enc
