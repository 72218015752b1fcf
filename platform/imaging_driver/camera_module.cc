#include "platform/imaging_driver/camera_module.h"

#include <algorithm>

#include "platform/android/simulated_world.h"

namespace imaging_driver {

ImageShift ShakeShift(float focal_length_pixels, std::chrono::nanoseconds boot_time) {
  const platform::Angles angles = platform::ShakeAngles(boot_time);
  return {angles.x * focal_length_pixels, angles.y * focal_length_pixels};
}

ImageShift OisOffset(ImageShift shake) {
  constexpr double kReach = 16;
  return {std::clamp(-shake.x, -kReach, kReach), std::clamp(-shake.y, -kReach, kReach)};
}

}  // namespace imaging_driver
