// One write DMA of a context: schedules its batches for their frames, follows them through the hardware's events and
// signals each exactly once. Thread-safe; no lock is held while images are signalled.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_device.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_registers.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_wdma_registers.h"

namespace rezaz {

class CsiWdmaDriver {
 public:
  // `routing` is the context's, and holds a route with this id for as long as the object lives.
  CsiWdmaDriver(CsiDevice* device, const CsiRouting* routing, const std::optional<CsiWdmaRoute>* route);

  CsisWdmaId id() const { return id_; }
  const std::string& name() const { return name_; }  // "CsisDma0"
  const CsiWdmaRoute& route() const { return **route_; }

  Status EnableDmaEvents(bool enable);
  Status InitializeDma();
  Status ConfigureDmaBwLimiter(int64_t clock_hz);

  // Stops all channels and aborts what is in flight. Frames count from 0 again.
  void Disable(const Status& abort);

  // AlreadyExists when one of their images is in flight, or among them twice.
  Status CheckNotEnqueued(const std::vector<CsiDmaBatch>& batches) const;

  // Arms one batch for each of their channels, `num_frames` frames before `target_frame`, and gives the frame that they
  // will start with. After a failure none is in flight.
  StatusOr<int64_t> ConfigureDma(std::vector<CsiDmaBatch> batches, int64_t num_frames, int64_t target_frame,
                                 Duration target_frame_time);

  // A channel's events. They may be handled late, so the link's frames are counted by three clocks. Unless an interrupt
  // gets lost, none is ahead of the one before it:
  //   link_frame   the hardware's own, which shows where the link stands now
  //   seen_frame   the frame starts that were handled, and so where the link stood when the event was raised
  //   ended_frame  the frame ends that were handled
  // A DMA that is programmed at once does not follow the link, and has none of the first two.
  Status HandleFrameStart(int32_t channel, std::optional<int64_t> link_frame);
  void HandleFrameEnd(int32_t channel, std::optional<int64_t> seen_frame, int64_t ended_frame);
  void HandleLinkFrameEnd(int64_t frame);

  // Fail batches that will not be written: those of a transaction that failed, and those that should have begun with a
  // frame that is over.
  void HandleTransactionError(int64_t transaction_id, const Status& error);
  void CheckEnabledAtSof(int64_t ended_frame);

  // Takes back the batches whose transactions have not run. The others stay, as flushed; they end with `outcome`.
  void Flush(const Status& outcome);
  bool HasFlushedBatches() const;
  void SignalOnFlushTimeout();
  void DropFailedFirstBatch();  // which a flush has left to a sensor that may never start

  void AbortPendingBuffers(const Status& abort);
  bool IsIdle() const { return batches_in_flight_ == 0; }
  bool IsLastInflightBatchStarted() const;  // the sensor owes no further frame
  std::optional<int32_t> FindActiveChannel() const;
  void ForEachBatch(absl::FunctionRef<void(const CsiDmaBatch&)> visit) const;
  Status DumpDmaState() const;

 private:
  struct Schedule {
    int64_t target_frame = 0;
    std::optional<int64_t> transaction_id;
  };

  StatusOr<bool> SubmitBeforeFirstFrame(TransactionBuilder& transaction) const;  // false, and unchanged: too late
  StatusOr<Schedule> Submit(TransactionBuilder& transaction, int64_t num_frames, int64_t target_frame)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ScheduleDisable(const std::vector<CsiDmaBatch>& batches, int64_t frame);
  void DisableChannels();
  bool IsDmaActive(int32_t channel) const;
  Status CheckScheduleDelay(int32_t channel, int64_t batch_size) const;

  // Asks `end_batch` of each batch in flight, under the lock; takes those for which it is true out of the queues, and
  // signals them.
  void Complete(const Status& status, absl::FunctionRef<bool(CsiDmaBatch&)> end_batch);
  std::string LogPrefix() const;

  CsiDevice& device_;
  const CsiRouting& routing_;
  const std::optional<CsiWdmaRoute>* const route_;
  const CsisWdmaId id_;
  const std::string name_;
  const CsiWdmaRegisters registers_;
  std::atomic<int32_t> batches_in_flight_ = 0;  // until they are signalled
  std::atomic<uint32_t> frames_signalled_ = 0;

  mutable Mutex mutex_;  // also held while a batch is submitted, so that its events find it
  std::array<std::deque<CsiDmaBatch>, csi::kNumLogicalChannels> inflight_ ABSL_GUARDED_BY(mutex_);  // oldest first
  // The last batch's end was not seen in time, and may be the next to come, also long after.
  std::array<bool, csi::kNumLogicalChannels> awaits_earlier_end_ ABSL_GUARDED_BY(mutex_) = {};
  int64_t frame_count_ ABSL_GUARDED_BY(mutex_) = 0;  // the latest target
  uint32_t configurations_ ABSL_GUARDED_BY(mutex_) = 0;
  uint32_t limiter_cycles_per_us_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
