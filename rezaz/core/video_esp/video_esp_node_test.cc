#include "rezaz/core/video_esp/video_esp_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kSize = {1280, 720};

class Encoder : public EcoController {
 public:
  std::string GetName() const override { return "Encoder"; }
  StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements&) override {
    if (!is_there) return UnavailableError("no service");
    return std::make_unique<Context>(*this);
  }

  bool is_there = true;
  StatusOr<EcoSessionData> answer = EcoSessionData{.eco_active = true};

 private:
  struct Context : EcoContext {
    explicit Context(Encoder& owner) : encoder(owner) {}
    StatusOr<EcoSessionData> Process(const CameraId&) override { return encoder.answer; }
    Encoder& encoder;
  };
};

class VideoEspNodeTest : public testing::Test {
 protected:
  std::shared_ptr<VideoEspNode> MakeNode(Size size = kSize) {
    return std::make_shared<VideoEspNode>("video_esp", encoder_, esp_,
                                          VideoEspNodeSpec{size, device_.camera, device_.camera});
  }

  // Black but for one sample, which enhancement spreads.
  std::shared_ptr<Image> MakeSpeck(Size size = kSize) {
    auto image = outputs_.MakeFinishedImage(Yuv420(size));
    SampleOf(*image, 0, 10, 10) = 180;
    return image;
  }

  // Whether the picture comes out enhanced. It must come out.
  bool Enhances(FedNode& fed, VideoEspNode& node, PowerMode mode = PowerMode::kUndefined, Size size = kSize) {
    const auto image = MakeSpeck(size);
    fed.Put(node.request(), MakeRequest(1))
        .Put(node.image_input(), image)
        .Put(node.metadata(), SharedMetadataSource(device_.camera, Settings().metadata))
        .Advance(1, mode);
    EXPECT_EQ(fed.Last<Image>(node.image_output()), image.get());
    return SampleOf(*image, 0, 11, 11) != 0;
  }

  ThreeADevice device_;
  OutputAllocator outputs_;
  const std::shared_ptr<Encoder> encoder_ = std::make_shared<Encoder>();
  const std::shared_ptr<VideoEspController> esp_ = std::make_shared<VideoEspController>();
};

TEST_F(VideoEspNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(
      node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
             Feed(node->image_input(), [&](int64_t) { return MakeSpeck(); }), Feed(node->metadata(), [&](int64_t) {
               return SharedMetadataSource(device_.camera, Settings().metadata);
             })});
}

TEST_F(VideoEspNodeTest, EnhancesUnlessPowerOrTheEncoderForbidIt) {
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode();
  FedNode fed(node);
  EXPECT_TRUE(Enhances(fed, *node));
  EXPECT_FALSE(Enhances(fed, *node, PowerMode::kLowPowerUltra));
  EXPECT_FALSE(Enhances(fed, *node)) << "a mode holds until the next";
  EXPECT_TRUE(Enhances(fed, *node, PowerMode::kLowPowerLight));
  EXPECT_FALSE(Enhances(fed, *node, PowerMode::kLowPowerExtreme));
  EXPECT_TRUE(Enhances(fed, *node, PowerMode::kNormal));
  encoder_->answer = EcoSessionData{.eco_active = false};
  EXPECT_FALSE(Enhances(fed, *node));
  encoder_->answer = FailedPreconditionError("the other side of the phone");
  EXPECT_FALSE(Enhances(fed, *node));

  encoder_->is_there = false;
  const auto alone = MakeNode();
  FedNode without_encoder(alone);
  EXPECT_TRUE(Enhances(without_encoder, *alone));
  const auto unknown = MakeNode({64, 48});
  FedNode of_other_size(unknown);
  EXPECT_FALSE(Enhances(of_other_size, *unknown, PowerMode::kNormal, {64, 48}));
  EXPECT_EQ(log.text(), "");
  EXPECT_TRUE(Enhances(without_encoder, *alone));
  EXPECT_FALSE(Enhances(without_encoder, *alone, PowerMode::kNormal, {64, 48})) << "a failure costs no picture";
  EXPECT_THAT(log.text(), testing::HasSubstr("Video ESP failed to process frame"));
}

}  // namespace
}  // namespace rezaz
