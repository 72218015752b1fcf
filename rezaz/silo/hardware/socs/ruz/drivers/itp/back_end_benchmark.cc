// Frames of 8 megapixels through the image pipe, the warp engine and the scaler, as fast as they go.

#include <benchmark/benchmark.h>

#include "platform/android/properties.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/gdc/common_gdc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

constexpr Size kRaw{3280, 2464};
constexpr Size kVideo{1920, 1080};
constexpr double kRawFrameInImages = 4.0 / 3;  // 16 bits a pixel against 12

// Bounds, in copies of the raw frame: the calls of the drivers at most 2, the whole process at most 150. And 30 frames
// a second on 8 cores.
void RawToVideo(benchmark::State& state) {
  const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");
  const BackEndRig rig;
  ItpDriver pipe(rig.OpenClientWithEventThread("itp"), rig.dpm(), ChipRevision::kRuzProA0);
  McscDriver scaler(ScalerKind::kMultiChannel, rig.OpenClientWithEventThread("mcsc"), rig.dpm(),
                    ChipRevision::kRuzProA0);
  CommonGdcDriver warp(rig.OpenClientWithEventThread("gdc0"), rig.dpm(), ChipRevision::kRuzProA0, 0);
  GdcProcessingContext* const warping =
      *warp.AcquireProcessingContext({.dpm_mode = PowerMode::kNormal, .fps = 30, .input_size = kRaw});
  ItpProcessingContext* const developing = *pipe.AcquireProcessingContext(
      {.dpm_mode = PowerMode::kNormal, .bayer_input_size = kRaw, .output_size = kRaw, .fps = 30});
  ScalerProcessingContext* const scaling =
      *scaler.AcquireProcessingContext({.dpm_mode = PowerMode::kNormal, .input_size = kRaw, .max_frame_rate = 30});

  const auto tone_mapping = *HeapAllocateLocalToneMappingDataV1();
  tone_mapping->SetIdentity();
  const auto raw =
      rig.PaintRaw(kRaw, [](int x, int y) { return Rgb{uint16_t(4 * x), uint16_t(4 * y), uint16_t(x + y)}; });
  ItpFrame frame{
      .frame_numbers = {0},
      .in_images = {raw},
      .crop = {0, 0, kRaw.width, kRaw.height},
      .tuning = {.bundle = MakeSampleTuningBundle(), .tone_mapping = tone_mapping.get(), .force_iq_update = true}};
  // Each block reads one frame while the one before it writes the next.
  std::shared_ptr<Image> developed[] = {rig.NewYuv(kRaw), rig.NewYuv(kRaw)};
  std::shared_ptr<Image> warped[] = {rig.NewYuv(kRaw), rig.NewYuv(kRaw)};
  const auto mesh = std::make_shared<WarpMesh>(
      kGdcMeshSize, std::vector<float>(WarpMesh::ExpectedMeshVectorSize(kGdcMeshSize), 10.3f));
  const auto video = rig.NewYuv(kVideo);
  for (const auto& image : {developed[1], warped[1]}) image->Signal(OkStatus());

  const double copy = kRawFrameInImages * SecondsToCopyImage();
  const ProcessorStopwatch calls(CLOCK_THREAD_CPUTIME_ID);
  const ProcessorStopwatch all(CLOCK_PROCESS_CPUTIME_ID);
  for (auto _ : state) {
    ItpResult result;
    frame.out_images = {developed[0]};
    CHECK_EQ(pipe.Process(developing, /*async=*/true, frame, result), OkStatus());
    CHECK_EQ(warp.Process(warping, /*async=*/true, /*hw_dma_sync=*/false,
                          {{developed[1]}, mesh, frame.crop, frame.crop}, {warped, 1}),
             OkStatus());
    CHECK_EQ(scaler.Process(scaling, /*async=*/true, {{warped[1]}, {{video}}, frame.crop}), OkStatus());
    for (const auto& image : {developed[0], warped[0], video}) CHECK_EQ(WaitFor(image), OkStatus());
    std::swap(warped[0], warped[1]);
    std::swap(developed[0], developed[1]);
    for (const auto& image : {developed[0], warped[0], video}) image->ResetFence();
  }
  state.counters["call_copies"] = calls.Seconds() / state.iterations() / copy;
  state.counters["all_copies"] = all.Seconds() / state.iterations() / copy;
  state.counters["frames"] = benchmark::Counter(state.iterations(), benchmark::Counter::kIsRate);
  CHECK_EQ(scaler.ReleaseProcessingContext(scaling), OkStatus());
  CHECK_EQ(warp.ReleaseProcessingContext(warping), OkStatus());
  CHECK_EQ(pipe.ReleaseProcessingContext(developing), OkStatus());
}
BENCHMARK(RawToVideo)->Unit(benchmark::kMillisecond)->Iterations(300)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace rezaz
