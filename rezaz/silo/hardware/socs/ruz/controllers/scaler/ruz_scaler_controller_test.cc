#include "rezaz/silo/hardware/socs/ruz/controllers/scaler/ruz_scaler_controller.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/power_throttle/generic_power_throttle_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/mcsc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/test_support/back_end_rig.h"

namespace rezaz {
namespace {

constexpr Size kSize{640, 480};
constexpr int kLinkPort = 8;

class RuzScalerControllerTest : public testing::Test, public BackEndRig {
 protected:
  static LinkableBlock Producer() {
    return {LinkableBlock::kGdc0, "producer", [] { return LinkableBlock::PowerDown([] { return OkStatus(); }); }};
  }

  IpConnection Side(LinkRole role) const {
    return {.key = {.camera_id = camera_, .connected_ip_pair = {IspBlock::kGdc, IspBlock::kScaler}},
            .role = role,
            .hw_dma_sync_enabled = true,
            .stream_size = kSize};
  }

  Status Process(ScalerContext& context) {
    outputs_.images = {{NewYuv({320, 240})}};
    const auto input = NewYuv(kSize, HalPixelFormat::YCBCR_420_888, /*two_stage_fence=*/true);
    return context.Process(/*async=*/true, 0, {{input}, {0, 0, kSize.width, kSize.height}}, outputs_);
  }

  const CameraId camera_{nullptr, 0, 0};
  const std::shared_ptr<McscDriver> driver_ = std::make_shared<McscDriver>(
      ScalerKind::kMultiChannel, OpenClientWithEventThread("mcsc"), dpm(), ChipRevision::kRuzProA0);
  const std::shared_ptr<StreamInterfaceController> links_ = std::make_shared<RuzStreamInterfaceController>(
      std::make_unique<VotfDriver>(OpenClient("votf"), ChipRevision::kRuzProA0),
      std::make_shared<SlcDriver>(OpenClient("slc")),
      std::vector{Producer(), MakeLinkableBlock<ScalerRequirement>(LinkableBlock::kMcsc, driver_)},
      ChipRevision::kRuzProA0);
  RuzScalerController controller_{driver_, links_, std::make_shared<GenericPowerThrottleController>()};
  ScalerProcessOutputs outputs_;
};

TEST_F(RuzScalerControllerTest, ALinkThatTimedOutCarriesTheNextImage) {
  ASSERT_OK_AND_ASSIGN(auto producer, links_->AcquireProcessingContext({"producer", Side(LinkRole::kProducer)}));
  ASSERT_OK_AND_ASSIGN(auto context, controller_.AcquireContext({.camera_id = camera_,
                                                                 .dpm_mode = PowerMode::kNormal,
                                                                 .input_size = kSize,
                                                                 .input_medium = InputMedium::kDmaVotf,
                                                                 .max_frame_rate = 30,
                                                                 .input_connections = {Side(LinkRole::kConsumer)}}));
  ASSERT_OK(producer->SetUpConnection({LinkRole::kProducer, HalPixelFormat::YCBCR_420_888, kSize, {0, 1}}));
  {
    const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
    EXPECT_THAT(Process(*context), StatusIs(StatusCode::kDeadlineExceeded));
  }

  const platform::ScopedProperty patient("vendor.camera.sim.timeout_scale", "500");
  machine().PutLink(kLinkPort, 0,
                    std::make_shared<imaging_driver::YuvFrame>(
                        imaging_driver::YuvFrame{kSize.width, kSize.height, imaging_driver::Pixels(kSize.area(), 400),
                                                 imaging_driver::Pixels(kSize.area() / 2, 512)}));
  ASSERT_OK(Process(*context));
  ASSERT_OK(Fence::GetStatus(*outputs_.images[0][0]));
  EXPECT_TRUE(IsNear(YuvReader(*outputs_.images[0][0]).At(100, 100), {100, 128, 128}));

  context.reset();
  producer.reset();
  EXPECT_FALSE(IsPowered("mcsc"));
}

}  // namespace
}  // namespace rezaz
