#include "rezaz/utils/profiling/full/session_reporter.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/frame/time_domain.h"
#include "rezaz/utils/profiling/full/frame_report.h"
#include "rezaz/utils/profiling/full/graph_description.h"
#include "rezaz/utils/profiling/full/report_files.h"
#include "rezaz/utils/profiling/full/session_report.h"

namespace rezaz {
namespace {

CameraPerformanceData& GetOrAddCamera(uint32_t camera, CameraPerformanceDataFile& report) {
  for (CameraPerformanceData& data : *report.mutable_cameras()) {
    if (data.camera_id() == camera) return data;
  }
  CameraPerformanceData& data = *report.add_cameras();
  data.set_camera_id(camera);
  return data;
}

}  // namespace

SessionReporter::SessionReporter(const ProcessingGraph& graph, const AnalyzerOptions& options, const Sources& sources)
    : sources_(sources),
      has_random_suffix_(options.session_suffix),
      memory_metrics_(options.memory_metrics ? MemoryMetricsTracker::Make() : nullptr),
      graph_(std::make_unique<GraphRepresentation>(DescribeGraph(graph))) {}

SessionReporter::~SessionReporter() = default;

void SessionReporter::AddToGraph(const std::vector<GraphRepresentation_Node>& nodes,
                                 const std::vector<GraphRepresentation_Connection>& connections) {
  MutexLock lock(mutex_);
  graph_->mutable_nodes()->Add(nodes.begin(), nodes.end());
  graph_->mutable_connections()->Add(connections.begin(), connections.end());
}

std::shared_ptr<AllocationTracker> SessionReporter::GetAllocationTracker() const {
  MutexLock lock(mutex_);
  return allocation_tracker_;
}

void SessionReporter::SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) {
  MutexLock lock(mutex_);
  allocation_tracker_ = std::move(tracker);
}

CameraPerformanceDataFile SessionReporter::ConvertToProto() {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::ConvertToProto");
  MutexLock lock(mutex_);
  CameraPerformanceDataFile report;
  AddCameras(report);
  for (const NodeGroupStats& stats : sources_.node_groups.GetStats()) {
    const uint32_t camera = TimeDomain::CameraOf(stats.key.camera_id());
    if (camera == UINT32_MAX) continue;  // of no camera, such as external tasks
    FillNodeGroupReport(stats, *GetOrAddCamera(camera, report).mutable_session()->add_nodes());
  }
  sources_.node_lifetimes.AddToReport(report);
  sources_.queue_statistics.AddToReport(report);
  sources_.session_events.AddToReport(report);

  *report.mutable_graph() = *graph_;
  report.mutable_graph()->set_scene_mode(sources_.lite.GetSceneMode());
  if (allocation_tracker_ != nullptr) AddAllocationsToReport(*allocation_tracker_, report);
  if (memory_metrics_ != nullptr) AddMemoryMetricsToReport(*memory_metrics_, report);
  report.mutable_cpa_metadata()->set_wall_minus_boot_time(GetCurrentTimeNanos() - GetCurrentBootTimeNanos());

  const CameraPerformanceAnalyzerLite::SessionWindows windows = sources_.lite.GetSessionWindows();
  report.mutable_session()->set_warm_up_frames(windows.warm_up_frames);
  report.mutable_session()->set_rolling_frames(windows.rolling_frames);
  report.mutable_session()->set_warm_up_drops(windows.warm_up_drops);
  report.mutable_session()->set_rolling_drops(windows.rolling_drops);
  return report;
}

void SessionReporter::AddCameras(CameraPerformanceDataFile& report) {
  const PortKeyTable ports(*graph_);
  FrameReportWriter frame_writer(ports, report);
  for (const std::unique_ptr<CameraRecorder>& camera : sources_.cameras) {
    CameraPerformanceData& out = GetOrAddCamera(camera->id(), report);
    SessionPerformanceData& session = *out.mutable_session();
    camera->PersistLocklessQueues();
    camera->WithFramesAndData([&](FrameHistory& frames, PerCameraData& data) {
      for (const FrameRecord& frame : frames.final_ring())
        frame_writer.Fill(frame, data.isp_entities, *out.add_frames());
      FillSessionReport(data, ports, session);
    });

    const FrameCounters counters = sources_.lite.GetCounters(camera->id()).value_or(FrameCounters());
    session.set_start_window_frames(counters.start_window_frames);
    session.set_tail_window_frames(counters.tail_window_frames);
    session.set_start_window_drops(counters.start_window_drops);
    session.set_tail_window_drops(counters.tail_window_drops);
    session.set_watchdog_fired(watchdog_fired_);
  }
}

void SessionReporter::LogUnsignaledFrames() {
  MutexLock lock(mutex_);
  const PortKeyTable ports(*graph_);
  for (const std::unique_ptr<CameraRecorder>& camera : sources_.cameras) {
    camera->PersistLocklessQueues();
    camera->WithFramesAndData([&](FrameHistory& frames, PerCameraData&) {
      frames.RetainFramesAround(frames.last_frame_number());
      for (const FrameRecord& frame : frames.final_ring()) {
        for (const FramePortEntry& entry : ports.BuildFramePortTable(frame)) {
          if (entry.dropped || entry.completion_time != 0) continue;
          LOG(ERROR) << ">>> Frame not signaled: " << entry.port.node_name << ":" << entry.port.port_name << " frame "
                     << frame.frame_number;
        }
      }
    });
  }
}

std::string SessionReporter::GetSuffix() const {
  return FormatSessionSuffix(has_random_suffix_ ? sources_.lite.GetSessionRandomId()
                                                : reinterpret_cast<uintptr_t>(this));
}

void SessionReporter::LogSuffix() const {
  if (!has_random_suffix_) return;
  LOG(INFO) << "[CPA] CameraPerformanceAnalyzer will write CPA file with suffix=" << GetSuffix();
}

void SessionReporter::WriteProtoToDisk(std::string_view prefix) {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::WriteProtoToDisk");
  if (const StatusOr<std::string> path = WriteReportFile(prefix, GetSuffix(), ConvertToProto()); path.ok()) {
    LOG(INFO) << "[CPA] Successfully wrote CPA file to: " << *path;
  } else {
    LOG(ERROR) << "[CPA] Not able to write proto to disk: " << path.status();
  }
}

Status SessionReporter::WriteMulticamProtoToDisk() {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::WriteMulticamProtoToDisk");
  CameraPerformanceDataFile report;
  for (const std::unique_ptr<CameraRecorder>& camera : sources_.cameras) camera->multicam().AddToReport(report);
  if (report.multicam().empty()) return OkStatus();
  ASSIGN_OR_RETURN(const std::string path, WriteReportFile(kMulticamReportPrefix, GetSuffix(), report));
  LOG(INFO) << "[CPA] Successfully wrote Multicam data CPA file to: " << path;
  return OkStatus();
}

}  // namespace rezaz
