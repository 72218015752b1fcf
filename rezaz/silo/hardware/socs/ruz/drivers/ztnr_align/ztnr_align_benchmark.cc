// Full-HD frames through the align block, as fast as they go.

#include <benchmark/benchmark.h>

#include "platform/android/properties.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/align_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_test_util.h"

namespace rezaz {
namespace {

constexpr Size kSize{1920, 1080};
constexpr double kFrameInImages = 0.5;  // 2 megapixels of 16 bits against 8 of 8

// Bounds, in copies of the frame with 16 bits a sample: the calls of the driver at most 3, the whole process at
// most 40.
void AlignFullHd(benchmark::State& state) {
  const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");
  const AlignRig rig;
  RuzZtnrAlignDriver driver(rig.OpenClientWithEventThread("ztnr-align"), rig.dpm(), ChipRevision::kRuzProA0);
  const auto context =
      *driver.AcquireProcessingContext({.dpm_mode = PowerMode::kNormal, .max_input_size = kSize, .fps = 30});
  AlignRig::Batch batch = rig.NewBatch({8, -4}, 1, kSize);
  const std::vector tuning = {NewAlignTuning(kSize)};
  FencedObject* const maps[] = {batch.output.alignment_maps[0].get(), batch.output.noise_maps[0].get()};

  const double copy = kFrameInImages * SecondsToCopyImage();
  const ProcessorStopwatch calls(CLOCK_THREAD_CPUTIME_ID);
  const ProcessorStopwatch all(CLOCK_PROCESS_CPUTIME_ID);
  for (auto _ : state) {
    CHECK_EQ(context->Process(batch.input, tuning, batch.output, rig.memory()), OkStatus());
    for (FencedObject* const map : maps) CHECK_EQ(WaitForMap(*map), OkStatus());
    for (FencedObject* const map : maps) map->ResetFence();
  }
  state.counters["call_copies"] = calls.Seconds() / state.iterations() / copy;
  state.counters["all_copies"] = all.Seconds() / state.iterations() / copy;
}
BENCHMARK(AlignFullHd)->Unit(benchmark::kMillisecond)->Iterations(300)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace rezaz
