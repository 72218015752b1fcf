// The driver of one warp engine. Streams share it, each through a context; their batches run one after the other, and
// the end of one starts the next. For the mesh-warp controller, and for the stream-interface controller, which keeps
// the engine powered.
#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/controllers/secure_operation/secure_operation_controller.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_adapter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/gdc_batch_program.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/mesh_warp_resource.h"

namespace rezaz {

struct GdcProcessingContext;

// Thread-safe. Fences are signalled under its lock: their listeners must not call it. A context that it does not know
// is fatal.
class CommonGdcDriver {
 public:
  // `index` is 0 or 1. `secure_operation` may be null, and otherwise outlives all contexts, which hold its sessions.
  CommonGdcDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
                  ChipRevision chip_revision, uint32_t index, SecureOperationController* secure_operation = nullptr);
  ~CommonGdcDriver();

  std::string GetName() const { return name_; }  // "ruz-common-gdc0"

  // The first context powers the engine up. All that write through the cache must bring the same partition. A failure
  // leaves nothing behind.
  StatusOr<GdcProcessingContext*> AcquireProcessingContext(const GdcRequirement& requirement);
  // Waits a little for the context's batches and gives up the rest. The context is gone whatever the result.
  Status ReleaseProcessingContext(GdcProcessingContext* context);
  // Standby waits for the context's batches like a release.
  Status UpdatePowerMode(GdcProcessingContext* context, PowerMode mode);

  // After an error nothing is queued and the outputs are left alone; otherwise their fences tell how the batch ended,
  // and without `async` so does the result. With `hw_dma_sync` it first waits until the consumer is ready: Cancelled
  // when that declines.
  Status Process(GdcProcessingContext* context, bool async, bool hw_dma_sync, const GdcProcessInput& input,
                 std::span<const std::shared_ptr<Image>> outputs);

  // While it is set, Process answers Cancelled.
  void SetInFlushing(GdcProcessingContext* context, bool in_flushing);
  // Gives up the context's batches; the engine writes to none of their buffers afterwards.
  Status Flush(GdcProcessingContext* context);
  // The same for the batch that writes `output`, if it has not ended; for a caller whose patience has.
  void TimeOut(const Image& output);

  // Fails the running batch. FailedPrecondition while the engine is off.
  Status Reset();

 private:
  struct GdcFrameConfig {
    GdcProcessingContext* context;
    GdcBatch images;
    std::unique_ptr<MeshWarpResource> resource;
    IoEntryVec program;
  };

  Status PowerUp();
  Status PowerDown();
  Status Admit(std::unique_ptr<GdcProcessingContext>& context);
  Status WaitForConsumer(Image& output);
  Status OnEvent(const QmisEvent& event);

  void CheckContext(const GdcProcessingContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::unique_ptr<GdcProcessingContext> Remove(GdcProcessingContext* context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::shared_ptr<CachePartition> GetSlcPartition() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateDpmRequirements() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<GdcFrameConfig> BuildFrameConfig(GdcProcessingContext& context, const GdcProcessInput& input, GdcBatch batch,
                                            bool votf) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartIfIdle() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Submit(GdcFrameConfig& config) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status HandleFrameDone() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void DrainContext(GdcProcessingContext* context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  template <typename Predicate>
  void Abandon(Predicate is_meant, const Status& of_pending, const Status& of_inflight)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  GdcFrameConfig TakeInflight() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Finish(GdcFrameConfig config, const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ResetEngine() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::string name_;
  const uint32_t index_;
  const bool is_pro_;
  const std::shared_ptr<QmisClientWithEventThread> client_;
  const std::unique_ptr<GdcAdapter> adapter_;
  SecureOperationController* const secure_operation_;
  const bool tracing_;
  const int32_t read_mo_override_;
  const bool uses_command_queue_;

  PowerCount power_;  // its lock comes before mutex_

  Mutex mutex_;
  CondVar batch_ended_;
  std::list<std::unique_ptr<GdcProcessingContext>> contexts_ ABSL_GUARDED_BY(mutex_);
  std::deque<GdcFrameConfig> pending_ ABSL_GUARDED_BY(mutex_);  // empty while nothing is in flight
  std::optional<GdcFrameConfig> inflight_ ABSL_GUARDED_BY(mutex_);
  int32_t batches_since_reset_ ABSL_GUARDED_BY(mutex_) = 0;
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  bool needs_reset_ ABSL_GUARDED_BY(mutex_) = false;
  int64_t last_reset_ns_ ABSL_GUARDED_BY(mutex_) = 0;  // boot clock; earlier events belong to batches that are gone
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  SlcSsmt read_streams_ ABSL_GUARDED_BY(mutex_);
  SlcSsmt write_streams_ ABSL_GUARDED_BY(mutex_);

  std::unique_ptr<EventThreadHandle> event_thread_;
};

}  // namespace rezaz
