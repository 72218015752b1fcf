#include "rezaz/controllers/eco/murlane_eco_controller.h"

#include <future>

#include "platform/android/properties.h"
#include "platform/android/services/simulated_eco.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using aidl::android::media::eco::ECOData;
using platform::GetSimulatedEco;
using platform::SimulatedEcoSession;

constexpr Size kFullHd = {1920, 1080};

class EcoControllerTest : public testing::Test {
 protected:
  EcoControllerTest() { platform::ResetServices(); }

  static void Report(SimulatedEcoSession& session, const char* key, int32_t value) {
    ECOData info;
    info.setInt32(key, value);
    session.Push(info);
    platform::DrainBinderThread();
  }

  const CameraCharacteristics sides_[3] = {
      {{CameraPosition::kRear}}, {{CameraPosition::kFront}}, {{CameraPosition::kFrontOuter}}};
  const CameraId rear_{&sides_[0], 0, 0};
  const CameraId front_{&sides_[1], 1, 1};
  const CameraId front_outer_{&sides_[2], 2, 2};
  MurlaneEcoController controller_;
};

TEST_F(EcoControllerTest, EachContextGetsEachReportOnce) {
  const LogCapture log(android::base::WARNING);
  auto fetching = *controller_.CreateContext({rear_, kFullHd});
  auto reading = *controller_.CreateContext({rear_, {}, /*cached_only=*/true});
  EXPECT_FALSE(fetching->Process(rear_)->stats);
  GetSimulatedEco()->AddSession(1280, 720);
  const auto session = GetSimulatedEco()->AddSession(1920, 1080);
  EXPECT_FALSE(fetching->Process(rear_)->stats);

  Report(*session, "frame-avg-qp", 40);
  EXPECT_FALSE(reading->Process(rear_)->stats);
  EXPECT_FALSE(fetching->Process(rear_)->eco_active);
  const EcoStats first = reading->Process(rear_)->stats.value();
  EXPECT_EQ(std::tuple(first.avg_qp, first.output_width, first.frame_num), std::tuple(40, 1920, -1));

  Report(*session, "frame-num", 7);
  const EcoStats second = fetching->Process(rear_)->stats.value();
  EXPECT_EQ(std::tuple(second.avg_qp, second.frame_num), std::tuple(40, 7));
  const EcoSessionData again = *fetching->Process(rear_);
  EXPECT_TRUE(again.eco_active && !again.stats);

  fetching.reset();
  EXPECT_EQ(session->listener_count(), 1);
  reading.reset();
  EXPECT_EQ(session->listener_count(), 0);
  EXPECT_EQ(log.text(), "");
}

TEST_F(EcoControllerTest, ASessionOfAnotherSizeIsTakenAtTheFifthLookAndLeftWithItsEncoder) {
  GetSimulatedEco()->AddSession(1920, 1080)->SetProviders(0);
  GetSimulatedEco()->AddSession(640, 480);
  const auto session = GetSimulatedEco()->AddSession(1280, 720);
  const auto context = *controller_.CreateContext({rear_, kFullHd});
  for (int look = 2; look <= 5; ++look) {
    EXPECT_EQ(session->listener_count(), 0) << look;
    ASSERT_OK(context->Process(rear_));
  }
  for (const int frame : {1, 2}) {
    Report(*session, "frame-num", frame);
    EXPECT_EQ(context->Process(rear_)->eco_active, frame == 2);
  }
  session->SetProviders(0);
  ASSERT_OK(context->Process(rear_));
  EXPECT_EQ(session->listener_count(), 0);
}

TEST_F(EcoControllerTest, ServesOneSideOfThePhoneAtATimeAndNothingAboveFullHd) {
  for (const Size size : {Size{3840, 2160}, Size{1920, 1089}, Size{0, 1080}}) {
    EXPECT_THAT(controller_.CreateContext({rear_, size}), StatusIs(StatusCode::kUnavailable));
  }
  auto front = *controller_.CreateContext({front_, {1920, 1088}});
  EXPECT_OK(controller_.CreateContext({front_outer_, kFullHd}));
  EXPECT_THAT(controller_.CreateContext({rear_, kFullHd}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(front->Process(rear_), StatusIs(StatusCode::kFailedPrecondition));
  front.reset();
  EXPECT_OK(controller_.CreateContext({rear_, kFullHd}));
}

// Neither a frame nor the end or the start of a session waits until the service counts as dead.
TEST_F(EcoControllerTest, NobodyWaitsForAServiceThatHangs) {
  struct HangingEco : platform::SimulatedEco {
    ndk::ScopedAStatus getSessions(std::vector<ndk::SpAIBinder>* sessions) override {
      answered.wait();
      return SimulatedEco::getSessions(sessions);
    }
    std::promise<void> answer;
    const std::shared_future<void> answered = answer.get_future();
  };
  const auto service = ndk::SharedRefBase::make<HangingEco>();
  AServiceManager_addService(service->asBinder().get(), "media.ecoservice");
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  const LogCapture log;
  for (int session = 0; session < 2; ++session) {
    const auto context = *controller_.CreateContext({rear_, kFullHd});
    for (int frame = 0; frame < 3; ++frame) EXPECT_FALSE(context->Process(rear_)->eco_active);
  }
  EXPECT_EQ(log.text(), "");
  service->answer.set_value();
}

TEST_F(EcoControllerTest, AServiceThatDiesIsSurvivedAndFoundAgain) {
  const auto context = *controller_.CreateContext({rear_, kFullHd});
  const auto old_session = GetSimulatedEco()->AddSession(1920, 1080);
  ASSERT_OK(context->Process(rear_));
  platform::KillBinder(GetSimulatedEco()->asBinder().get());
  for (int frame = 0; frame < 2; ++frame) EXPECT_FALSE(context->Process(rear_)->eco_active);
  EXPECT_THAT(MurlaneEcoController().CreateContext({front_, kFullHd}), StatusIs(StatusCode::kUnavailable));

  platform::ResetServices();
  const auto session = GetSimulatedEco()->AddSession(1920, 1080);
  ASSERT_OK(context->Process(rear_));
  Report(*session, "frame-num", 3);
  EXPECT_EQ(context->Process(rear_)->stats.value().frame_num, 3);
}

}  // namespace
}  // namespace rezaz
