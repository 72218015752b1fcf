/*
 * Drives coordinators and sessions through their public calls, with a RecordingScaler in place of
 * a real one. The tests read from that scaler what reached it: the requirements of acquired
 * contexts, and the batches with their crops. Refusals of bad input are checked by their status
 * and then by the absence of such records. Properties for cropping and boosting are set before the
 * coordinator or session is made, as they are read at that moment.
 */
#include "rezaz/services/image_processing_coordinator/image_processing_coordinator.h"

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/dynamic_boost/dynamic_boost_manager.h"
#include "rezaz/services/image_processing_coordinator/instant_dynamic_boost_rule.h"
#include "rezaz/services/image_processing_coordinator/test_support/recording_scaler.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

// Its fences start out unsignaled, and stay so until the scaler or the session signals them. A
// failed step crashes the test, as the results are unwrapped without a check.
std::shared_ptr<Image> MakeTestImage(int width, int height) {
  const ImageFormat format = *ImageFormat::Make({width, height}, HalPixelFormat::YCBCR_420_888);
  return *Image::Make(format, {}, {std::make_shared<VirtualBuffer>(GetSoftwareFenceFactory())});
}

SingleFrameProcessingConfig Scale(Size input, std::vector<Size> outputs = {{32, 24}}) {
  return {.config = ScalingConfig{.input_size = input, .output_sizes = std::move(outputs)}};
}

class ImageProcessingCoordinatorTest : public testing::Test {
 protected:
  // The new coordinator reads the auto-crop property, so tests set it beforehand. The device
  // context can end here, since the coordinator shares ownership of the scaler.
  auto MakeCoordinator() {
    DeviceContext device;
    device.AddController<ScalerController>(scaler_);
    return *ImageProcessingCoordinator::Create(device);
  }

  const std::shared_ptr<RecordingScaler> scaler_ = std::make_shared<RecordingScaler>();
};

TEST_F(ImageProcessingCoordinatorTest, RefusesWhatItCannotDoAndLeavesNothingBehind) {
  EXPECT_THAT(ImageProcessingCoordinator::Create(DeviceContext()), StatusIs(StatusCode::kNotFound));
  const auto coordinator = MakeCoordinator();
  const struct {
    SingleFrameProcessingConfig config;
    StatusCode code;
    const char* text;
  } kCases[] = {
      {Scale({64, 48}, {}), StatusCode::kInvalidArgument, "must have one output size"},
      {Scale({64, 48}, {{1, 1}, {2, 2}}), StatusCode::kInvalidArgument, "only supports one output size"},
      {Scale({64, 0}), StatusCode::kInvalidArgument, "impossible size"},
      {Scale({INT32_MAX, INT32_MAX}), StatusCode::kInvalidArgument, "impossible size"},
      {{.config = CompressionConfig{{64, 0}}}, StatusCode::kInvalidArgument, "impossible size"},
      {{.config = BlendingConfig{}}, StatusCode::kInvalidArgument, "valid BlendingMode"},
      {{.config = BlendingConfig{BlendingMode::kAlphaBlending}}, StatusCode::kFailedPrecondition, "not available"},
  };
  for (const auto& [config, code, text] : kCases) {
    EXPECT_THAT(coordinator->CreateSession(config), StatusIs(code, HasSubstr(text)));
  }
  // No refused configuration got as far as a context.
  EXPECT_TRUE(scaler_->requirements.empty());

  scaler_->max_contexts = 1;
  // Stays alive to the end of the test and so holds the one context that the next call would need.
  const auto session = *coordinator->CreateSession(Scale({64, 48}));
  EXPECT_THAT(coordinator->CreateSession(Scale({64, 48})), StatusIs(StatusCode::kResourceExhausted));
}

TEST_F(ImageProcessingCoordinatorTest, SubmitsRequestsOnlyWhenAllAreRight) {
  const auto session = *MakeCoordinator()->CreateSession(Scale({64, 48}));
  const auto input = MakeTestImage(64, 48);
  const auto output = MakeTestImage(32, 24);
  const SingleFrameRequest good = {{input}, {}};
  // Where a good request comes with an empty one, the good one would reach the scaler if checks
  // and submissions shared a loop. The crop 2052 wide would need 2052 / 64 = 32.06 pixels of
  // output and gets 32, while its height fits exactly: 1536 / 64 = 24.
  const struct {
    std::vector<SingleFrameRequest> requests;
    std::vector<SingleFrameResponse> responses;
    const char* text;
  } kCases[] = {
      {{}, {}, "At least one SingleFrameRequest"},
      {{good}, {}, "At least one SinglerameResponse"},
      {{good, good}, {{{output}}}, "2 requests come with 1 responses"},
      {{good, {}}, {{{output}}, {{output}}}, "Input frame must have"},
      {{good}, {{}}, "Output frame must have"},
      {{{{nullptr}, {}}}, {{{output}}}, "Input image is null"},
      {{good}, {{{nullptr}}}, "Output image is null"},
      {{{{MakeTestImage(62, 48)}, {}}}, {{{output}}}, "does not lie in the image"},
      {{{{input}, {BlendingInputExtras{}}}}, {{{output}}}, "InputExtra has an invalid type"},
      {{{{input}, {Rect(0, 0, 65, 48)}}}, {{{output}}}, "does not lie in the image"},
      {{{{input}, {Rect(-2, 0, 10, 10)}}}, {{{output}}}, "does not lie in the image"},
      {{{{input}, {Rect(10, 10, 10, 20)}}}, {{{output}}}, "does not lie in the image"},
      {{{{MakeTestImage(4096, 3072)}, {Rect(0, 0, 2052, 1536)}}}, {{{output}}}, "cannot be reduced"},
      {{{{input}, {Rect(INT32_MIN, 0, INT32_MAX, 20)}}}, {{{output}}}, "does not lie in the image"},
  };
  for (const auto& [requests, responses, text] : kCases) {
    EXPECT_THAT(session->Process(requests, responses), StatusIs(StatusCode::kInvalidArgument, HasSubstr(text)));
  }
  EXPECT_TRUE(scaler_->batches.empty());

  const auto second = MakeTestImage(32, 24);
  EXPECT_OK(session->ProcessAsync({good, {{input}, {Rect(10, 20, 30, 40)}}}, {{{output}}, {{second}}}));
  ASSERT_EQ(scaler_->batches.size(), 2);
  EXPECT_TRUE(scaler_->batches[0].async);
  EXPECT_EQ(scaler_->batches[0].roi, Rect(0, 0, 64, 48));
  EXPECT_EQ(scaler_->batches[1].roi, Rect(10, 20, 30, 40));
  EXPECT_EQ(scaler_->batches[1].output, second);
  // Holds because the counter is shared by all sessions and no other one scales in between.
  EXPECT_EQ(scaler_->batches[1].number, scaler_->batches[0].number + 1);
}

TEST_F(ImageProcessingCoordinatorTest, CompressesWholeImages) {
  // Both this property and the crop in the request would change a scaling; neither may touch a
  // compression.
  const platform::ScopedProperty auto_crop("vendor.camera.debug.enable_image_processing_coordinator_auto_crop", "true");
  const auto session = *MakeCoordinator()->CreateSession({.config = CompressionConfig{{64, 48}}});
  EXPECT_OK(session->Process({{{MakeTestImage(64, 48)}, {Rect(10, 20, 30, 40)}}}, {{{MakeTestImage(64, 48)}}}));
  ASSERT_EQ(scaler_->batches.size(), 1);
  EXPECT_TRUE(scaler_->batches[0].compresses);
  EXPECT_EQ(scaler_->batches[0].roi, Rect(0, 0, 64, 48));
}

TEST_F(ImageProcessingCoordinatorTest, ReportsWhatTheScalerDidNotDo) {
  const platform::ScopedProperty auto_crop("vendor.camera.debug.enable_image_processing_coordinator_auto_crop", "true");
  // Keeps the wait for the output that never completes short.
  const platform::ScopedProperty time_scale("vendor.camera.sim.timeout_scale", "0.01");
  const auto session = *MakeCoordinator()->CreateSession(Scale({7, 5}));
  // Returns, with the status, whether the output's fences were signaled, so that the two ways of
  // failing can be told apart.
  const auto process = [&] {
    const auto output = MakeTestImage(32, 24);
    const Status status = session->Process({{{MakeTestImage(7, 5)}, {}}}, {{{output}}});
    return std::pair(status, output->IsSignaled());
  };
  scaler_->process = [](const auto&) { return OkStatus(); };  // and never writes the output
  EXPECT_THAT(process(), testing::Pair(StatusIs(StatusCode::kDeadlineExceeded), false));
  // The session itself must signal the output here, as the scaler does not.
  scaler_->process = [](const auto&) { return UnavailableError("hangs"); };
  EXPECT_THAT(process(), testing::Pair(StatusIs(StatusCode::kUnavailable, HasSubstr("Failed to process image")), true));
  // The automatic crop of 7 x 5: 7 / 4 = 1 is the left edge, 1 + 7 / 2 = 4 the right one, and 5 /
  // 2 = 2 the bottom.
  EXPECT_EQ(scaler_->batches[0].roi, Rect(1, 0, 4, 2));
}

TEST_F(ImageProcessingCoordinatorTest, ABoostedSessionBoostsWhileItProcesses) {
  // Long enough that the boost is still held when the manager is asked after processing.
  const platform::ScopedProperty duration("vendor.camera.debug.image_processing_hal_dynamic_boost_time_in_ms",
                                          "100000");
  DynamicBoostManager& manager = DynamicBoostManager::GetInstance();
  SingleFrameProcessingConfig config = Scale({64, 48});
  config.priority = ProcessingPriority::kBoosted;
  auto session = *MakeCoordinator()->CreateSession(config);
  EXPECT_TRUE(scaler_->requirements.back().snapshot_mode);
  // The factor 1 shows that adding the rule alone boosts nothing; it takes a request.
  EXPECT_THAT(manager.ApplyRules({}), IsOkAndHolds(1));
  EXPECT_OK(session->Process({{{MakeTestImage(64, 48)}, {}}}, {{{MakeTestImage(32, 24)}}}));
  // No reason is given now, so the 2 comes from the time that the rule still holds.
  EXPECT_THAT(manager.ApplyRules({}), IsOkAndHolds(2));
  session.reset();
  EXPECT_THAT(manager.ApplyRules({}), IsOkAndHolds(1));

  // With no duration the boost lasts for the triggering call alone: the next one is at or past its
  // end and gets 1.
  InstantDynamicBoostRule rule(3, BoostReason::kSnapshot, ZeroDuration());
  EXPECT_THAT(rule.Evaluate({.instant_reasons = {BoostReason::kSnapshot}}), IsOkAndHolds(3));
  EXPECT_THAT(rule.Evaluate({.instant_reasons = {BoostReason::kZoom}}), IsOkAndHolds(1));
}

}  // namespace
}  // namespace rezaz
