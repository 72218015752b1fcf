// Programs one path, Bayer or phase detection, of one context of the statistics engine, and completes each frame's
// outputs as the interrupts come. For the driver:
//
//   Acquire, ConfigureFrame ..., Disable, Drain, Release; between Acquire and Release also Enable again.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/event_watchdog.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/sensor_blocker.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/blocks/z3aa_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_synchronizer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_buffer_allocator.h"

namespace rezaz {

class TransactionBuilder;

// Which of the frames that the hardware has already a stop waits for.
enum class AwaitedFrames {
  kAll,
  kBegun,  // the sensor stops before the others
  kNone,   // the sensor is paused, and the hardware about to be reset
};

// Thread-safe. Outputs are signalled under its lock, so their listeners must not call it.
class Z3aaPipeline : private Z3aaFrameSynchronizer::Pipeline {
 public:
  // The pointers outlive the pipeline.
  struct Params {
    QmisClientWithEventThread* io;
    int context_index;
    const Z3aaBufferAllocator* buffer_allocator;
    WatchdogHandler hang_callback;
  };

  // What comes with a frame's settings.
  struct Request {
    const Z3aaStatisticsOutputs& outputs;
    const std::vector<Z3aaInternalBuffers>& dma_outs;  // one set for each frame of the batch
    std::optional<int64_t> target_frame;               // the session's first is 1
    Z3aaDmaInputConfig input = {};
    const CsrSwRegistersValue* global_csrs = nullptr;  // to check the frame against
  };

  virtual ~Z3aaPipeline();

  const std::string& GetId() const { return id_; }  // "Bayer0"
  bool IsAcquired() const;
  bool IsEnabled() const;
  bool IsIdle() const;  // no frame is pending

  // Also enables it.
  Status Acquire(const Z3aaRequirements& requirements);
  // Until a frame is programmed; not at all when the hardware still holds one of such a stream.
  Status BlockSensorStart();
  void ReleaseSensorStartBlocker(const Status& status);
  Status Enable();

  // Answers the frame's number. After a failure the caller signals the outputs.
  StatusOr<int64_t> ConfigureFrame(const Z3aaFrame& frame, const Request& request);
  // Keeps the hardware running through a frame that nobody has configured. Nothing to do unless it is acquired.
  Status ConfigureDefaultsAndDropHwOutputs(int64_t target_frame);
  StatusOr<Z3aaBufferDescriptor> MakeDefaultBufferDescriptor() const;
  // Those of this path that are still pending.
  virtual void SignalOutputs(const Z3aaStatisticsOutputs& outputs, const Status& status) const = 0;
  Status ProcessEvent(const QmisEvent& event);
  // Until no frame is pending, for at most the drain time-out.
  void WaitUntilIdle();

  void FailUnstartedFrames() {
    const MutexLock lock(mutex_);
    sync_.FailUnstartedFrames();
  }
  void Disable(bool cancel_pending);
  Duration GetDrainTimeout() const;
  // Fails all pending frames, after waiting for the awaited ones up to `timeout` after `start`. The buffers of the rest
  // are kept until the hardware can no longer use them.
  Status Drain(AwaitedFrames awaited, Duration timeout, std::chrono::steady_clock::time_point start);
  // `graph_stopped`: the sensor is off and the buffers' allocator is about to go, so none is kept.
  Status Release(bool graph_stopped);
  // The same for what a camera has left behind in earlier releases. Its sensor is off.
  void ForgetFrames(const CameraId& camera);
  void OnPowerDown();

  void DumpState(std::ostream& out) const;
  void DumpLastRequestCsrs(std::ostream& out) const;

 protected:
  // The constants in which the paths differ.
  struct Path {
    std::string_view name;
    int max_contexts;
    Z3aaInterrupt start_of_frame;
    Z3aaInterrupt end_of_frame;
    Z3aaAnswers frame_sync_answers;
    Z3aaAnswers config_answers;
    uint32_t (*sync_offset)(int context);
    int first_valid_bit;
    uint32_t hw_enable;  // in a bank
    uint32_t frame_id;   // in a bank
    bool Z3aaRequirements::* enabled;
    Size Z3aaRequirements::* input_size;
  };

  Z3aaPipeline(const Path& path, Z3aaBlockList blocks, Params params);

  bool trace_enabled() const { return enable_trace_; }

  // All of these run under the lock.
  virtual void AddFixedDefaults(Z3aaRegisterValues& values, const Z3aaRequirements& requirements) const = 0;
  virtual void ProgramBatchMode(Z3aaBlockJob& job) const = 0;
  // Fatal when the blocks disagree.
  virtual void CheckConfiguration(const Z3aaRegisterValues& values, const Z3aaRequirements& requirements,
                                  const CsrSwRegistersValue* global_csrs) const = 0;
  // InvalidArgument unless there is an output for exactly the enabled blocks.
  virtual Status ValidateOutputs(const Z3aaFrameRecord& frame) const = 0;
  virtual Z3aaInterruptMask GetExpectedInterrupts(const Z3aaRegisterValues& values) const = 0;
  // Signals what the interrupt completes, with an error if its data is bad.
  virtual Status HandleEvent(Z3aaInterrupt interrupt, Z3aaFrameRecord& frame, const Z3aaRequirements& requirements) = 0;
  virtual void PrintRegisters(std::ostream& out, const Z3aaRegisterValues& values) const = 0;
  virtual void PrintOutputs(std::ostream& out, const Z3aaStatisticsOutputs& outputs) const = 0;

  // The hardware latches a path's batch size while its enable bit is pulsed.
  static void PulseBatchMode(Z3aaBlockJob& job, const BatchModeCommonValue& value);

 private:
  bool CanGracefullyDropFirstFrame(const Z3aaRequirements& next) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status SubmitSofSyncTransaction() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Z3aaRegisterValues GetDefaultConfiguration() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Without `frame`, with the defaults.
  StatusOr<int64_t> Configure(const Z3aaFrame* frame, const Request& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status BuildAndSubmit(const Z3aaFrame* frame, Z3aaFrameRecord& record, const CsrSwRegistersValue* global_csrs)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  TransactionBuilder NewFrameTransaction() const;
  void ProgramShadowSetSwitch(Z3aaFrameRecord& record, IoEntryBuilder& entries) const;
  void SubmitLateShadowSetSwitch(Z3aaFrameRecord& record) const;
  Status Submit(Z3aaFrameRecord& record, TransactionBuilder& transaction) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void DumpCsrs(const Z3aaFrameRecord& record, const CsrSwRegistersValue* global_csrs)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Status HandleInterrupt(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status HandleAnswer(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status HandleSofSyncEvent(const QmisEvent& event) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void LogSofSync(const SofSyncRecord& sync) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void OnEndOfFrame(const Z3aaFrameRecord& frame, int64_t event_count) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // `frames`: until it comes. The sensor may run through some that nobody has asked for.
  void Watch(Z3aaInterrupt interrupt, int64_t frames = 1) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Unwatch(Z3aaInterrupt interrupt) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Duration GetWatchdogTimeout(int64_t frames) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // `number` is below the session's first frame plus that many.
  bool IsEarly(int64_t number, int frames) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // False: frames are left that it has waited for.
  bool WaitForPending(std::chrono::steady_clock::time_point deadline, bool begun_only)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::string PendingText() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  void Abandon(Z3aaFrameRecord& frame, const Status& status) final;
  bool CancelTransaction(Z3aaFrameRecord& frame) final;

  const Path& path_;
  const Z3aaBlockList blocks_;
  const Params params_;
  const std::string id_;
  const std::set<int64_t> late_frames_;
  const std::set<int64_t> frames_to_drop_;
  const bool enable_trace_;
  const bool dump_csrs_;
  const bool log_csrs_;
  const int32_t max_csr_dumps_;
  SensorBlocker sensor_start_blocker_;
  LogRateLimiter submission_log_{5};
  LogRateLimiter summary_log_{5};

  mutable Mutex mutex_;
  CondVar idle_;  // no frame is pending, or one has gone on while the pipeline drains
  bool acquired_ ABSL_GUARDED_BY(mutex_) = false;
  bool enabled_ ABSL_GUARDED_BY(mutex_) = false;
  bool drained_ ABSL_GUARDED_BY(mutex_) = false;
  // With a frame of requirements_, in this session or in one before it that had the same stream.
  bool programmed_ ABSL_GUARDED_BY(mutex_) = false;
  bool use_watchdog_ ABSL_GUARDED_BY(mutex_) = false;
  Z3aaRequirements requirements_ ABSL_GUARDED_BY(mutex_);
  Z3aaRegisterValues block_defaults_ ABSL_GUARDED_BY(mutex_);
  Z3aaTableCache tables_ ABSL_GUARDED_BY(mutex_);
  Z3aaFrameSynchronizer sync_ ABSL_GUARDED_BY(mutex_);
  std::optional<int64_t> sof_sync_transaction_ ABSL_GUARDED_BY(mutex_);  // from the first session to the power-down
  int32_t csr_dumps_ ABSL_GUARDED_BY(mutex_) = 0;
  Duration latest_frame_duration_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
