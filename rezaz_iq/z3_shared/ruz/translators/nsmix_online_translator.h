// "NsmixTuning": the image pipe's mix of sharpening and added noise.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

// The sizes default to 0, so an initializer that names only the other members passes a sensor of 0
// by 0, not some usual size.
struct NsmixFrameInputs {
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;
  uint16_t sensor_width = 0;
  uint16_t sensor_height = 0;
  bool apply_tuning = true;
};

// The record that TranslateNsmixB0 takes as its output. Each member is made of whole 32-bit words
// with a zero initializer, so a fresh record is all zeros and has no padding. RecordWords would
// read it by position, so adding or moving a member shifts the words after it.
struct NsmixRegisters {
  uint32_t nsmix_bypass = 0;
  uint32_t nsmix_low_power_en = 0;
  uint32_t nsmix_sensor = 0;
  uint32_t nsmix_medge_thresh_low = 0;
  uint32_t nsmix_medge_thresh_high = 0;
  uint32_t nsmix_fedge_thresh_low = 0;
  uint32_t nsmix_fedge_thresh_high = 0;
  uint32_t nsmix_mtxtr_thresh_low = 0;
  uint32_t nsmix_mtxtr_thresh_high = 0;
  uint32_t nsmix_ftxtr_thresh_low = 0;
  uint32_t nsmix_ftxtr_thresh_high = 0;
  uint32_t nsmix_medge_power = 0;
  uint32_t nsmix_fedge_power = 0;
  uint32_t nsmix_mtxtr_power = 0;
  uint32_t nsmix_ftxtr_power = 0;
  uint32_t nsmix_grass_txtr_lc_power = 0;
  uint32_t nsmix_fine_noise_power = 0;
  uint32_t nsmix_fine_noise_limit = 0;
  uint32_t nsmix_wide_noise_power = 0;
  uint32_t nsmix_wide_wide_noise_power = 0;
  uint32_t nsmix_sharp_mag_thresh = 0;
  uint32_t nsmix_noise_mag_min = 0;
  uint32_t nsmix_sharp_and_noise_mag_slope_antihalo = 0;
  uint32_t nsmix_edge_antihalo = 0;
  uint32_t nsmix_radial_sharp = 0;
  uint32_t nsmix_radial_noise = 0;
  uint32_t nsmix_gf_sharp_thresh_low = 0;
  uint32_t nsmix_gf_sharp_thresh_high = 0;
  uint32_t nsmix_gf_sharp_power = 0;
  uint32_t nsmix_limit_parameters = 0;
  uint32_t nsmix_limit_parameters_1 = 0;
  uint32_t nsmix_edge_limit = 0;
  uint32_t nsmix_txtr_limit = 0;
  uint32_t nsmix_fine_noise_shape = 0;
  uint32_t nsmix_wide_noise_shape = 0;
  uint32_t nsmix_wide_wide_noise_shape = 0;
  uint32_t nsmix_sharp_hf_detector = 0;
  uint32_t nsmix_sharp_and_noise_hf_detector = 0;
  // Two points share a word. These are only the heights of the curve; their x positions are in
  // NsmixConfigRegisters, so the two tables have to be changed together.
  std::array<uint32_t, 16> nsmix_noise_gain_lut_y_pnts_tbl{};  // packed: 32 points
};

// The words that TranslateNsmixB0 has no parameter for: of the two functions below, only
// GetDefaultNsmixB0 takes this record.
struct NsmixConfigRegisters {
  uint32_t nsmix_sharp_config = 0;
  uint32_t nsmix_sharp_config_1_noise_config = 0;
  uint32_t nsmix_chroma_edge_detect_fsharp_rgb_power = 0;
  uint32_t nsmix_wmf_edge_limit_1 = 0;
  uint32_t nsmix_wmf_edge_limit_2 = 0;
  uint32_t nsmix_wmf_txtr_limit_1 = 0;
  uint32_t nsmix_wmf_txtr_limit_2 = 0;
  uint32_t nsmix_wluma_pedestal = 0;
  uint32_t nsmix_noise_hf_detector = 0;
  uint32_t nsmix_noise_mag_thresh = 0;
  uint32_t nsmix_sat = 0;
  uint32_t nsmix_start_crop = 0;
  uint32_t nsmix_step = 0;
  uint32_t nsmix_radial_sharp_and_noise = 0;
  uint32_t nsmix_edge_local_limit = 0;
  uint32_t nsmix_sharp_drc_gf_config = 0;
  uint32_t nsmix_drc_gain_powercurve = 0;
  uint32_t nsmix_gf_sharp_limit = 0;
  uint32_t nsmix_gf_sharp_limit_interp = 0;
  uint32_t nsmix_strip = 0;
  // The last of the 32 places is a difference, not a position: if the 31st point were 960 and the
  // step 64, the 32nd point would lie at 1024.
  std::array<uint32_t, 16> nsmix_noise_gain_lut_x_pnts_tbl{};  // packed: 31 points and the step to the last
  uint32_t nsmix_noise_gain_delta_sign = 0;
};

// The frame inputs come with the tuning because the block alone does not tell the sensor's type or
// size.
Status TranslateNsmixB0(const TuningBlock& block, const NsmixFrameInputs& inputs, NsmixRegisters* out);
Status GetDefaultNsmixB0(NsmixRegisters* out, NsmixConfigRegisters* config);

}  // namespace rezaz
