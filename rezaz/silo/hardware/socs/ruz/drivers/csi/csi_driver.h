// The driver of the CSI receiver, which takes the sensors' streams from their links, passes them on to the
// phase-detection processor and writes raw images to memory. One for all cameras; the front end is its caller.
//
// Thread-safe, but the acquisitions, power modes and releases of one binding come one after the other. Images are
// signalled on the event thread: their listeners must not call the driver.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <ostream>
#include <span>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/frame_event.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_requirements.h"

namespace rezaz {

class CsiContext;
class CsiDevice;
class CsiEventDispatcher;
class CsiSensorBlockers;

class CsiDriver {
 public:
  // `secure_operation_controller` may be null. With `force_process_frame_number`, or on later chips, a batch that is
  // too late for its target frame fails; otherwise it moves to a later frame.
  CsiDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
            ChipRevision chip_revision, SecureOperationController* secure_operation_controller,
            bool force_process_frame_number = false);
  ~CsiDriver();
  std::string GetName() const { return "ruz-csi"; }

  // Called on the event thread when a lost interrupt has put the count of a link's frames out of step with the frames.
  // Only Reset and Reconfig mend that. May be empty; changes only while there is no context.
  void SetMiscountCallback(const std::function<void()>& callback);

  // The binding's context, made if it has none; it is released once for each acquisition. A context with a link blocks
  // its sensor's start until the first batch is programmed. A failure leaves everything as it was.
  StatusOr<CsiContext*> AcquireProcessingContext(const CsiRequirements& requirements);

  // The last release waits for the batches in flight. The context is gone also when an error is returned.
  Status ReleaseProcessingContext(CsiContext* context);

  // Program one batch to start with the link's frame `target_frame` (the first is 1), and give the frame that it will
  // start with, or 0 when there was nothing to store. Each image is signalled when it is written or lost. NotFound: too
  // late, and the images have failed. `absolute_frame_numbers` has one entry for each frame of the batch.
  StatusOr<int64_t> Process(CsiContext* context, std::span<const int64_t> absolute_frame_numbers, int64_t target_frame,
                            Duration target_frame_time, const CsiOutputImages& outputs);
  StatusOr<int64_t> ProcessZslWdma(CsiContext* context, const CsiOutputImages::Images& processed_raw_images,
                                   std::span<const int64_t> absolute_frame_numbers, int64_t target_frame,
                                   Duration target_frame_time);

  // Fails the batches that have not been handed to the hardware. The others complete as usual, but with an error after
  // a `long_exposure` flush.
  Status Flush(CsiContext* context, bool long_exposure = false);

  // Standby waits for the batches in flight, and lets the sensor stop. `incomplete_request`: the first batch will not
  // come, so the sensor's start is not blocked any longer.
  Status UpdatePowerMode(CsiContext* context, PowerMode mode, int64_t frame_number, bool incomplete_request);

  // After a hang: Reset aborts all batches and switches the receiver off; Reconfig brings every link back, counting
  // from 1, and blocks its sensor on `recovery_barrier` until its first batch is programmed.
  Status Reset();
  Status Reconfig(const std::shared_ptr<PerCameraBarrier>& recovery_barrier);
  bool HasRecoveryBlocker() const;
  // Of the frame starts seen; fatal for an unknown context.
  FrameEvent GetLatestStart(const CsiContext* context) const;
  int64_t GetSofCount(const CsiContext* context) const { return GetLatestStart(context).counter; }
  int GetMaxLinks() const;  // so many contexts may have one at once

  void DumpEventHistory(std::ostream& out) const;

 private:
  struct Binding {
    std::shared_ptr<CsiContext> context;
    int32_t ref_count = 1;  // 0 while its release waits for the hardware
    PowerHold power;
  };

  Binding* FindBinding(const CsiRequirements& requirements) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CheckContext(const CsiContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WaitForOtherContexts(const CsiRequirements& requirements);
  StatusOr<CsiContext*> CreateContext(const CsiRequirements& requirements) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ExtendContext(CsiContext& context, const CsiRequirements& requirements) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SetUpContext(CsiContext& context, const CsiRequirements& requirements) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SecureContext(CsiContext& context, const CsiRequirements& requirements);
  Status DestroyContext(CsiContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CheckCanProcess(const CsiContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerUpLocked();
  Status UpdateDpmVote() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::shared_ptr<DpmBandwidthController> dpm_;
  SecureOperationController* const secure_operation_controller_;
  const std::unique_ptr<CsiDevice> device_;
  const std::unique_ptr<CsiSensorBlockers> blockers_;
  const std::unique_ptr<CsiEventDispatcher> dispatcher_;
  PowerCount power_;

  // The processing lock: taken before the dispatcher's, never by the event thread, and not held while frames are waited
  // for, so that one camera costs another none.
  mutable Mutex mutex_;
  CondVar context_destroyed_;
  std::vector<Binding> bindings_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  bool hang_recovery_in_progress_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
