#include "rezaz/api/test_support/benchmark_references.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <optional>
#include <thread>
#include <vector>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {
namespace {

double MedianOf(int samples, std::invocable auto measure) {
  std::vector<double> seconds(samples);
  std::ranges::generate(seconds, measure);
  std::ranges::nth_element(seconds, seconds.begin() + samples / 2);
  return seconds[samples / 2];
}

double WakeOneThread() {
  Mutex mutex;  // guards since_notified
  CondVar notified;
  std::optional<Stopwatch> since_notified;
  double seconds = 0;
  std::thread sleeper([&] {
    MutexLock lock(mutex);
    while (!since_notified.has_value()) notified.Wait(mutex);
    seconds = since_notified->Seconds();
  });
  std::this_thread::sleep_for(std::chrono::microseconds(500));  // Time for it to fall asleep.
  {
    MutexLock lock(mutex);
    since_notified.emplace();
  }
  notified.Signal();
  sleeper.join();
  return seconds;
}

double MeasureProcessorSecondsPerWake() {
  constexpr int kWakes = 1000;
  constexpr double kSecondsAsleep = 200e-6;
  Mutex mutex;  // guards signals
  CondVar notified;
  int signals = 0;
  double sleeper_seconds = 0;
  std::thread sleeper([&] {
    const ProcessorStopwatch stopwatch(CLOCK_THREAD_CPUTIME_ID);
    MutexLock lock(mutex);
    while (signals < kWakes) notified.Wait(mutex);
    sleeper_seconds = stopwatch.Seconds();
  });
  double waker_seconds = 0;
  for (int i = 0; i < kWakes; ++i) {
    // Awake, so that the sleeper does not get this thread's processor.
    for (const Stopwatch stopwatch; stopwatch.Seconds() < kSecondsAsleep;) continue;
    const ProcessorStopwatch stopwatch(CLOCK_THREAD_CPUTIME_ID);
    {
      MutexLock lock(mutex);
      ++signals;
    }
    notified.Signal();
    waker_seconds += stopwatch.Seconds();
  }
  sleeper.join();
  return (waker_seconds + sleeper_seconds) / kWakes;
}

template <typename Watch>
double MeasureCopy(const auto&... clock) {
  constexpr size_t kBytes = 3264 * 2448 * 3 / 2;
  const std::vector<uint8_t> from(kBytes, 1);
  std::vector<uint8_t> to(kBytes, 0);
  // Called through a volatile pointer, the copy cannot be optimised away.
  void* (*volatile copy)(void*, const void*, size_t) = std::memcpy;
  return MedianOf(31, [&] {
    const Watch watch(clock...);
    copy(to.data(), from.data(), kBytes);
    return watch.Seconds();
  });
}

}  // namespace

double ProcessorStopwatch::Now() const {
  timespec time;
  clock_gettime(clock_, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

double SecondsToWakeThread() {
  static const double seconds = MedianOf(201, WakeOneThread);
  return seconds;
}

double ProcessorSecondsToWakeThread() {
  static const double seconds = MeasureProcessorSecondsPerWake();
  return seconds;
}

double SecondsToCopyImage() {
  static const double seconds = MeasureCopy<Stopwatch>();
  return seconds;
}

double ProcessorSecondsToCopyImage() { return MeasureCopy<ProcessorStopwatch>(CLOCK_THREAD_CPUTIME_ID); }

}  // namespace rezaz
