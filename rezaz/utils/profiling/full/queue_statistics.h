#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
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
    void Reset() { texts.clear(); }  // lets the ring reuse the storage

    std::string texts;  // node name, group name and label in a row
    uint32_t node_name_size;
    uint32_t group_name_size;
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

  const int32_t sample_capacity_;
  TracedMutex mutex_{"CPA: QueueStatsMutex"};
  std::map<std::string, Queue, std::less<>> queues_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
