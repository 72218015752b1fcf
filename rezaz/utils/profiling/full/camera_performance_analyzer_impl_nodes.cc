// What the graph's runner, nodes and ports tell the full analyzer. Most of it runs once for each node and frame.
#include <sched.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"
#include "rezaz/utils/profiling/full/thread_usage.h"

namespace rezaz {
namespace {

// Sorts what it is told into two kinds of store: statistics by node group in node_groups_, and
// entries in the record of one frame, which are dropped while frame records are stopped. A
// processing call takes both ways: it is timed, added to its group and then put into the frame
// whose number the work returned. Process times and sequencer signals store pointers to interned
// group keys, so the group is interned before the entry is made. Counters, event times, durations
// and warnings become a NodeEvent and meet in RecordNodeEvent.
constexpr int32_t kCpuOfCallerTimedWork = 99;

}  // namespace

// The name and the step together are what GetNodeStartDuration later asks with, so both must
// match. The FunctionRef does not own its target and must not be kept beyond this call.
Status CameraPerformanceAnalyzerImpl::RecordNodeStart(std::string_view node_name, absl::FunctionRef<Status()> start) {
  return node_lifetimes_.Record(node_name, NodeLifetimes::Step::kStart, start);
}

Status CameraPerformanceAnalyzerImpl::RecordNodeStop(std::string_view node_name, absl::FunctionRef<Status()> stop) {
  return node_lifetimes_.Record(node_name, NodeLifetimes::Step::kStop, stop);
}

std::optional<Duration> CameraPerformanceAnalyzerImpl::GetNodeStartDuration(std::string_view node_name) const {
  return node_lifetimes_.GetDuration(node_name, NodeLifetimes::Step::kStart);
}

std::optional<Duration> CameraPerformanceAnalyzerImpl::GetNodeStopDuration(std::string_view node_name) const {
  return node_lifetimes_.GetDuration(node_name, NodeLifetimes::Step::kStop);
}

std::pair<NodeInputGroupHolder*, int64_t> CameraPerformanceAnalyzerImpl::MeasureVoluntaryContextSwitches(
    absl::FunctionRef<NodeInputGroupHolder*()> work) {
  // The count belongs to the calling thread and keeps growing, so work has to run on this same
  // thread between the two readings. With 120 before and 123 after, the result is 3.
  const int64_t before = GetThreadUsage(GetCurrentBootTimeNanos()).voluntary_switches;
  NodeInputGroupHolder* holder = work();
  return {holder, GetThreadUsage(GetCurrentBootTimeNanos()).voluntary_switches - before};
}

void CameraPerformanceAnalyzerImpl::RecordVoluntaryContextSwitches(const NodeInputGroupKeyView& key,
                                                                   uint32_t wake_value, int64_t switches) {
  // Without a switch the thread did not wait, and the group is not even looked up. Otherwise one
  // wait is recorded however many switches there were: 1 and 5 both give a single RecordWait.
  if (switches > 0) node_groups_.Get(key).RecordWait(wake_value);
}

void CameraPerformanceAnalyzerImpl::RecordInputGroupReady(const NodeInputGroupKeyView& key, std::string_view last_port,
                                                          uint32_t reason) {
  node_groups_.Get(key).RecordReady(last_port);
}

void CameraPerformanceAnalyzerImpl::RecordSerializationStart(const NodeInputGroupKeyView& key) {
  node_groups_.Get(key).RecordSerializationStart();
}

void CameraPerformanceAnalyzerImpl::RecordSerializationStop(const NodeInputGroupKeyView& key) {
  // Only the key ties this to its RecordSerializationStart, so both calls need the same one.
  node_groups_.Get(key).RecordSerializationStop();
}

void CameraPerformanceAnalyzerImpl::RecordQueuePush(std::string_view queue, QueuePushKind kind,
                                                    const QueuePushRecord& push) {
  queue_statistics_.RecordPush(queue, kind, push);
}

Status CameraPerformanceAnalyzerImpl::RecordProcessInput(const NodeInputGroupKeyView& key,
                                                         std::optional<uint8_t> metric,
                                                         absl::FunctionRef<StatusOr<int64_t>()> work) {
  // The clock is read right before and right after work, so the bookkeeping further down does not
  // count as processing time.
  const int64_t start_time = GetCurrentBootTimeNanos();
  const ThreadUsage usage_before = GetThreadUsage(start_time);
  const StatusOr<int64_t> frame_number = work();
  const int64_t end_time = GetCurrentBootTimeNanos();

  // Looked up only after end_time is taken, which keeps the cost of the lookup out of the call's
  // duration.
  NodeGroupRecorder& group = node_groups_.Get(key);
  NodeTimingEntry call = group.RecordCall(start_time, end_time, GetThreadUsage(end_time) - usage_before);
  // This is the CPU at the end of the call; the thread may have moved while work ran. sched_getcpu
  // gives -1 if it fails.
  call.cpu = sched_getcpu();
  // A call that failed or returned a negative number belongs to no frame. It still counts in its
  // group, which was updated above.
  if (frame_number.ok() && *frame_number >= 0) {
    // Zero stands for an unknown acceptance time. It remains if the callback is not run, or if the
    // frame has no acceptance recorded, and then no delay is stored.
    int64_t accepted_time = 0;
    RecordInFrame(key.camera_id, *frame_number, [&](FrameRecord& frame) {
      frame.node_calls.Add(call);
      accepted_time = frame.request_accepted_time;
    });
    // Acceptance at 5,000,000 ns and a start at 7,500,000 ns give 2,500,000 ns. The callback only
    // carries the time out, and the group is updated after the frame has been left.
    if (accepted_time > 0) group.RecordStartAfterAcceptance(start_time - accepted_time);
  }
  // The sample does not depend on the frame, so it is also taken for failed work and while frame
  // records are stopped.
  if (metric.has_value()) lite_.RecordMetricSample(key, *metric, Nanoseconds(end_time - start_time));
  return frame_number.status();
}

void CameraPerformanceAnalyzerImpl::RecordNodeProcessTimes(const NodeProcessTimes& times) {
  // Returns before Intern, so times without a frame leave no trace in the group table either.
  if (times.frame_number < 0) return;
  // Only the group's key is taken, so its call statistics do not change here. The pointer goes to
  // the interned key because times.key is just a view. Work that was ready at 1000 and started at
  // 1400 gets a queue_latency of 400. The fixed cpu value marks work that did not run inside this
  // analyzer, where sched_getcpu would describe the wrong moment.
  const NodeTimingEntry call = {.key = &node_groups_.Intern(times.key).key(),
                                .start_time = times.start_time,
                                .end_time = times.end_time,
                                .queue_latency = times.start_time - times.ready_time,
                                .cpu = kCpuOfCallerTimedWork};
  RecordInFrame(times.key.camera_id, times.frame_number, [&](FrameRecord& frame) { frame.node_calls.Add(call); });
}

void CameraPerformanceAnalyzerImpl::RecordNodeInstanceSequencerSignal(const NodeInputGroupKeyView& signalling,
                                                                      uint32_t signalling_request, uint64_t time,
                                                                      const NodeInputGroupKeyView& waiting,
                                                                      int64_t waiting_request) {
  const StatusOr<int64_t> signalling_frame = FrameNumberFromRequestId(signalling_request, signalling.camera_id);
  const StatusOr<int64_t> waiting_frame = FrameNumberFromRequestId(waiting_request, waiting.camera_id);
  // Both frames are needed, so a signal is stored whole or not at all, and nothing is interned for
  // one that is skipped.
  if (!signalling_frame.ok() || !waiting_frame.ok()) {
    // Gives an empty text for the side that succeeded, so the message carries only the errors.
    const auto failure = [](const StatusOr<int64_t>& frame) { return frame.ok() ? "" : frame.status().ToString(); };
    // The waiting camera's request may not have entered its graph yet.
    LOG(INFO) << "Skipping RecordNodeInstanceSequencerSignal. Unable to convert to "
              << "frame number: " << failure(signalling_frame) << " " << failure(waiting_frame);
    return;
  }
  const FrameRecord::SequencerSignal signal = {.signalling_group = &node_groups_.Intern(signalling).key(),
                                               .time = time,
                                               .waiting_group = &node_groups_.Intern(waiting).key(),
                                               .waiting_frame = *waiting_frame};
  // The signal is kept once, with the signalling frame. If frame 41 of camera 0 signals frame 40
  // of camera 2, the entry is in camera 0's frame 41 and has a waiting_frame of 40.
  RecordInFrame(signalling.camera_id, *signalling_frame,
                [&](FrameRecord& frame) { frame.sequencer_signals.Add(signal); });
}

void CameraPerformanceAnalyzerImpl::RecordPortDrop(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                                   std::string_view port_name, uint64_t port_id, bool dropped) {
  // An empty name only causes a warning, and the drop is still recorded below. The limit of one
  // message in 5 seconds matters because a port can report on each frame.
  if (node_name.empty()) {
    LOG_EVERY_N_SEC(WARNING, 5) << "[CPA] port: " << port_name
                                << "is recorded as dropped, but with no associated node. Please associate this port "
                                   "with a node, or do not generate any output on this port if it is actually intended "
                                   "to be disabled.";
  }
  // The lookup comes first, so a record that will be dropped costs no clock reading.
  if (CameraRecorder* recorder = FindRecordingCamera(camera)) {
    recorder->RecordPortDrop(frame_number, {port_id, GetCurrentBootTimeNanos(), dropped});
  }
}

void CameraPerformanceAnalyzerImpl::RecordPortOutput(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                                     std::string_view port_name, uint64_t port_id, bool failed) {
  if (CameraRecorder* recorder = FindRecordingCamera(camera)) {
    recorder->RecordPortOutput(frame_number, {port_id, GetCurrentBootTimeNanos(), failed});
  }
}

void CameraPerformanceAnalyzerImpl::RecordPortDropAndOutput(uint32_t camera, int64_t frame_number,
                                                            std::string_view node_name, std::string_view port_name,
                                                            uint64_t port_id, bool dropped, bool failed) {
  // These cases are left to the base class. The short way below lacks the check for an empty node
  // name that RecordPortDrop makes.
  if (options_.lockless_payload_timing || node_name.empty()) {
    return CameraPerformanceAnalyzer::RecordPortDropAndOutput(camera, frame_number, node_name, port_name, port_id,
                                                              dropped, failed);
  }
  // One reading serves both entries, so the drop and the output of a port carry exactly the same
  // time.
  const int64_t now = GetCurrentBootTimeNanos();
  // Both entries are added in one visit to the frame, also when dropped or failed is false; the
  // flag is stored with the entry.
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) {
    frame.port_drops.Add({port_id, now, dropped});
    frame.port_outputs.Add({port_id, now, failed});
  });
}

void CameraPerformanceAnalyzerImpl::RecordInputPortLatency(uint32_t camera, int64_t frame_number, uint64_t port_id,
                                                           int64_t used_slack) {
  // Needs RecordWithLocks and not RecordInFrame, because the slack goes into the frame and also
  // into the camera's statistics for the port.
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.input_port_latencies.Add({port_id, used_slack});
    data.input_port_slack[port_id].Add(used_slack);
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::IncrementNodeCounter(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                         std::string_view name, uint64_t value) {
  // The name is copied because the event can outlive the caller's view. Values up to 2^63 - 1 pass
  // the cast unchanged.
  RecordNodeEvent(key, frame_number,
                  {.name = std::string(name), .kind = NodeEvent::Kind::kCounter, .value = static_cast<int64_t>(value)});
  if (IsCameraTraceOn()) SetTraceCounter(StrCat(key.node_name, ":", key.group_name, "::", name), frame_number);
}

void CameraPerformanceAnalyzerImpl::RecordNodeEventTime(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                        std::string_view name, int64_t time) {
  RecordNodeEvent(key, frame_number, {.name = std::string(name), .kind = NodeEvent::Kind::kEventTime, .value = time});
}

void CameraPerformanceAnalyzerImpl::RecordTimedCall(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    std::string_view name, int64_t start, int64_t end) {
  // Stores the length together with the start, from which the end can be found again: a call from
  // 100 to 350 becomes value 250 and start 100.
  RecordNodeEvent(
      key, frame_number,
      {.name = std::string(name), .kind = NodeEvent::Kind::kDuration, .value = end - start, .start = start});
}

void CameraPerformanceAnalyzerImpl::RecordNodeWarning(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                      std::string_view name, Duration duration) {
  // Uses the same kind as RecordTimedCall but sets no start, so the event tells how long something
  // took and not when.
  RecordNodeEvent(
      key, frame_number,
      {.name = std::string(name), .kind = NodeEvent::Kind::kDuration, .value = ToInt64Nanoseconds(duration)});
}

void CameraPerformanceAnalyzerImpl::InjectNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    std::string_view name) {
  RecordNodeEventTime(key, frame_number, name, GetCurrentBootTimeNanos());
}

void CameraPerformanceAnalyzerImpl::RecordNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    NodeEvent event) {
  // The recorder gets the group along with the event, so that it can update both.
  if (CameraRecorder* recorder = FindRecordingCamera(key.camera_id)) {
    recorder->RecordNodeEvent(frame_number, node_groups_.Get(key), std::move(event));
  } else if (!options_.lockless_node_profiling) {
    // Reached while stopped or for an unknown camera. Only the name is counted then, and the
    // event's value and time are lost; with lockless_node_profiling even the name is not counted.
    node_groups_.Get(key).CountName(event.name);
  }
}

}  // namespace rezaz
