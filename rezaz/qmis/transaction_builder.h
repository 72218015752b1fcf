// How drivers program a frame ahead of time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/transaction.h"

namespace rezaz {

// Builds a transaction: the appends of IoEntryBuilder, and setters that say when it runs and what it tells.
//
//   TransactionBuilder frame(client);
//   frame.SetTriggerEventId(kFrameStart).SetTriggerEventCounter(7);
//   frame.SetEmitSuccessEventId(kFrameDone).SetEmitErrorEventId(kFrameError);
//   frame.Reserve(2048).Write(...);
//   ASSIGN_OR_RETURN(int64_t id, frame.BuildAndSubmit(client));
//
// A transaction that waits for kClientCleanupEvent stays armed until the device is closed, over any number of power
// cycles: arm it once, or cancel it when powering down.
class TransactionBuilder : public IoEntryBuilder {
 public:
  explicit TransactionBuilder(QmisClient* client = nullptr);

  TransactionBuilder& AppendIoEntries(QmisClient* external_client, IoEntryVec&& entries);  // client outlives the run
  TransactionBuilder& SkipDeviceIoEntriesIfPoweredOff() {
    return Set(transaction_.skip_device_io_entries_if_powered_off, true);
  }

  // One for each field of the transaction, which says what it means.
  TransactionBuilder& SetEmitSuccessEventId(std::optional<EventId> id) {
    return Set(transaction_.emit_success_event_id, id);
  }
  TransactionBuilder& SetEmitErrorEventId(std::optional<EventId> id) {
    return Set(transaction_.emit_error_event_id, id);
  }
  TransactionBuilder& SetRunInEventContext(std::optional<bool> run) {
    return Set(transaction_.run_in_event_context, run);
  }
  TransactionBuilder& SetTriggerEventDeviceId(std::optional<uint32_t> device) {
    return Set(transaction_.trigger_event_device_id, device);
  }
  TransactionBuilder& SetTriggerEventId(std::optional<EventId> id) { return Set(transaction_.trigger_event_id, id); }
  TransactionBuilder& SetTriggerEventCounter(std::optional<int64_t> counter) {
    return Set(transaction_.trigger_event_counter, counter);
  }
  TransactionBuilder& SetLevelTriggered(bool level) { return Set(transaction_.level_triggered, level); }
  TransactionBuilder& SetTriggerAlways(bool always) { return Set(transaction_.trigger_always, always); }
  TransactionBuilder& SetTriggerExpression(std::shared_ptr<const ExpressionNode> root) {
    return Set(transaction_.trigger_expression, std::move(root));
  }
  TransactionBuilder& SetCreateCompletionFence(bool create) {
    return Set(transaction_.create_completion_fence, create);
  }
  TransactionBuilder& SetCompletionFences(absl::flat_hash_set<std::shared_ptr<QmisFence>> fences) {
    return Set(transaction_.completion_fences, std::move(fences));
  }
  TransactionBuilder& SetChaining(bool chaining) { return Set(transaction_.chaining, chaining); }
  TransactionBuilder& SetTriggerDelay(Duration delay) { return Set(transaction_.trigger_delay, delay); }
  TransactionBuilder& SetName(std::string name) { return Set(transaction_.name, std::move(name)); }

  // Of every line of DebugString.
  TransactionBuilder& SetDebugPrefix(std::string prefix) { return Set(debug_prefix_, std::move(prefix)); }

  // Success leaves the builder without entries, failure leaves it as it was.
  StatusOr<Transaction> Build();
  StatusOr<std::shared_ptr<Transaction>> BuildShared();
  StatusOr<int64_t> BuildAndSubmit(QmisClient* client);  // the transaction's id
  // After a failure the built transaction waits in the builder; what is set now still changes it, entries do not.
  TransactionSubmitResult Submit(QmisClient* client);
  // For a trigger with a counter: while the counter has passed, tries the next one that is a multiple of `counter_step`
  // away from the first.
  TransactionSubmitResult SubmitWithRetry(QmisClient* client, int32_t max_submit_times = 5, int32_t counter_step = 1);

  std::string DebugString() const;

 private:
  template <typename T>
  TransactionBuilder& Set(T& field, std::type_identity_t<T> value) {
    field = std::move(value);
    return *this;
  }

  Status Check() const;
  Status CheckClientIoEntries() const;
  Status CheckOutputSignal() const;
  Status CheckTrigger() const;

  std::vector<ClientIoEntry> client_io_entries_;
  bool has_cached_transaction_ = false;
  std::string debug_prefix_;
  Transaction transaction_;
};

}  // namespace rezaz
