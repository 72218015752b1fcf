// Tells when a sensor that was stopped has really sent its last frame, and when one that was started its first.
// Thread-safe.
#pragma once

#include <cstdint>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/frame_timeline.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"

namespace rezaz {

class SensorIdleMonitor {
 public:
  static constexpr Duration kTimeout = Milliseconds(100);  // of each wait

  SensorIdleMonitor(const SensorSetup& setup, SensorBus& bus) : setup_(setup), bus_(bus) {}

  // From the event thread. The second returns how many frames have ended.
  void OnFrameStart();
  uint64_t OnFrameEnd();

  // Some sensors must not be stopped before their first frame; for the others these do nothing.
  void ExpectFirstSof();
  void WaitForFirstSof();

  // DeadlineExceeded when it stays busy.
  Status WaitUntilSensorIdle(const FrameTimeline& timeline);

  // For a stream that starts from frame 1.
  void Reset();

 private:
  Status WaitUntilSensorIdleWithoutFrameCompletion();
  Status WaitUntilSensorIdleWithFrameCompletion(const FrameTimeline& timeline);
  Status WaitForLastFrameEnd();
  // What the frame count register reads once the frames that have ended are all.
  uint32_t ExpectedFrameCount();
  bool IsReadingFrame();

  const SensorSetup& setup_;
  SensorBus& bus_;

  Mutex mutex_;
  CondVar changed_;
  bool awaits_first_sof_ ABSL_GUARDED_BY(mutex_) = false;
  bool is_reading_frame_ ABSL_GUARDED_BY(mutex_) = false;
  uint64_t eof_count_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
