// What the laser ranging sensor sees.
#pragma once

#include <cstdint>
#include <vector>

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
      float confidence = 0;  // 0 to 1
    };
    bool valid = false;
    uint8_t targets_per_zone = 0;
    std::vector<Zone> zones;
    std::vector<Target> targets;  // targets_per_zone places for each zone, of which its first target_count are used

    // The targets that applications are told of: how many, and how far apart in the list.
    uint8_t metadata_payload_size = 0;
    uint8_t skip = 1;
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

}  // namespace rezaz
