#include "rezaz/utils/profiling/full/camera_recorder.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

// Oldest first, so that of two records with one name the later counts.
template <typename Record>
std::vector<Record> TakeRecords(LocklessUnorderedQueue<Record>& queue) {
  std::vector<Record> records;
  records.reserve(queue.size());
  while (!queue.Empty()) records.push_back(queue.Pop());
  std::ranges::reverse(records);
  return records;
}

}  // namespace

CameraRecorder::CameraRecorder(uint32_t camera, const AnalyzerOptions& options, QueueCapacities capacities)
    : camera_(camera), frames_(camera, options), data_(camera) {
  if (capacities.payload_timing > 0) {
    port_sends_.records.emplace(capacities.payload_timing);
    port_outputs_.records.emplace(capacities.payload_timing);
  }
  if (capacities.events > 0) events_.emplace(capacities.events);
}

void CameraRecorder::RecordWithLocks(int64_t frame_number, FrameRecordCallback callback) {
  PostActions post_actions;
  WithFramesAndData([&](FrameHistory& frames, PerCameraData& data) {
    FrameRecord* frame = frames.LookupOrInsertFrame(frame_number);
    if (frame != nullptr && callback(*frame, data, post_actions)) frames.RetainFramesAround(frame_number);
  });
  post_actions.Run();
}

void CameraRecorder::WithFramesAndData(absl::FunctionRef<void(FrameHistory&, PerCameraData&)> callback) {
  MutexLock frames_lock(frames_mutex_);
  MutexLock data_lock(data_mutex_);
  callback(frames_, data_);
}

void CameraRecorder::RecordPortDrop(int64_t frame_number, const PortEvent& event) {
  RecordPortEvent(port_sends_, frame_number, event);
}

void CameraRecorder::RecordPortOutput(int64_t frame_number, const PortEvent& event) {
  RecordPortEvent(port_outputs_, frame_number, event);
}

void CameraRecorder::RecordPortEvent(PayloadTimingQueue& queue, int64_t frame_number, const PortEvent& event) {
  if (queue.records.has_value()) {
    queue.records->Push(camera_, {frame_number, event}, [&] { PersistPayloadTimingQueue(queue); });
    return;
  }
  RecordInFrame(frame_number, [&](FrameRecord& frame) { (frame.*queue.list).Add(event); });
}

void CameraRecorder::RecordNodeEvent(int64_t frame_number, NodeGroupRecorder& group, NodeEvent event) {
  event.key = &group.key();
  if (events_.has_value()) {
    events_->Push(camera_, {frame_number, &group, std::move(event)}, [this] { PersistEventRecordQueue(); });
    return;
  }
  group.CountName(event.name);
  RecordInFrame(frame_number, [&](FrameRecord& frame) { frame.node_events.Add(std::move(event)); });
}

void CameraRecorder::PersistLocklessQueues() {
  PersistPayloadTimingQueue(port_sends_);
  PersistPayloadTimingQueue(port_outputs_);
  PersistEventRecordQueue();
}

void CameraRecorder::PersistPayloadTimingQueue(PayloadTimingQueue& queue) {
  if (!queue.records.has_value() || queue.records->Empty()) return;
  const PerfTrace trace(5, [&] { return StrCat("CPA: PersistPayloadTimingQueue camera ", camera_); });
  MutexLock lock(frames_mutex_);
  for (const PayloadTimingRecord& record : TakeRecords(*queue.records)) {
    if (FrameRecord* frame = frames_.LookupOrInsertFrame(record.frame_number)) (frame->*queue.list).Add(record.event);
  }
}

void CameraRecorder::PersistEventRecordQueue() {
  if (!events_.has_value() || events_->Empty()) return;
  const PerfTrace trace(5, [&] { return StrCat("CPA: PersistEventRecordQueue camera ", camera_); });
  MutexLock lock(frames_mutex_);
  for (EventRecord& record : TakeRecords(*events_)) {
    record.group->CountName(record.event.name);
    if (FrameRecord* frame = frames_.LookupOrInsertFrame(record.frame_number)) {
      frame->node_events.Add(std::move(record.event));
    }
  }
}

void CameraRecorder::Reset() {
  PersistLocklessQueues();  // or what waits there would show in the next session's frames
  WithFramesAndData([this](FrameHistory& frames, PerCameraData& data) {
    frames.Clear();
    data = PerCameraData(camera_);
  });
  multicam_.Clear();
}

}  // namespace rezaz
