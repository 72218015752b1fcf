#include "rezaz/utils/profiling/full/session_report.h"

#include <cstdint>

#include "rezaz/api/image/hal_pixel_format.h"
#include "rezaz/api/memory/allocation_tracker.h"
#include "rezaz/api/memory/memory_metrics_tracker.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

constexpr double kMillisecondsPerNanosecond = 1e-6;

// Each kind names the flags from its own value up to that of the next.
constexpr struct {
  int64_t lowest_flags;
  const char* name;
} kAllocationKinds[] = {
    {INT32_MIN, "Uncached"},
    {kAllocDefault, "Default"},
    {kAllocUncached, "Uncached"},
    {kAllocSlcReservation, "SlcReservation"},
    {kAllocSlcReservation + 1, "Secure"},
    {kAllocHeap, "Heap"},
    {kAllocHeap + 1, "IpcSharable"},
    {kAllocFramework, "Framework"},
    {kAllocFramework + 1, "JpegInput"},
    {kAllocGpuAccess, "GpuAccess"},
    {kAllocGpuAccess + 1, "JpegInput"},
};

const char* AllocationKindName(int32_t flags) {
  const char* name = nullptr;
  for (const auto& kind : kAllocationKinds) {
    if (flags >= kind.lowest_flags) name = kind.name;
  }
  return name;
}

// The distributions stay empty without samples.
void FillDistribution(const MomentStats<int64_t>& series, double scale, FloatDistribution& out) {
  if (series.count() == 0) return;
  out.set_count(series.count());
  out.set_mean(series.mean() * scale);
  out.set_standard_deviation(series.StandardDeviation() * scale);
  out.set_minimum(series.minimum() * scale);
  out.set_maximum(series.maximum() * scale);
  out.set_skewness(series.Skewness());
  out.set_kurtosis(series.Kurtosis());
}

void FillMilliseconds(const MomentStats<int64_t>& series, FloatDistribution* out) {
  FillDistribution(series, kMillisecondsPerNanosecond, *out);
}

void FillCounts(const CountStats& series, FloatDistribution* out) {
  if (series.count() == 0) return;
  out->set_mean(series.mean());
  out->set_minimum(series.minimum());
  out->set_maximum(series.maximum());
}

void FillInterval(const FrameSegment& segment, SessionPerformanceData::IntervalPerformanceData& out) {
  DropStatistics statistics;
  statistics.Add(segment);
  out.set_first_frame(segment.first_frame);
  out.set_last_frame(segment.last_frame);
  out.set_first_shutter_time(segment.first_shutter_time);
  out.set_last_shutter_time(segment.last_shutter_time);
  out.set_frame_rate(statistics.FrameRate());
  out.set_drop_rate(statistics.DropRateWithSensorDrops());
  out.set_video_recording(segment.video_recording);
  out.set_duration(statistics.duration_ns);
  out.set_first_request_id(segment.first_request_id);
  out.set_last_request_id(segment.last_request_id);
  out.set_is_leader(segment.is_leader);
  out.set_is_follower(segment.is_follower);
  out.set_counted_sensor_drops(segment.counted_sensor_drops);
  out.set_raw_sensor_drops(segment.raw_sensor_drops);
  out.set_dropped_frames(segment.dropped_frames);
}

void FillScope(const DropStatistics& scope, SessionPerformanceData::ScopeAggregates* out) {
  out->set_sensor_frames(scope.sensor_frames());
  out->set_frame_rate(scope.FrameRate());
  out->set_drop_rate_with_sensor_drops(scope.DropRateWithSensorDrops());
  out->set_drop_rate_without_sensor_drops(scope.DropRateWithoutSensorDrops());
  out->set_sensor_skip_rate(scope.SensorSkipRate());
  out->set_counted_sensor_drops(scope.counted_sensor_drops);
  out->set_dropped_frames(scope.dropped_frames);
}

}  // namespace

void FillSessionReport(const PerCameraData& data, const PortKeyTable& ports, SessionPerformanceData& out) {
  for (const FrameSegment& segment : data.drops.segments().list()) FillInterval(segment, *out.add_intervals());
  const ScopeDropStatistics scopes = data.drops.segments().Sum();
  FillScope(scopes.entire_session, out.mutable_entire_session());
  FillScope(scopes.video_recording, out.mutable_video_recording());
  FillScope(scopes.preview_only, out.mutable_preview_only());
  out.mutable_entire_session()->set_raw_sensor_drops(scopes.entire_session.raw_sensor_drops);

  FillMilliseconds(data.response_latency, out.mutable_response_latency());
  FillMilliseconds(data.accepted_to_response_latency, out.mutable_accepted_to_response_latency());
  FillMilliseconds(data.request_to_preview_latency, out.mutable_request_to_preview_latency());
  FillMilliseconds(data.shutter_to_preview_latency, out.mutable_shutter_to_preview_latency());
  out.set_sensor_duration_median_ms(data.sensor_durations.MedianMs());
  out.mutable_metadata_sizes()->set_settings(data.settings_size.mean());
  out.mutable_metadata_sizes()->set_early_metadata(data.early_metadata_size.mean());
  out.mutable_metadata_sizes()->set_final_metadata(data.final_metadata_size.mean());

  for (const auto& [state, time] : data.sensor_stream_events) {
    SessionPerformanceData::SensorEvent& event = *out.add_sensor_events();
    event.set_state(state);
    event.set_time(time);
  }
  for (const auto& [port_id, slack] : data.input_port_slack) {
    const PortKey port = ports.LookupPortKey(port_id, /*output=*/false);
    SessionPerformanceData::PortSlackData& port_slack = *out.add_port_slacks();
    port_slack.set_node_name(port.node_name);
    port_slack.set_port_name(port.port_name);
    FillDistribution(slack, /*scale=*/1, *port_slack.mutable_slack());
  }
}

void FillNodeGroupReport(const NodeGroupStats& stats, AggregateNodePerformanceData& out) {
  out.set_node_name(stats.key.node_name());
  out.set_input_group(stats.key.group_name());
  FillMilliseconds(stats.user_cpu_time, out.mutable_user_cpu_time());
  FillMilliseconds(stats.system_cpu_time, out.mutable_system_cpu_time());
  FillMilliseconds(stats.processing_duration, out.mutable_processing_duration());
  FillCounts(stats.waits_per_call, out.mutable_waits_per_call());
  if (stats.serializations_per_call.maximum() > 0) {
    FillCounts(stats.serializations_per_call, out.mutable_serializations_per_call());
    FillMilliseconds(stats.serialization_delay, out.mutable_serialization_delay());
  }
  FillMilliseconds(stats.queue_latency, out.mutable_queue_latency());
  if (stats.start_after_acceptance.count() > 0) {
    FillMilliseconds(stats.start_after_acceptance, out.mutable_start_after_acceptance());
  }
  for (const auto& [name, count] : stats.name_counts) (*out.mutable_name_counts())[name] = count;
}

void AddAllocationsToReport(AllocationTracker& tracker, CameraPerformanceDataFile& report) {
  for (const AllocationTracker::LogEntry& entry : tracker.FetchLogs()) {
    AllocationTrackerLogData& out = *report.add_allocation_logs();
    out.set_event_type(EnumToValue(entry.event));
    out.set_time(entry.time_ns);
    out.set_allocator(entry.allocator);
    out.set_allocator_class(entry.allocator_class);
    out.set_allocation_kind(AllocationKindName(entry.flags));
    out.set_buffer(entry.buffer);
    out.set_size_bytes(entry.size);
    out.set_width(entry.width);
    out.set_height(entry.height);
    out.set_pixel_format(FormatToString(entry.format));
    out.set_caller(entry.caller);
  }
}

void AddMemoryMetricsToReport(MemoryMetricsTracker& tracker, CameraPerformanceDataFile& report) {
  for (const MemoryMetricsTracker::LogEntry& entry : tracker.FetchMemoryMetricLogs()) {
    MemoryMetricsData& out = *report.add_memory_metrics();
    out.set_rss_kb(entry.rss_kb);
    out.set_pss_kb(entry.pss_kb);
    out.set_private_dirty_kb(entry.private_dirty_kb);
    out.set_shared_kb(entry.shared_kb);
    out.set_swap_kb(entry.swap_kb);
    out.set_peak_rss_kb(entry.peak_rss_kb);
    out.set_time(entry.time_ns);
  }
}

}  // namespace rezaz
