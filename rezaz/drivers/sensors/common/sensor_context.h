// The parts of a sensor's driver on which its three actors work: the event loop, the writer of frame settings and the
// stream control.
#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <utility>

#include "absl/functional/function_ref.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/frame_timeline.h"
#include "rezaz/drivers/sensors/common/sensor_calibration.h"
#include "rezaz/drivers/sensors/common/sensor_frame_events.h"
#include "rezaz/drivers/sensors/common/sensor_idle_monitor.h"
#include "rezaz/drivers/sensors/common/sensor_modes.h"
#include "rezaz/drivers/sensors/common/sensor_temperature.h"
#include "rezaz/drivers/sensors/common/shutter_notification_manager.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/qmis_fence.h"

namespace rezaz {

// What must stay as it is until the sensor has begun its last frame before a switch between its two outputs.
// Thread-safe. Frames are counted as the kernel counts frame starts.
class PendingTransitions {
 public:
  void Add(std::shared_ptr<void> kept, int64_t last_frame) {
    Change([&](auto& all) { all.push_back({std::move(kept), last_frame}); });
  }
  void DelayLast(int64_t last_frame) {
    Change([&](auto& all) { all.empty() ? void() : void(all.back().last_frame = last_frame); });
  }
  void RemoveFirst() {
    Change([](auto& all) { all.empty() ? void() : all.pop_front(); });
  }
  void RemoveLast() {
    Change([](auto& all) { all.empty() ? void() : all.pop_back(); });
  }
  void OnFrameStart(int64_t frame) {
    Change([&](auto& all) { std::erase_if(all, [&](const Transition& t) { return t.last_frame <= frame; }); });
  }
  void Clear() {
    Change([](auto& all) { all.clear(); });
  }

 private:
  struct Transition {
    std::shared_ptr<void> kept;
    int64_t last_frame = 0;
  };
  using List = std::deque<Transition>;

  void Change(absl::FunctionRef<void(List&)> change) {
    const MutexLock lock(mutex_);
    change(transitions_);
  }

  Mutex mutex_;
  List transitions_ ABSL_GUARDED_BY(mutex_);  // in their order
};

// Tells those who have something to do for the first frame of a stream that the sensor has taken its start.
// Thread-safe.
class StreamStart {
 public:
  // A new fence for the start to come; null when the kernel refuses. One that was expected before has been called off.
  std::shared_ptr<QmisFence> Expect(QmisClient& client) {
    Signal(AbortedError("The sensor has not started"));
    const MutexLock lock(mutex_);
    fence_ = client.CreateFence();
    return fence_;
  }
  void Signal(const Status& status) {
    std::shared_ptr<QmisFence> fence;
    {
      const MutexLock lock(mutex_);
      fence.swap(fence_);
    }
    if (fence != nullptr) fence->Signal(status);
  }

 private:
  Mutex mutex_;
  std::shared_ptr<QmisFence> fence_ ABSL_GUARDED_BY(mutex_);
};

struct SensorContext {
  bool IsStreaming() const { return is_streaming && !stream_on_failed; }

  SensorSetup& setup;
  SensorBus& bus;

  // The driver's I/O lock, held by every operation that writes to the sensor. The event thread never takes it.
  Mutex io_mutex;

  SensorModes modes{setup, bus};
  SensorCalibration calibration{setup, bus};
  SensorFrameEvents frame_events{setup, bus};
  SensorIdleMonitor idle_monitor{setup, bus};
  SensorTemperature temperature{setup, bus};
  SharedFrameTimeline timeline;
  ShutterNotificationManager shutter_notification_manager{setup.options.vsync_reader_factory};
  PendingTransitions pending_transitions;
  StreamStart stream_start;

  std::atomic<bool> is_streaming = false;      // from stream on to stream off, even if the start fails
  std::atomic<bool> stream_on_failed = false;  // the kernel has not carried the start out
};

}  // namespace rezaz
