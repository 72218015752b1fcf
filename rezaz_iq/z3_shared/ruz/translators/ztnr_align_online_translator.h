// "ZtnrTuning" for the alignment of frames: the align block's multi-scale search (MSA), the low-pass filter of its
// motion vectors (MVLPF), and the aligner ILK, which can take the search's place.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

struct ZtnrAlignFrameInputs {
  Size gp_input_resolution;  // of the Bayer image
  Rect pre_scaler_crop;      // in the Bayer image
  Size pre_scaler_output_size;
  // Steady frames in a row since the brightness last changed; none once it has settled.
  std::optional<int32_t> brightness_converging_frame_count;
  std::optional<Point> global_motion_vector;  // for the data dump only
};

struct ZtnrMsaRegisters {
  uint32_t msa_alignment_bypass = 0;
  uint32_t msa_image_size = 0;
  uint32_t msa_first_process_level = 0;
  uint32_t msa_last_process_level = 0;
  uint32_t msa_valid_gradient_intensity = 0;
  uint32_t msa_zero_motion_vector_check = 0;
  uint32_t msa_inpainting_bypass = 0;
  uint32_t msa_matching_error_weighting = 0;
  uint32_t msa_motion_sigmoid_slope_denom = 0;
  uint32_t msa_motion_sigmoid_theta = 0;
  uint32_t msa_motion_penalty_strength = 0;
  uint32_t msa_inpainting_boundary_margin = 0;
};

struct ZtnrMsaFixedRegisters {
  uint32_t msa_tile_stride_level = 0;
  uint32_t msa_use_single_trans_align = 0;
  uint32_t msa_max_iter_number_level = 0;
  uint32_t msa_search_radius_level = 0;
  uint32_t msa_valid_gradient_ratio = 0;
  uint32_t msa_max_motion_radius = 0;
  uint32_t msa_motion_sigmoid_slope_sign = 0;
  uint32_t msa_motion_sigmoid_slope_numer = 0;
};

// The translation serves all revisions of the chip. Their defaults differ in the largest motion.
Status TranslateZtnrB0(const TuningBlock& block, const ZtnrAlignFrameInputs& inputs, ZtnrMsaRegisters* out);
Status GetDefaultZtnrB0(ZtnrMsaRegisters* out, ZtnrMsaFixedRegisters* fixed);
Status GetDefaultZtnrPro(ZtnrMsaRegisters* out, ZtnrMsaFixedRegisters* fixed);

// As they are here until there is tuning.
struct ZtnrMvlpfValues {
  bool enable_mvlpf = true;
  uint32_t mvlpf_strength = 1;                             // 0 to 16
  std::array<uint32_t, 3> mvlpf_diff_thresholds{1, 2, 3};  // 0 to 63
  bool mvlpf_larger_filter_size = false;
};

// For the low-pass filter of the align block. Strength and thresholds of a filter that is off stay as they are.
Status TranslateZtnr(const TuningBlock& block, ZtnrMvlpfValues* out);

struct ZtnrIlkFrameInputs {
  Size gp_input_resolution;
  Size tnr_merge_input_resolution;
};

// Named as the aligner's properties. Nothing but tests reads enable_ilk60_align.
struct ZtnrIlkValues {
  bool enable_ilk60_align = false;
  float zero_motion_sensitivity = 0;
  float global_regularization_strength = 0;
  int32_t ztnr_reference_location_y_max_threshold = 0;
};

// For the aligner ILK; these reach no register.
Status TranslateZtnr(const TuningBlock& block, const ZtnrIlkFrameInputs& inputs, ZtnrIlkValues* out);

// What must be known to allocate a frame's buffers.
struct ZtnrAllocationConfig {
  bool align_bypass = false;
  bool noise_map_bypass = false;
  int32_t noise_map_target_level = 0;
};

// Size and crop are the pre-scaler's. While one is all zero, it counts as not scaling.
StatusOr<ZtnrAllocationConfig> GetZtnrAllocationConfig(const TuningBlock& block, const Size& output_size,
                                                       const Rect& crop);

}  // namespace rezaz
