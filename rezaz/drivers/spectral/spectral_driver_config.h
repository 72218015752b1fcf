// Which spectral sensors a product has, and which of their channels it reads.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "rezaz/api/camera/module_spec.h"

namespace rezaz {

enum class AlsReportingMode : uint32_t {
  kSensorReportInvalid = 0,  // of the driver: off
  kSensorReportContinuous = 1,
  kSensorReportOnChange = 2,
};

// Masks have a bit for each of eight channels. Bits 4, 6 and 7 name the same "Custom" channel: at most one may be set.
struct AmbientChannelSetting {
  std::string sensor_name;
  bool native_channel_order = true;  // else the name must begin with "SPCTR6", whose order is known
  uint32_t channel_mask = 0;
};

struct FlickerChannelSetting {
  std::string sensor_name;
  bool native_channel_order = true;
  uint32_t channel_mask = 0;
  uint32_t fallback_channel_mask = 0;
};

// The rear sensor is used with or without a setting, the front one only with one.
struct SpectralDriverConfig {
  int32_t flicker_sampling_window_ms = 1000;
  bool enable_ambient_and_torch = false;
  std::map<CameraPosition, AmbientChannelSetting> ambient_settings;
  std::map<CameraPosition, FlickerChannelSetting> flicker_settings;
};

}  // namespace rezaz
