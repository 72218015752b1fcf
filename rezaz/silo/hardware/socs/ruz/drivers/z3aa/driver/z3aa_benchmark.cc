// One frame of 8 megapixels with all Bayer statistics, in copies of such an image.

#include <benchmark/benchmark.h>

#include <ctime>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_rig_test_util.h"

namespace rezaz {
namespace {

// Of all threads together, so that neither their number nor the machine's load counts.
double ProcessorSeconds(auto work) {
  const std::clock_t start = std::clock();
  work();
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// Bounds: Process at most 2, the simulated engine at most 60.
void StatisticsFrame(benchmark::State& state) {
  const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");
  Z3aaRig rig({3280, 2464});
  const auto allocator = *RecyclingAllocator::Create("statistics", rig.OpenClient("ipp"), ItemQuota{64});
  Z3aaRequirements requirements = rig.Requirements();
  requirements.pdaf_pipeline_enabled = false;
  Z3aaContext* const context = rig.Acquire(requirements);
  Z3aaFrame frame = rig.FullFrame();
  frame.tuning.lsc = MakeLensShadingTuning(rig.size());
  const imaging_driver::RawFramePtr pixels = rig.FlatFrame(200);

  double process_seconds = 0;
  double engine_seconds = 0;
  const auto measure = [&] {
    Z3aaStatisticsOutputs outputs;
    process_seconds += ProcessorSeconds(
        [&] { CHECK(rig.driver().Process(context, true, allocator.get(), frame, &outputs, std::nullopt, 1).ok()); });
    engine_seconds += ProcessorSeconds([&] { rig.Feed(pixels); });
    CHECK(WaitForStatisticsOutputs(outputs, kTestTimeout).ok());
  };
  measure();  // the first frame gets the memory and the tables that the others find in place
  process_seconds = engine_seconds = 0;
  for (auto _ : state) measure();
  state.counters["process_copies"] = process_seconds / state.iterations() / SecondsToCopyImage();
  state.counters["engine_copies"] = engine_seconds / state.iterations() / SecondsToCopyImage();
  CHECK(rig.driver().ReleaseProcessingContext(context).ok());
}
BENCHMARK(StatisticsFrame)->Unit(benchmark::kMillisecond)->Iterations(60)->UseRealTime();

}  // namespace
}  // namespace rezaz
