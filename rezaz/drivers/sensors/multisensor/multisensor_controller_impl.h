// Owns the sensor drivers of all cameras, pairs each virtual camera with the physical one that serves it, and opens
// their contexts. README.md says which of its parts does what.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/drivers/sensors/multisensor/camera_sensor_drivers.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_shared_state.h"
#include "rezaz/drivers/sensors/multisensor_context.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {

struct MultiSensorOptions {
  int32_t maximum_concurrent_sensor_num = 3;
  // Without a barrier the sensors start, or stop, at kernel fences that the front end signals.
  bool use_start_barrier = true;
  bool use_stop_barrier = true;
};

class MultiSensorControllerImpl : public MultiSensorController, public CaptureSessionObserver {
 public:
  // Fatal: a virtual camera that no physical one serves.
  MultiSensorControllerImpl(absl::flat_hash_map<CameraId, std::unique_ptr<SensorDriver>> sensor_drivers,
                            std::shared_ptr<DpmBandwidthControllerV1> dpm_bandwidth_controller,
                            const MultiSensorOptions& options = {});
  ~MultiSensorControllerImpl() override;

  std::string GetName() const override { return "multi-sensor controller"; }
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) override { Open(camera); }
  void NotifyCaptureSessionClose(const CameraId& camera) override { Close(camera); }

  StatusOr<rezaz_api::SensorStaticProperties> GetSensorProperties(const CameraId& camera) const override;
  absl::flat_hash_map<CameraId, SensorPhyType> GetPhyTypes() const override;
  void Open(const CameraId& camera) override;
  void Close(const CameraId& camera) override;
  StatusOr<std::unique_ptr<MultiSensorContext>> OpenCameraContext(const SensorOpenRequirements& requirements) override;
  StatusOr<rezaz_api::SensorModeInfo> GetSensorMode(const CameraId& camera) const override;
  StatusOr<bool> RequireWhiteBalanceGains(const CameraId& camera) const override;
  StatusOr<bool> RequireRemosaicWhiteBalanceGains(const CameraId& camera) const override;
  StatusOr<bool> RequireXtcLensPosition(const CameraId& camera) const override;
  void ReleaseLatestRequest(const CameraId& camera) override { shared_.coordinator.ReleaseLatestRequest(camera); }
  void AttachObserver(const CameraId& camera, SensorEvent event,
                      const std::shared_ptr<SensorEventObserver>& observer) override;
  void DetachObserver(const CameraId& camera, SensorEvent event,
                      const std::shared_ptr<SensorEventObserver>& observer) override;
  void SetPreferredClockProvider(std::shared_ptr<PreferredFrequencyProvider> provider) override;
  const std::shared_ptr<PerCameraBarrierImpl>& sensor_start_barrier() const override;
  const std::shared_ptr<PerCameraBarrierImpl>& sensor_stop_barrier() const override;
  void SetSensorStreamingBarrier(std::shared_ptr<PerCameraBarrierImpl> barrier) override;
  void RecoverSensors(bool resume_streaming, bool full_recovery,
                      const std::shared_ptr<PerCameraBarrierImpl>& recovery_barrier,
                      SensorResumeFences* resume_fences) override;

 private:
  void PairWithPhysicalCamera(CameraSensorDrivers& virtual_camera);
  const CameraSensorDrivers* Find(const CameraId& camera) const;  // null: unknown
  StatusOr<bool> Ask(const CameraId& camera, bool (SensorDriver::*question)() const) const;
  std::shared_ptr<PreferredFrequencyProvider> GetPreferredClockProvider();

  MultiSensorSharedState shared_;  // the drivers call its observers until they are gone
  absl::flat_hash_map<CameraId, std::unique_ptr<SensorDriver>> sensor_drivers_;
  absl::flat_hash_map<CameraId, CameraSensorDrivers> cameras_;  // not changed after the construction
  const bool enable_dynamic_mipi_rate_;

  Mutex provider_mutex_;
  std::shared_ptr<PreferredFrequencyProvider> preferred_clock_provider_ ABSL_GUARDED_BY(provider_mutex_);
};

}  // namespace rezaz
