// The driver of every image sensor: a product brings its tables, and this does the rest through the sensor's kernel
// device. It only locks and forwards; README.md says which of its parts does what.
#pragma once

#include <memory>

#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class QmisClient;
class SensorBus;
class SensorProduct;

class SensorGenericDriver : public SensorDriver {
 public:
  SensorGenericDriver(std::unique_ptr<SensorBus> bus, std::unique_ptr<SensorProduct> product, SensorModuleInfo module,
                      SensorDriverOptions options);
  ~SensorGenericDriver() override;

  const std::string& GetName() const override;
  const SensorModuleInfo& GetModuleInfo() const override;
  const rezaz_api::SensorStaticProperties& GetProperties() const override;
  std::span<const rezaz_api::SensorMode> GetModes() const override;
  float GetReadoutFactor() const override;
  void SetSetModeCallback(std::function<void()> callback) override;
  void SetPowerUpCallback(std::function<void()> callback) override;
  void SetPowerDownCallback(std::function<void()> callback) override;
  Deferrable<bool>& GetLargeSensorDeferrable() override;
  void SetBaseIso(float iso) override;
  void SetPerformanceAnalyzer(CpaHandle analyzer) override;
  void ReadDebugGains() override;
  Status PowerUpAndLoadSettings() override;
  Status PowerUp(bool non_blocking, bool load_settings_in_early_stage) override;
  Status LoadOtpAndResetSettings() override;
  Status LoadInitSettings(bool synchronous) override;
  Status PowerDown(bool reset_mode) override;
  Status Suspend() override;
  Status Resume(bool skip_settings) override;
  bool IsPoweredUp() const override;
  bool IsOtpAndResetSettingsLoaded() const override;
  bool IsInitSettingsLoaded() const override;
  Status SetMode(const SensorModeRequirement& requirement, bool is_virtual = false,
                 bool allow_logical_transition = false, const SensorLinkRates& requested_link_rates = {},
                 bool pick_transition_mode = false) override;
  StatusOr<rezaz_api::SensorModeInfo> GetModeInfo() const override;
  Status ResetSensorMode() override;
  bool RequireWhiteBalanceGains() const override;
  bool RequireRemosaicWhiteBalanceGains() const override;
  bool IsXtcSupported() const override;
  Status SetCalibrationData(CalibrationData data) override;
  StatusOr<bool> ValidateCalibrationData() override;
  Status SetFrameEvents(std::optional<EventId> sof_event, std::optional<EventId> eof_event, bool enable,
                        std::optional<uint32_t> device_id) override;
  Status PrepareStart(bool virtual_mode) override;
  StatusOr<std::shared_ptr<QmisFence>> StreamOn(uint32_t request_id, std::shared_ptr<QmisFence> ispfe_fence) override;
  std::shared_ptr<QmisFence> CreateStopFence() override;
  Status StreamOff(const std::optional<StandbyRequest>& stop_info) override;
  bool IsStreaming() const override;
  StatusOr<SensorFrameResult> ApplyPerFrameSettings(const SensorFrameRequest& request,
                                                    rezaz_api::SensorPerFrameSettings& settings) override;
  SensorProperties GetSensorProperties() const override;
  void SetFlushRequestId(uint32_t request_id) override;
  void AddPendingShutters(std::span<const std::shared_ptr<ShutterNotification>> shutters) override;
  void CleanupPendingShutters() override;
  void FailPendingShutters(const Status& failure) override;
  Status Pause(bool resume_streaming, std::shared_ptr<QmisFence>* resume_fence, bool use_virtual_mode = false) override;
  void SetAbortOnPause(bool abort) override;
  void ResetSyncCounter(bool resume) override;
  void ClearHangRecoveryState() override;
  Duration GetRemainingInitSettleTime() const override;
  Duration GetKernelSyncDelay() const override;
  Duration GetStreamOnLatency() const override;
  Duration GetLeadStartMargin() const override;
  int64_t GetCurrentFrameCount() const override;
  std::optional<Time> GetLastSofTime() const override;
  std::optional<Time> GetFrameTimeReference() const override;
  Duration GetFrameTime(int64_t frame_count, bool use_given_frame) const override;
  int32_t GetSettingsLatency() const override;
  int32_t GetDecimationFactor() const override;
  SettingsApplyTiming EstimateSettingsApplyTiming(int32_t period) const override;
  void SetNextTriggerEstimate(const SettingsApplyTiming& estimate) override;
  void SetSyncSettings(const SensorSyncAdjustment& adjustment) override;
  void SetVirtualDriver(SensorDriver* virtual_driver) override;
  std::vector<rezaz_api::SensorTransition> GetTransitionInfo() const override;
  Status TransitDuringStreaming(bool transit_to_virtual, bool transit, bool immediately,
                                std::shared_ptr<void> kept) override;
  rezaz_api::SensorOutput GetTransitionSourceOutput(const rezaz_api::SensorTransition& transition) const override;
  void SetTransitionIndex(int32_t index) override;
  std::optional<int32_t> GetTransitionIndex() const override;
  Status SetModeOutputs(std::vector<rezaz_api::SensorOutput> outputs) override;
  void SetTransitDuringStreaming(bool transit_during_streaming) override;
  void SetCurrentFrameCount(int64_t frame_count) override;
  void ResetFrameState() override;

 private:
  struct Parts;

  const std::unique_ptr<Parts> parts_;
};

}  // namespace rezaz
