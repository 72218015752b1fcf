// The phase-detection sums of one frame: a full-frame grid and up to nine windows, with values for each disparity in
// every cell. On B0 the PDAF pipeline converts the cells into flat lists before it signals the object; on Pro readers
// take single values straight from the hardware's window.
//
// The first ROI of a configuration is the full frame, the others are the windows. A configuration without one, or with
// more disparities than the chip has, is fatal; a short window is InvalidArgument.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

namespace rezaz {

// The windows on B0.
class Z3aaPdafStatistics : public rezaz_api::PdafCommonStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaPdafStatistics>> CreateWindows(const rezaz_api::PdafStatsConfig& config);
  Z3aaPdafStatistics(Buffer::Sigil, const std::vector<rezaz_api::PdafGridSize>& grid_sizes,
                     const std::vector<rezaz_api::PdafRoi>& rois, const rezaz_api::PdafStatsSetting& setting);

  Fence* GetFence() const override { return &fence_; }
  size_t GetNumWindows() const override { return data_.GetNumWindows(); }
  StatsView GetPdafStats() const override { return {&data_, Kind::kConverted}; }

 private:
  friend class Z3aaPdafConversion;

  rezaz_api::PdafStatisticsPerWindowsSetV2Impl data_;
  mutable SoftwareFence fence_;
};

// The full frame on B0.
class Z3aaPdafFullFrameStatistics final : public Z3aaPdafStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaPdafFullFrameStatistics>> Create(const rezaz_api::PdafStatsConfig& config,
                                                                       Size bayer_size,
                                                                       std::shared_ptr<Z3aaDmaBuffer> window);
  Z3aaPdafFullFrameStatistics(Buffer::Sigil, const rezaz_api::PdafRoi& roi, const rezaz_api::PdafStatsSetting& setting,
                              std::shared_ptr<Z3aaDmaBuffer> window);

  rezaz_api::StatsBuffer GetHwBuffer() const override;

 private:
  const std::shared_ptr<Z3aaDmaBuffer> window_;
};

// Fills the lists of the B0 objects: window after window, and in each by disparity, row and column. InvalidArgument
// when there is no memory to read, or the object has more windows or cells than the hardware writes.
class Z3aaPdafConversion {
 public:
  static Status ConvertFullFrame(Z3aaPdafFullFrameStatistics& stats);
  static Status ConvertWindows(Z3aaPdafStatistics& stats, std::span<const uint8_t> window);
};

// The cells on Pro. It has no lists, and a cell outside the configured grids is fatal.
class Z3aaPdafHwGridStats final : public rezaz_api::PdafStatisticsPerWindowsSetV2 {
 public:
  static constexpr int kMaxWindows = 9;

  Z3aaPdafHwGridStats(const std::vector<rezaz_api::PdafRoi>& rois, const rezaz_api::PdafStatsSetting& setting,
                      bool is_full_frame, std::shared_ptr<Z3aaDmaBuffer> window);

  const Z3aaDmaBuffer& window() const { return *window_; }

  const Values* GetNumerators() const override;
  const Values* GetDenominatorsLeft() const override;
  const Values* GetDenominatorsRight() const override;

  uint32_t GetLeftSum(int window, int column, int row) const override;
  uint32_t GetRightSum(int window, int column, int row) const override;
  uint32_t GetPixelCount(int window, int column, int row) const override;
  uint32_t GetNumerator(int window, int column, int row, int index) const override;
  uint32_t GetDenominatorRight(int window, int column, int row, int index) const override;
  uint32_t GetDenominatorLeft(int window, int column, int row, int index) const override;

 private:
  uint32_t ReadCell(int window, int column, int row, size_t offset) const;

  const bool is_full_frame_;
  const std::shared_ptr<Z3aaDmaBuffer> window_;
};

// The full frame or the windows on Pro.
class Z3aaPdafHwStatistics final : public rezaz_api::PdafCommonStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaPdafHwStatistics>> CreateFullFrame(const rezaz_api::PdafStatsConfig& config,
                                                                         Size bayer_size,
                                                                         std::shared_ptr<Z3aaDmaBuffer> window);
  static StatusOr<std::shared_ptr<Z3aaPdafHwStatistics>> CreateWindows(const rezaz_api::PdafStatsConfig& config,
                                                                       std::shared_ptr<Z3aaDmaBuffer> window);
  Z3aaPdafHwStatistics(Buffer::Sigil, const std::vector<rezaz_api::PdafRoi>& rois,
                       const rezaz_api::PdafStatsSetting& setting, bool is_full_frame,
                       std::shared_ptr<Z3aaDmaBuffer> window);

  Fence* GetFence() const override { return &fence_; }
  size_t GetNumWindows() const override { return data_.GetNumWindows(); }
  StatsView GetPdafStats() const override { return {&data_, Kind::kHardwareView}; }
  rezaz_api::StatsBuffer GetHwBuffer() const override;

 private:
  const Z3aaPdafHwGridStats data_;
  mutable SoftwareFence fence_;
};

}  // namespace rezaz
