// Sums per colour channel over the cells of a grid, for exposure, white balance and lens shading.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include <absl/container/flat_hash_set.h>

#include "rezaz/api/statistics/stats_buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/time/time.h"

namespace rezaz_api {

enum class RegionStatsType : uint32_t {
  kRggbV1 = 1,
  kRggbV2 = 2,
  kRggbV2Extended = 3,
};

// A cell of the exposure grid.
struct RggbRegionStatsV1 {
  static constexpr RegionStatsType type_id = RegionStatsType::kRggbV1;

  struct Channel {
    uint32_t sum = 0;
    uint32_t pixel_count = 0;  // pixels in the sum; dark and saturated ones are left out
    uint32_t saturated_count = 0;
    uint32_t dark_count = 0;
  };

  std::array<Channel, 4> channels{};    // r, gr, gb, b
  std::array<uint32_t, 8> extension{};  // per channel: the sum of the saturated pixels, then of the dark ones
  bool has_extension = false;
};

// A cell of the white-balance and lens-shading grid.
struct RggbRegionStatsV2 {
  static constexpr RegionStatsType type_id = RegionStatsType::kRggbV2;
  uint32_t r = 0;   // sum
  uint32_t gr = 0;  // sum
  uint32_t gb = 0;  // sum
  uint32_t b = 0;   // sum
  uint32_t pixel_count = 0;
  uint32_t saturated_pixel_count = 0;
  uint32_t dark_pixel_count = 0;
};

struct RggbRegionStatsV2Extended {
  static constexpr RegionStatsType type_id = RegionStatsType::kRggbV2Extended;
  std::array<uint32_t, 4> saturated_sums{};
  std::array<uint32_t, 4> dark_sums{};
  std::array<uint32_t, 2> diff_sums{};  // y, x
  std::array<uint32_t, 2> reserved{};
};
static_assert(sizeof(RggbRegionStatsV2Extended) == 48);

struct AeStatsMetadata {
  uint32_t frame_id = 0;  // the header word
  uint16_t grid_width = 0;
  uint16_t grid_height = 0;
  uint16_t cell_width = 0;
  uint16_t cell_height = 0;
};

struct AwbLscWindowMetadata {
  uint32_t frame_id = 0;
  uint16_t start_x = 0;
  uint16_t start_y = 0;
  uint16_t grid_width = 0;
  uint16_t grid_height = 0;
  uint16_t cell_width = 0;
  uint16_t cell_height = 0;
  int16_t saturation_threshold = 0;
  int16_t dark_threshold = 0;
};

struct AwbLscStatsMetadata : AwbLscWindowMetadata {
  bool is_valid = false;
  std::vector<AwbLscWindowMetadata> win_roi_metadata;
};

// Regions run row by row. Asking for a region beyond GetNumRegions(), or for a kind of data that the object does not
// support, is fatal.
// Nothing in this program calls GetRggbRegionStatsV1, GetRggbRegionStatsV2Extended or GetAeStatsMetadata, which are for
// algorithms that read the statistics themselves.
class CommonPixelGridStatistics {
 public:
  virtual ~CommonPixelGridStatistics() = default;
  virtual RggbRegionStatsV1 GetRggbRegionStatsV1(size_t region) const;
  virtual RggbRegionStatsV2 GetRggbRegionStatsV2(size_t region) const;
  // The regions from `first` on, without a call for each.
  virtual void ReadRggbRegionStatsV2(size_t first, std::span<RggbRegionStatsV2> regions) const;
  virtual bool HasV2ExtendedData() const { return false; }
  virtual RggbRegionStatsV2Extended GetRggbRegionStatsV2Extended(size_t region) const;
  virtual AeStatsMetadata GetAeStatsMetadata() const;
  virtual AwbLscStatsMetadata GetAwbLscStatsMetadata() const;
  virtual size_t GetNumRegions() const { return num_regions_; }
  virtual int GetDataBitDepth() const = 0;
  virtual const absl::flat_hash_set<RegionStatsType>& GetSupportedStatsTypes() const { return types_; }
  virtual rezaz::Status WaitUntilDone();
  virtual rezaz::FenceState WaitForDone(rezaz::Duration timeout) const { return fence_.WaitForDone(timeout); }
  virtual rezaz::Fence* GetFence() const { return &fence_; }
  virtual StatsBuffer GetAeStatsBuffer() const;
  virtual StatsBuffer GetAwbLscStatsBuffer() const;

 protected:
  CommonPixelGridStatistics(size_t num_regions, absl::flat_hash_set<RegionStatsType> types);
  size_t num_regions_;
  mutable rezaz::SoftwareFence fence_;
  absl::flat_hash_set<RegionStatsType> types_;
};

}  // namespace rezaz_api

namespace rezaz {

using LscStats = rezaz_api::CommonPixelGridStatistics;
}
