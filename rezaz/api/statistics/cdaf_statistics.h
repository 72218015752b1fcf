// Contrast measured by the statistics engine, for focusing.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/statistics/stats_buffer.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

struct CdafStatsV1 {
  // 0 horizontal high, 1 horizontal mid, 2 vertical high, 3 vertical mid; 4..8 further planes.
  std::array<uint64_t, 9> values{};
  std::array<std::optional<uint64_t>, 10> extended;  // the first two add up to the luma sum
};

struct CdafStatsV2 {
  std::array<uint64_t, 9> values{};
};

// Where the hardware measured.
struct CdafMetaDataV1 {
  uint32_t frame_id = 0;
  uint16_t active_x = 0;
  uint16_t active_y = 0;
  uint16_t active_width = 0;
  uint16_t active_height = 0;
  uint16_t roi_x = 0;
  uint16_t roi_y = 0;
  uint16_t roi_grid_width = 0;
  uint16_t roi_grid_height = 0;
  uint16_t roi_cell_width = 0;
  uint16_t roi_cell_height = 0;
  uint16_t window_count = 0;
  uint16_t saturation_threshold = 0;

  struct Window {
    uint16_t x = 0;
    uint16_t y = 0;
    uint16_t width = 0;
    uint16_t height = 0;
  };

  std::vector<Window> windows;
};

// The contrast of a grid's cells, row by row, or of a list of windows. Asking for a kind of data that the object does
// not hold is fatal.
// Nothing in this program calls GetCdafStatsV2, which is for algorithms that read the statistics themselves.
class CdafCommonStatistics {
 public:
  virtual ~CdafCommonStatistics() = default;
  virtual CdafStatsV1 GetCdafStatsV1(size_t region) const;
  virtual CdafStatsV2 GetCdafStatsV2(size_t region) const;
  virtual CdafMetaDataV1 GetCdafMetaDataV1() const;
  virtual size_t GetNumRegions() const { return num_regions_; }
  virtual StatsBuffer GetCdafStatsBuffer() const;
  virtual uint32_t GetStatsVersion() const { return 12; }
  virtual rezaz::Fence* GetFence() const { return &fence_; }
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const { return fence_.WaitForDone(timeout); }

 protected:
  explicit CdafCommonStatistics(size_t num_regions);
  size_t num_regions_;
  mutable rezaz::SoftwareFence fence_;
};

}  // namespace rezaz_api
