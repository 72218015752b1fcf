#pragma once

#include "rezaz/api/time/time.h"

namespace rezaz {

// Gives the result of a call to the sensor service, and in `latency` how long it took.
auto Timed(Duration* latency, const auto& call) {
  const int64_t start_ns = GetCurrentBootTimeNanos();
  auto result = call();
  *latency = Nanoseconds(GetCurrentBootTimeNanos() - start_ns);
  return result;
}

}  // namespace rezaz
