// The driver of the block that aligns frames. All cameras share it, each through a context; their batches run one after
// the other, in the order in which they came. For the align controller.
#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch_builder.h"
#include "rezaz/utils/profiling/isp_performance_analyzer.h"

namespace rezaz {

class RuzZtnrAlignDriver;

// One stream's share of the block, which is powered while there is one. Flush may be called while another thread
// processes. Fences are signalled under the driver's lock: their listeners must not call it.
class RuzZtnrAlignDriverContext {
 public:
  RuzZtnrAlignDriverContext(RuzZtnrAlignDriver& driver, const ZtnrAlignProcessingRequirements& requirements);
  // Flushes.
  ~RuzZtnrAlignDriverContext();
  RuzZtnrAlignDriverContext(const RuzZtnrAlignDriverContext&) = delete;
  RuzZtnrAlignDriverContext& operator=(const RuzZtnrAlignDriverContext&) = delete;

  // `tuning` has an entry for each exposure. After an error nothing is queued, and only maps that are bypassed have
  // been signalled; otherwise the maps' fences tell how the batch ended.
  Status Process(const ZtnrAlignControllerInput& input, std::span<const ZtnrAlignTuningInputs> tuning,
                 ZtnrAlignControllerOutput& output, Allocator& allocator);

  // Fails the batches that wait. The one that runs is given a moment to end, unless a property says that it is to be
  // stopped; the block writes to none of their buffers afterwards.
  Status Flush();

  // Standby waits for the batches: DeadlineExceeded when that takes too long, and the mode stays.
  Status UpdatePowerMode(PowerMode mode, int64_t frame_number);

 private:
  friend class RuzZtnrAlignDriver;

  RuzZtnrAlignDriver& driver_;
  const ZtnrAlignProcessingRequirements requirements_;
  const IspPerformanceAnalyzer performance_;
  PowerHold power_;

  // Guarded by the driver's lock.
  PowerMode dpm_mode_ = requirements_.dpm_mode;
  int64_t read_bytes_ = 0;  // of a frame
  int64_t write_bytes_ = 0;
  int32_t unfinished_batches_ = 0;
};

// Thread-safe.
class RuzZtnrAlignDriver {
 public:
  RuzZtnrAlignDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
                     ChipRevision chip_revision);
  ~RuzZtnrAlignDriver();

  std::string GetName() const { return "ruz-ztnr-align"; }

  // The driver outlives its contexts. The first one powers the block up.
  StatusOr<std::unique_ptr<RuzZtnrAlignDriverContext>> AcquireProcessingContext(
      const ZtnrAlignProcessingRequirements& requirements);

 private:
  friend class RuzZtnrAlignDriverContext;

  struct Request {
    RuzZtnrAlignDriverContext* context;
    ZtnrAlignBatch batch;
    std::vector<int64_t> transaction_ids = {};  // none while it waits
    size_t exposures_left = batch.transactions.size();
    int64_t start_ns = 0;  // boot clock
  };

  Status PowerUp();
  Status PowerDown();
  Status SetEventsEnabled(bool enabled);
  Status Process(RuzZtnrAlignDriverContext& context, const ZtnrAlignControllerInput& input,
                 std::span<const ZtnrAlignTuningInputs> tuning, ZtnrAlignControllerOutput& output,
                 Allocator& allocator);
  Status Flush(RuzZtnrAlignDriverContext& context);
  Status UpdatePowerMode(RuzZtnrAlignDriverContext& context, PowerMode mode, int64_t frame_number);
  Status OnEvent(const QmisEvent& event);

  void ArmCleanup() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ResetBlock() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status RecoverBlock() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateClockAndBandwidth() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Start(Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StartNext() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status OnStartError(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status OnExposureDone(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CompleteMaps(const ZtnrAlignBatch& batch) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FailRunning(const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Finish(Request request, const Status& status) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::unique_ptr<QmisClientWithEventThread> io_;
  const bool debug_logging_;
  const bool tracing_;
  const bool flush_in_flight_;

  PowerCount power_;  // its lock comes before mutex_

  Mutex mutex_;
  CondVar batch_ended_;
  ZtnrAlignBatchBuilder builder_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  std::list<RuzZtnrAlignDriverContext*> contexts_ ABSL_GUARDED_BY(mutex_);
  std::deque<Request> requests_ ABSL_GUARDED_BY(mutex_);  // the first one runs
  uint64_t started_batches_ ABSL_GUARDED_BY(mutex_) = 0;
  bool needs_reset_ ABSL_GUARDED_BY(mutex_) = false;
  int64_t last_reset_ns_ ABSL_GUARDED_BY(mutex_) = 0;  // boot clock; earlier events belong to batches that are gone
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  std::unique_ptr<CommonProfilerAdapter> profiler_ ABSL_GUARDED_BY(mutex_);
  int32_t profiled_filters_ ABSL_GUARDED_BY(mutex_) = 0;
  QmisEventHistory event_history_{"Ztnr Align", 100, 50, QmisEventHistory::ThreadSafety::kThreadSafe};

  std::unique_ptr<EventThreadHandle> event_thread_;
};

}  // namespace rezaz
