#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"

#include <algorithm>
#include <utility>

#include "absl/algorithm/container.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

using rezaz_api::ColorSpace;

constexpr Property<bool> kForceGraphRecycling{"vendor.camera.debug.force_graph_recycling", false,
                                              "whether a launch of the camera app and face unlock take over the last "
                                              "session's graph; unset: as the product has it"};

constexpr ColorSpace kSrgb = {ColorSpace::Standard::kBt709, ColorSpace::Transfer::kSrgb, ColorSpace::Range::kFull};
constexpr ColorSpace kDisplayP3 = {ColorSpace::Standard::kDciP3, ColorSpace::Transfer::kSrgb, ColorSpace::Range::kFull};
constexpr ColorSpace kBt709Video = {ColorSpace::Standard::kBt709, ColorSpace::Transfer::kSmpte170M,
                                    ColorSpace::Range::kFull};
constexpr ColorSpace kHlgVideo = {ColorSpace::Standard::kBt2020, ColorSpace::Transfer::kHlg,
                                  ColorSpace::Range::kLimited};

template <typename Map>
const typename Map::mapped_type* FindOrNull(const Map& map, const typename Map::key_type& key) {
  const auto found = map.find(key);
  return found != map.end() ? &found->second : nullptr;
}

Status NoProxyCamerasError() {
  return FailedPreconditionError("ModelSpecificDataControllerBase does not support proxy cameras");
}

Status UnknownCameraError(std::string_view missing, const CameraId& camera) {
  return InvalidArgumentErrorBuilder() << "Couldn't find " << missing << " for camera id(" << CameraIdToString(camera)
                                       << ")!";
}

bool WantsWideColorPreview(const CameraMetadata* session_params) {
  if (session_params == nullptr) return false;
  const auto wide_color = session_params->GetEntryData<uint8_t>(rezaz_vendor_tags::kWideColorPreview);
  return !wide_color.empty() && wide_color[0] != 0;
}

}  // namespace

bool ModelSpecificDataControllerBase::HasRearLogicalCamera() const {
  return std::ranges::any_of(camera_ids_, [this](const CameraId& camera) {
    return camera.GetModuleSpec().position == CameraPosition::kRear && IsLogicalCamera(camera);
  });
}

bool ModelSpecificDataControllerBase::IsLogicalCamera(const CameraId& camera) const {
  const auto* cameras = FindOrNull(physical_cameras_, camera);
  return cameras != nullptr && !cameras->empty();
}

StatusOr<Span<const CameraId>> ModelSpecificDataControllerBase::GetPhysicalCameraIds(const CameraId& camera) const {
  if (const auto* cameras = FindOrNull(physical_cameras_, camera)) return Span<const CameraId>(*cameras);
  return InvalidArgumentErrorBuilder() << "camera_id(" << CameraIdToString(camera) << ") is invalid logical id!";
}

StatusOr<Span<const CameraId>> ModelSpecificDataControllerBase::GetPublicPhysicalCameraIds(
    const CameraId& camera) const {
  if (const auto* cameras = FindOrNull(public_physical_cameras_, camera)) return Span<const CameraId>(*cameras);
  return InvalidArgumentErrorBuilder() << "camera_id(" << CameraIdToString(camera)
                                       << ") is invalid! Expect public camera ID";
}

bool ModelSpecificDataControllerBase::IsPhysicalCameraOf(const CameraId& camera, const CameraId& other) const {
  const auto* cameras = FindOrNull(physical_cameras_, camera);
  if (cameras == nullptr) return false;
  const auto* further = FindOrNull(public_physical_cameras_, camera);
  return absl::c_linear_search(*cameras, other) || (further != nullptr && absl::c_linear_search(*further, other));
}

StatusOr<absl::flat_hash_map<uint32_t, std::vector<CameraId>>> ModelSpecificDataControllerBase::GetPhysicalCameraIdMap()
    const {
  absl::flat_hash_map<uint32_t, std::vector<CameraId>> map;
  for (const CameraId& camera : camera_ids_) {
    ASSIGN_OR_RETURN(const Span<const CameraId> physical, GetPhysicalCameraIds(camera));
    std::vector<CameraId> all(physical.begin(), physical.end());
    if (const auto* further = FindOrNull(public_physical_cameras_, camera)) {
      all.insert(all.end(), further->begin(), further->end());
    }
    map.try_emplace(camera.GetVorivuCameraHalIdDeprecated(), std::move(all));
  }
  return map;
}

bool ModelSpecificDataControllerBase::ArePhysicalCamerasCompatible(const CameraId& logical, const CameraId& first,
                                                                   const CameraId& second) const {
  if (!IsPhysicalCameraOf(logical, first) || !IsPhysicalCameraOf(logical, second)) return false;
  const auto* excluded = FindOrNull(exclusions_, first);
  return excluded == nullptr || !excluded->contains(second);
}

StatusOr<CameraId> ModelSpecificDataControllerBase::AddProxyCamera(uint32_t, std::unique_ptr<CameraCharacteristics>) {
  return NoProxyCamerasError();
}

Status ModelSpecificDataControllerBase::RemoveProxyCamera(uint32_t) { return NoProxyCamerasError(); }

StatusOr<CameraId> ModelSpecificDataControllerBase::GetCameraIdFromProxyCameraId(uint32_t) const {
  return NoProxyCamerasError();
}

StatusOr<const CameraCharacteristics*> ModelSpecificDataControllerBase::GetCameraCharacteristics(
    const CameraId& camera) const {
  const auto* characteristics = FindOrNull(characteristics_, camera);
  if (characteristics == nullptr) return UnknownCameraError("CameraCharacteristics", camera);
  return characteristics->get();
}

StatusOr<const DefaultRequestSettings*> ModelSpecificDataControllerBase::GetDefaultRequest(
    const CameraId& camera, RequestTemplate request_template) const {
  const DefaultRequestMap* requests = FindOrNull(default_requests_, camera);
  if (requests == nullptr) return UnknownCameraError("the default request map", camera);
  if (const auto* settings = FindOrNull(*requests, request_template)) return settings->get();
  return InvalidArgumentErrorBuilder() << "Couldn't find the default requests for RequestTemplate("
                                       << static_cast<uint32_t>(request_template) << ")!";
}

StatusOr<const ResourceCost*> ModelSpecificDataControllerBase::GetResourceCost(const CameraId& camera) const {
  if (const ResourceCost* cost = FindOrNull(resource_costs_, camera)) return cost;
  return UnknownCameraError("the ResourceCost", camera);
}

StatusOr<CameraId> ModelSpecificDataControllerBase::GetCameraIdFromZchCameraId(uint32_t framework_id) const {
  if (auto found = FindCamera([&](const CameraId& camera) { return camera.GetFrameworkId() == framework_id; }))
    return *found;
  return NotFoundErrorBuilder() << "Couldn't find the CameraId corresponding to the ZCH camera ID (" << framework_id
                                << ")";
}

StatusOr<CameraId> ModelSpecificDataControllerBase::GetCameraIdFromZchCameraId(int32_t framework_id) const {
  return GetCameraIdFromZchCameraId(static_cast<uint32_t>(framework_id));
}

StatusOr<CameraId> ModelSpecificDataControllerBase::GetCameraIdFromInternalId(uint32_t internal_id) const {
  if (auto found = FindCamera([&](const CameraId& camera) { return camera.GetInternalId() == internal_id; }))
    return *found;
  return NotFoundErrorBuilder() << "Couldn't find the CameraId corresponding to the internal camera ID (" << internal_id
                                << ")";
}

StatusOr<CameraId> ModelSpecificDataControllerBase::GetCameraIdFromModuleSpec(const ModuleSpec& module) const {
  if (auto found = FindCamera([&](const CameraId& camera) { return camera.GetModuleSpec() == module; })) return *found;
  return NotFoundErrorBuilder() << "Couldn't find the CameraId which has " << module;
}

StatusOr<const ModelSpecificDataController::SessionSettingCombinations*>
ModelSpecificDataControllerBase::FindFirstCameraRecord(const CameraId& camera) const {
  return FindOrNull(unsupported_settings_, camera);
}

StatusOr<const std::vector<ZoomLimitedCombination>*> ModelSpecificDataControllerBase::FindSecondCameraRecord(
    const CameraId& camera) const {
  return FindOrNull(zoom_limits_, camera);
}

void ModelSpecificDataControllerBase::UpdateStreamColorSpace(const CameraId&, HwlStreamInfo* stream,
                                                             const CameraMetadata* session_params) const {
  if (stream->format != HalPixelFormat::IMPLEMENTATION_DEFINED) return;
  if (stream->dynamic_range_profile != rezaz_api::DynamicRangeProfile::kStandard) {
    stream->data_space = kHlgVideo;
  } else if (IsPreviewUseCase(stream->use_case, stream->usage)) {
    stream->data_space = WantsWideColorPreview(session_params) ? kDisplayP3 : kSrgb;
  } else {
    stream->data_space = kBt709Video;
  }
}

absl::flat_hash_set<uint32_t> ModelSpecificDataControllerBase::GetCameraIdsForGraphRecycling() const {
  const std::optional<bool> forced = kForceGraphRecycling.Find();
  if (!forced) return graph_recycling_ids_;
  if (*forced) return {0, 1};
  return {};
}

std::optional<uint32_t> ModelSpecificDataControllerBase::GetCameraNumber(const CameraId& camera) const {
  const uint32_t* number = FindOrNull(warp_mesh_margins_, camera);
  return number != nullptr ? std::optional(*number) : std::nullopt;
}

bool ModelSpecificDataControllerBase::HasSensorModeEntry(const SensorModeEntry& entry) const {
  return absl::c_linear_search(binned_videos_, entry);
}

int32_t ModelSpecificDataControllerBase::GetPaKillDuringLaunchLevel() const {
  return ExperimentFlag("pa_kill_during_launch_multi_level_flag", 0).GetIntValue();
}

void ModelSpecificDataControllerBase::ValidateLogicalCameraMap(LogicalCameraMap map) {
  for (const auto& [logical_camera_id, physical_cameras] : map) {
    if (physical_cameras.empty()) continue;
    const ModuleSpec& expected =
        logical_camera_id.GetCameraCharacteristics()->logical_multi_camera.default_sensor_module_spec;
    const ModuleSpec& first = physical_cameras.front().GetModuleSpec();
    CHECK(expected == first)
        << "The first physical camera must be default camera of logical camera. Expected module spec: " << expected
        << ", but got: " << first;
  }
  physical_cameras_ = std::move(map);
}

std::optional<CameraId> ModelSpecificDataControllerBase::FindCamera(
    absl::FunctionRef<bool(const CameraId&)> matches) const {
  for (const LogicalCameraMap* table : {&physical_cameras_, &public_physical_cameras_}) {
    for (const auto& [camera, behind] : *table) {
      if (matches(camera)) return camera;
      if (const auto found = std::ranges::find_if(behind, matches); found != behind.end()) return *found;
    }
  }
  return std::nullopt;
}

}  // namespace rezaz
