// When the full analyzer writes a report, and how it puts one together.
#include <map>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"
#include "rezaz/utils/profiling/full/drop_summary.h"
#include "rezaz/utils/profiling/full/frame_report.h"
#include "rezaz/utils/profiling/full/graph_runner_stats.h"
#include "rezaz/utils/profiling/full/report_files.h"
#include "rezaz/utils/profiling/full/session_report.h"

namespace rezaz {
namespace {

constexpr uint32_t kWatchdogReason = 0;
constexpr std::string_view kPrefixOfReason[] = {"watchdog", "fatal-error"};

CameraPerformanceData& GetOrAddCamera(uint32_t camera, CameraPerformanceDataFile& report) {
  for (CameraPerformanceData& data : *report.mutable_cameras()) {
    if (data.camera_id() == camera) return data;
  }
  CameraPerformanceData& data = *report.add_cameras();
  data.set_camera_id(camera);
  return data;
}

}  // namespace

void CameraPerformanceAnalyzerImpl::SetGraphRepresentation(
    const std::vector<GraphRepresentation_Node>& nodes,
    const std::vector<GraphRepresentation_Connection>& connections) {
  MutexLock lock(report_mutex_);
  graph_->mutable_nodes()->Add(nodes.begin(), nodes.end());
  graph_->mutable_connections()->Add(connections.begin(), connections.end());
}

std::shared_ptr<AllocationTracker> CameraPerformanceAnalyzerImpl::GetAllocationTracker() const {
  MutexLock lock(report_mutex_);
  return allocation_tracker_;
}

void CameraPerformanceAnalyzerImpl::SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) {
  MutexLock lock(report_mutex_);
  allocation_tracker_ = std::move(tracker);
}

CameraPerformanceDataFile CameraPerformanceAnalyzerImpl::ConvertToProto() {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::ConvertToProto");
  MutexLock lock(report_mutex_);
  CameraPerformanceDataFile report;
  AddCamerasToReport(report);
  for (const NodeGroupStats& stats : node_groups_.GetStats()) {
    FillNodeGroupReport(stats, *GetOrAddCamera(stats.key.camera_id(), report).mutable_session()->add_nodes());
  }
  node_lifetimes_.AddToReport(report);
  queue_statistics_.AddToReport(report);
  session_events_.AddToReport(report);

  *report.mutable_graph() = *graph_;
  report.mutable_graph()->set_scene_mode(lite_.GetSceneMode());
  if (allocation_tracker_ != nullptr) AddAllocationsToReport(*allocation_tracker_, report);
  if (memory_metrics_ != nullptr) AddMemoryMetricsToReport(*memory_metrics_, report);
  report.mutable_cpa_metadata()->set_wall_minus_boot_time(GetCurrentTimeNanos() - GetCurrentBootTimeNanos());

  const CameraPerformanceAnalyzerLite::SessionWindows windows = lite_.GetSessionWindows();
  report.mutable_session()->set_warm_up_frames(windows.warm_up_frames);
  report.mutable_session()->set_rolling_frames(windows.rolling_frames);
  report.mutable_session()->set_warm_up_drops(windows.warm_up_drops);
  report.mutable_session()->set_rolling_drops(windows.rolling_drops);
  return report;
}

void CameraPerformanceAnalyzerImpl::AddCamerasToReport(CameraPerformanceDataFile& report) {
  const PortKeyTable ports(*graph_);
  FrameReportWriter frame_writer(ports, report);
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
    CameraPerformanceData& out = GetOrAddCamera(camera->id(), report);
    SessionPerformanceData& session = *out.mutable_session();
    camera->PersistLocklessQueues();
    camera->WithFramesAndData([&](FrameHistory& frames, PerCameraData& data) {
      for (const FrameRecord& frame : frames.final_ring())
        frame_writer.Fill(frame, data.isp_entities, *out.add_frames());
      FillSessionReport(data, ports, session);
    });

    const FrameCounters counters = lite_.GetCounters(camera->id()).value_or(FrameCounters());
    session.set_start_window_frames(counters.start_window_frames);
    session.set_tail_window_frames(counters.tail_window_frames);
    session.set_start_window_drops(counters.start_window_drops);
    session.set_tail_window_drops(counters.tail_window_drops);
    session.set_watchdog_fired(watchdog_fired_);
  }
}

void CameraPerformanceAnalyzerImpl::DumpGraphRunnerStats(std::ostream& out) {
  WriteGraphRunnerStats(node_groups_.GetStats(), out);
}

void CameraPerformanceAnalyzerImpl::DumpUnsignaledFrames(uint32_t reason) {
  if (reason == kWatchdogReason) watchdog_fired_ = true;
  LOG(ERROR) << "============= Begin dumping unsignaled frames =============";
  LogUnsignaledFrames();
  LOG(ERROR) << "============= Done dumping unsignaled frames ==============";
  if (options_.user_build) return;

  WriteProtoToDisk(reason < std::size(kPrefixOfReason) ? kPrefixOfReason[reason] : "");
  if (const Status status = WriteMulticamProtoToDisk(); !status.ok()) {
    LOG(ERROR) << "[CPA] Not able to write Multicam CPA to disk: " << status;
  }
}

void CameraPerformanceAnalyzerImpl::LogUnsignaledFrames() {
  MutexLock lock(report_mutex_);
  const PortKeyTable ports(*graph_);
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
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

void CameraPerformanceAnalyzerImpl::DumpAndReset() {
  stopped_ = true;
  LOG(INFO) << "[CPA] Dump and reset";
  std::map<uint32_t, ScopeDropStatistics> drops;
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
    drops[camera->id()] = camera->WithData([](PerCameraData& data) { return data.drops.segments().Sum(); });
  }
  const bool high_drop_rate = LogDropSummaries(drops);

  const bool write_to_disk =
      properties_.GetAs<bool>("vendor.camera.debug.camera_performance_analyzer.write_to_disk").value_or(false);
  if (write_to_disk) {
    LOG(INFO) << "[CPA] Saving output due to session end";
    WriteProtoToDisk("session-ended");
  } else if (high_drop_rate && !options_.user_build) {
    LOG(WARNING) << "[CPA] Saving output due to high drop rate";
    WriteProtoToDisk("high-drop-rate");
  }
  if (write_to_disk || !options_.user_build) {
    const Status status = WriteMulticamProtoToDisk();
    if (!status.ok()) LOG(ERROR) << "[CPA] Not able to write multicam proto to disk: " << status;
  }

  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) camera->Reset();
  session_events_.Reset();
  lite_.DumpAndReset();
  watchdog_fired_ = false;
  LogReportSuffix();
  LOG(INFO) << "[CPA] Dump and reset completed";
  stopped_ = false;
}

std::string CameraPerformanceAnalyzerImpl::GetReportSuffix() const {
  return FormatSessionSuffix(options_.session_suffix ? GetSessionRandomId() : reinterpret_cast<uintptr_t>(this));
}

void CameraPerformanceAnalyzerImpl::LogReportSuffix() const {
  if (!options_.session_suffix) return;
  LOG(INFO) << "[CPA] CameraPerformanceAnalyzer will write CPA file with suffix=" << GetReportSuffix();
}

void CameraPerformanceAnalyzerImpl::WriteProtoToDisk(std::string_view prefix) {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::WriteProtoToDisk");
  if (const StatusOr<std::string> path = WriteReportFile(prefix, GetReportSuffix(), ConvertToProto()); path.ok()) {
    LOG(INFO) << "[CPA] Successfully wrote CPA file to: " << *path;
  } else {
    LOG(ERROR) << "[CPA] Not able to write proto to disk: " << path.status();
  }
}

Status CameraPerformanceAnalyzerImpl::WriteMulticamProtoToDisk() {
  const PerfTrace trace(5, "CameraPerformanceAnalyzerImpl::WriteMulticamProtoToDisk");
  CameraPerformanceDataFile report;
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) camera->multicam().AddToReport(report);
  if (report.multicam().empty()) return OkStatus();
  ASSIGN_OR_RETURN(const std::string path, WriteReportFile(kMulticamReportPrefix, GetReportSuffix(), report));
  LOG(INFO) << "[CPA] Successfully wrote Multicam data CPA file to: " << path;
  return OkStatus();
}

}  // namespace rezaz
