// A mode of a sensor's table as it is run: with the link rates that were chosen, and all that follows from them.
#pragma once

#include <cstddef>
#include <optional>

#include "rezaz/drivers/sensors/common/sensor_setup.h"
#include "rezaz/drivers/sensors/sensor_mode_requirement.h"

namespace rezaz {

struct ActiveSensorMode {
  ActiveSensorMode(const SensorSetup& setup, size_t index, const SensorModeRequirement& requirement,
                   const SensorLinkRates& requested_link_rates);

  void UpdateFrameLinesForRequiredFps(rezaz_api::Range<float> range);

  bool IsMultiframeHdr() const { return (info.post_process & rezaz_api::kPostProcessMultiframeHdr) != 0; }
  bool HasTransitions() const { return mode.virtual_transition_setting || !mode.transition_info.empty(); }

  rezaz_api::SensorMode mode;
  rezaz_api::SensorModeInfo info;
  bool uses_alternative_mipi_rate = false;
  bool uses_alternative_dbr_rate = false;
  bool xtc_enabled = false;
  int32_t min_exposure_lines = 0;
  rezaz_api::Range<Duration> exposure_time_range;
  std::optional<int32_t> transition_index;  // of the transition record that leads to this mode's own output
};

std::string_view LinkRateUnit(const SensorModuleInfo& module);  // of a rate in millions

}  // namespace rezaz
