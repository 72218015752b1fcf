// Both tone-mapping nodes over controllers that do nothing; a frame should take less than one copy of a 1920 x 1080
// picture.
#include <benchmark/benchmark.h>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/ltm/local_tone_mapping_node.h"
#include "rezaz/core/ltm/local_tone_mapping_post_processing_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"

namespace rezaz {
namespace {

using Data = LocalToneMappingDataV1;

// Does no tone mapping, so the time measured is that of the node around it.
class IdleToneMapping : public LocalToneMappingV1Controller {
 public:
  class Context : public LocalToneMappingContext {
    StatusOr<std::shared_ptr<Data>> Process(Allocator&, const LocalToneMappingControllerInput&, CamDataDump*) override {
      return result_;
    }
    Status UpdatePowerMode(PowerMode) override { return OkStatus(); }
    // Allocated once with the context and returned for every frame, which keeps the allocation out
    // of the timing. The dereference requires that the allocation succeeded.
    const std::shared_ptr<Data> result_ = *HeapAllocateLocalToneMappingDataV1();
  };
  std::string GetName() const override { return "IdleToneMapping"; }
  StatusOr<std::shared_ptr<LocalToneMappingContext>> CreateContext() override { return std::make_shared<Context>(); }
  Size GetScaledImageSize() const override { return {}; }
};

class IdlePostProcessing : public LocalToneMappingPostProcessingV1Controller {
 public:
  class Context : public LtmPostProcessingContext {
    StatusOr<std::shared_ptr<Data>> Process(const LtmPostProcessingControllerInput& input) override {
      // Hands back the very grid it was given, so no allocation or copy is added to the node's own
      // work.
      return input.input_grid;
    }
  };
  std::string GetName() const override { return "IdlePostProcessing"; }
  StatusOr<std::shared_ptr<LtmPostProcessingContext>> CreateContext(std::shared_ptr<Allocator>) override {
    return std::make_shared<Context>();
  }
};

// Times one frame through both nodes, with the output of the first feeding the second, and reports
// it relative to the cost of copying a picture.
void MapTones(benchmark::State& state) {
  // 1920 x 1080 is 2073600 pixels, and divided by 8000000 that gives 0.2592, the factor that
  // scales the time to copy the reference image.
  constexpr double kShareOfReferenceImage = 1920 * 1080 / 8e6;
  const LogCapture log;
  const ThreeADevice device;
  const auto allocator = std::make_shared<OutputAllocator>();
  // Only the tone mapping controller is set. The default configuration turns off dumps and all
  // optional inputs, so this measures the plain path through the controller.
  const auto mapping = std::make_shared<LocalToneMappingNode>(
      "ltm", LocalToneMappingNode::Controllers{.tone_mapping = std::make_shared<IdleToneMapping>()}, device.camera,
      GraphConfiguration(), allocator, LocalToneMappingNodeConfig());
  const auto post_processing = std::make_shared<LocalToneMappingPostProcessingNode>(
      "post_ltm", std::make_shared<IdlePostProcessing>(), allocator, LocalToneMappingPostProcessingNode::Config());
  FedNode fed(mapping);
  FedNode post_fed(post_processing);

  const RequestPayload request = MakeRequest(0);
  const auto ae = std::make_shared<AeFrameData>();
  // Both parts must exist, or AssembleInput returns an error and no grid reaches the second node.
  ae->zova = std::make_shared<ZovaAeOutput>();
  ae->algo_result = std::make_shared<AlgoResult>();
  const auto thumbnail = allocator->MakeFinishedImage(*ImageFormat::Make({256, 192}, HalPixelFormat::RGB_PLANAR_16));
  // Sensor properties and gains are both supplied, so the node takes the measured exposure and not
  // its fallback.
  const auto sensor = MakeSensorProperties();
  const AppliedGainSet gains(ExposureSetBase<float>(rezaz_api::ExposureMode::kSingleExposure, {1}));
  const auto frame = [&] {
    fed.Put(mapping->request(), request).Put(mapping->ae_data(), ae).Put(mapping->scaled_image(), thumbnail);
    fed.Put(mapping->sensor_properties(), sensor).Put(mapping->post_sensor_gain_set(), gains).Advance();
    // Takes the newest grid that the first node has sent, so the first Advance must have run
    // before the second node is fed.
    const auto grid = *fed.Sent(mapping->local_tone_mapping()).back()->GetSharedPayload<Data>();
    post_fed.Put(post_processing->request(), request).Put(post_processing->ae_data(), ae);
    post_fed.Put(post_processing->grid_input(), grid).Advance();
  };
  // Runs once before the timed loop, so that first-time costs stay out of it and the check below
  // can prove that a grid comes out at the far end.
  frame();
  CHECK(post_fed.Last<Data>(post_processing->grid_output()) != nullptr);
  for (auto _ : state) frame();
  // Measured apart from the loop above. If copying the reference image takes 1 ms, the yardstick
  // is 0.2592 ms, and a frame of 0.1 ms gives about 0.39; the target is a value below 1.
  state.counters["copies"] = SecondsPerCall(200, frame) / (kShareOfReferenceImage * SecondsToCopyImage());
}
BENCHMARK(MapTones)->Iterations(1000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
