#include "rezaz/drivers/sensors/multisensor/multisensor_controller_impl.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_context_impl.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDynamicMipiRate{"vendor.camera.debug.enable_dynamic_mipi_rate", true,
                                          "sensors take the link rates that disturb the radio least"};

bool IsVirtual(const CameraId& camera) { return camera.GetModuleSpec().instance == SensorInstance::kVirtual; }

std::shared_ptr<PerCameraBarrierImpl> MakeBarrier(bool wanted) {
  return wanted ? std::make_shared<PerCameraBarrierImpl>() : nullptr;
}

}  // namespace

MultiSensorControllerImpl::MultiSensorControllerImpl(
    absl::flat_hash_map<CameraId, std::unique_ptr<SensorDriver>> sensor_drivers,
    std::shared_ptr<DpmBandwidthControllerV1> dpm_bandwidth_controller, const MultiSensorOptions& options)
    : shared_{.dpm_bandwidth_controller = std::move(dpm_bandwidth_controller),
              .sensor_start_barrier = MakeBarrier(options.use_start_barrier),
              .sensor_stop_barrier = MakeBarrier(options.use_stop_barrier),
              .permissions = StreamingPermissions(options.maximum_concurrent_sensor_num)},
      sensor_drivers_(std::move(sensor_drivers)),
      enable_dynamic_mipi_rate_(kDynamicMipiRate.Get()) {
  for (const auto& [camera, driver] : sensor_drivers_) {
    if (driver == nullptr) continue;  // its device did not open
    cameras_[camera] = {camera, driver.get(), camera, driver.get(), std::make_shared<SensorPowerCounts>()};
    const auto notify = [&](SensorEvent event) {
      return [this, camera, event] { shared_.observers.NotifyObservers(camera, event); };
    };
    driver->SetSetModeCallback(notify(SensorEvent::kModeSet));
    driver->SetPowerUpCallback(notify(SensorEvent::kPoweredUp));
    driver->SetPowerDownCallback(notify(SensorEvent::kPoweredDown));
  }
  for (auto& [camera, drivers] : cameras_) {
    if (IsVirtual(camera)) PairWithPhysicalCamera(drivers);
  }
}

// A physical driver may call its virtual one to the last.
MultiSensorControllerImpl::~MultiSensorControllerImpl() {
  for (auto& [camera, drivers] : cameras_) {
    if (!drivers.is_virtual()) sensor_drivers_[camera] = nullptr;
  }
}

void MultiSensorControllerImpl::PairWithPhysicalCamera(CameraSensorDrivers& virtual_camera) {
  const SensorModuleInfo& wanted = virtual_camera.sensor_driver->GetModuleInfo();
  for (auto& [camera, physical] : cameras_) {
    const SensorModuleInfo& module = physical.sensor_driver->GetModuleInfo();
    if (IsVirtual(camera) || module.module_spec.RealCounterpart() != wanted.module_spec.RealCounterpart() ||
        module.pairing_id != wanted.pairing_id || module.pairing_value != wanted.pairing_value) {
      continue;
    }
    if (physical.virtual_pair == nullptr) physical.virtual_pair = std::make_shared<VirtualPairState>();
    virtual_camera.physical_camera = camera;
    virtual_camera.physical_driver = physical.physical_driver;
    virtual_camera.power_counts = physical.power_counts;
    virtual_camera.virtual_pair = physical.virtual_pair;
    return;
  }
  LOG(FATAL) << " virtual camera pair not found for " << wanted.name << ". Incorrect camera module configuration";
}

const CameraSensorDrivers* MultiSensorControllerImpl::Find(const CameraId& camera) const {
  const auto found = cameras_.find(camera);
  return found != cameras_.end() ? &found->second : nullptr;
}

StatusOr<rezaz_api::SensorStaticProperties> MultiSensorControllerImpl::GetSensorProperties(
    const CameraId& camera) const {
  const CameraSensorDrivers* const drivers = Find(camera);
  if (drivers == nullptr) return InvalidArgumentError("Camera Id not found");
  return drivers->sensor_driver->GetProperties();
}

StatusOr<rezaz_api::SensorModeInfo> MultiSensorControllerImpl::GetSensorMode(const CameraId& camera) const {
  const CameraSensorDrivers* const drivers = Find(camera);
  if (drivers == nullptr) return NotFoundError("Camera Id not found");
  return drivers->sensor_driver->GetModeInfo();
}

absl::flat_hash_map<CameraId, SensorPhyType> MultiSensorControllerImpl::GetPhyTypes() const {
  absl::flat_hash_map<CameraId, SensorPhyType> types;
  for (const auto& [camera, drivers] : cameras_) {
    if (drivers.is_virtual()) continue;
    types[camera] = drivers.sensor_driver->GetModuleInfo().use_cphy ? SensorPhyType::kCphy : SensorPhyType::kDphy;
  }
  return types;
}

StatusOr<bool> MultiSensorControllerImpl::Ask(const CameraId& camera, bool (SensorDriver::*question)() const) const {
  const CameraSensorDrivers* const drivers = Find(camera);
  if (drivers == nullptr) return InvalidArgumentErrorBuilder() << "Camera Id not found, " << CameraIdToString(camera);
  return (drivers->sensor_driver->*question)();
}

StatusOr<bool> MultiSensorControllerImpl::RequireWhiteBalanceGains(const CameraId& camera) const {
  return Ask(camera, &SensorDriver::RequireWhiteBalanceGains);
}

StatusOr<bool> MultiSensorControllerImpl::RequireRemosaicWhiteBalanceGains(const CameraId& camera) const {
  return Ask(camera, &SensorDriver::RequireRemosaicWhiteBalanceGains);
}

StatusOr<bool> MultiSensorControllerImpl::RequireXtcLensPosition(const CameraId& camera) const {
  return Ask(camera, &SensorDriver::IsXtcSupported);
}

void MultiSensorControllerImpl::Open(const CameraId& camera) {
  const CameraSensorDrivers* const drivers = Find(camera);
  if (drivers == nullptr || drivers->is_virtual()) return;
  SensorDriver& sensor = *drivers->sensor_driver;
  const Status status = sensor.PowerUp(/*non_blocking=*/true, sensor.GetModuleInfo().load_settings_in_early_stage);
  if (!status.ok()) LOG(ERROR) << CameraIdToString(camera) << " sensor power up in Open() failed. " << status;
}

void MultiSensorControllerImpl::Close(const CameraId& camera) {
  const PerfTrace trace(
      0, [&] { return StrCat("MultisensorController::NotifyCaptureSessionClose ", CameraIdToString(camera)); });
  const CameraSensorDrivers* const drivers = Find(camera);
  if (drivers == nullptr || drivers->is_virtual()) return;
  SensorPowerCounts& counts = *drivers->power_counts;
  MutexLock lock(counts.mutex);
  if (counts.power_up_count > 0) return;  // another session's, since a session's own contexts have gone
  const Status status = drivers->sensor_driver->PowerDown(/*reset_mode=*/false);
  if (!status.ok()) LOG(ERROR) << CameraIdToString(camera) << " sensor power down in Close() failed. " << status;
}

StatusOr<std::unique_ptr<MultiSensorContext>> MultiSensorControllerImpl::OpenCameraContext(
    const SensorOpenRequirements& requirements) {
  CHECK(requirements.camera_id.has_value());
  const CameraSensorDrivers* const drivers = Find(*requirements.camera_id);
  if (drivers == nullptr) return InvalidArgumentError("Invalid camera Id");
  auto context = std::make_unique<MultiSensorContextImpl>(shared_, *drivers, requirements);
  RETURN_IF_ERROR(context->Open(GetPreferredClockProvider().get()));
  return std::unique_ptr<MultiSensorContext>(std::move(context));
}

void MultiSensorControllerImpl::AttachObserver(const CameraId& camera, SensorEvent event,
                                               const std::shared_ptr<SensorEventObserver>& observer) {
  shared_.observers.AttachObserver(camera, event, observer);
}

void MultiSensorControllerImpl::DetachObserver(const CameraId& camera, SensorEvent event,
                                               const std::shared_ptr<SensorEventObserver>& observer) {
  shared_.observers.DetachObserver(camera, event, observer);
}

void MultiSensorControllerImpl::SetPreferredClockProvider(std::shared_ptr<PreferredFrequencyProvider> provider) {
  MutexLock lock(provider_mutex_);
  preferred_clock_provider_.swap(provider);
}

std::shared_ptr<PreferredFrequencyProvider> MultiSensorControllerImpl::GetPreferredClockProvider() {
  MutexLock lock(provider_mutex_);
  return enable_dynamic_mipi_rate_ ? preferred_clock_provider_ : nullptr;
}

const std::shared_ptr<PerCameraBarrierImpl>& MultiSensorControllerImpl::sensor_start_barrier() const {
  return shared_.sensor_start_barrier;
}

const std::shared_ptr<PerCameraBarrierImpl>& MultiSensorControllerImpl::sensor_stop_barrier() const {
  return shared_.sensor_stop_barrier;
}

void MultiSensorControllerImpl::SetSensorStreamingBarrier(std::shared_ptr<PerCameraBarrierImpl> barrier) {
  shared_.sensor_streaming_barrier = std::move(barrier);
}

void MultiSensorControllerImpl::RecoverSensors(bool resume_streaming, bool full_recovery,
                                               const std::shared_ptr<PerCameraBarrierImpl>& recovery_barrier,
                                               SensorResumeFences* resume_fences) {
  if (resume_streaming) {
    shared_.recovery.Resume(full_recovery, recovery_barrier.get(), resume_fences);
  } else {
    shared_.recovery.Pause(full_recovery, resume_fences);
  }
}

}  // namespace rezaz
