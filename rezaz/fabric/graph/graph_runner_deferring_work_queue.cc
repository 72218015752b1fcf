/*
 * Holds the input groups that are ready to run until a worker takes them. The constructor sizes
 * the pools for the graph, makes a ScheduleGroup for each and settles once where each holder goes,
 * so that Push needs only a lookup before it hands the work to a group. A worker that names its
 * pool waits inside that group; a caller without a pool goes through all the groups and waits on a
 * condition variable of the queue itself. Stop ends both kinds of waiting, and Reset undoes it.
 */
#include "rezaz/fabric/graph/graph_runner_deferring_work_queue.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/graph/schedule_group.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

// Both properties are read once, by the constructor, so a change takes effect with the next queue
// that is built.
constexpr Property<bool> kRanked{
    "vendor.camera.debug.enable_ranked_graph_runner_deferring_work_queue", false,
    "waiting work runs in the order of its requests (with enable_request_translator), not of its arrival"};
constexpr Property<bool> kAnalyzeQueue{"vendor.camera.debug.enable_graph_runner_queue_performance_analyzer", true,
                                       "the performance report has the work queues"};

// A priority that the configuration doesn't list counts as zero.
int32_t CountOf(const CountByPriority& counts, Priority priority) {
  const auto it = counts.find(priority);
  return it != counts.end() ? it->second : 0;
}

// The wake threshold is only for pools that serve enough input groups: with
// wake_threshold_min_nodes at 20, a pool with 19 gets 0 and one with 20 gets the value for its
// priority. The other rules don't depend on that size.
WakeRules MakeWakeRules(const SchedulingThreadsConfig& config, Priority priority, const ThreadPoolSize& size) {
  const bool has_threshold = size.node_group_count >= config.wake_threshold_min_nodes;
  return {.soft_maximum = size.thread_count,
          .wake_threshold = has_threshold ? CountOf(config.wake_thread_threshold, priority) : 0,
          .minimum_active_threads = CountOf(config.thread_active_baseline, priority),
          .node_group_count = size.node_group_count,
          .initial_eager_wakeup_frames = CountOf(config.initial_eager_wakeup_frames, priority)};
}

std::string ListFields(const ThreadConfig& config) { return DescribeThreadConfig(config, "", ", ", ", "); }

// Without work, the result is null and *run_on_thread keeps its old value. A caller that doesn't
// care about the thread passes null.
NodeInputGroupHolder* Unpack(const std::optional<QueuedWork>& work, std::thread::id* run_on_thread) {
  if (!work.has_value()) return nullptr;
  if (run_on_thread != nullptr) *run_on_thread = work->RunOnThread();
  return work->holder;
}

}  // namespace

GraphRunnerDeferringWorkQueue::GraphRunnerDeferringWorkQueue(
    std::shared_ptr<const GraphRunnerScheduleTranslator> translator, SchedulingThreadsConfig config,
    const ProcessingGraph& graph, ThreadPool* thread_pool, FindRequestId find_request_id, CpaHandle analyzer)
    : translator_(std::move(translator)),
      config_(std::move(config)),
      ranked_(kRanked.Get()),
      find_request_id_(std::move(find_request_id)) {
  if (!kAnalyzeQueue.Get()) analyzer = nullptr;
  // From here on only the members may be used, since the parameters were moved into them.
  thread_configurations_ = MakeThreadsConfiguration(graph, config_, *translator_);
  for (const auto& [pool, size] : thread_configurations_) {
    schedule_groups_[pool] = std::make_unique<ScheduleGroup>(
        ScheduleGroupName(pool), MakeWakeRules(config_, pool.priority, size), ranked_, thread_pool, analyzer);
  }
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
    const SchedulingParams& requested = holder->group().scheduling_hint;
    const SchedulingParams selected = translator_->Translate(requested, holder->class_group_name());
    // The pool and the push mode come from the translated settings, but short_duration from the
    // requested ones. A holder whose pool has no group gets no placement, and it is the first Push
    // of it that is fatal.
    if (ScheduleGroup* group = FindGroup(selected.thread_config)) {
      placements_[holder.get()] = {group, selected.push_mode,
                                   translator_->IsShortDuration(holder->class_group_name(), requested.short_duration)};
    }
  }
}

// Defined here because the header only declares ScheduleGroup, and unique_ptr needs the whole type
// to delete it.
GraphRunnerDeferringWorkQueue::~GraphRunnerDeferringWorkQueue() = default;

void GraphRunnerDeferringWorkQueue::Push(NodeInputGroupHolder* holder, std::thread::id run_on_thread, bool push_front) {
  const auto it = placements_.find(holder);
  if (it == placements_.end()) {
    // Translated again just for the message, to show which settings found no pool.
    const SchedulingParams selected =
        translator_->Translate(holder->group().scheduling_hint, holder->class_group_name());
    LOG(FATAL) << "unsupported priority / affinity settings / process group (" << ListFields(selected.thread_config)
               << ", " << PushToQueueModeToString(selected.push_mode) << ") on input group " << holder->name();
  }
  const Placement& placement = it->second;
  QueuedWork work{holder, run_on_thread, placement.push_mode, placement.short_duration};
  // Only a ranked backlog needs the request, so the lookup is spared otherwise. The id can stay
  // empty even then.
  if (ranked_ && find_request_id_) {
    work.request_id = find_request_id_(holder->time_domain(), holder->GetCurrentFrameNumber());
  }
  placement.group->Push(work, push_front);

  // This must come after the push to the group. A waiter counts itself before it goes through the
  // groups, so either it finds this work or its count is seen here. Taking the mutex then holds
  // the signal back until the waiter really waits, and no wakeup is lost.
  if (any_pool_waiters_ > 0) {
    MutexLock lock(mutex_);
    any_pool_cv_.SignalAll();
  }
}

NodeInputGroupHolder* GraphRunnerDeferringWorkQueue::TryPop(const std::optional<ThreadConfig>& pool,
                                                            std::thread::id* run_on_thread) {
  // A pool that the graph doesn't have gives null here, while the blocking Pop treats it as fatal:
  // nothing could ever be pushed there to end the wait.
  if (!pool.has_value()) return PopFromAnyPool(run_on_thread);
  ScheduleGroup* group = FindGroup(*pool);
  return group != nullptr ? Unpack(group->TryPop(), run_on_thread) : nullptr;
}

NodeInputGroupHolder* GraphRunnerDeferringWorkQueue::Pop(const std::optional<ThreadConfig>& pool,
                                                         std::thread::id* run_on_thread) {
  if (pool.has_value()) return Unpack(GetGroup(*pool).Pop(), run_on_thread);

  // The groups are searched before stopped_ is looked at, so work that is still queued is handed
  // out even after Stop. Null means that the queue was stopped and the search found nothing.
  NodeInputGroupHolder* holder = nullptr;
  MutexLock lock(mutex_);
  ++any_pool_waiters_;
  while ((holder = PopFromAnyPool(run_on_thread)) == nullptr && !stopped_) any_pool_cv_.Wait(mutex_);
  --any_pool_waiters_;
  return holder;
}

void GraphRunnerDeferringWorkQueue::Stop() {
  for (const auto& [pool, group] : schedule_groups_) group->Stop();
  // The flag changes under the mutex, so that a Pop between its check and its wait can't miss the
  // signal.
  MutexLock lock(mutex_);
  stopped_ = true;
  any_pool_cv_.SignalAll();
}

void GraphRunnerDeferringWorkQueue::Reset() {
  for (const auto& [pool, group] : schedule_groups_) group->Reset();
  MutexLock lock(mutex_);
  stopped_ = false;
}

void GraphRunnerDeferringWorkQueue::RegisterThread(const ThreadConfig& pool, std::thread::id thread) {
  GetGroup(pool).RegisterThread(thread);
}

bool GraphRunnerDeferringWorkQueue::IsEmpty(const std::optional<ThreadConfig>& pool) {
  // The groups are asked one after another and not under a common lock, so with pushes going on
  // the answer may already be out of date.
  if (!pool.has_value()) {
    return std::ranges::all_of(schedule_groups_, [](const auto& entry) { return entry.second->IsEmpty(); });
  }
  ScheduleGroup* group = FindGroup(*pool);
  return group == nullptr || group->IsEmptyForCaller();
}

absl::flat_hash_map<ThreadConfig, int32_t> GraphRunnerDeferringWorkQueue::GetThreadConfigurations(
    const ProcessingGraph& graph) {
  // Answers with the sizes worked out by the constructor, for the graph that this queue serves.
  absl::flat_hash_map<ThreadConfig, int32_t> thread_counts;
  for (const auto& [pool, size] : thread_configurations_) thread_counts[pool] = size.thread_count;
  return thread_counts;
}

void GraphRunnerDeferringWorkQueue::DumpQueuedNodeInputGroups(std::ostream& out) {
  out << "Queued NodeInputGroups (ready but not running):\n\n"
      << "Note: Unserialized Nodes may be picked up by any active thread " << "in the same ScheduleGroup.\n\n";
  for (const auto& [pool, group] : schedule_groups_) {
    out << DescribeThreadConfig(pool) << ":\n";
    group->Dump(out);
    out << "\n";
  }
  out << "Selected thread configurations for this session: \n";
  int32_t total_thread_count = 0;
  // Has the same pools as the loop above, but this is another hash map, so their order may differ.
  for (const auto& [pool, size] : thread_configurations_) {
    out << DescribeThreadConfig(pool, "  Priority ", ", affinity ", ", group") << "\n"
        << "    Contains: " << size.thread_count << " threads\n";
    total_thread_count += size.thread_count;
  }
  out << "Total GraphRunner Threads: " << total_thread_count << "\n\n"
      << "Scheduling Flags and Thread Configuration Limits:\n\n"
      << translator_->scheduling_flags() << "\n"
      << config_;
}

void GraphRunnerDeferringWorkQueue::DumpScheduling(std::ostream& out, const NodeInputGroupHolder& holder) {
  const SchedulingParams& requested = holder.group().scheduling_hint;
  // Translates afresh and doesn't look into placements_, so it can also describe a holder that has
  // no placement.
  const SchedulingParams selected = translator_->Translate(requested, holder.class_group_name());
  out << " Scheduling Requested: { " << ListFields(requested.thread_config) << ", "
      << PushToQueueModeToString(requested.push_mode) << " }\n"
      << DescribeThreadConfig(selected.thread_config,
                              " Scheduling Selected: { priority: ", ", affinity: ", ", process_group: ")
      << ", push_mode: " << PushToQueueModeToString(selected.push_mode) << " }\n";
}

void GraphRunnerDeferringWorkQueue::SetPerformanceAnalyzer(CpaHandle analyzer) {
  for (const auto& [pool, group] : schedule_groups_) group->SetPerformanceAnalyzer(analyzer);
}

void GraphRunnerDeferringWorkQueue::SetThreadPool(ThreadPool* thread_pool) {
  for (const auto& [pool, group] : schedule_groups_) group->SetThreadPool(thread_pool);
}

ScheduleGroup* GraphRunnerDeferringWorkQueue::FindGroup(const ThreadConfig& pool) const {
  const auto it = schedule_groups_.find(pool);
  return it != schedule_groups_.end() ? it->second.get() : nullptr;
}

ScheduleGroup& GraphRunnerDeferringWorkQueue::GetGroup(const ThreadConfig& pool) const {
  ScheduleGroup* group = FindGroup(pool);
  CHECK(group != nullptr) << "unsupported priority / affinity / process group settings (" << ListFields(pool) << ")";
  return *group;
}

NodeInputGroupHolder* GraphRunnerDeferringWorkQueue::PopFromAnyPool(std::thread::id* run_on_thread) {
  // Takes the first group that has something, in the order of the hash map and not by priority.
  for (const auto& [pool, group] : schedule_groups_) {
    if (NodeInputGroupHolder* holder = Unpack(group->TryPopAny(), run_on_thread)) return holder;
  }
  return nullptr;
}

}  // namespace rezaz
