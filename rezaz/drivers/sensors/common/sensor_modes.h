// Holds the mode that a sensor runs in and writes its registers, also those that switch between the sensor's own output
// and that of its virtual camera.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "absl/functional/function_ref.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/active_sensor_mode.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class SensorModes {
 public:
  SensorModes(const SensorSetup& setup, SensorBus& bus) : setup_(setup), bus_(bus) {}

  // From any thread.
  std::shared_ptr<const ActiveSensorMode> Get() const;  // null without a mode; a change makes a new one
  Status Change(absl::FunctionRef<void(ActiveSensorMode&)> change);
  // Of the virtual camera or of the sensor's own mode; fatal when there is none.
  std::shared_ptr<const rezaz_api::SensorModeInfo> GetModeInfo(bool is_virtual) const;
  std::shared_ptr<const rezaz_api::SensorModeInfo> FindModeInfo(bool is_virtual) const;  // null then
  void SetVirtualDriver(SensorDriver* virtual_driver);
  SensorDriver* virtual_driver() const;  // null: none
  void SetTransitionIndex(int32_t index);
  std::optional<int32_t> GetTransitionIndex() const;
  void SetCameraId(const CameraId& camera);
  std::optional<uint32_t> GetCameraIdentity() const;  // of the camera whose output runs

  // The rest needs the driver's I/O lock. A mode that cannot be loaded is not set.
  Status Set(std::shared_ptr<const ActiveSensorMode> mode, bool load);
  void Reset();
  void OnRegistersLost() { is_loaded_ = false; }
  Status EnsureLoaded(bool synchronous = false);

  // Whether the sensor has two outputs, and the other one is set.
  bool NeedsTransition(bool to_virtual) const;
  void LoadVirtualTransitionSettings(bool transit_to_virtual, SensorProgram& program);
  void ForgetTransition() { SetVirtualState(std::nullopt); }  // those settings were refused; a start writes them anew
  const SensorRegisterSettings* GetPostSwitchSettings(bool transit_to_virtual) const;  // null: none

 private:
  Status LoadModeSettings(const ActiveSensorMode& mode, bool synchronous);
  void WriteModeId(std::optional<uint8_t> id, SensorProgram& program) const;
  void AppendSwitchToPhysical(const ActiveSensorMode& mode, SensorProgram& program) const;
  void AppendSwitchToVirtual(const ActiveSensorMode& mode, SensorProgram& program) const;
  // Null for a mode with one transition only, whose lists are its virtual_transition_setting.
  const rezaz_api::SensorTransition* FindTransition(const ActiveSensorMode& mode, bool to_virtual) const;
  void SetVirtualState(std::optional<bool> is_virtual);

  const SensorSetup& setup_;
  SensorBus& bus_;
  bool is_loaded_ = false;

  mutable Mutex mutex_;  // no other lock is taken under it
  std::shared_ptr<const ActiveSensorMode> current_mode_ ABSL_GUARDED_BY(mutex_);
  std::optional<int32_t> transition_index_ ABSL_GUARDED_BY(mutex_);
  std::optional<bool> active_virtual_state_ ABSL_GUARDED_BY(mutex_);
  SensorDriver* virtual_driver_ ABSL_GUARDED_BY(mutex_) = nullptr;
  std::shared_ptr<const rezaz_api::SensorModeInfo> virtual_mode_info_ ABSL_GUARDED_BY(mutex_);
  std::optional<uint32_t> camera_number_ ABSL_GUARDED_BY(mutex_);
  std::optional<uint32_t> virtual_camera_number_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
