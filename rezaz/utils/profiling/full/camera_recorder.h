#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/lockless_unordered_queue.h"
#include "rezaz/utils/profiling/full/analyzer_options.h"
#include "rezaz/utils/profiling/full/frame_history.h"
#include "rezaz/utils/profiling/full/multicam_history.h"
#include "rezaz/utils/profiling/full/node_group_recorder.h"
#include "rezaz/utils/profiling/full/per_camera_data.h"
#include "rezaz/utils/profiling/full/post_actions.h"
#include "rezaz/utils/profiling/traced_mutex.h"

namespace rezaz {

// Everything that is recorded of one camera, and the locks around it. Cameras share nothing. Thread-safe.
class CameraRecorder {
 public:
  // Of the queues in which records wait for PersistLocklessQueues. 0: no queue, such records take the lock.
  struct QueueCapacities {
    uint32_t payload_timing = 0;
    uint32_t events = 0;
  };

  // Returns whether the frames around this one are to be kept for the report.
  using FrameRecordCallback = absl::FunctionRef<bool(FrameRecord&, PerCameraData&, PostActions&)>;

  CameraRecorder(uint32_t camera, const AnalyzerOptions& options, QueueCapacities capacities);

  uint32_t id() const { return camera_; }

  // These two call back under the locks, and not at all for a frame that the history refuses.
  void RecordWithLocks(int64_t frame_number, FrameRecordCallback callback);
  template <std::invocable<FrameRecord&> Callback>
  void RecordInFrame(int64_t frame_number, const Callback& callback) {
    MutexLock lock(frames_mutex_);
    if (FrameRecord* frame = frames_.LookupOrInsertFrame(frame_number)) callback(*frame);
  }

  template <std::invocable<PerCameraData&> Callback>
  auto WithData(const Callback& callback) {
    MutexLock lock(data_mutex_);
    return callback(data_);
  }

  void WithFramesAndData(absl::FunctionRef<void(FrameHistory&, PerCameraData&)> callback);

  // These three go through the queues, if there are any.
  void RecordPortDrop(int64_t frame_number, const PortEvent& event);
  void RecordPortOutput(int64_t frame_number, const PortEvent& event);
  void RecordNodeEvent(int64_t frame_number, NodeGroupRecorder& group, NodeEvent event);

  void PersistLocklessQueues();

  MulticamHistory& multicam() { return multicam_; }

  // Forgets the session. Safe beside recordings.
  void Reset();

 private:
  struct PayloadTimingRecord {
    static constexpr std::string_view kName = "PayloadTimingRecord";
    int64_t frame_number;
    PortEvent event;
  };
  struct EventRecord {
    static constexpr std::string_view kName = "EventRecord";
    int64_t frame_number;
    NodeGroupRecorder* group;
    NodeEvent event;
  };
  struct PayloadTimingQueue {
    FrameList<PortEvent> FrameRecord::* list;  // where its records belong
    std::optional<LocklessUnorderedQueue<PayloadTimingRecord>> records = {};
  };

  void RecordPortEvent(PayloadTimingQueue& queue, int64_t frame_number, const PortEvent& event);
  void PersistPayloadTimingQueue(PayloadTimingQueue& queue);
  void PersistEventRecordQueue();

  const uint32_t camera_;
  PayloadTimingQueue port_sends_{&FrameRecord::port_sends};
  PayloadTimingQueue port_outputs_{&FrameRecord::port_outputs};
  std::optional<LocklessUnorderedQueue<EventRecord>> events_;

  // Also held to take from the queues. Taken before data_mutex_ and before the lock of a node group.
  TracedMutex frames_mutex_{"CPA: RingBuffers"};
  FrameHistory frames_ ABSL_GUARDED_BY(frames_mutex_);

  TracedMutex data_mutex_{"CPA: PerCameraDataMutex"};
  PerCameraData data_ ABSL_GUARDED_BY(data_mutex_);

  MulticamHistory multicam_;
};

}  // namespace rezaz
