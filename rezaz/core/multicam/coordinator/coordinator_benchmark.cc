// What the coordinator does for a request of which the wide leads and the tele follows: it chooses them, writes their
// settings and merges their results. That should take less than five copies of a 1280 x 960 picture of 16-bit samples.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/multicam/coordinator/coordinator_rig_test_util.h"

namespace rezaz {
namespace {

void RequestOfTwoCameras(benchmark::State& state) {
  constexpr double kShareOfReferenceImage = 1280. * 960 * 2 / (8e6 * 1.5);
  const LogCapture log;
  CoordinatorRig rig;
  int requests = 0;
  const auto run = [&] {
    CHECK_EQ(rig.Run(3 + ++requests % 100 / 100.f), OkStatus());  // at a fixed zoom the tele would rest
    CHECK_EQ(rig.cameras.size(), 2);
  };
  for (auto _ : state) run();
  state.counters["copies"] = SecondsPerCall(1000, run) / (kShareOfReferenceImage * SecondsToCopyImage());
}
BENCHMARK(RequestOfTwoCameras)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
