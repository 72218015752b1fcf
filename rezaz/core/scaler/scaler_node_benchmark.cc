// The scaler request node and the scaler node for three outputs, over a scaler that does nothing; a frame should take
// at most two copies of a 1920 x 1080 picture.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/scaler/fake_scaler_test_util.h"
#include "rezaz/core/scaler_request/scaler_request_node.h"

namespace rezaz {
namespace {

// Each frame runs the planner first, then hands its plan and pixel crop to the scaler node, so
// both nodes are timed together on one thread of calls.
void PlanAndScale(benchmark::State& state) {
  constexpr Size kSize = {1920, 1080};
  // 1920 x 1080 is 2,073,600 pixels, which over 8e6 gives 0.2592.
  constexpr double kShareOfReferenceImage = kSize.area() / 8e6;
  const LogCapture log;
  const auto allocator = std::make_shared<OutputAllocator>();
  // The input is made by an allocator of its own, before reuse is switched on for the one that
  // serves the outputs.
  const auto image = OutputAllocator().MakeFinishedImage(Yuv420(kSize));
  allocator->reuses_buffers = true;
  const ScalerOutputSpec output = {.size = kSize, .format = HalPixelFormat::YCBCR_420_888};
  const auto planner = *ScalerRequestNode::Make(
      "plan", {.construction_specs = {{{output, output, output}}}, .active_array_size = kSize});
  const auto scaler = std::make_shared<ScalerNode>("scaler", std::make_shared<FakeScaler>(), nullptr, allocator,
                                                   ScalerNodeConfig{.num_outputs = 3, .scaler_crop_enabled = true});
  scaler->max_frame_rate().Set(30);
  scaler->input_size().Set(kSize);
  FedNode planning(planner), scaling(scaler);
  // The crop is left, top, width and height: the middle half of each side, so the scaler has a
  // real crop to work out.
  const RequestPayload request = Settings().With(ANDROID_SCALER_CROP_REGION, std::array{480, 270, 960, 540}).Request();
  const auto frame = [&] {
    planning.Put(planner->request(), request).Advance();
    scaling.Put(scaler->scaler_request(), *planning.Last<ScalerRequest>(planner->scaler_request(0)))
        .Put(scaler->scaler_crop_input(), *planning.Last<PixelCropRect>(planner->scaler_crop()));
    scaling.Put(scaler->request(), request).Put(scaler->input_image(), image).Advance();
  };
  for (auto _ : state) frame();
  // Measured by calls apart from the loop above. A frame that takes 0.5184 of the time to copy the
  // reference image counts as 2 copies.
  state.counters["copies"] = SecondsPerCall(200, frame) / (kShareOfReferenceImage * SecondsToCopyImage());
}
BENCHMARK(PlanAndScale)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
