#include "rezaz/core/asd/auto_scene_detection_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

// Answers what the test wants, and remembers what it was asked.
class ScriptedDetector : public AutoSceneDetectionController {
 public:
  std::string GetName() const override { return "ScriptedDetector"; }
  StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ConfigureForSession(const ControllerRequirements&,
                                                                           const AsdConfigData&) override {
    return std::make_unique<Context>(*this);
  }
  bool AsdCapabilityQuery() const override { return false; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId&) override {}

  StatusOr<AsdResult> result = AsdResult();
  std::vector<size_t> frames;  // of each call

 private:
  class Context : public AutoSceneDetectionContext {
   public:
    explicit Context(ScriptedDetector& detector) : detector_(detector) {}
    Status ParseInputs(AsdControllerInput&) override { return OkStatus(); }
    StatusOr<AsdResult> Process(const AsdControllerInput& input, ResultMetadata,
                                const NodePerformanceAnalyzer&) override {
      detector_.frames.push_back(input.synchronized_input.size());
      return detector_.result;
    }
    Status Flush() override { return OkStatus(); }

   private:
    ScriptedDetector& detector_;
  };
};

struct Device : ThreeADevice {
  Device() { AddController<AutoSceneDetectionController>(detector); }
  const std::shared_ptr<ScriptedDetector> detector = std::make_shared<ScriptedDetector>();
};

class AutoSceneDetectionNodeTest : public testing::TestWithParam<int32_t> {
 protected:
  std::shared_ptr<AutoSceneDetectionNode> MakeNode(bool bypass = false) {
    const auto node = *AutoSceneDetectionNode::Make("asd", device_,
                                                    {.use_dpm_mode = true,
                                                     .use_stats = true,
                                                     .produce_didoroviz_result = true,
                                                     .write_scene_scores_metadata = true,
                                                     .bypass = bypass,
                                                     .input_delay = 1,
                                                     .frame_skip = GetParam()},
                                                    device_.camera);
    node->sensor_mode().Set(device_.mode);
    node->scaled_yuv_image_size().Set({640, 480});
    return node;
  }

  template <typename T>
  static Status GetOutcome(const FedNode& fed, const OutputProxy& output) {
    return fed.Last<FencedPayload<T>>(output)->fence.WaitForDone(Duration()).value_or(UnknownError("pending"));
  }

  Device device_;
};
INSTANTIATE_TEST_SUITE_P(BatchSizes, AutoSceneDetectionNodeTest, testing::Values(1, 4));

TEST_P(AutoSceneDetectionNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t) { return AsdRequest(); })});
}

TEST_P(AutoSceneDetectionNodeTest, TellsWhatWasFoundAndWhatWasNot) {
  auto scenes = std::make_shared<SceneDetectData>();
  scenes->scores = {{3, 0.5f}};
  device_.detector->result = AsdResult{.scene_detect_data = scenes};
  const auto node = MakeNode();
  FedNode fed(node);
  for (int i = 0; i < GetParam(); ++i) fed.Put(node->request(), AsdRequest()).Advance(1, PowerMode::kNormal);

  EXPECT_EQ(device_.detector->frames, std::vector<size_t>{1});
  EXPECT_EQ(fed.Last<FencedPayload<SceneDetectData>>(node->scene_detect_data())->payload, scenes);
  const auto& first = fed.Sent(node->metadata()).front();
  const auto metadata = (*first->GetPayload<SharedMetadataSource>())->GetMetadata();
  EXPECT_THAT(metadata->GetEntryData<float>(rezaz_vendor_tags::kSceneScores), testing::ElementsAre(3, 0.5f));
  EXPECT_EQ(GetOutcome<SceneDetectData>(fed, node->scene_detect_data()), OkStatus());
  EXPECT_EQ(GetOutcome<StageDetectionResult>(fed, node->stage_detection_result()),
            UnavailableError("ASD controller returned no StageDetectionResult"));
  EXPECT_EQ(GetOutcome<DidorovizResult>(fed, node->didoroviz_result()),
            UnavailableError("ASD controller returned no DidorovizResult"));
}

TEST_P(AutoSceneDetectionNodeTest, AFailureReleasesTheReaders) {
  device_.detector->result = InternalError("no idea");
  const auto node = MakeNode();
  FedNode fed(node);
  for (int i = 0; i < GetParam(); ++i) fed.Put(node->request(), AsdRequest()).Advance(1, PowerMode::kNormal);
  EXPECT_EQ(GetOutcome<SceneDetectData>(fed, node->scene_detect_data()), InternalError("no idea"));
  EXPECT_EQ(fed.Pattern(node->metadata()), std::string(GetParam(), '-'));
}

TEST_P(AutoSceneDetectionNodeTest, ABypassedDetectionFindsNothing) {
  const auto node = MakeNode(/*bypass=*/true);
  FedNode fed(node);
  for (int i = 0; i < GetParam(); ++i) fed.Put(node->request(), AsdRequest()).Advance(1, PowerMode::kNormal);
  EXPECT_TRUE(device_.detector->frames.empty());
  EXPECT_FALSE(GetOutcome<SceneDetectData>(fed, node->scene_detect_data()).ok());
}

}  // namespace
}  // namespace rezaz
