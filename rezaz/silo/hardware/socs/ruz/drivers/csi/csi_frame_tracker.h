// Follows the starts and ends of one link's frames: counts them, reports those that are odd or late, watches for a
// link that stalls, and tells a release when the link is between two frames. Thread-safe.
#pragma once

#include <cstdint>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/frame_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/miscount_detector.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/recent_frame_durations.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_device.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"

namespace rezaz {

class CsiFrameTracker {
 public:
  // `routing` is the context's. `on_hang` hears of a frame event that does not come.
  CsiFrameTracker(CsiDevice* device, const CsiRouting* routing, WatchdogHandler on_hang);

  void OnFrameProgrammed(Duration frame_duration);  // so that a long exposure is no hang

  Status HandleFrameStart(const QmisEvent& event);
  // True for each end until a reset when starts were lost, or more have come than frames: what waits for their count is
  // out of step with the frames. Nothing waits for the count of ends, so where that is wrong it is corrected.
  bool HandleFrameEnd(const QmisEvent& event);

  FrameEvent GetLatestStart() const;
  int64_t GetSofCount() const;               // by the events handled so far
  int64_t GetEofCount() const;               // the same, with those that were lost
  StatusOr<int64_t> ReadFrameCount() const;  // by the hardware

  // A sensor that is about to stop is not watched.
  void SetWatching(bool watching);
  void Reset();  // frames count from 1 again

  // An end that does not come is logged and given up on. FailedPrecondition when frame follows frame without a gap.
  Status WaitUntilCsiIdle();

 private:
  void LogTiming(const QmisEvent& start) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool IsStartMissing() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool AreStartsMiscounted(bool is_miscount) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitOutIdleInterval();

  CsiDevice& device_;
  const CsiRouting& routing_;
  const WatchdogHandler on_hang_;

  mutable Mutex mutex_;
  CondVar frame_ended_;
  FrameEvent last_start_ ABSL_GUARDED_BY(mutex_);
  FrameEvent last_end_ ABSL_GUARDED_BY(mutex_);
  int64_t lost_ends_ ABSL_GUARDED_BY(mutex_) = 0;
  FrameEvent frames_at_start_ ABSL_GUARDED_BY(mutex_);  // the hardware's count, and when the latest start had it read
  int64_t last_start_handled_ns_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t continuous_errors_ ABSL_GUARDED_BY(mutex_) = 0;
  MiscountDetector miscounts_ ABSL_GUARDED_BY(mutex_);
  RecentFrameDurations frame_durations_ ABSL_GUARDED_BY(mutex_);
  bool watching_ ABSL_GUARDED_BY(mutex_) = true;
};

}  // namespace rezaz
