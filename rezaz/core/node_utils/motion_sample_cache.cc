#include "rezaz/core/node_utils/motion_sample_cache.h"

namespace rezaz {

StatusOr<std::pair<int64_t, int64_t>> GetExposureInterval(int64_t frame_number,
                                                          std::optional<int64_t> start_of_exposure,
                                                          const rezaz_api::SensorPerFrameProperties* properties,
                                                          const rezaz_api::SensorModeInfo& mode) {
  if (frame_number < 0) {
    const int64_t now = GetCurrentBootTimeNanos();
    return std::pair(std::max<int64_t>(0, now - ToInt64Nanoseconds(Seconds(2))), now);
  }
  if (!start_of_exposure.has_value() || properties == nullptr) {
    return InternalError("Missing information to get exposure time.");
  }
  // At full resolution the sensor reads two rows in a line.
  const int32_t lines = mode.output.image.size.height / (mode.post_process == rezaz_api::kPostProcessQuadBayer ? 2 : 1);
  const double share_of_readout = mode.readout_line_count > 0 ? (lines - 1.0) / mode.readout_line_count : 1;
  return std::pair(*start_of_exposure, *start_of_exposure + ToInt64Nanoseconds(properties->exposure_time) +
                                           ToInt64Nanoseconds(properties->rolling_shutter_skew * share_of_readout));
}

}  // namespace rezaz
