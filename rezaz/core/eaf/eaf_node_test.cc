#include "rezaz/core/eaf/eaf_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kArray = {4000, 3000};

// Remembers what it was told.
class Filter : public EafController {
 public:
  std::string GetName() const override { return "Filter"; }
  StatusOr<std::unique_ptr<EafContext>> CreateContext(const EafRequirements&) override {
    return std::make_unique<Context>(*this);
  }

  Status outcome;
  std::vector<EafContextInput> inputs;

 private:
  struct Context : EafContext {
    explicit Context(Filter& owner) : filter(owner) {}
    Status Process(Allocator&, const EafContextInput& input) override {
      filter.inputs.push_back(input);
      return filter.outcome;
    }
    Filter& filter;
  };
};

class Encoder : public EcoController {
 public:
  std::string GetName() const override { return "Encoder"; }
  StatusOr<std::unique_ptr<EcoContext>> CreateContext(const EcoRequirements&) override {
    if (!is_there) return UnavailableError("no service");
    return std::make_unique<Context>();
  }

  bool is_there = true;

 private:
  struct Context : EcoContext {
    StatusOr<EcoSessionData> Process(const CameraId&) override {
      return EcoSessionData{.eco_active = true, .stats = EcoStats{.avg_qp = 40}};
    }
  };
};

class EafNodeTest : public testing::Test {
 protected:
  std::shared_ptr<EafNode> MakeNode() {
    const EafNodeSpec spec = {.camera_id = device_.camera,
                              .stream_size = {64, 48},
                              .active_array_size = kArray,
                              .sensor_mode_crop = {0, 0, kArray.width, kArray.height},
                              .has_af_input = true};
    const EafNode::Controllers controllers = {filter_, encoder_, *device_.GetController<MotionSensorController>()};
    return std::make_shared<EafNode>("eaf", spec, controllers, outputs_);
  }
  std::shared_ptr<Image> MakePicture() { return outputs_->MakeFinishedImage(Yuv420({64, 48})); }

  ThreeADevice device_;
  const std::shared_ptr<OutputAllocator> outputs_ = std::make_shared<OutputAllocator>();
  const std::shared_ptr<Filter> filter_ = std::make_shared<Filter>();
  const std::shared_ptr<Encoder> encoder_ = std::make_shared<Encoder>();
};

TEST_F(EafNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                 Feed(node->image_input(), [&](int64_t) { return MakePicture(); })});
}

TEST_F(EafNodeTest, TheFilterLearnsWhatTheFrameShows) {
  const auto node = MakeNode();
  FedNode fed(node);
  const auto picture = MakePicture();
  const auto request = Settings()
                           .With(ANDROID_SCALER_CROP_REGION, std::array{0, 0, 4000, 3000})
                           .With(ANDROID_SENSOR_FRAME_DURATION, int64_t{50'000'000});
  AfFrameData focus;
  focus.metering_rois = {{{10, 20, 110, 70}, 5}, {{0, 0, 1, 1}, 1}};
  fed.Put(node->request(), MakeRequest(7, request.metadata))
      .Put(node->image_input(), picture)
      .Put(node->raw_to_yuv_crop(), NormalizedCrop(0.25f, 0.25f, 0.5f, 0.5f))
      .Put(node->af_data(), focus)
      .Put(node->focus_type(), FocusType{3})
      .Advance();
  ASSERT_EQ(filter_->inputs.size(), 1u);
  const EafContextInput input = filter_->inputs.front();
  EXPECT_EQ(input.framework_request_id, 7u);
  EXPECT_EQ(input.frame_duration, Milliseconds(50));
  EXPECT_EQ(input.crop_region, Rect(1000, 750, 3000, 2250));
  EXPECT_EQ(input.sensor_crop, Rect(1000, 750, 3000, 2250));
  EXPECT_THAT(input.af_regions, testing::ElementsAre(10, 20, 100, 50, 5));
  EXPECT_EQ(input.af_type, 3u);
  EXPECT_EQ(input.eco_session_data.value().stats.value().avg_qp, 40);
  EXPECT_EQ(fed.Last<Image>(node->image_output()), picture.get());

  fed.Put(node->request(), MakeRequest(8)).Put(node->image_input(), MakePicture()).Advance();
  EXPECT_EQ(filter_->inputs.back().crop_region, input.sensor_crop) << "of a request that asks for no region";
}

TEST_F(EafNodeTest, AFailureCostsThePictureAndAMissingEncoderNothing) {
  const LogCapture log(android::base::WARNING);
  for (const bool has_encoder : {true, false}) {
    encoder_->is_there = has_encoder;
    const auto node = MakeNode();
    FedNode fed(node);
    for (const Status& outcome : {OkStatus(), InternalError("broken"), OkStatus()}) {
      filter_->outcome = outcome;
      fed.Put(node->request(), MakeRequest(1)).Put(node->image_input(), MakePicture()).Advance();
    }
    EXPECT_EQ(fed.Pattern(node->image_output()), has_encoder ? "x-x" : "xxx");
    const LogCapture statistics;
    EXPECT_EQ(node->Stop(), OkStatus());
    EXPECT_THAT(statistics.text(), testing::HasSubstr(has_encoder ? "Total 3, Drop counts: Image 1, Request 0"
                                                                  : "Total 3, Drop counts: Image 0, Request 0"));
  }
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
  EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("no service")));
}

}  // namespace
}  // namespace rezaz
