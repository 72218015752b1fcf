// What all devices of the simulated machine draw on: the clocks, and the partitions of the system-level cache.
#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>

#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Remembers the latest votes. Thread-safe.
class ClockVotes {
 public:
  struct Bandwidth {  // KiB per second
    int64_t read = 0;
    int64_t write = 0;
    int64_t peak = 0;
    int64_t real_time = 0;
    bool operator==(const Bandwidth&) const = default;
  };

  static constexpr int64_t kUnvotedRate = 664'000'000;

  void Vote(const qmis_qos_setting& setting);
  std::optional<int64_t> VotedFrequency(int32_t clock_family) const;
  Bandwidth VotedBandwidth(uint32_t device_id) const;
  int64_t Rate(int32_t clock_family) const;  // Hz; a vote of 0 is a vote withdrawn

  // The one clock that each device reports as its own.
  void SetDeviceClock(uint32_t device_id, uint32_t frequency);
  uint32_t DeviceClock(uint32_t device_id) const;

 private:
  mutable platform::Mutex mutex_;
  std::map<int32_t, int64_t> frequencies_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, Bandwidth> bandwidths_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, uint32_t> device_clocks_ ABSL_GUARDED_BY(mutex_);
};

// Hands out the partition ids 1 to 63. Thread-safe.
class CachePartitions {
 public:
  static constexpr int32_t kNone = 0;

  int32_t Take();  // kNone when all are in use
  void Release(int32_t id);

 private:
  platform::Mutex mutex_;
  std::bitset<64> taken_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver
