// How to see whether a device answers, and what came of it. Sensor descriptions list such probes for their peripherals.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "rezaz/api/time/time.h"

namespace rezaz {

struct ProbeSpec {
  std::string device_name;  // the node's path
  Duration settle_delay;    // from power-up to the first read
  uint32_t register_address = 0;
  std::optional<uint64_t> expected_value;  // none: any answer will do
};

struct ProbeResult {
  std::string device_name;
  uint32_t attempts = 0;  // 0: the device could not be opened
  uint32_t failures = 0;
};

}  // namespace rezaz
