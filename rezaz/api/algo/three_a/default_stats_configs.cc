/*
 * Derives the default measuring grids and histogram regions from nothing but the image size.
 */
#include "rezaz/api/algo/three_a/default_stats_configs.h"

#include <cstdint>

namespace rezaz {
namespace {

constexpr Size kGridCells = {64, 48};
constexpr int16_t kAeDarkThreshold = 1024;
constexpr int16_t kAwbDarkThreshold = 2048;
constexpr int16_t kSaturationThreshold = 30000;

rezaz_api::AeStatsGridBlockConfig MakeGrid(Size image_size, int16_t dark_threshold) {
  // Cell sizes are divided first and then rounded down to even numbers: a width of 4080 gives 63,
  // then 62, so the grid covers 3968 columns and leaves the last 112 unmeasured. Cells have a size
  // only from 128 x 96 pixels upwards.
  return {.image_width = image_size.width,
          .image_height = image_size.height,
          .grid_width = kGridCells.width,
          .grid_height = kGridCells.height,
          .cell_width = image_size.width / kGridCells.width & ~1,
          .cell_height = image_size.height / kGridCells.height & ~1,
          .dark_threshold = dark_threshold,
          .saturation_threshold = kSaturationThreshold};
}

}  // namespace

AeStatsConfig BuildDefaultAeStatsConfig(Size image_size) {
  AeStatsConfig config;
  config.grid = config.pre_lsc_grid = MakeGrid(image_size, kAeDarkThreshold);
  // Each histogram gets the same region.
  config.histograms.fill(rezaz_api::GridStatsRegionConfig{
      .crop = RegionOfInterest(image_size, Rect(0, 0, image_size.width, image_size.height))});
  return config;
}

AwbStatsConfig BuildDefaultAwbStatsConfig(Size image_size) { return {.grid = MakeGrid(image_size, kAwbDarkThreshold)}; }

}  // namespace rezaz
