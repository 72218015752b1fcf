/*
 * Drives the node with a fake controller that leaves a trace in the picture. The first pixel then
 * tells which way a frame went: 5 if it was processed in mode 5, 0 if it passed untouched, and no
 * output at all if it was dropped.
 */
#include "rezaz/core/nibbe_processing/nibbe_processing_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};

// Writes the operation mode into the first pixel.
class Painter : public NibbeProcessingController {
 public:
  std::string GetName() const override { return "Painter"; }
  StatusOr<std::unique_ptr<NibbeProcessingContext>> CreateContext(const CameraId&, Size) override {
    return std::make_unique<Context>(*this);
  }
  // OK by default. Contexts read it through their reference at each call, so a test can make a
  // node that is already running fail.
  Status outcome;

 private:
  struct Context : NibbeProcessingContext {
    explicit Context(Painter& owner) : painter(owner) {}
    Status Process(const NibbeProcessingInput& input, const std::shared_ptr<Image>& output) override {
      if (painter.outcome.ok()) SampleOf(*output, 0, 0, 0) = input.operation_mode;
      // Puts the outcome on the output itself, where the last part of the test below reads it
      // back.
      output->SignalFences(painter.outcome);
      return painter.outcome;
    }
    Painter& painter;
  };
};

class NibbeProcessingNodeTest : public testing::Test {
 protected:
  // The node reads the operation mode while it is made, so a ScopedProperty has to be in place
  // before this call.
  std::shared_ptr<NibbeProcessingNode> MakeNode() {
    return std::make_shared<NibbeProcessingNode>(
        "nibbe", kSize, NibbeProcessingNode::Controllers{painter_, *device_.GetController<PowerThrottleController>()},
        device_.camera);
  }

  // What the picture's first pixel has become; nothing for a drop.
  std::optional<int> Process(FedNode& fed, NibbeProcessingNode& node, PowerMode mode = PowerMode::kUndefined) {
    const auto image = outputs_.MakeFinishedImage(Yuv420(kSize));
    fed.Put(node.request(), MakeRequest(1)).Put(node.input_image(), image).Advance(1, mode);
    if (fed.Last<Image>(node.output_image()) == nullptr) return std::nullopt;
    // Reads the picture that was fed in, not the one sent, so a 5 here also proves that the work
    // was done in place.
    return SampleOf(*image, 0, 0, 0);
  }

  ThreeADevice device_;
  OutputAllocator outputs_;
  const std::shared_ptr<Painter> painter_ = std::make_shared<Painter>();
};

TEST_F(NibbeProcessingNodeTest, AnswersEveryFrame) {
  // Mode 0 takes the forwarding path and mode 5 the processing path; both must answer every frame.
  for (const char* mode : {"0", "5"}) {
    const platform::ScopedProperty operation_mode("vendor.camera.debug.nibbe_processing_operation_mode", mode);
    const auto node = MakeNode();
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
               Feed(node->input_image(), [&](int64_t) { return outputs_.MakeFinishedImage(Yuv420(kSize)); })});
  }
}

TEST_F(NibbeProcessingNodeTest, WorksInPlaceInTheModesThatAskForIt) {
  // Made before the property is set, hence in mode 0.
  const auto idle = MakeNode();
  FedNode fed_idle(idle);
  EXPECT_EQ(Process(fed_idle, *idle), 0);

  const platform::ScopedProperty operation_mode("vendor.camera.debug.nibbe_processing_operation_mode", "5");
  const LogCapture log(android::base::ERROR);
  const auto node = MakeNode();
  FedNode fed(node);
  EXPECT_EQ(Process(fed, *node), 5);
  EXPECT_EQ(Process(fed, *node, PowerMode::kStandby), std::nullopt);
  EXPECT_EQ(Process(fed, *node), std::nullopt) << "a mode holds until the next";
  EXPECT_EQ(Process(fed, *node, PowerMode::kNormal), 5);
  device_.throttle[ThrottleFeature::kBlending] = ThrottleDecision::Bypass();
  // The node is still in mode 5, but the bypass keeps the painter from the picture, so the pixel
  // stays 0.
  EXPECT_EQ(Process(fed, *node), 0);
  EXPECT_EQ(log.text(), "");

  // With the bypass left in place, the frame would be forwarded and the painter's error would
  // never show.
  device_.throttle.clear();
  painter_->outcome = InternalError("broken");
  fed.Put(node->request(), MakeRequest(1))
      .Put(node->input_image(), outputs_.MakeFinishedImage(Yuv420(kSize)))
      .Advance();
  EXPECT_EQ(Fence::GetStatus(*fed.Sent(node->output_image()).back()).message(), "broken");
  // The five Process calls on this feed took frames 0 to 4, so the failing one is frame 5.
  EXPECT_THAT(log.text(), testing::HasSubstr("process error on frame 5"));
}

}  // namespace
}  // namespace rezaz
