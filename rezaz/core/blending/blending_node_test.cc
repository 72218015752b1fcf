#include "rezaz/core/blending/blending_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/file.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/vote_recorder.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr Size kSize = {64, 48};
constexpr uint32_t kOldLead = ThreeADevice::kCameraId;
constexpr uint32_t kNewLead = 4;

// Remembers what it was told. The test finishes the pictures.
class Blender : public BlendingController {
 public:
  std::string GetName() const override { return "Blender"; }
  bool NeedsNextRequest() const override { return true; }
  bool SupportsDualStreamBlending() const override { return true; }
  StatusOr<std::unique_ptr<BlendingContext>> CreateContext(const BlendingRequirements&) override {
    return std::make_unique<Context>(*this);
  }

  void Finish() {
    for (const BlendingInput& input : inputs) {
      if (input.image != nullptr) input.image->SignalFences(OkStatus());
    }
  }

  Status outcome;
  std::vector<BlendingInput> inputs;

 private:
  struct Context : BlendingContext {
    explicit Context(Blender& owner) : blender(owner) {}
    Status Process(const BlendingInput& input) override {
      blender.inputs.push_back(input);
      return blender.outcome;
    }
    Blender& blender;
  };
};

class BlendingNodeTest : public testing::Test {
 protected:
  std::shared_ptr<BlendingNode> MakeNode(bool dual_stream_blending = true, bool has_metadata_input = true) {
    const BlendingNodeSpec spec = {.stream_size = kSize,
                                   .dual_stream_blending = dual_stream_blending,
                                   .uses_next_request = true,
                                   .has_metadata_input = has_metadata_input};
    const BlendingNode::Controllers controllers = {blender_, *device_.GetController<PowerThrottleController>(), voting_,
                                                   nullptr};
    return std::make_shared<BlendingNode>("blending", spec, controllers, device_.camera, outputs_);
  }

  RequestPayload RequestOf(uint32_t id, uint32_t lead = kOldLead, bool is_switch = false) {
    MulticamState state;
    state.current_camera_id = kOldLead;
    state.lead_camera_id = lead;
    state.is_lead_camera_switch = is_switch;
    return MakeRequest(id, Settings().With(rezaz_vendor_tags::kMulticamState, state.bytes()).metadata);
  }

  FedNode& PutWork(FedNode& fed, BlendingNode& node, uint32_t request_id) {
    return fed.Put(node.process_request(), RequestOf(request_id))
        .Put(node.yuv_image(), outputs_->MakeFinishedImage(Yuv420(kSize)))
        .Put(node.blending_signal(), BlendingSignal{true});
  }

  bool Decide(FedNode& fed, BlendingNode& node, const RequestPayload& request) {
    fed.Put(node.signal_request(), request).Advance();
    return fed.Last<BlendingSignal>(node.blending_signal_output())->should_blend;
  }

  ThreeADevice device_;
  const std::shared_ptr<OutputAllocator> outputs_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<Blender> blender_ = std::make_shared<Blender>();
  const std::shared_ptr<VoteRecorder> voting_ = std::make_shared<VoteRecorder>();
};

TEST_F(BlendingNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(
      node,
      {Feed(node->signal_request(), [&](int64_t frame) { return RequestOf(frame); }),
       Feed(node->process_request(), [&](int64_t frame) { return RequestOf(frame); }),
       Feed(node->process_next_request(), [&](int64_t frame) { return RequestOf(frame); }),
       Feed(node->blending_signal(), [](int64_t) { return BlendingSignal{true}; }),
       Feed(node->yuv_image(), [&](int64_t) { return outputs_->MakeFinishedImage(Yuv420(kSize)); })},
      [&] { blender_->Finish(); });
}

TEST_F(BlendingNodeTest, TheOldLeadIsBlendedForTenRequestsAfterAChangeOfLens) {
  const auto node = MakeNode();
  FedNode fed(node);
  uint32_t id = 1;
  EXPECT_TRUE(Decide(fed, *node, RequestOf(id++))) << "it leads";
  EXPECT_TRUE(Decide(fed, *node, MakeRequest(id++))) << "it is alone";
  EXPECT_FALSE(Decide(fed, *node, RequestOf(id++, kNewLead)));
  for (int round = 0; round < 2; ++round) {
    const uint32_t first = id;
    for (int i = 0; i < 10; ++i) {
      EXPECT_TRUE(Decide(fed, *node, RequestOf(id++, kNewLead, /*is_switch=*/i == 0))) << i;
      const ActivationVote vote = {.camera_id = kOldLead,
                                   .client_id = ActivationVoteClientId::kBlending,
                                   .framework_request_id = first,
                                   .role = ActivationCameraRole::kFollower};
      EXPECT_THAT(voting_->votes, ElementsAre(vote));
    }
    EXPECT_FALSE(Decide(fed, *node, RequestOf(id++, kNewLead)));
    EXPECT_TRUE(voting_->votes.empty());
  }

  const auto without_old_lead = MakeNode(/*dual_stream_blending=*/false);
  FedNode single(without_old_lead);
  EXPECT_FALSE(Decide(single, *without_old_lead, RequestOf(id, kNewLead, /*is_switch=*/true)));
  EXPECT_TRUE(voting_->votes.empty());
}

TEST_F(BlendingNodeTest, ARefusedVoteCostsTheSignalAndStandbyEndsTheBlending) {
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode();
  FedNode fed(node);
  voting_->outcome = InvalidArgumentError("refused");
  fed.Put(node->signal_request(), RequestOf(1, kNewLead, /*is_switch=*/true)).Advance();
  EXPECT_EQ(fed.Pattern(node->blending_signal_output()), "-");
  EXPECT_THAT(log.text(), HasSubstr("refused"));

  voting_->outcome = OkStatus();
  EXPECT_TRUE(Decide(fed, *node, RequestOf(2, kNewLead, /*is_switch=*/true)));
  PutWork(fed, *node, 3).Advance(1, PowerMode::kStandby);
  EXPECT_EQ(fed.Last<Image>(node->yuv_image_output()), nullptr);
  EXPECT_FALSE(Decide(fed, *node, RequestOf(4, kNewLead)));
}

TEST_F(BlendingNodeTest, ThePictureGoesOnBeforeItIsBlendedAndCarriesTheOutcome) {
  const LogCapture log(android::base::ERROR);
  const auto node = MakeNode();
  FedNode fed(node);
  const auto mask = outputs_->MakeFinishedImage(Yuv420(kSize));
  PutWork(fed, *node, 7).Put(node->blending_mask(), mask).Advance();
  ASSERT_EQ(blender_->inputs.size(), 1u);
  EXPECT_EQ(blender_->inputs[0].request_id, 7u);
  EXPECT_EQ(blender_->inputs[0].camera_id, kOldLead);
  EXPECT_EQ(blender_->inputs[0].mask, mask);
  const Image* const sent = fed.Last<Image>(node->yuv_image_output());
  EXPECT_EQ(sent, blender_->inputs[0].image.get());
  EXPECT_FALSE(sent->IsDone());
  blender_->Finish();
  EXPECT_TRUE(sent->IsDone());

  blender_->outcome = InternalError("broken");
  PutWork(fed, *node, 8).Advance();
  EXPECT_EQ(Fence::GetStatus(*blender_->inputs.back().image).message(), "broken");
  EXPECT_THAT(log.text(), HasSubstr("process error on frame 1"));

  device_.throttle[ThrottleFeature::kBlending] = ThrottleDecision::Bypass();
  const auto untouched = outputs_->MakeFinishedImage(Yuv420(kSize));
  fed.Put(node->process_request(), RequestOf(9)).Put(node->yuv_image(), untouched).Advance();
  EXPECT_EQ(fed.Last<Image>(node->yuv_image_output()), untouched.get());
  EXPECT_EQ(blender_->inputs.size(), 2u);
}

TEST_F(BlendingNodeTest, WhatItGetsCanBeDumped) {
  const platform::ScopedProperty dump("vendor.camera.debug.enable_blending_input_validation", "true");
  const auto node = MakeNode();
  FedNode fed(node);
  PutWork(fed, *node, 1)
      .Put(node->blending_mask(), outputs_->MakeFinishedImage(Yuv420({32, 24})))
      .Put(node->blending_metadata(), BlendingMetadata{{1, 2, 3}})
      .Advance();
  blender_->Finish();
  const std::filesystem::path folder = DevicePath("/data/vendor/camera/blending");
  EXPECT_EQ(std::filesystem::file_size(folder / "blending_FN_0_64_48_YCBCR_420_888_yuv.yuv"), 64u * 48 * 3 / 2);
  EXPECT_EQ(std::filesystem::file_size(folder / "blending_FN_0_32_24_YCBCR_420_888_mask.yuv"), 32u * 24 * 3 / 2);
  EXPECT_EQ(std::filesystem::file_size(folder / "blending_FN_0_3.metadata"), 3u);

  std::filesystem::remove_all(folder);
  const auto without_metadata = MakeNode(/*dual_stream_blending=*/true, /*has_metadata_input=*/false);
  FedNode rest(without_metadata);
  PutWork(rest, *without_metadata, 1)
      .Put(without_metadata->blending_mask(), outputs_->MakeFinishedImage(Yuv420({32, 24})))
      .Advance();
  blender_->Finish();
  EXPECT_TRUE(std::filesystem::exists(folder / "blending_FN_0_32_24_YCBCR_420_888_mask.yuv"));
}

}  // namespace
}  // namespace rezaz
