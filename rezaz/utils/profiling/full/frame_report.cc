#include "rezaz/utils/profiling/full/frame_report.h"

#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

constexpr uint8_t kNoCaptureIntent = 255;

constexpr const char* kSensorModeLabels[] = {
    "Unknown sensor mode",  "Preview / Snapshot",   "4k@30fps",           "1080p@30fps",
    "1080p@30~60fps",       "1080p@60fps",          "720p@30fps",         "Binning 1080p@90fps",
    "Binning 1080p@120fps", "Binning 1080p@240fps", "Binning full@30fps", "4k@60fps",
    "Binning 720p@30fps",   "Binning 1080p@60fps",  "full@30fps",         "full@30~60fps",
    "full@60fps",           "Binning 720p@240fps",
};

void FillTimeline(const FrameRecord& frame, FramePerformanceData& out) {
  out.set_frame_number(frame.frame_number);
  out.set_request_received_time(frame.request_received_time);
  out.set_request_accepted_time(frame.request_accepted_time);
  out.set_start_of_exposure_time(frame.start_of_exposure_time);
  out.set_end_of_exposure_time(frame.end_of_exposure_time);
  out.set_shutter_time(frame.shutter_time);
  out.set_sensor_duration(frame.sensor_duration);
  out.set_framework_response_time(frame.framework_response_time);
  out.set_preview_update_time(frame.preview_update_time);
  out.set_sensor_mode(kSensorModeLabels[frame.sensor_mode < std::size(kSensorModeLabels) ? frame.sensor_mode : 0]);
  out.set_dropped(frame.dropped);
  out.set_drop_reason(EnumToValue(frame.drop_reason));
  out.set_counted_sensor_drops(frame.counted_sensor_drops);
  for (const auto& [stage, cause] : frame.late_configurations) {
    FrontEndLateConfigInfo& late = *out.add_late_configurations();
    late.set_stage(stage);
    late.set_cause(cause);
  }
  out.mutable_metadata_sizes()->set_settings(frame.metadata_sizes.settings);
  out.mutable_metadata_sizes()->set_early_metadata(frame.metadata_sizes.early_metadata);
  out.mutable_metadata_sizes()->set_final_metadata(frame.metadata_sizes.final_metadata);
}

void FillRequest(const RequestAnalyzerRecord& request, FramePerformanceData& out) {
  out.set_request_id(request.framework_request_id);
  out.set_inflight_requests(request.inflight_requests);
  out.set_throttling_severity(request.throttling_severity);
  out.set_leader_camera(request.leader_camera);
  out.set_follower_camera(request.follower_camera);
  out.set_capture_intent(request.capture_intent.value_or(kNoCaptureIntent));
  out.set_output_stream_count(request.output_stream_count);
  out.set_zoom_ratio(request.zoom_ratio);
  if (const uint32_t reason = EnumToValue(request.accepted_reason);
      FramePerformanceData::AcceptedReason_IsValid(reason)) {
    out.set_accepted_reason(static_cast<FramePerformanceData::AcceptedReason>(reason));
  } else {
    LOG(ERROR) << "Unexpected value for AcceptedReason: " << reason;
  }
  for (const int32_t stream : request.returned_streams) out.add_stream_ids(stream);
  if (request.returned_image_request >= 0) out.set_returned_image_request(request.returned_image_request);
  if (request.shutter_frame >= 0) out.set_shutter_frame(request.shutter_frame);
}

void FillCall(const NodeTimingEntry& call, NodePerformanceData& out) {
  out.set_start_time(call.start_time);
  out.set_end_time(call.end_time);
  out.set_user_cpu_time(call.user_cpu_time);
  out.set_system_cpu_time(call.system_cpu_time);
  out.set_duration(call.end_time - call.start_time);
  out.set_serialization_delay(call.serialization_delay);
  out.set_queue_latency(call.queue_latency);
  out.set_cpu(call.cpu);
  out.set_ready_port(std::string(call.ready_port));
}

void FillEvent(const NodeEvent& event, NodePerformanceData& out) {
  switch (event.kind) {
    case NodeEvent::Kind::kEventTime: (*out.mutable_event_times())[event.name] = event.value; return;
    case NodeEvent::Kind::kCounter: (*out.mutable_counters())[event.name] = event.value; return;
    case NodeEvent::Kind::kDuration:
      (*out.mutable_durations())[event.name] = event.value;
      if (!event.start.has_value()) return;
      (*out.mutable_event_times())[event.name + "::begin"] = *event.start;
      (*out.mutable_event_times())[event.name + "::end"] = *event.start + event.value;
      return;
  }
}

void FillNodes(const FrameRecord& frame, FramePerformanceData& out) {
  absl::flat_hash_map<const NodeInputGroupKey*, NodePerformanceData*> nodes;
  const auto entry_of = [&](const NodeInputGroupKey* key) -> NodePerformanceData& {
    NodePerformanceData*& node = nodes[key];
    if (node == nullptr) {
      node = out.add_nodes();
      node->set_node_name(key->node_name());
      node->set_input_group(key->group_name());
      node->set_cpu(NodeTimingEntry().cpu);
    }
    return *node;
  };
  for (const NodeTimingEntry& call : frame.node_calls) FillCall(call, entry_of(call.key));
  for (const NodeEvent& event : frame.node_events) FillEvent(event, entry_of(event.key));

  for (const FrameRecord::SequencerSignal& signal : frame.sequencer_signals) {
    auto& fence = *out.add_sequencer_signals();
    fence.set_signalling_node(signal.signalling_group->node_name());
    fence.set_signalling_input_group(signal.signalling_group->group_name());
    fence.set_waiting_node(signal.waiting_group->node_name());
    fence.set_time(signal.time);
    fence.set_waiting_frame(signal.waiting_frame);
  }
}

void FillFocus(const FrameRecord& frame, FramePerformanceData& out) {
  if (const std::optional<LensMovementRecord>& movement = frame.lens_movement) {
    auto& focus = *out.mutable_af_actuator()->mutable_set_focus();
    focus.set_start_time(movement->start_time);
    focus.set_end_time(movement->end_time);
    focus.set_target_position(movement->target_position);
    if (movement->dac_code.has_value()) focus.set_dac_code(*movement->dac_code);
  }
  for (const ActuatorSample& sample : frame.actuator_samples) {
    auto& actuator = *out.mutable_af_actuator()->add_samples();
    actuator.set_time(sample.kernel_timestamp_ns);
    actuator.set_dac_code(sample.dac);
    actuator.set_position(sample.lens_position);
    actuator.set_position_valid(sample.is_position_valid);
  }
  for (const BufferedMotionSample& sample : frame.gyro_samples) {
    auto& gyro = *out.mutable_gyro()->add_samples();
    gyro.set_time(sample.timestamp_ns);
    gyro.set_x(sample.x);
    gyro.set_y(sample.y);
    gyro.set_z(sample.z);
  }
}

void FillOis(const FrameRecord& frame, FramePerformanceData& out) {
  if (const std::optional<LensPositionRecord>& position = frame.lens_position) {
    auto& config = *out.mutable_ois()->mutable_config();
    config.set_time(position->time);
    if (position->raw_position.has_value()) config.set_lens_position(*position->raw_position);
  }
  for (const OisSample& sample : frame.ois_samples) {
    auto& ois = *out.mutable_ois()->add_samples();
    ois.set_time(sample.kernel_timestamp_ns);
    ois.set_arrival_time(sample.arrival_timestamp_ns);
    ois.set_dac_x(sample.dac.x);
    ois.set_dac_y(sample.dac.y);
  }
}

}  // namespace

void FrameReportWriter::Fill(const FrameRecord& frame, Span<const std::string> isp_entities,
                             FramePerformanceData& out) {
  FillTimeline(frame, out);
  FillRequest(frame.request, out);
  FillPorts(frame, out);
  FillNodes(frame, out);
  FillIsp(frame, isp_entities, out);
  FillFocus(frame, out);
  FillOis(frame, out);
}

void FrameReportWriter::FillPorts(const FrameRecord& frame, FramePerformanceData& out) const {
  for (const FramePortEntry& entry : ports_.BuildFramePortTable(frame)) {
    FramePerformanceData::PayloadInfo& payload = *out.add_payloads();
    payload.set_node_name(entry.port.node_name);
    payload.set_port_name(entry.port.port_name);
    payload.set_send_time(entry.send_time);
    payload.set_completion_time(entry.completion_time);
    payload.set_dropped(entry.dropped);
    payload.set_failed(entry.failed);
  }
  for (const auto& [port_id, slack] : frame.input_port_latencies) {
    const PortKey port = ports_.LookupPortKey(port_id, /*output=*/false);
    FramePerformanceData::UsedSlackForPort& used = *out.add_input_port_latencies();
    used.set_node_name(port.node_name);
    used.set_port_name(port.port_name);
    used.set_slack(slack);
  }
}

void FrameReportWriter::FillIsp(const FrameRecord& frame, Span<const std::string> isp_entities,
                                FramePerformanceData& out) {
  for (const std::string& name : isp_entities) out.add_isp_entities()->set_name(name);
  for (const auto& [entity, error] : frame.isp_errors) {
    IspHardwareEventInfo& info = *out.mutable_isp_entities(entity)->add_hardware_events();
    info.set_event(GetIspEventNumber(error.text));
    info.set_time(error.time);
    info.set_value(error.value);
  }
  for (const auto& [entity, event] : frame.isp_events) {
    IspSoftwareEventInfo& info = *out.mutable_isp_entities(entity)->add_software_events();
    info.set_name(event.name);
    if (event.time.has_value()) info.set_time(*event.time);
    info.set_code(event.code);
  }
}

int32_t FrameReportWriter::GetIspEventNumber(const std::string& name) {
  const auto [entry, is_new] = isp_event_numbers_.try_emplace(name, isp_event_numbers_.size() + 1);
  if (is_new) (*report_.mutable_isp_metadata()->mutable_event_names())[entry->second] = name;
  return entry->second;
}

}  // namespace rezaz
