#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"

#include <cerrno>
#include <utility>

#include "platform/android/properties.h"
#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/profiling/camera_latency_profiler.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/session/power_hal_slot.h"
#include "rezaz_hwl/session/zoom_ratio_mapper_hwl_impl.h"
#include "rezaz_hwl/streams/session_setting_matching.h"
#include "rezaz_hwl/streams/stream_validation.h"

namespace rezaz {
namespace {

using MetadataHolder = CameraDeviceSessionHwlImpl::MetadataHolder;

// Session parameters that a running graph can follow.
constexpr uint32_t kTagsWithoutReconfiguration[] = {
    ANDROID_CONTROL_SCENE_MODE,       rezaz_vendor_tags::kEisMode,
    rezaz_vendor_tags::kLookaheadEis, rezaz_vendor_tags::kAdaptiveStreamRequest,
    rezaz_vendor_tags::kSessionHint1, rezaz_vendor_tags::kSessionHint2,
    rezaz_vendor_tags::kSessionHint3,
};

// Null for broken parameters.
MetadataHolder ParametersThatShapeTheGraph(const zch::HalCameraMetadata& session_params) {
  MetadataHolder params =
      zch::IsAbsentOrSound(&session_params) ? zch::HalCameraMetadata::Clone(&session_params) : nullptr;
  if (params == nullptr) return nullptr;
  for (const uint32_t tag : kTagsWithoutReconfiguration) params->Erase(tag);
  if (!GetBoolProperty("persist.vendor.camera.debug.glimwick_enabled", true)) {
    params->Erase(rezaz_vendor_tags::kGlimwickCameraId);
  }
  return params;
}

// The program's own characteristics and defaults must convert.
MetadataHolder ConvertOrDie(const CameraMetadata& metadata, std::string_view what, std::string_view operation,
                            std::string_view whose = "") {
  MetadataHolder converted = ConvertMetadataFromRezazToZch(metadata);
  if (converted != nullptr) return converted;
  LOG(ERROR) << what << " conversion to ZCH failed, " << whose << "dumping metadata...";
  LOG(ERROR) << MetadataToString(metadata, /*verbosity=*/1, /*indent=*/2);
  LOG(FATAL) << operation << ": ConvertMetadataFromRezazToZch() failed!";
}

}  // namespace

std::unique_ptr<vorivu::camera_common::Profiler> MakeLatencyProfiler(int32_t option) {
  if ((option & vorivu::camera_common::Profiler::kKeepLatencies) == 0) return nullptr;
  return std::make_unique<CameraLatencyProfiler>(option);
}

bool IsBufferManagementEnabled() { return property_get_bool("vendor.camera.debug.rezaz_buffer_management", true); }

std::unique_ptr<CameraDeviceSessionHwlImpl> CameraDeviceSessionHwlImpl::Create(
    uint32_t camera_id, std::unique_ptr<CameraDeviceSessionManager> session_manager, ClosedCallback on_session_closed,
    std::function<uint64_t()> device_state_getter) {
  PerfTrace trace(0, "Create");
  if (session_manager == nullptr) {
    LOG(ERROR) << "session_manager is nullptr!";
    return nullptr;
  }
  SetProcessPowerHal(session_manager->GetPowerHintProvider());
  std::unique_ptr<CameraDeviceSessionHwlImpl> session(new CameraDeviceSessionHwlImpl(
      camera_id, std::move(session_manager), std::move(on_session_closed), std::move(device_state_getter)));
  if (const status_t status = session->Initialize(); status != OK) {
    LOG(ERROR) << "Initialize() failed!, errno: " << status;
    return nullptr;
  }
  LOG(INFO) << "Created CameraDeviceSessionHwlImpl for camera " << camera_id;
  return session;
}

CameraDeviceSessionHwlImpl::CameraDeviceSessionHwlImpl(uint32_t camera_id,
                                                       std::unique_ptr<CameraDeviceSessionManager> session_manager,
                                                       ClosedCallback on_session_closed,
                                                       std::function<uint64_t()> device_state_getter)
    : camera_id_(camera_id),
      device_state_getter_(std::move(device_state_getter)),
      buffer_management_enabled_(IsBufferManagementEnabled()),
      force_crash_on_debug_tags_(GetBoolProperty("debug.camera.rezaz.force_crash_debug_metadata_tag_detected", false)),
      on_session_closed_(std::move(on_session_closed)),
      session_manager_(std::move(session_manager)) {}

status_t CameraDeviceSessionHwlImpl::Initialize() {
  const Status status =
      session_manager_->SetObserver(this, &gralloc_proxy_, buffer_management_enabled_ ? this : nullptr);
  if (!status.ok()) {
    LOG(ERROR) << "session_manager_->SetCallbacks() failed, " << status;
    return -ENODEV;
  }
  const CameraDescription camera =
      DescribeCamera(camera_id_, session_manager_->GetSessionCameraCharacteristics(), *session_manager_);
  is_front_camera_ = IsFrontFacing(*camera.characteristics);
  is_logical_camera_ = camera.physical_characteristics.size() > 1;

  if (force_crash_on_debug_tags_) {
    LOG(INFO) << "debug.rezaz_force_crash_debug_metadata_tag_detected enabled!";
    ConvertAndCheckDebugOnlyTags(*camera.characteristics, MetadataKind::kCharacteristics, camera_id_);
    for (const auto& [id, physical] : camera.physical_characteristics) {
      if (physical != nullptr) ConvertAndCheckDebugOnlyTags(*physical, MetadataKind::kPhysicalCharacteristics, id);
    }
  }
  return OK;
}

CameraDeviceSessionHwlImpl::~CameraDeviceSessionHwlImpl() {
  PerfTrace trace(0, "~CameraDeviceSessionHwlImpl");
  AwaitBuild();
  if (pipelines_built_) {
    LOG(WARNING) << "Pipeline is not destroyed, stop the processing graph";
    MutexLock lock(session_mutex_);  // the device may be dumping this session
    StopAndRemoveCamera();
  }
  SetProcessPowerHal({});
  if (on_session_closed_) on_session_closed_(this);
  LOG(INFO) << "Destroyed CameraDeviceSessionHwlImpl for camera " << camera_id_;
}

void CameraDeviceSessionHwlImpl::DumpState(int fd) {
  MutexLock lock(session_mutex_);
  session_manager_->DumpGraphState(fd);
}

void CameraDeviceSessionHwlImpl::SetSessionCallbacks(const zch::SessionCallbacks& callbacks) {
  MutexLock lock(shared_state_mutex_);
  session_callbacks_ = callbacks;
}

zch::SessionCallbacks CameraDeviceSessionHwlImpl::GetSessionCallbacks() const {
  MutexLock lock(shared_state_mutex_);
  return session_callbacks_;
}

std::shared_ptr<RequestManager> CameraDeviceSessionHwlImpl::GetRequestManager() const {
  MutexLock lock(shared_state_mutex_);
  return request_manager_;
}

CameraDeviceSessionHwlImpl::Configuration CameraDeviceSessionHwlImpl::GetConfiguration() const {
  MutexLock lock(shared_state_mutex_);
  return configuration_;
}

uint32_t CameraDeviceSessionHwlImpl::GetCameraId() const {
  PerfTrace trace(0, "GetCameraId");
  return camera_id_;
}

status_t CameraDeviceSessionHwlImpl::GetCameraCharacteristics(MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* own = session_manager_->GetSessionCameraCharacteristics();
  if (own == nullptr) return Refuse(-ENOSYS, "device_manager_->GetCameraCharacteristics() failed!");
  *characteristics = ConvertOrDie(*own, "CameraCharacteristics", "GetCameraCharacteristics");
  if (!buffer_management_enabled_) (*characteristics)->Erase(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION);
  return OK;
}

status_t CameraDeviceSessionHwlImpl::GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                                                      MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetPhysicalCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* physical = session_manager_->GetPhysicalCameraCharacteristics(physical_camera_id);
  if (physical == nullptr) {
    LOG(ERROR) << "device_manager_->GetPhysicalCameraCharacteristics() failed!, physical_camera_id: "
               << physical_camera_id;
    return -ENOSYS;
  }
  *characteristics = ConvertOrDie(*physical, "PhysicalCameraCharacteristics", "GetPhysicalCameraCharacteristics",
                                  StrCat("physical_camera_id: ", physical_camera_id, ", "));
  if (!buffer_management_enabled_) (*characteristics)->Erase(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION);
  return OK;
}

std::vector<uint32_t> CameraDeviceSessionHwlImpl::GetPhysicalCameraIds() const {
  PerfTrace trace(0, "GetPhysicalCameraIds");
  return session_manager_->GetPhysicalCameraIds();
}

bool CameraDeviceSessionHwlImpl::CanStreamSimultaneously(uint32_t first_camera_id, uint32_t second_camera_id) const {
  PerfTrace trace(0, "CanStreamSimultaneously");
  return session_manager_->ArePhysicalCamerasCompatible(first_camera_id, second_camera_id);
}

uint32_t CameraDeviceSessionHwlImpl::GetMaxActiveCameraDevices() const {
  return session_manager_->GetMaxConcurrentCameraDevices();
}

status_t CameraDeviceSessionHwlImpl::ConstructDefaultRequestSettings(zch::RequestTemplate type,
                                                                     MetadataHolder* default_settings) {
  PerfTrace trace(0, "ConstructDefaultRequestSettings");
  if (default_settings == nullptr) return Refuse(-EINVAL, "default_settings is nullptr!");
  RequestTemplate request_template;
  if (const status_t status = ConvertRequestTemplateFromZch(type, &request_template); status != OK) {
    LOG(ERROR) << "Unsupported RequestTemplate: " << EnumToValue(type);
    return status;
  }
  const auto settings = session_manager_->ConstructDefaultRequestSettings(request_template);
  if (settings == nullptr) {
    LOG(ERROR) << "session_manager_->ConstructDefaultRequestSettings(" << EnumToValue(request_template) << ") failed!";
    return -EINVAL;
  }
  *default_settings = ConvertOrDie(*settings, "DefaultRequests", "ConstructDefaultRequestSettings");
  if (force_crash_on_debug_tags_) CheckDebugOnlyTags(**default_settings, MetadataKind::kDefaultRequest, camera_id_);
  return OK;
}

bool CameraDeviceSessionHwlImpl::IsStreamConfigurationSupported(const zch::StreamConfiguration& config) const {
  const bool supported = zch::IsAbsentOrSound(config.session_params.get()) &&
                         !MatchesUnsupportedCombination(config, session_manager_->FindModelCameraRecord());
  LOG(INFO) << "CameraDeviceSessionHwlImpl::IsStreamConfigurationSupported " << supported;
  return supported;
}

status_t CameraDeviceSessionHwlImpl::IsReconfigurationRequired(const zch::HalCameraMetadata* old_session,
                                                               const zch::HalCameraMetadata* new_session,
                                                               bool* reconfiguration_required) const {
  if (old_session == nullptr || new_session == nullptr || reconfiguration_required == nullptr) {
    return Refuse(-EINVAL, "old_session or new_session or reconfiguration_required is nullptr");
  }
  *reconfiguration_required = true;
  const MetadataHolder before = ParametersThatShapeTheGraph(*old_session);
  const MetadataHolder after = ParametersThatShapeTheGraph(*new_session);
  if (before == nullptr || after == nullptr) return OK;

  const Configuration configuration = GetConfiguration();
  const zch::StreamConfigurationMode mode = configuration.overall_operation_mode;
  if (mode == zch::StreamConfigurationMode::kConstrainedHighSpeed || configuration.vendor_batch_mode) {
    if (!zch::IsHighSpeedModeFpsCompatible(mode, before.get(), after.get())) return OK;
    LOG(INFO) << "High speed mode fps compatible";
  } else {
    if (!zch::IsSessionParameterCompatible(before.get(), after.get())) return OK;
    if (const auto fps = after->Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE); !fps.empty()) {
      session_manager_->SetPowerHintFlag(/*fixed_frame_rate=*/fps.size() == 2 && fps[0] == 30 && fps[1] == 30);
    }
    LOG(INFO) << "Session parameter compatible";
  }
  *reconfiguration_required = false;
  return OK;
}

std::set<int32_t> CameraDeviceSessionHwlImpl::GetHalManagedStreamIds(const zch::StreamConfiguration& config) const {
  std::set<int32_t> ids;
  for (const zch::Stream& stream : config.streams) ids.insert(stream.id);
  return ids;
}

int32_t CameraDeviceSessionHwlImpl::GetStreamBufferPrefetchSize() const {
  return session_manager_->GetStreamBufferPrefetchSize();
}

status_t CameraDeviceSessionHwlImpl::CheckResultMetadata(zch::HalCameraMetadata* metadata) const {
  return metadata != nullptr ? OK : Refuse(-EINVAL, "metadata is nullptr!");
}

std::unique_ptr<zch::ZoomRatioMapperHwl> CameraDeviceSessionHwlImpl::CreateZoomRatioMapperHwl() {
  const CameraMetadata* characteristics = session_manager_->GetSessionCameraCharacteristics();
  if (characteristics == nullptr) LOG(ERROR) << "Couldn't retrieve the camera characteristics object.";
  return std::make_unique<ZoomRatioMapperHwlImpl>(characteristics);
}

status_t CameraDeviceSessionHwlImpl::SetSessionData(uint32_t /*key*/, uint64_t /*value*/) {
  PerfTrace trace(0, "SetSessionData");
  return OK;
}

status_t CameraDeviceSessionHwlImpl::GetSessionData(uint32_t /*key*/, uint64_t* /*value*/) const {
  PerfTrace trace(0, "GetSessionData");
  return OK;
}

std::unique_ptr<vorivu::camera_common::Profiler> CameraDeviceSessionHwlImpl::GetProfiler(uint32_t /*camera_id*/,
                                                                                         int32_t option) {
  return MakeLatencyProfiler(option);
}

}  // namespace rezaz
