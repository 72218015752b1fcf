// One image sensor, as the multi-sensor controller drives it.
//
//   sensor.PowerUpAndLoadSettings();
//   sensor.SetMode({.size = {1920, 1080}, .frame_rate_range = {30, 30}});
//   sensor.ApplyPerFrameSettings(first_request, settings);  // written at once, for frame 1
//   sensor.PrepareStart(false);
//   sensor.StreamOn(request_id, nullptr);
//   sensor.ApplyPerFrameSettings(request, settings);        // from now on written at a frame start
//   sensor.StreamOff(std::nullopt);
//   sensor.PowerDown(false);
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/drivers/sensors/sensor_mode_requirement.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class CpaHandle;
class QmisFence;
class ShutterNotification;

// Every Time that goes into a sensor driver or comes out of it is on the boot clock, as frame starts are.
inline Time SensorNow() { return FromUnixNanos(GetCurrentBootTimeNanos()); }

// Lets a stream end after its last frame.
struct StandbyRequest {
  bool is_incomplete_request = false;
  std::shared_ptr<QmisFence> stop_fence;  // signalled when the front end has that frame; may be null
  uint32_t request_id = 0;
};

// What a sensor is to do to get in step with another one.
struct SensorSyncAdjustment {
  Duration stream_on_delay;
  Duration sync_offset;  // how far a running sensor's frames are to be pushed back; logged as frame_time_diff
  std::optional<Time> reference_time;  // when the delay and the offset were computed
  Duration last_sof_difference;        // the lead's last frame start minus the follower's
  bool joint_stream_on = false;
  Duration peer_remaining_init_time;
  int32_t offset_frames = 0;  // whole frames in `sync_offset`; logged as frame_drop_for_sync
};

// When settings that are submitted now would be written.
struct SettingsApplyTiming {
  int64_t trigger_frame_count = 0;
  Time start_of_frame;  // of that frame, predicted
  Time start_of_exposure;
  int32_t skipped_frames = 0;  // because the settings come late
  Duration time_to_next_sof;   // 0 before the first frame; for whoever asks, as nothing in this program does
  uint32_t request_id = 0;     // applied last
  bool adjusted = false;       // by the coordinator
};

// The calibration that is written into the sensor itself.
struct CalibrationData {
  std::optional<QscCalibration> qsc;
  std::optional<PdafCalibration> pdaf;
  std::optional<StaticDpcCalibration> static_dpc;
};

struct SensorFrameRequest {
  int64_t frame_number = 0;
  uint32_t request_id = 0;
  bool properties_only = false;  // nothing is written, and no power is needed: the driver of a virtual camera
  int32_t batch_size = 1;        // frames of this request
  std::optional<CameraId> camera_id;
  // For the physical driver of a virtual camera: the `exposure_set` of the virtual driver's result.
  std::optional<SensorExposureSet> precomputed;
};

struct SensorFrameResult {
  int64_t frame_number = 0;
  SensorProperties properties;  // its `sensor_frame_count` is the first frame that has the settings
};

// Thread-safe, but for the callback setters. Operations that write registers wait for each other; queries do not wait
// for them. Frames are counted as the kernel counts frame starts, from 1.
class SensorDriver {
 public:
  virtual ~SensorDriver() = default;

  virtual const std::string& GetName() const = 0;
  virtual const SensorModuleInfo& GetModuleInfo() const = 0;
  virtual const rezaz_api::SensorStaticProperties& GetProperties() const = 0;
  virtual std::span<const rezaz_api::SensorMode> GetModes() const = 0;
  virtual float GetReadoutFactor() const = 0;  // nobody asks yet

  // Wiring, before other threads use the driver. Each callback is set once, and runs on a thread of the driver.
  virtual void SetSetModeCallback(std::function<void()> callback) = 0;    // the mode's registers are in the sensor
  virtual void SetPowerUpCallback(std::function<void()> callback) = 0;    // the device has been enabled
  virtual void SetPowerDownCallback(std::function<void()> callback) = 0;  // ... is about to be disabled
  virtual Deferrable<bool>& GetLargeSensorDeferrable() = 0;               // decides which front-end core serves it
  virtual void SetBaseIso(float iso) = 0;
  virtual void SetPerformanceAnalyzer(CpaHandle analyzer) = 0;  // may be empty
  virtual void ReadDebugGains() = 0;

  // Power. A non-blocking power-up is completed by a blocking one. After a failure, PowerDown makes a new start
  // possible. Powering down ends a stream and forgets the mode; `reset_mode` forgets it also on a driver that was
  // never powered, a virtual camera's.
  virtual Status PowerUpAndLoadSettings() = 0;
  virtual Status PowerUp(bool non_blocking, bool load_settings_in_early_stage) = 0;
  virtual Status LoadOtpAndResetSettings() = 0;
  virtual Status LoadInitSettings(bool synchronous) = 0;
  virtual Status PowerDown(bool reset_mode) = 0;
  virtual Status Suspend() = 0;  // the sensor loses its registers, and with them a running stream
  virtual Status Resume(bool skip_settings) = 0;
  virtual bool IsPoweredUp() const = 0;
  virtual bool IsOtpAndResetSettingsLoaded() const = 0;
  virtual bool IsInitSettingsLoaded() const = 0;

  // The mode. Once one is set, SetMode changes nothing until ResetSensorMode. With `is_virtual` the mode is chosen but
  // not written, and no power is needed.
  virtual Status SetMode(const SensorModeRequirement& requirement, bool is_virtual = false,
                         bool allow_logical_transition = false, const SensorLinkRates& requested_link_rates = {},
                         bool pick_transition_mode = false) = 0;
  virtual StatusOr<rezaz_api::SensorModeInfo> GetModeInfo() const = 0;
  virtual Status ResetSensorMode() = 0;
  virtual bool RequireWhiteBalanceGains() const = 0;
  virtual bool RequireRemosaicWhiteBalanceGains() const = 0;
  virtual bool IsXtcSupported() const = 0;  // the sensor wants the lens position with each frame

  // Kept, and written once after each power-up or resume.
  virtual Status SetCalibrationData(CalibrationData data) = 0;
  virtual StatusOr<bool> ValidateCalibrationData() = 0;

  // For a front end that names its frame events anew for each stream; otherwise they are those of the options.
  virtual Status SetFrameEvents(std::optional<EventId> sof_event, std::optional<EventId> eof_event, bool enable,
                                std::optional<uint32_t> device_id) = 0;

  // Streaming. The sensor starts when `ispfe_fence` signals, or at once without one. A driver that synchronises in the
  // kernel without a barrier returns a fence instead, for the front end to signal; all others return null. A start that
  // fails later shows in IsStreaming, and may be prepared and tried again.
  virtual Status PrepareStart(bool virtual_mode) = 0;
  virtual StatusOr<std::shared_ptr<QmisFence>> StreamOn(uint32_t request_id,
                                                        std::shared_ptr<QmisFence> ispfe_fence) = 0;
  virtual std::shared_ptr<QmisFence> CreateStopFence() = 0;                      // null when the kernel refuses
  virtual Status StreamOff(const std::optional<StandbyRequest>& stop_info) = 0;  // after a failure it still streams
  virtual bool IsStreaming() const = 0;

  // Writes the settings for the first frame that can still have them. `settings` become what was really applied.
  virtual StatusOr<SensorFrameResult> ApplyPerFrameSettings(const SensorFrameRequest& request,
                                                            rezaz_api::SensorPerFrameSettings& settings) = 0;
  virtual SensorProperties GetSensorProperties() const = 0;  // of the last settings; waits for a write in progress
  virtual void SetFlushRequestId(uint32_t request_id) = 0;

  // Each is stamped at the start of its frame or, when that will not come, with the time at which this became clear.
  virtual void AddPendingShutters(std::span<const std::shared_ptr<ShutterNotification>> shutters) = 0;
  virtual void CleanupPendingShutters() = 0;
  virtual void FailPendingShutters(const Status& failure) = 0;  // instead of a stamp, for a start that has failed

  // Around a reset of the front end: Pause(false), ResetSyncCounter(false), the reset, ResetSyncCounter(true),
  // Pause(true). `resume_fence` gets what StreamOn returns, and may be null where that is nothing.
  virtual Status Pause(bool resume_streaming, std::shared_ptr<QmisFence>* resume_fence,
                       bool use_virtual_mode = false) = 0;
  virtual void SetAbortOnPause(bool abort) = 0;  // the next pause also returns the sensor to its default exposure
  virtual void ResetSyncCounter(bool resume) = 0;
  virtual void ClearHangRecoveryState() = 0;

  // For keeping two sensors in step.
  virtual Duration GetRemainingInitSettleTime() const = 0;
  virtual Duration GetKernelSyncDelay() const = 0;  // of a start that the kernel synchronises with the front end
  virtual Duration GetStreamOnLatency() const = 0;  // to the first frame, its exposure left out
  virtual Duration GetLeadStartMargin() const = 0;
  virtual int64_t GetCurrentFrameCount() const = 0;
  virtual std::optional<Time> GetLastSofTime() const = 0;
  virtual std::optional<Time> GetFrameTimeReference() const = 0;  // when the frame asked for last should start
  virtual Duration GetFrameTime(int64_t frame_count, bool use_given_frame) const = 0;  // else of the running frame
  virtual int32_t GetSettingsLatency() const = 0;                                      // frames
  virtual int32_t GetDecimationFactor() const = 0;
  virtual SettingsApplyTiming EstimateSettingsApplyTiming(int32_t period) const = 0;
  virtual void SetNextTriggerEstimate(const SettingsApplyTiming& estimate) = 0;
  virtual void SetSyncSettings(const SensorSyncAdjustment& adjustment) = 0;
  virtual Status SetSyncMode(rezaz_api::CameraSyncMode mode) { return OkStatus(); }  // hardware synchronisation
  virtual rezaz_api::CameraSyncMode GetSyncMode() const { return rezaz_api::CameraSyncMode::kNoSync; }

  // A virtual camera is a second output of one sensor. Its driver only computes; these are for the physical one, which
  // writes. `virtual_driver` has a mode and outlives the attachment.
  virtual void SetVirtualDriver(SensorDriver* virtual_driver) = 0;
  virtual std::vector<rezaz_api::SensorTransition> GetTransitionInfo() const = 0;
  // `kept` is held until the sensor has begun its last frame before the switch, does not stream, or has refused.
  virtual Status TransitDuringStreaming(bool transit_to_virtual, bool transit, bool immediately,
                                        std::shared_ptr<void> kept = nullptr) = 0;

  // And these for the virtual one.
  virtual rezaz_api::SensorOutput GetTransitionSourceOutput(const rezaz_api::SensorTransition& transition) const = 0;
  virtual void SetTransitionIndex(int32_t index) = 0;  // into the physical driver's GetTransitionInfo()
  virtual std::optional<int32_t> GetTransitionIndex() const = 0;
  virtual Status SetModeOutputs(std::vector<rezaz_api::SensorOutput> outputs) = 0;
  virtual void SetTransitDuringStreaming(bool transit_during_streaming) = 0;
  virtual void SetCurrentFrameCount(int64_t frame_count) = 0;

  // For both: the next frame start is the first, as the front end has been set up anew for a sensor that streams on.
  virtual void ResetFrameState() = 0;
};

}  // namespace rezaz
