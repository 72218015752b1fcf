#include "rezaz/core/telemetry/telemetry_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/algorithms/z3a/exposure_telemeter.h"
#include "platform/android/properties.h"
#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/telemetry/atom_test_util.h"
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class AnyMemoryFromHeap : public HeapAllocator {
 public:
  AnyMemoryFromHeap() : HeapAllocator("experiment") {}
  StatusOr<Allocation> Allocate(const AllocationSpec&, const AllocationLogMetadata& metadata,
                                SourceLocation location) override {
    return HeapAllocator::Allocate(AllocationSpec(1, kAllocHeap), metadata, location);
  }
};

std::shared_ptr<TelemetryNode> MakeNode(ThreeADevice& device, TelemetryNodeOptions options) {
  device.AddController<TelemetryController>(std::make_shared<TelemetryControllerImpl>());
  options.camera_id = device.camera;
  const auto node = *TelemetryNode::Make("telemetry", device, options, std::make_shared<AnyMemoryFromHeap>());
  node->active_array_size().Set(ThreeADevice::kImageSize);
  TakeAtomTexts();
  return node;
}

TEST(TelemetryNodeTest, ReportsExposureAndTheLeadsDetectionsAtTheStop) {
  ThreeADevice device;
  const auto node =
      MakeNode(device, {.ae_telemetry_enabled = true, .face_detection_enabled = true, .ml_telemetry_enabled = true});
  EXPECT_FALSE(node->request().enabled());
  const LogCapture log(android::base::WARNING);
  FedNode fed(node);
  const auto faces = std::make_shared<FakeFaceDetectData>();
  faces->face_data().resize(2);
  const std::shared_ptr<TelemetryData> converged =
      std::make_shared<z3a::ExposureTelemetry>(z3a::ExposureTelemetry{.state = ANDROID_CONTROL_AE_STATE_CONVERGED});
  for (const std::optional<uint32_t> lead : {std::optional<uint32_t>(), {ThreeADevice::kCameraId}, {7}}) {
    const auto settings = MakeAutoSettings();
    if (lead) {
      UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, MulticamState{.lead_camera_id = *lead}.bytes(),
                          settings.get());
    }
    fed.Put(node->ae_telemetry(), converged)
        .Put(node->ml_bedrock_request(), MakeRequest(0, settings))
        .Put(node->face_detection(), std::shared_ptr<rezaz_api::FaceDetectData>(faces))
        .Advance(2);
  }
  EXPECT_THAT(TakeAtomTexts(), ElementsAre());

  fed.graph.StopAll();
  EXPECT_THAT(TakeAtomTexts(), ElementsAre(HasSubstr(" [0,0,3,0,0,0] "), HasSubstr(" 2 [0,0,2,0,0,0,0,0,0,0,0] ")));
  EXPECT_EQ(log.text(), "");
}

TEST(TelemetryNodeTest, SendsTheAnalyzersFiguresAlsoWhenItHasNothingToGather) {
  struct : NoOpPerformanceAnalyzer {
    uint64_t GetSessionId() const override { return 4711; }
    StatusOr<FmcStats> GetFmcStats(uint32_t) override { return NotFoundError("unused"); }
  } analyzer;
  ThreeADevice device({.simple_algorithms = true});
  const auto node = MakeNode(device, {.ae_telemetry_enabled = true});
  EXPECT_FALSE(node->ae_telemetry().enabled());
  FedNode fed(node);
  node->SetPerformanceAnalyzer(&analyzer);
  fed.Put(node->request(), MakeRequest(0)).Advance();
  fed.graph.StopAll();
  EXPECT_THAT(TakeAtomTexts(), ElementsAre(HasSubstr(" 4711L"), HasSubstr(" 4711L")));
}

TEST(TelemetryNodeTest, HoldsItsShareOfTheExperimentsMemoryInChunks) {
  const platform::ScopedProperty size("persist.device_config.camera_native.dma_memory_allocation_cost", "500");
  ThreeADevice device;
  const LogCapture log(android::base::DEBUG);
  FedNode(MakeNode(device, {.dma_cost_divisor = 12})).graph.StopAll();
  EXPECT_THAT(log.text(), HasSubstr("buffer #2 5 MiB."));
  EXPECT_THAT(log.text(), HasSubstr("releasing 3 buffers"));
}

}  // namespace
}  // namespace rezaz
