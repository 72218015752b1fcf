/*
 * Collects register accesses and settings, checks them together and hands them out as a
 * Transaction, to the caller or straight to a client. The client's own entries grow in the
 * IoEntryBuilder base and those for other devices in client_io_entries_; Build moves both into
 * transaction_ once Check has passed. When Submit fails, it puts the built transaction back and
 * sets has_cached_transaction_, so that the next Build hands it out again without checks or moves.
 * SubmitWithRetry depends on this to change only the counter between attempts.
 */
#include "rezaz/qmis/transaction_builder.h"

#include <sstream>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

// An event ID with this code counts as not set, even though the optional has a value.
constexpr uint32_t kUndefinedCode = 0xFFFFFFFF;

// The first counter after `current` that is a multiple of `step` away from `first`.
int64_t NextCounter(int64_t first, int64_t current, int64_t step) {
  // With first 7, step 3 and current 11, the distance is 5 and the remainder 2, giving 12 + 3 - 2
  // = 13, two steps from 7. With current 12 the remainder is 0 and 13 is taken as it is.
  const int64_t distance = current + 1 - first;
  // Must come before the modulo, which cannot divide by zero. A step of 0 tries the same counter
  // again.
  if (step == 0) return first;
  const int64_t remainder = distance % step;
  return remainder == 0 ? current + 1 : current + 1 + step - remainder;
}

}  // namespace

TransactionBuilder::TransactionBuilder(QmisClient* client)
    : IoEntryBuilder(client), transaction_(client != nullptr ? client->NewTransaction() : Transaction()) {}

TransactionBuilder& TransactionBuilder::AppendIoEntries(QmisClient* external_client, IoEntryVec&& entries) {
  // Fatal here, so that the checks can use the client without testing it.
  CHECK(external_client != nullptr);
  client_io_entries_.push_back({std::move(entries), external_client});
  return *this;
}

Status TransactionBuilder::Check() const {
  RETURN_IF_ERROR(list().CheckComplete());
  RETURN_IF_ERROR(CheckClientIoEntries());
  // Entries for another device are enough by themselves, and a chaining transaction needs none at
  // all.
  if (!transaction_.chaining && client_io_entries_.empty() && empty())
    return InvalidArgumentError("No I/O entries defined in transaction");
  RETURN_IF_ERROR(CheckOutputSignal());
  return CheckTrigger();
}

Status TransactionBuilder::CheckClientIoEntries() const {
  if (client_io_entries_.empty() && transaction_.skip_device_io_entries_if_powered_off) {
    return InvalidArgumentError(
        "SkipDeviceIoEntriesIfPoweredOff is only effective for transactions using AppendIoEntries(QmisClient* "
        "external_client, IoEntryVec&& other)");
  }
  for (size_t i = 0; i < client_io_entries_.size(); ++i) {
    const auto& [list, client] = client_io_entries_[i];
    const auto refusal = [i] { return InvalidArgumentErrorBuilder() << "ClientIoEntry at vector index " << i; };
    if (client->GetDeviceType() == QmisDeviceType::kTop) {
      return refusal() << " holds a reference to the qmis-top device. This is forbidden with device IO entries as it "
                          "creates a circular dependency.";
    }
    // A negative index means that no entry failed. Tested before emptiness, so that a failed list
    // is reported with the entry that broke it.
    if (list.failed_entry_index >= 0) return refusal() << " build fails at entry index: " << list.failed_entry_index;
    if (list.entries.empty()) return refusal() << " contains empty entries for client " << client->GetDeviceName();
  }
  return OkStatus();
}

Status TransactionBuilder::CheckOutputSignal() const {
  const Transaction& t = transaction_;
  // A fence of either kind is enough, and the event IDs are then not looked at. Without one, both
  // events are required, so that success and failure can each be heard.
  if (t.create_completion_fence || !t.completion_fences.empty()) return OkStatus();
  if (!t.emit_success_event_id || !t.emit_error_event_id) return InvalidArgumentError("No output signal defined.");
  if (t.emit_success_event_id->code == kUndefinedCode)
    return InvalidArgumentError("Event ID at successful completion is not defined");
  if (t.emit_error_event_id->code == kUndefinedCode) return InvalidArgumentError("Event ID at error is not defined");
  return OkStatus();
}

Status TransactionBuilder::CheckTrigger() const {
  const ExpressionNode* const root = transaction_.trigger_expression.get();
  if (transaction_.chaining && root == nullptr && !transaction_.trigger_event_id) {
    return InvalidArgumentError("Immediate transactions cannot be used as a chaining transaction");
  }
  // A root of type kNone is a leaf and has no children to check.
  if (root != nullptr && root->type != ExpressionNode::Type::kNone) {
    if (root->children.empty())
      return InvalidArgumentError("TriggerExpression cannot be empty, check for empty vectors being used as input");
    absl::flat_hash_set<TriggerFencePlaceholder> placeholders;
    for (const ExpressionNode& child : root->children) {
      // insert() reports false for an ID already seen: placeholders 1, 2, 1 are refused at the
      // third child. Looks at direct children of the root only.
      if (child.placeholder_id && !placeholders.insert(*child.placeholder_id).second) {
        return InvalidArgumentError(
            "Multiple TriggerFencePlaceholders with the same ID are not supported within the same expression.");
      }
    }
  }
  if (transaction_.trigger_delay < ZeroDuration()) return InvalidArgumentError("Cannot have a negative trigger delay.");
  return OkStatus();
}

StatusOr<Transaction> TransactionBuilder::Build() {
  // A cached transaction already holds its entries. Taking them again would replace them with the
  // builder's list, which the first Build emptied.
  if (!std::exchange(has_cached_transaction_, false)) {
    RETURN_IF_ERROR(Check());
    // Take() empties the list, so it has to follow the check: a refused build keeps its entries
    // and can be corrected.
    transaction_.entries = Take();
    transaction_.client_io_entries = std::exchange(client_io_entries_, {});
  }
  using DeviceIoEntries = decltype(Transaction::device_io_entries);
  // Triggers, events, fences and name leave with the result. Only the allocator of
  // device_io_entries stays for the next transaction, and the debug prefix, which is not part of
  // it.
  return std::exchange(transaction_,
                       {.device_io_entries = DeviceIoEntries(transaction_.device_io_entries.get_allocator())});
}

StatusOr<std::shared_ptr<Transaction>> TransactionBuilder::BuildShared() {
  ASSIGN_OR_RETURN(Transaction transaction, Build());
  return std::make_shared<Transaction>(std::move(transaction));
}

StatusOr<int64_t> TransactionBuilder::BuildAndSubmit(QmisClient* client) {
  // Refused before Build, which would otherwise empty the builder for nothing.
  if (client == nullptr) return InvalidArgumentError("QMIS client is nullptr");
  ASSIGN_OR_RETURN(Transaction transaction, Build());
  // The transaction is a local and is gone if this fails; use Submit to keep it for another
  // attempt.
  return client->TransactionSubmit(transaction);
}

TransactionSubmitResult TransactionBuilder::Submit(QmisClient* client) {
  if (client == nullptr) return {.status = InvalidArgumentError("QMIS client is nullptr")};
  StatusOr<Transaction> transaction = Build();
  if (!transaction.ok()) return {.status = transaction.status()};
  TransactionSubmitResult result = client->TransactionSubmitWithFences(*transaction);
  if (!result.status.ok()) {
    // Overwrites the blank transaction that Build left behind.
    transaction_ = *std::move(transaction);
    has_cached_transaction_ = true;
  }
  return result;
}

TransactionSubmitResult TransactionBuilder::SubmitWithRetry(QmisClient* client, int32_t max_submit_times,
                                                            int32_t counter_step) {
  CHECK_GE(max_submit_times, 1);
  CHECK(transaction_.trigger_event_counter.has_value());
  // Kept from before the first attempt, because transaction_ gets a new counter at each retry and
  // the steps are measured from the original one.
  const int64_t first = *transaction_.trigger_event_counter;
  for (int32_t attempt = 1;; ++attempt) {
    TransactionSubmitResult result = Submit(client);
    // kNotFound is the answer for a counter that has passed. Success, other errors and the last
    // attempt return as they are; after a failed submission the transaction is still in the
    // builder.
    if (result.status.code() != StatusCode::kNotFound || attempt == max_submit_times) return result;
    // Submit has put the transaction back, so this changes the cached one. With first 7, step 2
    // and 9 occurrences so far, the next attempt is at 11.
    transaction_.trigger_event_counter = NextCounter(first, result.event_count, counter_step);
  }
}

std::string TransactionBuilder::DebugString() const {
  const Transaction& t = transaction_;
  const std::string& prefix = debug_prefix_;
  std::ostringstream out;
  out << prefix << "Transaction entry:\n";
  if (!t.trigger_event_id) {
    out << prefix << "Type: Immediate\n";
  } else if (t.trigger_event_counter) {
    out << fmt::format("{}Type: Event-based at {} counter 0x{:x}\n", prefix, *t.trigger_event_id,
                       *t.trigger_event_counter);
  } else if (t.trigger_always) {
    out << fmt::format("{}Type: Event-based at {} repeatedly\n", prefix, *t.trigger_event_id);
  } else {
    out << prefix << "Type: Event-based at " << *t.trigger_event_id << '\n';
  }
  // After a failed submission the entries are in the transaction; before a build they are still in
  // the builder's list.
  out << prefix << "Entries:\n" << IoEntriesDebugString(has_cached_transaction_ ? t.entries : list(), prefix);
  if (t.emit_success_event_id) out << prefix << "Emit Success event: " << *t.emit_success_event_id << '\n';
  if (t.emit_error_event_id) out << prefix << "Emit Error event: " << *t.emit_error_event_id << '\n';
  for (const auto& fence : t.completion_fences)
    out << prefix << "External completion fence fd: " << fence->GetFd() << '\n';
  out << prefix << "Create completion fence: " << (t.create_completion_fence ? "true" : "false") << '\n';
  if (t.run_in_event_context) {
    out << prefix << "Run in event context: " << *t.run_in_event_context << '\n';
  } else {
    out << prefix << "Run in event context unset.\n";
  }
  out << prefix << "Level Trigger Enabled: " << t.level_triggered << '\n';
  return out.str();
}

}  // namespace rezaz
