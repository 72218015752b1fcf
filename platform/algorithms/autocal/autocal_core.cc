#include "platform/algorithms/autocal/autocal_core.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cstdio>
#include <numeric>

namespace rezaz {
namespace {

constexpr char kContextFormat[] = "runs %d";

struct Instance {
  int runs = 0;
};

std::string Describe(const CameraCapture& capture) {
  const int64_t sum = std::accumulate(capture.image_data, capture.image_data + capture.num_bytes, int64_t{0});
  return fmt::format(
      "camera {} luma {:.1f} size {}x{} crop {:g} {:g} {:g} {:g} focus {:g} lens {} ois {} {} temperature {} ranging "
      "{:g}\n",
      capture.camera_id, static_cast<double>(sum) / capture.num_bytes, capture.width, capture.height,
      capture.crop_min_x, capture.crop_min_y, capture.crop_width, capture.crop_height, capture.focus_distance,
      capture.has_vcm ? std::to_string(capture.vcm) : "unknown", capture.ois_x, capture.ois_y,
      capture.sensor_temperature, fmt::join(capture.multizone_tof_distance, " "));
}

}  // namespace

void* AutocalInitialize(uint32_t interface, const std::string& /*revision*/, const std::string& context) {
  if (interface != kAutocalInterface) return nullptr;
  auto* const instance = new Instance;
  if (std::sscanf(context.c_str(), kContextFormat, &instance->runs) != 1) instance->runs = 0;
  return instance;
}

int32_t AutocalProcess(void* handle, const std::vector<CameraCapture>& captures, AutocalOutput* output) {
  constexpr size_t kCameras = 2;
  if (handle == nullptr || captures.size() != kCameras) return 1;
  std::string calibration;
  for (const CameraCapture& capture : captures) {
    if (capture.image_data == nullptr || capture.num_bytes == 0) return 1;
    calibration += Describe(capture);
  }
  auto& instance = *static_cast<Instance*>(handle);
  output->calibrations.push_back(std::move(calibration));
  output->calibration_confidence = 1;
  output->context = fmt::format("runs {}", ++instance.runs);
  return 0;
}

void AutocalDestroy(void* handle) { delete static_cast<Instance*>(handle); }

}  // namespace rezaz
