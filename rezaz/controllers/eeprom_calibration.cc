/*
 * Gives each camera module a calibration data controller, backed either by its EEPROM or by
 * simulated data. Read goes in phases over all entries: open the drivers, power them up, load with
 * one retry, make the controllers, power down. Open, power-up and load errors are logged and the
 * remaining entries go on, while a failure to build a driver or to power down ends Read with an
 * error. The drivers live in a map by device node and are shared with the controllers, so they
 * stay alive as long as either holds them.
 */
#include "rezaz/controllers/eeprom_calibration.h"

#include <fcntl.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/generic_device_context_options.h"
#include "rezaz/drivers/eeprom/eeprom_driver.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/utils/telemetry/qmis_quor_client.h"

namespace rezaz {
namespace {

constexpr char kCalibrationDumpDirectory[] = "/data/vendor/camera/";

// Blank means that all bytes are 0xFF. Data that cannot be fetched does not count as blank, but an
// empty span does, since all_of holds for no elements.
bool IsBlank(const EepromDriver& eeprom) {
  const StatusOr<Span<const uint8_t>> data = eeprom.GetData();
  return data.ok() && std::ranges::all_of(*data, [](uint8_t byte) { return byte == 0xFF; });
}

}  // namespace

// All EEPROMs are powered before the first is read, so that they settle at the same time.
Status EepromCalibration::Read(const GenericDeviceContextOptions& options) {
  RETURN_IF_ERROR(CreateDrivers(options));
  const bool simulated =
      IsSensorlessMode() || kEnableSimulatedCalibrationData.Find().value_or(options.simulated_calibration_default);
  std::vector<std::pair<const EepromModuleDescription*, EepromDriver*>> eeproms;
  for (const EepromModuleDescription& entry : options.eeprom_entries) {
    // A null driver marks a node that could not be opened. Its modules then get a controller only
    // in simulated mode; otherwise they are absent from controllers().
    if (EepromDriver* const driver = eeprom_drivers_.at(entry.device_node).get()) {
      eeproms.emplace_back(&entry, driver);
    } else if (simulated) {
      AddControllers(entry, simulated);
    }
  }
  for (const auto& [entry, driver] : eeproms) {
    // A driver that fails here stays in the list, so its load is still tried below and, if that
    // fails, it is powered up once more.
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
    // This also runs after a failed load, so having a controller does not prove that there is
    // calibration data behind it.
    AddControllers(*entry, simulated);
  }
  for (const auto& [entry, driver] : eeproms) RETURN_IF_ERROR(driver->PowerDown());
  return OkStatus();
}

Status EepromCalibration::CreateDrivers(const GenericDeviceContextOptions& options) {
  for (const EepromModuleDescription& entry : options.eeprom_entries) {
    const TelemetryDeviceId id =
        entry.device_settings ? TelemetryDeviceId(*entry.device_settings) : TelemetryDeviceId();
    std::unique_ptr<EepromDriver> driver;
    if (auto device = options.device_opener->Open(entry.device_node, O_RDWR, id); device.ok()) {
      ASSIGN_OR_RETURN(auto client, QmisQuorClient::Create(*std::move(device)), entry.device_node);
      ASSIGN_OR_RETURN(driver,
                       entry.factory(std::move(client), entry.options.address_range, entry.options.bytes_per_address),
                       entry.device_node);
    } else {
      LOG(ERROR) << "Failed to create EEPROM device, " << device.status();
    }
    // The null driver of a failed open is stored as well, because Read looks up each entry with
    // at(). If a node is listed twice, the first driver is kept.
    eeprom_drivers_.try_emplace(entry.device_node, std::move(driver));
  }
  return OkStatus();
}

void EepromCalibration::AddControllers(const EepromModuleDescription& entry, bool simulated) {
  for (const EepromModuleEntry& module : entry.options.modules) {
    // operator[] inserts a null pointer for a new module spec, so a non-null one means that the
    // spec was seen before. The map is not cleared between calls, so a second Read with the same
    // modules would also end in the fatal log.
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
