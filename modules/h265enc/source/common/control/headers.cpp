// The parameter sets and the slice header. Every set has the identifier 0.
#include <bit>
#include <initializer_list>

#include "h265enc/include/bit_stream.h"

namespace orv::h265enc {
namespace {

constexpr u32 kOrderBits = 8;  // of the picture order count
constexpr s32 kPictureSetQp = 26;

void Count(BitWriter& writer, s32 value) {
    writer.Ue(static_cast<u32>(value));
}

void EndParameterSet(H265EncBitStream& stream, BitWriter& writer) {
    writer.TrailingBits();
    H265EncBitStreamPostProcess(stream, writer.Flush());
}

// The stream claims neither a profile nor a level.
void ProfileTierLevel(BitWriter& writer) {
    writer.Bits(0, 8);          // general_profile_space, general_tier_flag, general_profile_idc
    writer.Bits(1u << 31, 32);  // general_profile_compatibility_flag[0]
    writer.Bits(0, 4);          // source and constraint flags
    writer.Bits(0, 32);         // reserved
    writer.Bits(0, 12);         // reserved
    writer.Bits(0, 8);          // general_level_idc
}

void SubLayerOrdering(BitWriter& writer) {
    writer.Flag(true);  // sub_layer_ordering_info_present_flag
    writer.Ue(1);       // max_dec_pic_buffering_minus1
    writer.Ue(0);       // max_num_reorder_pics
    writer.Ue(0);       // max_latency_increase_plus1
}

void PictureSize(BitWriter& writer, const H265EncConfig& config) {
    Count(writer, config.codedWidth);
    Count(writer, config.codedHeight);
    writer.Flag(config.Padded());  // conformance_window_flag
    if (!config.Padded()) return;
    for (const s32 margin : {0, config.codedWidth - config.width, 0, config.codedHeight - config.height})
        Count(writer, margin / 2);
}

void BlockSizes(BitWriter& writer, const H265EncConfig& config) {
    Count(writer, config.log2CtuSize - config.splitDepth - 3);  // log2_min_luma_coding_block_size_minus3
    Count(writer, config.splitDepth);                           // log2_diff_max_min_luma_coding_block_size
    Count(writer, config.log2MinTu - 2);                        // log2_min_luma_transform_block_size_minus2
    Count(writer, config.log2MaxTu - config.log2MinTu);         // log2_diff_max_min_luma_transform_block_size
    Count(writer, config.interTuDepth - 1);                     // max_transform_hierarchy_depth_inter
    Count(writer, config.intraTuDepth - 1);                     // max_transform_hierarchy_depth_intra
}

// The picture before is the only reference.
void ReferenceSets(BitWriter& writer) {
    writer.Ue(1);        // num_short_term_ref_pic_sets
    writer.Ue(1);        // num_negative_pics
    writer.Ue(0);        // num_positive_pics
    writer.Ue(0);        // delta_poc_s0_minus1
    writer.Flag(true);   // used_by_curr_pic_s0_flag
    writer.Flag(false);  // long_term_ref_pics_present_flag
}

void Tiles(BitWriter& writer, const H265EncConfig& config) {
    Count(writer, config.tileColumns - 1);
    Count(writer, config.tileRows - 1);
    writer.Flag(true);  // uniform_spacing_flag
    writer.Flag(config.acrossTiles);
}

void Deblocking(BitWriter& writer, const H265EncConfig& config) {
    writer.Flag(!config.deblocking);
    if (!config.deblocking) return;
    writer.Se(0);  // beta_offset_div2
    writer.Se(0);  // tc_offset_div2
}

}  // namespace

void VidHeaderWrite(H265EncBitStream& stream) {
    BitWriter writer = BitStreamBeginUnit(stream, kNalVps);
    writer.Bits(0, 4);        // vps_video_parameter_set_id
    writer.Bits(3, 2);        // reserved
    writer.Bits(0, 6);        // vps_max_layers_minus1
    writer.Bits(0, 3);        // vps_max_sub_layers_minus1
    writer.Flag(true);        // vps_temporal_id_nesting_flag
    writer.Bits(0xFFFF, 16);  // reserved
    ProfileTierLevel(writer);
    SubLayerOrdering(writer);
    writer.Bits(0, 6);   // vps_max_layer_id
    writer.Ue(0);        // vps_num_layer_sets_minus1
    writer.Flag(false);  // vps_timing_info_present_flag
    writer.Flag(false);  // vps_extension_flag
    EndParameterSet(stream, writer);
}

void SeqHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config) {
    BitWriter writer = BitStreamBeginUnit(stream, kNalSps);
    writer.Bits(0, 4);  // sps_video_parameter_set_id
    writer.Bits(0, 3);  // sps_max_sub_layers_minus1
    writer.Flag(true);  // sps_temporal_id_nesting_flag
    ProfileTierLevel(writer);
    writer.Ue(0);  // sps_seq_parameter_set_id
    writer.Ue(1);  // chroma_format_idc
    PictureSize(writer, config);
    writer.Ue(0);  // bit_depth_luma_minus8
    writer.Ue(0);  // bit_depth_chroma_minus8
    writer.Ue(kOrderBits - 4);
    SubLayerOrdering(writer);
    BlockSizes(writer, config);
    writer.Flag(false);  // scaling_list_enabled_flag
    writer.Flag(config.amp);
    writer.Flag(config.sao);
    writer.Flag(false);  // pcm_enabled_flag
    ReferenceSets(writer);
    writer.Flag(false);  // sps_temporal_mvp_enabled_flag
    writer.Flag(true);   // strong_intra_smoothing_enabled_flag
    writer.Flag(false);  // vui_parameters_present_flag
    writer.Flag(false);  // sps_extension_flag
    EndParameterSet(stream, writer);
}

void PicHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config) {
    BitWriter writer = BitStreamBeginUnit(stream, kNalPps);
    writer.Ue(0);        // pps_pic_parameter_set_id
    writer.Ue(0);        // pps_seq_parameter_set_id
    writer.Flag(false);  // dependent_slice_segments_enabled_flag
    writer.Flag(false);  // output_flag_present_flag
    writer.Bits(0, 3);   // num_extra_slice_header_bits
    writer.Flag(false);  // sign_data_hiding_enabled_flag
    writer.Flag(false);  // cabac_init_present_flag
    writer.Ue(0);        // num_ref_idx_l0_default_active_minus1
    writer.Ue(0);        // num_ref_idx_l1_default_active_minus1
    writer.Se(kPictureSetQp - 26);
    writer.Flag(false);  // constrained_intra_pred_flag
    writer.Flag(false);  // transform_skip_enabled_flag
    writer.Flag(true);   // cu_qp_delta_enabled_flag
    writer.Ue(0);        // diff_cu_qp_delta_depth
    writer.Se(0);        // pps_cb_qp_offset
    writer.Se(0);        // pps_cr_qp_offset
    writer.Flag(false);  // pps_slice_chroma_qp_offsets_present_flag
    writer.Flag(false);  // weighted_pred_flag
    writer.Flag(false);  // weighted_bipred_flag
    writer.Flag(false);  // transquant_bypass_enabled_flag
    writer.Flag(config.TileCount() > 1);
    writer.Flag(false);  // entropy_coding_sync_enabled_flag
    if (config.TileCount() > 1) Tiles(writer, config);
    writer.Flag(true);  // pps_loop_filter_across_slices_enabled_flag
    writer.Flag(true);  // deblocking_filter_control_present_flag
    writer.Flag(true);  // deblocking_filter_override_enabled_flag
    Deblocking(writer, config);
    writer.Flag(false);  // pps_scaling_list_data_present_flag
    writer.Flag(false);  // lists_modification_present_flag
    writer.Ue(0);        // log2_parallel_merge_level_minus2
    writer.Flag(false);  // slice_segment_header_extension_present_flag
    writer.Flag(false);  // pps_extension_flag
    EndParameterSet(stream, writer);
}

s64 SliceHeaderWrite(H265EncBitStream& stream, const H265EncConfig& config, const H265EncSliceHeader& slice) {
    BitWriter writer = BitStreamBeginUnit(stream, slice.intra ? kNalIdrWRadl : kNalTrailR);
    writer.Flag(slice.address == 0);      // first_slice_segment_in_pic_flag
    if (slice.intra) writer.Flag(false);  // no_output_of_prior_pics_flag
    writer.Ue(0);                         // slice_pic_parameter_set_id
    const u32 addressBits = static_cast<u32>(std::bit_width(static_cast<u32>(config.CtuCount() - 1)));
    if (slice.address != 0) writer.Bits(static_cast<u32>(slice.address), addressBits);
    writer.Ue(slice.intra ? 2 : 1);  // slice_type
    if (!slice.intra) {
        writer.Bits(slice.pictureOrder % (1u << kOrderBits), kOrderBits);
        writer.Flag(true);  // short_term_ref_pic_set_sps_flag
    }
    if (config.sao) {
        writer.Flag(true);  // slice_sao_luma_flag
        writer.Flag(slice.saoChroma);
    }
    if (!slice.intra) {
        writer.Flag(true);  // num_ref_idx_active_override_flag
        writer.Ue(0);       // num_ref_idx_l0_active_minus1
        writer.Ue(0);       // five_minus_max_num_merge_cand
    }
    writer.Se(slice.qp - kPictureSetQp);
    writer.Flag(true);  // deblocking_filter_override_flag
    Deblocking(writer, config);
    if (config.deblocking) writer.Flag(config.acrossSlices);
    if (config.TileCount() > 1) writer.Ue(0);  // num_entry_point_offsets: no slice has two tiles
    writer.TrailingBits();
    return writer.Flush();
}

}  // namespace orv::h265enc
