// What the image pipe takes of the chip beside itself: its clock, memory bandwidth, and a partition of the system-level
// cache. All follow from the contexts that it is told of. Thread-safe; it calls nobody back.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_processing_context.h"

namespace rezaz {

class ItpResources {
 public:
  ItpResources(ChipRevision chip_revision, QmisClient* client, std::shared_ptr<DpmBandwidthController> dpm);

  // While the pipe is powered. A context that is refused has left no trace; one that is removed is gone in any case.
  Status Add(ItpProcessingContext* context);
  Status Remove(const ItpProcessingContext* context);
  Status OnPowerDown();

  // Before a frame starts. While too many frames wait behind it, the clock is raised for a few frames.
  Status PrepareFrame(ItpProcessingContext& context, const Rect& crop, bool votf_output, size_t frames_behind);
  void OnFrameStart();
  Status UpdateClockAndBandwidth();

  int32_t CountStreams() const;  // contexts that process

 private:
  int64_t EstimateClock(const ItpRequirements& requirements) const;
  Status UseSlcPartition(const std::shared_ptr<CachePartition>& partition) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Vote() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  QmisClient* const client_;
  const float utilisation_;
  const bool avoids_clock_steps_;
  const int32_t boost_multiplier_;
  const int32_t boost_threshold_;
  const int32_t boost_frames_;
  const int32_t cool_down_frames_;

  mutable Mutex mutex_;
  std::vector<const ItpProcessingContext*> streams_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  int32_t raise_clock_frames_left_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t cool_down_frames_left_ ABSL_GUARDED_BY(mutex_) = 0;
  SlcSsmt slc_ssmt_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<CachePartition> current_slc_partition_ ABSL_GUARDED_BY(mutex_);
  bool ssmt_votf_enabled_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
