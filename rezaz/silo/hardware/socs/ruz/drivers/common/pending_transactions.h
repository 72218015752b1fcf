// The transactions of a driver whose answers have not come yet. Thread-safe.
#pragma once

#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {

class PendingTransactions {
 public:
  explicit PendingTransactions(QmisClient* client) : client_(client) {}

  // The id is known before the event thread can look for it. With more than one attempt, a trigger counter that has
  // passed moves on to the next.
  TransactionSubmitResult Submit(TransactionBuilder& transaction, int32_t attempts = 1);

  // For an answer. False when no such transaction was waiting for one.
  bool Complete(int64_t id);

  // When the device goes off: what is pending may never be answered, or after the next power-up.
  void ForgetAll();

 private:
  QmisClient* const client_;
  Mutex mutex_;
  absl::flat_hash_set<int64_t> ids_ ABSL_GUARDED_BY(mutex_);
  int64_t newest_forgotten_ ABSL_GUARDED_BY(mutex_) = -1;  // the kernel counts its ids up
};

}  // namespace rezaz
