/*
 * Checks that the node answers each frame with batches of one and of four, and that a missing
 * input or a failing controller costs a batch its result but does not stop the node. A fake
 * controller returns the number of samples as its gain, so the output shows that the samples got
 * through. The fixture owns that controller and the nodes merely point to it, so no node may
 * outlive its fixture.
 */
#include "rezaz/core/ois_luma_shading/ois_luma_shading_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

// One gain: the number of samples.
class SampleCounter : public OisLumaShadingController, public OisLumaShadingContext {
 public:
  std::string GetName() const override { return "SampleCounter"; }
  std::shared_ptr<OisLumaShadingContext> CreateContext(const OisLumaShadingRequirements&) override {
    // Shares no ownership: the pointer aliases an empty shared_ptr, so dropping the last copy does
    // not delete the fixture's member.
    return {std::shared_ptr<void>(), this};
  }
  Status Process(const OisLumaShadingInput& input, OisLumaShadingOutput& output) override {
    // Looked up on each call, so a test can make a node fail after it has been built. The output
    // stays untouched then.
    if (!outcome.ok()) return outcome;
    output.residual_luma_shading = std::make_shared<ResidualLumaShading>(
        ResidualLumaShading{{1, 1}, {static_cast<float>(input.ois_samples->samples().size())}});
    return OkStatus();
  }
  Status outcome;
};

class OisLumaShadingNodeTest : public testing::Test {
 protected:
  std::shared_ptr<OisLumaShadingNode> MakeNode(int32_t batch_size, bool dump) {
    return std::make_shared<OisLumaShadingNode>(
        OisLumaShadingNodeSpec{
            .camera_id = device_.camera, .enable_cam_data_dump = dump, .batch_size = batch_size, .requirements = {}},
        counter_);
  }

  static std::shared_ptr<FactoredLscResidual> MakeResidual() {
    return std::make_shared<FactoredLscResidual>(Size{2, 2}, true, std::vector<float>(4, 1));
  }
  // Three default samples, hence the gain of 3 that the test below expects.
  static std::shared_ptr<OisSamplePacket> MakeSamples() { return OisSamplePacket::MakeReady({{}, {}, {}}); }
  std::shared_ptr<Image> MakeThumbnail() { return outputs_.MakeFinishedImage(Yuv420({64, 48})); }

  ThreeADevice device_;
  OutputAllocator outputs_;
  SampleCounter counter_;
};

TEST_F(OisLumaShadingNodeTest, AnswersEveryFrameOfEveryBatch) {
  for (const int32_t batch_size : {1, 4}) {
    // With dumps on, both outputs belong to the group while the contract is checked.
    const auto node = MakeNode(batch_size, /*dump=*/true);
    ExpectAnswersEveryFrame(node, {Feed(node->factored_lsc_residual(), [](int64_t) { return MakeResidual(); }),
                                   Feed(node->ois_sample_packet(), [](int64_t) { return MakeSamples(); }),
                                   Feed(node->scaled_rgb_image(), [&](int64_t) { return MakeThumbnail(); })});
  }
}

TEST_F(OisLumaShadingNodeTest, WhatIsMissingOrFailsCostsTheBatch) {
  // Captures from WARNING up, so the node's INFO line about a missing input stays out of the text.
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode(/*batch_size=*/2, /*dump=*/false);
  FedNode fed(node);
  const auto put_batch = [&] {
    fed.Put(node->factored_lsc_residual(), MakeResidual())
        .Put(node->ois_sample_packet(), MakeSamples())
        .Put(node->scaled_rgb_image(), MakeThumbnail())
        .Advance(2);
  };
  put_batch();
  EXPECT_THAT(fed.Sent(node->residual_luma_shading())[0]->GetPayload<ResidualLumaShading>().value()->gains,
              testing::ElementsAre(3));
  // The second batch has no sample packet.
  fed.Put(node->factored_lsc_residual(), MakeResidual()).Put(node->scaled_rgb_image(), MakeThumbnail()).Advance(2);
  EXPECT_EQ(log.text(), "");
  counter_.outcome = InternalError("broken");
  put_batch();
  // Three batches of two frames make six places. Frame 0 has its result; the batch at frame 2
  // lacked samples, and the one at frame 4 met the controller's error.
  EXPECT_EQ(fed.Pattern(node->residual_luma_shading()), "x-----");
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
}

}  // namespace
}  // namespace rezaz
