/*
 * Tracks transaction ids from submission to answer, and accepts late answers to forgotten ones.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/pending_transactions.h"

#include <algorithm>

namespace rezaz {

TransactionSubmitResult PendingTransactions::Submit(TransactionBuilder& transaction, int32_t attempts) {
  // Held across the submission, so a Complete for a very quick answer waits until the id is in the
  // set.
  const MutexLock lock(mutex_);
  TransactionSubmitResult result =
      attempts > 1 ? transaction.SubmitWithRetry(client_, attempts) : transaction.Submit(client_);
  if (result.status.ok()) ids_.insert(result.transaction_id);
  return result;
}

bool PendingTransactions::Complete(int64_t id) {
  const MutexLock lock(mutex_);
  // After 5 and 7 were forgotten, a late answer for 5 still counts as known.
  return ids_.erase(id) != 0 || id <= newest_forgotten_;
}

void PendingTransactions::ForgetAll() {
  const MutexLock lock(mutex_);
  for (const int64_t id : ids_) newest_forgotten_ = std::max(newest_forgotten_, id);
  ids_.clear();
}

}  // namespace rezaz
