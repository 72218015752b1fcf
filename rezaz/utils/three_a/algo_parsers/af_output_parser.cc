#include "rezaz/utils/three_a/algo_parsers/af_output_parser.h"

#include <memory>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/utils/three_a/algo_parsers/af_input_parser.h"

namespace rezaz {
namespace {

// A copy, since the results of a batch may share their list with each other and with the algorithm.
std::shared_ptr<RoiTrackingConfigList> ToActiveArray(const RoiTrackingConfigList& configs, const AfGeometry& geometry) {
  auto mapped = std::make_shared<RoiTrackingConfigList>();
  for (const std::shared_ptr<RoiTrackingConfig>& config : configs) {
    if (config == nullptr) continue;
    mapped->push_back(std::make_shared<RoiTrackingConfig>(*config));
    for (TrackingRoi& item : mapped->back()->tracking_roi)
      item.roi = geometry.ToActiveArray(item.roi.value_or(RectF()));
  }
  return mapped;
}

}  // namespace

void ParseFrameSkipHint(int64_t& reference_frame, std::span<AutoFocusResult> results, const AfConfigData& config,
                        int64_t relative_frame_number, const ThrottleControl& hint) {
  constexpr uint32_t kSoftwarePdDelay = 1;
  const AfGeometry geometry(config);
  if (!hint.skip_3a) reference_frame = relative_frame_number;
  const auto will_run = [&](uint32_t delay) {
    return WillAfRunInKBatches(reference_frame, relative_frame_number, delay, config.batch_size,
                               hint.frame_skip_factor);
  };

  for (AutoFocusResult& result : results) {
    if (result.roi_tracking_config != nullptr)
      result.roi_tracking_config = ToActiveArray(*result.roi_tracking_config, geometry);
    if (result.hw_pdaf_settings != nullptr && !will_run(config.pipeline_delay)) {
      LOG(DEBUG) << "ParseFrameSkipHint: hwpd configuration is set to nullptr. relative_frame_number: "
                 << relative_frame_number << ", pipeline_delay: " << config.pipeline_delay
                 << ", batch_size: " << config.batch_size << ", keep_every: " << hint.frame_skip_factor;
      result.hw_pdaf_settings = nullptr;
    }
    if ((result.sw_pdaf_settings != nullptr || result.sparse_pdaf_settings != nullptr) && !will_run(kSoftwarePdDelay)) {
      LOG(DEBUG) << "ParseFrameSkipHint: swpd window and sparse pd configurations are set to nullptr."
                 << ", relative_frame_number: " << relative_frame_number
                 << ", pipeline_delay: 1, batch_size: " << config.batch_size
                 << ", keep_every: " << hint.frame_skip_factor;
      result.sw_pdaf_settings = nullptr;
      result.sparse_pdaf_settings = nullptr;
    }
  }
}

bool WillAfRunInKBatches(int64_t reference_frame, int64_t relative_frame_number, uint32_t pipeline_delay,
                         uint32_t batch_size, uint32_t keep_every) {
  if (relative_frame_number < 1 || reference_frame < 1) return true;
  const int64_t delta = relative_frame_number + int64_t{batch_size} * pipeline_delay - reference_frame;
  const int64_t period = int64_t{keep_every} * batch_size;
  if (delta >= 1 && period > 0) return delta % period == 0;
  LOG(ERROR) << fmt::format(
      "Unexpected computation for WillAfRunInKBatches. frame_delta: {} frame_count_between_af_runs: {}", delta, period);
  return true;
}

}  // namespace rezaz
