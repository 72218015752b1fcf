#include "rezaz/utils/profiling/lite/isp_error_counter.h"

#include <algorithm>

#include "absl/strings/match.h"

namespace rezaz {
namespace {

constexpr int64_t kNoCrcError = -1;
constexpr int64_t kSameOverflowNs = 1'000'000;
constexpr int64_t kHangFromOverflowNs = 5'000'000;

bool IsSoonAfter(int64_t time, int64_t overflow_time, int64_t limit) {
  return overflow_time >= 0 && time - overflow_time < limit;
}

}  // namespace

void IspErrorCounter::AddError(std::string_view entity, const IspErrorRecord& error, int64_t latest_overflow_time) {
  const bool is_buffer_overflow = absl::StrContains(error.text, "BufferOverflow");
  if (is_buffer_overflow || absl::StrContains(error.text, "Ebuf")) {
    stats_.overflow_seen = true;
    ++stats_.overflow_errors;
    if (is_buffer_overflow && IsSoonAfter(error.time, latest_overflow_time, kSameOverflowNs))
      ++stats_.multi_camera_overflows;
    last_overflow_time_ = error.time;
  } else if (error.text == "csis_core_multi_cam_ebuf_overflow") {
    ++stats_.multi_camera_overflows;
  } else if (absl::StrContains(error.text, "ErrCrc")) {
    if (stats_.min_crc_error == kNoCrcError || error.value < stats_.min_crc_error) stats_.min_crc_error = error.value;
    stats_.max_crc_error = std::max(stats_.max_crc_error, error.value);
  }
  if (entity == "CsisPhylink") ++stats_.phy_link_errors;
}

// No driver sends these three yet, so the counts stay 0.
void IspErrorCounter::AddEvent(const IspEventRecord& event) {
  if (event.name == "isp_be_hang_recovery") {
    ++backend_hang_recoveries_[event.code];
  } else if (event.name == "isp_be_dynamic_boost") {
    ++dynamic_boosts_[event.code];
  } else if (event.name == "isp_hang_recovery") {
    ++stats_.hang_recoveries;
    if (event.time.has_value() && IsSoonAfter(*event.time, last_overflow_time_, kHangFromOverflowNs))
      ++stats_.hang_recoveries_after_overflow;
  }
}

IspStats IspErrorCounter::GetStats() const {
  IspStats stats = stats_;
  for (const auto& [code, count] : backend_hang_recoveries_) {
    stats.backend_hang_recovery_codes.push_back(code);
    stats.backend_hang_recovery_counts.push_back(count);
  }
  for (const auto& [code, count] : dynamic_boosts_) {
    stats.dynamic_boost_codes.push_back(code);
    stats.dynamic_boost_counts.push_back(count);
  }
  return stats;
}

}  // namespace rezaz
