#include "rezaz/utils/profiling/full/queue_statistics.h"

#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {

void QueueStatistics::RecordPush(std::string_view queue_name, QueuePushKind kind, const QueuePushRecord& push) {
  MutexLock lock(mutex_);
  auto found = queues_.find(queue_name);
  if (found == queues_.end()) found = queues_.emplace(queue_name, sample_capacity_).first;
  Queue& queue = found->second;

  ++queue.total_pushes;
  if (EnumToValue(kind) < queue.pushes_by_kind.size()) ++queue.pushes_by_kind[EnumToValue(kind)];
  Sample& sample = queue.samples.Push();
  sample.node_name = Keep(push.node_name);
  sample.group_name = Keep(push.group_name);
  sample.label = Keep(push.label);
  sample.deferred_size = push.deferred_size;
  sample.thread_queue_size = push.thread_queue_size;
  sample.active_threads = push.active_threads;
  sample.waiting_threads = push.waiting_threads;
}

const std::string* QueueStatistics::Keep(std::string_view text) {
  const auto found = texts_.find(text);
  return &*(found != texts_.end() ? found : texts_.emplace(text).first);
}

void QueueStatistics::AddToReport(CameraPerformanceDataFile& report) {
  MutexLock lock(mutex_);
  for (const auto& [name, queue] : queues_) {
    QueuePerformanceData& out = *report.add_queues();
    out.set_name(name);
    out.mutable_pushes_by_kind()->Assign(queue.pushes_by_kind.begin(), queue.pushes_by_kind.end());
    out.set_total_pushes(queue.total_pushes);
    for (const Sample& sample : queue.samples) {
      PerPushQueuePerformanceData& push = *out.add_pushes();
      push.set_node_name(*sample.node_name);
      push.set_input_group(*sample.group_name);
      push.set_label(*sample.label);
      push.set_deferred_size_before(sample.deferred_size);
      push.set_thread_queue_size_after(sample.thread_queue_size);
      push.set_active_threads(sample.active_threads);
      push.set_waiting_threads(sample.waiting_threads);
    }
  }
}

}  // namespace rezaz
