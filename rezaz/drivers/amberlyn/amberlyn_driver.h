// The hardware driver of one variable aperture. Products bring their own; nodes go through the AmberlynController.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/utils/actuator_base/sampling_source.h"

namespace rezaz {

enum class AmberlynOperationMode : uint8_t {
  kPoweredDown = 0,
  kUninitialized = 1,
  kActive = 2,
  kStandby = 3,
  kActiveOpenLoop = 4,  // the coil is driven without regard to where the blades are
};

struct AmberlynSample {
  int64_t kernel_timestamp_ns = 0;
  std::optional<int64_t> vsync_aligned_timestamp_ns = {};
  uint32_t dac = 0;

  // The controller fills these.
  std::optional<float> value = {};  // the nearest stop
  std::optional<bool> is_between_stops = {};
};

// Thread-safe. Values are f-numbers.
class AmberlynDriver : public SamplingSource<AmberlynSample> {
 public:
  virtual std::string GetName() const = 0;

  // Both also succeed in the state that they lead to. It comes up active.
  virtual Status PowerUp() = 0;
  virtual Status PowerDown() = 0;

  virtual Status SetOperationMode(AmberlynOperationMode mode) = 0;
  virtual AmberlynOperationMode GetOperationMode() const = 0;

  // Moves once `start` is done, or now when that is null. Gives a fence that tells how the command ended; null when it
  // is over.
  virtual StatusOr<std::shared_ptr<Fence>> SetValue(float value, std::shared_ptr<Fence> start) = 0;
  virtual std::optional<float> GetCurrentValue() const = 0;
  virtual bool IsValidValue(float value) const = 0;

  virtual Status SetDac(uint32_t dac) = 0;
  virtual uint32_t GetEmergencyParkDac() const = 0;  // where the blades survive an impact
  virtual StatusOr<float> DacToValue(uint32_t dac) const = 0;
  virtual bool IsAtStop(uint32_t dac) const = 0;

  virtual Status StartPeriodicSampling() = 0;
  virtual Status StopPeriodicSampling() = 0;
};

}  // namespace rezaz
