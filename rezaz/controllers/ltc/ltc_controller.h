// Lens temperature compensation. The code at which a voice coil focuses drifts as its module warms; a model, chosen for
// each module, turns the temperature into an offset to the code.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>

#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

enum class LtcMode : uint32_t { kNone = 0, kFirmware = 1, kSoftware = 2 };

struct LtcLinearParams {
  float slope = 0;                             // codes for each degree
  float intercept = 0;                         // codes at 0 degrees
  std::optional<float> threshold;              // below this temperature there is no offset
  std::optional<float> golden_af_sensitivity;  // of the module that these were tuned on
};

// The heat in the module is a bucket that fills while the sensor streams and drains while it does not.
struct LtcTemporalParams {
  float anchor_slope = 0;  // codes for each degree from the anchor, for a module that starts cold
  float anchor_temperature = 0;
  float bucket_size = 0;
  float fill_rate = 0;        // for each millisecond
  float drain_rate = 0;       // for each millisecond
  float linear_slope = 0;     // codes for each degree since the bucket became full
  float dt_threshold_ms = 0;  // a shorter pause does not cool
  std::optional<float> golden_af_sensitivity;
};

struct LtcParams {
  std::variant<LtcLinearParams, LtcTemporalParams> model;
};

// Not thread-safe.
class LtcController {
 public:
  virtual ~LtcController() = default;

  // `update_time_ns` is the boot time of the reading, `streaming_time` all the time that the sensor has streamed.
  // InvalidArgument, which changes nothing, when the model needs them and they run backwards.
  virtual Status UpdateTemperature(int64_t update_time_ns, Duration streaming_time, float temperature) = 0;
  virtual int32_t GetLensPositionOffset() const = 0;  // 0 before the first reading
  virtual std::optional<float> GetGoldenAfSensitivity() const = 0;
  virtual void Reset() = 0;
};

std::unique_ptr<LtcController> MakeLtcController(const LtcParams& params);

}  // namespace rezaz
