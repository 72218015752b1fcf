// The client's transactions and fences.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {
namespace {

// Stands for "no descriptor" in the packets, as a real file descriptor is not negative. Trigger
// nodes carry it too where a leaf has no precondition or signal fence.
constexpr int32_t kNoFence = -1;

// CheckRunnable is asked only of a transaction that neither chains nor carries entries for other
// clients. The nested transactions of TriggerCompiler set chaining and add no entries, so they
// skip it, while CheckComplete applies to every list.
Status CheckEntries(const Transaction& t, QmisDeviceType device_type) {
  if (!t.chaining && t.client_io_entries.empty()) RETURN_IF_ERROR(t.entries.CheckRunnable());
  RETURN_IF_ERROR(t.entries.CheckComplete());
  for (const ClientIoEntry& group : t.client_io_entries) RETURN_IF_ERROR(group.entries.CheckComplete());
  if (device_type != QmisDeviceType::kTop && !t.client_io_entries.empty())
    return InvalidArgumentError("Cross-device IO entries are only supported on top device.");
  return OkStatus();
}

Status CheckOutputSignals(const Transaction& t) {
  // ParseTransactionResponse refuses an event without QMIS_EVENT_TX, so a success ID lacking the
  // flag would announce a result that this client cannot parse.
  if (t.emit_success_event_id && !t.emit_success_event_id->Has(QMIS_EVENT_TX)) {
    return InvalidArgumentErrorBuilder() << "Transaction flag not set in success event ID " << *t.emit_success_event_id;
  }
  if (t.emit_error_event_id && !t.emit_error_event_id->Has(QMIS_EVENT_TX | QMIS_EVENT_ERROR)) {
    return InvalidArgumentErrorBuilder() << "Transaction error flag not set in error event ID "
                                         << *t.emit_error_event_id;
  }
  // Both outcomes must be observable. A success ID alone does not do, since a failure would then
  // pass unnoticed; it takes both IDs, or a completion fence, created or supplied.
  if (!(t.emit_success_event_id && t.emit_error_event_id) && !t.create_completion_fence &&
      t.completion_fences.empty()) {
    return InvalidArgumentError("No output signal was specified for the transaction");
  }
  if (t.create_completion_fence && t.trigger_always)
    return InvalidArgumentError("Cannot use completion fence on transactions with trigger always");
  // FillPacket writes one array slot for each fence without a bound of its own, so the limit has
  // to hold before it runs.
  if (t.completion_fences.size() > QMIS_MAX_COMPLETION_FENCES) {
    return InvalidArgumentError(
        StrCat("Number of completion fences exceeds the maximum of ", QMIS_MAX_COMPLETION_FENCES));
  }
  return OkStatus();
}

Status CheckTrigger(const Transaction& t, QmisDeviceType device_type) {
  // FillPacket lets trigger_always win over a counter, so a counter given along with it would be
  // dropped silently if the pair were let through.
  if (t.trigger_event_counter && t.trigger_always)
    return InvalidArgumentError("Both trigger_event_counter and trigger_always are set.");
  if (t.trigger_event_id && t.trigger_expression != nullptr)
    return InvalidArgumentError("Both trigger_event_id and trigger_expression are set.");
  // Unset and false both end here; the rules below concern only an explicit true.
  if (!t.run_in_event_context.value_or(false)) return OkStatus();
  if (device_type == QmisDeviceType::kI2c)
    return InvalidArgumentError(
        "Transaction error I2C device cannot submit transactions with either run_in_event_context.");
  const auto is_poll = [](const qmis_io_entry& entry) { return entry.type == QMIS_IO_POLL; };
  if (t.trigger_event_id && t.trigger_event_id->Has(QMIS_EVENT_HW) && std::ranges::any_of(t.entries.entries, is_poll)) {
    return InvalidArgumentError("Transactions with POLL cannot run at real time or in HW event context");
  }
  return OkStatus();
}

// Everything but the trigger expression.
void FillPacket(const QmisClient& client, Transaction& t, qmis_transaction_info& info) {
  // An absent ID goes into the packet as 0.
  const auto kernel_id = [](const std::optional<EventId>& id, uint32_t device_id) {
    return id ? ToKernelEventId(*id, device_id) : 0;
  };
  // Only the trigger may come from another device. The success and error IDs below are translated
  // with the client's own device ID.
  info.trigger_event_id = kernel_id(t.trigger_event_id, t.trigger_event_device_id.value_or(client.GetDeviceId()));
  // A trigger counter of 7 is sent as 7, no counter as QMIS_COUNTER_NEXT, and trigger_always
  // overrides both.
  info.trigger_event_counter =
      t.trigger_always ? QMIS_COUNTER_ALWAYS : t.trigger_event_counter.value_or(QMIS_COUNTER_NEXT);
  info.level_triggered = t.level_triggered;
  // A negative delay is raised to zero, so -5 ns triggers without delay.
  info.trigger_delay_ns = ToInt64Nanoseconds(std::max(t.trigger_delay, ZeroDuration()));
  // Left unset, this means yes except on I2C devices, for which CheckTrigger refuses an explicit
  // true.
  info.run_in_event_context = t.run_in_event_context.value_or(client.GetDeviceType() != QmisDeviceType::kI2c);

  info.num_entries = std::ssize(t.entries.entries);
  // The packet holds the address of the entries and not a copy, so the transaction and its lists
  // must stay alive and unchanged until the submit call has returned.
  info.entries = qmis_address(t.entries.entries.data());
  // The array lives in the transaction because the packet points to it after this function is
  // left. Clearing it first keeps a transaction that is submitted again from sending its groups
  // twice.
  t.device_io_entries.clear();
  t.device_io_entries.reserve(t.client_io_entries.size());
  for (const auto& [list, other] : t.client_io_entries) {
    t.device_io_entries.push_back(
        {static_cast<uint32_t>(list.entries.size()), other->device().GetFd(), qmis_address(list.entries.data())});
  }
  info.num_device_entries = t.device_io_entries.size();
  // Taken after the loop, when no push_back can move the array any more.
  info.device_entries = qmis_address(t.device_io_entries.data());
  info.skip_if_powered_off = t.skip_device_io_entries_if_powered_off;

  info.emit_success_event_id = kernel_id(t.emit_success_event_id, client.GetDeviceId());
  info.emit_error_event_id = kernel_id(t.emit_error_event_id, client.GetDeviceId());
  // The field works in both directions: the request goes out in it, and
  // TransactionSubmitWithFences reads the new descriptor back from it.
  info.create_completion_fence_fd = t.create_completion_fence ? QMIS_CREATE_COMPLETION_FENCE : kNoFence;
  info.completion_fence_signal_fd = kNoFence;
  for (const auto& fence : t.completion_fences) info.completion_fences[info.num_completion_fences++] = fence->GetFd();
  // The copy adds no terminator. A shorter name is followed by the zeros that the packet was
  // initialized with, a longer one is cut to the size of the field.
  if (t.name) t.name->copy(info.name, sizeof(info.name));
}

// Turns a trigger expression into the one level of nodes that the kernel knows. A deeper level becomes a transaction of
// its own, whose completion fence is a node of this one.
class TriggerCompiler {
 public:
  // Links a caller's placeholder to its trigger node, because the descriptors for it are read back
  // from that node once the packet has been sent.
  struct Placeholder {
    TriggerFencePlaceholder id;
    uint32_t node_index;
  };

  TriggerCompiler(QmisClient& client, qmis_transaction_info& info) : client_(client), info_(info) {}

  // A root that is a plain trigger becomes a single node and leaves the operator as it was.
  // Otherwise each child becomes one node, in order: "A or (B and C)" gives node 0 for A, and node
  // 1 for the completion fence of a nested transaction that waits for B and C. On an error the
  // caller has to run CancelNested, as some children may have been submitted by then.
  Status Compile(const ExpressionNode& root) {
    if (root.type == ExpressionNode::Type::kNone) return BuildTriggerNode(root);
    // One child takes one node, so this bounds the writes to trigger_nodes. Both limits are tested
    // before the first child is submitted, so a refusal at this level leaves nothing to cancel.
    if (root.children.size() > QMIS_MAX_TRIGGER_NODES) {
      return InvalidArgumentError(StrCat("Number of expression children ( ", root.children.size(),
                                         ") exceeded maximum of ", QMIS_MAX_TRIGGER_NODES));
    }
    const auto combines = [](const ExpressionNode& node) { return node.type != ExpressionNode::Type::kNone; };
    if (const auto count = std::ranges::count_if(root.children, combines); count > QMIS_MAX_NESTED_TRANSACTIONS) {
      return InvalidArgumentError(StrCat("Number of nested transactions (", count, ") exceeded maximum number of ",
                                         QMIS_MAX_NESTED_TRANSACTIONS));
    }
    info_.trigger_operator = root.type == ExpressionNode::Type::kOr ? QMIS_TRIGGER_ANY : QMIS_TRIGGER_ALL;
    for (const ExpressionNode& child : root.children)
      RETURN_IF_ERROR(combines(child) ? SubmitNested(child) : BuildTriggerNode(child));
    return OkStatus();
  }

  // Nested transactions are with the kernel before the outer one is sent, so they have to be
  // withdrawn when the outer one fails. A failed cancel is only logged, so that the others still
  // get their turn.
  void CancelNested() {
    for (const TransactionSubmitResult& nested : nested_) {
      if (const Status status = client_.TransactionCancel(nested.transaction_id); !status.ok()) {
        LOG(ERROR) << "Failed to cancel nested transaction " << nested.transaction_id << " with status " << status;
      }
    }
  }

  const std::vector<Placeholder>& placeholders() const { return placeholders_; }
  const std::vector<TransactionSubmitResult>& nested() const { return nested_; }

 private:
  // The first trigger found decides, in the order fence, event, placeholder.
  Status BuildTriggerNode(const ExpressionNode& leaf) {
    if (leaf.trigger_fence != nullptr) {
      AddFenceNode(QMIS_TRIGGER_FENCE, leaf.trigger_fence->GetFd());
    } else if (leaf.trigger_event) {
      if (leaf.event_counter && leaf.precondition_fence != nullptr) {
        return InvalidArgumentError(
            "Cannot build qmis_transaction_trigger_node with both event count and precondition fence set");
      }
      // A leaf with nothing but an event waits for its next occurrence on the client's own device,
      // without a precondition.
      info_.trigger_nodes[info_.num_trigger_nodes++] = {
          .type = QMIS_TRIGGER_EVENT,
          .event = {ToKernelEventId(*leaf.trigger_event, leaf.device_id.value_or(client_.GetDeviceId())),
                    leaf.event_counter.value_or(QMIS_COUNTER_NEXT),
                    leaf.precondition_fence != nullptr ? leaf.precondition_fence->GetFd() : kNoFence}};
    } else if (leaf.placeholder_id) {
      // The index is noted before AddFenceNode raises the count: with two nodes present the
      // placeholder records 2 and becomes the third.
      placeholders_.push_back({*leaf.placeholder_id, static_cast<uint32_t>(info_.num_trigger_nodes)});
      AddFenceNode(QMIS_TRIGGER_FENCE_PLACEHOLDER, kNoFence);
    } else {
      return InvalidArgumentError("ExpressionNode of kNone type did not contain a trigger, this should never happen");
    }
    return OkStatus();
  }

  // Recursion happens through the client: submitting the expression compiles it with a
  // TriggerCompiler of its own, so inner levels are submitted before the levels that wait for
  // them.
  Status SubmitNested(const ExpressionNode& expression) {
    TransactionBuilder builder;
    builder.SetTriggerExpression(std::make_shared<const ExpressionNode>(expression))
        .SetChaining(true)
        .SetCreateCompletionFence(true);
    ASSIGN_OR_RETURN(Transaction transaction, builder.Build());
    TransactionSubmitResult result = client_.TransactionSubmitWithFences(transaction);
    RETURN_IF_ERROR(result.status) << "Failed to create nested transaction.";
    info_.nested_transactions[info_.num_nested_transactions++] = result.transaction_id;
    // A good status implies a completion fence here, since one was requested and a failure to wrap
    // it would show in the status. The descriptor is read before the result is moved away.
    AddFenceNode(QMIS_TRIGGER_FENCE, result.completion_fence->GetFd());
    nested_.push_back(std::move(result));
    return OkStatus();
  }

  void AddFenceNode(qmis_trigger_type type, int32_t fd) {
    info_.trigger_nodes[info_.num_trigger_nodes++] = {.type = type, .fence = {fd, kNoFence}};
  }

  QmisClient& client_;
  qmis_transaction_info& info_;
  std::vector<Placeholder> placeholders_;
  // Keeps the completion fences of the nested transactions open, as trigger_nodes holds only their
  // raw descriptors and the outer transaction has yet to be sent.
  std::vector<TransactionSubmitResult> nested_;
};

// Copies the next record out of `bytes`; false when they end before it does.
template <typename Record>
bool TakeRecord(std::span<const uint8_t>& bytes, Record& record) {
  // On failure `bytes` stays as it was.
  if (bytes.size() < sizeof(record)) return false;
  // Copied rather than cast, since a record that follows data of odd length need not be aligned
  // for its type.
  std::memcpy(&record, bytes.data(), sizeof(record));
  bytes = bytes.subspan(sizeof(record));
  return true;
}

}  // namespace

Status QmisClient::ValidateTransaction(const Transaction& transaction) const {
  RETURN_IF_ERROR(CheckEntries(transaction, GetDeviceType()));
  RETURN_IF_ERROR(CheckOutputSignals(transaction));
  return CheckTrigger(transaction, GetDeviceType());
}

// Takes the transaction by mutable reference because FillPacket builds the array of device entries
// inside it. Errors are reported in the status of the result, so a caller must look at that before
// it uses the ID or the fences.
TransactionSubmitResult QmisClient::TransactionSubmitWithFences(Transaction& transaction) {
  TransactionSubmitResult result{.status = ValidateTransaction(transaction)};
  if (!result.status.ok()) return result;
  qmis_cmd_transaction_info packet{{QMIS_CMD_ID_TRANSACTION_SUBMIT}};
  qmis_transaction_info& info = packet.info;
  FillPacket(*this, transaction, info);

  TriggerCompiler trigger(*this, info);
  if (transaction.trigger_expression != nullptr) result.status = trigger.Compile(*transaction.trigger_expression);
  if (result.status.ok()) result.status = SendTransaction(packet);
  // Copied ahead of the status check, so that a failed submit reports what the packet says about
  // the trigger as well.
  result.trigger_event_counter = info.trigger_event_counter;
  result.event_count = info.trigger_event_count;
  result.event_time_ns = info.trigger_event_time_ns;
  if (!result.status.ok()) {
    trigger.CancelNested();
    return result;
  }
  result.transaction_id = info.transaction_id;

  // Every descriptor gets its owner, also after one has turned out to be bad.
  const auto wrap = [&](int fd, int signal_fd) -> std::shared_ptr<QmisFence> {
    auto fence = QmisFence::Create(legacy_fences_, fd, signal_fd, device().event_relay(), syscall_factory_());
    if (fence.ok()) return *std::move(fence);
    // The kernel has accepted the transaction by now, so the result then holds its ID along with
    // the error, and null in place of the fence.
    result.status = Annotate(fence.status(), channel_->FailureText("TransactionSubmit"));
    return nullptr;
  };
  // These nodes were sent with kNoFence and are read again for the descriptors of their fences.
  for (const auto& [id, node_index] : trigger.placeholders()) {
    result.placeholder_fences[id] =
        wrap(info.trigger_nodes[node_index].fence.fd, info.trigger_nodes[node_index].fence.signal_fd);
  }
  // Placeholders of deeper levels were collected by the nested submits. Merging them lets the
  // caller find each one in a single map, whatever its depth; for an ID used on two levels the
  // entry made first stays.
  for (const TransactionSubmitResult& nested : trigger.nested())
    result.placeholder_fences.insert(nested.placeholder_fences.begin(), nested.placeholder_fences.end());
  if (transaction.create_completion_fence)
    result.completion_fence = wrap(info.create_completion_fence_fd, info.completion_fence_signal_fd);
  return result;
}

Status QmisClient::SendTransaction(qmis_cmd_transaction_info& packet) {
  const Status status = submit_transaction_(device(), packet);
  // The return code goes first, so that the caller gets the error belonging to the kernel's errno
  // even when the call itself reports a failure too.
  if (const int32_t code = packet.header.ret_code; code != 0)
    return StatusFromErrno(code, StrCat("TransactionSubmit ret_code = ", code, ", failed for ", channel_->name()));
  RETURN_IF_ERROR(status) << channel_->FailureText("TransactionSubmit");
  return OkStatus();
}

// Serves callers that need just the ID. The fences in the result are let go on return, so a caller
// who wants them has to use TransactionSubmitWithFences.
StatusOr<int64_t> QmisClient::TransactionSubmit(Transaction& transaction) {
  const TransactionSubmitResult result = TransactionSubmitWithFences(transaction);
  RETURN_IF_ERROR(result.status) << channel_->FailureText("TransactionSubmit");
  return result.transaction_id;
}

Status QmisClient::TransactionCancel(int64_t transaction_id) {
  qmis_cmd_transaction_cancel packet{{QMIS_CMD_ID_TRANSACTION_CANCEL}, transaction_id};
  // A command that could not be exchanged and a command that was answered with an error are
  // separate cases, so ret_code needs its own check.
  RETURN_IF_ERROR(channel_->Exchange(packet.header)) << channel_->FailureText("TransactionCancel");
  if (packet.header.ret_code == 0) return OkStatus();
  return StatusFromErrno(packet.header.ret_code, channel_->FailureText("Qmis TransactionCancel"));
}

// The payload is a header followed by num_results records, each directly followed by its own data.
// Two reads of 4 and 8 bytes thus need a results_size of two records plus 12.
StatusOr<TransactionResponse> QmisClient::ParseTransactionResponse(const QmisEvent& event) {
  if (!event.id.Has(QMIS_EVENT_TX)) return InvalidArgumentError("Invalid event ID, expected transaction event");
  if (event.payload.empty()) return InvalidArgumentError("No event payload found");
  std::span<const uint8_t> rest = event.payload;
  qmis_transaction_response_header head{};
  // TakeRecord has moved `rest` past the header when the sizes are compared, so results_size
  // counts only what follows it. For a payload shorter than the header, head stays zero and the
  // message names the header size as expected.
  if (!TakeRecord(rest, head) || head.results_size != rest.size()) {
    return InvalidArgumentError(StrCat("Mismatched payload size: expected ", head.results_size + sizeof(head),
                                       ", actual ", event.payload.size()));
  }
  TransactionResponse response{head.transaction_id, head.error_code, head.completion};
  // A failed transaction is still a well-formed response: it is returned as OK, and the caller has
  // to check error_code.
  if (response.error_code != 0)
    LOG(VERBOSE) << "Transaction " << response.transaction_id << " failed with error code " << response.error_code;
  // The count comes from the payload, so it is capped by the number of records that would fit. If
  // a record took 24 bytes, 100 remaining bytes would reserve 4 places at most, however large the
  // count.
  response.results.reserve(std::min<uint64_t>(head.num_results, rest.size() / sizeof(qmis_read_result)));
  for (uint64_t i = 0; i < head.num_results; ++i) {
    qmis_read_result read{};
    // The size is compared with what is left behind the record, which keeps the iterators below
    // within the payload.
    if (!TakeRecord(rest, read) || read.size > rest.size())
      return InvalidArgumentError("Transaction response payload buffer overflow");
    response.results.push_back({read.block, read.offset, {rest.begin(), rest.begin() + read.size}});
    rest = rest.subspan(read.size);
  }
  return response;
}

// Returns null on failure, with the reason only in the log, so callers must test the pointer.
std::unique_ptr<QmisFence> QmisClient::CreateFence() {
  StatusOr<std::unique_ptr<QmisFence>> fence = CreateKernelFence();
  if (fence.ok()) return *std::move(fence);
  LOG(ERROR) << "Failed to create a QmisFence with kernel: " << fence.status() << " for " << channel_->name();
  return nullptr;
}

StatusOr<std::unique_ptr<QmisFence>> QmisClient::CreateKernelFence() {
  qmis_cmd_fence packet{{QMIS_CMD_ID_CREATE_FENCE}, kNoFence, kNoFence};
  const Status status = channel_->Exchange(packet.header);
  // ENOSYS says that the kernel does not know the command. The status is passed over in that case
  // alone, so that the older command gets its try.
  if (packet.header.ret_code != -ENOSYS) RETURN_IF_ERROR(status) << "Creating a fence";
  const bool legacy = packet.header.ret_code != 0;
  if (legacy) {
    // Rebuilt as a whole, so that neither the return code nor a descriptor of the first attempt is
    // left in it.
    packet = {{QMIS_CMD_ID_CREATE_FENCE_V0}, kNoFence, kNoFence};
    RETURN_IF_ERROR(channel_->Exchange(packet.header)) << "Creating a fence with old command";
    RETURN_IF_ERROR(StatusFromErrno(packet.header.ret_code, "Creating a fence with old command"));
  }
  return QmisFence::Create(legacy, packet.fence_fd, +packet.signal_fd, device().event_relay(), syscall_factory_());
}

StatusOr<std::unique_ptr<QmisFence>> QmisClient::GetReleaseFence() {
  qmis_cmd_fence packet{{QMIS_CMD_ID_GET_RELEASE_FENCE}, kNoFence};
  RETURN_IF_ERROR(channel_->Send("GetReleaseFence", packet.header)) << "Error getting release fence";
  return QmisFence::Create(/*legacy=*/false, packet.fence_fd, +packet.signal_fd, device().event_relay(),
                           syscall_factory_());
}

}  // namespace rezaz
