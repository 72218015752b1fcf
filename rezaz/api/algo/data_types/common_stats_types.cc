#include "rezaz/api/algo/data_types/common_stats_types.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz_api {
namespace {

int32_t CountValues(const std::vector<PdafGridSize>& grid_sizes, int32_t values_per_cell) {
  uint32_t cells = 0;
  for (const PdafGridSize& size : grid_sizes) cells += size.width * size.height;
  return static_cast<int32_t>(cells * static_cast<uint32_t>(values_per_cell));
}

}  // namespace

WindowedGridStatistics::WindowedGridStatistics(std::vector<PdafGridSize> grid_sizes,
                                               std::vector<PdafRoi> original_grids, Values numerator,
                                               Values denominator_left, Values denominator_right,
                                               int32_t disparity_range_base, int32_t disparity_range_extent)
    : data_size_(CountValues(grid_sizes, disparity_range_extent)),
      disparity_range_base_(disparity_range_base),
      disparity_range_extent_(disparity_range_extent),
      numerator_(std::move(numerator)),
      denominator_left_(std::move(denominator_left)),
      denominator_right_(std::move(denominator_right)) {
  CHECK_EQ(grid_sizes.size(), original_grids.size());
  grid_sizes_ = std::move(grid_sizes);
  original_grids_ = std::move(original_grids);
  if (numerator_) CHECK_EQ(std::ssize(*numerator_), data_size_);
  if (denominator_left_) CHECK_EQ(std::ssize(*denominator_left_), data_size_);
  if (denominator_right_) CHECK_EQ(std::ssize(*denominator_right_), data_size_);
}

const WindowedGridStatistics::Values* WindowedGridStatistics::GetNumerators() const { return &numerator_; }

const WindowedGridStatistics::Values* WindowedGridStatistics::GetDenominatorsLeft() const { return &denominator_left_; }

const WindowedGridStatistics::Values* WindowedGridStatistics::GetDenominatorsRight() const {
  return &denominator_right_;
}

rezaz::Status WindowedGridStatistics::SetNumerator(std::vector<uint32_t> values) {
  return SetValues("numerator", std::move(values), numerator_);
}

rezaz::Status WindowedGridStatistics::SetDenominatorLeft(std::vector<uint32_t> values) {
  return SetValues("denominator_left", std::move(values), denominator_left_);
}

rezaz::Status WindowedGridStatistics::SetDenominatorRight(std::vector<uint32_t> values) {
  return SetValues("denominator_right", std::move(values), denominator_right_);
}

rezaz::Status WindowedGridStatistics::SetValues(std::string_view name, std::vector<uint32_t> values,
                                                Values& target) const {
  if (std::ssize(values) != data_size_) {
    return rezaz::InvalidArgumentErrorBuilder() << name << " size is " << values.size() << ", expected:" << data_size_;
  }
  target = std::move(values);
  return rezaz::OkStatus();
}

}  // namespace rezaz_api
