// "ZtnrTuning" for the merge block, which blends the aligned previous output into the frame, level by level.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

struct ZtnrMergeFrameInputs {
  int32_t itp_out_bit_depth = 0;         // 8 or 10
  int32_t ztnr_merge_out_bit_depth = 0;  // 8 or 10
  Size gp_input_resolution;
  // Steady frames in a row since the brightness last changed; none once it has settled.
  std::optional<int32_t> brightness_converging_frame_count;
  std::optional<Point> global_motion_vector;
};

struct ZtnrMergeRegisters {
  uint32_t ztnr_merge_bypass = 0;  // bits 0, 4 and 8: all; bits 16, 20, 24, 28 and 31: the luma levels 0 to 4
  uint32_t ztnr_merge_data_bit = 0;
  uint32_t ztnr_merge_pyramid_level = 0;
  uint32_t ztnr_merge_min_curr_wt_0 = 0;
  uint32_t ztnr_merge_min_curr_wt_1 = 0;
  uint32_t ztnr_merge_min_curr_wt_2 = 0;
  uint32_t ztnr_merge_noise_factor_0 = 0;
  uint32_t ztnr_merge_noise_factor_1 = 0;
  uint32_t ztnr_merge_wiener_0 = 0;
  uint32_t ztnr_merge_wiener_1 = 0;
  uint32_t ztnr_merge_align_error = 0;
  uint32_t ztnr_merge_padding = 0;
  uint32_t ztnr_merge_tile_height = 0;
};

struct ZtnrMergeFilterRegisters {
  uint32_t ztnr_merge_pyramid_param = 0;
  uint32_t ztnr_merge_contr_boost_0 = 0;
  uint32_t ztnr_merge_contr_boost_inv_0 = 0;
};

// The driver keeps the record from frame to frame; a failure leaves it as it is.
Status TranslateZtnrB0(const TuningBlock& block, const ZtnrMergeFrameInputs& inputs, ZtnrMergeRegisters* out);
Status GetDefaultZtnrMerge(ZtnrMergeRegisters* out, ZtnrMergeFilterRegisters* filter);

}  // namespace rezaz
