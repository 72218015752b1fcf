#include "rezaz/core/retiming/response_rate_window.h"

#include <utility>

namespace rezaz {

std::optional<ResponseRateWindow::Report> ResponseRateWindow::Count(bool had_error, int64_t now) {
  constexpr Duration kLength = Seconds(2);
  if (is_open()) {
    ++counts_.responses;
    if (!had_error) ++counts_.non_error_responses;
    if (Nanoseconds(now - *start_) <= kLength) return std::nullopt;
  }
  const std::optional<Report> report = Close(now);
  start_ = now;
  return report;
}

std::optional<ResponseRateWindow::Report> ResponseRateWindow::Close(int64_t now) {
  if (!is_open()) return std::nullopt;
  counts_.elapsed = Nanoseconds(now - *std::exchange(start_, std::nullopt));
  return std::exchange(counts_, {});
}

std::ostream& operator<<(std::ostream& out, const ResponseRateWindow::Report& report) {
  const double seconds = ToDoubleSeconds(report.elapsed);
  return out << "Over the past " << report.elapsed << " there were " << report.responses << " responses sent and "
             << report.non_error_responses << " of them had no error. FPS: " << report.responses / seconds
             << " Non-error FPS: " << report.non_error_responses / seconds;
}

}  // namespace rezaz
