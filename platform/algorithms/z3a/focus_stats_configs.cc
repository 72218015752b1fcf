#include "platform/algorithms/z3a/focus_stats_configs.h"

#include <algorithm>

#include "rezaz/api/util/saturating_cast.h"

namespace rezaz::z3a {
namespace {

// Band-passes for fine and for coarse detail.
constexpr std::array<float, 5> kHighBand = {0.3338F, 0, -0.3338F, -1.4199F, 0.7069F};
constexpr std::array<float, 5> kMidBand = {0.0923F, 0, -0.0923F, -1.7881F, 0.8154F};

void PlaceAxis(float centre, int32_t image_size, int32_t cell_count, int32_t& cell_size, int32_t& start) {
  cell_size = std::min(cell_size, image_size / cell_count & ~1);
  const int32_t length = cell_size * cell_count;
  start = std::max(0, std::min(SaturatingCast<int32_t>(centre - length / 2), image_size - length)) & ~1;
}

rezaz_api::PdafRoi MakeMiddleWindow(Size third) {
  return {.grid_width = 1,
          .grid_height = 1,
          .cell_width = third.width,
          .cell_height = third.height,
          .start_x = third.width,
          .start_y = third.height};
}

}  // namespace

CdafStatsConfigV1 MakeDefaultCdafConfig() {
  CdafStatsConfigV1 config = {.cdaf_flags = {.hori_high_iir_enable = true, .hori_mid_iir_enable = true},
                              .cdaf_filter_config = {.hori_high = {kHighBand, kHighBand},
                                                     .hori_mid = {kMidBand, kMidBand},
                                                     .vert_high = {kHighBand, kHighBand},
                                                     .vert_mid = {kMidBand, kMidBand}},
                              .grid_width = 16,
                              .grid_height = 12,
                              .cell_width = 40,
                              .cell_height = 40,
                              .start_x = 1696,
                              .start_y = 1272,
                              .windows = {RectF(0, 0, 0.1F, 0.1F)}};
  for (uint16_t level = 16; uint16_t& entry : config.gamma_table) entry = level += 16;
  return config;
}

CdafStatsConfigV1 MakeCdafConfigAround(PointF centre, Size image_size) {
  CdafStatsConfigV1 config = MakeDefaultCdafConfig();
  PlaceAxis(centre.x, image_size.width, config.grid_width, config.cell_width, config.start_x);
  PlaceAxis(centre.y, image_size.height, config.grid_height, config.cell_height, config.start_y);
  return config;
}

rezaz_api::PdafStatsConfig MakeDefaultPdafConfig(Size image_size) {
  constexpr double kThird = 0.33;
  const rezaz_api::PdafRoi grid = {.grid_width = 2,
                                   .grid_height = 2,
                                   .cell_width = 10,
                                   .cell_height = 10,
                                   .start_x = 20,
                                   .start_y = 20,
                                   .sub_grids = {{16, 12}}};
  rezaz_api::PdafRoi window = MakeMiddleWindow(
      {static_cast<int32_t>(kThird * image_size.width), static_cast<int32_t>(kThird * image_size.height)});
  window.sub_grids = {{1, 1}};
  return {.rois = {grid, window}, .setting = {.disparity_range_base = -6, .disparity_range_extent = 12}};
}

rezaz_api::PdafRoi MakePhaseWindowAround(PointF centre, Size image_size) {
  constexpr double kShare = 0.4;
  rezaz_api::PdafRoi window = MakeMiddleWindow(
      {static_cast<int32_t>(kShare * image_size.width), static_cast<int32_t>(kShare * image_size.height)});
  PlaceAxis(centre.x, image_size.width, 1, window.cell_width, window.start_x);
  PlaceAxis(centre.y, image_size.height, 1, window.cell_height, window.start_y);
  return window;
}

rezaz_api::PdafStatsConfig MakeDefaultPdafWindowConfig() { return {.rois = {MakeMiddleWindow({1344, 1008})}}; }

}  // namespace rezaz::z3a
