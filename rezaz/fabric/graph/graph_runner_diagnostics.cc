// How a GraphRunner notices that its graph is stuck, and what it tells before it ends the process.
#include <algorithm>
#include <chrono>
#include <optional>
#include <sstream>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

constexpr int kSelfDestructSeconds = 2;

// How long a request with a manual exposure of this length may take.
Duration TimeAllowedFor(Duration exposure) {
  // Allows 9 s for an exposure of 2 s and 17 s for one of 4 s. Longer ones get a fixed 18 s on
  // top, so 5 s gives 23 s and not 21 s.
  return exposure <= Seconds(4) ? 4 * exposure + Seconds(1) : exposure + Seconds(18);
}

// A report takes the locks of a graph that may be deadlocked; it must not keep the process alive.
void StartSelfDestruct(std::string error) {
  // Nobody joins this thread, so it is detached and owns its copy of the error. The process ends
  // either by the caller's LOG(FATAL) after the report or by the one here, whichever is first.
  std::thread([error = std::move(error)] {
    LOG(ERROR) << ">>> self destruct initiated, aborting in " << kSelfDestructSeconds << "sec";
    SleepFor(Seconds(kSelfDestructSeconds));
    LOG(FATAL) << "Couldn't finsh the graph state dump within the timeout, " << kSelfDestructSeconds << " seconds; "
               << error;
  }).detach();
}

std::string FormatRunningDuration(std::optional<Time> start) {
  return start.has_value() ? StrCat(ToInt64Milliseconds(Now() - *start), " ms") : "unknown";
}

// By the kernel's id where the pool knows it, since debuggers and traces show that one.
std::string DescribeThread(const ThreadPool& pool, std::thread::id thread, std::string_view tid_label,
                           std::string_view id_label) {
  if (const std::optional<pid_t> tid = pool.GetTid(thread)) return StrCat(tid_label, *tid);
  // Inserting into a temporary stream gives back the stream's own type, which is why str() can be
  // called on the result.
  return (std::ostringstream() << id_label << thread).str();
}

// `end` follows only a list that has names, so `none` has to bring its own separator. For a and b
// with a semicolon as the end, this gives "a, b;", and "None; " stands as it is. The set has the
// names sorted and without duplicates.
std::string InOneLine(const std::set<std::string>& names, std::string_view end, std::string_view none) {
  return names.empty() ? std::string(none) : StrCat(StrJoin(names, ", "), end);
}

std::string OnePerLine(const std::set<std::string>& names, std::string_view end, std::string_view none) {
  return names.empty() ? std::string(none) : StrCat("\n ", StrJoin(names, ",\n "), end);
}

}  // namespace

// Runs until the graph runner stops, and looks at the graph once per tick. A tick counts as idle
// while requests are in flight and no progress is seen; when the idle ticks reach the threshold,
// the process is ended. Ticks without requests are passed over and leave the count as it is.
void GraphRunner::WatchDog() {
  const Duration tick = graph_->timeouts().watchdog_tick;
  int64_t idle_count = 0;
  int64_t last_scheduling_count = 0;
  std::optional<uint32_t> last_oldest_request;
  while (true) {
    // Stands before the check for requests, so that a group that hit its limit is reported even
    // when nothing is in flight.
    CrashIfEarlyProcessLimitReached();
    FrameworkEntryPoint* entry = graph_->GetRequestInjector();
    const bool has_requests = entry != nullptr && entry->GetInflightRequestCount() > 0;
    const std::optional<int64_t> exposure = has_requests ? entry->GetMaxInflightManualExposureTime() : std::nullopt;
    // A long exposure can hold up the graph without anything being wrong, so it may raise the
    // threshold but never lower it. With an exposure of 2 s, 9 s are allowed, which is 18 ticks of
    // 500 ms; a watchdog_count_ of 10 then gives way to 18, while one of 30 stays.
    const int64_t threshold =
        std::max<int64_t>(watchdog_count_, exposure ? TimeAllowedFor(Nanoseconds(*exposure)) / tick : 0);
    {
      // Serves as the tick and as the way out: a stop ends the wait early. The mutex is released
      // before the checks below, which may end in a long report.
      MutexLock lock(mutex_);
      if (stop_cv_.WaitFor(mutex_, tick, [this] { return !running_; })) return;
    }
    // Tells how things stood before the wait, so a request that came during the tick is first
    // considered in the next round. Past this line, entry is not null.
    if (!has_requests) continue;

    const std::optional<uint32_t> oldest_request = entry->GetOldestInflightRequestId();
    const int64_t scheduling_count = scheduling_count_;
    // Progress needs both: something was scheduled, and the oldest request is another one or there
    // is none. A graph that keeps scheduling while its oldest request never finishes therefore
    // counts as idle. The remembered values change only on progress, so each tick is compared with
    // the last good one.
    if (scheduling_count != last_scheduling_count && (!oldest_request || oldest_request != last_oldest_request)) {
      last_scheduling_count = scheduling_count;
      last_oldest_request = oldest_request;
      idle_count = 0;
      continue;
    }
    ++idle_count;
    LOG(INFO) << "GraphRunner watchdog status : idle_count: " << idle_count << ", watchdog_count: " << threshold
              << ", current_scheduling_count: " << scheduling_count
              << ", current_min_inflight_request_id: " << (oldest_request ? StrCat(*oldest_request) : "nullopt");
    if (idle_count < threshold) continue;
    // FireWatchDog doesn't return, so the line after it is reached only while responses are being
    // sent. idle_count isn't reset then, and the next idle tick checks again.
    if (!entry->HasResponsesBeingSent()) FireWatchDog();
    LOG(INFO) << "Not triggering the watchdog while we're sending framework callbacks";
  }
}

void GraphRunner::CrashIfEarlyProcessLimitReached() {
  MutexLock lock(early_limit_mutex_);
  if (early_limit_reached_groups_.empty()) return;
  const std::string names = StrJoin(early_limit_reached_groups_, ", ");
  // The names are copied by now. The report can take long and TriggerCrash never returns, so the
  // mutex must not stay locked for it.
  lock.unlock();
  TriggerCrash("ProcessInputEarly limit reached for: " + names);
}

void GraphRunner::FireWatchDog() {
  CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.graph-runner-watchdog-time-out");
  LOG(ERROR) << ">>> GraphRunner watchdog triggered.";
  // The message is complete before the countdown starts, because both the self-destruct thread and
  // the last line here end the process with it. The collectors don't log, as the message has their
  // names. The queue is only asked whether it is empty; listing its content would take the work
  // out while workers may still want it.
  const Names not_ready = CollectNotReadyNodes();
  const std::string message = StrCat("GraphRunner watchdog fired; Not ready nodes (total: ", not_ready.size(),
                                     "): ", InOneLine(not_ready, "", "None"),
                                     "; Queue: ", run_queue_->IsEmpty(std::nullopt) ? "empty" : "not empty",
                                     "; Running: ", InOneLine(CollectRunningGroups(/*log=*/false), "", "None"),
                                     "; Connectors with unsignaled frames: ",
                                     OnePerLine(CollectConnectorsWithUnsignaledFrames(/*log=*/false), ";\n", "None"),
                                     "NodeInputGroupHolders with unsignaled sequencing fences: ",
                                     OnePerLine(CollectUnsignaledSequencingFences(/*log=*/false), "", "None"));
  StartSelfDestruct(message);
  GenerateGraphStateReport("Graph runner stuck.", /*from_crash=*/false);
  LOG(FATAL) << message;
}

void GraphRunner::CrashBecauseNotDone(const Status& status) {
  const Names not_ready = CollectNotReadyNodes();
  // Here the collectors also log each entry, with more detail than the message has. C++ leaves
  // open in which order the arguments are evaluated, so these log lines may come in another order
  // than the parts of the message.
  TriggerCrash(StrCat("Stopping GraphRunner and it refuses to be done: ", status.ToString(), ";\n",
                      "Not ready nodes (total: ", not_ready.size(), "): ", InOneLine(not_ready, ";\n", "None; "),
                      "Queue: ", InOneLine(CollectStillQueued(), ";\n", "None; "),
                      "Running: ", InOneLine(CollectRunningGroups(/*log=*/true), ";\n", "None; "),
                      "Connectors with unsignaled frames: ",
                      OnePerLine(CollectConnectorsWithUnsignaledFrames(/*log=*/true), ";\n", "None; "),
                      "NodeInputGroups with unsignaled sequencing fences: ",
                      OnePerLine(CollectUnsignaledSequencingFences(/*log=*/true), ";\n", "None")));
}

void GraphRunner::CrashBecauseNotClear() {
  const Names running = CollectRunningGroups(/*log=*/true);
  const Names queued = CollectStillQueued();
  absl::flat_hash_map<const Node*, int> threads_by_node;
  // Counts each running entry, while `running` holds each name once: a group that runs on two
  // threads adds 2 here but 1 to the running count in the message.
  for (const RunningGroup& group : SnapshotRunningGroups()) ++threads_by_node[group.holder->node().get()];
  for (const auto& [node, threads] : threads_by_node) {
    LOG(ERROR) << "Node still in running set when stopping: " << *node << " for " << threads << " threads.";
  }
  const bool is_schedule_clear = scheduled_group_count_ <= 0;
  if (!is_schedule_clear) LOG(ERROR) << "Schedule not clear when stopping.";
  TriggerCrash(StrCat("Running set or queue not clear when stopping.", "; ", "Running Count: ", running.size(),
                      "; Schedule Clear?: ", is_schedule_clear, ";\nQueue: ", InOneLine(queued, ";\n", "None; "),
                      " Running: ", InOneLine(running, ";\n", "None;")));
}

// Doesn't return. The countdown starts before the report, which may block on a lock of the stuck
// graph, and its thread gets a copy of the error since it can't rely on the caller's string.
void GraphRunner::TriggerCrash(std::string_view error) {
  LOG(ERROR) << "GraphRunner crash triggered.";
  StartSelfDestruct(std::string(error));
  GenerateGraphStateReport(error, /*from_crash=*/true);
  LOG(FATAL) << error;
}

// Writes the short lists to the log first and the full dump to a file after them, so that the log
// already has the essentials if the dump gets stuck and the countdown ends the process. from_crash
// matters only to the analyzer's list of unsignaled frames.
void GraphRunner::GenerateGraphStateReport(std::string_view error, bool from_crash) {
  LOG(ERROR) << ">>> List of not ready nodes:";
  for (const std::shared_ptr<Node>& node : graph_->GetNodes()) {
    if (node->IsStarted()) continue;
    const std::string name = node->GetInstanceName();
    const std::optional<Duration> duration = node->performance_analyzer().GetNodeStartDuration(name);
    LOG(ERROR) << ">>> " << name << ", start duration: " << (duration ? FormatDuration(*duration) : "Unknown");
  }

  LOG(ERROR) << ">>> List of current running node input groups:";
  for (const auto& [holder, thread] : SnapshotRunningGroups()) {
    const std::optional<Time> start = holder->GetDebugState().last_run_start;
    LOG(ERROR) << ">>> " << holder->name() << DescribeThread(*thread_pool_, thread, ", tid: ", ", id: ")
               << ", max absolute frame number: " << holder->GetLatestReceivedFrameNumber()
               << (start.has_value() ? ", processing time: " + FormatRunningDuration(start) : "");
  }

  // A graph may have no request injector; the list is left out then.
  if (FrameworkEntryPoint* entry = graph_->GetRequestInjector()) {
    std::ostringstream requests;
    entry->DumpInflightRequests(requests);
    LOG(ERROR) << ">>> Inflight requests:\n" << requests.view();
  }

  WriteReportFile(
      StrCat("Graph state report generation triggered by graph runner encountering error:\n  ", error,
             "\nOther graph runner threads may still be running, so report may have some incoherencies.\n"));
  performance_analyzer_.DumpUnsignaledFrames(from_crash);
}

void GraphRunner::WriteReportFile(std::string_view reason) const {
  const std::string path = GetGraphStateReportPath();
  LOG(INFO) << "Dumping graph state to: " << path;
  DumpGraphStateToFile(path, this, reason, report_header_);
}

void GraphRunner::DumpRunningNodes(std::ostream& out) const {
  out << "Running nodes:\n";
  for (const auto& [holder, thread] : SnapshotRunningGroups()) {
    out << holder->name() << "\n" << DescribeThread(*thread_pool_, thread, "  - thread_tid ", "  - thread_id ") << "\n";
    const SchedulingParams& requested = holder->group().scheduling_hint;
    // Without a translator, only the requested settings can be shown, and the label says so
    // because workers may run with others.
    if (schedule_translator_ != nullptr) {
      const SchedulingParams selected = schedule_translator_->Translate(requested, holder->class_group_name());
      out << DescribeThreadConfig(selected.thread_config, "  - Priority ") << ", short_duration "
          << int{schedule_translator_->IsShortDuration(holder->class_group_name(), requested.short_duration)}
          << ", push_mode " << PushToQueueModeToString(selected.push_mode);
    } else {
      out << DescribeThreadConfig(requested.thread_config, "  - Requested, but may not be the values used - Priority ");
    }
    out << "\n" << "  - Running duration  " << FormatRunningDuration(holder->GetDebugState().last_run_start) << "\n";
  }
  out << "\n";
  performance_analyzer_.DumpGraphRunnerStats(out);
}

// Copies the entries so that callers can format and log them without holding a lock. The nodes are
// locked one after another, so the result is no picture of a single moment: a group can finish
// while the next node is read. The map itself is walked without a lock, which requires that no
// node is added or removed meanwhile.
std::vector<GraphRunner::RunningGroup> GraphRunner::SnapshotRunningGroups() const {
  std::vector<RunningGroup> groups;
  for (const auto& [node, state] : running_nodes_) {
    MutexLock lock(state->mutex);
    groups.insert(groups.end(), state->running_groups.begin(), state->running_groups.end());
  }
  return groups;
}

GraphRunner::Names GraphRunner::CollectNotReadyNodes() const {
  Names names;
  for (const std::shared_ptr<Node>& node : graph_->GetNodes()) {
    if (!node->IsStarted()) names.insert(node->GetInstanceName());
  }
  return names;
}

// Lists the queue by emptying it, over all pools, so it is only for paths that end the process.
// The thread a piece of work is bound to doesn't matter here, hence the null.
GraphRunner::Names GraphRunner::CollectStillQueued() {
  Names names;
  while (const NodeInputGroupHolder* holder = run_queue_->TryPop(std::nullopt, nullptr)) {
    LOG(ERROR) << "Still in run queue: " << holder->name();
    names.insert(holder->name());
  }
  return names;
}

GraphRunner::Names GraphRunner::CollectRunningGroups(bool log) const {
  Names names;
  // Logs a line for each thread, but a group that runs on several of them gives one name.
  for (const auto& [holder, thread] : SnapshotRunningGroups()) {
    if (log) {
      LOG(ERROR) << "Group still in running set when stopping: " << holder->name()
                 << DescribeThread(*thread_pool_, thread, " for thread tid: ", " for thread id: ");
    }
    names.insert(holder->name());
  }
  return names;
}

GraphRunner::Names GraphRunner::CollectConnectorsWithUnsignaledFrames(bool log) const {
  Names names;
  for (const std::shared_ptr<Connector>& edge : graph_->GetEdges()) {
    if (!edge->IsWaitingForFrameDone()) continue;
    if (log) LOG(ERROR) << "Still waiting fences on " << *edge;
    // Names both ends of the connection, as in "[source port->target port]", since a frame may be
    // held up on either side.
    names.insert(StrCat("[", edge->GetOutputPort()->GetFullInstanceName(), "->",
                        edge->GetInputPort()->GetFullInstanceName(), "]"));
  }
  return names;
}

GraphRunner::Names GraphRunner::CollectUnsignaledSequencingFences(bool log) const {
  Names names;
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph_->GetInputGroupHolders()) {
    if (!holder->IsWaitingOnSequencingFence()) continue;
    if (log) LOG(ERROR) << "Still waiting on sequencing fence for " << holder->name();
    names.insert(holder->name());
  }
  return names;
}

}  // namespace rezaz
