/*
 * Gathers what a filter depends on from four input ports into one FilterConditions per run. The
 * node puts the ports from GetPorts into its group, then calls Read in each run. Read does not
 * fail: a value whose input is missing keeps its default or a fallback.
 */
#include "rezaz/core/node_utils/filter_conditions_inputs.h"

#include "platform/algorithms/z3a/algo_records.h"

namespace rezaz {

FilterConditionsInputs::FilterConditionsInputs(int32_t batch_size)
    : request("request", MetadataAccessList({ANDROID_EDGE_MODE, ANDROID_NOISE_REDUCTION_MODE}), {.skip = batch_size}),
      ae_data("ae_data", {.skip = batch_size}),
      sensor_properties("sensor_properties", {.skip = batch_size}),
      tuning_point_set("tuning_point_set", {.skip = batch_size}) {}

std::vector<InputPort*> FilterConditionsInputs::GetPorts(bool use_sensor_properties) {
  std::vector<InputPort*> ports = {&request, &ae_data, &tuning_point_set};
  if (use_sensor_properties) ports.push_back(&sensor_properties);
  return ports;
}

FilterConditions FilterConditionsInputs::Read(const NodeRun& run) const {
  FilterConditions conditions;
  if (const AeFrameData* const exposure = run.Get(ae_data); exposure != nullptr && exposure->zova != nullptr) {
    conditions.viewfinder_short_tet = exposure->zova->viewfinder_short_tet;
    conditions.viewfinder_long_tet = exposure->zova->viewfinder_long_tet;
  }
  // The fallback, set first so that sensor properties can replace it. Without exposure data it is
  // just the default.
  conditions.input_tet = conditions.viewfinder_short_tet;
  if (const SensorProperties* const sensor = run.Get(sensor_properties)) {
    // Exposure time in milliseconds times all three gains: 10 ms with gains of 2, 1.5 and 1 gives
    // 30.
    conditions.input_tet = static_cast<float>(absl::ToDoubleMilliseconds(sensor->exposure_time) * sensor->analog_gain *
                                              sensor->digital_gain * sensor->isp_gain);
  }
  if (const TuningPointSet* const points = run.Get(tuning_point_set))
    conditions.tuning_point = points->GetPrimaryExposure();
  const RequestPayload* const payload = run.Get(request);
  if (payload == nullptr || payload->request_metadata() == nullptr) return conditions;
  const auto mode = payload->request_metadata()->GetFirst<uint8_t>(ANDROID_EDGE_MODE);
  // Higher values, such as zero shutter lag (3), leave the edge mode unset, as does a missing
  // entry.
  if (mode && *mode <= ANDROID_EDGE_MODE_HIGH_QUALITY) conditions.edge_mode = EdgeMode{*mode};
  return conditions;
}

}  // namespace rezaz
