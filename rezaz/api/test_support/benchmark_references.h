// What benchmarks compare with. Each reference is measured once in a run, so that a ratio to it says the same on every
// machine.
#pragma once

#include <time.h>

#include <chrono>
#include <concepts>

namespace rezaz {

class Stopwatch {
 public:
  double Seconds() const { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count(); }

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// What processors have spent since it was made: on this thread (CLOCK_THREAD_CPUTIME_ID), which alone may ask then, or
// on all (CLOCK_PROCESS_CPUTIME_ID).
class ProcessorStopwatch {
 public:
  explicit ProcessorStopwatch(clockid_t clock) : clock_(clock) {}
  double Seconds() const { return Now() - start_; }

 private:
  double Now() const;

  const clockid_t clock_;
  const double start_ = Now();
};

// The mean time of a call, over that many.
double SecondsPerCall(int calls, std::invocable auto function) {
  const Stopwatch stopwatch;
  for (int i = 0; i < calls; ++i) function();
  return stopwatch.Seconds() / calls;
}

// From notifying a thread that sleeps on a condition variable until it runs; the median.
double SecondsToWakeThread();
// What that costs the processors of both threads together; the mean.
double ProcessorSecondsToWakeThread();

// Copying an 8-megapixel YUV 4:2:0 image between buffers that are already mapped; the median.
double SecondsToCopyImage();
// The same in processor time, for measures that are too: a busy computer changes them less. Measured anew each time.
double ProcessorSecondsToCopyImage();

}  // namespace rezaz
