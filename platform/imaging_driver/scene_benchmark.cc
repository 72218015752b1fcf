#include <benchmark/benchmark.h>

#include <algorithm>

#include "platform/imaging_driver/scene.h"
#include "rezaz/api/test_support/benchmark_references.h"

namespace imaging_driver {
namespace {

void CaptureFullFrame(benchmark::State& state) {
  Scene scene({});
  uint32_t number = 0;
  const auto capture = [&] { return scene.Capture({0, 0, 3280, 2464, 3280, 2464}, {}, ++number, {}, {}); };
  const RawFramePtr frame = capture();
  std::vector<uint16_t> copy = capture()->pixels;
  const double copying = rezaz::SecondsPerCall(20, [&] {
    std::ranges::copy(frame->pixels, copy.begin());
    benchmark::ClobberMemory();
  });

  const rezaz::Stopwatch stopwatch;
  for (auto _ : state) benchmark::DoNotOptimize(capture());
  state.counters["copies_of_the_frame"] = stopwatch.Seconds() / state.iterations() / copying;
}
BENCHMARK(CaptureFullFrame)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace imaging_driver
