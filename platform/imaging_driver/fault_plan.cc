/*
 * Plays back the faults that a test has set with FailCommand and HoldEvent. The device asks
 * OnCommand and TakeHeldEvent, which use the plan up as they answer, so they must be called once
 * per occurrence.
 */
#include "platform/imaging_driver/fault_plan.h"

namespace imaging_driver {

void FaultPlan::FailCommand(uint32_t command, int32_t ret_code, int times, int granted_first) {
  const platform::MutexLock lock(mutex_);
  // The record is reused, so a new plan does not reset the count of received commands.
  CommandRecord& record = commands_[command];
  record.grants_left = granted_first;
  record.refusals_left = times;
  record.ret_code = ret_code;
}

void FaultPlan::HoldEvent(uint32_t code, int times) {
  const platform::MutexLock lock(mutex_);
  held_events_[code] = times;
}

int FaultPlan::CommandCount(uint32_t command) const {
  const platform::MutexLock lock(mutex_);
  const auto found = commands_.find(command);
  return found == commands_.end() ? 0 : found->second.received;
}

std::optional<int32_t> FaultPlan::OnCommand(uint32_t command) {
  const platform::MutexLock lock(mutex_);
  CommandRecord& record = commands_[command];
  ++record.received;
  // Grants are used up only while refusals are left. With granted_first 2 and times 1, the third
  // command is refused and the fourth passes.
  if (record.refusals_left <= 0 || record.grants_left-- > 0) return std::nullopt;
  --record.refusals_left;
  return record.ret_code;
}

bool FaultPlan::TakeHeldEvent(uint32_t code) {
  const platform::MutexLock lock(mutex_);
  const auto found = held_events_.find(code);
  if (found == held_events_.end() || found->second <= 0) return false;
  --found->second;
  return true;
}

}  // namespace imaging_driver
