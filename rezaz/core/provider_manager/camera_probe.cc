#include "rezaz/core/provider_manager/camera_probe.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/drivers/sensors/multisensor_context.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/products/peripheral_prober/peripheral_prober.h"
#include "rezaz/qmis/device/real_device.h"

namespace rezaz {
namespace {

using rezaz_api::CameraDeviceStatus;

constexpr Property<bool> kProbePeripherals{"vendor.camera.peripheral_status_probe_enabled", true,
                                           "at the start, the parts of cameras that do not answer are tried one by "
                                           "one, with the result in /data/vendor/camera/peripheral_probe_results"};
constexpr Property<bool> kProbeAllPeripherals{
    "vendor.camera.peripheral_status_probe_force_all", false,
    "so are the parts of the cameras that answer (peripheral_status_probe_enabled)"};

// By bit.
constexpr std::pair<CameraPosition, LensType> kProbeStatusBits[] = {
    {CameraPosition::kRear, LensType::kNormal},       {CameraPosition::kRear, LensType::kWide},
    {CameraPosition::kRear, LensType::kTele},         {CameraPosition::kFront, LensType::kNormal},
    {CameraPosition::kFront, LensType::kWide},        {CameraPosition::kFrontInner, LensType::kNormal},
    {CameraPosition::kFrontOuter, LensType::kNormal},
};

Status PowerUpAndDown(const DeviceContext& device_context, const CameraId& camera) {
  ASSIGN_OR_RETURN(const auto sensors, device_context.GetController<MultiSensorController>(camera));
  ASSIGN_OR_RETURN(const auto context, sensors->OpenCameraContext({.camera_id = camera, .power_up_only = true}));
  return context->PowerDown();
}

}  // namespace

StatusOr<std::set<CameraId>> CollectPhysicalCameras(const ModelSpecificDataController& model_data) {
  std::set<CameraId> cameras;
  for (const CameraId& camera : model_data.GetCameraIds()) {
    if (!model_data.IsLogicalCamera(camera)) {
      cameras.insert(camera);
      continue;
    }
    ASSIGN_OR_RETURN(const Span<const CameraId> physical_cameras, model_data.GetPhysicalCameraIds(camera));
    cameras.insert(physical_cameras.begin(), physical_cameras.end());
  }
  return cameras;
}

CameraStatusMap ProbeSensors(const DeviceContext& device_context, const std::set<CameraId>& cameras) {
  CameraStatusMap statuses;
  for (const CameraId& camera : cameras) {
    const Status status = PowerUpAndDown(device_context, camera);
    if (!status.ok()) LOG(WARNING) << "Powering up/down " << CameraIdToString(camera) << " failed" << status;
    statuses[camera] = status.ok() ? CameraDeviceStatus::kPresent : CameraDeviceStatus::kNotPresent;
  }
  return statuses;
}

uint32_t GetSensorProbeStatus(const CameraStatusMap& statuses) {
  uint32_t mask = 0;
  for (const auto& [camera, status] : statuses) {
    const ModuleSpec& module = camera.GetModuleSpec();
    if (status != CameraDeviceStatus::kPresent || module.spectrum != LightSpectrum::kVisible) continue;
    const auto bit = std::ranges::find(kProbeStatusBits, std::pair(module.position, module.lens_type));
    if (bit != std::end(kProbeStatusBits)) mask |= 1u << (bit - kProbeStatusBits);
  }
  return mask;
}

void ProbePeripherals(const ModelSpecificDataController& model_data, Span<const SensorModuleInfo> modules,
                      const CameraStatusMap& statuses) {
  if (!kProbePeripherals.Get()) return;
  const bool probe_all = kProbeAllPeripherals.Get();

  std::vector<ProbeSpec> probes;
  for (const auto& [camera, status] : statuses) {
    if (status == CameraDeviceStatus::kPresent && !probe_all) continue;
    if (camera.GetModuleSpec().instance == SensorInstance::kVirtual) continue;
    const auto module = std::ranges::find(modules, camera, [&](const SensorModuleInfo& info) {
      return model_data.GetCameraIdFromModuleSpec(info.module_spec).value_or(CameraId());
    });
    if (module == modules.end()) {
      LOG(WARNING) << "Failed to find camera ID " << CameraIdToString(camera);
      continue;
    }
    std::ranges::copy(module->peripheral_probes, std::back_inserter(probes));
  }
  if (probes.empty()) return;

  const RealDeviceFactory device_opener;
  ProbeResultWriter writer("/data/vendor/camera/peripheral_probe_results");
  for (const ProbeResult& result : PeripheralProber(std::move(probes), device_opener, &writer).ProbeDevices(1)) {
    LOG(INFO) << "Probing device: " << result.device_name << " failed " << result.failures << " times";
  }
}

void InitializeOis(const DeviceContext& device_context, const std::set<CameraId>& cameras) {
  std::vector<std::unique_ptr<OisPowerHandle>> powered;
  for (const CameraId& camera : cameras) {
    const auto ois = device_context.GetController<OisController>(camera);
    if (ois.ok()) powered.push_back((*ois)->PowerUp({.camera_id = camera}).value_or(nullptr));
  }
}

}  // namespace rezaz
