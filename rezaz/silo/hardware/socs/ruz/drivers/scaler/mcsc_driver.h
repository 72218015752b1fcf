// The driver of the multi-channel scaler, and of the single-channel one. All cameras share it, each stream through a
// context; their batches run one after the other, in the order in which they came. For the scaler controller, and for
// the stream-interface controller, which keeps the block powered.
#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/scaler/scaler_requirement.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_sequence.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/blocks_engine.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/scaler_adapter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/scaler_event_handler.h"
#include "rezaz/utils/scaler/scaler_spec_provider.h"

namespace rezaz {

struct ScalerProcessingContext;

// Thread-safe. Fences are signalled under its lock: their listeners must not call it.
class McscDriver : public ScalerSpecProvider {
 public:
  // `secure_operation` may be null, and otherwise outlives all contexts, which hold its sessions.
  McscDriver(ScalerKind kind, std::unique_ptr<QmisClientWithEventThread> client,
             std::shared_ptr<DpmBandwidthController> dpm, ChipRevision chip_revision,
             SecureOperationController* secure_operation = nullptr);
  ~McscDriver() override;

  std::string GetName() const { return name_; }  // "ruz-mcsc" or "ruz-scsc"
  std::vector<ScalerSpec> GetScalerSpecs() const override;
  bool IsPoweredUp() const { return power_.users() > 0; }

  // The first context powers the block up. OutOfRange for too many outputs, ResourceExhausted for a fifteenth context
  // that processes. A failure leaves nothing behind.
  StatusOr<ScalerProcessingContext*> AcquireProcessingContext(const ScalerRequirement& requirement);
  // Waits for the context's batches; it stays acquired only when that runs out, with DeadlineExceeded.
  Status ReleaseProcessingContext(ScalerProcessingContext* context);
  // Standby waits for the context's batches like a release.
  Status UpdatePowerMode(ScalerProcessingContext* context, PowerMode mode);

  // Frames without input and outputs are left out of the batch. After an error in what was given nothing is queued;
  // otherwise the outputs' fences tell how the batch ended. Without `async` it waits for them, and passes a
  // DeadlineExceeded on; it then runs the batch itself when no other is before it. `dump` may be null.
  Status Process(ScalerProcessingContext* context, bool async, const ScalerBatch& batch, CamDataDump* dump = nullptr);

  // Cancels the context's batches; the block writes to none of their buffers afterwards.
  Status Flush(ScalerProcessingContext* context);

  // A batch whose link did not deliver leaves the block waiting, since the link must be flushed before it is reset.
  // Does nothing when the block has been reset meanwhile.
  Status ResetAfterLinkTimeout();

 private:
  struct ScalerFrameConfig {
    ScalerProcessingContext* context;
    ScalerSequence sequence;
    ScalerBatch images;
  };

  Status PowerUp();
  Status PowerDown();
  Status StartStreaming();
  Status StopStreaming();
  Status Admit(std::unique_ptr<ScalerProcessingContext>& context);

  void ProcessingThreadLoop();
  Status OnEvent(const QmisEvent& event);

  std::unique_ptr<ScalerProcessingContext> Remove(ScalerProcessingContext* context)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UseSlcPartition(const std::shared_ptr<CachePartition>& partition) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateClockAndBandwidth() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status WaitForPendingRequests(const ScalerProcessingContext* context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void RunNextBatch() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void OnFrameEnd(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FailRunningBatch(const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FinishRunningBatch(const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FinishFrame(const ScalerFrameConfig& config, const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SwReset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Reset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SetIrqEventsEnabled(bool enabled);

  const std::string name_;
  const IspSubipId sub_ip_;
  const std::unique_ptr<QmisClientWithEventThread> io_;
  SecureOperationController* const secure_operation_;
  const ScalerAdapter adapter_;
  const BlocksEngine engine_;
  const ScalerEventHandler event_handler_;
  const bool debug_logging_;
  const bool tracing_;

  // Their locks come before mutex_.
  PowerCount power_;
  PowerCount streaming_;  // interrupts and the processing thread
  std::thread thread_;

  Mutex mutex_;
  CondVar batch_ended_;
  CondVar thread_needed_;  // a batch has come, or may begin now, or the thread is to stop
  std::list<std::unique_ptr<ScalerProcessingContext>> contexts_ ABSL_GUARDED_BY(mutex_);
  std::deque<ScalerFrameConfig> pending_ ABSL_GUARDED_BY(mutex_);
  std::optional<ScalerFrameConfig> running_ ABSL_GUARDED_BY(mutex_);
  bool has_runner_ ABSL_GUARDED_BY(mutex_) = false;  // a thread that has not yet left RunNextBatch
  bool stop_thread_ ABSL_GUARDED_BY(mutex_) = false;
  // The block must be reset before its next batch. Whoever ends a batch early resets it at once, and this stays set
  // only when that fails. But when a batch over a link times out or reports an error, the link must be flushed first:
  // the controller does so and calls ResetAfterLinkTimeout. Where that does not come, the next flush, the release of a
  // context or the next batch makes up for it. SwReset is the reset alone; Reset also enables the interrupts anew.
  bool needs_reset_ ABSL_GUARDED_BY(mutex_) = false;
  int64_t last_reset_ns_ ABSL_GUARDED_BY(mutex_) = 0;  // boot clock; earlier events belong to batches that are gone
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  SlcSsmt slc_ssmt_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<CachePartition> slc_partition_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<CommonProfilerAdapter> profiler_ ABSL_GUARDED_BY(mutex_);

  std::unique_ptr<EventThreadHandle> event_thread_;
};

}  // namespace rezaz
