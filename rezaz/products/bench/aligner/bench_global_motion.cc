#include "rezaz/products/bench/aligner/bench_global_motion.h"

#include <algorithm>
#include <cmath>

namespace rezaz::bench {
namespace {

// In rad. Each sample holds until the next one.
struct Rotation {
  double x = 0;
  double y = 0;
};

Rotation Integrate(std::span<const BufferedMotionSample> gyro, int64_t start_ns, int64_t end_ns) {
  Rotation sum;
  int64_t from = start_ns;
  for (size_t i = 0; i < gyro.size(); ++i) {
    const int64_t to = i + 1 < gyro.size() ? gyro[i + 1].timestamp_ns : end_ns;
    const double seconds = static_cast<double>(std::max<int64_t>(to - from, 0)) * 1e-9;
    sum.x += gyro[i].x * seconds;
    sum.y += gyro[i].y * seconds;
    from = to;
  }
  return sum;
}

// By which the stabiliser has moved the picture over the same time, in pixels of the whole sensor.
PointF GetOisMotion(std::span<const OisSample> ois, int64_t duration_ns) {
  if (ois.size() < 2 || !ois.front().offset || !ois.back().offset) return {};
  const int64_t span = ois.back().kernel_timestamp_ns - ois.front().kernel_timestamp_ns;
  if (span <= 0) return {};
  const float scale = static_cast<float>(duration_ns) / static_cast<float>(span);
  return {(ois.back().offset->x - ois.front().offset->x) * scale,
          (ois.back().offset->y - ois.front().offset->y) * scale};
}

}  // namespace

StatusOr<GlobalMotion> BenchGlobalMotion::ComputeGlobalMotion(const GlobalMotionInput& input,
                                                              std::span<const BufferedMotionSample> gyro,
                                                              std::span<const OisSample> ois) {
  const int64_t end = input.soe_timestamp_ns + input.exposure_time_ns;
  const Rotation rotation = Integrate(gyro, input.motion_start_ns, end);
  const PointF stabilised = GetOisMotion(ois, end - input.motion_start_ns);
  const double shown_mm = input.sensor_width_mm * input.normalized_sensor_crop.width();
  const double focal_length = input.focal_length_mm / shown_mm * input.sensor_size.width;  // in pixels
  const double samples_per_pixel = std::ldexp(1.0, -static_cast<int>(input.gaussian_pyramid_level));
  // The content was where the picture has moved away from.
  const auto shift = [&](double angle, double correction) {
    return static_cast<int>(
        std::clamp(std::round(-(angle * focal_length + correction) * samples_per_pixel), -127.0, 127.0));
  };
  return GlobalMotion{.global_motion_vector = {shift(rotation.x, stabilised.x), shift(rotation.y, stabilised.y)},
                      .gmv_strength = 1};
}

}  // namespace rezaz::bench
