#include "rezaz/core/session_manager/session_graph.h"

#include <pthread.h>

#include <sstream>
#include <thread>
#include <utility>

#include "rezaz/api/controllers/buffer_management_controller.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/external_task/external_task.h"
#include "rezaz/controllers/face_authentication/face_authentication_controller.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/controllers/telemetry/session_telemetry_controller.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/fabric/debug/graph_state_report.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/graph_runner_deferring_work_queue.h"
#include "rezaz/fabric/graph/graph_runner_priority_queue.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/memory/grallocator.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/hw_allocator.h"
#include "rezaz/memory/malloc_tracker.h"
#include "rezaz/memory/multi_allocator.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz/utils/fd_stream_buf.h"
#include "rezaz/utils/profiling/performance_analyzer_factory.h"

namespace rezaz {
namespace {

constexpr Property<bool> kAllocationTracker{"vendor.camera.debug.enable_allocation_tracker", false,
                                            "the performance report has the graph's allocations"};
constexpr Property<bool> kDumpSchedulingConfig{"vendor.camera.debug.dump_scheduling_config", false,
                                               "logs how the graph's work is spread over threads"};
constexpr Property<bool> kDeferringWorkQueue{"vendor.camera.debug.enable_graph_runner_deferring_work_queue", true,
                                             "false: one queue, sorted by priority, and a thread for each node"};

constexpr uint64_t kGraphQuotaBytes = uint64_t{4} << 30;

constexpr int kFlushTraceLevel = 5;
constexpr Duration kFlushBoost = Milliseconds(200);
constexpr Duration kFlushReportTimeout = Seconds(2);
constexpr Duration kFlushAbortTimeout = Seconds(3);  // from the report

struct ProfilerSpec {
  Property<int32_t> mode;  // negative: no profiler
  int32_t default_mode;    // also for the value 0; 0: no profiler
  Property<int32_t> interval_seconds;
  const char* name;
};
constexpr ProfilerSpec kProcessingProfiler = {kProfilerProcessing,
                                              33,
                                              {"vendor.camera.debug.profiler.processing.interval_seconds", 1,
                                               "seconds between frame rates that profiler.processing logs"},
                                              "Graph_Node_Processing"};
constexpr ProfilerSpec kLatencyProfiler = {{"vendor.camera.debug.profiler.latency", 0,
                                            "how the time from a request to the end of each node's work for it is "
                                            "measured, as a sum like that of profiler.processing; 0: not at all"},
                                           0,
                                           {"vendor.camera.debug.profiler.latency.interval_seconds", 1,
                                            "seconds between frame rates that profiler.latency logs"},
                                           "Graph_Node_Processing_Latency"};

std::shared_ptr<CommonProfilerAdapter> MakeProfiler(const ProfilerSpec& spec) {
  const int32_t requested = spec.mode.Get();
  const int32_t mode = requested == 0 ? spec.default_mode : requested;
  if (mode <= 0) return nullptr;
  std::shared_ptr<CommonProfilerAdapter> profiler = CommonProfilerAdapter::Create(mode);
  profiler->SetDumpPrefix("/data/vendor/camera/profiler/rezaz");
  profiler->SetProfileName(spec.name);
  profiler->SetFrameRateInterval(spec.interval_seconds.Get());
  return profiler;
}

// Empty without a translator.
FindRequestId MakeRequestFinder(std::shared_ptr<RequestTranslator> translator) {
  if (translator == nullptr) return nullptr;
  return [translator = std::move(translator)](const std::shared_ptr<TimeDomain>& time_domain, int64_t frame_number) {
    return translator->GetRequestId(time_domain, frame_number, /*extrapolate=*/true);
  };
}

void AttachPerformanceAnalyzer(const ProcessingGraph& graph, CameraPerformanceAnalyzer* analyzer) {
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) node->SetPerformanceAnalyzer(analyzer);
  for (const auto& [name, sequencer] : graph.GetNodeInstanceSequencers()) sequencer->SetPerformanceAnalyzer(analyzer);
}

// The report takes too long for a camera that closes. Those that are begun are finished when the process exits.
void DumpAndDestroyAnalyzer(std::shared_ptr<CameraPerformanceAnalyzer> analyzer) {
  if (analyzer == nullptr) return;
  static ThreadPool reporter(1, "AnalyzerReport");
  reporter.ScheduleWithThreadSchedule(
      [analyzer = std::move(analyzer)] {
        PerfTrace trace(0, "DumpAndDestroyAnalyzer");
        analyzer->DumpAndReset();
      },
      kSchedNormalPriority);
}

void LogGraph(std::string_view how_obtained, const ProcessingGraph& graph, const GraphConfiguration& configuration) {
  LOG(INFO) << how_obtained << graph.GetInstanceName() << ", graph class: " << graph.GetClassName()
            << ", graph_configuration:";
  configuration.Log();
}

CameraMode GetCameraMode(const GraphConfiguration& configuration) {
  if (configuration.camera_ids().empty()) return CameraMode::kDefault;
  return GuessCameraMode(configuration.GetSessionParams(*configuration.camera_ids().begin()), configuration.streams());
}

bool IsCacheable(CameraMode mode) {
  return mode == CameraMode::kPhoto || mode == CameraMode::kFaceAuth || mode == CameraMode::kPhotoMaxResolution;
}

// The framework would wait for ever for a flush that hangs; a new process serves it better.
void SelfDestruct(std::future<void> done, GraphRunner* runner) {
  pthread_setname_np(pthread_self(), "SelfDestruct");
  const double scale = GraphTimeoutScale();
  if (done.wait_for(ToChronoNanoseconds(kFlushReportTimeout * scale)) == std::future_status::ready) return;
  LOG(WARNING) << "Flush took longer than " << FormatDuration(kFlushReportTimeout);
  runner->GenerateGraphStateReport("Flush took longer than expected", /*from_crash=*/false);
  if (done.wait_for(ToChronoNanoseconds(kFlushAbortTimeout * scale)) == std::future_status::ready) return;
  LOG(FATAL) << "Timed out while trying to flush processing graph";
}

}  // namespace

SessionGraph::SessionGraph(SessionContext& session, const DeviceContext& device_context,
                           const SessionControllers& controllers)
    : session_(session), device_context_(device_context), controllers_(controllers) {}

SessionGraph::~SessionGraph() = default;

void SessionGraph::SetFramework(GrallocProxy* gralloc_proxy, StreamBufferProvider* buffer_provider) {
  gralloc_proxy_ = gralloc_proxy;
  buffer_provider_ = buffer_provider;
}

Status SessionGraph::Build(absl::FunctionRef<Status()> make_graph) {
  MutexLock lock(graph_mutex_);
  PerfTrace trace(0, "BuildGraph");
  if (built_.graph_configuration == nullptr)
    return FailedPreconditionError("GraphConfiguration is not initialized yet!");
  if (built_.graph != nullptr) {
    LogGraph("Successfully cached graph: ", *built_.graph, *built_.graph_configuration);
  } else if (const Status status = ConstructGraph(make_graph); !status.ok()) {
    ReleaseLocked();
    return status;
  }
  ASSIGN_OR_RETURN(const auto scheduling, device_context_.GetController<SchedulingController>());
  scheduling->LogTunerNotice();
  ReportBuiltGraph();
  return OkStatus();
}

Status SessionGraph::ConstructGraph(absl::FunctionRef<Status()> make_graph) {
  LOG(INFO) << "Attempting to build a processing graph";
  RETURN_IF_ERROR(CreateAllocators());
  RETURN_IF_ERROR(make_graph());
  LogGraph("Successfully constructed graph: ", *built_.graph, *built_.graph_configuration);

  built_.processing_profiler = MakeProfiler(kProcessingProfiler);
  built_.latency_profiler = MakeProfiler(kLatencyProfiler);
  built_.session_camera_mode = EnumToValue(GetCameraMode(*built_.graph_configuration));
  auto analyzer = CameraPerformanceAnalyzer::Create(*built_.graph, *built_.graph_configuration, log_id_);
  analyzer->SetAllocationTracker(allocation_tracker_);
  analyzer->SetCameraMode(built_.session_camera_mode);
  {
    MutexLock lock(inspection_mutex_);
    AttachPerformanceAnalyzer(*built_.graph, analyzer.get());
    built_.performance_analyzer = std::move(analyzer);
  }
  return CreateGraphRunner();
}

Status SessionGraph::CreateAllocators() {
  PerfTrace trace(0, "InitAllocators");
  if (gralloc_proxy_ == nullptr) return FailedPreconditionError("gralloc proxy is not initialized");
  AwaitFrameworkFlush();

  SessionAllocators made;
  ASSIGN_OR_RETURN(made.framework, FrameworkAllocator::Create(buffer_provider_, built_.internal_stream_manager),
                   "Failed to create FrameworkAllocator");
  const uint32_t flag_check_mode =
      controllers_.model_data->ChecksGraphicsBufferFlags() ? Grallocator::kRequireSharingOrGpu : 0;
  ASSIGN_OR_RETURN(made.gralloc, Grallocator::Create(gralloc_proxy_, flag_check_mode), "Failed to create Grallocator");
  ASSIGN_OR_RETURN(auto buffer_controller, device_context_.GetController<BufferManagementController>());
  ASSIGN_OR_RETURN(made.hardware, HwAllocator::Create(std::move(buffer_controller)), "Failed to create HwAllocator");
  made.heap = std::make_shared<HeapAllocator>("heap");
  ASSIGN_OR_RETURN(made.root, MultiAllocator::Create(kMultiRootAllocatorName,
                                                     {made.framework, made.gralloc, made.hardware, made.heap}));
  ASSIGN_OR_RETURN(made.graph, QuotaAllocator::Create("graph", made.root, ByteQuota{kGraphQuotaBytes}),
                   "Failed to create QuotaAllocator for graph");
  {
    MutexLock lock(inspection_mutex_);
    std::swap(built_.allocators, made);
  }

  const Status status = CreateAllocationTracker();
  if (!status.ok()) LOG(WARNING) << "Failed to create AllocationTracker.";
  return status;
}

Status SessionGraph::CreateAllocationTracker() {
  if (!kAllocationTracker.Get()) return OkStatus();
  ASSIGN_OR_RETURN(auto tracker, AllocationTracker::Make("allocation_tracker"), "Failed to create AllocationTracker");
  SetAllocationTracker(std::move(tracker));
  return OkStatus();
}

void SessionGraph::SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) {
  allocation_tracker_ = std::move(tracker);
  Allocator* const sources[] = {built_.allocators.framework.get(), built_.allocators.gralloc.get(),
                                built_.allocators.hardware.get(), built_.allocators.heap.get()};
  for (Allocator* allocator : sources) {
    if (allocator != nullptr) allocator->SetAllocationTracker(allocation_tracker_);
  }
}

Status SessionGraph::Choose(std::span<const GraphCandidate> candidates, const std::string& graph_name) {
  ASSIGN_OR_RETURN(std::shared_ptr<ProcessingGraph> graph, ChooseAndMake(candidates, graph_name, &session_));
  if (graph->GetRequestInjector() == nullptr) return InternalError("Graph framework entry point inaccessible");
  MutexLock lock(inspection_mutex_);
  built_.graph = std::move(graph);
  return OkStatus();
}

Status SessionGraph::CreateGraphRunner() {
  ASSIGN_OR_RETURN(const auto scheduling, device_context_.GetController<SchedulingController>());
  const SchedulingConfiguration& configuration = scheduling->configuration();
  const auto translator = std::make_shared<const GraphRunnerScheduleTranslator>(
      scheduling->GetSchedulingFlags(), configuration.thread_configs, configuration.scheduling_tuner_enabled);
  if (kDumpSchedulingConfig.Get()) {
    LOG(INFO) << configuration.scheduling_flags << configuration.thread_configs;
  }
  ASSIGN_OR_RETURN(ThreadPool* const thread_pool, session_.GetThreadPool());

  std::unique_ptr<GraphRunnerWorkQueue> queue;
  if (kDeferringWorkQueue.Get()) {
    queue = std::make_unique<GraphRunnerDeferringWorkQueue>(
        translator, configuration.thread_configs, *built_.graph, thread_pool,
        MakeRequestFinder(FindController<RequestTranslator>()), built_.performance_analyzer.get());
  } else {
    queue = std::make_unique<GraphRunnerPriorityQueue>();
  }
  ASSIGN_OR_RETURN(auto runner,
                   GraphRunner::Create(built_.graph.get(), thread_pool, controllers_.thread_pool->persist_threads(),
                                       std::move(queue), built_.performance_analyzer.get(),
                                       built_.processing_profiler.get(), built_.latency_profiler.get(),
                                       translator->TranslateAffinityMap(scheduling->GetAffinityTable()),
                                       built_.graph_configuration, translator),
                   " failed to make GraphRunner for " << built_.graph->GetInstanceName());
  MutexLock lock(inspection_mutex_);
  built_.graph_runner = std::move(runner);
  return OkStatus();
}

void SessionGraph::ReportBuiltGraph() {
  analyzer_camera_mode_ = built_.performance_analyzer->GetSceneMode();
  const std::string mode_text = StrCat("CameraMode: ", analyzer_camera_mode_);
  PerfTrace trace(0, mode_text);
  LOG(INFO) << mode_text;
  SetTraceCounter("camera_mode_enum", analyzer_camera_mode_);

  const auto telemetry = FindController<SessionTelemetryController>();
  if (telemetry == nullptr) return;
  EndTelemetry();
  const std::set<CameraId>& cameras = built_.graph_configuration->camera_ids();
  telemetry_id_ = built_.performance_analyzer->GetSessionRandomId();
  telemetry->LogSessionInfo({
      .hal_id = telemetry_id_,
      .camera_mode = static_cast<uint32_t>(built_.session_camera_mode),
      .session_id = built_.performance_analyzer->GetSessionId(),
      .framework_camera_id =
          (cameras.empty() ? session_.GetCameraId() : *cameras.begin()).GetVorivuCameraHalIdDeprecated(),
  });
}

bool SessionGraph::TakeOverCached() {
  MutexLock graph_lock(graph_mutex_);
  const StatusOr<ThreadPool*> thread_pool = session_.GetThreadPool();
  CHECK(thread_pool.ok()) << thread_pool.status();
  controllers_.graph_cache->RebindCachedGraph(*cache_key_, {.session_context = &session_,
                                                            .gralloc_proxy = gralloc_proxy_,
                                                            .buffer_provider = buffer_provider_,
                                                            .log_id = log_id_,
                                                            .thread_pool = *thread_pool});
  const std::shared_ptr<GraphCachedData> cached = controllers_.graph_cache->FindCachedGraph(*cache_key_);
  if (cached == nullptr) return false;

  is_borrowed_ = true;
  {
    MutexLock lock(inspection_mutex_);
    built_ = *cached;
  }
  if (!CreateAllocationTracker().ok()) LOG(WARNING) << "Failed to recreate AllocationTracker.";
  built_.performance_analyzer->SetAllocationTracker(allocation_tracker_);
  return true;
}

Status SessionGraph::Start() {
  PerfTrace trace(0, "Camera Device Session: StartProcessingGraph");
  MutexLock lock(graph_mutex_);
  if (built_.graph == nullptr) return FailedPreconditionError("graph not initialized");
  if (built_.graph_runner == nullptr)
    return FailedPreconditionError("StartProcessingGraph: graph_runner is not initialized");
  if (is_closing_) return CancelledError("The session is closing");

  const std::string name = built_.graph->GetInstanceName();
  LOG(INFO) << "Attempting to start graph:" << name;
  // Its nodes vote for cameras as they start, which a refresh after that would forget.
  built_.graph->RefreshCameraModels();
  RETURN_IF_ERROR(built_.graph_runner->StartGraph()) << "Failed to start graph :" << name;
  LOG(INFO) << "Successfully started graph:" << name;

  MallocTracker::GetInstance().Start();
  if (auto page_release = FindController<PageReleaseController>(); page_release && !page_release_pause_) {
    page_release_pause_ = std::make_unique<PageReleaseController::PauseHandle>(std::move(page_release));
  }
  return OkStatus();
}

void SessionGraph::AwaitNodeStarts() {
  MutexLock lock(graph_mutex_);
  if (built_.graph != nullptr) built_.graph->AwaitNodeStarts();
}

Status SessionGraph::Stop(bool flush) {
  PerfTrace trace(0, "Camera Device Session: StopProcessingGraph");
  // Without a flush the graph starts again at once, for another camera to join, and needs its hints all the more.
  if (flush) {
    UnsetPowerModes();
    AnnounceFlush();
  }
  MutexLock lock(graph_mutex_);
  if (!flush && is_closing_) return CancelledError("The session is closing");
  page_release_pause_.reset();
  RETURN_IF_ERROR(MallocTracker::GetInstance().Stop([this](const MallocTracker::SizeTable& sizes) {
    absl::flat_hash_set<uint64_t> packed;
    for (const auto& [size, count] : sizes) packed.insert(uint64_t{count} << 32 | static_cast<uint32_t>(size));
    if (built_.performance_analyzer != nullptr) built_.performance_analyzer->AddHashSet(std::move(packed));
  }));
  const Status stopped = StopGraphLocked(flush);
  if (flush && built_.performance_analyzer != nullptr) built_.performance_analyzer->SetFlushing(false);
  // Frame numbers begin again with the next start, and the nodes have sent off what was counted.
  if (!flush && built_.graph_runner != nullptr) RestartAnalysis();
  return stopped;
}

void SessionGraph::UnsetPowerModes() {
  if (controllers_.power_hal && controllers_.power_hal->GetActiveSessions() <= 1) {
    controllers_.power_hal->UnsetPowerStreamingMode();
  }
}

void SessionGraph::EndTelemetry() {
  const auto telemetry = FindController<SessionTelemetryController>();
  if (telemetry != nullptr && telemetry_id_) telemetry->EndSession(*telemetry_id_);
  telemetry_id_.reset();
}

Status SessionGraph::StopGraphLocked(bool flush) {
  if (built_.graph_runner == nullptr) {
    const bool had_graph = built_.graph != nullptr;
    ReleaseLocked();
    return FailedPreconditionError(had_graph ? "StopProcessingGraph: graph_runner is not initialized"
                                             : "graph not initialized");
  }
  if (const auto tasks = FindController<ExternalTaskController>()) tasks->SetTaskInterceptor(nullptr);

  LOG(INFO) << "Attempting to stop graph:" << built_.graph->GetInstanceName();
  is_closing_ = flush;
  // It rests already when another camera that joins was about to start it again.
  if (!flush || built_.graph_runner->IsRunning()) {
    RETURN_IF_ERROR(built_.graph_runner->StopGraph(flush)) << "graph_runner_->StopGraph(" << flush << ") failed";
  }
  LOG(INFO) << "Successfully stopped graph:" << built_.graph->GetInstanceName();
  if (const auto face_auth = FindController<FaceAuthenticationController>()) face_auth->ReleasePreAllocatedBuffers();
  return OkStatus();
}

Status SessionGraph::Destroy() {
  MutexLock lock(graph_mutex_);
  const std::string name = built_.graph != nullptr ? built_.graph->GetInstanceName() : "none";
  LOG(INFO) << "Attempting to destroy graph:" << name;
  EndTelemetry();
  if (built_.graph_runner != nullptr && built_.graph_runner->IsRunning()) {
    RETURN_IF_ERROR(StopGraphLocked(/*flush=*/true)) << "Error stopping graph when trying to destroy graph";
  }
  {
    MutexLock flush_lock(framework_flush_mutex_);
    if (!framework_flush_.valid() && built_.allocators.framework != nullptr) built_.allocators.framework->Flush();
  }
  if (cache_key_ && built_.graph != nullptr && IsCacheable(CameraMode{built_.session_camera_mode})) Cache();
  ReleaseLocked();
  LOG(INFO) << "Successfully destroyed graph:" << name;
  return OkStatus();
}

std::shared_ptr<CameraPerformanceAnalyzer> SessionGraph::AttachNewAnalyzer() {
  std::shared_ptr<CameraPerformanceAnalyzer> analyzer =
      CameraPerformanceAnalyzer::Create(*built_.graph, *built_.graph_configuration, log_id_);
  analyzer->SetCameraMode(built_.session_camera_mode);
  MutexLock lock(inspection_mutex_);
  built_.graph_runner->SetPerformanceAnalyzer(analyzer.get());
  AttachPerformanceAnalyzer(*built_.graph, analyzer.get());
  return analyzer;
}

void SessionGraph::RestartAnalysis() {
  std::shared_ptr<CameraPerformanceAnalyzer> analyzer = AttachNewAnalyzer();
  analyzer->SetAllocationTracker(allocation_tracker_);
  {
    MutexLock lock(inspection_mutex_);
    built_.performance_analyzer.swap(analyzer);
  }
  DumpAndDestroyAnalyzer(std::move(analyzer));
  ReportBuiltGraph();
}

void SessionGraph::Cache() {
  // The analyzer of this session is about to write its report and go.
  std::shared_ptr<CameraPerformanceAnalyzer> analyzer = AttachNewAnalyzer();
  built_.allocators.graph->LogOutstandingAllocations();

  GraphCachedData cached = built_;
  cached.performance_analyzer = std::move(analyzer);
  controllers_.graph_cache->CacheGraph(*cache_key_, std::move(cached));
  controllers_.graph_cache->TrimCachedGraphs(session_.GetCameraId());
  is_borrowed_ = false;
}

void SessionGraph::Release() {
  UnsetPowerModes();  // the configuration switched them on, also when no graph has come of it
  MutexLock lock(graph_mutex_);
  if (built_.graph_runner != nullptr) {
    EndTelemetry();
    // A runner runs also when its graph has failed to start.
    const Status stopped = built_.graph_runner->IsRunning() ? StopGraphLocked(/*flush=*/true) : OkStatus();
    if (!stopped.ok()) LOG(ERROR) << stopped;
  }
  ReleaseLocked();
}

void SessionGraph::ReleaseLocked() {
  // A graph that is not handed back would stay in the cache with pointers to this session.
  if (std::exchange(is_borrowed_, false)) controllers_.graph_cache->EraseCachedGraph(*cache_key_);
  SetAllocationTracker(nullptr);
  page_release_pause_.reset();
  is_closing_ = false;

  MutexLock lock(inspection_mutex_);
  std::shared_ptr<GraphRunner> runner = std::move(built_.graph_runner);
  std::shared_ptr<ProcessingGraph> graph = std::move(built_.graph);
  std::shared_ptr<CameraPerformanceAnalyzer> analyzer = std::move(built_.performance_analyzer);
  lock.unlock();
  runner.reset();
  graph.reset();  // its nodes may ask for the rest until they are gone

  lock.lock();
  // The allocators stay: the framework still frees its buffers.
  GraphCachedData rest = std::exchange(built_, {.allocators = built_.allocators});
  lock.unlock();
  rest = {};  // its profilers write their reports now
  if (std::exchange(analyzer_camera_mode_, 0) != 0) SetTraceCounter("camera_mode_enum", 0);
  DumpAndDestroyAnalyzer(std::move(analyzer));
}

void SessionGraph::NotifyPerformanceAnalyzer(uint32_t frame_number) {
  MutexLock lock(inspection_mutex_);
  if (built_.performance_analyzer != nullptr) built_.performance_analyzer->SetDropExemptRequestBase(frame_number);
}

void SessionGraph::Dump(int fd) const {
  // Through a string, so that a slow reader holds nobody up.
  std::ostringstream report;
  {
    MutexLock lock(inspection_mutex_);
    if (built_.graph == nullptr) {
      LOG(INFO) << "Unable to DumpState as graph does not exist";
      return;
    }
    if (built_.graph_runner != nullptr && built_.graph_runner->IsRunning()) {
      report << "*Graph state report generated while graph runner is running, so report may have some incoherencies.\n";
    }
    rezaz::DumpGraphState(report, built_.graph_runner.get(), /*for_dumpsys=*/true, {"unknown", "unknown", "unknown"});
  }
  device_context_.DumpState(report);
  FdOutputStream(fd, /*keep_open=*/true) << report.view();
}

void SessionGraph::RemoveFrameworkBuffer(int32_t fd) {
  std::shared_ptr<FrameworkAllocator> allocator;
  {
    MutexLock lock(inspection_mutex_);
    allocator = built_.allocators.framework;
  }
  // The framework names every buffer that it frees, also those that no request used or that a flush has let go.
  if (allocator != nullptr && allocator->IsCached(fd)) allocator->RemoveBuffer({&fd, 1});
}

void SessionGraph::Flush() {
  PerfTrace trace(kFlushTraceLevel, "CameraDeviceSessionManagerBase::Flush");
  AnnounceFlush();
  MutexLock lock(graph_mutex_);
  if (built_.graph == nullptr) {
    LOG(WARNING) << "Flush skipped as graph is uninitialized";
    return;
  }
  built_.performance_analyzer->SetFlushing(true);
  if (controllers_.power_hal) controllers_.power_hal->SetBoost(BoostMode::kLaunch, kFlushBoost);
  LOG(INFO) << "Attempting to flush graph:" << built_.graph->GetInstanceName();

  FlushRunnerUnderWatchdog();
  for (const CameraId& camera : built_.graph_configuration->camera_ids()) WaitForFlushedRequests(camera);
  {
    MutexLock flush_lock(framework_flush_mutex_);
    if (!framework_flush_.valid()) {
      framework_flush_ =
          std::async(std::launch::async, [allocator = built_.allocators.framework] { allocator->Flush(); });
    }
  }
  LOG(INFO) << "Finished flushing graph:" << built_.graph->GetInstanceName();
  built_.performance_analyzer->SetFlushing(false);
}

// The graph may be stopping for another camera to join, under the same mutex and for as long as its frames expose. What
// is dropped then is no fault to report.
void SessionGraph::AnnounceFlush() {
  MutexLock lock(inspection_mutex_);
  if (built_.performance_analyzer != nullptr) built_.performance_analyzer->SetFlushing(true);
  if (built_.graph_runner != nullptr) built_.graph_runner->AnnounceFlush();
}

void SessionGraph::FlushRunnerUnderWatchdog() {
  std::promise<void> done;
  const std::jthread watchdog(SelfDestruct, done.get_future(), built_.graph_runner.get());
  built_.graph_runner->Flush(FlushIntent::kFlushCurrent);
  done.set_value();
}

void SessionGraph::WaitForFlushedRequests(const CameraId& camera_id) {
  FrameworkEntryPoint& entry_point = *built_.graph->GetRequestInjector();
  if (const Status status = entry_point.WaitFlushedRequestsDone(camera_id); !status.ok()) {
    LogFlushFailure(camera_id, status, "generic subgraph");
  }
  const StatusOr<const CameraCharacteristics*> record = controllers_.model_data->GetCameraCharacteristics(camera_id);
  if (!record.ok() || !SupportsReprocessing(**record)) return;
  if (const Status status = entry_point.WaitFlushedReprocessingRequestsDone(camera_id); !status.ok()) {
    LogFlushFailure(camera_id, status, "reprocessing subgraph");
  }
}

void SessionGraph::LogFlushFailure(const CameraId& camera_id, const Status& status, std::string_view subgraph) {
  LOG(ERROR) << "WaitFlushedRequestsDone() for " << CameraIdToString(camera_id) << " from " << subgraph << " failed; "
             << status;
  built_.graph_runner->GenerateGraphStateReport(
      StrCat("CameraDeviceSessionManagerBase::Flush pending request failed\n - Graph Configuration: ",
             built_.graph_configuration->DebugStr(), "\n", status.ToString()),
      /*from_crash=*/false);
}

void SessionGraph::AwaitFrameworkFlush() {
  MutexLock lock(framework_flush_mutex_);
  if (framework_flush_.valid()) framework_flush_.get();
}

}  // namespace rezaz
