/*
 * Measures the time of one throttle decision and reports it as a multiple of an uncontended mutex
 * lock, measured first in the same run.
 */
#include <benchmark/benchmark.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"

namespace rezaz {
namespace {

// As every node asks for every frame, with no request's metadata.
void DecideToThrottle(benchmark::State& state) {
  const CameraCharacteristics characteristics;
  const CameraId camera(&characteristics, 0, 0);
  GenericPowerThrottleController controller;
  Mutex mutex;
  const double seconds_to_lock = SecondsPerCall(1'000'000, [&] {
    const MutexLock lock(mutex);
    benchmark::ClobberMemory();
  });
  int64_t frame = 0;
  const Stopwatch stopwatch;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        controller.GetThrottleDecision({camera, ThrottleFeature::kTnrDenoise, PowerMode::kLowPowerUltra, ++frame}));
  }
  // Seconds per decision divided by seconds per lock: 0.1 s for 1'000'000 decisions is 100 ns,
  // which at 20 ns a lock gives 5.
  state.counters["mutex_locks"] = stopwatch.Seconds() / state.iterations() / seconds_to_lock;
}
BENCHMARK(DecideToThrottle);

}  // namespace
}  // namespace rezaz
