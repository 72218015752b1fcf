// Register accesses that the kernel runs on a trigger, and its answers. TransactionBuilder makes them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/qmis_event.h"

namespace rezaz {

class QmisFence;

using TriggerFencePlaceholder = int32_t;  // names a fence that the driver makes and the submission returns

// When a transaction runs: a fence, an event, or all or any of several such. Immutable once submitted.
struct ExpressionNode {
  enum class Type : uint64_t { kNone = 0, kAnd = 1, kOr = 2 };

  // A leaf has one of these three.
  std::shared_ptr<QmisFence> trigger_fence = nullptr;  // runs on success; an error ends the transaction with it
  std::optional<TriggerFencePlaceholder> placeholder_id = {};
  std::optional<EventId> trigger_event = {};
  // With an event, at most one of these two.
  std::optional<int64_t> event_counter = {};
  std::shared_ptr<QmisFence> precondition_fence = nullptr;  // occurrences before it has signalled do not count
  std::optional<uint32_t> device_id = {};                   // whose event; otherwise the submitting client's
  std::vector<ExpressionNode> children = {};                // at most 16
  Type type = Type::kNone;                                  // of a node with children
};

struct ClientIoEntry {  // entries for another device
  IoEntryVec entries;
  QmisClient* client = nullptr;
};

// Register accesses, when they run and what tells of their end. Without a trigger they run at once.
struct Transaction {
  IoEntryVec entries;
  std::vector<ClientIoEntry> client_io_entries;
  // Made anew from client_io_entries at every submission, so one thread at a time submits a transaction.
  std::vector<qmis_device_io_entries, VectorAllocator<qmis_device_io_entries>> device_io_entries;

  // Both events, the created fence, or an external fence: one of them tells of the end.
  std::optional<EventId> emit_success_event_id;
  std::optional<EventId> emit_error_event_id;
  std::optional<bool> run_in_event_context;  // unset: yes, except on I2C devices

  std::optional<uint32_t> trigger_event_device_id;  // whose event; otherwise the client's own
  std::optional<EventId> trigger_event_id;
  std::optional<int64_t> trigger_event_counter;              // the occurrence to run at; otherwise the next one
  bool level_triggered = true;                               // at once when the counter stands there already
  bool trigger_always = false;                               // at every occurrence, until cancelled
  std::shared_ptr<const ExpressionNode> trigger_expression;  // instead of an event

  bool create_completion_fence = false;
  absl::flat_hash_set<std::shared_ptr<QmisFence>> completion_fences;  // at most 8
  bool chaining = false;                                              // triggered, and may be empty
  Duration trigger_delay;
  bool skip_device_io_entries_if_powered_off = false;
  std::optional<std::string> name;  // 32 bytes are kept
};

struct TransactionSubmitResult {
  Status status;
  int64_t transaction_id = 0;
  int64_t trigger_event_counter = -1;  // as submitted
  // The driver's two words: occurrences of the trigger event so far and the time of the last one. Also there when the
  // submission came too late for its counter.
  int64_t event_count = 0;
  int64_t event_time_ns = 0;
  std::shared_ptr<QmisFence> completion_fence;
  absl::flat_hash_map<TriggerFencePlaceholder, std::shared_ptr<QmisFence>> placeholder_fences;
};

using TransactionReadResult = RegisterReadResult;

struct TransactionResponse {
  int64_t transaction_id = 0;
  int32_t error_code = 0;  // negative errno; -ECANCELED when cancelled
  int64_t completion = 0;
  std::vector<TransactionReadResult> results;
};

}  // namespace rezaz
