// The pyramids of one context of the pre-processor, from their programming until they are signalled, which happens
// exactly once. Thread-safe; no lock is held while they are signalled.
//
// A batch has three transactions: its registers, at the start of the batch before it; its DMAs off again, at its own
// start; and the read of its motion at its end, whose answer completes it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_block_gp.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_core.h"

namespace rezaz {

void SignalTnrAlignData(const TnrAlignData& data, const Status& status);

class IppPyramidQueue {
 public:
  explicit IppPyramidQueue(const IppCore* core) : core_(*core), block_(core->index()) {}

  void Start(Size input_size, bool fro);  // batches count from 0 again
  void Stop(std::string_view reason);     // clears them, and refuses others until the next start

  // Programs the batch that follows `batches_before` others, or without that the next that is still in time, and gives
  // its number. After a failure nothing of it is left.
  StatusOr<int64_t> ConfigureGp(std::optional<int64_t> batches_before, const IppGpInput& input,
                                const TnrAlignData& outputs, CamDataDump* dump_data);

  // For any answer to a transaction of the context.
  void HandleAnswer(const QmisEvent& event, const TransactionResponse& response);

  // Both signal all batches as Cancelled. A flush keeps the memory of those that the hardware has, until they end.
  void Flush();
  void ClearGpData(std::string_view reason);
  bool AreAllFlushed() const;

  int64_t gp_counter() const { return gp_counter_; }  // the latest batch's number
  size_t size() const { return num_pending_; }

 private:
  struct IppPendingGp {
    TnrAlignData data;
    std::optional<int64_t> config_id;  // none for the first batch, which is written at once
    std::optional<int64_t> dma_disable_id;
    bool signalled = false;
    Status outcome;  // of its configuration
  };

  Status SubmitConfiguration(TransactionBuilder& transaction, bool exact, int64_t& batches_before, IppPendingGp& batch);
  Status SubmitDmaDisable(int64_t number, IppPendingGp& batch);
  StatusOr<int64_t> SubmitMotionRead(bool exact, int64_t& number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void CompleteBatch(const QmisEvent& event, const TransactionResponse& response);
  bool Cancel(std::optional<int64_t> transaction_id) const;
  void DisableDmaNow() const;

  const IppCore& core_;
  std::atomic<int64_t> gp_counter_ = 0;
  std::atomic<size_t> num_pending_ = 0;  // until they are signalled

  mutable Mutex mutex_;  // also held while a batch is submitted, so that its answers find it
  bool started_ ABSL_GUARDED_BY(mutex_) = false;
  IppBlockGp block_ ABSL_GUARDED_BY(mutex_);
  Size input_size_ ABSL_GUARDED_BY(mutex_);
  bool fro_ ABSL_GUARDED_BY(mutex_) = false;
  std::map<int64_t, IppPendingGp> pending_gps_ ABSL_GUARDED_BY(mutex_);  // by the id of their read
  // The two batches that the registers and their shadows may still point to.
  std::array<TnrAlignData, 2> configured_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
