/*
 * Gathers what one camera needs from the device context, then serves its torch, its descriptions
 * and its sessions from that. Create does all the lookups that can fail and hands the finished
 * Parts to the constructor, which has no way to report an error. Cameras with the same flash
 * controller share one Torch, so this manager marks itself as holder when it switches the torch
 * on, and its destructor uses that mark to decide whether to switch it off. Switching the light
 * and telling the framework are separate: TurnOn and TurnOff leave the status alone, and
 * NotifyTorchStatus changes it.
 */
#include "rezaz/core/device_manager/camera_device_manager_impl.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/external_task/external_task.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/session_manager/camera_device_session_manager_impl.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/fd_stream_buf.h"

namespace rezaz {
namespace {

// Only the ids in GetCameraIds count, so an id that is missing there fails Create before anything
// else about the camera is read.
StatusOr<CameraId> FindVisibleCamera(const ModelSpecificDataController& model_data, uint32_t camera_id) {
  const std::vector<CameraId> cameras = model_data.GetCameraIds();
  const auto camera = std::ranges::find(cameras, camera_id, &CameraId::GetVorivuCameraHalIdDeprecated);
  if (camera != cameras.end()) return *camera;
  return InvalidArgumentErrorBuilder() << "Camera Id(" << camera_id << ") is not visible to framework!";
}

// An error from the lookup is passed on, but a null record with an OK status breaks the contract
// and aborts.
StatusOr<std::shared_ptr<CameraMetadata>> Describe(const ModelSpecificDataController& model_data,
                                                   const CameraId& camera, Span<const CameraId> physical_cameras) {
  ASSIGN_OR_RETURN(const CameraCharacteristics* characteristics, model_data.GetCameraCharacteristics(camera));
  CHECK(characteristics != nullptr);
  return BuildStaticCameraMetadata(*characteristics, physical_cameras);
}

// Physical cameras are described with an empty list of their own. The camera itself is written
// last, so its entry, which names the physical cameras, wins even if its id is also among them.
// One failure discards the whole map.
StatusOr<CharacteristicsMap> DescribeWithPhysicalCameras(const ModelSpecificDataController& model_data,
                                                         const CameraId& camera) {
  ASSIGN_OR_RETURN(const Span<const CameraId> physical_cameras, model_data.GetPhysicalCameraIds(camera));
  CharacteristicsMap metadata;
  for (const CameraId& physical : physical_cameras) {
    ASSIGN_OR_RETURN(metadata[physical], Describe(model_data, physical, {}));
  }
  ASSIGN_OR_RETURN(metadata[camera], Describe(model_data, camera, physical_cameras));
  return metadata;
}

Status TorchNotAvailableError() { return FailedPreconditionError("Torch mode setting is currently not available!"); }

}  // namespace

// The model data and the external task controller are required, and their errors end the creation.
// The ambient light, flash and ranging controllers are optional: an error there only leaves a null
// pointer.
StatusOr<std::unique_ptr<CameraDeviceManager>> CameraDeviceManagerImpl::Create(
    uint32_t camera_id, std::shared_ptr<DeviceContext> device_context,
    std::shared_ptr<PreferredFrequencyProvider> preferred_frequency_provider) {
  CHECK(device_context != nullptr);
  Parts parts;
  ASSIGN_OR_RETURN(parts.model_data, device_context->GetController<ModelSpecificDataController>(),
                   "Failed to get ModelSpecificDataController!");
  ASSIGN_OR_RETURN(parts.camera_id, FindVisibleCamera(*parts.model_data, camera_id));
  ASSIGN_OR_RETURN(parts.static_metadata, DescribeWithPhysicalCameras(*parts.model_data, parts.camera_id));
  ASSIGN_OR_RETURN(const ResourceCost* cost, parts.model_data->GetResourceCost(parts.camera_id));
  parts.resource_cost = *cost;
  ASSIGN_OR_RETURN(parts.external_tasks, device_context->GetController<ExternalTaskController>());
  parts.ambient_light = device_context->GetController<AmbientLightController>().value_or(nullptr);

  ASSIGN_OR_RETURN(const CameraCharacteristics* record, parts.model_data->GetCameraCharacteristics(parts.camera_id));
  // Without a flash in the characteristics the controller stays null and both levels stay 0, and
  // the constructor then makes a torch that is not available.
  if (record->flash.info.available) {
    parts.flash = device_context->GetController<FlashController>().value_or(nullptr);
    parts.tof = device_context->GetController<TofController>().value_or(nullptr);
    parts.max_torch_strength_level = record->flash.info.strength_maximum_level;
    parts.default_torch_strength_level = record->flash.info.strength_default_level;
  }
  // Moved only now, because every lookup above goes through device_context.
  parts.device_context = std::move(device_context);
  parts.preferred_frequency_provider = std::move(preferred_frequency_provider);

  LOG(INFO) << "CameraDeviceManager for camera id(" << CameraIdToString(parts.camera_id) << ") is created.";
  return std::make_unique<CameraDeviceManagerImpl>(std::move(parts));
}

// The later initialisers read parts_, since the argument has been moved from; this relies on
// parts_ being declared first. A camera without a flash gets a Torch of its own, whose status
// kNotAvailable keeps SetTorchMode and SwitchTorchOn from reaching the null controller.
CameraDeviceManagerImpl::CameraDeviceManagerImpl(Parts parts)
    : parts_(std::move(parts)),
      queries_(*parts_.model_data, parts_.camera_id, parts_.static_metadata, android::base::WARNING),
      torch_(parts_.flash != nullptr ? Torch::Of(parts_.flash, parts_.tof, parts_.default_torch_strength_level)
                                     : std::make_shared<Torch>(nullptr, nullptr, 0)) {}

CameraDeviceManagerImpl::~CameraDeviceManagerImpl() {
  // If camera A lights the torch and camera B then does so too, B is the holder, and destroying A
  // leaves the light on.
  if (torch_->IsHeldBy(this)) {
    const Status dark = torch_->TurnOff();
    // Read before SetStatus below changes it. If the framework was never told of the light, there
    // is nothing to take back.
    const bool was_on = GetTorchStatus() == RezazTorchModeStatus::kAvailableOn;
    const Status told = was_on ? torch_->SetStatus(RezazTorchModeStatus::kAvailableOff) : OkStatus();
    for (const Status& status : {dark, told}) {
      if (!status.ok()) LOG(WARNING) << "Failed to switch the torch off: " << status;
    }
    if (was_on) NotifyTorchState(0);
    // The Torch can outlive this object, and a later manager at the same address would otherwise
    // pass for the holder.
    torch_->SetHolder(nullptr);
  }
  // Comes last so that this observer still hears of the change above. Left in the list, it would
  // be called after its owner may have gone.
  if (torch_status_observer_ != nullptr) torch_->RemoveObserver(torch_status_observer_);
}

Status CameraDeviceManagerImpl::SetObserver(TorchStatusObserver* observer) {
  if (observer == nullptr) return InvalidArgumentError("observer is nullptr");
  // Takes the old one out first, so setting the same observer twice does not make it hear
  // everything twice.
  if (torch_status_observer_ != nullptr) torch_->RemoveObserver(torch_status_observer_);
  torch_status_observer_ = observer;
  torch_->AddObserver(observer);
  return OkStatus();
}

StatusOr<CameraPosition> CameraDeviceManagerImpl::GetModulePosition(uint32_t camera_id) const {
  const StatusOr<CameraId> camera = parts_.model_data->GetCameraIdFromZchCameraId(camera_id);
  if (!camera.ok()) return InvalidArgumentErrorBuilder() << "Unknown camera Id(" << camera_id << ") to the device!";
  return camera->GetModuleSpec().position;
}

// Switching on without a level keeps the one the torch has: the default after it was off, or the
// current one while it is lit. Any mode other than kOn switches off.
Status CameraDeviceManagerImpl::SetTorchMode(rezaz_api::TorchMode mode) {
  if (mode == rezaz_api::TorchMode::kOn) return SwitchTorchOn(std::nullopt);
  if (GetTorchStatus() == RezazTorchModeStatus::kNotAvailable) return TorchNotAvailableError();
  return torch_->TurnOff();
}

Status CameraDeviceManagerImpl::TurnOnTorchWithStrengthLevel(uint32_t level) { return SwitchTorchOn(level); }

Status CameraDeviceManagerImpl::SwitchTorchOn(std::optional<uint32_t> level) {
  if (GetTorchStatus() == RezazTorchModeStatus::kNotAvailable) return TorchNotAvailableError();
  RETURN_IF_ERROR(torch_->TurnOn(level));
  // Set only after success, so a failed attempt does not take the torch from another camera.
  torch_->SetHolder(this);
  return OkStatus();
}

Status CameraDeviceManagerImpl::NotifyTorchStatus(RezazTorchModeStatus status) { return torch_->SetStatus(status); }

void CameraDeviceManagerImpl::NotifyTorchState(int32_t level) {
  // The level itself is dropped; the ambient light controller learns only whether the light is on.
  if (parts_.ambient_light != nullptr) parts_.ambient_light->SetTorchState(level != 0);
}

void CameraDeviceManagerImpl::DumpTorchHistory(int fd) const {
  FdOutputStream out(fd, /*keep_open=*/true);
  torch_->DumpHistory(out);
}

// A remote camera gets the proxy session only while proxy cameras are enabled, otherwise the
// ordinary one. A failure is logged and becomes null, so the caller must check the result.
std::unique_ptr<CameraDeviceSessionManager> CameraDeviceManagerImpl::CreateSession(
    std::function<uint64_t()> device_state_getter, bool is_sole_session) {
  const bool is_proxy =
      parts_.camera_id.GetModuleSpec().position == CameraPosition::kRemote && AreProxyCamerasEnabled();
  const auto create = is_proxy ? &ProxyCameraDeviceSessionManager::Create : &CameraDeviceSessionManagerImpl::Create;
  auto session = create({.camera_id = parts_.camera_id,
                         .device_context = parts_.device_context,
                         .camera_characteristics = parts_.static_metadata,
                         .device_state_getter = std::move(device_state_getter),
                         .is_sole_session = is_sole_session,
                         .preferred_frequency_provider = parts_.preferred_frequency_provider});
  if (!session.ok()) LOG(WARNING) << session.status();
  return std::move(session).value_or(nullptr);
}

void CameraDeviceManagerImpl::SubmitExternalTask(ExternalTask&& task) {
  parts_.external_tasks->SubmitTask(std::move(task));
}

}  // namespace rezaz
