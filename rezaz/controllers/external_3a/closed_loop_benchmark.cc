#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/external_3a/library_controllers_test_util.h"

namespace rezaz {
namespace {

// The grids are the largest that the hardware has, so the size of the image does not matter.
void ParseAndRunExposureAndWhiteBalance(benchmark::State& state) {
  LibraryControllers library;
  ClosedLoop loop({.ae = &library.ae, .awb = &library.awb});
  loop.Set(ANDROID_CONTROL_AE_REGIONS, std::array{100, 100, 200, 200, 1});
  loop.Run(10);
  const Stopwatch stopwatch;
  for (auto _ : state) loop.ParseAndProcess();
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
}
BENCHMARK(ParseAndRunExposureAndWhiteBalance);

}  // namespace
}  // namespace rezaz
