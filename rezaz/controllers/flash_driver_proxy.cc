#include "rezaz/controllers/flash_driver_proxy.h"

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

TorchAppliedResult ResultAfter(const ApplyDetail& detail) {
  using enum ApplyDetail::Event;
  if (detail.event == kPowerUp || detail.event == kTorchOff || detail.event == kFlash) {
    return {TorchAppliedResult::State::kOff, std::nullopt};
  }
  return {TorchAppliedResult::State::kOn, detail.torch_current};
}

}  // namespace

Status FlashDriverProxy::PowerUp() {
  MutexLock lock(history_mutex_);
  if (power_users() == 0) {
    const int64_t now = GetCurrentBootTimeNanos();
    history_.Push({ApplyDetail::Event::kPowerUp, std::pair(now, now), std::nullopt});
  }
  return AddPowerUser();
}

Status FlashDriverProxy::PowerDown() {
  MutexLock lock(history_mutex_);
  RETURN_IF_ERROR(RemovePowerUser());
  if (power_users() == 0) history_ = {};
  return OkStatus();
}

Status FlashDriverProxy::Apply(const FlashSetting& setting) {
  ASSIGN_OR_RETURN(const ApplyDetail detail, driver_->Apply(setting));
  if (detail.event == ApplyDetail::Event::kNone) return OkStatus();
  MutexLock lock(history_mutex_);
  history_.Push(detail);
  return OkStatus();
}

StatusOr<TorchAppliedResult> FlashDriverProxy::GetTorchAppliedResult(int64_t begin, int64_t end) const {
  MutexLock lock(history_mutex_);
  if (history_.Empty()) return InternalError(" buffer shouldn't be empty");
  for (uint32_t position = history_.Size(); position-- > 0;) {
    const ApplyDetail& current_apply_detail = history_.FromOldest(position);
    CHECK(current_apply_detail.apply_interval.has_value());
    const auto [change_begin, change_end] = *current_apply_detail.apply_interval;
    if (begin > change_end) return ResultAfter(current_apply_detail);
    if (end >= change_begin) return TorchAppliedResult{TorchAppliedResult::State::kChanging, std::nullopt};
  }
  return InternalError(" failed to get torch applied result from the ring buffer");
}

}  // namespace rezaz
