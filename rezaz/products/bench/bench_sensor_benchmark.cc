// Three sensors stream at once in real time: each must hold 30 frames a second within 1 %.

#include <benchmark/benchmark.h>

#include <thread>

#include "platform/android/properties.h"
#include "rezaz/products/bench/bench_rig_test_util.h"

namespace rezaz::bench {
namespace {

void ThreeSensorsAtOnce(benchmark::State& state) {
  android::base::SetMinimumLogSeverity(android::base::ERROR);
  const platform::ScopedProperty scale("vendor.camera.sim.timeout_scale", "1");
  const SimulatedMachine bench({.pacing = imaging_driver::Pacing::kReal, .device = "bench"});
  WatchedSensor sensors[] = {{bench, kWide}, {bench, kUltraWide}, {bench, kTele}};
  for (auto _ : state) {
    for (WatchedSensor& sensor : sensors) sensor.Start(0);
    std::this_thread::sleep_for(std::chrono::seconds(3));
    for (WatchedSensor& sensor : sensors) sensor.Stop();
  }
  // Without the first frames, for which the scene is prepared.
  constexpr size_t kFirst = 10;
  for (int i = 0; const char* name : {"wide_fps", "ultrawide_fps", "tele_fps"}) {
    const std::vector<imaging_driver::RawFramePtr> frames = sensors[i++].frames();
    if (frames.size() < 2 * kFirst) return state.SkipWithError("A sensor does not stream");
    const std::chrono::duration<double> time = frames.back()->start - frames[kFirst]->start;
    state.counters[name] = (frames.size() - 1 - kFirst) / time.count();
  }
}
BENCHMARK(ThreeSensorsAtOnce)->Iterations(1)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz::bench
