#include "rezaz/api/test_support/benchmark_references.h"

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace rezaz {
namespace {

double MedianOf(int samples, std::invocable auto measure) {
  std::vector<double> seconds(samples);
  std::ranges::generate(seconds, measure);
  std::ranges::nth_element(seconds, seconds.begin() + samples / 2);
  return seconds[samples / 2];
}

double WakeOneThread() {
  std::mutex mutex;  // guards since_notified
  std::condition_variable notified;
  std::optional<Stopwatch> since_notified;
  double seconds = 0;
  std::thread sleeper([&] {
    std::unique_lock lock(mutex);
    notified.wait(lock, [&] { return since_notified.has_value(); });
    seconds = since_notified->Seconds();
  });
  std::this_thread::sleep_for(std::chrono::microseconds(500));  // Time for it to fall asleep.
  {
    std::scoped_lock lock(mutex);
    since_notified.emplace();
  }
  notified.notify_one();
  sleeper.join();
  return seconds;
}

}  // namespace

double SecondsToWakeThread() {
  static const double seconds = MedianOf(201, WakeOneThread);
  return seconds;
}

double SecondsToCopyImage() {
  static const double seconds = [] {
    constexpr size_t kBytes = 3264 * 2448 * 3 / 2;
    const std::vector<uint8_t> from(kBytes, 1);
    std::vector<uint8_t> to(kBytes, 0);
    // Called through a volatile pointer, the copy cannot be optimised away.
    void* (*volatile copy)(void*, const void*, size_t) = std::memcpy;
    return MedianOf(31, [&] { return SecondsPerCall(1, [&] { copy(to.data(), from.data(), kBytes); }); });
  }();
  return seconds;
}

}  // namespace rezaz
