// The driver of the image pipe, which develops raw images into YUV. All cameras share it, each through a context; their
// batches run one after the other, in the order in which they came. For the raw-to-YUV controller, and for the
// stream-interface controller, which keeps the pipe powered.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/power_count.h"
#include "rezaz/api/thread/time_triggered_task_pool.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_core.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame_queue.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_processing_context.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_resources.h"
#include "rezaz/utils/scaler/scaler_spec_provider.h"

namespace rezaz {

struct ItpResult {
  RawToYuvRequestSettings applied;  // after a success; with the tone curve that the pipe runs on
  bool is_hung = false;             // after an error: no batch succeeds until a flush
};

// Thread-safe. Fences are signalled under its locks: their listeners must not call it.
class ItpDriver : public ScalerSpecProvider {
 public:
  // `secure_operation` may be null, and otherwise outlives all contexts, which hold its sessions. A batch whose output
  // goes over a link waits for the merge block of that device id to start.
  ItpDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
            ChipRevision chip_revision, SecureOperationController* secure_operation = nullptr,
            std::optional<uint32_t> ztnr_merge_device_id = std::nullopt);
  ~ItpDriver() override;

  std::string GetName() const { return "ruz-itp"; }
  static bool IsSupportedYuvFormat(const HalImageFormat& format);
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {ItscDriver::GetOverallSpec()}; }

  // The first context powers the pipe up. A failure leaves nothing behind.
  StatusOr<ItpProcessingContext*> AcquireProcessingContext(const ItpRequirements& requirements);
  // Flushes if the context has batches left. It is gone also after an error.
  Status ReleaseProcessingContext(ItpProcessingContext* context);
  // Standby waits for the context's batches. The frame number is for the log.
  Status UpdatePowerMode(ItpProcessingContext* context, PowerMode mode, int64_t frame_number);

  // After an error in what was given, or in its submission, nothing is queued; otherwise the outputs' fences tell how
  // the batch ended. Without `async` it waits for them briefly.
  Status Process(ItpProcessingContext* context, bool async, const ItpFrame& frame, ItpResult& result);

  // Aborts the context's batches; the pipe writes to none of their buffers afterwards. Does nothing for a context in
  // standby.
  Status Flush(ItpProcessingContext* context);

 private:
  Status PowerUp() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerDown() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status EndFramesOf(const ItpProcessingContext* context, const Status& reason) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status RecoverFromHang() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status StartIfStopped() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status RequestSecureSessions(ItpProcessingContext& context) const;
  Status SwitchOutputMedium(ItpProcessingContext& context, const FrameConfiguration& config);
  Status CheckBacklog(const FrameConfiguration& config);
  Status Enqueue(const ItpFrame& frame, const std::shared_ptr<FrameConfiguration>& config, ItpResult& result);
  void ScheduleProgressCheck() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CheckProgress();

  const ChipRevision chip_revision_;
  const std::unique_ptr<QmisClientWithEventThread> io_;
  SecureOperationController* const secure_operation_;
  const bool debug_logging_;
  const bool dumps_registers_;
  const bool skips_flush_in_standby_;
  const int32_t profiler_mode_;
  const ItpCore core_;
  ItpResources resources_;

  // Comes before the queue's lock. The event thread never takes it, so its holder may wait for that thread.
  Mutex mutex_;
  ItpFrameBuilder builder_ ABSL_GUARDED_BY(mutex_);
  PowerCount power_ ABSL_GUARDED_BY(mutex_);
  bool cleanup_armed_ ABSL_GUARDED_BY(mutex_) = false;
  std::shared_ptr<CommonProfilerAdapter> profiler_ ABSL_GUARDED_BY(mutex_);
  std::list<std::unique_ptr<ItpProcessingContext>> processing_contexts_ ABSL_GUARDED_BY(mutex_);

  ItpFrameQueue queue_;

  // The last batch may have no successor whose caller would notice that it does not end.
  TimeTriggeredTaskPool timer_;
  const std::shared_ptr<TimeTriggeredTaskPool::Task> progress_check_;
};

}  // namespace rezaz
