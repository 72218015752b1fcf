#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/utils/profiling/full/frame_record.h"
#include "rezaz/utils/profiling/full/thread_usage.h"
#include "rezaz/utils/profiling/moment_stats.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

// How often something happens in a processing call; cheaper to keep than MomentStats.
class CountStats {
 public:
  void Add(int32_t sample) {
    ++count_;
    sum_ += sample;
    minimum_ = std::min(minimum_, sample);
    maximum_ = std::max(maximum_, sample);
  }

  int64_t count() const { return count_; }
  int32_t minimum() const { return minimum_; }
  int32_t maximum() const { return maximum_; }
  double mean() const { return count_ > 0 ? static_cast<double>(sum_) / count_ : 0; }

 private:
  int64_t count_ = 0;
  int64_t sum_ = 0;
  int32_t minimum_ = INT32_MAX;
  int32_t maximum_ = 0;
};

// The processing calls of one input group of one node, over the life of the analyzer. Times are in nanoseconds.
struct NodeGroupStats {
  int32_t process_calls() const { return processing_duration.count(); }

  NodeInputGroupKey key;
  uint32_t last_wake_value = 0;
  int64_t first_call_time = 0;
  int64_t last_call_time = 0;
  MomentStats<int64_t> processing_duration = {};
  MomentStats<int64_t> user_cpu_time = {};
  MomentStats<int64_t> system_cpu_time = {};
  MomentStats<int64_t> queue_latency = {};  // from being ready to running
  MomentStats<int64_t> start_after_acceptance = {};
  MomentStats<int64_t> serialization_delay = {};  // waiting for the thread that runs the node
  CountStats serializations_per_call = {};
  CountStats waits_per_call = {};  // a worker slept before it took the group
  CountStats voluntary_switches = {};
  CountStats involuntary_switches = {};
  StringMap<uint32_t> name_counts = {};  // of the node's events
};

// Gathers the NodeGroupStats of one group. Each group has its own lock, so workers do not meet here. Thread-safe.
class NodeGroupRecorder {
 public:
  // Some nodes put the frame's number into a name. Names beyond this many are counted together.
  static constexpr size_t kMaxNames = 256;
  static constexpr std::string_view kOtherNames = "(other)";

  explicit NodeGroupRecorder(NodeInputGroupKey key);

  const NodeInputGroupKey& key() const { return key_; }

  void RecordReady(std::string_view last_port);
  void RecordWait(uint32_t wake_value);
  void RecordSerializationStart();
  void RecordSerializationStop();

  // Pairs the call with the oldest RecordReady that has none yet, and returns what the frame keeps of it.
  NodeTimingEntry RecordCall(int64_t start_time, int64_t end_time, const ThreadUsage& usage);
  void RecordStartAfterAcceptance(int64_t delay);
  void CountName(std::string_view name);

  // Empty while nothing was recorded.
  std::optional<NodeGroupStats> GetStats();

 private:
  struct Readiness {
    int64_t time;
    std::string_view port;  // in port_names_
  };

  const NodeInputGroupKey key_;
  std::atomic<uint32_t> pending_waits_ = 0;  // since the last call
  std::atomic<uint32_t> last_wake_value_ = 0;

  TracedMutex mutex_{"CPA: PerHolderMutex"};
  NodeGroupStats stats_ ABSL_GUARDED_BY(mutex_);
  int32_t pending_serializations_ ABSL_GUARDED_BY(mutex_) = 0;  // since the last call
  int64_t last_serialization_delay_ ABSL_GUARDED_BY(mutex_) = 0;
  std::set<std::string, std::less<>> port_names_ ABSL_GUARDED_BY(mutex_);
  std::string_view last_port_ ABSL_GUARDED_BY(mutex_);  // in port_names_
  FixedRingBuffer<Readiness, 64> ready_times_ ABSL_GUARDED_BY(mutex_);
  FixedRingBuffer<int64_t, 32> serialization_start_times_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
