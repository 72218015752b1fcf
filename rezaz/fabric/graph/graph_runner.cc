#include "rezaz/fabric/graph/graph_runner.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <optional>
#include <sstream>
#include <utility>

#include "platform/android/task_profiles.h"
#include "platform/imaging_driver/posix.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

using Clock = std::chrono::steady_clock;

constexpr Property<std::string> kHalVersion{"vendor.camera.hal.version", "Unknown",
                                            "what reports call the version of the camera library"};
constexpr Property<bool> kDumpGraphOnStop{"vendor.camera.debug.dump_graph_on_stop", false,
                                          "writes a report of the graph's state whenever it stops"};

constexpr int kSchedulingTraceLevel = 10;
constexpr int kSelfDestructSeconds = 2;
constexpr auto kWorkerExitTimeout = std::chrono::seconds(2);

// Nobody tells the runner of a fence's signal, so a stop looks again and again: soon at first, since most graphs are
// done at once and the camera's close waits for this.
constexpr std::chrono::microseconds kFirstDrainPollInterval(100);
constexpr std::chrono::microseconds kLongestDrainPollInterval(5000);

// Leaves room for the connectors' arithmetic on a mark.
constexpr int64_t kFlushAllFrameNumber = std::numeric_limits<int64_t>::max() - 1000;

struct TaskProfile {
  const char* name;
  bool use_fd_cache;
  std::string_view failure;
};
constexpr TaskProfile kPerformance = {"CameraServicePerformance", false,
                                      "Failed to set task profiles to CameraService"};
constexpr TaskProfile kPower = {"NormalPerformance", false, "Failed to set task profiles to Normal"};
constexpr TaskProfile kMidCapacity = {"CameraServiceMidCapacity", true, "Failed to set task profiles to MidCapacity"};
constexpr TaskProfile kMidHighCapacity = {"CameraServiceMidHighCapacity", true,
                                          "Failed to set task profiles to MidHighCapacity"};
constexpr TaskProfile kHighCapacity = {"CameraServiceHighCapacity", true,
                                       "Failed to set task profiles to HighCapacity"};

void ApplyTaskProfile(const TaskProfile& profile) {
  if (!SetTaskProfiles(0, {profile.name}, profile.use_fd_cache)) LOG(WARNING) << profile.failure;
}

void ApplyTaskProfiles(const ThreadConfig& config, const AffinityMap& affinity_map) {
  if (config.process_group == ProcessGroup::kCameraServicePerformance) ApplyTaskProfile(kPerformance);
  if (config.process_group == ProcessGroup::kCameraServicePower) ApplyTaskProfile(kPower);

  constexpr size_t kLargeClusterSize = 4;
  const auto medium = affinity_map.find(CpuAffinity::kMediumCore);
  const bool is_medium_large = medium != affinity_map.end() && medium->second.size() >= kLargeClusterSize;
  if (config.cpu_affinity == CpuAffinity::kMediumCore)
    ApplyTaskProfile(is_medium_large ? kMidCapacity : kMidHighCapacity);
  if (config.cpu_affinity == CpuAffinity::kBigCore) ApplyTaskProfile(is_medium_large ? kMidCapacity : kHighCapacity);
}

PerfTrace TraceHolder(std::string_view step, const NodeInputGroupHolder* holder) {
  return PerfTrace(kSchedulingTraceLevel, [&] { return StrCat(step, holder->name()); });
}

FlushMarks MakeFlushMarks(const ProcessingGraph& graph, bool flush_all) {
  FlushMarks marks;
  for (const std::shared_ptr<Connector>& edge : graph.GetEdges()) {
    const std::shared_ptr<TimeDomain>& time_domain = edge->GetOutputPort()->GetTimeDomain();
    if (time_domain == nullptr || !time_domain->IsTracked()) continue;
    const int64_t frame_number = flush_all ? kFlushAllFrameNumber : edge->GetLastFrameNumber();
    FlushMark& mark = marks.try_emplace(time_domain, FlushMark{time_domain, frame_number}).first->second;
    mark.frame_number = std::max(mark.frame_number, frame_number);
  }
  if (flush_all) return marks;
  for (auto& [time_domain, mark] : marks) {
    std::tie(mark.frame_number, mark.request_number) =
        time_domain->GetFlushMark(mark.frame_number, mark.request_number);
  }
  return marks;
}

// A report takes the locks of a graph that may be deadlocked; it must not keep the process alive.
void StartSelfDestruct(std::string error) {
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
  return (std::ostringstream() << id_label << thread).str();
}

std::string InOneLine(const std::set<std::string>& names, std::string_view end, std::string_view none) {
  return names.empty() ? std::string(none) : StrCat(StrJoin(names, ", "), end);
}

std::string OnePerLine(const std::set<std::string>& names, std::string_view end, std::string_view none) {
  return names.empty() ? std::string(none) : StrCat("\n ", StrJoin(names, ",\n "), end);
}

}  // namespace

StatusOr<std::shared_ptr<GraphRunner>> GraphRunner::Create(
    ProcessingGraph* graph, ThreadPool* thread_pool, bool shrink_thread_pool,
    std::unique_ptr<GraphRunnerWorkQueue> run_queue, CpaHandle performance_analyzer,
    CommonProfilerAdapter* processing_profiler, CommonProfilerAdapter* latency_profiler, AffinityMap affinity_map,
    std::shared_ptr<const GraphConfiguration> graph_configuration,
    std::shared_ptr<const GraphRunnerScheduleTranslator> schedule_translator) {
  CHECK(run_queue != nullptr);
  struct ConstructibleRunner : GraphRunner {
    explicit ConstructibleRunner(ProcessingGraph* graph) : GraphRunner(graph) {}
  };
  std::shared_ptr<GraphRunner> runner = std::make_shared<ConstructibleRunner>(graph);
  runner->graph_configuration_ = std::move(graph_configuration);
  runner->schedule_translator_ = std::move(schedule_translator);
  runner->run_queue_ = std::move(run_queue);
  runner->performance_analyzer_ = performance_analyzer;
  runner->processing_profiler_ = processing_profiler;
  runner->latency_profiler_ = latency_profiler;
  runner->affinity_map_ = std::move(affinity_map);
  runner->thread_pool_ = thread_pool;
  runner->shrink_thread_pool_ = shrink_thread_pool;

  const SystemProperties& properties = SystemProperties::GetInstance();
  runner->report_header_ = {.product = properties.Get("ro.product.product.model", "Unknown"),
                            .build = properties.Get("ro.build.fingerprint", "Unknown"),
                            .hal_id = kHalVersion.Get()};
  graph->SetGraphRunner(runner);
  return runner;
}

GraphRunner::GraphRunner(ProcessingGraph* graph)
    : graph_(graph),
      running_groups_(*graph),
      watchdog_(*graph, {.on_stuck = [this] { FireWatchDog(); },
                         .on_early_limit = [this](const std::string& error) { TriggerCrash(error); }}) {}

GraphRunner::~GraphRunner() {
  if (running_) CHECK_EQ(StopGraph(/*flush=*/true), OkStatus());
}

void GraphRunner::SetThreadPool(ThreadPool* thread_pool) {
  thread_pool_ = thread_pool;
  run_queue_->SetThreadPool(thread_pool);
}

void GraphRunner::SetPerformanceAnalyzer(CpaHandle analyzer) {
  performance_analyzer_ = analyzer;
  run_queue_->SetPerformanceAnalyzer(analyzer);
}

Status GraphRunner::StartGraph() {
  if (running_) return InvalidArgumentError("StartGraph() called on a running graph runner.");
  const absl::flat_hash_map<ThreadConfig, int32_t> pools = run_queue_->GetThreadConfigurations(*graph_);
  int32_t total_num_threads = 0;
  for (const auto& [config, count] : pools) total_num_threads += std::max(count, 0);
  CHECK_GT(total_num_threads, 0);

  const int32_t with_watchdog = total_num_threads + 1;
  if (shrink_thread_pool_ || thread_pool_->GetActiveThreadCount() < with_watchdog) thread_pool_->Resize(with_watchdog);
  unregistered_threads_.emplace(total_num_threads);
  run_queue_->Reset();
  scheduled_group_count_ = 0;
  injected_request_count_ = 0;  // the groups count their runs anew, too
  flush_is_due_ = false;

  Status status = graph_->Start();

  MutexLock lock(mutex_);
  stopping_ = false;
  running_ = true;
  watchdog_.Start(*thread_pool_);
  for (const auto& [config, count] : pools) StartWorkers(config, count);
  return status;
}

void GraphRunner::StartWorkers(const ThreadConfig& config, int32_t count) {
  ThreadSchedule schedule = CreateThreadScheduleForPriority(config.priority);
  if (const auto cpus = affinity_map_.find(config.cpu_affinity); cpus != affinity_map_.end())
    schedule.cpus = cpus->second;
  for (int32_t index = 0; index < count; ++index) {
    schedule.name = StrCat(ScheduleGroupName(config), ":", index);
    worker_futures_.push_back(
        thread_pool_->ScheduleWithThreadSchedule([this, config] { ThreadFunction(config); }, schedule));
  }
}

void GraphRunner::RecordRequestInjection() {
  if (latency_profiler_ == nullptr) return;
  const auto request = static_cast<int32_t>(injected_request_count_++);
  for (const auto& holder : graph_->GetInputGroupHolders()) latency_profiler_->BeginInterval(holder->name(), request);
}

void GraphRunner::OnNodeAndInputBecameReady(NodeInputGroupHolder* holder) {
  const PerfTrace trace = TraceHolder("GraphRunner::OnNodeAndInputBecameReady-enqueued-", holder);
  if (scheduled_group_count_++ < 0) return;  // closed

  const auto defer = [&](std::thread::id thread) { QueueBehind(holder, thread, /*starts_waiting=*/true); };
  if (running_groups_.IsFree(holder, defer)) run_queue_->Push(holder, std::thread::id(), /*push_front=*/false);
}

void GraphRunner::OnNodeInputGroupEarlyProcessLimitReached(NodeInputGroupHolder* holder) {
  watchdog_.OnEarlyLimitReached(holder->name());
}

void GraphRunner::QueueBehind(NodeInputGroupHolder* holder, std::thread::id thread, bool starts_waiting) {
  const PerfTrace trace = TraceHolder("GraphRunner::ThreadFunction-re-enqueued-already-running-", holder);
  if (starts_waiting && performance_analyzer_) performance_analyzer_.RecordSerializationStart(holder->key());
  run_queue_->Push(holder, thread, /*push_front=*/true);
}

void GraphRunner::ThreadFunction(const ThreadConfig& config) {
  ApplyTaskProfiles(config, affinity_map_);
  run_queue_->RegisterThread(config, std::this_thread::get_id());
  unregistered_threads_->count_down();

  while (running_) {
    std::thread::id run_on_thread;
    NodeInputGroupHolder* holder = TakeWork(config, &run_on_thread);
    if (holder == nullptr) continue;
    const PerfTrace trace = TraceHolder("GraphRunner::ThreadFunction-dequeued-and-invoked-", holder);
    const bool was_pinned = run_on_thread != std::thread::id();
    const auto defer = [&](std::thread::id thread) { QueueBehind(holder, thread, /*starts_waiting=*/!was_pinned); };
    if (running_groups_.Claim(holder, defer)) RunGroup(holder, was_pinned);
  }

  // Or this thread of the pool could take on a worker that has not begun yet, and register twice.
  unregistered_threads_->wait();
}

NodeInputGroupHolder* GraphRunner::TakeWork(const ThreadConfig& config, std::thread::id* run_on_thread) {
  const auto [holder, context_switches] =
      performance_analyzer_.MeasureVoluntaryContextSwitches([&] { return run_queue_->Pop(config, run_on_thread); });
  if (holder != nullptr && performance_analyzer_) {
    performance_analyzer_.RecordVoluntaryContextSwitches(
        holder->key(), EnumToValue(holder->group().scheduling_hint.thread_config.priority), context_switches);
  }
  return holder;
}

void GraphRunner::RunGroup(NodeInputGroupHolder* holder, bool was_pinned) {
  if (!holder->IsAlwaysReady()) watchdog_.CountRun();
  if (was_pinned && performance_analyzer_) performance_analyzer_.RecordSerializationStop(holder->key());

  const bool is_profiled = processing_profiler_ != nullptr || latency_profiler_ != nullptr;
  if (const Status status = is_profiled ? ProcessWithProfilers(holder) : Process(holder); !status.ok()) {
    TriggerCrash(StrCat("error running node: ", holder->node()->DebugStr(), " : ", status.ToString()));
  }

  // An always-ready group would keep a stopping graph busy for ever.
  if (running_ && (!stopping_ || !holder->IsAlwaysReady() || holder->node()->RequestsReadinessRecheck())) {
    holder->MaybeSignalReady(NodeInputGroupHolder::Reason::kNodeReady);
  }
  running_groups_.Release(holder);

  if (!stopping_) {
    --scheduled_group_count_;
    return;
  }
  MutexLock lock(mutex_);
  if (--scheduled_group_count_ == 0) done_cv_.Signal();
}

Status GraphRunner::ProcessWithProfilers(NodeInputGroupHolder* holder) {
  const int32_t run = holder->GetDebugState().processed_count;
  const bool profiles_first_frame = processing_profiler_ != nullptr && run == 0;
  const std::string first_frame_name = profiles_first_frame ? holder->name() + "(first frame)" : "";
  if (processing_profiler_ != nullptr) processing_profiler_->BeginInterval(holder->name(), run);
  if (profiles_first_frame) processing_profiler_->BeginInterval(first_frame_name, 0);

  Status status = Process(holder);

  if (profiles_first_frame) processing_profiler_->EndInterval(first_frame_name, 0);
  if (processing_profiler_ != nullptr) processing_profiler_->EndInterval(holder->name(), run);
  if (latency_profiler_ != nullptr) latency_profiler_->EndInterval(holder->name(), run);
  return status;
}

Status GraphRunner::Process(NodeInputGroupHolder* holder) {
  return performance_analyzer_.RecordProcessInput(holder->key(), holder->group().metric,
                                                  [holder] { return holder->Run(); });
}

void GraphRunner::Flush(FlushIntent intent) {
  FlushRecord record;
  record.start_time = GetCurrentBootTimeNanos();
  if (intent > FlushIntent::kFlushCurrent) {
    LOG(ERROR) << "Unexpected value for FlushIntent: " << EnumToValue(intent);
    intent = FlushIntent::kFlushCurrent;
  }
  flush_is_due_ = false;
  const FlushMarks marks = MakeFlushMarks(*graph_, intent == FlushIntent::kFlushAll);
  graph_->Flush(marks);

  record.intent = EnumToValue(intent);
  record.end_time = GetCurrentBootTimeNanos();
  for (const auto& [time_domain, mark] : marks) {
    record.marks.emplace_back(time_domain->GetId(), static_cast<uint32_t>(mark.frame_number));
  }
  performance_analyzer_.RecordFlush(std::move(record));
}

Status GraphRunner::StopGraph(bool flush) {
  const PerfTrace trace(0, "GraphRunner::StopGraph");
  {
    MutexLock lock(mutex_);
    if (!running_ || stopping_) {
      LOG(WARNING) << "GraphRunner::StopGraph(" << int{flush} << ") called on a graph that is "
                   << (stopping_ ? "already stopping." : "not running.");
      return OkStatus();
    }
    stopping_ = true;
  }

  // Frames may be waiting for a node that is still starting.
  graph_->AwaitNodeStarts();
  if (flush) Flush(FlushIntent::kFlushAll);
  if (const Status status = WaitUntilGraphDone(/*is_flushed=*/flush); !status.ok()) CrashBecauseNotDone(status);
  if (kDumpGraphOnStop.Get()) {
    WriteReportFile(
        "Graph state report generation triggered by the property vendor.camera.debug.dump_graph_on_stop.\n");
  }
  if (HasRunningGroups() || !run_queue_->IsEmpty(std::nullopt)) CrashBecauseNotClear();
  StopThreads();

  graph_->AuditOutputPortProduction();
  RETURN_IF_ERROR(graph_->Stop()) << "failed to stop ProcessingGraph";
  MutexLock lock(mutex_);
  stopping_ = false;
  return OkStatus();
}

Status GraphRunner::WaitUntilGraphDone(bool is_flushed) {
  const PerfTrace trace(0, "GraphRunner::WaitUntilGraphDone");
  const auto patience = ToChronoNanoseconds(graph_->timeouts().drain);
  // Without a flush each request is served first, and one frame may expose for longer than the patience. The watchdog
  // allows for that, and notices a request that hangs.
  FrameworkEntryPoint* unflushed = is_flushed ? nullptr : graph_->GetRequestInjector();
  Clock::time_point deadline = Clock::now() + patience;
  MutexLock lock(mutex_);
  for (auto pause = kFirstDrainPollInterval; !CloseIfDone(); pause = std::min(2 * pause, kLongestDrainPollInterval)) {
    if (!is_flushed && flush_is_due_) {
      is_flushed = true;
      unflushed = nullptr;
      lock.unlock();
      Flush(FlushIntent::kFlushAll);
      lock.lock();
      deadline = Clock::now() + patience;
    }
    if (unflushed != nullptr && unflushed->GetInflightRequestCount() > 0) deadline = Clock::now() + patience;
    if (Clock::now() >= deadline) return DeadlineExceededError("Timed out waiting for graph to run to completion");
    done_cv_.WaitUntil(mutex_, Clock::now() + pause);
  }
  return OkStatus();
}

// Under mutex_, which a group needs to finish now: none can come and go, leaving a frame behind, between the looks.
bool GraphRunner::CloseIfDone() {
  int64_t idle = 0;
  return scheduled_group_count_ == idle &&
         std::ranges::none_of(graph_->GetEdges(), [](const auto& edge) { return edge->IsWaitingForFrameDone(); }) &&
         scheduled_group_count_.compare_exchange_strong(idle, kClosed);
}

void GraphRunner::StopThreads() {
  {
    MutexLock lock(mutex_);
    running_ = false;
  }
  watchdog_.Stop();
  run_queue_->Stop();

  const auto limit = kWorkerExitTimeout * imaging_driver::TimeoutScale();  // a busy workstation may not run them sooner
  const Clock::time_point deadline = Clock::now() + std::chrono::duration_cast<Clock::duration>(limit);
  const auto still_running = std::ranges::count_if(worker_futures_, [deadline](const std::future<void>& worker) {
    return worker.wait_until(deadline) != std::future_status::ready;
  });
  if (still_running > 0) {
    TriggerCrash(StrCat("Aborting Runner threads timed out. Graph stopped successfully but ", still_running,
                        " threads are still running."));
  }
  worker_futures_.clear();
}

void GraphRunner::FireWatchDog() {
  CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.graph-runner-watchdog-time-out");
  LOG(ERROR) << ">>> GraphRunner watchdog triggered.";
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
  for (const RunningGroups::Group& group : running_groups_.Snapshot()) ++threads_by_node[group.holder->node().get()];
  for (const auto& [node, threads] : threads_by_node) {
    LOG(ERROR) << "Node still in running set when stopping: " << *node << " for " << threads << " threads.";
  }
  const bool is_schedule_clear = scheduled_group_count_ <= 0;
  if (!is_schedule_clear) LOG(ERROR) << "Schedule not clear when stopping.";
  TriggerCrash(StrCat("Running set or queue not clear when stopping.", "; ", "Running Count: ", running.size(),
                      "; Schedule Clear?: ", is_schedule_clear, ";\nQueue: ", InOneLine(queued, ";\n", "None; "),
                      " Running: ", InOneLine(running, ";\n", "None;")));
}

void GraphRunner::TriggerCrash(std::string_view error) {
  LOG(ERROR) << "GraphRunner crash triggered.";
  StartSelfDestruct(std::string(error));
  GenerateGraphStateReport(error, /*from_crash=*/true);
  LOG(FATAL) << error;
}

void GraphRunner::GenerateGraphStateReport(std::string_view error, bool from_crash) {
  LOG(ERROR) << ">>> List of not ready nodes:";
  for (const std::shared_ptr<Node>& node : graph_->GetNodes()) {
    if (node->IsStarted()) continue;
    const std::string name = node->GetInstanceName();
    const std::optional<Duration> duration = node->performance_analyzer().GetNodeStartDuration(name);
    LOG(ERROR) << ">>> " << name << ", start duration: " << (duration ? FormatDuration(*duration) : "Unknown");
  }

  LOG(ERROR) << ">>> List of current running node input groups:";
  for (const auto& [holder, thread] : running_groups_.Snapshot()) {
    const std::optional<Time> start = holder->GetDebugState().last_run_start;
    LOG(ERROR) << ">>> " << holder->name() << DescribeThread(*thread_pool_, thread, ", tid: ", ", id: ")
               << ", max absolute frame number: " << holder->GetLatestReceivedFrameNumber()
               << (start.has_value() ? ", processing time: " + FormatRunningDuration(start) : "");
  }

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
  for (const auto& [holder, thread] : running_groups_.Snapshot()) {
    out << holder->name() << "\n" << DescribeThread(*thread_pool_, thread, "  - thread_tid ", "  - thread_id ") << "\n";
    const SchedulingParams& requested = holder->group().scheduling_hint;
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

GraphRunner::Names GraphRunner::CollectNotReadyNodes() const {
  Names names;
  for (const std::shared_ptr<Node>& node : graph_->GetNodes()) {
    if (!node->IsStarted()) names.insert(node->GetInstanceName());
  }
  return names;
}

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
  for (const auto& [holder, thread] : running_groups_.Snapshot()) {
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
