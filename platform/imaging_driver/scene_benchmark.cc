#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "platform/android/properties.h"
#include "platform/imaging_driver/scene.h"
#include "rezaz/api/test_support/benchmark_references.h"

namespace imaging_driver {
namespace {

using namespace std::chrono_literals;

constexpr SensorWindow kFullFrame = {0, 0, 3280, 2464, 3280, 2464};

void CaptureFullFrame(benchmark::State& state) {
  Scene scene({.shading = false});
  uint32_t number = 0;
  const auto capture = [&] { return scene.Capture(kFullFrame, {}, ++number, {}, {}); };
  const RawFramePtr frame = capture();
  Pixels copy = capture()->pixels;
  const double copying = rezaz::SecondsPerCall(20, [&] {
    std::ranges::copy(frame->pixels, copy.begin());
    benchmark::ClobberMemory();
  });

  const rezaz::Stopwatch stopwatch;
  for (auto _ : state) benchmark::DoNotOptimize(capture());
  state.counters["copies_of_the_frame"] = stopwatch.Seconds() / state.iterations() / copying;
}
BENCHMARK(CaptureFullFrame)->Unit(benchmark::kMillisecond)->UseRealTime();

// Of all threads, since the rows are spread over them.
double ProcessorSecondsPerFrame(const MachineOptions& options, const SensorWindow& window, const Optics& optics = {}) {
  constexpr int kFrames = 30;
  Scene scene(options);
  scene.Capture(window, {}, 0, {}, {}, optics);
  const std::clock_t start = std::clock();
  for (int n = 1; n <= kFrames; ++n) scene.Capture(window, {}, n, n * 33ms, (n + 1) * 33ms, optics);
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / kFrames;
}

void CaptureWithEveryStep(benchmark::State& state) {
  for (auto _ : state) {
    const double plain = ProcessorSecondsPerFrame({.shading = false}, kFullFrame);
    const platform::ScopedProperty shake("vendor.camera.sim.shake", "20");
    const platform::ScopedProperty mains("vendor.camera.sim.mains_hz", "50");
    const platform::ScopedProperty tint("vendor.camera.sim.tint", "0.2");
    const Optics optics = {.lens = {3, 2.8f, true}, .flash_milliamps = 100};
    state.counters["plain_frames"] = ProcessorSecondsPerFrame({.scene = "portrait"}, kFullFrame, optics) / plain;
  }
}
BENCHMARK(CaptureWithEveryStep)->Unit(benchmark::kMillisecond)->Iterations(1);

void CaptureSmallMode(benchmark::State& state, const char* scene) {
  for (auto _ : state) {
    state.counters["full_frames"] =
        ProcessorSecondsPerFrame({.scene = scene}, {0, 0, 2560, 1920, 1280, 960, 2560, 1920}) /
        ProcessorSecondsPerFrame({}, kFullFrame);
  }
}
BENCHMARK_CAPTURE(CaptureSmallMode, chart, "chart")->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK_CAPTURE(CaptureSmallMode, spiral, "spiral")->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
}  // namespace imaging_driver
