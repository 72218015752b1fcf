#include "rezaz/qmis/qmis_client_past.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <span>

#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/command_channel.h"

namespace rezaz {
namespace {

constexpr int kNumOldVersions = 7;
constexpr int kAbsent = -1;
constexpr int32_t kNoFence = -1;

enum Direction { kToDriver = 1, kFromDriver = 2, kBothWays = kToDriver | kFromDriver };

struct Field {
  size_t offset;  // in the current packet
  size_t width;
  Direction direction;
  std::array<int, kNumOldVersions> old_offsets;  // by version
};

#define AT(member) offsetof(qmis_cmd_transaction_info, info.member), sizeof(qmis_transaction_info::member)
constexpr Field kFields[] = {
    {offsetof(qmis_cmd_header, ret_code), sizeof(int32_t), kFromDriver, {4, 4, 4, 4, 4, 4, 4}},
    {AT(trigger_event_id), kToDriver, {16, 16, 16, 16, 16, 16, 16}},
    {AT(trigger_event_counter), kBothWays, {24, 24, 24, 24, 24, 24, 24}},
    {AT(num_trigger_nodes), kBothWays, {kAbsent, 32, 32, 32, 32, 32, 32}},
    {AT(trigger_operator), kBothWays, {kAbsent, 40, 40, 40, 40, 40, 40}},
    {AT(trigger_nodes), kBothWays, {kAbsent, 44, 44, 44, 44, 44, 44}},
    {AT(create_completion_fence_fd), kBothWays, {kAbsent, 428, 428, 428, 428, 428, 428}},
    {AT(completion_fence_signal_fd), kBothWays, {kAbsent, kAbsent, kAbsent, kAbsent, kAbsent, 432, 432}},
    {AT(num_entries), kToDriver, {32, 432, 432, 432, 432, 436, 436}},
    {AT(entries), kToDriver, {40, 440, 440, 440, 440, 444, 444}},
    {AT(run_in_event_context), kToDriver, {48, 448, 448, 448, 448, 452, 452}},
    {AT(emit_success_event_id), kToDriver, {52, 452, 452, 452, 452, 456, 456}},
    {AT(emit_error_event_id), kToDriver, {60, 460, 460, 460, 460, 464, 464}},
    {AT(level_triggered), kToDriver, {68, 468, 468, 468, 468, 472, 472}},
    {AT(name), kToDriver, {kAbsent, kAbsent, 497, 470, 470, 474, 474}},
    {AT(num_nested_transactions), kToDriver, {kAbsent, kAbsent, kAbsent, 504, 504, 508, 508}},
    {AT(nested_transactions), kToDriver, {kAbsent, kAbsent, kAbsent, 512, 512, 516, 516}},
    {AT(num_completion_fences), kToDriver, {kAbsent, kAbsent, kAbsent, kAbsent, 576, 580, 580}},
    {AT(completion_fences), kToDriver, {kAbsent, kAbsent, kAbsent, kAbsent, 584, 588, 588}},
    {AT(trigger_delay_ns), kBothWays, {kAbsent, kAbsent, kAbsent, kAbsent, kAbsent, kAbsent, 620}},
    {AT(transaction_id), kFromDriver, {72, 472, 472, 576, 616, 620, 628}},
    {AT(trigger_event_count), kFromDriver, {80, 480, 480, 584, 624, 628, 636}},
    {AT(trigger_event_time_ns), kFromDriver, {88, 488, 488, 592, 632, 636, 644}},
};
#undef AT

// The first versions that have these.
constexpr int kNestedTransactionsVersion = 3;
constexpr int kFenceListVersion = 4;
constexpr int kSignalDescriptorVersion = 5;

void SetSignalDescriptorsOfNodes(qmis_transaction_info& info, int32_t value) {
  const uint64_t count = std::min<uint64_t>(+info.num_trigger_nodes, QMIS_MAX_TRIGGER_NODES);
  for (qmis_transaction_trigger_node& node : std::span(info.trigger_nodes, count)) {
    if (node.type != QMIS_TRIGGER_EVENT) node.fence.signal_fd = value;
  }
}

// The packet with the values that the version expects, still in the current layout.
qmis_cmd_transaction_info Adapt(const qmis_cmd_transaction_info& from, int version) {
  qmis_cmd_transaction_info to = from;
  if (version < kNestedTransactionsVersion)
    CHECK(from.info.num_nested_transactions == 0) << "This transaction is unsupported in versions < 4";
  if (version < kFenceListVersion) {
    CHECK(!(from.info.create_completion_fence_fd == QMIS_CREATE_COMPLETION_FENCE &&
            from.info.num_completion_fences > 0) &&
          from.info.num_completion_fences <= 1)
        << "Multiple completion fences is unsupported < " << "qmis_cmd_transaction_info_v5";
    if (from.info.num_completion_fences == 1) to.info.create_completion_fence_fd = from.info.completion_fences[0];
  }
  SetSignalDescriptorsOfNodes(to.info, 0);
  return to;
}

Status SubmitAsVersion(Device& device, qmis_cmd_transaction_info& command, int version) {
  const qmis_cmd_transaction_info adapted = Adapt(command, version);
  qmis_cmd_transaction_info room{
      {static_cast<uint32_t>(QMIS_CMD_ID_TRANSACTION_SUBMIT_V0 + version)}};  // no older packet is longer
  auto* const old_bytes = reinterpret_cast<std::byte*>(&room);
  for (const Field& field : kFields) {
    const int old_offset = field.old_offsets[version];
    if (old_offset == kAbsent || (field.direction & kToDriver) == 0) continue;
    std::memcpy(old_bytes + old_offset, reinterpret_cast<const std::byte*>(&adapted) + field.offset, field.width);
  }
  const Status status = ExchangeCommand(device, room.header);
  for (const Field& field : kFields) {
    const int old_offset = field.old_offsets[version];
    if (old_offset == kAbsent || (field.direction & kFromDriver) == 0) continue;
    std::memcpy(reinterpret_cast<std::byte*>(&command) + field.offset, old_bytes + old_offset, field.width);
  }
  if (version < kSignalDescriptorVersion) {
    command.info.completion_fence_signal_fd = kNoFence;
    SetSignalDescriptorsOfNodes(command.info, kNoFence);
  }
  return status;
}

}  // namespace

Status SubmitTransactionCurrent(Device& device, qmis_cmd_transaction_info& command) {
  return ExchangeCommand(device, command.header);
}

Status SubmitTransactionV6(Device& device, qmis_cmd_transaction_info& command) {
  return SubmitAsVersion(device, command, 6);
}

Status SubmitTransactionV5(Device& device, qmis_cmd_transaction_info& command) {
  return SubmitAsVersion(device, command, 5);
}

Status SubmitTransactionV4(Device& device, qmis_cmd_transaction_info& command) {
  return SubmitAsVersion(device, command, 4);
}

Status SubmitTransactionV3(Device& device, qmis_cmd_transaction_info& command) {
  return SubmitAsVersion(device, command, 3);
}

Status SubmitTransactionV2(Device& device, qmis_cmd_transaction_info& command) {
  return SubmitAsVersion(device, command, 2);
}

Status SubmitTransactionV1(Device& device, qmis_cmd_transaction_info& command) {
  const qmis_cmd_transaction_info untouched = command;
  const Status status = SubmitAsVersion(device, command, 1);
  if (command.header.ret_code != -ENOSYS) return status;
  command = untouched;
  return SubmitAsVersion(device, command, 0);
}

StatusOr<TransactionSubmitFunction> GetTransactionSubmitFunction(int32_t version) {
  static constexpr TransactionSubmitFunction kByVersion[] = {
      SubmitTransactionV1, SubmitTransactionV1, SubmitTransactionV2, SubmitTransactionV3,
      SubmitTransactionV4, SubmitTransactionV5, SubmitTransactionV6, SubmitTransactionCurrent,
  };
  constexpr int32_t kOldest = QMIS_CMD_ID_TRANSACTION_SUBMIT_V0;
  if (version < kOldest) return InternalError(StrCat("Unknown QMIS_CMD_ID_TRANSACTION_SUBMIT version ", version));
  return kByVersion[std::min(version - kOldest, kNumOldVersions)];
}

}  // namespace rezaz
