// The variable aperture of one camera. Values are f-numbers.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/drivers/amberlyn/amberlyn_driver.h"

namespace rezaz {

struct TimestampPair;

struct AmberlynSetValueResult {
  Duration settling_duration;         // from the start of the move
  std::shared_ptr<Fence> completion;  // the command has gone out; null: it has already
};

// Read the samples only after the fence.
struct AmberlynSamplePacket {
  Fence* GetFence() const { return fence.GetFence(); }

  std::vector<AmberlynSample> samples;
  SoftwareFence fence;
};

// Keeps the power on. Its controller outlives it. Thread-safe.
// Nothing in this program calls QuerySamples.
class AmberlynContext {
 public:
  virtual ~AmberlynContext() = default;

  // Moves once `start` is done, or now when that is null.
  virtual StatusOr<AmberlynSetValueResult> SetValueWithFence(std::shared_ptr<Fence> start, float value) = 0;
  StatusOr<AmberlynSetValueResult> SetValue(float value) { return SetValueWithFence(nullptr, value); }
  virtual std::optional<float> GetCurrentValue() const = 0;
  virtual bool IsValidValue(float value) const = 0;

  // It samples its position from the first mode that is no standby.
  virtual Status UpdatePowerMode(PowerMode mode) = 0;
  virtual StatusOr<std::shared_ptr<AmberlynSamplePacket>> QuerySamples(int64_t start_ns, int64_t end_ns) = 0;
};

// Thread-safe.
class AmberlynController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAmberlyn;

  // The first powers the aperture up and sets its default value.
  virtual StatusOr<std::unique_ptr<AmberlynContext>> CreateContext() = 0;
  virtual void AddTimestampPair(const TimestampPair& pair) = 0;
};

}  // namespace rezaz
