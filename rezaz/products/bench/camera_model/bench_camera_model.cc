#include "rezaz/products/bench/camera_model/bench_camera_model.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz::bench {
namespace {

// Values that the characteristics lack stay 0.
template <size_t N>
void CopyValues(const std::vector<float>& from, std::array<float, N>& to) {
  std::copy_n(from.begin(), std::min(from.size(), N), to.begin());
}

}  // namespace

StatusOr<CameraModelData> BenchCameraModel::Process(const CpiControllerInput& input) {
  const CameraCharacteristics* const camera = input.camera_id.GetCameraCharacteristics();
  if (camera == nullptr || camera->lens.intrinsic_calibration.empty()) {
    return FailedPreconditionError("The camera has no intrinsic calibration.");
  }
  CameraModelData model;
  CopyValues(camera->lens.intrinsic_calibration, model.intrinsic_calibration);
  CopyValues(camera->lens.distortion, model.distortion);
  CopyValues(camera->lens.pose_rotation, model.pose_rotation);
  CopyValues(camera->lens.pose_translation, model.pose_translation);
  return model;
}

StatusOr<std::vector<TimedCameraModelData>> BenchCameraModel::ProcessHighFrequency(const CpiControllerInput& input) {
  ASSIGN_OR_RETURN(const CameraModelData resting, Process(input));
  std::vector<TimedCameraModelData> models;
  if (input.ois_samples == nullptr) return models;
  for (const OisSample& sample : input.ois_samples->samples()) {
    TimedCameraModelData& timed = models.emplace_back(GetVsyncAlignedTimestamp(sample), resting);
    if (!sample.offset) continue;
    timed.model.intrinsic_calibration[2] += sample.offset->x;
    timed.model.intrinsic_calibration[3] += sample.offset->y;
  }
  return models;
}

}  // namespace rezaz::bench
