#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/controllers/external_3a/early_motion_history.h"

namespace rezaz {

class AfInputParser;
class ExternalAutoFocusControllerProxy;

// One camera's focus session with the 3A library. Each frame is one of three calls: standby, when the node says so;
// early, when the newest batch has statistics; else bookkeeping. Not thread-safe.
class ExternalAutoFocusContext final : public AutoFocusContext {
 public:
  // Longer queries for motion samples are reported to the node's analyzer.
  static constexpr Duration kLongQueryThreshold = Microseconds(250);

  // `instance` has accepted `config`.
  ExternalAutoFocusContext(ExternalAutoFocusControllerProxy& controller, AfInterface& instance, uint32_t camera_id,
                           const ControllerRequirements& requirements, const AfConfigData& config);

  // Hands the lens position over to the camera's next session.
  ~ExternalAutoFocusContext() override;

  // The list is empty in standby only.
  StatusOr<std::vector<AutoFocusResult>> Process(AfInput& input, ResultMetadata response_metadata, GyroContext* gyro,
                                                 GravityContext* gravity) override;
  void GetFrameDuration(const AfInput& input, ResultMetadata response_metadata, int32_t batch_size,
                        Duration* duration) override;
  void CollectInstanceOutputs(ResultMetadata debug_metadata) override;
  Status Flush() override;

 private:
  struct MotionSensors {
    GyroContext* gyro;
    GravityContext* gravity;
  };

  std::span<const AfSynchronizedFrame> NewestBatch(const AfInput& input) const;
  StatusOr<std::vector<AutoFocusResult>> RunEarly(AfInput& input, ResultMetadata metadata, MotionSensors sensors);
  StatusOr<std::vector<AutoFocusResult>> RunBookkeeping(AfInput& input, ResultMetadata metadata, MotionSensors sensors);
  void FillSensorMotionData(AfInput& input, MotionSensors sensors);
  void UpdateMotionHistories(const AfInput& input, MotionSensors sensors);
  void CountWithoutEnabledStatistics(const AfInput& input);
  Status ParseRezazInputArguments(AfInput& input) const;

  ExternalAutoFocusControllerProxy& controller_;
  AfInterface& instance_;
  const uint32_t physical_camera_id_;
  const std::string name_;
  const NodePerformanceAnalyzer performance_;
  const AfConfigData config_;
  const size_t batch_size_;
  const std::unique_ptr<AfInputParser> parser_;  // may be null

  EarlyMotionHistory<GyroSamplePacket> gyro_history_;
  EarlyMotionHistory<GravitySamplePacket> gravity_history_;
  int64_t frame_skip_state_ = -1;
  uint32_t frames_missing_statistics_ = 0;
  uint32_t frames_without_valid_statistics_ = 0;
};

}  // namespace rezaz
