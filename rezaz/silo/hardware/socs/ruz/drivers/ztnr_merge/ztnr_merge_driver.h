// The driver of the block that merges each frame with the one before it, and sharpens the result. All cameras share it,
// each through contexts; their batches run one after the other, in the order in which they came. For the merge
// controller, and for the stream-interface controller, which keeps the block powered.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_requirement.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/qmis/qmis_event_history.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_cache_paths.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_cmd_processor.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_events.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_builder.h"

namespace rezaz {

// Thread-safe. Fences are signalled under its lock: their listeners must not call it. A context that it does not know
// is fatal.
class ZtnrMergeDriver {
 public:
  ZtnrMergeDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
                  ChipRevision chip_revision);
  ~ZtnrMergeDriver();

  std::string GetName() const { return "ruz-ztnr-merge"; }
  uint32_t GetDeviceId() const { return io_->GetDeviceId(); }  // whose frame starts the image pipe waits for
  bool IsFormatSupported(const HalImageFormat& input, const HalImageFormat& output) const;

  // The first context powers the block up. ResourceExhausted for the sixteenth. A failure leaves nothing behind.
  StatusOr<ZtnrMergeProcessingContext*> AcquireProcessingContext(const ZtnrMergeRequirement& requirement);
  // Flushes if the context has batches left. It is gone also after an error.
  Status ReleaseProcessingContext(ZtnrMergeProcessingContext* context);
  // Standby waits for the context's batches; if that takes too long it says whether they need a flush.
  Status UpdatePowerMode(ZtnrMergeProcessingContext* context, PowerMode mode, int64_t frame_number,
                         bool* require_flush);

  // After an error in what was given, or in its submission, nothing is queued and the outputs are left alone; otherwise
  // their fences tell how the batch ended. Unless the context is `async`, it waits for them. A batch that is only
  // sharpened fails its denoised outputs. `performance` may be null.
  Status Process(ZtnrMergeProcessingContext* context, const ZtnrMergeInputs& inputs, ZtnrMergeOutputs& outputs,
                 const NodePerformanceAnalyzer* performance = nullptr);

  // Cancels the context's batches, up to that frame if one is given; the block writes to none of their buffers
  // afterwards. One that hangs is cancelled whoever it belongs to.
  Status Flush(ZtnrMergeProcessingContext* context, std::optional<int64_t> frame_number = std::nullopt);

  std::string Dump() const;

 private:
  Status PowerUp();
  Status PowerDown();
  Status SetEventsEnabled(bool enabled);
  Status Admit(std::unique_ptr<ZtnrMergeProcessingContext>& context);
  Status WaitForOutputs(const ZtnrMergeProcessingContext& context, const ZtnrMergeInputs& inputs,
                        ZtnrMergeOutputs& outputs, bool denoises) const;
  Status OnEvent(const QmisEvent& event);
  Status OnMissedInterrupt(const EventId& missed);

  std::unique_ptr<ZtnrMergeProcessingContext> Remove(ZtnrMergeProcessingContext* context)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CheckContext(const ZtnrMergeProcessingContext* context) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status CheckReady(const ZtnrMergeProcessingContext& context, bool& require_flush)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateClockAndBandwidth(float util_factor) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status VoteIfIdle() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ReleaseUnusedCachePaths() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ReleaseUnusedCachePathsIfIdle() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void SetDmaErrorEventsEnabled(bool enabled) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void OnFrameStart(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void OnFrameEnd(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status OnFrameDone(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const ChipRevision chip_revision_;
  const std::unique_ptr<QmisClientWithEventThread> io_;
  const ZtnrMergeFrameControl frame_control_;
  const ZtnrMergeEventHandler event_handler_;
  const float dpm_util_factor_;
  const bool enable_tracing_;

  PowerCount power_;  // its lock comes before mutex_

  mutable Mutex mutex_;
  CondVar batch_ended_;
  ZtnrMergeFrameBuilder frame_builder_ ABSL_GUARDED_BY(mutex_);
  ZtnrMergeCmdProcessor command_processor_ ABSL_GUARDED_BY(mutex_);
  ZtnrMergeCachePaths cache_paths_ ABSL_GUARDED_BY(mutex_);
  BlockVoter voter_ ABSL_GUARDED_BY(mutex_);
  std::list<std::unique_ptr<ZtnrMergeProcessingContext>> contexts_ ABSL_GUARDED_BY(mutex_);
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  bool is_hung_ ABSL_GUARDED_BY(mutex_) = false;
  bool dma_error_events_enabled_ ABSL_GUARDED_BY(mutex_) = true;
  int32_t frames_to_log_ ABSL_GUARDED_BY(mutex_);  // in detail; -1: all
  bool dumps_registers_ ABSL_GUARDED_BY(mutex_);   // once
  std::unique_ptr<CommonProfilerAdapter> profiler_ ABSL_GUARDED_BY(mutex_);
  // Ties a frame's end to its start in traces and profiles: the interrupts' own counts differ once an end was lost.
  int32_t ended_frames_ ABSL_GUARDED_BY(mutex_) = 0;
  QmisEventHistory event_history_{"Ztnr Merge", 100, 50, QmisEventHistory::ThreadSafety::kThreadSafe};

  std::unique_ptr<EventThreadHandle> event_thread_;
};

}  // namespace rezaz
