// Durations and clocks. Now() is the wall clock, which may jump: it is for stamps and file names. Measure
// and set deadlines with GetCurrentBootTimeNanos().
#pragma once

#include <absl/time/clock.h>
#include <absl/time/time.h>

#include <cstdint>

namespace rezaz {

// Durations saturate at the infinite ones and print as "5ms", "2m30s", "inf".
using absl::Duration, absl::Time;
using absl::FromUnixNanos, absl::FromUnixMicros, absl::FromUnixSeconds, absl::FromTimeT, absl::FromChrono;
using absl::Nanoseconds, absl::Microseconds, absl::Milliseconds, absl::Seconds, absl::Minutes, absl::Hours;
using absl::Now, absl::SleepFor, absl::GetCurrentTimeNanos;
using absl::ToChronoTime, absl::ToChronoNanoseconds;
using absl::ToDoubleNanoseconds, absl::ToDoubleMicroseconds, absl::ToDoubleMilliseconds, absl::ToDoubleSeconds;
using absl::ToInt64Nanoseconds, absl::ToInt64Microseconds, absl::ToInt64Milliseconds, absl::ToInt64Seconds;
using absl::ToUnixNanos, absl::ToUnixMicros, absl::ToUnixMillis, absl::ToUnixSeconds, absl::ToTimeT;
using absl::UnixEpoch, absl::InfiniteFuture, absl::InfinitePast;
using absl::ZeroDuration, absl::InfiniteDuration, absl::AbsDuration, absl::FormatDuration;

// The clock of sensor timestamps: it never goes back and keeps counting while the device sleeps.
int64_t GetCurrentBootTimeNanos();

// For poll(): milliseconds rounded up, -1 for an infinite timeout, 0 for zero and below, at most INT_MAX.
int ToUnixPollTimeout(Duration timeout);

}  // namespace rezaz
