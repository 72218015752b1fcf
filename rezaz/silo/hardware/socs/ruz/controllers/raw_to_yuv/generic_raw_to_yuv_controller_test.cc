#include "rezaz/silo/hardware/socs/ruz/controllers/raw_to_yuv/generic_raw_to_yuv_controller.h"

#include <cerrno>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"
#include "rezaz_iq/controller/common_tuning_controller.h"
#include "rezaz_iq/controller/test_support/test_frame.h"

namespace rezaz {
namespace {

constexpr Size kSize{256, 128};
// What the fixture's uniform 8192 input comes out as when the pipe gets no tuning; chroma of 128
// is neutral, so the result is grey.
constexpr Yuv kHalfWithDefaultGamma{187, 128, 128};
constexpr auto kSingle = rezaz_api::ExposureMode::kSingleExposure;

// Gives every frame an empty bundle, and notes whether the pipe's tuning was found to be outdated.
class NotingTuningController : public CommonTuningController {
 public:
  NotingTuningController() : CommonTuningController("", ProductId::PRODUCT_01, nullptr, {}) {}

  StatusOr<std::shared_ptr<TuningBundle>> CreateTuningBundleAndInterpolate(std::shared_ptr<const TuningPoint>,
                                                                           Span<const std::string_view>) override {
    // Empty but not null, since the controller treats a null bundle as an internal error.
    return std::make_shared<TuningBundle>();
  }
  StatusOr<bool> NeedsTuningUpdate(const TuningPoint& point, const TuningPoint& previous) override {
    const StatusOr<bool> answer = CommonTuningController::NeedsTuningUpdate(point, previous);
    // A failed comparison is noted as false, while the caller still receives the error itself.
    answers.push_back(answer.value_or(false));
    return answer;
  }

  std::vector<bool> answers;
};

// BackEndRig is a base so that the machine exists before `controller_` opens its client and
// outlives it at teardown.
class RawToYuvControllerTest : public testing::Test, public BackEndRig {
 protected:
  RawToYuvControllerTest() {
    input_.input_crop = {0, 0, kSize.width, kSize.height};
    input_.raw_images.emplace_back(kSingle).set().GetFirstExposure() =
        PaintRaw(kSize, [](int, int) { return Rgb{8192, 8192, 8192}; });
  }

  Status Process(RawToYuvContext& context, bool async) {
    // Fresh output on each call. A test that needs an earlier image must keep its own pointer, as
    // the hang test does in `lost`.
    output_ = {.yuv_images = {NewYuv(kSize)}};
    return context.Process(async, {0}, input_, output_, nullptr);
  }
  Yuv Color() const { return YuvReader(*output_.yuv_images[0]).At(100, 100); }

  // Declared ahead of the controller, so the property is in place before the driver is built and
  // is restored only after it is gone.
  const platform::ScopedProperty patience_{"vendor.camera.sim.timeout_scale", "500"};
  const std::shared_ptr<NotingTuningController> tuning_ = std::make_shared<NotingTuningController>();
  GenericRawToYuvController controller_{
      std::make_shared<ItpDriver>(OpenClientWithEventThread("itp"), dpm(), ChipRevision::kRuzProA0),
      /*stream_interface_controller=*/nullptr, tuning_, std::make_shared<GenericPowerThrottleController>()};
  RawToYuvRequirements requirements_{.camera_id = CameraId(nullptr, 0, 0),
                                     .dpm_mode = PowerMode::kNormal,
                                     .input_size = kSize,
                                     .output_size = kSize,
                                     .output_format = HalPixelFormat::YCBCR_420_888,
                                     .max_frame_rate = 30};
  RawToYuvControllerInput input_{ExposureSetBase<RawToYuvExposureControls>(kSingle)};
  RawToYuvControllerOutput output_;
};

TEST_F(RawToYuvControllerTest, TheResultReportsTheRequestsModes) {
  ASSERT_OK_AND_ASSIGN(auto context, controller_.CreateContext(requirements_));
  input_.settings.edge_mode = input_.settings.noise_reduction_mode = ProcessingMode::kZeroShutterLag;
  // The overrides differ from the requested modes, so the comparison below would fail if the
  // overridden ones were reported.
  input_.edge_override = input_.noise_reduction_override = ProcessingMode::kOff;
  ASSERT_OK(Process(*context, /*async=*/false));
  EXPECT_TRUE(IsNear(Color(), kHalfWithDefaultGamma)) << Color();
  EXPECT_EQ(output_.applied_settings, input_.settings);
  context.reset();
  // Destroying the only context must leave the device without power.
  EXPECT_FALSE(IsPowered("itp"));
}

TEST_F(RawToYuvControllerTest, AGainThatCreepsUpReachesThePipe) {
  ASSERT_OK_AND_ASSIGN(const auto context, controller_.CreateContext(requirements_));
  TestFrame frame;
  for (const float gain : {1.0f, 1.012f, 1.024f, 1.036f, 1.048f}) {
    frame.coordinates.real_gain = gain;
    input_.exposure_controls.GetFirstExposure().tuning_point = frame.MakePoint(*tuning_);
    ASSERT_OK(Process(*context, /*async=*/false));
  }
  // Five frames but four answers, as the first has no applied point to compare with. 1.012 against
  // 1.0 is no update, 1.024 against 1.0 is one; 1.036 and 1.048 are then measured against 1.024.
  // Comparing with the previous frame instead would see only the small steps.
  EXPECT_THAT(tuning_->answers, testing::ElementsAre(false, true, false, true));
}

TEST_F(RawToYuvControllerTest, TheFrameThatFindsThePipeHungRecoversIt) {
  ASSERT_OK_AND_ASSIGN(const auto context, controller_.CreateContext(requirements_));
  // With both events withheld, submitted batches cannot be seen to finish and pile up in the pipe.
  for (const uint32_t frame_end : {0x01, 0xA1}) machine().HoldEvent("itp", frame_end);
  std::vector<std::shared_ptr<Image>> lost;
  while (lost.size() < 40 && Process(*context, /*async=*/true).ok()) lost.push_back(output_.yuv_images[0]);
  // The 32nd call is the one that fails and recovers the pipe. The bound of 40 only keeps the loop
  // finite should no call fail.
  EXPECT_EQ(lost.size(), 31);
  // Recovery has to settle the accepted batches too, or their waiters would hang on.
  for (const auto& image : lost) EXPECT_THAT(WaitFor(image), StatusIs(StatusCode::kAborted));

  ASSERT_OK(Process(*context, /*async=*/false));
  EXPECT_TRUE(IsNear(Color(), kHalfWithDefaultGamma)) << Color();
}

TEST_F(RawToYuvControllerTest, ARefusedStartOrReleaseCostsNoLaterContext) {
  // The error meets the first context's start; the second CreateContext must succeed on the same
  // controller.
  machine().FailCommand("itp", QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
  EXPECT_FALSE(controller_.CreateContext(requirements_).ok());
  ASSERT_OK_AND_ASSIGN(auto refused, controller_.CreateContext(requirements_));
  machine().FailCommand("itp", QMIS_CMD_ID_DEVICE_DISABLE, -EIO);
  // The failing disable happens inside the destructor, which can only log it, so the proof is that
  // the next context works.
  refused.reset();

  ASSERT_OK_AND_ASSIGN(const auto context, controller_.CreateContext(requirements_));
  ASSERT_OK(Process(*context, /*async=*/false));
  EXPECT_TRUE(IsNear(Color(), kHalfWithDefaultGamma)) << Color();
}

TEST_F(RawToYuvControllerTest, ALinkNeedsTheStreamInterface) {
  ASSERT_OK_AND_ASSIGN(const auto context, controller_.CreateContext(requirements_));
  input_.hw_dma_sync_enabled = true;
  // This context was made without connections and so has no output link; the batch is refused
  // before submission.
  EXPECT_THAT(Process(*context, /*async=*/true), StatusIs(StatusCode::kFailedPrecondition));
  requirements_.output_connections.push_back({.key = {.camera_id = requirements_.camera_id}});
  // Here the refusal comes earlier, in CreateContext, because a connection is named and the
  // controller has no stream interface.
  EXPECT_THAT(controller_.CreateContext(requirements_), StatusIs(StatusCode::kFailedPrecondition));
}

}  // namespace
}  // namespace rezaz
