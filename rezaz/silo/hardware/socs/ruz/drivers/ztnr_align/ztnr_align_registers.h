// The register map of the align block. A table has a row for each member of the translator's record that it names, in
// their order.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/qmis/register_descriptor.h"

namespace rezaz::ztnr_align {

inline constexpr int32_t kBlock = 0;

// Fills in the block name, so the tables below give only name, offset and count. A count above 1
// describes a run of registers. The offsets step by 4 bytes a register, so a run of 16 takes 0x40
// bytes.
constexpr RegisterDescriptor Register(std::string_view name, uint32_t offset, uint32_t count = 1) {
  return {"ztnr_align", name, offset, count};
}

inline constexpr RegisterDescriptor kGlobalEnable = Register("global_enable", 0x000);
inline constexpr RegisterDescriptor kSwReset = Register("sw_reset", 0x004);
inline constexpr RegisterDescriptor kBusy = Register("busy", 0x008);
inline constexpr RegisterDescriptor kFrameSeqCounterReset = Register("frame_seq_counter_reset", 0x018);
inline constexpr RegisterDescriptor kQactiveEnable = Register("qactive_enable", 0x01C);
inline constexpr RegisterDescriptor kFroStart = Register("fro_start", 0x030);
inline constexpr RegisterDescriptor kFroFrameNumMinus1 = Register("fro_frame_num_minus1", 0x034);
inline constexpr RegisterDescriptor kRdmaEn = Register("rdma_en", 0x200);
inline constexpr RegisterDescriptor kWdmaEn = Register("wdma_en", 0x400);

// The multi-scale alignment.
inline constexpr RegisterDescriptor kMsaAlignmentBypass = Register("msa_alignment_bypass", 0x100);
// The image size is needed both by name and as a row of kMsaPerFrame, as are the two bypasses, so
// these are defined once here and placed in the table as constants. A changed offset then reaches
// both uses.
inline constexpr RegisterDescriptor kMsaImageSize = Register("msa_image_size", 0x104);
inline constexpr RegisterDescriptor kMsaGlobalMotionVector = Register("msa_global_motion_vector", 0x124);
inline constexpr RegisterDescriptor kMsaInpaintingBypass = Register("msa_inpainting_bypass", 0x134);

// A field is its first bit and its number of bits. Width takes bits 0 to 12 and height bits 16 to
// 28, so both fit one word and neither can exceed 8191. For example, 1920 by 1080 packs to
// 0x04380780.
inline constexpr RegisterField kWidthField{0, 13};
inline constexpr RegisterField kHeightField{16, 13};
// Eight bits for each component, at bits 0 to 7 and 16 to 23, which leaves 256 codes for each.
inline constexpr RegisterField kMotionXField{0, 8};
inline constexpr RegisterField kMotionYField{16, 8};

// The rows follow the members of the record and not the offsets: 0x11C comes before 0x108. Sorting
// them by offset, or adding a row without its member, would pair values with the wrong registers.
inline constexpr RegisterDescriptor kMsaFixed[] = {
    Register("msa_tile_stride_level", 0x11C),         Register("msa_use_single_trans_align", 0x108),
    Register("msa_max_iter_number_level", 0x120),     Register("msa_search_radius_level", 0x118),
    Register("msa_valid_gradient_ratio", 0x128),      Register("msa_max_motion_radius", 0x10C),
    Register("msa_motion_sigmoid_slope_sign", 0x144), Register("msa_motion_sigmoid_slope_numer", 0x148),
};

// The same pairing by position holds here. The parameters of one function may be split between the
// tables: the denominator of the sigmoid slope is here, its sign and numerator are in kMsaFixed.
inline constexpr RegisterDescriptor kMsaPerFrame[] = {
    kMsaAlignmentBypass,
    kMsaImageSize,
    Register("msa_first_process_level", 0x110),
    Register("msa_last_process_level", 0x114),
    Register("msa_valid_gradient_intensity", 0x12C),
    Register("msa_zero_motion_vector_check", 0x130),
    kMsaInpaintingBypass,
    Register("msa_matching_error_weighting", 0x13C),
    Register("msa_motion_sigmoid_slope_denom", 0x14C),
    Register("msa_motion_sigmoid_theta", 0x140),
    Register("msa_motion_penalty_strength", 0x150),
    Register("msa_inpainting_boundary_margin", 0x138),
};

// The noise map.
inline constexpr RegisterDescriptor kMsaNmBypass = Register("msa_nm_bypass", 0x154);

inline constexpr RegisterDescriptor kNoiseMapFixed[] = {
    Register("msa_nm_lsc_size", 0x158),
    Register("msa_nm_lsc_stride", 0x15C),
};

// The members before the tables.
inline constexpr RegisterDescriptor kNoiseMapPerFrame[] = {
    kMsaNmBypass,
    Register("msa_nm_target_level", 0x160),
    Register("msa_nm_lsc_scale", 0x164),
    Register("msa_nm_lsc_offset", 0x168),
    Register("msa_nm_wb_gains", 0x16C),
    Register("msa_nm_color_coef_r", 0x170),
    Register("msa_nm_color_coef_g", 0x174),
    Register("msa_nm_color_coef_b", 0x178),
    Register("msa_nm_total_coef_r", 0x17C),
    Register("msa_nm_total_coef_g", 0x180),
    Register("msa_nm_total_coef_b", 0x184),
    Register("msa_nm_noise_scale", 0x188),
    Register("msa_nm_slope_int", 0x18C),
    Register("msa_nm_slope_downshift", 0x190),
    Register("msa_nm_offset_int", 0x194),
    Register("msa_nm_offset_downshift", 0x198),
};

// A table streams through its data register, from the entry at the address on.
struct SramPort {
  // Selects the entry at which the stream through the data register begins, so it has to be
  // written before the data.
  RegisterDescriptor address;
  RegisterDescriptor data;
};
inline constexpr SramPort kNoiseLutSram = {Register("msa_nm_noise_lut_sram_addr", 0x19C),
                                           Register("msa_nm_noise_lut_sram_data", 0x1A0)};
// In the order red, green, blue. The three address registers come first and the three data
// registers after them, so the two of a pair lie 12 bytes apart and not side by side.
inline constexpr std::array<SramPort, 3> kLscGainSrams = {{
    {Register("msa_nm_lsc_gain_sram_addr_r", 0x1A4), Register("msa_nm_lsc_gain_sram_data_r", 0x1B0)},
    {Register("msa_nm_lsc_gain_sram_addr_g", 0x1A8), Register("msa_nm_lsc_gain_sram_data_g", 0x1B4)},
    {Register("msa_nm_lsc_gain_sram_addr_b", 0x1AC), Register("msa_nm_lsc_gain_sram_data_b", 0x1B8)},
}};

// Addresses, by frame of the batch.
inline constexpr uint32_t kMaxBatchSize = 16;
// A level's index in PyramidAddresses is the level minus kFirstLevel: level 2 is at index 0 and
// level 5 at index 3, which makes 5 - 2 + 1 = 4 entries. Changing either bound requires a change
// of rows in both pyramid tables.
inline constexpr int kFirstLevel = 2;  // the first and the last pyramid level that the block reads
inline constexpr int kLastLevel = 5;
using PyramidAddresses = std::array<RegisterDescriptor, kLastLevel - kFirstLevel + 1>;  // by level

// Each level has 16 registers, one for a frame of the batch, and the next level begins right
// behind them: 0x600 + 16 * 4 = 0x640. Frame 3 of level 4 is thus at 0x680 + 3 * 4 = 0x68C. A
// larger kMaxBatchSize would make the runs overlap.
inline constexpr PyramidAddresses kCurrentPyramid = {
    Register("dma_base_addr_curr_lev2", 0x600, kMaxBatchSize),
    Register("dma_base_addr_curr_lev3", 0x640, kMaxBatchSize),
    Register("dma_base_addr_curr_lev4", 0x680, kMaxBatchSize),
    Register("dma_base_addr_curr_lev5", 0x6C0, kMaxBatchSize),
};
// Follows the current pyramid directly, with the same order of levels. The register for a given
// level and frame lies 0x100 above its counterpart there.
inline constexpr PyramidAddresses kPreviousPyramid = {
    Register("dma_base_addr_prev_lev2", 0x700, kMaxBatchSize),
    Register("dma_base_addr_prev_lev3", 0x740, kMaxBatchSize),
    Register("dma_base_addr_prev_lev4", 0x780, kMaxBatchSize),
    Register("dma_base_addr_prev_lev5", 0x7C0, kMaxBatchSize),
};
// The maps have one address for each frame and none by level, in runs of the same 0x40 bytes.
inline constexpr RegisterDescriptor kAliasMap = Register("dma_base_addr_alias_map", 0x800, kMaxBatchSize);
inline constexpr RegisterDescriptor kNoiseMap = Register("dma_base_addr_noise_map", 0x840, kMaxBatchSize);
inline constexpr RegisterDescriptor kAlignMap = Register("dma_base_addr_align_map", 0x880, kMaxBatchSize);

}  // namespace rezaz::ztnr_align
