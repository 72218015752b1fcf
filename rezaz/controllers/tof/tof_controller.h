// The laser ranging sensor, which several users share.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// One measurement, in the first of the two layouts that is valid. Distances are in millimetres.
struct RangingResults {
  struct MultiTarget {
    struct Zone {
      uint32_t ambient_rate = 0;
      uint8_t target_count = 0;
    };
    struct Target {
      uint32_t signal_rate = 0;
      float distance = 0;
    };
    bool valid = false;
    uint8_t targets_per_zone = 0;
    std::vector<Zone> zones;
    std::vector<Target> targets;  // targets_per_zone places for each zone, of which its first target_count are used
  };
  struct SingleTarget {
    struct Zone {
      uint32_t signal_rate = 0;
      uint32_t ambient_rate = 0;
      int16_t distance = 0;
    };
    bool valid = false;
    std::vector<Zone> zones;
  };

  int64_t capture_time = 0;  // boot clock, ns; 0: no result yet
  MultiTarget multi_target;
  SingleTarget single_target;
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
};

}  // namespace rezaz
