// What the contexts of the statistics engine share: its power, its global registers, and the vote for clock and
// bandwidth. For the driver.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_record.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_requirements.h"

namespace rezaz {

// Thread-safe.
class Z3aaEngine {
 public:
  Z3aaEngine(QmisClient* io, std::shared_ptr<DpmBandwidthController> dpm);

  bool IsPowered() const;

  // False: a debug property cuts it, so phase statistics on the fly would be awaited for ever.
  bool HasPdafInput() const { return !pdaf_force_disable_; }

  // Connects it to the phase-detection processor and subscribes to the events of all contexts. A failure leaves it off.
  Status PowerUp();
  // It is off afterwards, whatever the answer.
  Status PowerDown();

  // Points the engine at a frame's inputs, and answers the global registers as they then are. No frame of an input in
  // memory may be running.
  StatusOr<CsrSwRegistersValue> RouteInputs(const Z3aaRequirements& requirements, const Z3aaDmaInputConfig& bayer,
                                            const Z3aaDmaInputConfig& pdaf);

  // Each of these votes anew. A context in standby keeps its share of the clock.
  Status AddLoad(const Z3aaRequirements& requirements);
  Status RaiseBytesPerFrame(int context_index, int64_t bytes);
  Status SetStandby(int context_index, bool standby);
  Status RemoveLoad(int context_index);

 private:
  struct Load {
    int64_t pixels_per_frame = 0;
    int64_t bytes_per_frame = 0;
    int64_t frames_per_second = 0;
    bool standby = false;
  };

  Status Start() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Stop() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ArmCleanup() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ConfigureGlobalCsrs(const Z3aaRequirements& requirements, const Z3aaDmaInputConfig& bayer,
                             const Z3aaDmaInputConfig& pdaf, bool force_pdp_enable)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SetHwEnable(bool enable) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SetPdpConnection(uint32_t bits, bool connected);
  Status WriteLineBufferOffsets();
  Status EnableContextEvents(bool enable, int context_index);
  Status UpdateClockAndBandwidth() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  QmisClient* const io_;
  const bool pdaf_force_disable_;
  const int64_t peak_bandwidth_per_context_;

  mutable Mutex mutex_;
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;  // it lasts until the device is closed
  CsrSwRegistersValue global_csrs_ ABSL_GUARDED_BY(mutex_);
  std::array<Load, kZ3aaNumContexts> loads_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
