// The driver of the raw image pre-processor, whose three contexts correct black level, shading, bad pixels and white
// balance on the fly, and write the Gaussian pyramids for temporal alignment. The front end is its caller. Thread-safe.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/frame_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/hang_notifier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_requirements.h"

namespace rezaz {

class RuzIppProcessingContext;

class RuzIppDriver {
 public:
  static constexpr int32_t kMaxNumContexts = 3;
  static constexpr int32_t kMaxNumBatchFrames = 16;

  RuzIppDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
               ChipRevision chip_revision);
  ~RuzIppDriver();
  std::string GetName() const { return "ruz-ipp"; }

  // The binding's context, started if it has none; it is released once for each acquisition. It blocks the sensor's
  // start until the first batch is programmed. A failure leaves everything as it was.
  StatusOr<RuzIppProcessingContext*> AcquireProcessingContext(const IppRequirements& requirements);

  // The last release waits for the pyramids in flight. The context is gone also when an error is returned.
  Status ReleaseProcessingContext(RuzIppProcessingContext* context);

  // Keeps the block powered until it is released.
  struct PowerUpOnlyContext {
    PowerHold power;
  };
  StatusOr<PowerUpOnlyContext*> AcquirePowerUpOnlyContext();
  Status ReleasePowerUpOnlyContext(PowerUpOnlyContext* context);

  StatusOr<int32_t> GetIppChannel(const RuzIppProcessingContext* context) const;

  // That context makes pyramids, so its sensor also waits for the first of those. Until its release; it need not be
  // acquired yet.
  void EnableGp(int32_t context_index);

  // These two program one batch and give the number of batches so far. With a `target_frame` (the sensor's first is 1)
  // the batch starts with that frame, or is too late: NotFound. Without, it follows the one before as soon as it can.
  // Of `raw_image`, size and colour filter arrangement are read.
  StatusOr<int64_t> ProcessRaw(RuzIppProcessingContext* context, std::optional<int64_t> target_frame,
                               const Image& raw_image, const IppRawConfig& config, int32_t batch_size,
                               IppRawOutput& output);
  // All fences of `outputs` are signalled, also when this fails. Unless `no_wait`, returns when they are.
  StatusOr<int64_t> ProcessStatistics(RuzIppProcessingContext* context, std::optional<int64_t> target_frame,
                                      int32_t batch_size, bool no_wait, const IppGpInput& input,
                                      const TnrAlignData& outputs, CamDataDump* dump_data = nullptr);

  // For each position of the 2 x 2 tile.
  static StatusOr<std::array<float, 4>> GetDynamicBlackLevel(ColorFilterArrangement arrangement,
                                                             const std::shared_ptr<const TuningBlock>& blc_tuning);

  // Cancels the pyramids in flight.
  Status Flush(RuzIppProcessingContext* context);

  // Standby waits for the pyramids in flight, and lets the sensor stop. `incomplete_request`: the first batch will not
  // come, so a sensor that waits for it is told not to start.
  Status UpdatePowerMode(RuzIppProcessingContext* context, PowerMode mode, int64_t frame_number,
                         bool incomplete_request);

  // Called when a lost interrupt has put a context's count out of step with the frames. While there is no context.
  void SetMiscountCallback(const std::function<void()>& callback) {
    miscount_notifier_.Clear();
    miscount_notifier_.Adopt(callback);
  }

  // To be called now and then with the latest frame start that the receiver has seen. Reports a miscount where this
  // block has lost both interrupts of a frame, whose counts still agree.
  void CompareCounts(RuzIppProcessingContext* context, const FrameEvent& link_start);

  // From the report of a hang until the end of the recovery: pyramids that do not come are cancelled, and no error.
  void SetFrontEndHang(bool hang) { front_end_hang_ = hang; }

  // After a hang: ResetHw cancels all batches; ReconfigHw starts the acquired contexts again, counting from 1, and
  // blocks their sensors on `recovery_barrier` until their first batches are programmed.
  Status ResetHw();
  Status ReconfigHw(const std::shared_ptr<PerCameraBarrier>& recovery_barrier);
  bool HasRecoveryBlocker() const;

 private:
  using Context = RuzIppProcessingContext;

  // What the driver knows of a context's owner.
  struct Binding {
    uint32_t source_id = 0;
    int32_t ref_count = 1;  // 0 while its release waits for the hardware
    int64_t pixel_rate = 0;
    int64_t fps = 0;
    int64_t gp_bytes_per_frame = 0;
    PowerMode power_mode = PowerMode::kUndefined;
    PowerHold power;
  };

  Status CheckAllocation(const IppRequirements& requirements) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateGpBandwidth(const Context& context, const TnrAlignData& outputs);
  Status Unbind(int32_t index) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateDpmVote() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Status PowerUp() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartHw() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerDownLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SwReset();
  Status InitCommonRegisters();

  Status HandleEvent(const QmisEvent& event);

  const std::unique_ptr<QmisClientWithEventThread> io_;
  const bool event_log_;
  QmisEventHistory event_history_{"IPP", 100, 50, QmisEventHistory::ThreadSafety::kThreadSafe};
  HangNotifier hang_notifier_;
  HangNotifier miscount_notifier_;
  std::atomic<bool> front_end_hang_ = false;
  std::array<std::unique_ptr<Context>, kMaxNumContexts> processing_contexts_;  // fixed after construction
  PowerCount power_;

  // Taken before a context's lock; never by the event thread, nor held while frames are waited for.
  mutable Mutex mutex_;
  CondVar context_released_;
  std::array<std::optional<Binding>, kMaxNumContexts> bindings_ ABSL_GUARDED_BY(mutex_);
  std::vector<std::unique_ptr<PowerUpOnlyContext>> power_up_only_contexts_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  std::unique_ptr<EventThreadHandle> event_thread_ ABSL_GUARDED_BY(mutex_);  // while powered
};

}  // namespace rezaz
