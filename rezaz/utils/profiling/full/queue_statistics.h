#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "absl/container/node_hash_set.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

class CameraPerformanceDataFile;

// Counts the pushes into the graph runner's work queues and keeps the latest of each queue. Thread-safe.
class QueueStatistics {
 public:
  explicit QueueStatistics(int32_t sample_capacity) : sample_capacity_(sample_capacity) {}

  void RecordPush(std::string_view queue_name, QueuePushKind kind, const QueuePushRecord& push);
  void AddToReport(CameraPerformanceDataFile& report);

 private:
  struct Sample {
    const std::string* node_name;
    const std::string* group_name;
    const std::string* label;
    uint32_t deferred_size;
    uint32_t thread_queue_size;
    uint32_t active_threads;
    uint32_t waiting_threads;
  };
  struct Queue {
    explicit Queue(int32_t capacity) : samples(capacity) {}

    std::array<uint64_t, 4> pushes_by_kind = {};
    uint64_t total_pushes = 0;
    RingBuffer<Sample> samples;
  };

  const std::string* Keep(std::string_view text) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const int32_t sample_capacity_;
  TracedMutex mutex_{"CPA: QueueStatsMutex"};
  // A graph has few names, and each comes with every push. They stay where they are.
  absl::node_hash_set<std::string, StringHash, std::equal_to<>> texts_ ABSL_GUARDED_BY(mutex_);
  std::map<std::string, Queue, std::less<>> queues_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
