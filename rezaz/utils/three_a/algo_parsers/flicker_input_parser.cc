#include "rezaz/utils/three_a/algo_parsers/flicker_input_parser.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

StatusOr<std::shared_ptr<ParsedFlickerInput>> FlickerInputParser::Parse(const FlickerParserInput& input,
                                                                        uint32_t caller_tag) const {
  if (input.sensor_properties == nullptr) return InvalidArgumentError("sensor_properties_input is nullptr.");
  if (input.stats == nullptr) return InvalidArgumentError("stats_exposure_set is nullptr.");
  const rezaz_api::ExposureStatistics* exposure = input.stats->GetPrimaryExposure().get();
  if (exposure == nullptr) return InvalidArgumentError("exposure_stats is nullptr.");
  const rezaz_api::FlickerStatistics* stats = exposure->GetFlickerStats();
  if (stats == nullptr) return InvalidArgumentError(fmt::format("Invalid Stats: {}", fmt::ptr(stats)));

  const rezaz_api::SensorPerFrameProperties& properties = *input.sensor_properties;
  auto parsed = std::make_shared<ParsedFlickerInput>();
  ASSIGN_OR_RETURN(parsed->samples, ParseFlickerSamples(*stats));
  parsed->rolling_shutter_skew_ms = ToDoubleMilliseconds(properties.rolling_shutter_skew);
  parsed->exposure_time_ms = ToDoubleMilliseconds(properties.exposure_time);
  parsed->frame_duration_ms = ToDoubleMilliseconds(properties.frame_duration);
  parsed->sensor_gain_1 = properties.analog_gain;
  parsed->sensor_gain_2 = properties.digital_gain;
  parsed->sensor_factor = properties.isp_gain;
  parsed->sample_window = CountSamplesInTwoFrames(properties, parsed->samples.size());
  parsed->caller_tag = caller_tag;
  parsed->timestamp = input.timestamp;
  return parsed;
}

int32_t CountSamplesInTwoFrames(const rezaz_api::SensorPerFrameProperties& properties, size_t count) {
  const float skew_ms = ToDoubleMilliseconds(properties.rolling_shutter_skew);
  const float frame_ms = ToDoubleMilliseconds(properties.frame_duration);
  if (skew_ms <= 0) return 0;
  return SaturatingCast<int32_t>(2 * (frame_ms / skew_ms) * count);
}

}  // namespace rezaz
