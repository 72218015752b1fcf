#include "rezaz_hwl/camera_device_hwl_impl.h"

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "platform/camera_framework/hal_utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz_hwl/conversion/metadata_conversions.h"
#include "rezaz_hwl/conversion/type_conversions.h"
#include "rezaz_hwl/dump_for_reader.h"
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz_hwl/session/camera_stage_report.h"
#include "rezaz_hwl/streams/session_setting_matching.h"
#include "rezaz_hwl/streams/stream_validation.h"

namespace rezaz {
namespace {

using MetadataHolder = CameraDeviceHwlImpl::MetadataHolder;

constexpr uint32_t kMaxResourceCost = 102;

// Of the open sessions of all cameras.
std::atomic<uint32_t> consumed_resource_cost = 0;

// What was consumed before, or nothing when the cost does not fit.
std::optional<uint32_t> ReserveResourceCost(uint32_t cost) {
  uint32_t consumed = consumed_resource_cost;
  while (cost <= kMaxResourceCost - consumed) {
    if (consumed_resource_cost.compare_exchange_weak(consumed, consumed + cost)) return consumed;
  }
  LOG(ERROR) << "Resource cost exceeds the limit(" << kMaxResourceCost << "), consumed cost: " << consumed
             << ", requested cost: " << cost;
  return std::nullopt;
}

// The camera's only session holds this until its end, whichever device object has opened it. Null while a session of
// that camera does, or of one that shares its sensors, which the framework should have closed first.
std::shared_ptr<const void> TakeCamera(uint32_t camera_id, const std::vector<uint32_t>& conflicting_cameras) {
  static Mutex mutex;
  static std::set<uint32_t> cameras_in_use ABSL_GUARDED_BY(mutex);
  MutexLock lock(mutex);
  const auto conflict = std::ranges::find_first_of(conflicting_cameras, cameras_in_use);
  if (conflict != conflicting_cameras.end()) return nullptr;
  const auto [camera, is_free] = cameras_in_use.insert(camera_id);
  if (!is_free) return nullptr;
  return {&*camera, [camera_id](const void*) {
            MutexLock lock(mutex);
            cameras_in_use.erase(camera_id);
          }};
}

void FillFrameworkVendorTags(zch::HalCameraMetadata& characteristics) {
  characteristics.Set<int32_t>(zch::kPayloadFrames, 1);
  const auto capabilities = characteristics.Get<uint8_t>(ANDROID_REQUEST_AVAILABLE_CAPABILITIES);
  if (std::ranges::count(capabilities, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA) == 0) return;
  const auto physical_ids = characteristics.Get<uint8_t>(ANDROID_LOGICAL_MULTI_CAMERA_PHYSICAL_IDS);
  if (!physical_ids.empty()) characteristics.Set(zch::kDefaultPhysicalCamId, ParseLeadingCameraId(physical_ids));
}

status_t Convert(const CameraMetadata& metadata, MetadataHolder* converted) {
  *converted = ConvertMetadataFromRezazToZch(metadata);
  return *converted != nullptr ? OK : Refuse(-ENOSYS, "ConvertMetadataFromRezazToZch() failed!");
}

bool IsFirstParty(const zch::StreamConfiguration& config) {
  if (config.session_params == nullptr) return false;
  const auto flag = config.session_params->Get<uint8_t>(rezaz_vendor_tags::kFirstPartyCamera);
  return !flag.empty() && flag[0] != 0;
}

}  // namespace

std::unique_ptr<CameraDeviceHwlImpl> CameraDeviceHwlImpl::Create(uint32_t camera_id,
                                                                 std::unique_ptr<CameraDeviceManager> device_manager,
                                                                 zch::CameraProviderCallbacks provider_callbacks,
                                                                 std::function<uint64_t()> device_state_getter) {
  PerfTrace trace(0, "Create");
  if (device_manager == nullptr) {
    LOG(ERROR) << "device_manager is nullptr!";
    return nullptr;
  }
  std::unique_ptr<CameraDeviceHwlImpl> device(new CameraDeviceHwlImpl(
      camera_id, std::move(device_manager), std::move(provider_callbacks), std::move(device_state_getter)));
  if (const Status status = device->device_manager_->SetObserver(device.get()); !status.ok()) {
    LOG(ERROR) << status;
    LOG(ERROR) << "Initialize() failed!, errno: " << -ENODEV;
    return nullptr;
  }
  const CameraMetadata* characteristics = device->device_manager_->GetCameraCharacteristics();
  CHECK(characteristics != nullptr);
  device->is_front_camera_ = IsFrontFacing(*characteristics);
  device->is_logical_camera_ = device->GetPhysicalCameraIds().size() > 1;
  LOG(INFO) << "Created CameraDeviceHwlImpl for camera " << camera_id;
  return device;
}

CameraDeviceHwlImpl::CameraDeviceHwlImpl(uint32_t camera_id, std::unique_ptr<CameraDeviceManager> device_manager,
                                         zch::CameraProviderCallbacks provider_callbacks,
                                         std::function<uint64_t()> device_state_getter)
    : camera_id_(camera_id),
      provider_callbacks_(std::move(provider_callbacks)),
      device_state_getter_(std::move(device_state_getter)),
      device_manager_(std::move(device_manager)) {}

CameraDeviceHwlImpl::~CameraDeviceHwlImpl() {
  MutexLock lock(sessions_mutex_);
  for (CameraDeviceSessionHwlImpl* session : sessions_) {
    ReleaseCostOf(session);
    session->ForgetDevice();
  }
}

uint32_t CameraDeviceHwlImpl::GetCameraId() const {
  PerfTrace trace(0, "GetCameraId");
  return camera_id_;
}

status_t CameraDeviceHwlImpl::GetResourceCost(zch::CameraResourceCost* cost) const {
  PerfTrace trace(0, "GetResourceCost");
  if (cost == nullptr) return Refuse(-EINVAL, "cost is nullptr!");
  const CameraResourceCost* own = device_manager_->GetResourceCost();
  if (own == nullptr) return Refuse(-ENOSYS, "device_manager_->GetResourceCost() returned nullptr!");
  *cost = *own;
  return OK;
}

status_t CameraDeviceHwlImpl::GetCameraCharacteristics(MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* own = device_manager_->GetCameraCharacteristics();
  if (own == nullptr) return Refuse(-ENOSYS, "device_manager_->GetCameraCharacteristics() failed!");
  if (const status_t status = Convert(*own, characteristics); status != OK) return status;
  if (!IsBufferManagementEnabled()) (*characteristics)->Erase(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION);
  FillFrameworkVendorTags(**characteristics);
  return OK;
}

status_t CameraDeviceHwlImpl::GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                                               MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetPhysicalCameraCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  const CameraMetadata* physical = device_manager_->GetPhysicalCameraCharacteristics(physical_camera_id);
  if (physical == nullptr) {
    LOG(ERROR) << "device_manager_->GetPhysicalCameraCharacteristics() failed!, physical_camera_id: "
               << physical_camera_id;
    return -EINVAL;
  }
  if (const status_t status = Convert(*physical, characteristics); status != OK) return status;
  FillFrameworkVendorTags(**characteristics);
  return OK;
}

status_t CameraDeviceHwlImpl::GetSessionCharacteristics(const zch::StreamConfiguration& session_config,
                                                        MetadataHolder* characteristics) const {
  PerfTrace trace(0, "GetSessionCharacteristics");
  if (characteristics == nullptr) return Refuse(-EINVAL, "characteristics is nullptr!");
  if (!IsStreamCombinationSupported(session_config, /*check_session_settings=*/true)) {
    LOG(WARNING) << "GetSessionCharacteristics failed since IsStreamCombinationSupported returns false.";
    return -ENOSYS;
  }
  StatusOr<SessionZoom> zoom = InitializeSessionCharacteristics(device_manager_->GetCameraCharacteristics());
  if (!zoom.ok()) {
    LOG(ERROR) << "InitializeSessionCharacteristics failed: " << zoom.status();
    return zch::kUnknownError;
  }
  const auto* limits = device_manager_->FindZoomLimits().value_or(nullptr);
  if (limits != nullptr && !LimitSessionZoom(session_config, *limits, &*zoom)) return -EINVAL;

  const float range[] = {zoom->min_ratio, zoom->max_ratio};
  *characteristics = zch::HalCameraMetadata::Create(/*entry_capacity=*/2, sizeof(range) + sizeof(float));
  if (*characteristics == nullptr) return -ENOMEM;
  (*characteristics)->Set<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE, range);
  (*characteristics)->Set(ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM, zoom->max_digital_zoom);
  LOG(VERBOSE) << "ANDROID_CONTROL_ZOOM_RATIO_RANGE (" << range[0] << ", " << range[1] << ")";
  LOG(VERBOSE) << "ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM " << zoom->max_digital_zoom;
  return OK;
}

status_t CameraDeviceHwlImpl::ConstructDefaultRequestSettings(zch::RequestTemplate type,
                                                              MetadataHolder* default_settings) {
  PerfTrace trace(0, "ConstructDefaultRequestSettings");
  if (default_settings == nullptr) return Refuse(-EINVAL, "default_settings is nullptr!");
  RequestTemplate request_template;
  if (const status_t status = ConvertRequestTemplateFromZch(type, &request_template); status != OK) {
    LOG(ERROR) << "Unsupported RequestTemplate: " << EnumToValue(type);
    return status;
  }
  const auto settings = device_manager_->ConstructDefaultRequestSettings(request_template);
  if (settings != nullptr) return Convert(*settings, default_settings);
  LOG(ERROR) << "device_manager_->ConstructDefaultRequestSettings(" << EnumToValue(request_template) << ") failed!";
  return -EINVAL;
}

bool CameraDeviceHwlImpl::IsStreamCombinationSupported(const zch::StreamConfiguration& stream_config,
                                                       bool check_session_settings) const {
  if (!zch::IsAbsentOrSound(stream_config.session_params.get())) {
    LOG(ERROR) << "The session parameters are broken";
    return false;
  }
  const CameraDescription camera =
      DescribeCamera(camera_id_, device_manager_->GetCameraCharacteristics(), *device_manager_);
  if (!ValidateStreamConfigurationMode(stream_config.operation_mode, *camera.characteristics)) return false;

  if (is_logical_camera_ && !IsFirstParty(stream_config) && !CanPhysicalStreamsRunTogether(stream_config)) return false;
  const auto get_position = [this](uint32_t id) { return device_manager_->GetModulePosition(id); };
  if (is_logical_camera_ && is_front_camera_ &&
      !ValidateLogicalFrontCamera(stream_config.streams, GetPhysicalCameraIds(), get_position,
                                  device_state_getter_())) {
    return false;
  }
  if (!ValidateStreamCombination(stream_config, camera, is_logical_camera_)) return false;
  if (!check_session_settings) return true;

  const auto unsupported = device_manager_->FindUnsupportedSettings();
  if (unsupported.ok()) return !MatchesUnsupportedCombination(stream_config, *unsupported);
  LOG(WARNING) << "GetUnsupportedSessionSettingCombinations failed. Skip the session setting check as there is no "
                  "valid unsupported feature combinations."
               << unsupported.status();
  return true;
}

bool CameraDeviceHwlImpl::CanPhysicalStreamsRunTogether(const zch::StreamConfiguration& config) const {
  for (auto a = config.streams.begin(); a != config.streams.end(); ++a) {
    for (auto b = a + 1; b != config.streams.end(); ++b) {
      const bool take_turns = a->group_id != -1 && a->group_id == b->group_id;
      if (!a->is_physical_camera_stream || !b->is_physical_camera_stream || take_turns) continue;
      if (device_manager_->ArePhysicalCamerasCompatible(a->physical_camera_id, b->physical_camera_id)) continue;
      LOG(ERROR) << "cam " << a->physical_camera_id << " and cam " << b->physical_camera_id
                 << " cannot stream simultaneously";
      return false;
    }
  }
  return true;
}

status_t CameraDeviceHwlImpl::SetTorchMode(zch::TorchMode mode) {
  PerfTrace trace(0, "SetTorchMode");
  return mode == zch::TorchMode::kOn
             ? SwitchTorch(rezaz_api::TorchMode::kOn, RezazTorchModeStatus::kAvailableOn, "SetTorchMode")
             : SwitchTorch(rezaz_api::TorchMode::kOff, RezazTorchModeStatus::kAvailableOff, "SetTorchMode");
}

status_t CameraDeviceHwlImpl::SwitchTorch(rezaz_api::TorchMode mode, RezazTorchModeStatus status,
                                          std::string_view operation) {
  if (const Status switched = device_manager_->SetTorchMode(mode); !switched.ok()) {
    LOG(ERROR) << switched;
    return -ENOSYS;
  }
  if (const Status notified = device_manager_->NotifyTorchStatus(status); !notified.ok()) {
    LOG(ERROR) << operation << ": " << notified;
    return -ENOSYS;
  }
  device_manager_->NotifyTorchState(mode == rezaz_api::TorchMode::kOn ? 1 : 0);
  return OK;
}

status_t CameraDeviceHwlImpl::TurnOnTorchWithStrengthLevel(int32_t strength_level) {
  PerfTrace trace(0, "TurnOnTorchWithStrengthLevel");
  if (device_manager_->GetTorchStatus() == RezazTorchModeStatus::kNotAvailable) return -EBADMSG;
  const uint32_t max_level = device_manager_->GetMaxTorchStrengthLevel();
  if (strength_level < 1 || std::cmp_greater(strength_level, max_level)) {
    LOG(ERROR) << "Torch strength level(" << strength_level << ") is not supported, max_level: " << max_level;
    return -EINVAL;
  }
  if (const Status status = device_manager_->TurnOnTorchWithStrengthLevel(strength_level); !status.ok()) {
    LOG(ERROR) << "CameraDeviceManager::TurnOnTorchWithStrengthLevel failed" << status;
    return -ENODEV;
  }
  if (const Status status = device_manager_->NotifyTorchStatus(RezazTorchModeStatus::kAvailableOn); !status.ok()) {
    LOG(ERROR) << "TurnOnTorchWithStrengthLevel: " << status;
    return -ENODEV;
  }
  device_manager_->NotifyTorchState(strength_level);
  return OK;
}

status_t CameraDeviceHwlImpl::GetTorchStrengthLevel(int32_t* strength_level) const {
  PerfTrace trace(0, "GetTorchStrengthLevel");
  if (device_manager_->GetTorchStatus() == RezazTorchModeStatus::kNotAvailable) return -EBADMSG;
  *strength_level = device_manager_->GetTorchStrengthLevel();
  return OK;
}

int32_t CameraDeviceHwlImpl::OnTorchStatusChanged(RezazTorchModeStatus status) {
  zch::TorchModeStatus converted;
  if (const status_t result = ConvertTorchModeStatusToZch(status, &converted); result != OK) {
    LOG(ERROR) << "Unsupported RezazTorchModeStatus: " << EnumToValue(status);
    return result;
  }
  if (provider_callbacks_.torch_status) provider_callbacks_.torch_status(camera_id_, converted);
  return OK;
}

status_t CameraDeviceHwlImpl::CreateCameraDeviceSessionHwlImpl(zch::CameraBufferAllocatorHwl* /*buffer_allocator*/,
                                                               std::unique_ptr<zch::CameraDeviceSessionHwl>* session) {
  return ReportCameraStage(camera_id_, camera_quor::CameraStage::kCreateSession, [&] { return OpenSession(session); });
}

status_t CameraDeviceHwlImpl::OpenSession(std::unique_ptr<zch::CameraDeviceSessionHwl>* session) {
  PerfTrace trace(0, "CreateCameraDeviceSessionHwlImpl");
  if (session == nullptr) return Refuse(-EINVAL, "session is nullptr!");
  const CameraResourceCost* cost = device_manager_->GetResourceCost();
  if (cost == nullptr) {
    LOG(ERROR) << "Failed to get resource cost for camera " << camera_id_;
    return -ENOSYS;
  }
  std::shared_ptr<const void> camera = TakeCamera(camera_id_, cost->conflicting_devices);
  if (camera == nullptr) {
    LOG(ERROR) << "Camera " << camera_id_ << ", or one that shares its sensors, is open already";
    return -EBUSY;
  }
  const std::optional<uint32_t> consumed_before = ReserveResourceCost(cost->resource_cost);
  if (!consumed_before) return -EUSERS;

  auto opened = CameraDeviceSessionHwlImpl::Create(
      camera_id_, device_manager_->CreateSession(device_state_getter_, /*is_sole_session=*/*consumed_before == 0),
      [this](CameraDeviceSessionHwlImpl* closed) { OnSessionClosed(closed); }, device_state_getter_);
  if (opened == nullptr) {
    consumed_resource_cost -= cost->resource_cost;
    session->reset();
    return Refuse(-ENOSYS, "CameraDeviceSessionHwlImpl::Create() failed!");
  }
  opened->Hold(std::move(camera));
  {
    MutexLock lock(sessions_mutex_);
    sessions_.push_back(opened.get());
  }
  *session = std::move(opened);

  if (device_manager_->GetTorchStatus() != RezazTorchModeStatus::kAvailableOn) return OK;
  return SwitchTorch(rezaz_api::TorchMode::kOff, RezazTorchModeStatus::kNotAvailable,
                     "CreateCameraDeviceSessionHwlImpl");
}

void CameraDeviceHwlImpl::OnSessionClosed(CameraDeviceSessionHwlImpl* session) {
  MutexLock lock(sessions_mutex_);
  if (std::erase(sessions_, session) == 0) return;
  if (device_manager_->GetTorchStatus() != RezazTorchModeStatus::kAvailableOn) {  // else it was switched on meanwhile
    CHECK_EQ(device_manager_->NotifyTorchStatus(RezazTorchModeStatus::kAvailableOff), OkStatus());
  }
  ReleaseCostOf(session);
}

void CameraDeviceHwlImpl::ReleaseCostOf(const CameraDeviceSessionHwlImpl* session) const {
  LOG(DEBUG) << "closing session(" << session << ") for camera id: " << camera_id_;
  consumed_resource_cost -= device_manager_->GetResourceCost()->resource_cost;
}

status_t CameraDeviceHwlImpl::DumpState(int fd) {
  PerfTrace trace(0, "DumpState");
  return DumpForReader(fd, [this](int file) {
    device_manager_->DumpTorchHistory(file);
    MutexLock lock(sessions_mutex_);
    for (CameraDeviceSessionHwlImpl* session : sessions_) session->DumpState(file);
  });
}

std::unique_ptr<vorivu::camera_common::Profiler> CameraDeviceHwlImpl::GetProfiler(uint32_t /*camera_id*/,
                                                                                  int32_t option) {
  return MakeLatencyProfiler(option);
}

}  // namespace rezaz
