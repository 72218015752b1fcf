// The surroundings of the simulated phone, which its cameras and its other sensors must agree on: the light, and how
// the hand that holds it shakes. Each call reads the properties "vendor.camera.sim.NAME" anew. Thread-safe.
#pragma once

#include <chrono>
#include <string_view>

namespace platform {

// `otherwise` unless the property is a finite number; for the second, one above 0.
float SimProperty(std::string_view name, float otherwise);
float PositiveSimProperty(std::string_view name, float otherwise);

struct Light {
  float lux = 400;
  float color_temperature = 5000;  // K
  float mains_hz = 0;              // 0: steady light
};

// The properties "lux", "color_temperature" and "mains_hz" win over `defaults`.
Light CurrentLight(const Light& defaults = {});

// The light's mean over the `seconds` around the boot time `middle`, relative to its long-term mean. A lamp on the
// mains swings by 30 % at twice their frequency.
double FlickerFactor(float mains_hz, std::chrono::nanoseconds middle, double seconds);

struct Angles {
  double x = 0;  // moves the picture right
  double y = 0;  // down
};

// In radians at a boot time: sines of 2 and 3 Hz, whose amplitude is the property "shake" in milliradians.
Angles ShakeAngles(std::chrono::nanoseconds boot_time);
Angles ShakeRates(std::chrono::nanoseconds boot_time);  // their derivatives, per second

}  // namespace platform
