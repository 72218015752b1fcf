#include "rezaz/core/sls_dehaze/sls_dehaze_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

class Point final : public TuningPoint {
 public:
  Point() { GetFence()->Signal(OkStatus()); }
  float GetZavavRatio() const override { return 1; }
  const TuningCoordinates& GetCoordinates() const override { return coordinates_; }
  TuningCoordinates& GetCoordinates() override { return coordinates_; }
  std::shared_ptr<const zeruzeve::TuningUsecase> GetTuningUsecase() const override { return {}; }
  rezaz_api::ColorSpace GetColorSpace() const override { return {}; }
  rezaz_api::DynamicRangeProfile GetDynamicRangeProfile() const override { return {}; }
  std::unique_ptr<TuningPoint> Clone() const override { return std::make_unique<Point>(); }
  std::unique_ptr<TuningPoint> CloneForReprocessing() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneAsStandardDynamicRange() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneWithStreamMode(rezaz_api::StreamMode) const override { return {}; }

 private:
  TuningCoordinates coordinates_;
};

// Answers the gain and two coordinates of the tuning.
class Dehazer : public SlsDehazeController {
 public:
  std::string GetName() const override { return "Dehazer"; }
  std::shared_ptr<SlsDehazeContext> CreateContext(const CameraId&) override {
    ++contexts;
    return std::make_shared<Context>(*this);
  }
  Status outcome;
  int contexts = 0;

 private:
  struct Context : SlsDehazeContext {
    explicit Context(Dehazer& owner) : dehazer(owner) {}
    StatusOr<SlsDehazeCoefficients> Process(const SlsDehazeInput& input) override {
      if (!dehazer.outcome.ok()) return dehazer.outcome;
      const TuningCoordinates& tuning = input.tuning_point->GetCoordinates();
      return SlsDehazeCoefficients{{input.post_sensor_gain, tuning.drc_gain, tuning.dark_boost}};
    }
    Dehazer& dehazer;
  };
};

std::shared_ptr<AeFrameData> MakeAe(std::optional<AeToneMapping> tones = std::nullopt) {
  auto ae = std::make_shared<AeFrameData>();
  ae->algo_result = std::make_shared<AlgoResult>();
  if (tones) ae->tone_mapping = std::make_shared<AeToneMapping>(*tones);
  return ae;
}
AppliedGainSet MakeGains() {
  return AppliedGainSet(ExposureSetBase<float>(rezaz_api::ExposureMode::kSingleExposure, {2}));
}
TuningPointSet MakePoints() {
  return TuningPointSet(ExposureSetBase<std::shared_ptr<TuningPoint>>(rezaz_api::ExposureMode::kSingleExposure,
                                                                      {std::make_shared<Point>()}));
}

class SlsDehazeNodeTest : public testing::Test {
 protected:
  std::shared_ptr<SlsDehazeNode> MakeNode(int32_t batch_size, bool use_latest_ae_data = false) {
    return std::make_shared<SlsDehazeNode>(
        SlsDehazeNodeSpec{
            .camera_id = device_.camera, .batch_size = batch_size, .use_latest_ae_data = use_latest_ae_data},
        SlsDehazeNode::Controllers{*device_.GetController<PowerThrottleController>(), dehazer_});
  }
  std::shared_ptr<Image> MakeThumbnail() { return outputs_.MakeFinishedImage(Yuv420({64, 48})); }

  // The coefficients for one more batch; empty for a drop.
  std::vector<float> Measure(FedNode& fed, SlsDehazeNode& node, int32_t nibbe_type = 0, int frames = 1) {
    const auto settings = Settings().With(rezaz_vendor_tags::kNibbeType, nibbe_type).metadata;
    fed.Put(node.request(), MakeRequest(1, settings))
        .Put(node.scaled_rgb_image(), MakeThumbnail())
        .Put(node.ae_data(), MakeAe())
        .Put(node.sensor_properties(), MakeSensorProperties())
        .Put(node.post_sensor_gain_set(), MakeGains())
        .Put(node.tuning_point_set(), MakePoints())
        .Advance(frames);
    const auto* const answer = fed.Last<SlsDehazeCoefficients>(node.sls_dehaze_results());
    return answer != nullptr ? std::vector<float>(answer->values.begin(), answer->values.end()) : std::vector<float>();
  }

  ThreeADevice device_;
  OutputAllocator outputs_;
  const std::shared_ptr<Dehazer> dehazer_ = std::make_shared<Dehazer>();
};

TEST_F(SlsDehazeNodeTest, AnswersEveryFrameOfEveryBatch) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeNode(batch_size);
    ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                   Feed(node->scaled_rgb_image(), [&](int64_t) { return MakeThumbnail(); }),
                                   Feed(node->ae_data(), [](int64_t) { return MakeAe(); }),
                                   Feed(node->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                                   Feed(node->post_sensor_gain_set(), [](int64_t) { return MakeGains(); }),
                                   Feed(node->tuning_point_set(), [](int64_t) { return MakePoints(); })});
  }
}

TEST_F(SlsDehazeNodeTest, HazeStaysWhereTheLookWantsItAndAFlushForgetsTheScene) {
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode(/*batch_size=*/3);
  FedNode fed(node);
  EXPECT_THAT(Measure(fed, *node, 0, 3), testing::ElementsAre(2, 0, 0));
  EXPECT_THAT(Measure(fed, *node, 2, 3), testing::Each(0));
  EXPECT_THAT(Measure(fed, *node, 5, 3), testing::Each(0));
  device_.throttle[ThrottleFeature::kLocalToneMapping] = ThrottleDecision::Bypass();
  EXPECT_THAT(Measure(fed, *node, 0, 3), testing::IsEmpty());
  EXPECT_EQ(fed.Pattern(node->sls_dehaze_results()), "xxxxxxxxx---");
  EXPECT_EQ(log.text(), "");

  device_.throttle.clear();
  EXPECT_EQ(dehazer_->contexts, 1);
  node->Flush({});
  EXPECT_EQ(dehazer_->contexts, 2);
  dehazer_->outcome = InternalError("broken");
  EXPECT_THAT(Measure(fed, *node, 0, 3), testing::IsEmpty());
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
}

TEST_F(SlsDehazeNodeTest, TheTonesOfALaterExposureReplaceThoseOfTheTuning) {
  const auto node = MakeNode(/*batch_size=*/1, /*use_latest_ae_data=*/true);
  FedNode fed(node);
  fed.Put(node->latest_ae_data(),
          MakeAe(AeToneMapping{.low_sensitivity = 2, .mid_sensitivity = 6, .high_sensitivity = 24}));
  EXPECT_THAT(Measure(fed, *node), testing::ElementsAre(2, 3, 4));
  fed.Put(node->latest_ae_data(),
          MakeAe(AeToneMapping{.low_sensitivity = 0, .mid_sensitivity = 6, .high_sensitivity = 24}));
  EXPECT_THAT(Measure(fed, *node), testing::ElementsAre(2, 0, 0)) << "no tones to go by";
}

}  // namespace
}  // namespace rezaz
