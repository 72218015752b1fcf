// What a graph builder decides about its sensor node, besides what it wants of the sensor.
#pragma once

#include <cstdint>

#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

struct SensorNodeConfig {
  int32_t frames_per_request = 1;  // more in high-speed batches
  bool dump_data_enabled = false;
  bool has_af_node = false;  // the phase-detection configurations and the lens position come from it
  // The graph has white-balance gains to give; the inputs exist when the sensor also wants them.
  bool has_white_balance_gains_input = false;
  bool has_remosaic_white_balance_gains_input = false;
  // These three must agree with the mode that the sensor chooses.
  bool zavav_enabled = false;
  bool secondary_postprocessing_enabled = false;
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  int32_t minimum_pipeline_delay = 0;  // frames
  CpuAffinity cpu_affinity = CpuAffinity::kAuto;
  int32_t sensor_sync_mode = 0;  // 2 lead, 3 follower; counts with the requirements' override_sensor_sync_mode
  bool publish_flash_state = false;
  bool need_actuator_controller = false;  // give the lens position to a sensor that wants it
  bool fe_sensor_sync_enabled = false;    // the sensors have no start barrier: a fence is sent instead
  bool acquire_context_at_start = false;  // the sensor is closed while the graph is stopped
  bool metadata_output_enabled = false;
  bool sensor_stop_fence_enabled = false;  // the sensors have no stop barrier: a fence is sent instead
  bool lens_settlement_time_enabled = false;
};

}  // namespace rezaz
