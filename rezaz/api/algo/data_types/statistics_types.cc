/*
 * Builds and prints the results of phase detection. Both Create functions take their arguments by
 * value; the shorter one supplies an empty window list and forwards to the longer one, which holds
 * the only check. The stream operator prints through ToString, so both give the same text.
 */
#include "rezaz/api/algo/data_types/statistics_types.h"

#include <utility>

#include <fmt/format.h>

namespace rezaz_api {

std::string ToString(const PdafDefocusValue& value) {
  // The dcc is not a stored field but defocus over disparity: defocus 6 with disparity 2 prints
  // 3.000000.
  std::string text = fmt::format(
      " type: {} defocus: {:f} confidence: {:f} disparity: {:f} dcc: {:f} area_percentage {:f}", value.type,
      value.defocus, value.confidence, value.disparity, value.defocus / value.disparity, value.area_percentage);
  if (value.deviation) text += fmt::format(" stddev: {:f} bias: {:f}", value.deviation->stddev, value.deviation->bias);
  return text;
}

std::ostream& operator<<(std::ostream& os, const PdafDefocusValue& value) { return os << ToString(value); }

PdafGridDefocusResults::PdafGridDefocusResults(std::vector<PdafDefocusValue> values, std::vector<PdafRoi> rois,
                                               int32_t num_cells, uint64_t roi_source)
    : values_(std::move(values)), rois_(std::move(rois)), num_cells_(num_cells), roi_source_(roi_source) {}

rezaz::StatusOr<std::unique_ptr<PdafStatsResults>> PdafStatsResults::Create(
    std::unique_ptr<PdafDefocusResults> primary, std::unique_ptr<PdafDefocusResults> secondary,
    std::vector<PdafWindowDefocusResult> window_results, std::vector<uint32_t> debug_data, std::string debug_text,
    uint64_t roi_source, float value_1, float value_2) {
  // Checked before anything moves into the result, so what Create returns has primary results. On
  // failure, whatever the caller moved into the parameters is destroyed with them.
  if (primary == nullptr) return rezaz::InvalidArgumentError("primary results can not be nullptr.");
  // Designated initializers must keep the order in which the header declares the members, hence
  // roi_source comes last.
  return std::make_unique<PdafStatsResults>(PdafStatsResults{
      .primary_results = std::move(primary),
      .secondary_results = std::move(secondary),
      .window_results = std::move(window_results),
      .debug_data = std::move(debug_data),
      .debug_text = std::move(debug_text),
      .value_1 = value_1,
      .value_2 = value_2,
      .roi_source = roi_source,
  });
}

rezaz::StatusOr<std::unique_ptr<PdafStatsResults>> PdafStatsResults::Create(
    std::unique_ptr<PdafDefocusResults> primary, std::unique_ptr<PdafDefocusResults> secondary,
    std::vector<uint32_t> debug_data, std::string debug_text, uint64_t roi_source, float value_1, float value_2) {
  return Create(std::move(primary), std::move(secondary), /*window_results=*/{}, std::move(debug_data),
                std::move(debug_text), roi_source, value_1, value_2);
}

}  // namespace rezaz_api
