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

// `read` tells which of the two clocks counts.
double MeasureCopy(std::invocable<const Stopwatch&, const ProcessorStopwatch&> auto read) {
  constexpr size_t kBytes = 3264 * 2448 * 3 / 2;
  const std::vector<uint8_t> from(kBytes, 1);
  std::vector<uint8_t> to(kBytes, 0);
  // Called through a volatile pointer, the copy cannot be optimised away.
  void* (*volatile copy)(void*, const void*, size_t) = std::memcpy;
  return MedianOf(31, [&] {
    const Stopwatch wall;
    const ProcessorStopwatch processor;
    copy(to.data(), from.data(), kBytes);
    return read(wall, processor);
  });
}

}  // namespace

double ProcessorStopwatch::Now(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

double ProcessorStopwatch::ThreadSeconds() const { return Now(CLOCK_THREAD_CPUTIME_ID) - thread_start_; }
double ProcessorStopwatch::ProcessSeconds() const { return Now(CLOCK_PROCESS_CPUTIME_ID) - process_start_; }

double SecondsToWakeThread() {
  static const double seconds = MedianOf(201, WakeOneThread);
  return seconds;
}

double SecondsToCopyImage() {
  static const double seconds = MeasureCopy([](const Stopwatch& wall, const auto&) { return wall.Seconds(); });
  return seconds;
}

double ProcessorSecondsToCopyImage() {
  static const double seconds =
      MeasureCopy([](const auto&, const auto& processor) { return processor.ThreadSeconds(); });
  return seconds;
}

}  // namespace rezaz
