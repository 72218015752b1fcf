// The noise of a frame as the result reports it: variance = S * signal + O.
#pragma once

#include <string_view>
#include <vector>

#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {

// The first profile that covers the sensitivity, else the last generic one. Null for a module without profiles.
const NoiseProfile* LookupNoiseProfile(std::string_view name, const SensorModuleInfo& module, bool is_dodud_mode,
                                       double iso);

// S and O of each channel, in the order of the colour filters. Empty for a sensor that is no Bayer sensor.
std::vector<double> ComputeNoiseModel(const NoiseProfile& profile, ColorFilterArrangement arrangement, double iso,
                                      double digital_gain);

}  // namespace rezaz
