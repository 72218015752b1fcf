/*
 * Brings the cameras up once and then answers questions about them. Create installs the property
 * proxy and runs Initialize, which gets the device context and the model data, probes the sensors
 * and starts the services; later steps rely on the members that earlier ones set. The queries read
 * the model data anew on each call, while absence is judged by the status map that the start-up
 * probe filled. TriggerDeferredCallbacks and NotifyDeviceStateChange need SetObserver first and
 * abort without it. Proxy cameras arrive either through a callback or through the deferred
 * trigger, and both ways end in OnProxyCameraStatusChanged, which updates the model data.
 */
#include "rezaz/core/provider_manager/camera_provider_manager_impl.h"

#include <algorithm>
#include <utility>

#include "absl/cleanup/cleanup.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/fatp_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/controllers/smart_read_ahead/smart_read_ahead_controller.h"
#include "rezaz/controllers/thread_pool/thread_pool_controller.h"
#include "rezaz/core/device_manager/camera_device_manager_impl.h"
#include "rezaz/core/provider_manager/fd_track_handler.h"
#include "rezaz/core/subgraphs/ruz/create_subgraph_controller.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/products/factory/device_context_factory.h"
#include "rezaz/services/camera_interference_avoidance/camera_interference_avoidance_manager.h"
#include "rezaz/utils/fd_stream_buf.h"

namespace rezaz {
namespace {

using rezaz_api::CameraDeviceStatus;

constexpr Property<bool> kImageProcessingHal{"vendor.camera.debug.enable_image_processing_hal", true,
                                             "other processes can have pictures processed"};
constexpr Property<bool> kFdTrack{"vendor.camera.debug.enable_fdtrack", false,
                                  "on signal 50 a file lists the open file descriptors and where each was opened"};
constexpr Property<bool> kOisWithSystemImu{"persist.vendor.camera.ois_with_system_imu", false,
                                           "at the start every optical stabiliser is powered once"};

// Inclusive limit for the summed costs of a front and a rear camera: 51 and 51 may stream
// together, 51 and 52 may not.
constexpr uint32_t kMaxConcurrentResourceCost = 102;
// Compared as a whole value, not tested as a bit, so 5 counts as not folded.
constexpr uint64_t kDeviceStateFolded = 4;

// The number by which callers and the observer know a camera; conflicting_devices lists the same
// numbers.
uint32_t FrameworkId(const CameraId& camera) { return camera.GetVorivuCameraHalIdDeprecated(); }

bool IsImageProcessingHalEnabled() { return kImageProcessingHal.Get(); }

// Cameras are announced again with every connection to their service, and gone once more when that ends.
void OnProxyCameraStatusChanged(ModelSpecificDataController& model_data, ProxyCameraController& proxy_cameras,
                                ProxyCameraId id, CameraDeviceStatus status) {
  // Asks the model data anew at each use, because the answer can change between the first check
  // and a failed add.
  const auto is_known = [&] { return model_data.GetCameraIdFromProxyCameraId(id).ok(); };
  // Stops when the model data already agrees, which is when a known camera is present or an
  // unknown one is gone. A repeated announcement therefore adds nothing twice, and the end of a
  // camera that was never added is no error.
  if (is_known() == (status == CameraDeviceStatus::kPresent)) return;
  if (status != CameraDeviceStatus::kPresent) {
    if (const Status removed = model_data.RemoveProxyCamera(id); !removed.ok()) {
      LOG(WARNING) << "Unable to remove proxy camera " << id << ": " << removed;
    } else {
      LOG(INFO) << "Removed proxy camera " << id;
    }
    return;
  }
  // The record is fetched only for a camera that is still unknown, and it is moved into the model
  // data when the camera is added.
  StatusOr<std::unique_ptr<CameraCharacteristics>> record = proxy_cameras.GetCameraCharacteristics(id);
  if (!record.ok()) {
    LOG(WARNING) << "Unable to get camera characteristics for proxy camera " << id << ": " << record.status();
  } else if (const StatusOr<CameraId> added = model_data.AddProxyCamera(id, *std::move(record)); added.ok()) {
    LOG(INFO) << "Added proxy camera " << id;
  } else if (!is_known()) {  // two threads may have heard of it at once
    LOG(WARNING) << "Unable to add proxy camera " << id << ": " << added.status();
  }
}

}  // namespace

// The process lets go of the pointer before the proxy is deleted, so a later property read cannot
// reach freed memory. As the deleter of property_proxy_ this also runs when start-up fails. That
// member is declared first and so destroyed last, which leaves the proxy in place while the other
// members are torn down.
void CameraProviderManagerImpl::UninstallProxy::operator()(SystemPropertyProxy* proxy) const {
  SystemProperties::GetInstance().SetProxy(nullptr);
  std::default_delete<SystemPropertyProxy>()(proxy);
}

std::unique_ptr<CameraProviderManager> CameraProviderManagerImpl::Create(
    const std::string& device_name, std::unique_ptr<SystemPropertyProxy> property_proxy,
    std::unique_ptr<ImageProcessingHalManager> image_processing_hal_manager,
    std::unique_ptr<IntelligentCameraHalManager> intelligent_camera_hal_manager,
    std::shared_ptr<DeviceContext> device_context) {
  LOG(INFO) << "Creating CameraProviderManager";
  // A proxy is required; a null one ends the process here.
  CHECK(property_proxy != nullptr);
  // The constructor is private, so make_unique cannot call it. A struct local to this member
  // function has the function's access rights, and its own implicit constructor is public.
  struct ConstructibleManager : CameraProviderManagerImpl {};
  std::unique_ptr<CameraProviderManagerImpl> manager = std::make_unique<ConstructibleManager>();
  // The two pointer types differ in their deleter, so ownership passes by release and reset.
  manager->property_proxy_.reset(property_proxy.release());
  manager->image_processing_hal_manager_ = std::move(image_processing_hal_manager);
  manager->intelligent_camera_hal_manager_ = std::move(intelligent_camera_hal_manager);
  manager->device_context_ = std::move(device_context);

  // Must come before the property read on the next line and before Initialize, so that both see
  // the proxy's values.
  SystemProperties::GetInstance().SetProxy(manager->property_proxy_.get());
  if (kFdTrack.Get()) InstallFdTrackHandler();
  // On failure the manager is destroyed on return, and its deleter takes the proxy out of the
  // process again.
  if (const Status status = manager->Initialize(device_name); !status.ok()) {
    LOG(ERROR) << status;
    return nullptr;
  }
  return manager;
}

Status CameraProviderManagerImpl::Initialize(const std::string& device_name) {
  // Runs on every way out, including the early returns hidden in the macros below. The old
  // schedule is saved as the lambda is built, so this has to stand before the priority is raised.
  const absl::Cleanup restore_schedule = [saved = GetCurrentThreadSchedule()] {
    ApplyThreadSchedule(saved);
    LOG(INFO) << "Restored thread scheduling priority";
  };
  ApplyThreadSchedule(CreateThreadScheduleForPriority(Priority::kHigh));
  LOG(INFO) << "Set thread scheduling priority to " << PriorityToString(Priority::kHigh);

  // A context handed in by the caller is used with the controllers it already has; the subgraph
  // controller is added only to one built here.
  if (device_context_ == nullptr) {
    ASSIGN_OR_RETURN(device_context_, CreateDeviceContext(device_name),
                     "Failed to make device context for " << device_name);
    device_context_->AddController<SubgraphController>(CreateSubgraphController());
  }
  // Reading ahead is optional, so a missing controller is logged and start-up goes on.
  if (const auto read_ahead = device_context_->GetController<SmartReadAheadController>(); read_ahead.ok()) {
    (*read_ahead)->Wakeup(/*update_entries=*/true);
  } else {
    LOG(INFO) << "Failed to get SmartReadAheadController! Nothing is read ahead.";
  }
  // Required, since the steps and queries that follow dereference model_data_ without a null
  // check.
  ASSIGN_OR_RETURN(model_data_, device_context_->GetController<ModelSpecificDataController>(),
                   "Failed to get ModelSpecificDataController for " << device_name);
  // These three steps can fail the start-up. The three after them return nothing: they log a
  // failure or leave their part out.
  RETURN_IF_ERROR(CreatePersistentThreadPools());
  RETURN_IF_ERROR(SampleAmbientLightWhileDisplayIsOn());
  RETURN_IF_ERROR(ProbeCameras());
  ListenToProxyCameras();
  StartServices();
  AvoidRadioInterference();
  return OkStatus();
}

// For the cameras that are opened most: the first, and the second if there is one.
Status CameraProviderManagerImpl::CreatePersistentThreadPools() {
  ASSIGN_OR_RETURN(const auto pools, device_context_->GetController<ThreadPoolController>());
  if (!pools->persist_threads()) return OkStatus();
  // Start-up fails when there is no camera for 0, whereas a missing 1 is passed over.
  ASSIGN_OR_RETURN(const CameraId first, model_data_->GetCameraIdFromZchCameraId(0u));
  pools->CreateThreadPool(first, std::nullopt);
  if (const auto second = model_data_->GetCameraIdFromZchCameraId(1u); second.ok())
    pools->CreateThreadPool(*second, std::nullopt);
  return OkStatus();
}

// So that the first frame of a session finds a reading.
Status CameraProviderManagerImpl::SampleAmbientLightWhileDisplayIsOn() {
  // Without either controller there is no sampling, but that is not an error.
  const auto ambient_light = device_context_->GetController<AmbientLightController>().value_or(nullptr);
  const auto display = device_context_->GetController<DisplayStateTransitionController>().value_or(nullptr);
  if (ambient_light == nullptr || display == nullptr) return OkStatus();

  // The context is acquired when the display comes on and held in a member until the stop
  // operation drops it. A failed acquire is only logged and the operation still reports success;
  // the next time it runs it tries again.
  const auto start = [this, ambient_light](DisplayState) {
    auto context = ambient_light->AcquireAmbientLightContext({.mode = AlsReportingMode::kSensorReportOnChange});
    if (context.ok()) {
      ambient_light_context_ = *std::move(context);
    } else {
      LOG(WARNING) << "Failed to acquire ambient light context. Sampling will not start";
    }
    return OkStatus();
  };
  const auto stop = [this](DisplayState) {
    ambient_light_context_.reset();
    return OkStatus();
  };
  // Both operations capture this and write ambient_light_context_. The handles are members
  // declared after that context, so they are destroyed before it; keep that order.
  ASSIGN_OR_RETURN(start_sampling_registration_,
                   display->AddStateTransitionOperation("StartSamplingAmbientLightData", kDisplayOffStates,
                                                        kDisplayOnStates, start, kDisplayOnStates));
  // The same registration with the two sets of display states exchanged.
  ASSIGN_OR_RETURN(stop_sampling_registration_,
                   display->AddStateTransitionOperation("StopSamplingAmbientLightData", kDisplayOnStates,
                                                        kDisplayOffStates, stop, kDisplayOffStates));
  return OkStatus();
}

// The sensor probe has to come before the peripheral probe, which looks only at cameras that the
// status map marks as not present.
Status CameraProviderManagerImpl::ProbeCameras() {
  ASSIGN_OR_RETURN(const std::set<CameraId> cameras, CollectPhysicalCameras(*model_data_));
  camera_status_map_ = ProbeSensors(*device_context_, cameras);
  ProbePeripherals(*model_data_, GetProductSensorDescriptions(), camera_status_map_);
  if (kOisWithSystemImu.Get()) InitializeOis(*device_context_, cameras);

  // Kept in a member so that DumpState shows the mode start-up ran in, even if the property
  // changes later.
  is_fatp_enable_ = kFactoryTest.Get();
  if (!is_fatp_enable_) return OkStatus();
  ASSIGN_OR_RETURN(const std::string key, GetFatpSystemPropertyKey(FatpTag::kSensorProbeStatus));
  // The bits are written as a decimal number: with bits 0, 5 and 6 set the text is "97". Set
  // returns 0 on success, and a failed write fails the whole start-up, though only in factory-test
  // mode.
  if (property_proxy_->Set(key, std::to_string(GetSensorProbeStatus(camera_status_map_))) != 0) {
    return UnknownError("Failed to set sensor probe status property");
  }
  return OkStatus();
}

// An early return leaves the controller null, which TriggerDeferredCallbacks takes as having no
// proxy cameras to ask for.
void CameraProviderManagerImpl::ListenToProxyCameras() {
  if (!AreProxyCamerasEnabled()) return;
  proxy_camera_controller_ = device_context_->GetController<ProxyCameraController>().value_or(nullptr);
  if (proxy_camera_controller_ == nullptr) return;

  // The remote service may still call when this manager and the whole device are gone. The references are weak since
  // the controller owns the callback, and the model data may own the controller.
  const Status status = proxy_camera_controller_->SetOnDeviceStatusChangeCallback(
      [weak_model_data = std::weak_ptr(model_data_), weak_controller = std::weak_ptr(proxy_camera_controller_)](
          ProxyCameraId id, CameraDeviceStatus camera_status) {
        // The two locked pointers keep both objects alive until the call is done. If either has
        // already gone, the announcement is dropped.
        const auto model_data = weak_model_data.lock();
        const auto controller = weak_controller.lock();
        if (model_data && controller) OnProxyCameraStatusChanged(*model_data, *controller, id, camera_status);
      });
  // Not fatal, because TriggerDeferredCallbacks still asks the controller for the cameras it
  // knows.
  if (!status.ok()) LOG(WARNING) << "Unable to SetOnDeviceStatusChangeCallback for proxy cameras: " << status;
}

// Neither service can stop the start-up: a null manager or a failed start is logged and the next
// step follows. The property governs the first service only, while the second is asked whether it
// is declared before it is started.
void CameraProviderManagerImpl::StartServices() {
  if (IsImageProcessingHalEnabled()) {
    if (image_processing_hal_manager_ == nullptr) {
      LOG(INFO) << "ImageProcessingHalManager is not initialized.";
    } else if (const Status status = image_processing_hal_manager_->Start(device_context_); !status.ok()) {
      LOG(WARNING) << "Failed to start Image Processing HAL: " << status;
    }
  }
  if (intelligent_camera_hal_manager_ == nullptr) {
    LOG(INFO) << "IntelligentCameraHalManager is not initialized.";
  } else if (!intelligent_camera_hal_manager_->IsDeclared()) {
    LOG(INFO) << "Intelligent Camera HAL is not declared; skipping registration.";
  } else if (const Status status = intelligent_camera_hal_manager_->Start(device_context_); !status.ok()) {
    LOG(WARNING) << "Failed to start Intelligent Camera HAL: " << status;
  }
}

void CameraProviderManagerImpl::AvoidRadioInterference() {
  // When this is missing, interference_avoidance_manager_ stays null, and
  // CreateCameraDeviceManager passes that null on.
  const auto sensors = device_context_->GetController<MultiSensorController>().value_or(nullptr);
  if (sensors == nullptr) return;
  CameraInterferenceAvoidanceManager::LinkPhys link_phys;
  for (const auto& [camera, type] : sensors->GetPhyTypes()) {
    // Every type other than kCphy is entered as D-PHY.
    link_phys[camera] = type == SensorPhyType::kCphy ? LinkPhy::kCphy : LinkPhy::kDphy;
  }
  // One shared object serves both the sensors, set on the next line, and the device managers
  // created later.
  interference_avoidance_manager_ = CameraInterferenceAvoidanceManager::Create(std::move(link_phys), model_data_);
  sensors->SetPreferredClockProvider(interference_avoidance_manager_);
}

// The list is not filtered by the probe. A camera that failed it is still named here and is
// reported as not present by TriggerDeferredCallbacks.
std::vector<uint32_t> CameraProviderManagerImpl::GetVisibleCameraIds() const {
  std::vector<uint32_t> ids;
  std::ranges::transform(model_data_->GetCameraIds(), std::back_inserter(ids), FrameworkId);
  return ids;
}

// Tries each front camera with each rear one, so a set holds one of either and never more than
// two. Two fronts and one rear give at most two sets. Only kFront and kRear count; cameras at
// kFrontInner or kFrontOuter are passed over.
std::vector<std::set<uint32_t>> CameraProviderManagerImpl::GetConcurrentCameraIdSets() const {
  const std::vector<CameraId> cameras = model_data_->GetCameraIds();
  std::vector<std::set<uint32_t>> sets;
  for (const CameraId& front : cameras) {
    if (front.GetModuleSpec().position != CameraPosition::kFront) continue;
    for (const CameraId& rear : cameras) {
      if (rear.GetModuleSpec().position != CameraPosition::kRear || !MayStreamTogether(front, rear)) continue;
      sets.push_back({FrameworkId(front), FrameworkId(rear)});
    }
  }
  return sets;
}

bool CameraProviderManagerImpl::MayStreamTogether(const CameraId& front, const CameraId& rear) const {
  // Where a logical rear camera exists, only logical ones are paired; otherwise any rear camera
  // may be.
  if (model_data_->HasRearLogicalCamera() && !model_data_->IsLogicalCamera(rear)) return false;
  const StatusOr<const ResourceCost*> front_cam_resource_cost = model_data_->GetResourceCost(front);
  const StatusOr<const ResourceCost*> rear_cam_resource_cost = model_data_->GetResourceCost(rear);
  // Both cameras come from the model data's own list, so a missing cost is treated as a broken
  // invariant and ends the process.
  CHECK(front_cam_resource_cost.ok());
  CHECK(rear_cam_resource_cost.ok());
  const ResourceCost& front_cost = **front_cam_resource_cost;
  const ResourceCost& rear_cost = **rear_cam_resource_cost;
  // Conflicts are looked up in both directions, since one camera may list the other without being
  // listed in return. A single entry on either side is enough to refuse the pair, however low the
  // costs are.
  return front_cost.resource_cost + rear_cost.resource_cost <= kMaxConcurrentResourceCost &&
         std::ranges::count(front_cost.conflicting_devices, FrameworkId(rear)) == 0 &&
         std::ranges::count(rear_cost.conflicting_devices, FrameworkId(front)) == 0;
}

// The first camera with a flash settles the answer. A record that cannot be read before one is
// found ends the search with false.
bool CameraProviderManagerImpl::IsSetTorchModeSupported() const {
  for (const CameraId& camera : model_data_->GetCameraIds()) {
    const StatusOr<const CameraCharacteristics*> record = model_data_->GetCameraCharacteristics(camera);
    if (!record.ok()) {
      LOG(WARNING) << record.status();
      return false;
    }
    if ((*record)->flash.info.available) return true;
  }
  return false;
}

std::unique_ptr<CameraDeviceManager> CameraProviderManagerImpl::CreateCameraDeviceManager(uint32_t camera_id) {
  // The interference manager may be null here, when the device has no sensor controller.
  auto manager = CameraDeviceManagerImpl::Create(camera_id, device_context_, interference_avoidance_manager_);
  if (!manager.ok()) LOG(WARNING) << manager.status();
  // The manager cannot be copied, so the result is moved for value_or to hand it out; a failure
  // becomes null.
  return std::move(manager).value_or(nullptr);
}

// The observer is not owned and has to outlive its use here. A later call replaces it, while a
// null is refused and leaves the earlier one in place.
Status CameraProviderManagerImpl::SetObserver(DeviceStatusObserver* observer) {
  if (observer == nullptr) return InvalidArgumentError("observer is nullptr");
  device_status_observer_ = observer;
  return OkStatus();
}

// Callers make sure with IsLogicalCamera that the camera is logical, because an error from the
// model data ends the process.
Span<const CameraId> CameraProviderManagerImpl::GetPhysicalCameras(const CameraId& logical) const {
  const StatusOr<Span<const CameraId>> physical_camera_ids = model_data_->GetPhysicalCameraIds(logical);
  CHECK(physical_camera_ids.status().ok());
  return *physical_camera_ids;
}

// A camera that was not probed does not count as absent. That matters for logical cameras, which
// are judged by the physical ones behind them.
bool CameraProviderManagerImpl::IsAbsent(const CameraId& camera) const {
  const auto probed = camera_status_map_.find(camera);
  return probed != camera_status_map_.end() && probed->second == CameraDeviceStatus::kNotPresent;
}

// Reports absences only; a camera that is present causes no call.
void CameraProviderManagerImpl::TriggerDeferredCallbacks() {
  CHECK(device_status_observer_ != nullptr);
  for (const CameraId& camera : model_data_->GetCameraIds()) {
    if (IsAbsent(camera)) {
      LOG(WARNING) << "Camera ID(" << CameraIdToString(camera) << ") is not present";
      device_status_observer_->OnDeviceStatusChanged(FrameworkId(camera), CameraDeviceStatus::kNotPresent);
    }
    if (!model_data_->IsLogicalCamera(camera)) continue;
    bool is_complete = true;
    // Each missing physical camera is reported before the logical one. If 0 stands for 2 and 3 and
    // 3 is silent, the observer hears of 3 within 0 first and then of 0 itself.
    for (const CameraId& physical : GetPhysicalCameras(camera)) {
      if (!IsAbsent(physical)) continue;
      is_complete = false;
      LOG(WARNING) << "Physical camera ID(" << CameraIdToString(physical) << ") is not present";
      device_status_observer_->OnPhysicalDeviceStatusChanged(FrameworkId(camera), FrameworkId(physical),
                                                             CameraDeviceStatus::kNotPresent);
    }
    if (is_complete) continue;
    LOG(WARNING) << "Logical camera ID(" << CameraIdToString(camera) << ") has physical cameras that are not present";
    device_status_observer_->OnDeviceStatusChanged(FrameworkId(camera), CameraDeviceStatus::kNotPresent);
  }

  // Asks for the proxy cameras that are known now. Those the callback has already added are
  // skipped, as the model data knows them.
  if (proxy_camera_controller_ == nullptr || !AreProxyCamerasEnabled()) return;
  const StatusOr<std::vector<ProxyCameraId>> ids = proxy_camera_controller_->GetProxyCameraIds();
  // The remote service may simply not be there yet, so this is logged as information and not as a
  // warning.
  if (ids.status().code() == StatusCode::kUnavailable) {
    LOG(INFO) << "No proxy cameras yet: " << ids.status();
  } else if (!ids.ok()) {
    LOG(WARNING) << "Unable to get proxy camera IDs: " << ids.status();
  }
  // After an error the list is empty and nothing is added.
  for (const ProxyCameraId id : ids.value_or({})) {
    OnProxyCameraStatusChanged(*model_data_, *proxy_camera_controller_, id, CameraDeviceStatus::kPresent);
  }
}

void CameraProviderManagerImpl::NotifyDeviceStateChange(uint64_t device_state) {
  CHECK(device_status_observer_ != nullptr);
  // Held in a local because front is an iterator into it.
  const std::vector<CameraId> cameras = model_data_->GetCameraIds();
  const auto front = std::ranges::find_if(cameras, [this](const CameraId& camera) {
    return model_data_->IsLogicalCamera(camera) && camera.GetModuleSpec().position == CameraPosition::kFront;
  });
  // Without a logical front camera there is nothing to swap, and the state is ignored.
  if (front == cameras.end()) return;

  // Makes one call for each physical camera at the position, and none if the logical camera has no
  // such camera.
  const auto report = [&](CameraPosition position, CameraDeviceStatus status) {
    for (const CameraId& physical : GetPhysicalCameras(*front)) {
      if (physical.GetModuleSpec().position != position) continue;
      device_status_observer_->OnPhysicalDeviceStatusChanged(FrameworkId(*front), FrameworkId(physical), status);
    }
  };
  // The camera that comes is reported first, so that the logical one never is without any.
  const bool is_folded = device_state == kDeviceStateFolded;
  // State 4 announces the outer camera and then withdraws the inner one; any other value does the
  // reverse.
  report(is_folded ? CameraPosition::kFrontOuter : CameraPosition::kFrontInner, CameraDeviceStatus::kPresent);
  report(is_folded ? CameraPosition::kFrontInner : CameraPosition::kFrontOuter, CameraDeviceStatus::kNotPresent);
}

void CameraProviderManagerImpl::DumpState(int fd) const {
  // The descriptor belongs to the caller and stays open when the stream goes.
  FdOutputStream out(fd, /*keep_open=*/true);
  out << std::boolalpha << "CameraProviderManagerImpl DumpState:\n" << "  camera_status_map_:\n";
  // The settings are repeated on each camera's line, so an empty map prints the heading alone.
  // They are read at the time of the dump, except is_fatp_enable_, which dates from start-up.
  for (const auto& [camera, status] : camera_status_map_) {
    out << "    " << CameraIdToString(camera) << " hal id: " << FrameworkId(camera) << ", status: " << ToString(status)
        << ", kEnableImageProcessingHal: " << IsImageProcessingHalEnabled()
        << ", kProxyCamerasEnabled: " << AreProxyCamerasEnabled() << ", is_fatp_enable_: " << is_fatp_enable_
        << ", AmbientLightController: " << device_context_->GetController<AmbientLightController>().ok()
        << ", DSTController: " << device_context_->GetController<DisplayStateTransitionController>().ok() << "\n";
  }
}

}  // namespace rezaz
