// The contrast of one frame, for focusing. The hardware writes a grid of cells and up to eight free windows into one
// buffer, and there is one object for each of the two.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/statistics/cdaf_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

namespace rezaz {

class CdafStatsConfigValue;

class Z3aaCdafStatistics : public rezaz_api::CdafCommonStatistics {
 public:
  // A Pro header holds only the grid size, so the pipeline tells what it programmed.
  void SetConfiguration(const CdafStatsConfigValue& config);

  rezaz_api::CdafMetaDataV1 GetCdafMetaDataV1() const override;
  rezaz_api::StatsBuffer GetCdafStatsBuffer() const override;

 protected:
  Z3aaCdafStatistics(std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions);

  const Z3aaDmaBuffer& window() const { return *window_; }

 private:
  const std::shared_ptr<Z3aaDmaBuffer> window_;
  rezaz_api::CdafMetaDataV1 programmed_;
};

class Z3aaCdafRoiStatistics final : public Z3aaCdafStatistics {
 public:
  // InvalidArgument for a grid above 16 x 12 or a short window.
  static StatusOr<std::shared_ptr<Z3aaCdafRoiStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                 int32_t grid_width, int32_t grid_height);
  Z3aaCdafRoiStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_regions);

  // InvalidArgument unless the hardware wrote a possible grid of as many regions as were asked for.
  Status Validate() const;

  rezaz_api::CdafStatsV1 GetCdafStatsV1(size_t region) const override;
};

class Z3aaCdafWindowStatistics final : public Z3aaCdafStatistics {
 public:
  // InvalidArgument for more than eight windows or a short buffer.
  static StatusOr<std::shared_ptr<Z3aaCdafWindowStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                    int32_t window_count);
  Z3aaCdafWindowStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t window_count);

  rezaz_api::CdafStatsV1 GetCdafStatsV1(size_t window_id) const override;
};

}  // namespace rezaz
