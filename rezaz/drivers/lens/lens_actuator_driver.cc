#include <algorithm>
#include <atomic>
#include <cmath>

#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/drivers/lens/polled_device.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

using namespace imaging_driver::actuator_registers;

ActuatorSample MakeSample(int64_t time_ns, uint32_t code) { return {time_ns, std::nullopt, code}; }

class LensActuatorDriver : public ActuatorDriver {
 public:
  LensActuatorDriver(std::unique_ptr<QmisClient> client, ActuatorStandbyKind standby_kind)
      : standby_kind_(standby_kind), device_(std::move(client), kCode) {}

  std::string GetName() const override { return device_.name(); }
  void RegisterSamplingCallbacks(SamplingCallbacks<ActuatorSample> callbacks) override {
    device_.SetListener<ActuatorSample>(std::move(callbacks), MakeSample);
  }

  Status PowerUp() override {
    RETURN_IF_ERROR(device_.PowerUp());
    return UpdatePowerMode(/*standby=*/false, std::nullopt);
  }
  Status PowerDown() override { return device_.PowerDown(); }

  ActuatorStandbyKind GetStandbyKind() const override { return standby_kind_; }
  Status UpdatePowerMode(bool standby, std::optional<LensFacing> facing) override {
    const auto side = static_cast<uint32_t>(facing.value_or(LensFacing::kUndetermined));
    RETURN_IF_ERROR(device_.Write(kStandby, standby ? 1 + side : 0));
    standby ? device_.StopPolling() : device_.StartPolling();
    return OkStatus();
  }

  Status SetCalibration(const AutoFocusCalibration& calibration) override {
    if (calibration.macro_select_dac == calibration.infinity_select_dac) return OkStatus();  // not calibrated
    macro_code_ = calibration.macro_select_dac;
    infinity_code_ = calibration.infinity_select_dac;
    return OkStatus();
  }
  Status SetMargins(int32_t macro_margin, int32_t infinity_margin) override {
    RETURN_IF_ERROR(device_.Write(kMacroMargin, macro_margin));
    return device_.Write(kInfinityMargin, infinity_margin);
  }
  rezaz_api::Range<int32_t> GetRawPositionRange() const override { return {0, kLargestCode}; }

  StatusOr<TargetPositionRecord> SetFocus(float position) override {
    if (std::isnan(position)) return InvalidArgumentErrorBuilder() << GetName() << ": the position is not a number";
    const float code = std::lerp<float>(macro_code_.load(), infinity_code_.load(), std::clamp(position, 0.0F, 1.0F));
    return SetRawFocus({.position = position, .code = static_cast<int32_t>(std::lround(code))});
  }
  StatusOr<TargetPositionRecord> SetRawFocus(const RawFocusTarget& target) override {
    RETURN_IF_ERROR(device_.Write(kCode, std::clamp(target.code, 0, kLargestCode)));
    return TargetPositionRecord{GetCurrentBootTimeNanos(), target.position};
  }

  StatusOr<ActuatorSample> ReadPosition() override {
    ASSIGN_OR_RETURN(const uint32_t code, device_.Read(kCode));
    return MakeSample(GetCurrentBootTimeNanos(), code);
  }
  StatusOr<float> GetTemperature() override {
    ASSIGN_OR_RETURN(const uint32_t celsius, device_.Read(kTemperature));
    return static_cast<float>(celsius);
  }
  uint32_t GetDriverValue() const override { return kLargestCode; }

  bool SupportFirmwareLtc() const override { return true; }
  Status EnableFirmwareLtc(bool enable) override { return device_.Write(kCompensate, enable); }
  Status UpdateFirmwareLtcTemperature(int32_t celsius) override { return device_.Write(kSensorTemperature, celsius); }

 private:
  const ActuatorStandbyKind standby_kind_;
  std::atomic<int32_t> macro_code_ = kMacroCode;
  std::atomic<int32_t> infinity_code_ = kInfinityCode;
  PolledDevice device_;
};

}  // namespace

std::unique_ptr<ActuatorDriver> MakeActuatorDriver(std::unique_ptr<QmisClient> client,
                                                   ActuatorStandbyKind standby_kind) {
  return std::make_unique<LensActuatorDriver>(std::move(client), standby_kind);
}

}  // namespace rezaz
