// For tests of what asks about the lens. A test overrides what its lens should answer.
#pragma once

#include "rezaz/controllers/actuator/actuator_controller.h"

namespace rezaz {

class FakeActuatorController : public ActuatorController {
 public:
  std::string GetName() const override { return "FakeActuatorController"; }
  StatusOr<std::unique_ptr<ActuatorPowerHandle>> PowerUp(bool) override { return UnimplementedError(""); }
  Status PowerDownIfIdle() override { return OkStatus(); }
  Status UpdatePowerMode(PowerMode) override { return OkStatus(); }
  StatusOr<ActuatorInfo> GetActuatorInfo(const ActuatorConfiguration&) override { return UnimplementedError(""); }
  Status SetCalibration(const AutoFocusCalibration&) override { return OkStatus(); }
  Status SetMargins(int32_t, int32_t) override { return OkStatus(); }
  Status SetFocus(uint32_t, float) override { return OkStatus(); }
  Status BracketLensPosition(std::span<const float>, Duration, int32_t, uint32_t, float) override { return OkStatus(); }
  void EnableBracketLensPositionThread(bool) override {}
  std::vector<TargetPositionRecord> GetRecentSetFocusRecords(int64_t, int32_t) override { return {}; }
  StatusOr<std::vector<TargetPositionRecord>> GetSetFocusRecords(int64_t, int64_t) override {
    return UnimplementedError("");
  }
  std::optional<ActuatorSample> ReadPosition() override { return std::nullopt; }
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t, int64_t) override {
    return UnimplementedError("");
  }
  StatusOr<std::vector<ActuatorSample>> FetchPositionSamples(int64_t, int64_t) override {
    return UnimplementedError("");
  }
  void CancelPendingPositionQueries() override {}
  void AddTimestampPair(const TimestampPair&) override {}
  Status UpdateTemperature(const CameraId&, float) override { return OkStatus(); }
  StatusOr<float> GetTemperature() override { return UnimplementedError(""); }
  std::optional<int32_t> GetAppliedLtcOffset() override { return std::nullopt; }
  uint32_t GetDriverValue() override { return 0; }
  void SetAfMode(std::optional<uint8_t>) override {}
  void SetSensorStreamOnDelay(const CameraId&, const std::set<CameraId>&) override {}
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest&) override { return UnimplementedError(""); }
};

}  // namespace rezaz
