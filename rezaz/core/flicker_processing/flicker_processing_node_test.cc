#include "rezaz/core/flicker_processing/flicker_processing_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"

namespace rezaz {
namespace {

struct RecordingDetector : FlickerProcessingController {
  std::string GetName() const override { return "RecordingDetector"; }
  Status Start(uint32_t, uint32_t) override { return OkStatus(); }
  Status Stop(uint32_t) override { return OkStatus(); }
  Status Flush(uint32_t) override { return OkStatus(); }
  StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) override {
    frames.clear();
    for (const auto& parsed : input.parsed_flicker) frames.push_back(parsed ? parsed->samples[0] : -1);
    RETURN_IF_ERROR(outcome);
    return std::make_shared<FlickerDetectionResult>();
  }

  std::vector<int> frames;
  Status outcome;
};

struct Device : ThreeADevice {
  Device() { AddController<FlickerProcessingController>(detector); }
  const std::shared_ptr<RecordingDetector> detector = std::make_shared<RecordingDetector>();
};

TEST(FlickerProcessingNodeTest, LooksAtOneFrameOfEachBatchAndBearsLosses) {
  Device device;
  const auto node = *FlickerProcessingNode::Make(
      "flicker", device, {.batch_size = 2, .parsed_flicker_input_enabled = true}, device.camera);
  FedNode fed(node);
  uint32_t frame = 0;
  const auto run_batch = [&](bool has_request) {
    for (const uint32_t end = frame + 2; frame < end; ++frame) {
      if (has_request) fed.Put(node->request(), FlickerProcessingRequest());
      fed.Put(node->parsed_flicker_input(), ParsedFlickerInput{.samples = {frame}}).Advance();
    }
  };
  run_batch(true);
  EXPECT_THAT(device.detector->frames, testing::ElementsAre(-1, 1));
  run_batch(true);
  EXPECT_THAT(device.detector->frames, testing::ElementsAre(1, 3));
  ASSERT_EQ(device.gyro_queries.size(), 2);
  EXPECT_EQ(device.gyro_queries[0].second - device.gyro_queries[0].first, 1'000'000'000);
  EXPECT_GE(device.gyro_queries[1].first, device.gyro_queries[0].second);

  run_batch(false);
  device.detector->outcome = InternalError("broken");
  run_batch(true);
  device.detector->outcome = OkStatus();
  run_batch(true);
  EXPECT_EQ(fed.Pattern(node->flicker_detection_result()), "xxxx----xx");
}

}  // namespace
}  // namespace rezaz
