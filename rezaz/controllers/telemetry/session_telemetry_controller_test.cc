#include "rezaz/controllers/telemetry/session_telemetry_controller.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <thread>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/telemetry/atom_test_util.h"
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

class SessionTelemetryControllerTest : public testing::Test, public SimulatedMachine {
 protected:
  SessionTelemetryControllerTest() { platform::ResetServices(); }

  std::unique_ptr<QmisClient> Open(const std::string& name, BlockDevice id) {
    return *QmisClient::Create(*factory_.Open("/dev/qmis-" + name, O_RDWR, id));
  }

  const std::shared_ptr<SessionTelemetryController> controller_ =
      std::make_shared<SessionTelemetryController>(std::make_shared<TelemetryControllerImpl>());
  const RealDeviceFactory factory_{controller_};
  const std::unique_ptr<QmisClient> scaler_ = Open("mcsc", BlockDevice::kBackEnd);
};

TEST_F(SessionTelemetryControllerTest, CountsDuringASessionAndReportsErrorsAlways) {
  EXPECT_OK(scaler_->GetCurrentTime());
  machine().FailCommand("mcsc", QMIS_CMD_ID_TIME_QUERY, -EIO, /*times=*/2);
  EXPECT_FALSE(scaler_->GetCurrentTime().ok());
  EXPECT_THAT(TakeAtomTexts(), ElementsAre(StartsWith("100172: -2147483648L 16 2 -5 false")));

  controller_->LogSessionInfo({.hal_id = 9});
  EXPECT_FALSE(scaler_->GetCurrentTime().ok());
  EXPECT_OK(scaler_->GetCurrentTime());
  const auto latecomer = Open("top", BlockDevice::kTop);
  controller_->EndSession(9);
  EXPECT_THAT(TakeAtomTexts(), ElementsAre("100170: 9L 0 0L 0", StartsWith("100172: 9L 16 2 -5 false"),
                                           "100273: 9L [16,19] [2,3] [2,1] []", "100274: 9L [] [] [] []"));

  EXPECT_OK(scaler_->GetCurrentTime());
  controller_->EndSession(9);
  controller_->LogSessionInfo({.hal_id = 10});
  controller_->EndSession(10);
  EXPECT_THAT(TakeAtomTexts(), ElementsAre("100170: 10L 0 0L 0", "100273: 10L [] [] [] []", "100274: 10L [] [] [] []"));
}

TEST_F(SessionTelemetryControllerTest, SessionsThatOverlapEachGetTheCountsOfTheirWholeTime) {
  const auto send = [&](int times) {
    for (int i = 0; i < times; ++i) EXPECT_OK(scaler_->GetCurrentTime());
  };
  controller_->LogSessionInfo({.hal_id = 1});
  send(1);
  controller_->LogSessionInfo({.hal_id = 2});
  send(2);
  controller_->EndSession(1);
  send(4);
  controller_->EndSession(2);
  EXPECT_FALSE(controller_->HasSession());
  EXPECT_THAT(TakeAtomTexts(),
              ElementsAre(StartsWith("100170: 1L"), StartsWith("100170: 2L"), "100273: 1L [16] [2] [3] []",
                          "100274: 1L [] [] [] []", "100273: 2L [16] [2] [6] []", "100274: 2L [] [] [] []"));
}

TEST_F(SessionTelemetryControllerTest, GivesUpTheSessionWhenADeviceGoes) {
  controller_->LogSessionInfo({.hal_id = 9});
  const std::unique_ptr<Device> stranger = OpenDevice("top");
  EXPECT_THAT(controller_->AddDevice(stranger.get(), "qmis-top", {}), StatusIs(StatusCode::kInternal));
  EXPECT_THAT(controller_->RemoveDevice(stranger.get()), StatusIs(StatusCode::kInternal));
  EXPECT_TRUE(controller_->HasSession());

  Open("top", BlockDevice::kTop).reset();
  EXPECT_FALSE(controller_->HasSession());
  controller_->EndSession(9);
  EXPECT_THAT(TakeAtomTexts(), ElementsAre(StartsWith("100170:")));
}

TEST_F(SessionTelemetryControllerTest, DevicesWorkWithoutTheStatisticsService) {
  platform::RemoveService("android.frameworks.stats.IStats/default");
  const LogCapture log;
  controller_->LogSessionInfo({.hal_id = 9});
  machine().FailCommand("mcsc", QMIS_CMD_ID_TIME_QUERY, -EIO);
  EXPECT_FALSE(scaler_->GetCurrentTime().ok());
  EXPECT_OK(scaler_->GetCurrentTime());
  controller_->EndSession(9);
  EXPECT_THAT(log.text(), HasSubstr("Unable to log command(200) error (fffffffb) to Eastholme status=UNAVAILABLE"));
  EXPECT_THAT(log.text(), HasSubstr("Unable to log the cmd telemetry of session: 9"));
}

TEST_F(SessionTelemetryControllerTest, SessionsDevicesAndCommandsMayComeAtOnce) {
  constexpr int kRounds = 200;
  const LogCapture quiet(android::base::FATAL);
  machine().FailCommand("mcsc", QMIS_CMD_ID_TIME_QUERY, -EIO, /*times=*/kRounds);
  std::atomic<int> failures = 0;
  const auto send_commands = [&] {
    for (int i = 0; i < kRounds; ++i) failures += !scaler_->GetCurrentTime().ok();
  };
  {
    const std::jthread first(send_commands), second(send_commands), devices([&] {
      for (int i = 0; i < kRounds / 10; ++i) Open("top", BlockDevice::kTop);
    });
    for (int i = 0; i < kRounds; ++i) {
      controller_->LogSessionInfo({.hal_id = i});
      controller_->EndSession(i);
    }
  }
  EXPECT_EQ(failures, kRounds);
  EXPECT_FALSE(controller_->HasSession());
}

}  // namespace
}  // namespace rezaz
