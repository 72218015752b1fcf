// Logging for the whole library: the platform's LOG, PLOG and CHECK macros, and a rate-limited form for
// what may happen on every frame.
//
//   LOG_EVERY_N_SEC(WARNING, 5) << "No gyro data";  // "3 calls in 7 sec(s): No gyro data"
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <ostream>

#include "platform/android/log.h"  // IWYU pragma: export

namespace rezaz {

// Lets one caller log per period, whatever its thread; the first call always may. Used directly where
// several places share a limit.
class LogRateLimiter {
 public:
  struct Report {
    int calls;        // since the last report, this one included
    int64_t seconds;  // since the last report; 0 for the first
  };

  explicit constexpr LogRateLimiter(int64_t period_seconds) : period_seconds_(period_seconds) {}

  // Counts a call, and gives a report when it is this caller's turn to log.
  std::optional<Report> Count();

  // The same at a given second, not negative, of a clock that never goes back.
  std::optional<Report> CountAt(int64_t second);

 private:
  static constexpr int64_t kNever = -1;

  const int64_t period_seconds_;
  std::atomic<int64_t> last_second_{kNever};
  std::atomic<int> calls_{0};
};

// "3 calls in 7 sec(s): "
std::ostream& operator<<(std::ostream& out, const LogRateLimiter::Report& report);

}  // namespace rezaz

// One limiter per place in the code, shared by all objects. `seconds` is a constant.
#define LOG_EVERY_N_SEC(severity, seconds)                               \
  switch (0)                                                             \
  default:                                                               \
    if (const auto rezaz_report =                                        \
            [] {                                                         \
              static constinit ::rezaz::LogRateLimiter limiter(seconds); \
              return limiter.Count();                                    \
            }();                                                         \
        !rezaz_report) {                                                 \
    } else                                                               \
      LOG(severity) << *rezaz_report
