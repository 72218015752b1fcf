// Full-HD frames through the merge block, as fast as they go.

#include <benchmark/benchmark.h>

#include "platform/android/properties.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"

namespace rezaz {
namespace {

constexpr Size kSize{1920, 1080};
constexpr double kFrameInImages = 0.5;  // 2 megapixels of 16 bits against 8 of 8

std::shared_ptr<Buffer> NewMap(QmisClient& allocator, int block, size_t entry_size) {
  // Partial blocks at the edges count as whole ones, and rows are padded to 32 bytes. With blocks
  // of 64 and entries of 4 bytes, 30 entries take 128 bytes, and 17 rows make 2176.
  const uint64_t size =
      AlignUp(DivideRoundUp(kSize.width, block) * entry_size, 32) * DivideRoundUp(kSize.height, block);
  return *AllocateBuffer(allocator, size, kAllocDefault, GetDoneFenceFactory(), {"benchmark"});
}

// Bounds, in copies of the frame with 16 bits a sample: the calls of the driver at most 3, the whole process at
// most 40.
void MergeFullHd(benchmark::State& state) {
  // Comes before the rig, so that the property is in force while the rig is built and until after
  // it is destroyed.
  const platform::ScopedProperty pacing("vendor.camera.sim.pacing", "real");
  const BackEndRig rig;
  const auto allocator = rig.OpenClient("top");
  ZtnrMergeDriver driver(rig.OpenClientWithEventThread("ztnr-merge"), rig.dpm(), ChipRevision::kRuzProA0);
  ZtnrMergeProcessingContext* const context = *driver.AcquireProcessingContext(
      {.dpm_mode = PowerMode::kNormal, .async = true, .input_size = kSize, .max_frame_rate = 30});

  const auto current = rig.PaintYuv(kSize, [](int x, int y) { return Yuv{x % 256, y % 256, 128}; });
  std::shared_ptr<Image> denoised[] = {rig.NewYuv(kSize, HalPixelFormat::YCBCR_P010),
                                       rig.NewYuv(kSize, HalPixelFormat::YCBCR_P010)};
  // No frame has written this image, yet it is the previous one of the first iteration, so its
  // fence is signalled by hand.
  denoised[0]->Signal(OkStatus());
  const auto sharpened = rig.NewYuv(kSize);
  ZtnrMergeInputs inputs{
      .current_images = {current},
      .alignment_maps = {AlignmentMap::Make(kSize, NewMap(*allocator, 64, 4), AlignmentMap::EntryType::kPacked, 2, 16)},
      .noise_maps = {NewMap(*allocator, 16, 2)},
      .tuning = MakeSampleTuningBundle(),
      .merge_input = {10, 10, kSize}};

  const double copy = kFrameInImages * SecondsToCopyImage();
  // Counts the processor time of this thread only, while the next stopwatch counts all threads of
  // the process. Both start after the setup, which is thus left out.
  const ProcessorStopwatch calls(CLOCK_THREAD_CPUTIME_ID);
  const ProcessorStopwatch all(CLOCK_PROCESS_CPUTIME_ID);
  for (auto _ : state) {
    inputs.previous_images = {denoised[0]};
    ZtnrMergeOutputs outputs{.sharpener_dma_outputs = {sharpened}, .denoise_outputs = {denoised[1]}};
    CHECK_EQ(driver.Process(context, inputs, outputs), OkStatus());
    // The context is asynchronous, so both outputs must be complete before the images change
    // roles.
    for (const auto& image : {sharpened, denoised[1]}) CHECK_EQ(WaitFor(image), OkStatus());
    // The result becomes the previous image of the next iteration. The fences are reset only after
    // the swap: denoised[1] is by then the older image, about to be overwritten, while the new
    // previous image keeps its signalled fence.
    std::swap(denoised[0], denoised[1]);
    for (const auto& image : {sharpened, denoised[1]}) image->ResetFence();
  }
  // Time for each frame, divided by the time to copy one, so that the bounds depend less on the
  // speed of the machine.
  state.counters["call_copies"] = calls.Seconds() / state.iterations() / copy;
  state.counters["all_copies"] = all.Seconds() / state.iterations() / copy;
  CHECK_EQ(driver.ReleaseProcessingContext(context), OkStatus());
}
BENCHMARK(MergeFullHd)->Unit(benchmark::kMillisecond)->Iterations(300)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace rezaz
