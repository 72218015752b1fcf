// The laser ranging sensor, which several users share.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/ranging_results.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class TofSensorKind : uint8_t { kFixedZones = 0, kConfigurableZones = 1 };
enum class TofRangingMode : uint32_t { kRunning = 0, kPaused = 1 };

// The numbers mean what the driver says; what is absent stays as it is.
struct TofZoneConfig {
  std::optional<uint8_t> preset_index;
  std::optional<int32_t> value_a;
  std::optional<int32_t> value_b;
  std::optional<int32_t> value_c;
  std::array<int32_t, 6> preset_table = {};  // of the preset, if there is one
};

struct LdafParams {
  std::optional<bool> pause_ranging = {};  // for as long as the context lives, or until it says otherwise
  std::optional<TofZoneConfig> zone_config = {};
};

struct TofContextOptions {
  bool is_configuration_owner = false;
  bool third_party_app_usage = false;
  bool ranging_distance_experimental_app_usage = false;
};

// The sensor ranges as long as somebody holds one.
class TofContext {
 public:
  virtual ~TofContext() = default;
  virtual std::shared_ptr<RangingResults> GetRangingResults() = 0;  // the latest; may be null

  // ResourceExhausted while another context owns the configuration.
  virtual Status SetTofConfig(const LdafParams& params) = 0;
};

// Power and initialisation are counted.
class TofController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kTof;

  virtual Status PowerUp() = 0;
  virtual Status Initialize() = 0;
  virtual StatusOr<std::shared_ptr<TofContext>> AcquireContext(TofContextOptions options) = 0;
  virtual Status Uninitialize() = 0;
  virtual Status PowerDown() = 0;

  virtual TofSensorKind GetRangingCapability() const = 0;

  // To save power, for all users.
  virtual bool IsPowerThrottleApplicable() const = 0;
  virtual Status SetRangingMode(TofRangingMode mode) = 0;
  virtual Status SetRangingRateLimit(std::optional<int32_t> per_second) = 0;
};

}  // namespace rezaz
