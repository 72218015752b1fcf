#include "platform/imaging_driver/pending_transaction.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <utility>

#include "platform/imaging_driver/fence.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

int PendingTransaction::Load(const qmis_transaction_info& info) {
  if (info.num_trigger_nodes > QMIS_MAX_TRIGGER_NODES || info.num_nested_transactions > QMIS_MAX_NESTED_TRANSACTIONS ||
      info.num_completion_fences > QMIS_MAX_COMPLETION_FENCES) {
    return -EINVAL;
  }
  for (uint64_t i = 0; i < info.num_nested_transactions; ++i) {
    nested_ids_.push_back(static_cast<int64_t>(info.nested_transactions[i]));
  }
  skip_powered_off_ = info.skip_if_powered_off != 0;
  event_context_ = info.run_in_event_context != 0 && node_.description().type != DeviceType::kI2c;
  delay_ = Nanoseconds(+info.trigger_delay_ns);
  success_event_id_ = info.emit_success_event_id;
  error_event_id_ = info.emit_error_event_id;

  if (const int error = LoadSteps(info); error != 0) return error;
  // A phone's I2C worker has real-time priority and is done within the frame. Ours can be starved for longer, so what
  // an interrupt triggers does not go through it, unless it waits.
  if (node_.description().type == DeviceType::kI2c && (qmis_event_flags(info.trigger_event_id) & QMIS_EVENT_HW) != 0) {
    event_context_ = std::ranges::none_of(steps_, [](const Step& step) { return step.program.MayWait(); });
  }
  if (const int error = LoadTrigger(info); error != 0) return error;
  return LoadCompletionFences(info);
}

int PendingTransaction::LoadSteps(const qmis_transaction_info& info) {
  if (const int error = AddStep(&node_, info.entries, info.num_entries); error != 0) return error;
  if (info.num_device_entries > 0 && info.device_entries == 0) return -EFAULT;
  Machine& machine = node_.machine();
  for (const qmis_device_io_entries& group :
       std::span(qmis_pointer<const qmis_device_io_entries>(info.device_entries), info.num_device_entries)) {
    const std::optional<uint32_t> device_id = machine.events().DeviceOf(group.device_fd);
    if (!device_id) return -EBADF;
    if (const int error = AddStep(machine.FindById(*device_id), group.entries, group.num_entries); error != 0)
      return error;
  }
  uint64_t payload_size = sizeof(qmis_transaction_response_header);
  for (const Step& step : steps_) payload_size += step.program.results_size();
  return payload_size <= QMIS_MAX_EVENT_PAYLOAD ? 0 : -E2BIG;
}

int PendingTransaction::AddStep(DeviceNode* node, uint64_t entries, int64_t count) {
  steps_.push_back({node, {}});
  return steps_.back().program.Load(entries, count);
}

int PendingTransaction::LoadTrigger(const qmis_transaction_info& info) {
  level_triggered_ = info.level_triggered != 0;
  any_condition_ = info.trigger_operator == QMIS_TRIGGER_ANY;
  if (info.trigger_event_id != 0) {
    repeats_ = info.trigger_event_counter == QMIS_COUNTER_ALWAYS;
    return info.num_trigger_nodes == 0 ? AddCondition(info.trigger_event_id, info.trigger_event_counter, -1) : -EINVAL;
  }
  for (int i = 0; std::cmp_less(i, info.num_trigger_nodes); ++i) {
    const qmis_transaction_trigger_node& node = info.trigger_nodes[i];
    int error = -EINVAL;
    if (node.type == QMIS_TRIGGER_EVENT && node.event.event_id != 0) {
      error = AddCondition(node.event.event_id, node.event.counter, node.event.precondition_fence_fd);
    } else if (node.type == QMIS_TRIGGER_FENCE) {
      error = node.fence.fd < 0 ? -EBADF : AddCondition(0, QMIS_COUNTER_NEXT, node.fence.fd);
    } else if (node.type == QMIS_TRIGGER_FENCE_PLACEHOLDER) {
      const MadeFence* const made = MakeFenceFor(i);
      error = made == nullptr ? -EMFILE : AddCondition(0, QMIS_COUNTER_NEXT, made->fence.get());
    }
    if (error != 0) return error;
  }
  return 0;
}

int PendingTransaction::AddCondition(uint64_t event_id, int64_t counter, int fence_fd) {
  if (node_.machine().FindById(qmis_event_device(event_id)) == nullptr || counter < QMIS_COUNTER_ALWAYS) return -EINVAL;
  Condition condition{.event_id = event_id, .counter = counter};
  if (fence_fd >= 0) {
    condition.fence = Descriptor::Duplicate(fence_fd);
    if (!condition.fence.valid()) return -errno;
  }
  conditions_.push_back(std::move(condition));
  return 0;
}

int PendingTransaction::LoadCompletionFences(const qmis_transaction_info& info) {
  if (info.create_completion_fence_fd == QMIS_CREATE_COMPLETION_FENCE) {
    const MadeFence* const made = MakeFenceFor(MadeFence::kCompletion);
    if (made == nullptr || !signal_ends_.emplace_back(Descriptor::Duplicate(made->signal.get())).valid())
      return -EMFILE;
  }
  for (uint64_t i = 0; i < info.num_completion_fences; ++i) {
    if (!signal_ends_.emplace_back(DuplicateSignalEnd(info.completion_fences[i])).valid()) return -EBADF;
  }
  return 0;
}

const PendingTransaction::MadeFence* PendingTransaction::MakeFenceFor(int node_index) {
  const platform::SyncFence fence = MakeFence();
  if (fence.fence_fd < 0) return nullptr;
  made_fences_.push_back({node_index, Descriptor(fence.fence_fd), Descriptor(fence.signal_fd)});
  return &made_fences_.back();
}

int PendingTransaction::Arm(const EventTable& events) {
  for (Condition& condition : conditions_) {
    if (condition.counter < 0) continue;
    const int64_t count = events.Latest(condition.event_id).count;
    condition.met = level_triggered_ && condition.counter == count;
    if (condition.counter <= count && !condition.met) return -ENOENT;
  }
  return 0;
}

void PendingTransaction::HandOverFences(qmis_transaction_info& info) {
  for (MadeFence& made : made_fences_) {
    if (made.node_index == MadeFence::kCompletion) {
      info.create_completion_fence_fd = made.fence.release();
      info.completion_fence_signal_fd = made.signal.release();
    } else {
      info.trigger_nodes[made.node_index].fence.fd = made.fence.release();
      info.trigger_nodes[made.node_index].fence.signal_fd = made.signal.release();
    }
  }
  made_fences_.clear();
}

bool PendingTransaction::WaitsFor(uint64_t event_id) const {
  return std::ranges::any_of(conditions_, [&](const Condition& c) { return !c.met && c.event_id == event_id; });
}

bool PendingTransaction::OnEvent(uint64_t event_id, int64_t count) {
  bool counted = false;
  for (Condition& condition : conditions_) {
    if (condition.met || condition.event_id != event_id || condition.counter > count) continue;
    LookAtFence(condition);
    condition.met = !condition.fence.valid() || condition.fence_signalled;
    counted |= condition.met;
  }
  return counted;
}

void PendingTransaction::LookAtFence(Condition& condition) {
  if (!condition.fence.valid() || condition.fence_signalled) return;
  const int status = FenceStatus(condition.fence.get());
  if (status < 0 && trigger_error_ == 0) trigger_error_ = status;
  condition.fence_signalled = status == QMIS_FENCE_STATUS_SUCCESS;
  if (condition.event_id == 0) condition.met = condition.fence_signalled;
}

void PendingTransaction::AddPendingFences(std::vector<int>& fds) const {
  for (const Condition& condition : conditions_) {
    if (condition.fence.valid() && !condition.fence_signalled) fds.push_back(condition.fence.get());
  }
}

PendingTransaction::Readiness PendingTransaction::Evaluate() {
  for (Condition& condition : conditions_) LookAtFence(condition);
  const bool ready = any_condition_ && !conditions_.empty() ? std::ranges::any_of(conditions_, &Condition::met)
                                                            : std::ranges::all_of(conditions_, &Condition::met);
  if (!ready) return trigger_error_ != 0 ? Readiness::kFailed : Readiness::kWaiting;
  if (repeats_) conditions_.front().met = false;
  return Readiness::kReady;
}

int PendingTransaction::Run(IoResults& results) const {
  if (const std::optional<int32_t> fault = node_.faults().OnCommand(FaultPlan::kTransactionRun)) return *fault;
  for (const Step& step : steps_) {
    if (skip_powered_off_ && step.node != &node_ && !step.node->AcceptsIo()) continue;
    if (const int error = step.program.Run(*step.node, results); error != 0) return error;
  }
  return 0;
}

void PendingTransaction::SignalFences(int error) const {
  for (const Descriptor& end : signal_ends_) SignalFence(end.get(), error);
}

}  // namespace imaging_driver
