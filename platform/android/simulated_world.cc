/*
 * Turns properties into the light and the hand shake of the scene. Nothing is kept between calls:
 * results depend on the properties and the arguments alone, so callers that ask for the same
 * moment get values that fit together.
 */
#include "platform/android/simulated_world.h"

#include <fmt/format.h>

#include <cmath>
#include <numbers>

#include "absl/strings/numbers.h"
#include "platform/android/properties.h"

namespace platform {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
constexpr double kFlickerDepth = 0.3;
constexpr Angles kShakeRadiansPerSecond = {kTurn * 2, kTurn * 3};

double ToSeconds(std::chrono::nanoseconds time) { return std::chrono::duration<double>(time).count(); }

// Zero passes, for darkness or steady light; a negative value falls back to `otherwise`.
float NonNegativeSimProperty(std::string_view name, float otherwise) {
  const float value = SimProperty(name, otherwise);
  return value >= 0 ? value : otherwise;
}

double ShakeAmplitude() { return NonNegativeSimProperty("shake", 0) / 1000.0; }

}  // namespace

float SimProperty(std::string_view name, float otherwise) {
  // The scene is asked for many times a frame, so nothing here allocates.
  char key[PROPERTY_VALUE_MAX], text[PROPERTY_VALUE_MAX];
  *fmt::format_to_n(key, sizeof(key) - 1, "vendor.camera.sim.{}", name).out = '\0';
  property_get(key, text, "");
  float value = 0;
  // SimpleAtof also accepts "inf" and "nan", which must not get into the scene.
  return absl::SimpleAtof(text, &value) && std::isfinite(value) ? value : otherwise;
}

float PositiveSimProperty(std::string_view name, float otherwise) {
  const float value = SimProperty(name, otherwise);
  return value > 0 ? value : otherwise;
}

Light CurrentLight(const Light& defaults) {
  return {.lux = NonNegativeSimProperty("lux", defaults.lux),
          .color_temperature = PositiveSimProperty("color_temperature", defaults.color_temperature),
          .mains_hz = NonNegativeSimProperty("mains_hz", defaults.mains_hz)};
}

double FlickerFactor(float mains_hz, std::chrono::nanoseconds middle, double seconds) {
  if (mains_hz == 0) return 1;
  const double radians_per_second = kTurn * 2 * mains_hz;
  const double half_span = radians_per_second * seconds / 2;
  // The mean of a cosine over a window shrinks by sin(x)/x. At 50 Hz the light swings 100 times a
  // second, so an exposure of 0.01 s gives x = pi and practically no flicker. x = 0 would divide 0
  // by 0; the limit is 1.
  const double averaging = half_span == 0 ? 1 : std::sin(half_span) / half_span;
  return 1 + kFlickerDepth * averaging * std::cos(radians_per_second * ToSeconds(middle));
}

Angles ShakeAngles(std::chrono::nanoseconds boot_time) {
  const double amplitude = ShakeAmplitude();
  const auto angle = [&](double speed) { return amplitude * std::sin(speed * ToSeconds(boot_time)); };
  return {angle(kShakeRadiansPerSecond.x), angle(kShakeRadiansPerSecond.y)};
}

Angles ShakeRates(std::chrono::nanoseconds boot_time) {
  const double amplitude = ShakeAmplitude();
  // The derivative of the sine in ShakeAngles. A shake of 10 is 0.01 rad, and x then turns at up
  // to 0.01 * 4 pi, about 0.126 rad/s.
  const auto rate = [&](double speed) { return amplitude * speed * std::cos(speed * ToSeconds(boot_time)); };
  return {rate(kShakeRadiansPerSecond.x), rate(kShakeRadiansPerSecond.y)};
}

}  // namespace platform
