// Random days of a phone: light, views and distances change, and an application zooms, touches, locks, photographs and
// reopens, all mixed. Now and then everything rests for some seconds. Whatever came before, the camera then shows what
// one shows that has seen only the last scene.
//
// The output tells a day's events. A failure lists the fewest of them that show it. In the environment, CAMERA_SEED=17
// runs that day, CAMERA_SEED=17-400 all of those, and CAMERA_HOURS=30 makes them longer.
#pragma once

#include <cstdint>

#include "host/device.h"

namespace host {

struct DayOptions {
  const Device* device = kTablet;
  uint32_t camera = 0;
  bool can_focus = false;
  bool has_flash = false;
  float widest_zoom = 1;
  float longest_zoom = 4;
  uint32_t seed = 1;  // of the day
};

void ExpectNoTraceOfRandomDays(const DayOptions& options);

}  // namespace host
