// Counts the requests that a camera has answered, for a log line every few seconds.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>

#include "rezaz/api/time/time.h"

namespace rezaz {

// Times are nanoseconds of the boot clock. Not thread-safe.
class ResponseRateWindow {
 public:
  struct Report {
    Duration elapsed;
    int64_t responses = 0;
    int64_t non_error_responses = 0;
  };

  // The first response only opens the window. One that comes over two seconds later reports it and opens the next.
  std::optional<Report> Count(bool had_error, int64_t now);

  // Reports the window if it was open.
  std::optional<Report> Close(int64_t now);

  bool is_open() const { return start_.has_value(); }

 private:
  std::optional<int64_t> start_;
  Report counts_;
};

// "Over the past 2.01s there were 60 responses sent and 59 of them had no error. FPS: 29.85 Non-error FPS: 29.35"
std::ostream& operator<<(std::ostream& out, const ResponseRateWindow::Report& report);

}  // namespace rezaz
