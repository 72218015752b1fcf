// What the simulated power service was asked for.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/android/services/simulated_services.h"

namespace host {

class PowerLog {
 public:
  PowerLog() { platform::GetSimulatedPower()->TakeHints(); }

  // Those since the last call, as "CAMERA_LAUNCH 1000" (-1: cancelled) or "CAMERA_STREAMING_STANDARD on".
  std::vector<std::string> TakeHints();

  // The modes, and the boosts without an end, that the hints taken so far have left on.
  std::vector<std::string> StillOn() const;

 private:
  std::map<std::string, bool> is_on_;
};

}  // namespace host
