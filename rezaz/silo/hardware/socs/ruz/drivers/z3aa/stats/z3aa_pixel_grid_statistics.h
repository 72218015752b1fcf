// The exposure grid and the white-balance or lens-shading grid of one frame, decoded from the hardware's window at each
// read. The Bayer pipeline validates an object when its interrupt arrives and then signals it. A region that an invalid
// header puts outside the window reads as zeros.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

namespace rezaz {

class AwbStatsConfigValue;
class LscStatsConfigValue;
struct Z3aaStatsLayout;

class Z3aaAeStatistics final : public rezaz_api::CommonPixelGridStatistics {
 public:
  // InvalidArgument for more than 3072 regions or a window that is too short.
  static StatusOr<std::shared_ptr<Z3aaAeStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions);
  Z3aaAeStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions);

  // InvalidArgument unless the hardware wrote a possible grid of as many regions as were asked for.
  Status Validate() const;

  rezaz_api::RggbRegionStatsV1 GetRggbRegionStatsV1(size_t region) const override;
  rezaz_api::AeStatsMetadata GetAeStatsMetadata() const override;
  int GetDataBitDepth() const override { return 16; }
  rezaz_api::StatsBuffer GetAeStatsBuffer() const override;

 private:
  const std::shared_ptr<Z3aaDmaBuffer> window_;
  const Z3aaStatsLayout& layout_;
};

class Z3aaAwbLscStatistics final : public rezaz_api::CommonPixelGridStatistics {
 public:
  // As for the exposure grid.
  static StatusOr<std::shared_ptr<Z3aaAwbLscStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                size_t num_regions);
  Z3aaAwbLscStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions);

  // A Pro header lacks the start and the thresholds, so the pipeline tells what it programmed.
  void SetConfiguration(const AwbStatsConfigValue& config);
  void SetConfiguration(const LscStatsConfigValue& config);

  Status Validate() const;
  // Logs a warning when the grid reaches beyond the image.
  void CheckCoverage(Size bayer_size) const;

  rezaz_api::RggbRegionStatsV2 GetRggbRegionStatsV2(size_t region) const override;
  void ReadRggbRegionStatsV2(size_t first, std::span<rezaz_api::RggbRegionStatsV2> regions) const override;
  bool HasV2ExtendedData() const override;
  rezaz_api::RggbRegionStatsV2Extended GetRggbRegionStatsV2Extended(size_t region) const override;
  rezaz_api::AwbLscStatsMetadata GetAwbLscStatsMetadata() const override;
  int GetDataBitDepth() const override { return 16; }
  rezaz_api::StatsBuffer GetAwbLscStatsBuffer() const override;

 private:
  struct Programmed {
    uint16_t start_x = 0;
    uint16_t start_y = 0;
    int16_t saturation_threshold = 0;
    int16_t dark_threshold = 0;
  };

  const uint8_t* FindCell(size_t region) const;

  const std::shared_ptr<Z3aaDmaBuffer> window_;
  const Z3aaStatsLayout& layout_;
  Programmed programmed_;
};

}  // namespace rezaz
