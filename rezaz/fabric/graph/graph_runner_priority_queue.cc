#include "rezaz/fabric/graph/graph_runner_priority_queue.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

bool IsServed(const std::optional<ThreadConfig>& pool) {
  return !pool.has_value() || (pool->priority == Priority::kNormal && pool->cpu_affinity == CpuAffinity::kAuto);
}

}  // namespace

bool GraphRunnerPriorityQueue::RanksBelow(const Entry& a, const Entry& b) {
  const Priority a_priority = a.holder->group().scheduling_hint.thread_config.priority;
  const Priority b_priority = b.holder->group().scheduling_hint.thread_config.priority;
  return a_priority != b_priority ? a_priority < b_priority : b.enqueue_time < a.enqueue_time;
}

GraphRunnerPriorityQueue::GraphRunnerPriorityQueue(Comparator comparator) : comparator_(std::move(comparator)) {}

void GraphRunnerPriorityQueue::Push(NodeInputGroupHolder* holder, std::thread::id run_on_thread, bool push_front) {
  MutexLock lock(mutex_);
  // The wall clock may stand still or jump back; the order of pushes must not.
  last_enqueue_time_ = std::max(Now(), last_enqueue_time_ + Nanoseconds(1));
  const Entry entry{holder, run_on_thread, last_enqueue_time_};
  if (run_on_thread != std::thread::id()) return serialized_.push_back(entry);
  queue_.push_back(entry);
  std::ranges::push_heap(queue_, std::cref(comparator_));
  work_cv_.Signal();
}

NodeInputGroupHolder* GraphRunnerPriorityQueue::TryPop(const std::optional<ThreadConfig>& pool,
                                                       std::thread::id* run_on_thread) {
  MutexLock lock(mutex_);
  if (!IsServed(pool)) return nullptr;
  Admit(std::nullopt);
  return queue_.empty() ? nullptr : PopLocked(run_on_thread);
}

NodeInputGroupHolder* GraphRunnerPriorityQueue::Pop(const std::optional<ThreadConfig>& pool,
                                                    std::thread::id* run_on_thread) {
  MutexLock lock(mutex_);
  if (IsServed(pool)) {
    Admit(std::this_thread::get_id());
    while (!stopped_ && queue_.empty()) work_cv_.Wait(mutex_);
  } else {
    while (!stopped_) stop_cv_.Wait(mutex_);
  }
  return stopped_ ? nullptr : PopLocked(run_on_thread);
}

void GraphRunnerPriorityQueue::Stop() {
  MutexLock lock(mutex_);
  stopped_ = true;
  work_cv_.SignalAll();
  stop_cv_.SignalAll();
}

void GraphRunnerPriorityQueue::Reset() {
  MutexLock lock(mutex_);
  Admit(std::nullopt);
  CHECK(queue_.empty());
  stopped_ = false;
}

bool GraphRunnerPriorityQueue::IsEmpty(const std::optional<ThreadConfig>& pool) {
  MutexLock lock(mutex_);
  return !IsServed(pool) || (queue_.empty() && serialized_.empty());
}

absl::flat_hash_map<ThreadConfig, int32_t> GraphRunnerPriorityQueue::GetThreadConfigurations(
    const ProcessingGraph& graph) {
  const absl::flat_hash_map<ThreadConfig, int32_t> thread_counts = {
      {{.priority = Priority::kNormal}, static_cast<int32_t>(graph.GetNodes().size()) + 1},
      {{.priority = Priority::kHigh}, 0},
  };
  LOG(INFO) << "GraphRunner: Using GraphRunnerPriorityQueue";
  for (const auto& [pool, count] : thread_counts) {
    LOG(INFO) << DescribeThreadConfig(pool, "Thread pool config , Input Priority: ", ", affinity: ", ", group: ")
              << ", # of threads:" << count;
  }
  return thread_counts;
}

void GraphRunnerPriorityQueue::DumpQueuedNodeInputGroups(std::ostream& out) {
  out << "Queued NodeInputGroups (ready but not running):\n" << (IsEmpty(std::nullopt) ? "  No items\n\n" : "\n");
}

void GraphRunnerPriorityQueue::DumpScheduling(std::ostream& out, const NodeInputGroupHolder& holder) {
  const SchedulingParams& requested = holder.group().scheduling_hint;
  out << DescribeThreadConfig(requested.thread_config,
                              " Scheduling requested: { priority: ", ", affinity: ", ", process_group: ")
      << ", push_ mode: " << PushToQueueModeToString(requested.push_mode) << " }\n";
}

void GraphRunnerPriorityQueue::Admit(std::optional<std::thread::id> worker) {
  std::erase_if(serialized_, [&](const Entry& entry) {
    mutex_.AssertHeld();
    if (worker.has_value() && entry.run_on_thread != *worker) return false;
    if (!queue_.empty()) work_cv_.Signal();  // the caller takes one entry itself
    queue_.push_back(entry);
    std::ranges::push_heap(queue_, std::cref(comparator_));
    return true;
  });
}

NodeInputGroupHolder* GraphRunnerPriorityQueue::PopLocked(std::thread::id* run_on_thread) {
  std::ranges::pop_heap(queue_, std::cref(comparator_));
  const Entry entry = queue_.back();
  queue_.pop_back();
  if (run_on_thread != nullptr) *run_on_thread = entry.run_on_thread;
  return entry.holder;
}

}  // namespace rezaz
