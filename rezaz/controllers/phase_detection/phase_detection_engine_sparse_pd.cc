/*
 * Answers sparse requests by having the processor turn the sensor's image into one list of values
 * for the configured windows, then wrapping that list as a grid result; the other kinds of phase
 * detection get the base class's Unimplemented answer.
 */
#include "rezaz/controllers/phase_detection/phase_detection_engine_sparse_pd.h"

#include <utility>

namespace rezaz {
namespace {

constexpr std::string_view kNotSupported = "Not supported in PhaseDetectionEngineSparsePd";

}  // namespace

PhaseDetectionEngineSparsePd::PhaseDetectionEngineSparsePd(PhaseDetectionSpec spec)
    : PhaseDetectionEngine(kNotSupported, kNotSupported), processor_(std::move(spec)) {}

PdResultsOr PhaseDetectionEngineSparsePd::ProcessSparse(const std::shared_ptr<Image>& image,
                                                        const rezaz_api::SparsePdafSettings& config,
                                                        const PerFrameInfo*) {
  if (image == nullptr) return InvalidArgumentError("Invalid PD buffer");
  ASSIGN_OR_RETURN(auto values, processor_.Process(*image, config.rois));
  // The windows' cells add up: one of 2x2 and one of 1x1 make 5.
  int32_t cells = 0;
  for (const rezaz_api::PdafRoi& roi : config.rois) cells += roi.grid_width * roi.grid_height;
  return rezaz_api::PdafStatsResults::Create(
      std::make_unique<rezaz_api::PdafGridDefocusResults>(std::move(values), config.rois, cells, /*roi_source=*/0),
      nullptr, {}, "", /*roi_source=*/0, 0, 0);
}

}  // namespace rezaz
