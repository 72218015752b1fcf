// The smaller kinds of statistics. Wait for an object's fence before reading it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "rezaz/api/statistics/stats_buffer.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

struct MotionMeteringMetadata {
  uint32_t frame_id = 0;
  uint32_t roi_x = 0;
  uint32_t roi_y = 0;
  uint32_t grid_width = 0;
  uint32_t grid_height = 0;
  uint32_t downscale = 0;
  uint32_t filter_shift = 0;
  uint32_t luma_r = 0;
  uint32_t luma_gr = 0;
  uint32_t luma_gb = 0;
  uint32_t luma_b = 0;
  std::vector<int32_t> filter_coefficients;
};

// A small luma picture; the difference between two frames' pictures tells motion.
class MotionMeteringStats {
 public:
  virtual ~MotionMeteringStats() = default;
  virtual uint16_t GetValue(size_t column, size_t row) const = 0;
  virtual size_t GetGridWidth() const = 0;
  virtual size_t GetGridHeight() const = 0;
  virtual StatsBuffer GetMotionMeteringStatsBuffer() const = 0;
  virtual MotionMeteringMetadata GetMotionMeteringMetadata() const = 0;
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const = 0;
  virtual rezaz::Fence* GetFence() const = 0;
};

// Sums along the rows of a frame, in which flickering light shows as bands.
class FlickerStatistics {
 public:
  virtual ~FlickerStatistics() = default;
  virtual uint32_t GetValue(size_t index) const = 0;  // one per row pair
  virtual size_t GetNumValues() const = 0;
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const = 0;
  virtual StatsBuffer GetFlickerStatsBuffer() const = 0;
  rezaz::Fence* GetFence() const { return &fence_; }

 protected:
  mutable rezaz::SoftwareFence fence_;
};

using UnclippedCell = std::array<uint32_t, 6>;

// An exposure grid measured before the pixel values are clipped.
class UnclippedPixelGridStatistics : public rezaz::FencedObject {
 public:
  rezaz::Fence* GetFence() const override = 0;
  virtual const UnclippedCell* GetCell(size_t column, size_t row) const = 0;
  virtual size_t GetGridWidth() const = 0;
  virtual size_t GetGridHeight() const = 0;
  virtual int GetDataBitDepth() const = 0;
};

struct BgsRegionStatsV1 {
  std::array<uint16_t, 20> values{};
};

// The bilateral grid of lightness that local tone mapping works from.
class BgsStatistics : public rezaz::FencedObject {
 public:
  rezaz::Fence* GetFence() const override = 0;
  virtual BgsRegionStatsV1 GetBgsRegionStatsV1(size_t column, size_t row) const;
  virtual size_t GetGridHeight() const = 0;
  virtual size_t GetGridWidth() const = 0;
};

}  // namespace rezaz_api
