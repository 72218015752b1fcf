// The way to the power management device, for the block drivers and the multi-sensor controller.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

class PerCameraBarrierImpl;
class PowerHalController;

enum class ClockFamily : int32_t { kNone = -1, kCam = 0, kIntCam = 1, kTnr = 2, kMif = 3 };

// What a block needs. -1: not given; without a frequency, or without both read and write, that vote stays as it is.
struct QosRequirement {
  int64_t frequency = -1;  // Hz
  std::optional<uint32_t> device_id = {};
  int64_t bandwidth_read = -1;                      // bytes per second
  int64_t bandwidth_write = -1;                     // bytes per second
  int64_t bandwidth_peak = -1;                      // bytes per second
  int64_t bandwidth_rt = -1;                        // bytes per second
  std::optional<std::string_view> block_name = {};  // at most 31 characters
};

// Pauses the streaming sensors, or resumes them. Fills and reads the cameras' resume fences.
using SensorNotificationFunc =
    std::function<void(bool resume_streaming, bool full_recovery, const std::shared_ptr<PerCameraBarrierImpl>& barrier,
                       absl::flat_hash_map<CameraId, std::shared_ptr<Fence>>* resume_fences)>;

// Votes clocks and memory bandwidth for all blocks, and derives the front end's clock from the sensors. Thread-safe.
class DpmBandwidthControllerV1 : public Controller {
 public:
  explicit DpmBandwidthControllerV1(std::unique_ptr<QmisClient> client);
  ~DpmBandwidthControllerV1() override;
  std::string GetName() const override { return "dpm-bandwidth-controller-v1"; }

  virtual Status SetStrategyList(const std::vector<std::string>& strategies);  // refused here
  // `family` is the clock that the block runs on. Votes for kCam are skipped: the sensors decide it.
  virtual Status ProcessQosRequirements(std::string_view requester, const QosRequirement& requirement,
                                        ClockFamily family);
  virtual Status UpdateClockFamily(std::string_view family, int64_t frequency);  // refused here
  virtual StatusOr<int64_t> GetClockRate(ClockFamily family);                    // Hz
  virtual void LogCurrentClocks();

  virtual Status RegisterSensor(const CameraId& camera, const rezaz_api::SensorModeInfo& mode, bool is_virtual,
                                bool secure_session);
  virtual Status UnregisterSensor(const CameraId& camera);  // gives its votes back; removes it even when that fails
  virtual void SetSensorStreaming(const CameraId& camera, bool streaming);
  virtual bool IsSensorStreaming(const CameraId& camera);
  virtual void SetSensorVoteFlag(const CameraId& camera, bool flag);

  virtual void SetDynamicClockBoosting(bool enable);                                   // fatal here
  virtual void SetPowerHalController(std::shared_ptr<PowerHalController> controller);  // fatal here

  void SetSensorNotification(SensorNotificationFunc notify);

 protected:
  static constexpr int64_t kFixedClock = 664'000'000;  // Hz, in place of every vote while force_dpm_on_ is off

  struct SensorState {
    uint32_t camera = 0;     // its HAL id
    int64_t csis_clock = 0;  // Hz
    int64_t preprocessor_clock = 0;
    bool streaming = false;
    bool is_virtual = false;
    bool is_front = false;
    bool secure_session = false;
    ModuleSpec clock_group;  // a virtual camera runs on the clock of its sensor
    bool vote_flag = true;   // while it is clear, the clock is held for the sensor although it does not stream
  };

  virtual Status CalculateAndUpdateRequiredClocksBySensor() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  virtual Status UpdateMinimumMifClock() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status VoteClock(ClockFamily family, int64_t frequency) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Unless it stands already. A refusal is logged.
  void VoteFrontendClock(int64_t required) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // False: it was that already, or the camera is gone.
  bool ChangeVoteFlag(const CameraId& camera, bool flag) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool IsAnySensorStreaming() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  virtual int32_t GetCsisPixelsPerClock() const { return 4; }
  virtual int32_t GetPreprocessorPixelsPerClock() const { return 4; }
  virtual int64_t GetRequiredPixelClock(const rezaz_api::SensorModeInfo& mode) const;  // CSIS; pixels per second
  virtual int64_t GetPreprocessorRequiredPixelClock(const rezaz_api::SensorModeInfo& mode) const;  // the same

  const std::unique_ptr<QmisClient> client_;
  const bool force_dpm_on_;
  mutable Mutex mutex_;
  absl::flat_hash_map<uint32_t, SensorState> sensor_state_map_ ABSL_GUARDED_BY(mutex_);
  int64_t min_frontend_clock_requirement_ ABSL_GUARDED_BY(mutex_) = 0;  // Hz, voted last
  SensorNotificationFunc notify_sensors_ ABSL_GUARDED_BY(mutex_);

 private:
  Status AddClockRecords(std::string_view requester, const QosRequirement& requirement, ClockFamily family,
                         std::vector<QosSetting>& records) const;
  Status AddBandwidthRecord(std::string_view requester, const QosRequirement& requirement,
                            std::vector<QosSetting>& records) const;

  const bool update_qos_;
  const bool mif_clock_war_;   // a low fixed bandwidth
  const bool vote_bandwidth_;  // otherwise the fixed one
  const bool vote_real_time_;
  const bool mif_floor_war_;
  const bool log_requirements_;
};

// Just above an operating level the next one costs much and buys little: gives that level for a frequency within a
// tenth of it, and any other frequency as it is.
int64_t RoundDownToOperatingLevel(int64_t frequency);

using DpmBandwidthController = DpmBandwidthControllerV1;  // what drivers hold

}  // namespace rezaz
