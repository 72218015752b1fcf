/*
 * Measures what one request costs in the whole loop and states it in copies of an image, once in
 * total and once without the time of the bare parsers and controllers, which leaves the share of
 * the nodes.
 */
#include "rezaz/core/three_a/test_support/three_a_loop.h"

#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/controllers/external_3a/library_controllers_test_util.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

namespace rezaz {
namespace {

double SecondsOfBareParsersAndControllers() {
  LibraryControllers library;
  ClosedLoop loop({.ae = &library.ae, .awb = &library.awb});
  loop.Run(10);
  return SecondsPerCall(1000, [&] { loop.ParseAndProcess(); });
}

void RequestThroughParsingExposureAndWhiteBalance(benchmark::State& state) {
  ThreeALoop loop({});
  loop.Run(30);
  // Set after the first runs, which leave statistics to repeat; simulating the picture would
  // distort the time.
  loop.repeat_statistics = true;
  const Stopwatch stopwatch;
  for (auto _ : state) {
    loop.Run();
    // Keeps the recorded queries from piling up.
    loop.device.gyro_queries.clear();
  }
  const double seconds = stopwatch.Seconds() / state.iterations();
  state.counters["image_copies"] = seconds / SecondsToCopyImage();
  state.counters["image_copies_for_nodes"] = (seconds - SecondsOfBareParsersAndControllers()) / SecondsToCopyImage();
}
BENCHMARK(RequestThroughParsingExposureAndWhiteBalance);

}  // namespace
}  // namespace rezaz
