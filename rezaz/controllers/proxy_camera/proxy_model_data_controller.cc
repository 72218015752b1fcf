#include "rezaz/controllers/proxy_camera/proxy_model_data_controller.h"

#include <algorithm>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;

constexpr ColorSpace kSdr = {ColorSpace::Standard::kBt709, ColorSpace::Transfer::kSmpte170M, ColorSpace::Range::kFull};
constexpr ColorSpace kHlg = {ColorSpace::Standard::kBt2020, ColorSpace::Transfer::kHlg, ColorSpace::Range::kLimited};

const ResourceCost& ProxyResourceCost() {
  static const ResourceCost cost = {.resource_cost = 100, .conflicting_devices = {}};
  return cost;
}

}  // namespace

ProxyModelDataController::ProxyModelDataController(std::shared_ptr<ModelSpecificDataController> model_data,
                                                   std::shared_ptr<ProxyCameraController> proxy_controller)
    : model_data_(std::move(model_data)), proxy_controller_(std::move(proxy_controller)) {}

StatusOr<CameraId> ProxyModelDataController::AddProxyCamera(uint32_t proxy_camera_id,
                                                            std::unique_ptr<CameraCharacteristics> characteristics) {
  ASSIGN_OR_RETURN(const auto metadata, BuildStaticCameraMetadata(*characteristics));
  std::string text = MetadataToString(*metadata, /*verbosity=*/2);
  const MutexLock lock(mutex_);
  if (FindPresent(proxy_camera_id) != nullptr) {
    return InvalidArgumentErrorBuilder() << "Camera ID " << proxy_camera_id
                                         << " already exists. Cannot add a proxy camera with the same ID.";
  }
  for (const auto& camera : proxy_cameras_) {
    if (camera->id.GetProxyCameraId() != proxy_camera_id || camera->static_metadata != text) continue;
    camera->present = true;
    return camera->id;
  }
  const CameraId id(characteristics.get(), proxy_camera_id, proxy_camera_id, proxy_camera_id);
  DefaultRequestMap default_requests = BuildDefaultRequestMap(*characteristics);
  proxy_cameras_.push_back(std::make_unique<ProxyCamera>(
      ProxyCamera{id, std::move(text), std::move(characteristics), std::move(default_requests)}));
  return id;
}

Status ProxyModelDataController::RemoveProxyCamera(uint32_t proxy_camera_id) {
  const MutexLock lock(mutex_);
  for (const auto& camera : proxy_cameras_) {
    if (camera->id.GetProxyCameraId() == proxy_camera_id && std::exchange(camera->present, false)) return OkStatus();
  }
  return InvalidArgumentErrorBuilder() << "Camera ID " << proxy_camera_id << " does not exist";
}

StatusOr<CameraId> ProxyModelDataController::GetCameraIdFromProxyCameraId(uint32_t proxy_camera_id) const {
  const MutexLock lock(mutex_);
  if (const ProxyCamera* const camera = FindPresent(proxy_camera_id)) return camera->id;
  return InvalidArgumentErrorBuilder() << "Couldn't find the CameraId corresponding to the proxy camera ID ("
                                       << proxy_camera_id << ")";
}

const ProxyModelDataController::ProxyCamera* ProxyModelDataController::FindPresent(ProxyCameraId camera) const {
  for (const auto& known : proxy_cameras_) {
    if (known->present && known->id.GetProxyCameraId() == camera) return known.get();
  }
  return nullptr;
}

// Also of a camera that has gone since.
StatusOr<const ProxyModelDataController::ProxyCamera*> ProxyModelDataController::FindRecord(
    const CameraId& camera) const {
  const MutexLock lock(mutex_);
  for (const auto& known : proxy_cameras_) {
    if (known->id == camera) return known.get();
  }
  return InvalidArgumentErrorBuilder() << "Couldn't find the CameraId corresponding to the proxy camera ID ("
                                       << *camera.GetProxyCameraId() << ")";
}

Status ProxyModelDataController::CheckExists(ProxyCameraId camera) const {
  const auto ids = proxy_controller_->GetProxyCameraIds();
  if (!ids.ok()) LOG(WARNING) << "unable to get proxy cameras " << ids.status();
  if (ids.ok() && absl::c_linear_search(*ids, camera)) return OkStatus();
  return FailedPreconditionErrorBuilder() << "Proxy camera " << camera << " does not exist";
}

StatusOr<Span<const CameraId>> ProxyModelDataController::GetPhysicalCameraIds(const CameraId& camera) const {
  if (!camera.GetProxyCameraId()) return model_data_->GetPhysicalCameraIds(camera);
  RETURN_IF_ERROR(CheckExists(*camera.GetProxyCameraId()));
  return Span<const CameraId>();
}

bool ProxyModelDataController::IsLogicalCamera(const CameraId& camera) const {
  return !camera.GetProxyCameraId() && model_data_->IsLogicalCamera(camera);
}

bool ProxyModelDataController::IsPhysicalCameraOf(const CameraId& camera, const CameraId& other) const {
  return !camera.GetProxyCameraId() && model_data_->IsPhysicalCameraOf(camera, other);
}

StatusOr<const CameraCharacteristics*> ProxyModelDataController::GetCameraCharacteristics(
    const CameraId& camera) const {
  if (!camera.GetProxyCameraId()) return model_data_->GetCameraCharacteristics(camera);
  ASSIGN_OR_RETURN(const ProxyCamera* const record, FindRecord(camera));
  return record->characteristics.get();
}

StatusOr<CameraId> ProxyModelDataController::GetCameraIdFromZchCameraId(uint32_t framework_id) const {
  if (const auto camera = model_data_->GetCameraIdFromZchCameraId(framework_id); camera.ok()) return camera;
  return GetCameraIdFromProxyCameraId(framework_id);
}

StatusOr<CameraId> ProxyModelDataController::GetCameraIdFromZchCameraId(int32_t framework_id) const {
  return GetCameraIdFromZchCameraId(static_cast<uint32_t>(framework_id));
}

std::optional<uint32_t> ProxyModelDataController::GetCameraNumber(const CameraId& camera) const {
  return camera.GetProxyCameraId() ? std::nullopt : model_data_->GetCameraNumber(camera);
}

// The pictures of a remote camera are in one SDR and one HDR colour space, whatever this device's own are in.
void ProxyModelDataController::UpdateStreamColorSpace(const CameraId& camera, HwlStreamInfo* stream,
                                                      const CameraMetadata* session_params) const {
  const std::optional<uint32_t> remote = GetGlimwickTagValue(session_params);
  if (!remote || remote == camera.GetFrameworkId()) {
    return model_data_->UpdateStreamColorSpace(camera, stream, session_params);
  }
  if (stream->format != HalPixelFormat::IMPLEMENTATION_DEFINED) return;
  stream->data_space = stream->dynamic_range_profile == rezaz_api::DynamicRangeProfile::kStandard ? kSdr : kHlg;
}

StatusOr<const DefaultRequestSettings*> ProxyModelDataController::GetDefaultRequest(
    const CameraId& camera, RequestTemplate request_template) const {
  if (!camera.GetProxyCameraId()) return model_data_->GetDefaultRequest(camera, request_template);
  RETURN_IF_ERROR(CheckExists(*camera.GetProxyCameraId()));
  ASSIGN_OR_RETURN(const ProxyCamera* const record, FindRecord(camera));
  return record->default_requests.at(request_template).get();
}

StatusOr<const ResourceCost*> ProxyModelDataController::GetResourceCost(const CameraId& camera) const {
  if (!camera.GetProxyCameraId()) return model_data_->GetResourceCost(camera);
  RETURN_IF_ERROR(CheckExists(*camera.GetProxyCameraId()));
  return &ProxyResourceCost();
}

}  // namespace rezaz
