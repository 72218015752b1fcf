// "DpcTuning": finds and replaces hot, cold and speckled pixels, in the raw pre-processor (its block BPC) and in the
// statistics engine.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/camera2_api.pb.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

class DpcConfigValue;

struct DpcInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;
  int32_t sensor_bit_depth = 0;  // for the data dump only
  float digital_gain = 1;        // for the data dump only
  int32_t bayer_width = 0;
  int32_t bayer_height = 0;
  // OFF switches the block off without a look at the tuning; the thresholds stay as they are.
  zeruzeve::Camera2Api::Camera2Mode hot_pixel_mode = zeruzeve::Camera2Api::CAMERA2_MODE_HIGH_QUALITY;
};

// An array is a curve of five points, packed into registers whose names end with the number of their first point.
struct IppBpcRegisters {
  uint32_t dspcltop_bypass = 0;
  uint32_t dspcltop_exposure_order = 0;
  uint32_t dspcltop_local_contrast_luma = 0;
  uint32_t dspcltop_contrast_thresh_long = 0;
  uint32_t dspcltop_max_mask_level = 0;
  uint32_t dspcltop_radial_compensation = 0;
  uint32_t dspcltop_radial_compensation_1 = 0;
  uint32_t dspcltop_memory_speckles_corr_1 = 0;
  uint32_t dspcltop_memory_speckles_corr_2 = 0;
  std::array<uint32_t, 3> dspcltop_pdmainthresh{};
  std::array<uint32_t, 2> dspcltop_direffectivethresh{};
  std::array<uint32_t, 3> dspcltop_mainomnistdthresh{};
  std::array<uint32_t, 3> dspcltop_mainomnidynamicthresh{};
  std::array<uint32_t, 2> dspcltop_mainomnitolvatscalegreen{};
  std::array<uint32_t, 2> dspcltop_mainomnitolvarscalerb{};
  std::array<uint32_t, 3> dspcltop_mainbasethresh{};
  uint32_t dspcltop_misc_mode_en = 0;
};

struct IppBpcFixedRegisters {
  uint32_t dspcltop_burnt_params0 = 0;
  uint32_t dspcltop_burnt_params1 = 0;
  uint32_t dspcltop_lcn_param0 = 0;
  uint32_t dspcltop_lcn_param1 = 0;
  uint32_t dspcltop_lcn_param2 = 0;
  uint32_t dspcltop_mismatch_en = 0;
  uint32_t dspcltop_mismatch_detector_1 = 0;
  uint32_t dspcltop_show_dyn_speckles_en = 0;
  uint32_t dspcltop_show_memory_speckles_en = 0;
  uint32_t dspcltop_static_correction_en = 0;
  uint32_t dspcltop_dynamic_correction_en = 0;
  uint32_t dspcltop_is_wdr = 0;
  uint32_t dspcltop_wdr_params = 0;
  uint32_t dspcltop_wdr_params_1 = 0;
  uint32_t dspcltop_wdr_params_2 = 0;
  uint32_t wdr_params_gap = 0;  // never written
  uint32_t dspcltop_wdr_params_4 = 0;
  uint32_t dspcltop_luma_const = 0;
  uint32_t dspcltop_update_mask_en = 0;
  uint32_t dspcltop_orientation_2 = 0;
  uint32_t dspcltop_radial_compensation_2 = 0;
  uint32_t dspcltop_memory_speckles_corr = 0;
  uint32_t memory_speckles_gap = 0;  // never written
  uint32_t dspcltop_mismatch_reductionfact = 0;
  uint32_t dspcltop_predspcl = 0;
  uint32_t dspcltop_reducepdthresh = 0;
  uint32_t dspcltop_dirmaxnummasked = 0;
  uint32_t dspcltop_usemedianforstd = 0;
  uint32_t dspcltop_dynamiclvllimithot = 0;
  uint32_t dspcltop_bstdtoavgth = 0;
  uint32_t dspcltop_mainnberrfact = 0;
  uint32_t dspcltop_mainmemmindirscore = 0;
  uint32_t dspcltop_directmaindirthresh = 0;
  uint32_t dspcltop_mainomnitoltheshgreen00 = 0;
  uint32_t dspcltop_mainomnitoltheshgreen02 = 0;
  uint32_t dspcltop_mainomnitoltheshgreen04 = 0;
  uint32_t dspcltop_mainomnitolthreshrb00 = 0;
  uint32_t dspcltop_mainomnitolthreshrb02 = 0;
  uint32_t dspcltop_mainomnitolthreshrb04 = 0;
};

Status TranslateDpc(const TuningBlock& block, const DpcInputs& inputs, IppBpcRegisters* out);
Status GetDefaultDpc(IppBpcRegisters* out, IppBpcFixedRegisters* fixed);

// Sets the enable, the Bayer type and the six fields of the detector.
Status TranslateDpc(const TuningBlock& block, const DpcInputs& inputs, DpcConfigValue* out);

}  // namespace rezaz
