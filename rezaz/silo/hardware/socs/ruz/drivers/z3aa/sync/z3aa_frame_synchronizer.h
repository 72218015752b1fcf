// The book-keeping of one pipeline: which frame number, shadow set and trigger count the next frame gets, and which of
// the submitted frames an interrupt belongs to.
//
// Frames alternate between two shadow register sets. A frame's transaction runs at the start of the frame before it,
// programs the idle set and asks for a switch, which the hardware makes at the next start. Software learns only
// afterwards whose programming was taken; from that it drops what can no longer complete and moves its numbers on.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>

#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_event_logger.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/sync/z3aa_frame_record.h"

namespace rezaz {

// Frame numbers are those of the hardware's counter, which runs on from session to session while the engine is powered.
struct SofSyncState {
  int32_t next_shadow_set = 0;
  int64_t next_frame_number = 1;
  int64_t last_sw_process_call = -1;
  int64_t next_trigger_count = 0;
  int64_t last_hw_frame_num = -1;
  int64_t last_sw_sof_event_count = -1;  // of the synchronisation event
  int64_t last_hw_sof_event_count = -1;  // of the interrupt
  std::array<int64_t, kZ3aaNumShadowSets> last_valid_frame = {-1, -1};
  int64_t last_batch_recovery = -1;  // batches are being realigned up to this frame
  int64_t num_frames_dropped = 0;
  int64_t session_first_frame_number = 1;
  SofSyncRecord last_sof_sync;
};
std::ostream& operator<<(std::ostream& out, const SofSyncState& state);

// "[4 5 6]"
std::string FormatFrameNumbers(const Z3aaFrameQueue& frames);

// Knows neither kernel nor locks.
class Z3aaFrameSynchronizer {
 public:
  class Pipeline {
   public:
    // Signals the outputs that are still pending.
    virtual void Abandon(Z3aaFrameRecord& frame, const Status& status) = 0;
    // False when the transaction has run.
    virtual bool CancelTransaction(Z3aaFrameRecord& frame) = 0;
    // Internal when an output is pending.
    virtual Status CheckOutputsSignalled(const Z3aaFrameRecord& frame) const = 0;

   protected:
    ~Pipeline() = default;
  };

  struct PipelineState {
    bool enabled = true;
    bool blocks_sensor = false;
  };

  Z3aaFrameSynchronizer(std::string name, Z3aaInterrupt start_of_frame, Z3aaInterrupt end_of_frame, Pipeline& pipeline);

  const SofSyncState& state() const { return state_; }
  const Z3aaFrameQueue& pending_requests() const { return pending_requests_; }
  // Those that have left without completing, and whose programming the hardware may still take.
  const Z3aaFrameQueue& dropped_frames() const { return dropped_frames_; }
  bool IsSubmitted(int64_t target_frame) const {
    return state_.session_first_frame_number + target_frame <= state_.next_frame_number;
  }

  // Goes on from what the hardware reported last. Answers whether the first frame may still be left unprogrammed.
  // `from_memory`: frames run as they are submitted, and no start is reported.
  bool BeginSession(int32_t batch_size, bool from_memory, bool may_drop_first_frame);

  // Makes `target_frame`, counted from the session's first frame, the next one. NotFound when it has passed, or has
  // been submitted: only defaults are replaced, as long as no frame of the session has started.
  Status AlignWithTarget(std::optional<int64_t> target_frame);
  void AssignNextFrame(Z3aaFrameRecord& frame) const;
  bool MustWaitForTrigger(const Z3aaFrameRecord& frame) const;
  void OnSubmitted(std::unique_ptr<Z3aaFrameRecord> frame);
  // The frame's number stays used.
  void OnSubmitFailed(const Status& status, int64_t kernel_sof_count);

  // The frame that waited for it, which no longer does; null when there is none.
  Z3aaFrameRecord* TakeInterrupt(Z3aaInterrupt interrupt, int64_t event_count);
  void ReturnCompletedRequests();
  void OnSofSync(const SofSyncRecord& sync, const PipelineState& pipeline);

  // Abandons all pending frames. Those whose transactions had not run are forgotten, and their numbers used again.
  void CancelPendingTransactions();
  void ClearPendingRequests(std::string_view reason);
  // Signals what is pending as long as the sensor has not started, which it may never do. The frames stay.
  void FailUnstartedFrames();
  // Drops what a drain has left pending; the next session then overwrites a set that is stuck. `rest_never_comes`: it
  // is no fault that something is left, since the sensor stops.
  void FinishDrain(bool rest_never_comes);
  // Lets go of all buffers; the hardware must not take an old programming afterwards.
  void ForgetFrames();
  // The same for the dropped frames of one camera. False when there are none.
  bool ForgetDroppedFrames(const CameraId& camera);
  void OnPowerDown();

  // Of the frames since the last summary.
  void LogFrameDropRate(int64_t up_to_frame);
  void DumpEvents(std::ostream& out) const;

 private:
  void WithdrawUnusedDefaults();
  bool LogAnomalies(const SofSyncRecord& sync, const PipelineState& pipeline) const;
  void HandleLostStarts(const SofSyncRecord& sync);
  void HandleHwAheadOfSw(const SofSyncRecord& sync, const PipelineState& pipeline);
  void ReconcileFrame(const SofSyncRecord& sync);
  void ReconcileBatch(const SofSyncRecord& sync);
  void CatchUpWithBatch(const SofSyncRecord& sync);
  Z3aaFrameRecord* ReviveProgrammedFrame(const SofSyncRecord& sync);
  void HandleHwDroppedFrame(int64_t frame_number, bool abandon);
  void AbandonOverdueRequests(const SofSyncRecord& sync);
  void RetireStaleRequests(const SofSyncRecord& sync);  // that a later frame has overtaken
  void RecycleStaleFrames(const SofSyncRecord& sync);   // dropped ones whose shadow set has been overwritten
  void DropPendingRequests(std::string_view reason);
  bool IsOver(size_t position) const;
  void Abandon(Z3aaFrameRecord& frame, std::string_view reason);

  const std::string name_;
  const Z3aaInterruptMask start_of_frame_;
  const Z3aaInterruptMask end_of_frame_;
  Pipeline& pipeline_;

  int32_t batch_size_ = 1;
  bool from_memory_ = false;
  bool may_drop_first_frame_ = false;
  bool stale_programming_ = false;  // a drain has left a frame's settings in a shadow set
  SofSyncState state_;
  Z3aaFrameQueue pending_requests_;
  Z3aaFrameQueue dropped_frames_;
  std::unique_ptr<Z3aaEventLogger> logger_;
  int64_t summarized_up_to_ = 0;
};

}  // namespace rezaz
