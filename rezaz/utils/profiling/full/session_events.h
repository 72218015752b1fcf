#pragma once

#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

class CameraPerformanceDataFile;

// What happens to a session as a whole: changes of thermal throttling, flushes, and counts of heap allocations. Keeps
// the latest of each. Thread-safe.
class SessionEvents {
 public:
  static constexpr int32_t kCapacity = 1024;

  // Every camera of a logical one reports the same request; only the first counts.
  void RecordRequest(uint32_t request_id, uint32_t throttling_severity);
  void RecordFlush(FlushRecord flush);
  void AddHashSet(absl::flat_hash_set<uint64_t> values);

  void AddToReport(CameraPerformanceDataFile& report);

  // The allocations stay.
  void Reset();

 private:
  struct RequestRange {
    uint32_t throttling_severity;
    uint32_t first_request_id;
    uint32_t last_request_id;
  };

  TracedMutex state_mutex_{"CPA: SharedStateMutex"};
  uint32_t next_request_id_ ABSL_GUARDED_BY(state_mutex_) = 0;
  RingBuffer<RequestRange> request_ranges_ ABSL_GUARDED_BY(state_mutex_){kCapacity};
  RingBuffer<absl::flat_hash_set<uint64_t>> hash_sets_ ABSL_GUARDED_BY(state_mutex_){kCapacity};

  TracedMutex flush_mutex_{"CPA: FlushDataMutex"};
  RingBuffer<FlushRecord> flushes_ ABSL_GUARDED_BY(flush_mutex_){kCapacity};
};

}  // namespace rezaz
