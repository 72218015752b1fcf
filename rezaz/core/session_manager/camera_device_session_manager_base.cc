#include "rezaz/core/session_manager/camera_device_session_manager_base.h"

#include <chrono>
#include <utility>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/session_observer/session_observer_controller.h"
#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

constexpr auto kDeviceAnswerTimeout = std::chrono::seconds(3);

// They are the process's; each session that opens picks up what was changed meanwhile.
void RefreshTraceSettings() {
  constexpr int32_t kDebugBuildLevel = 5;
  InternalNativeScopedTrace::Init(/*force_on=*/false);
  InternalWrapperScopedTrace::Init(/*force_on=*/false);
  PerfTrace::SetTraceContestedLocks(GetBoolProperty("vendor.camera.debug.perf_trace_contested_locks", false));
  const bool is_user_build = SystemProperties::GetInstance().Get("ro.build.type", "") == "user";
  PerfTrace::SetLevel(GetIntProperty("vendor.camera.debug.perf_trace_level", is_user_build ? 0 : kDebugBuildLevel));
}

}  // namespace

StatusOr<SessionControllers> CameraDeviceSessionManagerBase::FindControllers(const DeviceContext* device_context) {
  CHECK_NE(device_context, nullptr);
  SessionControllers found;
  ASSIGN_OR_RETURN(found.model_data, device_context->GetController<ModelSpecificDataController>(),
                   "Failed to get ModelSpecificDataController!");
  ASSIGN_OR_RETURN(found.thread_pool, device_context->GetController<ThreadPoolController>(),
                   "Failed to get ThreadPoolController!");
  found.power_hal = device_context->GetController<PowerHalController>().value_or(nullptr);
  if (found.power_hal == nullptr) LOG(INFO) << "Failed to get PowerHalController! The session gives no power hints.";
  ASSIGN_OR_RETURN(found.graph_cache, device_context->GetController<GraphCachedDataController>(),
                   "Failed to get GraphCachedDataController!");
  return found;
}

CameraDeviceSessionManagerBase::CameraDeviceSessionManagerBase(SessionSetup setup, SessionControllers controllers)
    : camera_id_(setup.camera_id),
      device_context_(std::move(setup.device_context)),
      controllers_(std::move(controllers)),
      preferred_frequency_provider_(std::move(setup.preferred_frequency_provider)),
      camera_characteristics_(std::move(setup.camera_characteristics)),
      queries_(*controllers_.model_data, camera_id_, camera_characteristics_, android::base::ERROR),
      device_state_getter_(std::move(setup.device_state_getter)),
      is_sole_session_(setup.is_sole_session),
      log_requests_(GetBoolProperty("vendor.camera.debug.enable_request_logging", false)),
      session_id_(controllers_.thread_pool->persist_threads()
                      ? std::nullopt
                      : std::optional<uint64_t>(reinterpret_cast<uintptr_t>(this))) {}

Status CameraDeviceSessionManagerBase::OpenCaptureSession() {
  PerfTrace trace(0, "CameraDeviceSessionManagerBase::CameraDeviceSessionManagerBase");
  if (const auto observer = FindController<SessionObserverController>()) observer->OnSessionOpen();
  if (const auto read_ahead = FindController<SmartReadAheadController>()) read_ahead->Wakeup(/*update_entries=*/false);
  const CameraMetadata* characteristics = GetSessionCameraCharacteristics();
  CHECK(characteristics != nullptr);
  if (controllers_.power_hal)
    controllers_.power_hal->OnCameraOpen(/*no_relaunch_boost=*/IsFrontFacing(*characteristics));

  controllers_.thread_pool->CreateThreadPool(camera_id_, session_id_);
  const StatusOr<ThreadPool*> thread_pool = GetThreadPool();
  CHECK(thread_pool.ok()) << thread_pool.status();
  std::future<Status> answer = (*thread_pool)->Schedule([this, device_state = GetSessionOpenArgument()] {
    return device_context_->NotifyCaptureSessionOpen(camera_id_, device_state);
  });
  RefreshTraceSettings();
  RETURN_IF_ERROR(AwaitDevice(std::move(answer), "NotifyCaptureSessionOpen",
                              "android.hardware.camera.notify-capture-session-open-timeout"));

  is_open_ = true;
  LOG(INFO) << "CameraDeviceSessionManager for camera id(" << CameraIdToString(camera_id_) << ") is created.";
  if (controllers_.power_hal) controllers_.power_hal->IncrementActiveSessions();
  return OkStatus();
}

CameraDeviceSessionManagerBase::~CameraDeviceSessionManagerBase() {
  PerfTrace trace(0, "~CameraDeviceSessionManagerBase");
  // A running graph would report to this object, and its workers would keep the closing task from the pool.
  CameraDeviceSessionManagerBase::ReleaseGraphResources();
  if (controllers_.power_hal) {
    if (is_open_) controllers_.power_hal->DecrementActiveSessions();
    controllers_.power_hal->OnSessionClose();
  }
  if (is_open_) {
    const StatusOr<ThreadPool*> thread_pool = CameraDeviceSessionManagerBase::GetThreadPool();
    CHECK(thread_pool.ok()) << thread_pool.status();
    const Status closed =
        AwaitDevice((*thread_pool)->Schedule([this] { return device_context_->NotifyCaptureSessionClose(camera_id_); }),
                    "NotifyCaptureSessionClose", "android.hardware.camera.notify-capture-session-close-timeout");
    if (!closed.ok()) LOG(ERROR) << closed;
  }
  AwaitFrameworkFlush();
  if (const auto observer = FindController<SessionObserverController>()) observer->OnSessionClose();
  controllers_.thread_pool->ReleaseThreadPool(camera_id_, session_id_);
}

Status CameraDeviceSessionManagerBase::AwaitDevice(std::future<Status> answer, std::string_view operation,
                                                   std::string_view timeout_trigger) const {
  if (answer.wait_for(kDeviceAnswerTimeout) != std::future_status::ready) {
    CameraPerfettoDataSource::ActivateTraceTrigger(timeout_trigger);
    LOG(FATAL) << "Timed out on " << operation;
  }
  // The device has no drivers for a remote camera.
  if (camera_id_.GetProxyCameraId().has_value()) return OkStatus();
  return StatusBuilder(answer.get()) << operation << " failed for camera id(" << CameraIdToString(camera_id_) << ")";
}

Status CameraDeviceSessionManagerBase::SetObserver(FrameDoneObserver* observer, GrallocProxy* gralloc_proxy,
                                                   StreamBufferProvider* buffer_provider) {
  if (observer == nullptr) return InvalidArgumentError("observer is nullptr");
  if (gralloc_proxy == nullptr) return InvalidArgumentError("allocator is nullptr");
  observer_ = observer;
  gralloc_proxy_ = gralloc_proxy;
  buffer_provider_ = buffer_provider;
  return OkStatus();
}

const CameraMetadata* CameraDeviceSessionManagerBase::GetSessionCameraCharacteristics() const {
  return queries_.GetCharacteristics(camera_id_);
}

std::vector<uint32_t> CameraDeviceSessionManagerBase::GetPhysicalCameraIds() const {
  return queries_.GetPhysicalCameraIds();
}

const CameraMetadata* CameraDeviceSessionManagerBase::GetPhysicalCameraCharacteristics(
    uint32_t physical_camera_id) const {
  return queries_.GetPhysicalCameraCharacteristics(physical_camera_id);
}

bool CameraDeviceSessionManagerBase::ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const {
  return queries_.ArePhysicalCamerasCompatible(first, second);
}

std::unique_ptr<CameraMetadata> CameraDeviceSessionManagerBase::ConstructDefaultRequestSettings(
    RequestTemplate type) const {
  return queries_.ConstructDefaultRequestSettings(type);
}

StatusOr<ModuleSpec> CameraDeviceSessionManagerBase::GetModuleSpec(uint32_t camera_id) const {
  const StatusOr<CameraId> camera = controllers_.model_data->GetCameraIdFromZchCameraId(camera_id);
  if (!camera.ok()) return InvalidArgumentErrorBuilder() << "Unknown camera Id(" << camera_id << ") to the session!";
  return camera->GetModuleSpec();
}

StatusOr<CameraPosition> CameraDeviceSessionManagerBase::GetCameraPosition(uint32_t camera_id) const {
  ASSIGN_OR_RETURN(const ModuleSpec module, GetModuleSpec(camera_id));
  return module.position;
}

StatusOr<LensType> CameraDeviceSessionManagerBase::GetCameraLensType(uint32_t camera_id) const {
  ASSIGN_OR_RETURN(const ModuleSpec module, GetModuleSpec(camera_id));
  return module.lens_type;
}

const std::vector<std::shared_ptr<const SessionSettingCombination>>*
CameraDeviceSessionManagerBase::FindModelCameraRecord() const {
  return controllers_.model_data->FindUnsupportedSettings(camera_id_).value_or(nullptr);
}

uint32_t CameraDeviceSessionManagerBase::GetPartialResultCount(const CameraId& camera_id) const {
  const CameraId camera =
      built_.internal_camera_id_map == nullptr
          ? camera_id
          : built_.internal_camera_id_map->InternalToPhysicalCameraId(camera_id, std::nullopt).value_or(camera_id);
  const CharacteristicsMap& cameras =
      camera_characteristics_.contains(camera) ? camera_characteristics_ : proxy_camera_characteristics_;
  const auto count = At(cameras, camera)->GetEntryData<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  return count.empty() ? 1 : count[0];
}

std::shared_ptr<MulticamController> CameraDeviceSessionManagerBase::GetMulticamController() const {
  const auto controller = device_context_->GetController<MulticamController>();
  CHECK(controller.ok()) << "Multicam controller not found";
  return *controller;
}

absl::flat_hash_set<CameraId> CameraDeviceSessionManagerBase::ConfigureMulticamController(
    const CameraMetadata* session_params, const std::vector<HwlStreamInfo>& streams) {
  return GetMulticamController()->GetFovTransitionParticipants(camera_id_, session_params, streams,
                                                               built_.internal_camera_id_map);
}

uint32_t CameraDeviceSessionManagerBase::GetMaxConcurrentCameraDevices() const {
  if (const auto controller = FindController<MulticamController>()) return controller->GetMaxActiveSensorCount();
  LOG(WARNING) << "Multicam controller not found! Maximum active concurrent camera devices is 1.";
  return 1;
}

StatusOr<ThreadPool*> CameraDeviceSessionManagerBase::GetThreadPool() const {
  return controllers_.thread_pool->GetThreadPool(camera_id_, session_id_);
}

int32_t CameraDeviceSessionManagerBase::GetStreamBufferPrefetchSize() const {
  const int32_t size = GetIntProperty("vendor.camera.debug.stream_buffer_prefetch_size", 0);
  return size >= 1 ? size : ExperimentFlag("stream_buffer_prefetch_size", 1).GetIntValue();
}

std::shared_ptr<CameraPowerHal> CameraDeviceSessionManagerBase::GetPowerHintProvider() const {
  return controllers_.power_hal ? controllers_.power_hal->GetPowerHal() : nullptr;
}

void CameraDeviceSessionManagerBase::SetPowerHintFlag(bool fixed_frame_rate) {
  if (controllers_.power_hal) controllers_.power_hal->SetFixedFpsCondition(fixed_frame_rate);
}

}  // namespace rezaz
