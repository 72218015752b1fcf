#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"

#include <cmath>
#include <cstdlib>
#include <optional>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_characteristics.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_context_impl.h"

namespace rezaz {
namespace {

constexpr int32_t kMaxSide = 16384;
constexpr int32_t kSideUnit = 4;  // the scalers take no other
constexpr int32_t kDefaultOrientation = 90;
constexpr uint32_t kRemoteStreamId = 1;

// A format, a width, a height, and whether it is an input.
std::vector<StreamConfiguration> ReadStreamConfigurations(const CameraMetadata& metadata) {
  constexpr size_t kValuesEach = 4;
  const auto is_possible = [](int32_t side) { return side > 0 && side <= kMaxSide && side % kSideUnit == 0; };
  const auto values = metadata.GetEntryData<int32_t>(ANDROID_SCALER_AVAILABLE_STREAM_CONFIGURATIONS);
  std::vector<StreamConfiguration> configurations;
  for (size_t i = 0; i + kValuesEach <= values.size(); i += kValuesEach) {
    if (!is_possible(values[i + 1]) || !is_possible(values[i + 2])) continue;
    configurations.push_back(
        {.format = static_cast<HalPixelFormat>(values[i]),
         .size = {values[i + 1], values[i + 2]},
         .direction = values[i + 3] == 0 ? rezaz_api::StreamType::kOutput : rezaz_api::StreamType::kInput});
  }
  return configurations;
}

bool IsYuv(const StreamConfiguration& stream) { return stream.format == HalPixelFormat::YCBCR_420_888; }

float AspectOf(Size size) { return static_cast<float>(size.width) / size.height; }

bool IsBetter(Size a, Size b, Size requested) {
  const float aspect = AspectOf(requested);
  if (AspectOf(a) != AspectOf(b)) return std::abs(AspectOf(a) - aspect) < std::abs(AspectOf(b) - aspect);
  const auto covers = [&](Size size) { return size.width >= requested.width && size.height >= requested.height; };
  if (covers(a) != covers(b)) return covers(a);
  const auto excess = [&](Size size) {
    return std::abs(int64_t{size.width} * size.height - int64_t{requested.width} * requested.height);
  };
  return excess(a) < excess(b);
}

}  // namespace

StatusOr<std::vector<ProxyCameraId>> ProxyCameraController::GetProxyCameraIds() { return driver_->GetProxyCameraIds(); }

Status ProxyCameraController::SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) {
  return driver_->SetOnDeviceStatusChangeCallback(std::move(callback));
}

StatusOr<std::unique_ptr<CameraCharacteristics>> ProxyCameraController::GetRemoteCameraCharacteristics(
    ProxyCameraId camera) {
  ASSIGN_OR_RETURN(const auto metadata, driver_->GetCameraCharacteristics(camera));
  if (metadata == nullptr) return InternalErrorBuilder() << "proxy camera " << camera << " has no characteristics";
  auto remote = std::make_unique<CameraCharacteristics>();
  remote->scaler.available_stream_configurations = ReadStreamConfigurations(*metadata);
  const auto modes = metadata->GetEntryData<uint8_t>(ANDROID_SCALER_AVAILABLE_ROTATE_AND_CROP_MODES);
  remote->scaler.available_rotate_and_crop_modes.assign(modes.begin(), modes.end());
  remote->lens.facing = metadata->GetFirst<uint8_t>(ANDROID_LENS_FACING).value_or(ANDROID_LENS_FACING_EXTERNAL);
  remote->sensor.orientation = metadata->GetFirst<int32_t>(ANDROID_SENSOR_ORIENTATION).value_or(kDefaultOrientation);
  for (const StreamConfiguration& stream : remote->scaler.available_stream_configurations) {
    if (!IsYuv(stream)) continue;
    remote->sensor.info.active_array_size = Rect(0, 0, stream.size.width, stream.size.height);
    break;
  }
  return remote;
}

StatusOr<std::unique_ptr<CameraCharacteristics>> ProxyCameraController::GetCameraCharacteristics(ProxyCameraId camera) {
  ASSIGN_OR_RETURN(const auto remote, GetRemoteCameraCharacteristics(camera));
  return MakeProxyCameraCharacteristics(*remote);
}

StatusOr<ProxyStreamConfig> ProxyCameraController::GetStreamConfig(ProxyCameraId camera, Size requested_size,
                                                                   Range<int32_t> target_fps_range) {
  ASSIGN_OR_RETURN(const auto remote, GetRemoteCameraCharacteristics(camera));
  std::optional<Size> best;
  for (const StreamConfiguration& stream : remote->scaler.available_stream_configurations) {
    if (IsYuv(stream) && (!best || IsBetter(stream.size, *best, requested_size))) best = stream.size;
  }
  if (!best) return FailedPreconditionError("proxy camera does not support YUV streams");
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(*best, HalPixelFormat::YCBCR_420_888));
  return ProxyStreamConfig{kRemoteStreamId, format, target_fps_range};
}

StatusOr<std::shared_ptr<ProxyCameraContext>> ProxyCameraController::CreateContext(
    ProxyCameraId camera, const ProxyStreamConfig& config, std::shared_ptr<Allocator> allocator) {
  auto context = std::make_shared<ProxyCameraContextImpl>(camera, config, driver_, std::move(allocator));
  RETURN_IF_ERROR(context->Open());
  // The thread of an answer may keep the context for a moment, but neither the camera, which may be opened again at
  // once, nor the memory.
  ProxyCameraContext* const handed_out = context.get();
  return std::shared_ptr<ProxyCameraContext>(handed_out, [context = std::move(context)](auto*) { context->Close(); });
}

Status ProxyCameraController::NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) {
  return driver_->NotifyFailureReason(camera, reason);
}

}  // namespace rezaz
