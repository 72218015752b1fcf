// What tests see of the simulated spectral sensors, and how they make them fail. Thread-safe.
//
// A sensor of any name is present. Ambient reports come every 100 ms, with counts of lux times the illuminant's
// response in the channels clear, red, green, blue; a sensor whose name begins with "SPCTR6" has its own order. Flicker
// reports bring 2,000 samples a second.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

namespace platform {

struct SpectralState {
  std::map<std::string, uint32_t> als_modes;         // of the open sessions, by sensor
  std::set<std::string> flickering;                  // the sensors with a flicker session
  std::map<std::string, uint32_t> flicker_channels;  // the latest mask of each sensor
  std::optional<bool> torch_on;                      // none: never told
  int als_reports = 0;                               // delivered in the latest session
  int flicker_reports = 0;                           // delivered in the latest session
};

// Waits until `holds`, which must not call the library. False after a minute.
bool WaitForSpectralState(const std::function<bool(const SpectralState&)>& holds);

// The next `count` calls that can fail do, `Create` among them.
void FailSpectralCalls(int count);

}  // namespace platform
