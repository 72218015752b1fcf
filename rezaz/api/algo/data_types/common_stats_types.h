#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/status/status.h"

namespace rezaz_api {

// The correlation sums of phase detection: for each cell of each window, one value per disparity.
class WindowedGridStatistics {
 public:
  using Values = std::optional<std::vector<uint32_t>>;

  // Fatal unless there is one grid size per window and every list that is present has data_size() values.
  WindowedGridStatistics(std::vector<PdafGridSize> grid_sizes, std::vector<PdafRoi> original_grids, Values numerator,
                         Values denominator_left, Values denominator_right, int32_t disparity_range_base,
                         int32_t disparity_range_extent);
  virtual ~WindowedGridStatistics() = default;
  virtual const Values* GetNumerators() const;  // address of the optional list
  virtual const Values* GetDenominatorsLeft() const;
  virtual const Values* GetDenominatorsRight() const;

  // InvalidArgument for a list that does not have data_size() values.
  rezaz::Status SetNumerator(std::vector<uint32_t> values);
  rezaz::Status SetDenominatorLeft(std::vector<uint32_t> values);
  rezaz::Status SetDenominatorRight(std::vector<uint32_t> values);
  const std::vector<PdafGridSize>& grid_sizes() const { return grid_sizes_; }
  const std::vector<PdafRoi>& original_grids() const { return original_grids_; }
  size_t GetNumWindows() const { return grid_sizes_.size(); }
  int32_t data_size() const { return data_size_; }  // cells of all windows x range extent
  int32_t GetDisparityRangeBase() const { return disparity_range_base_; }
  int32_t GetDisparityRangeExtent() const { return disparity_range_extent_; }

 private:
  rezaz::Status SetValues(std::string_view name, std::vector<uint32_t> values, Values& target) const;

  int32_t data_size_;
  std::vector<PdafGridSize> grid_sizes_;
  std::vector<PdafRoi> original_grids_;
  int32_t disparity_range_base_;
  int32_t disparity_range_extent_;

 protected:
  Values numerator_;
  Values denominator_left_;
  Values denominator_right_;
};

}  // namespace rezaz_api
