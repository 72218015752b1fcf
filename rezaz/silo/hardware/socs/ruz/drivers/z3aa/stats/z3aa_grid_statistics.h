// The smaller statistics of one frame. Motion, flicker and histograms are decoded from the hardware's window at each
// read, and their factories refuse with InvalidArgument what would not fit into it. The unclipped and the bilateral
// grid are copies, which the Bayer pipeline fills before it signals them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "rezaz/api/statistics/grid_statistics.h"
#include "rezaz/api/statistics/histogram_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

namespace rezaz {

class MotionMeteringConfigValue;

class Z3aaMotionMeteringStatistics final : public rezaz_api::MotionMeteringStats {
 public:
  static StatusOr<std::shared_ptr<Z3aaMotionMeteringStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                        int32_t width, int32_t height);
  Z3aaMotionMeteringStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t width, size_t height);

  // What the pipeline programmed, for the metadata that the header lacks.
  void SetConfiguration(const MotionMeteringConfigValue& config);
  // InvalidArgument unless the hardware wrote the grid that was asked for.
  Status Validate() const;

  uint16_t GetValue(size_t column, size_t row) const override;
  size_t GetGridWidth() const override { return width_; }
  size_t GetGridHeight() const override { return height_; }
  rezaz_api::StatsBuffer GetMotionMeteringStatsBuffer() const override;
  rezaz_api::MotionMeteringMetadata GetMotionMeteringMetadata() const override;
  FenceState WaitForDone(Duration timeout) const override { return fence_.WaitForDone(timeout); }
  Fence* GetFence() const override { return &fence_; }

 private:
  const std::shared_ptr<Z3aaDmaBuffer> window_;
  const size_t width_;
  const size_t height_;
  rezaz_api::MotionMeteringMetadata programmed_;
  mutable SoftwareFence fence_;
};

// B0 only.
class Z3aaUnclippedAeStatistics final : public rezaz_api::UnclippedPixelGridStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaUnclippedAeStatistics>> Create(int32_t width, int32_t height);
  Z3aaUnclippedAeStatistics(Buffer::Sigil, size_t width, size_t height);

  // InvalidArgument, with the cells as they were, for a short window or one with another grid.
  Status Convert(std::span<const uint8_t> window);

  Fence* GetFence() const override { return &fence_; }
  const rezaz_api::UnclippedCell* GetCell(size_t column, size_t row) const override;
  size_t GetGridWidth() const override { return width_; }
  size_t GetGridHeight() const override { return height_; }
  int GetDataBitDepth() const override { return 16; }

 private:
  const size_t width_;
  const size_t height_;
  std::vector<rezaz_api::UnclippedCell> cells_;
  mutable SoftwareFence fence_;
};

class Z3aaBgsStatistics final : public rezaz_api::BgsStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaBgsStatistics>> Create(int32_t width, int32_t height);
  Z3aaBgsStatistics(Buffer::Sigil, size_t width, size_t height);

  // InvalidArgument for a short window.
  Status Convert(std::span<const uint8_t> window);

  Fence* GetFence() const override { return &fence_; }
  rezaz_api::BgsRegionStatsV1 GetBgsRegionStatsV1(size_t column, size_t row) const override;
  size_t GetGridHeight() const override { return height_; }
  size_t GetGridWidth() const override { return width_; }

 private:
  const size_t width_;
  const size_t height_;
  std::vector<rezaz_api::BgsRegionStatsV1> cells_;
  mutable SoftwareFence fence_;
};

class Z3aaFlickerStatistics final : public rezaz_api::FlickerStatistics {
 public:
  static StatusOr<std::shared_ptr<Z3aaFlickerStatistics>> Create(std::shared_ptr<Z3aaDmaBuffer> window,
                                                                 uint32_t num_values);
  Z3aaFlickerStatistics(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, size_t num_values);

  uint32_t GetValue(size_t index) const override;
  size_t GetNumValues() const override { return num_values_; }
  FenceState WaitForDone(Duration timeout) const override { return fence_.WaitForDone(timeout); }
  rezaz_api::StatsBuffer GetFlickerStatsBuffer() const override;

 private:
  const std::shared_ptr<Z3aaDmaBuffer> window_;
  const size_t num_values_;
};

class Z3aaRgbyHistogram final : public rezaz_api::RgbyHistogram {
 public:
  enum Channel : size_t { kRed, kGreen, kBlue, kLuma };

  static StatusOr<std::shared_ptr<Z3aaRgbyHistogram>> Create(std::shared_ptr<Z3aaDmaBuffer> window, uint32_t num_bins,
                                                             int bin_depth);
  Z3aaRgbyHistogram(Buffer::Sigil, std::shared_ptr<Z3aaDmaBuffer> window, int num_bins, int bin_depth);

  uint32_t GetRed(int bin_index) const override { return GetBin(kRed, bin_index); }
  uint32_t GetGreen(int bin_index) const override { return GetBin(kGreen, bin_index); }
  uint32_t GetBlue(int bin_index) const override { return GetBin(kBlue, bin_index); }
  uint32_t GetLuma(int bin_index) const override { return GetBin(kLuma, bin_index); }
  int GetBinDepth() const override { return bin_depth_; }
  int GetNumBins() const override { return num_bins_; }
  int GetNumLumaBins() const override { return num_bins_; }
  FenceState WaitForDone(Duration timeout) const override { return fence_.WaitForDone(timeout); }
  rezaz_api::StatsBuffer GetHistogramStatsBuffer() const override;

 private:
  uint32_t GetBin(Channel channel, int bin_index) const;

  const std::shared_ptr<Z3aaDmaBuffer> window_;
  const int num_bins_;
  const int bin_depth_;
};

}  // namespace rezaz
