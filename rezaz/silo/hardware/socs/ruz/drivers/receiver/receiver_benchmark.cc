#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/receiver/receiver_test_util.h"

namespace rezaz {
namespace {

constexpr TestCamera::Options kFullSize{.size = {3280, 2464}, .pyramids = true};

// Streams into two sets of buffers that the devices know already, and gives the mean time of one of the two steps.
void Measure(benchmark::State& state, bool programming) {
  const LogCapture quiet(android::base::WARNING);
  ReceiverRig rig({.pacing = imaging_driver::Pacing::kReal});
  TestCamera camera(rig, kFullSize);
  camera.tuning->AddBlock(MakeShadingTuning());
  CHECK(camera.Acquire().ok());
  const imaging_driver::RawFramePtr frame =
      imaging_driver::Scene(rig.machine().options()).Capture({0, 0, 3280, 2464, 3280, 2464}, {}, 1, {}, {});
  auto& receiver = rig.machine().model<imaging_driver::CsiModel>("csi");

  TestCamera::Batch batches[] = {camera.Program(1), camera.NewBatch(2)};
  int64_t target = 1;
  const auto run_frame = [&] {
    TestCamera::Batch& next = batches[target % 2];
    next.target = ++target;
    for (const auto& image : {next.raw.images[0], next.processed[0]}) image->ResetFence();
    next.pyramids.align_stats = std::make_shared<TnrAlignStats>();
    const double program = SecondsPerCall(1, [&] { CHECK(camera.Program(next).ok()); });
    const double pass = SecondsPerCall(
        1, [&] { TestCamera::EndFrame(receiver.StartFrame(0, imaging_driver::BootTime(), [&] { return frame; })); });
    CHECK(imaging_driver::WaitUntilIdle());
    return programming ? program : pass;
  };
  for (int i = 0; i < 2; ++i) run_frame();

  double seconds = 0;
  for (auto _ : state) {
    const double taken = run_frame();
    state.SetIterationTime(taken);
    seconds += taken;
  }
  state.counters["image_copies"] = seconds / state.iterations() / SecondsToCopyImage();
  TestCamera::EndFrame(receiver.StartFrame(0, imaging_driver::BootTime(), [&] { return frame; }));
}

// In the three drivers, with all tables. At most 2 copies.
void ProgramOneFrame(benchmark::State& state) { Measure(state, /*programming=*/true); }
BENCHMARK(ProgramOneFrame)->UseManualTime()->Iterations(40)->Unit(benchmark::kMicrosecond);

// The simulated correction and pyramid, and the stores of both raw images. At most 50 copies.
void PassOneFrame(benchmark::State& state) { Measure(state, /*programming=*/false); }
BENCHMARK(PassOneFrame)->UseManualTime()->Iterations(40)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rezaz
