// The statistics engine in software, for tests of whatever reads statistics. It measures a small picture, writes the
// results in the hardware's layout of the current chip revision, and hands them out as the real, signalled objects.
//
//   kChipRevision = ChipRevision::kRuzProA0;
//   const auto image = BayerImage::FromScene({512, 384}, [&](int x, int y) { return Radiance(x, y) * exposure; });
//   const auto grid = GridOver(image.size);
//   frame.exposure_stats = MakeExposureSet<rezaz_api::ExposureStatistics>(MeasureExposure(image, {.grid = grid},
//   grid));
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/statistics/exposure_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_cdaf_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_grid_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_pixel_grid_statistics.h"

namespace rezaz {

// RGGB, linear, without a black level, in the 15 bits that the engine works with.
struct BayerImage {
  static constexpr int kFullScale = 32767;
  using Rgb = std::array<float, 3>;

  // The scene is asked once for each 2 x 2 pixels, with the top left one, and clipped to the full scale.
  static BayerImage FromScene(Size size, const std::function<Rgb(int x, int y)>& scene);
  static BayerImage Uniform(Size size, Rgb color);

  uint16_t At(int x, int y) const { return pixels[y * size.width + x]; }

  Size size;
  std::vector<uint16_t> pixels;
};

// Zeroed process memory in place of a device's buffer. Copies share it.
class StatsMemory {
 public:
  StatsMemory() = default;
  explicit StatsMemory(size_t size);

  const std::shared_ptr<Z3aaDmaBuffer>& window() const { return window_; }

  template <typename T>
  void Store(size_t offset, const T& value) const {
    CHECK_LE(offset + sizeof(T), bytes_.size());
    std::memcpy(bytes_.data() + offset, &value, sizeof(T));
  }

 private:
  std::shared_ptr<Z3aaDmaBuffer> window_;
  std::span<uint8_t> bytes_;
};

// A centred grid of the largest even cells that fit, with thresholds of 1024 and 30000.
rezaz_api::AeStatsGridBlockConfig GridOver(Size image_size, Size cells = {64, 48});

// The statistics of one exposure; what was not asked for is null.
class MeasuredExposure final : public rezaz_api::ExposureStatistics {
 public:
  struct Grid {
    rezaz_api::AeStatsGridBlockConfig config;
    StatsMemory memory;  // for a test to damage
    std::shared_ptr<rezaz_api::CommonPixelGridStatistics> stats;

    const rezaz_api::AeStatsGridBlockConfig* param() const { return stats != nullptr ? &config : nullptr; }
  };

  const rezaz_api::AeStatsGridBlockConfig* GetAeStatsParam() const override { return ae.param(); }
  rezaz_api::CommonPixelGridStatistics* GetAeStats() const override { return ae.stats.get(); }
  const rezaz_api::AeStatsGridBlockConfig* GetPreLscAeStatsParam() const override { return pre_lsc_ae.param(); }
  rezaz_api::CommonPixelGridStatistics* GetPreLscAeStats() const override { return pre_lsc_ae.stats.get(); }
  const rezaz_api::AeStatsGridBlockConfig* GetUnclippedAeStatsParam() const override { return nullptr; }
  rezaz_api::UnclippedPixelGridStatistics* GetUnclippedAeStats() const override { return nullptr; }
  const rezaz_api::AeStatsGridBlockConfig* GetWbStatsParam(bool force) const override {
    return force ? &awb.config : awb.param();
  }
  rezaz_api::CommonPixelGridStatistics* GetWbStats() const override { return awb.stats.get(); }
  const rezaz_api::GridStatsRegionConfig* GetRgbyHistogramParam(size_t index) const override {
    return GetRgbyHistogram(index) != nullptr ? &histogram_configs[index] : nullptr;
  }
  rezaz_api::RgbyHistogram* GetRgbyHistogram(size_t index) const override {
    return index < histograms.size() ? histograms[index].get() : nullptr;
  }
  rezaz_api::FlickerStatistics* GetFlickerStats() const override { return flicker.get(); }
  void* QueryExtension(const void*) const override { return nullptr; }
  rezaz_api::ExposureStatisticsExtension* GetExtension() const override { return nullptr; }

  Grid ae;
  Grid pre_lsc_ae;  // Pro only; the same picture
  Grid awb;
  std::array<rezaz_api::GridStatsRegionConfig, kZ3aaNumHistograms> histogram_configs;
  std::array<std::shared_ptr<Z3aaRgbyHistogram>, kZ3aaNumHistograms> histograms;
  std::shared_ptr<Z3aaFlickerStatistics> flicker;
};

// Grids are first made to fit the picture, as the driver does. The exposure grids count each pixel as dark, saturated
// or summed; the white-balance grid does so for each 2 x 2 pixels as a whole. Flicker values sum a pair of rows.
std::shared_ptr<MeasuredExposure> MeasureExposure(const BayerImage& image, const AeStatsConfig& ae,
                                                  const std::optional<rezaz_api::AeStatsGridBlockConfig>& awb);

// The differences in luma to the neighbours 2 pixels (high band) and 8 pixels (mid band) away, whatever the filters of
// the configuration, in a grid that must lie inside the picture.
std::shared_ptr<Z3aaCdafRoiStatistics> MeasureContrast(const BayerImage& image, const CdafStatsConfigV1& config);

// The luma at the corner of each cell of a grid over the whole picture.
std::shared_ptr<Z3aaMotionMeteringStatistics> MeasureMotion(const BayerImage& image, Size grid);

// Of one to three exposures, the shortest first.
template <typename Stats, typename... Exposures>
std::shared_ptr<ExposureSet<std::shared_ptr<Stats>>> MakeExposureSet(Exposures... exposures) {
  constexpr auto kMode = static_cast<rezaz_api::ExposureMode>(sizeof...(exposures) - 1);
  return std::make_shared<ExposureSet<std::shared_ptr<Stats>>>(
      ExposureSetBase<std::shared_ptr<Stats>>(kMode, {std::move(exposures)...}));
}

}  // namespace rezaz
