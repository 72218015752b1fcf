#include <benchmark/benchmark.h>
#include <time.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/core/sensor/test_support/sensor_node_rig.h"

namespace rezaz {
namespace {

constexpr int kRequestsInFlight = 3;

class RealTimeRig : public SensorNodeRig {
 public:
  void WaitForShutter(int64_t frame_number) const {
    CHECK(Fence::WaitWithTimeout(Shutter(frame_number)->GetFence(), kTestTimeout).ok());
  }

 private:
  const platform::ScopedProperty pacing_{"vendor.camera.sim.pacing", "real"};
  const platform::ScopedProperty scale_{"vendor.camera.sim.timeout_scale", "1"};
};

double ProcessorSeconds() {
  timespec time;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return time.tv_sec + time.tv_nsec / 1e9;
}

// Of all threads, those of the simulated kernel too. Nobody looks at the frames, so no pixel is computed.
void RequestThroughNodeControllerAndDriver(benchmark::State& state) {
  RealTimeRig rig;
  rig.Start();
  for (int i = 0; i < kRequestsInFlight; ++i) rig.Send({});
  const double start = ProcessorSeconds();
  for (auto _ : state) {
    rig.WaitForShutter(rig.next_frame - kRequestsInFlight);
    rig.Send({});
  }
  const double seconds = (ProcessorSeconds() - start) / state.iterations();
  state.counters["thread_wakes"] = seconds / SecondsToWakeThread();
}
BENCHMARK(RequestThroughNodeControllerAndDriver)->Iterations(60);

void FromOpeningToTheFirstFrame(benchmark::State& state) {
  for (auto _ : state) {
    RealTimeRig rig;
    const Stopwatch stopwatch;
    rig.Start();
    rig.Send({});
    rig.WaitForShutter(0);
    state.counters["frame_times"] = stopwatch.Seconds() / ToDoubleSeconds(rig.Shutter(0)->frame_duration());
  }
}
BENCHMARK(FromOpeningToTheFirstFrame)->Iterations(3);

}  // namespace
}  // namespace rezaz
