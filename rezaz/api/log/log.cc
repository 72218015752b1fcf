#include "rezaz/api/log/log.h"

#include <chrono>

namespace rezaz {

std::optional<LogRateLimiter::Report> LogRateLimiter::Count() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return CountAt(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

std::optional<LogRateLimiter::Report> LogRateLimiter::CountAt(int64_t second) {
  ++calls_;
  int64_t last = last_second_.load();
  if (last != kNever && second - last < period_seconds_) return std::nullopt;
  if (!last_second_.compare_exchange_strong(last, second)) return std::nullopt;
  return Report{.calls = calls_.exchange(0), .seconds = last == kNever ? 0 : second - last};
}

std::ostream& operator<<(std::ostream& out, const LogRateLimiter::Report& report) {
  return out << report.calls << " calls in " << report.seconds << " sec(s): ";
}

}  // namespace rezaz
