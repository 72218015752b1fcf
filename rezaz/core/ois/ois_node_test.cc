#include "rezaz/core/ois/ois_node.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"
#include "rezaz/controllers/ois/test_support/fake_ois_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::Pair;
using LimitMode = OisNodeSpec::MovieAngleLimitMode;

constexpr int64_t kMs = 1'000'000;

struct Stabiliser : FakeOisController {
  StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) override {
    modes.push_back(config);
    RETURN_IF_ERROR(outcome);
    return config;
  }
  Status ForwardWhenNotStandby(const OisUpdateRequest&) override { return outcome; }
  void AddOisTimestampPair(const TimestampPair& pair) override { times.push_back(pair); }
  bool RequiresMovieAngleLimit() const override { return requires_limit; }

  bool requires_limit = false;
  Status outcome;
  std::vector<OisModeConfig> modes;
  std::vector<TimestampPair> times;
};

class OisNodeTest : public testing::Test {
 protected:
  std::shared_ptr<OisNode> MakeNode(const OisNodeSpec& spec) {
    stabiliser_->requires_limit = spec.movie_angle_limit_mode != LimitMode::kOff;
    return std::make_shared<OisNode>(
        "ois",
        OisNode::Controllers{stabiliser_, nullptr, nullptr, std::make_shared<SimulatedCalibrationDataController>()},
        CameraId(&characteristics_, 2, 2), spec);
  }

  CameraCharacteristics characteristics_;
  const std::shared_ptr<Stabiliser> stabiliser_ = std::make_shared<Stabiliser>();
};

TEST_F(OisNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeNode({.batch_size = batch_size, .movie_angle_limit_mode = LimitMode::kFromExposure});
    const auto request = [](int64_t number) { return MakeRequest(number); };
    ExpectAnswersEveryFrame(
        node, {Feed(node->request(), request), Feed(node->request_update_group(), request),
               Feed(node->movie_angle_limit(), [](int64_t) { return OisAngleLimit{1}; }),
               Feed(node->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
               Feed(node->shutter(), [](int64_t number) { return MakeShutter((number + 1) * 33 * kMs); })});
  }
}

TEST_F(OisNodeTest, TheResultSaysWhetherTheModeOfTheRequestIsInEffect) {
  const auto video = [] { return Settings().With(ANDROID_CONTROL_CAPTURE_INTENT, uint8_t{3}); };
  const auto asking = [](uint8_t mode) { return Settings().With(ANDROID_LENS_OPTICAL_STABILIZATION_MODE, mode); };
  const struct {
    const char* name;
    Settings settings;
    std::optional<OisModeConfig> mode;  // none: it is left alone
    std::optional<uint8_t> result;
    PowerMode power_mode = PowerMode::kUndefined;
    Status outcome = {};
  } kRequests[] = {
      {"without a word", Settings(), OisModeConfig{OisMode::kStill}, 1, PowerMode::kNormal},
      {"a video", video(), OisModeConfig{OisMode::kMovie, MovieAngleLimit::kMedium}, 1},
      {"off", asking(0), OisModeConfig{OisMode::kOff}, 0},
      {"no such mode", asking(2), OisModeConfig{OisMode::kStill}, 1},
      {"refused", asking(1), OisModeConfig{OisMode::kStill}, 0, PowerMode::kUndefined, InternalError("broken")},
      {"standby", asking(1), OisModeConfig{OisMode::kStandby}, 0, PowerMode::kStandby},
      {"standby for its virtual sibling", Settings().With(rezaz_vendor_tags::kVirtualTransition, uint8_t{1}), {}, {}},
  };
  const LogCapture log(android::base::WARNING);
  const auto node = MakeNode({.movie_angle_limit_mode = LimitMode::kMedium});
  FedNode fed(node);
  for (const auto& test : kRequests) {
    SCOPED_TRACE(test.name);
    stabiliser_->modes.clear();
    stabiliser_->outcome = test.outcome;
    fed.Put(node->request(), MakeRequest(1, test.settings.metadata)).Advance(1, test.power_mode);
    EXPECT_EQ(stabiliser_->modes, test.mode ? std::vector{*test.mode} : std::vector<OisModeConfig>());
    const auto* const result = fed.Last<SharedMetadataSource>(node->metadata());
    ASSERT_NE(result, nullptr);
    EXPECT_EQ(result->GetMetadata()->GetFirst<uint8_t>(ANDROID_LENS_OPTICAL_STABILIZATION_MODE), test.result);
  }
  EXPECT_THAT(log.text(), testing::AllOf(testing::HasSubstr("valid stabilization mode"), testing::HasSubstr("broken")));
}

TEST_F(OisNodeTest, EachSampleIsAskedForOnceWhateverIsLostBetween) {
  const auto node = MakeNode({.rolling_shutter_skew = Milliseconds(5)});
  FedNode fed(node);
  const auto send = [&](int64_t start_of_frame_ms, bool has_shutter = true) {
    fed.Put(node->request_update_group(), MakeRequest(1)).Put(node->sensor_properties(), MakeSensorProperties());
    if (has_shutter) fed.Put(node->shutter(), MakeShutter(start_of_frame_ms * kMs, Milliseconds(10)));
    fed.Advance();
  };
  send(100);
  send(133, /*has_shutter=*/false);
  stabiliser_->outcome = InternalError("broken");
  send(166);
  stabiliser_->outcome = OkStatus();
  send(200);
  EXPECT_EQ(fed.Pattern(node->generic_samples()), "x--x");
  EXPECT_THAT(stabiliser_->queries, ElementsAre(Pair(90 * kMs, 105 * kMs), Pair(105 * kMs + 1, 205 * kMs)));
  EXPECT_EQ(stabiliser_->times.size(), 3) << "also a frame without a shutter aligns the clocks";
}

}  // namespace
}  // namespace rezaz
