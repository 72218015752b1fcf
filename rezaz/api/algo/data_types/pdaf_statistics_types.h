// The statistics of hardware phase detection.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/common_stats_types.h"
#include "rezaz/api/statistics/stats_buffer.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz_api {

// Adds access to single cells; `index` counts disparities from the base of the range.
class PdafStatisticsPerWindowsSetV2 : public WindowedGridStatistics {
 public:
  PdafStatisticsPerWindowsSetV2(const std::vector<PdafGridSize>& grid_sizes, const std::vector<PdafRoi>& original_grids,
                                const std::optional<std::vector<uint32_t>>& numerator,
                                const std::optional<std::vector<uint32_t>>& denominator_left,
                                const std::optional<std::vector<uint32_t>>& denominator_right,
                                int32_t disparity_range_base, int32_t disparity_range_extent);
  virtual uint32_t GetLeftSum(int window, int column, int row) const = 0;
  virtual uint32_t GetRightSum(int window, int column, int row) const = 0;
  virtual uint32_t GetPixelCount(int window, int column, int row) const = 0;
  virtual uint32_t GetNumerator(int window, int column, int row, int index) const = 0;
  virtual uint32_t GetDenominatorRight(int window, int column, int row, int index) const = 0;
  virtual uint32_t GetDenominatorLeft(int window, int column, int row, int index) const = 0;
};

// For data that is held in the three lists only.
class PdafStatisticsPerWindowsSetV2Impl : public PdafStatisticsPerWindowsSetV2 {
 public:
  using PdafStatisticsPerWindowsSetV2::PdafStatisticsPerWindowsSetV2;

  uint32_t GetLeftSum(int, int, int) const override { return 0; }
  uint32_t GetRightSum(int, int, int) const override { return 0; }
  uint32_t GetPixelCount(int, int, int) const override { return 0; }
  uint32_t GetNumerator(int, int, int, int) const override { return 0; }
  uint32_t GetDenominatorRight(int, int, int, int) const override { return 0; }
  uint32_t GetDenominatorLeft(int, int, int, int) const override { return 0; }
};

struct PdafMetaData {
  size_t num_windows = 0;
  int32_t disparity_range_base = 0;
  int32_t disparity_range_extent = 0;
  std::vector<PdafRoi> rois;
};

class PdafCommonStatistics : public rezaz::FencedObject {
 public:
  enum class Kind : uint32_t {
    kConverted = 0,
    kHardwareView = 1,
  };

  struct StatsView {
    const PdafStatisticsPerWindowsSetV2* stats = nullptr;
    Kind kind = Kind::kConverted;
  };

  rezaz::Fence* GetFence() const override = 0;
  virtual size_t GetNumWindows() const = 0;  // 0 without data
  virtual StatsView GetPdafStats() const = 0;
  virtual PdafMetaData GetPdafMetaData() const;  // of GetPdafStats().stats

  // These two are fatal unless the object keeps the hardware's buffer.
  virtual StatsBuffer GetHwBuffer() const;
  virtual int GetHwBufferFd() const;
};

}  // namespace rezaz_api

namespace rezaz {

using PdafStats = rezaz_api::PdafCommonStatistics;
}
