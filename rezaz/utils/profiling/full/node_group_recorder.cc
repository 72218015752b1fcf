/*
 * Collects the timings of one node group as its work moves from ready, through waits and
 * reserializations, to the processing call. Ready times and serialization starts queue up until a
 * later event takes the oldest one. Waits and serializations are counted as pending, and
 * RecordCall assigns them to the next call and resets the counts. RecordWait touches only atomics
 * and takes no lock; the other methods that record something use the group's mutex.
 */
#include "rezaz/utils/profiling/full/node_group_recorder.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// The statistics copy key_, which therefore has to be declared before them.
NodeGroupRecorder::NodeGroupRecorder(NodeInputGroupKey key) : key_(std::move(key)), stats_{.key = key_} {}

void NodeGroupRecorder::RecordReady(std::string_view last_port) {
  const int64_t now = GetCurrentBootTimeNanos();
  MutexLock lock(mutex_);
  // The queue holds only a view of the name, so the text must live in port_names_, a set whose
  // elements stay in place when others are added. The comparison spares the lookup when the same
  // port comes again.
  if (last_port != last_port_) {
    const auto known = port_names_.find(last_port);
    last_port_ = known != port_names_.end() ? *known : *port_names_.emplace(last_port).first;
  }
  ready_times_.Push({now, last_port_});
}

void NodeGroupRecorder::RecordWait(uint32_t wake_value) {
  last_wake_value_ = wake_value;
  ++pending_waits_;
}

void NodeGroupRecorder::RecordSerializationStart() {
  const int64_t now = GetCurrentBootTimeNanos();
  MutexLock lock(mutex_);
  ++pending_serializations_;
  serialization_start_times_.Push(now);
  CHECK(!serialization_start_times_.Full())
      << "Appears re-serialization is growing out of control in the GraphRunner: group_name = " << key().group_name()
      << ", node_name = " << key().node_name();
}

void NodeGroupRecorder::RecordSerializationStop() {
  {
    MutexLock lock(mutex_);
    if (!serialization_start_times_.Empty()) {
      last_serialization_delay_ = GetCurrentBootTimeNanos() - serialization_start_times_.PopFront();
      stats_.serialization_delay.Add(last_serialization_delay_);
      return;
    }
  }
  LOG(WARNING) << "[CPA] RecordSerializationStop has been called without a matching call to RecordSerializationStart. "
                  "Measurements of the serialization delay are likely borked.";
}

NodeTimingEntry NodeGroupRecorder::RecordCall(int64_t start_time, int64_t end_time, const ThreadUsage& usage) {
  // The entry points to this recorder's key and must not outlive the recorder.
  NodeTimingEntry entry = {.key = &key(),
                           .start_time = start_time,
                           .end_time = end_time,
                           .user_cpu_time = usage.user_time,
                           .system_cpu_time = usage.system_time};
  // The plain load spares the exchange when no worker slept. A wait that arrives just after it is
  // counted with the next call.
  const uint32_t waits = pending_waits_.load(std::memory_order_relaxed) == 0 ? 0 : pending_waits_.exchange(0);

  MutexLock lock(mutex_);
  entry.serialization_delay = last_serialization_delay_;
  // A ready time after the start belongs to a later call and stays queued. With ready times 100
  // and 130, a start at 120 takes 100 and has a latency of 20.
  if (!ready_times_.Empty() && ready_times_.Front().time <= start_time) {
    const Readiness ready = ready_times_.PopFront();
    entry.queue_latency = start_time - ready.time;
    entry.ready_port = ready.port;
    stats_.queue_latency.Add(entry.queue_latency);
  }
  if (stats_.process_calls() == 0) stats_.first_call_time = start_time;
  stats_.last_call_time = start_time;
  stats_.processing_duration.Add(end_time - start_time);
  stats_.user_cpu_time.Add(usage.user_time);
  stats_.system_cpu_time.Add(usage.system_time);
  stats_.voluntary_switches.Add(usage.voluntary_switches);
  stats_.involuntary_switches.Add(usage.involuntary_switches);
  stats_.waits_per_call.Add(waits);
  stats_.serializations_per_call.Add(std::exchange(pending_serializations_, 0));
  return entry;
}

void NodeGroupRecorder::RecordStartAfterAcceptance(int64_t delay) {
  MutexLock lock(mutex_);
  stats_.start_after_acceptance.Add(delay);
}

void NodeGroupRecorder::CountName(std::string_view name) {
  MutexLock lock(mutex_);
  StringMap<uint32_t>& counts = stats_.name_counts;
  // Once 256 names are known, a new one is counted under the shared name, while known names keep
  // their own counts.
  ++counts[counts.size() < kMaxNames || counts.contains(name) ? name : kOtherNames];
}

std::optional<NodeGroupStats> NodeGroupRecorder::GetStats() {
  MutexLock lock(mutex_);
  const bool awaits_call = !ready_times_.Empty() || pending_waits_ > 0 || pending_serializations_ > 0;
  if (stats_.process_calls() == 0 && stats_.name_counts.empty() && !awaits_call) return std::nullopt;
  // Copied only here, because RecordWait stores it outside the lock.
  stats_.last_wake_value = last_wake_value_;
  return stats_;
}

}  // namespace rezaz
