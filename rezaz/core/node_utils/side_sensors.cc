#include "rezaz/core/node_utils/side_sensors.h"

#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

template <typename Pointer>
Pointer OrNull(StatusOr<Pointer> context, std::string_view failure) {
  if (context.ok()) return *std::move(context);
  if (context.status().code() == StatusCode::kUnimplemented) {
    LOG(INFO) << failure << ": " << context.status();  // the product has no such sensor
  } else {
    LOG(ERROR) << failure << ": " << context.status();
  }
  return nullptr;
}

}  // namespace

SideSensors::SideSensors(const std::string& name, Controllers controllers)
    : name_(name), controllers_(std::move(controllers)) {}

Status SideSensors::Acquire() {
  if (controllers_.motion != nullptr) {
    MotionSensorController& motion = *controllers_.motion;
    gravity_.Reset(OrNull(motion.GetGravityContext(), "Failed to get gravity context"));
    gyro_.Reset(OrNull(motion.GetGyroContext(), "Failed to get gyro context"));
    if (controllers_.use_accelerometer && motion.IsAccelerometerSupported()) {
      accelerometer_.Reset(OrNull(motion.GetAccelerometerContext(), "Failed to get accelerometer context"));
    }
    orientation_ = OrNull(motion.GetDeviceOrientationContext(), "Failed to get device orientation context");
  }

  if (controllers_.ambient_light != nullptr) {
    ambient_light_ =
        OrNull(controllers_.ambient_light->AcquireAmbientLightContext({AlsReportingMode::kSensorReportContinuous}),
               "Failed to acquire ambient light context");
  }
  if (controllers_.flicker != nullptr) {
    flicker_ = OrNull(controllers_.flicker->AcquireFlickerContext(), "Failed to acquire flicker context");
  }
  if (controllers_.display != nullptr) {
    ASSIGN_OR_RETURN(display_, controllers_.display->GetContext());
  }
  if (controllers_.tof != nullptr) {
    tof_ = OrNull(controllers_.tof->AcquireContext({}), name_ + ": Failed to get tof context");
  }
  return OkStatus();
}

void SideSensors::Release() {
  orientation_.reset();
  gravity_.Reset();
  gyro_.Reset();
  accelerometer_.Reset();
  ambient_light_.reset();
  flicker_.reset();
  tof_.reset();
  display_.reset();
}

std::optional<DeviceOrientationSample> SideSensors::GetDeviceOrientation() const {
  const auto samples = orientation_ != nullptr ? orientation_->GetDeviceOrientations(1) : nullptr;
  if (samples == nullptr || samples->empty()) return std::nullopt;
  return samples->front();
}

AmbientLightData SideSensors::GetAmbientLight() const {
  return ambient_light_ != nullptr ? ambient_light_->GetAmbientLight() : AmbientLightData();
}

std::shared_ptr<FlickerData> SideSensors::GetFlickerData() const {
  return flicker_ != nullptr ? flicker_->GetFlickerData().value_or(nullptr) : nullptr;
}

std::optional<DisplayData> SideSensors::GetDisplayData(int64_t frame_number) const {
  if (display_ == nullptr) return std::nullopt;
  const StatusOr<DisplayData> data = display_->GetDisplayData();
  if (data.ok()) return *data;
  // A session's first frames may come before the first sample.
  LOG_EVERY_N_SEC(INFO, 3) << name_ << ", failed to fetch display data on frame id: " << frame_number
                           << ", status: " << data.status();
  return std::nullopt;
}

std::shared_ptr<RangingResults> SideSensors::GetRangingResults() const {
  return tof_ != nullptr ? tof_->GetRangingResults() : nullptr;
}

}  // namespace rezaz
