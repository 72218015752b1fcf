// What the 3A algorithms ask the statistics engine to measure.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include <absl/container/inlined_vector.h>

#include "rezaz/api/math/geometry.h"

namespace rezaz_api {

// A grid of cells with sums per colour channel, for exposure or white balance.
struct AeStatsGridBlockConfig {
  int32_t image_width = 0;   // statistics input, pixels
  int32_t image_height = 0;  // statistics input, pixels
  int32_t grid_width = 0;    // at most 64 x 48
  int32_t grid_height = 0;   // at most 64 x 48
  int32_t cell_width = 0;    // pixels, or 1/2^fractional_cell_bits pixels
  int32_t cell_height = 0;   // pixels, or 1/2^fractional_cell_bits pixels
  int32_t start_x = 0;
  int32_t start_y = 0;
  int16_t dark_threshold = 0;
  int16_t saturation_threshold = 0;
  uint16_t max_value = 0xFFFF;
  std::array<float, 4> luma_coefficients{};  // r, gr, gb, b
  uint32_t fractional_cell_bits = 0;
};

// One RGBY histogram.
struct GridStatsRegionConfig {
  rezaz::RegionOfInterest crop;
  int16_t num_bins_log2 = 8;  // at most 9
  uint8_t range_bits = 0;
  uint16_t range_match = 0;
  std::array<float, 3> luma_coefficients{0.5F, 0.5F, 0.5F};  // r, g, b
  uint16_t luma_offset = 0;
  int16_t luma_normalization = 8;  // shift, at most 8
  std::optional<std::vector<float>> bin_edges;
};

struct FlickerStatisticsConfig {
  bool enabled = true;
};

struct MotionMeteringConfig {
  int32_t roi_start_x = 0;
  int32_t roi_start_y = 0;
  int16_t grid_width = 0;
  int16_t grid_height = 0;
  int8_t downsample_ratio = 0;
  std::array<float, 4> luma_coefficients{};  // r, gr, gb, b
  std::vector<float> filter_coefficients;
};

struct LightnessBilateralGridStatsConfig {
  float dcp_weight = 0;
  float luma_weight = 0;
  float gray_weight = 0;
  float coeff_r = 0;
  float coeff_g = 0;
  float coeff_b = 0;
  int32_t grid_depth = 0;
};

}  // namespace rezaz_api

namespace rezaz {

// What is absent is not measured, so the default switches everything off.
struct AeStatsConfig {
  std::optional<rezaz_api::AeStatsGridBlockConfig> grid;  // after lens shading
  std::optional<rezaz_api::AeStatsGridBlockConfig> pre_lsc_grid;
  std::optional<rezaz_api::AeStatsGridBlockConfig> unclipped_grid;
  std::optional<rezaz_api::FlickerStatisticsConfig> flicker;
  std::optional<rezaz_api::MotionMeteringConfig> motion_metering;
  std::array<std::optional<rezaz_api::GridStatsRegionConfig>, 3> histograms;
};

// The default switches the statistics off.
struct AwbStatsConfig {
  std::optional<rezaz_api::AeStatsGridBlockConfig> grid;
  absl::InlinedVector<rezaz_api::AeStatsGridBlockConfig, 2> windows;
};

// The filters and regions with which contrast is measured for focusing.
struct CdafStatsConfigV1 {
  struct IirFilter {
    std::array<float, 5> stage_1{};  // 3 forward, 2 backward coefficients
    std::array<float, 5> stage_2{};  // 3 forward, 2 backward coefficients
    uint8_t input_shift = 0;
    uint32_t coring_threshold = 0;
  };

  struct Flags {
    bool gamma_enable = false;
    uint8_t vert_lp_subsample_factor = 0;
    bool hori_lp_high_enable = false;
    bool hori_lp_mid_enable = false;
    bool hori_high_fir_enable = false;
    bool hori_mid_fir_enable = false;
    bool hori_high_iir_enable = false;
    bool hori_mid_iir_enable = false;
    bool vert_lp_enable = false;
    bool vert_lp_high_enable = false;
    bool vert_lp_mid_enable = false;
    uint8_t hori_lp_subsample_factor = 0;
    uint8_t saturation_position = 0;
  } cdaf_flags;

  struct FilterConfig {
    std::array<float, 17> hori_high_fir{};
    std::array<float, 17> hori_mid_fir{};
    IirFilter hori_high;
    IirFilter hori_mid;
    IirFilter vert_high;
    IirFilter vert_mid;
    std::array<uint8_t, 7> hori_lp{};
  } cdaf_filter_config;
  std::array<float, 4> luma_coefficients{0.2126F, 0.3576F, 0.3576F, 0.0722F};  // r, gr, gb, b; sum 1
  std::array<uint16_t, 81> gamma_table{};
  float saturation_threshold = 1;  // fraction of full scale
  float luma_digital_gain = 1;
  int32_t active_start_x = 0;
  int32_t active_start_y = 0;
  int32_t grid_width = 0;
  int32_t grid_height = 0;
  int32_t cell_width = 0;
  int32_t cell_height = 0;
  int32_t start_x = 0;
  int32_t start_y = 0;
  std::vector<RectF> windows;  // at most 8, fractions of the image
};

}  // namespace rezaz
