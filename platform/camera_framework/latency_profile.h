// Times one operation of a camera, such as its opening, with the camera library's own profiler; the library reports the
// times when the camera closes. Only while "vendor.camera.sim.measure_latencies" is true: a phone always does this, but
// the speed of a workstation says nothing of the phone's, and the library warns of what would be slow there.
#pragma once

#include <memory>
#include <string>

#include "platform/android/profiler.h"
#include "platform/android/properties.h"

namespace android::vorivu_camera_hal {

class LatencyProfile {
 public:
  LatencyProfile() = default;  // measures nothing

  // Begins now. `camera` is the device or its session.
  template <typename Camera>
  LatencyProfile(Camera& camera, const std::string& operation) {
    using vorivu::camera_common::Profiler;
    if (!property_get_bool("vendor.camera.sim.measure_latencies", false)) return;
    profiler_ = camera.GetProfiler(camera.GetCameraId(), Profiler::kKeepLatencies);
    if (profiler_ == nullptr) return;
    profiler_->SetProfileName("Camera" + std::to_string(camera.GetCameraId()) + "-" + operation);
    Begin(kOverall);
  }

  bool is_running() const { return profiler_ != nullptr; }

  void Begin(const char* step) {
    if (profiler_ != nullptr) profiler_->BeginInterval(step, 0);
  }
  void End(const char* step) {
    if (profiler_ != nullptr) profiler_->EndInterval(step, 0);
  }

  // The operation is over. One that never is has no overall time.
  void Finish() {
    End(kOverall);
    profiler_.reset();
  }

 private:
  static constexpr char kOverall[] = "Overall";

  std::unique_ptr<vorivu::camera_common::Profiler> profiler_;
};

}  // namespace android::vorivu_camera_hal
