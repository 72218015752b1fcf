#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"

#include <algorithm>
#include <cstdlib>

#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using GridConfig = rezaz_api::AeStatsGridBlockConfig;
using Quad = std::array<uint32_t, 4>;  // r, gr, gb, b

enum Level { kNormal, kDark, kSaturated, kNumLevels };

struct LevelSums {
  Quad sum{};
  std::array<uint16_t, 4> count{};
};

// At even coordinates; beyond the picture, the nearest.
Quad QuadAt(const BayerImage& image, int x, int y) {
  x = std::min(x, image.size.width - 2);
  y = std::min(y, image.size.height - 2);
  return {image.At(x, y), image.At(x + 1, y), image.At(x, y + 1), image.At(x + 1, y + 1)};
}

int Luma(const Quad& quad) { return (quad[0] + quad[1] + quad[2] + quad[3]) / 4; }

int LumaStep(const BayerImage& image, int x, int y, int dx, int dy) {
  return std::abs(Luma(QuadAt(image, x + dx, y + dy)) - Luma(QuadAt(image, x, y)));
}

Level Classify(int lowest, int highest, const GridConfig& grid) {
  return highest > grid.saturation_threshold ? kSaturated : lowest < grid.dark_threshold ? kDark : kNormal;
}

// Calls visit(x, y) for each 2 x 2 pixels of a cell.
void ForEachQuad(const StatsGrid& grid, int column, int row, auto visit) {
  for (int y = 0; y < grid.cell_height; y += 2) {
    for (int x = 0; x < grid.cell_width; x += 2)
      visit(grid.start_x + column * grid.cell_width + x, grid.start_y + row * grid.cell_height + y);
  }
}

std::array<uint16_t, 2> Pair(int first, int second) {
  return {static_cast<uint16_t>(first), static_cast<uint16_t>(second)};
}

StatsGrid InWholePixels(const GridConfig& grid) {
  return {grid.grid_width,
          grid.grid_height,
          grid.cell_width >> grid.fractional_cell_bits,
          grid.cell_height >> grid.fractional_cell_bits,
          grid.start_x,
          grid.start_y};
}

StatsMemory MakeGridMemory(size_t size, const StatsGrid& grid) {
  StatsMemory memory(size);
  memory.Store(GetZ3aaStatsLayout().grid_size, Pair(grid.grid_width, grid.grid_height));
  memory.Store(GetZ3aaStatsLayout().cell_size, Pair(grid.cell_width, grid.cell_height));
  return memory;
}

template <typename T>
std::shared_ptr<T> Signalled(StatusOr<std::shared_ptr<T>> stats) {
  (*stats)->GetFence()->Signal(OkStatus());
  return *std::move(stats);
}

void StoreAeCell(const StatsMemory& memory, size_t cell, const std::array<LevelSums, kNumLevels>& sums) {
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  for (size_t k = 0; k < layout.ae_sum.size(); ++k) {
    memory.Store(cell + layout.ae_sum[k], sums[kNormal].sum[k]);
    memory.Store(cell + layout.ae_pixel_count[k], sums[kNormal].count[k]);
    memory.Store(cell + layout.ae_dark_count[k], sums[kDark].count[k]);
    memory.Store(cell + layout.ae_saturated_count[k], sums[kSaturated].count[k]);
  }
  if (!layout.is_pro()) return;
  memory.Store(cell + pro_ae_cell::kDarkSums, sums[kDark].sum);
  memory.Store(cell + pro_ae_cell::kSaturatedSums, sums[kSaturated].sum);
}

MeasuredExposure::Grid MeasureAeGrid(const BayerImage& image, const GridConfig& config) {
  StatsGrid grid = InWholePixels(config);
  AdjustAeStatsGrid(grid, 0, image.size.width, image.size.height);
  const StatsMemory memory = MakeGridMemory(GetZ3aaConstants().ae_stats_size, grid);
  for (int row = 0; row < grid.grid_height; ++row) {
    for (int column = 0; column < grid.grid_width; ++column) {
      std::array<LevelSums, kNumLevels> sums;
      ForEachQuad(grid, column, row, [&](int x, int y) {
        for (size_t k = 0; const uint32_t value : QuadAt(image, x, y)) {
          LevelSums& level = sums[Classify(value, value, config)];
          level.sum[k] += value;
          ++level.count[k++];
        }
      });
      StoreAeCell(memory, GetZ3aaStatsLayout().ae_cells.Offset(column, row), sums);
    }
  }
  return {config, memory, Signalled(Z3aaAeStatistics::Create(memory.window(), grid.grid_width * grid.grid_height))};
}

void MeasureAwbCell(const BayerImage& image, const GridConfig& config, const StatsGrid& grid, int column, int row,
                    const StatsMemory& memory) {
  std::array<Quad, kNumLevels> sums{};
  std::array<uint16_t, kNumLevels> counts{};
  std::array<uint32_t, 2> diff_sums{};
  ForEachQuad(grid, column, row, [&](int x, int y) {
    const Quad quad = QuadAt(image, x, y);
    const auto [lowest, highest] = std::ranges::minmax(quad);
    const Level level = Classify(lowest, highest, config);
    for (size_t k = 0; k < quad.size(); ++k) sums[level][k] += quad[k];
    ++counts[level];
    diff_sums[0] += LumaStep(image, x, y, 0, 2);
    diff_sums[1] += LumaStep(image, x, y, 2, 0);
  });

  const size_t cell = GetZ3aaStatsLayout().awb_cells.Offset(column, row);
  memory.Store(cell, sums[kNormal]);
  if (!GetZ3aaStatsLayout().is_pro()) {
    memory.Store(cell + sizeof(Quad), std::array<uint32_t, 3>{counts[kNormal], counts[kSaturated], counts[kDark]});
    return;
  }
  memory.Store(cell + pro_awb_cell::kDarkSums, sums[kDark]);
  memory.Store(cell + pro_awb_cell::kSaturatedSums, sums[kSaturated]);
  memory.Store(cell + pro_awb_cell::kPixelCount, counts[kNormal]);
  memory.Store(cell + pro_awb_cell::kDarkCount, counts[kDark]);
  memory.Store(cell + pro_awb_cell::kSaturatedCount, counts[kSaturated]);
  memory.Store(cell + pro_awb_cell::kDiffSums, diff_sums);
}

MeasuredExposure::Grid MeasureAwbGrid(const BayerImage& image, GridConfig config) {
  config.image_width = image.size.width;
  config.image_height = image.size.height;
  StatsGrid grid = InWholePixels(config);
  AdjustAwbStatsGrid(grid, image.size.width, image.size.height);
  const StatsMemory memory = MakeGridMemory(GetZ3aaConstants().awb_lsc_stats_size, grid);
  if (!GetZ3aaStatsLayout().is_pro()) {
    memory.Store(b0_awb_header::kStartX, Pair(grid.start_x, grid.start_y));
    memory.Store(b0_awb_header::kDarkThreshold, Pair(config.dark_threshold, config.saturation_threshold));
  }
  for (int row = 0; row < grid.grid_height; ++row) {
    for (int column = 0; column < grid.grid_width; ++column) MeasureAwbCell(image, config, grid, column, row, memory);
  }

  AwbStatsConfigValue registers;
  registers.SetSwAwbStatsParamRoiStartX(grid.start_x);
  registers.SetSwAwbStatsParamRoiStartY(grid.start_y);
  registers.SetSwAwbStatsParamSaturationThreshold(config.saturation_threshold);
  registers.SetSwAwbStatsParamDarkThreshold(config.dark_threshold);
  const auto stats = Signalled(Z3aaAwbLscStatistics::Create(memory.window(), grid.grid_width * grid.grid_height));
  stats->SetConfiguration(registers);
  return {config, memory, stats};
}

std::shared_ptr<Z3aaRgbyHistogram> MeasureHistogram(const BayerImage& image,
                                                    const rezaz_api::GridStatsRegionConfig& config) {
  const int bins = 1 << config.num_bins_log2;
  const Rect crop =
      config.crop.crop_rect().width() > 0 ? config.crop.crop_rect() : Rect(0, 0, image.size.width, image.size.height);
  std::array<std::array<uint32_t, kHistogramBins.max_columns>, kHistogramBins.max_rows> counts{};
  const StatsGrid whole = {1, 1, crop.width(), crop.height(), crop.left() & ~1, crop.top() & ~1};
  ForEachQuad(whole, 0, 0, [&](int x, int y) {
    const Quad quad = QuadAt(image, x, y);
    for (size_t channel = 0;
         const uint32_t value : {quad[0], (quad[1] + quad[2]) / 2, quad[3], static_cast<uint32_t>(Luma(quad))}) {
      ++counts[channel++].at(value * bins / (BayerImage::kFullScale + 1));
    }
  });
  const StatsMemory memory(kHistogramBins.End());
  memory.Store(kHistogramBins.origin, counts);
  return Signalled(Z3aaRgbyHistogram::Create(memory.window(), bins, 32));
}

std::shared_ptr<Z3aaFlickerStatistics> MeasureFlicker(const BayerImage& image) {
  const StatsMemory memory(GetZ3aaConstants().flicker_stats_size);
  for (int y = 0; y < image.size.height; y += 2) {
    uint32_t sum = 0;
    for (int x = 0; x < image.size.width; x += 2) sum += Luma(QuadAt(image, x, y));
    memory.Store(kFlickerValuesOffset + y / 2 * sizeof(sum), sum);
  }
  return Signalled(Z3aaFlickerStatistics::Create(memory.window(), image.size.height / 2));
}

}  // namespace

BayerImage BayerImage::FromScene(Size size, const std::function<Rgb(int x, int y)>& scene) {
  CHECK(size.width % 2 == 0 && size.height % 2 == 0);
  const auto quantize = [](float value) {
    return static_cast<uint16_t>(std::clamp<float>(value + 0.5f, 0, kFullScale));
  };
  BayerImage image = {size, std::vector<uint16_t>(size.area())};
  for (int y = 0; y < size.height; y += 2) {
    for (int x = 0; x < size.width; x += 2) {
      const auto [red, green, blue] = scene(x, y);
      uint16_t* quad = &image.pixels[y * size.width + x];
      quad[0] = quantize(red);
      quad[1] = quad[size.width] = quantize(green);
      quad[size.width + 1] = quantize(blue);
    }
  }
  return image;
}

BayerImage BayerImage::Uniform(Size size, Rgb color) {
  return FromScene(size, [&](int, int) { return color; });
}

StatsMemory::StatsMemory(size_t size) {
  auto buffer =
      std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), size, BufferCompression::kNone, GetSoftwareFenceFactory());
  bytes_ = {buffer->data(), size};
  window_ = std::make_shared<Z3aaDmaBuffer>(std::move(buffer), /*device_address=*/0, size, /*offset_in_bytes=*/0);
}

GridConfig GridOver(Size image_size, Size cells) {
  const Size cell = {image_size.width / cells.width & ~1, image_size.height / cells.height & ~1};
  return {.image_width = image_size.width,
          .image_height = image_size.height,
          .grid_width = cells.width,
          .grid_height = cells.height,
          .cell_width = cell.width,
          .cell_height = cell.height,
          .start_x = (image_size.width - cells.width * cell.width) / 2 & ~1,
          .start_y = (image_size.height - cells.height * cell.height) / 2 & ~1,
          .dark_threshold = 1024,
          .saturation_threshold = 30000};
}

std::shared_ptr<MeasuredExposure> MeasureExposure(const BayerImage& image, const AeStatsConfig& ae,
                                                  const std::optional<GridConfig>& awb) {
  auto exposure = std::make_shared<MeasuredExposure>();
  if (ae.grid) exposure->ae = MeasureAeGrid(image, *ae.grid);
  if (ae.pre_lsc_grid && GetZ3aaStatsLayout().is_pro()) exposure->pre_lsc_ae = MeasureAeGrid(image, *ae.pre_lsc_grid);
  if (awb) exposure->awb = MeasureAwbGrid(image, *awb);
  for (int i = 0; i < kZ3aaNumHistograms; ++i) {
    if (!ae.histograms[i]) continue;
    exposure->histogram_configs[i] = *ae.histograms[i];
    exposure->histograms[i] = MeasureHistogram(image, *ae.histograms[i]);
  }
  if (ae.flicker && ae.flicker->enabled) exposure->flicker = MeasureFlicker(image);
  return exposure;
}

std::shared_ptr<Z3aaCdafRoiStatistics> MeasureContrast(const BayerImage& image, const CdafStatsConfigV1& config) {
  constexpr size_t kLumaPlane = 9;
  const Z3aaStatsLayout& layout = GetZ3aaStatsLayout();
  const size_t plane_size = layout.cdaf_cells.End() - layout.cdaf_cells.origin;
  const StatsGrid grid = {config.grid_width,  config.grid_height,  config.cell_width,
                          config.cell_height, config.start_x & ~1, config.start_y & ~1};
  const StatsMemory memory(GetZ3aaConstants().cdaf_stats_size);
  memory.Store(layout.cdaf_grid_size, Pair(grid.grid_width, grid.grid_height));
  if (!layout.is_pro()) {  // the start lies before the grid size, the cell size after it
    memory.Store(layout.cdaf_grid_size - 4, Pair(grid.start_x, grid.start_y));
    memory.Store(layout.cdaf_grid_size + 4, Pair(grid.cell_width, grid.cell_height));
  }
  for (int row = 0; row < grid.grid_height; ++row) {
    for (int column = 0; column < grid.grid_width; ++column) {
      constexpr Point kSteps[] = {{2, 0}, {8, 0}, {0, 2}, {0, 8}};
      std::array<uint64_t, std::size(kSteps)> contrast{};
      uint64_t luma = 0;
      ForEachQuad(grid, column, row, [&](int x, int y) {
        for (size_t i = 0; i < contrast.size(); ++i) contrast[i] += LumaStep(image, x, y, kSteps[i].x, kSteps[i].y);
        luma += Luma(QuadAt(image, x, y));
      });
      const size_t entry = layout.cdaf_cells.Offset(column, row);
      for (size_t i = 0; i < contrast.size(); ++i) memory.Store(entry + i * plane_size, contrast[i]);
      if (layout.is_pro()) memory.Store(entry + kLumaPlane * plane_size, luma);
    }
  }

  CdafStatsConfigValue registers;
  registers.SetSwCdafStatsRoiX(grid.start_x);
  registers.SetSwCdafStatsRoiY(grid.start_y);
  registers.SetSwCdafStatsCellWidth(grid.cell_width);
  registers.SetSwCdafStatsCellHeight(grid.cell_height);
  auto stats = Signalled(Z3aaCdafRoiStatistics::Create(memory.window(), grid.grid_width, grid.grid_height));
  stats->SetConfiguration(registers);
  return stats;
}

std::shared_ptr<Z3aaMotionMeteringStatistics> MeasureMotion(const BayerImage& image, Size grid) {
  constexpr size_t kB0GridHeight = 8;
  const StatsMemory memory(kMotionCells.End());
  if (GetZ3aaStatsLayout().is_pro()) {
    memory.Store(kProStatsLayout.grid_size, Pair(grid.width, grid.height));
  } else {
    memory.Store<uint8_t>(kB0GridHeight, grid.height);
  }
  for (int row = 0; row < grid.height; ++row) {
    for (int column = 0; column < grid.width; ++column) {
      const Quad quad =
          QuadAt(image, column * image.size.width / grid.width & ~1, row * image.size.height / grid.height & ~1);
      memory.Store<uint16_t>(kMotionCells.Offset(column, row), Luma(quad));
    }
  }
  return Signalled(Z3aaMotionMeteringStatistics::Create(memory.window(), grid.width, grid.height));
}

}  // namespace rezaz
