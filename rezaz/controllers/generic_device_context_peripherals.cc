// The step of the generic device context that finds the flash and the lens devices, and reads the EEPROMs.

#include <fcntl.h>

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/flash_driver_proxy.h"
#include "rezaz/controllers/generic_device_context.h"
#include "rezaz/drivers/eeprom/eeprom_driver.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

constexpr char kCalibrationDumpDirectory[] = "/data/vendor/camera/";

// Null, and `failure_words` in the log, when the node does not open.
std::unique_ptr<Device> OpenIfPresent(const RealDeviceFactory& opener, const std::string& node, TelemetryDeviceId id,
                                      std::string_view failure_words) {
  StatusOr<std::unique_ptr<Device>> device = opener.Open(node, O_RDWR, id);
  if (device.ok()) return *std::move(device);
  LOG(ERROR) << failure_words << device.status();
  return nullptr;
}

template <typename Entry>
std::vector<std::unique_ptr<Device>> OpenLensDevices(const RealDeviceFactory& opener, const std::vector<Entry>& entries,
                                                     ModuleDeviceRole role, std::string_view failure_words) {
  std::vector<std::unique_ptr<Device>> devices;
  for (const Entry& entry : entries) {
    // A virtual camera shares the stabiliser and the actuator of its real one.
    const bool shared = entry.module_spec.instance == SensorInstance::kVirtual && role != ModuleDeviceRole::kAperture;
    devices.push_back(
        shared ? nullptr
               : OpenIfPresent(opener, entry.device_node, MakeDeviceKey(entry.module_spec, role), failure_words));
  }
  return devices;
}

bool IsBlank(const EepromDriver& eeprom) {
  const StatusOr<Span<const uint8_t>> data = eeprom.GetData();
  return data.ok() && std::ranges::all_of(*data, [](uint8_t byte) { return byte == 0xFF; });
}

}  // namespace

Status GenericDeviceContext::CreatePeripheralDevices(const GenericDeviceContextOptions& options) {
  const RealDeviceFactory& opener = *options.device_opener;
  for (const FlashEntry& entry : options.flash_entries) {
    if (const Status status = CreateFlash(opener, entry); !status.ok())
      LOG(ERROR) << "Failed to create flash, " << status;
  }
  for (const TofEntry& entry : options.tof_entries) {
    if (const Status status = CreateTof(opener, entry); !status.ok()) LOG(ERROR) << "Failed to create ToF, " << status;
  }
  ois_devices_ = OpenLensDevices(opener, options.ois_entries, ModuleDeviceRole::kOis, "Failed to create OIS device, ");
  actuator_devices_ = OpenLensDevices(opener, options.actuator_entries, ModuleDeviceRole::kActuator,
                                      "Failed to create actuator device, ");
  amberlyn_devices_ = OpenLensDevices(opener, options.amberlyn_entries, ModuleDeviceRole::kAperture,
                                      "Failed to create amberlyn device, ");
  RETURN_IF_ERROR(CreateEepromDrivers(options));
  return ReadCalibration(options);
}

Status GenericDeviceContext::CreateFlash(const RealDeviceFactory& opener, const FlashEntry& options) {
  CHECK(options.constructor);
  ASSIGN_OR_RETURN(auto device, opener.Open(options.device_node, O_RDWR, BlockDevice::kFlash));
  ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(device)));
  ASSIGN_OR_RETURN(auto flash_driver, options.constructor(std::move(client)));
  CHECK(flash_driver.get() != nullptr);

  auto flash = std::make_shared<FlashDriverProxy>(std::move(flash_driver));
  if (const Status status = flash->PowerUp(); !status.ok()) {
    LOG(ERROR) << "Flash device (" << options.device_node << ") failed to power up, disabling it: " << status;
    return OkStatus();
  }
  RETURN_IF_ERROR(flash->PowerDown());
  AddController<FlashController>(std::move(flash));
  return OkStatus();
}

Status GenericDeviceContext::CreateEepromDrivers(const GenericDeviceContextOptions& options) {
  for (const EepromModuleDescription& entry : options.eeprom_entries) {
    const TelemetryDeviceId id =
        entry.device_settings ? TelemetryDeviceId(*entry.device_settings) : TelemetryDeviceId();
    std::unique_ptr<EepromDriver> driver;
    if (auto device =
            OpenIfPresent(*options.device_opener, entry.device_node, id, "Failed to create EEPROM device, ")) {
      ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(std::move(device)), entry.device_node);
      ASSIGN_OR_RETURN(driver,
                       entry.factory(std::move(client), entry.options.address_range, entry.options.bytes_per_address),
                       entry.device_node);
    }
    eeprom_drivers_.try_emplace(entry.device_node, std::move(driver));
  }
  return OkStatus();
}

// All EEPROMs are powered before the first is read, so that they settle at the same time.
Status GenericDeviceContext::ReadCalibration(const GenericDeviceContextOptions& options) {
  const bool simulated = IsSensorlessMode() || GetBoolProperty("vendor.camera.debug.enable_simulated_calibration_data",
                                                               options.simulated_calibration_default);
  std::vector<std::pair<const EepromModuleDescription*, EepromDriver*>> eeproms;
  for (const EepromModuleDescription& entry : options.eeprom_entries) {
    if (EepromDriver* const driver = eeprom_drivers_.at(entry.device_node).get()) {
      eeproms.emplace_back(&entry, driver);
    } else if (simulated) {
      AddCalibrationControllers(entry, simulated);
    }
  }
  for (const auto& [entry, driver] : eeproms) {
    if (const Status status = driver->PowerUp(); !status.ok()) {
      LOG(WARNING) << "Failed to power up EEPROM driver " << driver->GetName() << " " << status;
    }
  }
  for (const auto& [entry, driver] : eeproms) {
    Status status = driver->LoadData();
    // One disturbance of the bus would cost the camera until the library starts again.
    if (!status.ok() && driver->PowerUp().ok()) status = driver->LoadData();
    if (!status.ok()) {
      LOG(ERROR) << "Failed to load EEPROM data " << driver->GetName() << " " << status;
    } else if (!simulated && IsBlank(*driver)) {
      LOG(WARNING) << "EEPROM " << entry->device_node << " is blank: its module has not been calibrated";
    }
    AddCalibrationControllers(*entry, simulated);
  }
  for (const auto& [entry, driver] : eeproms) RETURN_IF_ERROR(driver->PowerDown());
  return OkStatus();
}

void GenericDeviceContext::AddCalibrationControllers(const EepromModuleDescription& entry, bool simulated) {
  for (const EepromModuleEntry& module : entry.options.modules) {
    std::shared_ptr<CalibrationDataController>& controller = calibration_controllers_[module.module_spec];
    if (controller != nullptr) {
      LOG(FATAL) << "Calibration data controller for " << module.module_spec << " is defined twice!";
    }
    if (simulated) {
      controller = std::make_shared<SimulatedCalibrationDataController>();
    } else {
      controller = std::make_shared<GenericCalibrationDataController>(eeprom_drivers_.at(entry.device_node),
                                                                      module.calibration, kCalibrationDumpDirectory);
    }
  }
}

}  // namespace rezaz
