/*
 * Makes commands fail on a simulated machine and compares what the client leaves at telemetry:
 * hardware statuses, which name the device and the event, and recorded errors, which wait until
 * they are reported. The three devices stand for three ways of reporting a power-up: a status for
 * every attempt, one for failures, or none.
 */
#include "rezaz/utils/telemetry/qmis_quor_client.h"

#include <gtest/gtest.h>

#include "platform/android/camera_quor_client.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/qmis/test_support/simulated_machine.h"

namespace rezaz {
namespace {

using camera_quor::CameraQuorClient;
using camera_quor::HardwareEventType;
using camera_quor::HardwareStatus;
using ::testing::Each;
using ::testing::FieldsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using enum HardwareStatus;

class QmisQuorClientTest : public testing::Test, public SimulatedMachine {
 protected:
  // Whether hardware errors were recorded and are not reported yet; reports them.
  bool TakeErrors() {
    // Reporting writes to the log if errors are waiting, so an empty capture means there were
    // none.
    const LogCapture log;
    telemetry_.ReportAllCameraErrorAtoms();
    return !log.text().empty();
  }

  std::vector<HardwareStatus> TakeStatuses() {
    std::vector<HardwareStatus> statuses;
    // Takes the reports out, so that the next look finds just newer ones.
    for (const auto& report : telemetry_.TakeHardwareStatusReports()) statuses.push_back(report.status);
    return statuses;
  }

  // One instance for the whole process, so what a test leaves here the next one would find.
  CameraQuorClient& telemetry_ = CameraQuorClient::GetInstance();
};

TEST_F(QmisQuorClientTest, ReportsPowerUpsByDeviceType) {
  const struct {
    const char* device;
    std::vector<HardwareStatus> failed;
    std::vector<HardwareStatus> succeeded;
  } cases[] = {
      {"eeprom-fyrax-rear", {kEnableFailed, kEnabled}, {kEnabled}}, {"mcsc", {kEnableFailed}, {}}, {"top", {}, {}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.device);
    ASSERT_OK_AND_ASSIGN(const auto client, QmisQuorClient::Create(OpenDevice(c.device)));
    // Hits the first power-up below; the second one goes through.
    machine().FailCommand(c.device, QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
    EXPECT_FALSE(client->DeviceEnable().ok());
    EXPECT_EQ(TakeStatuses(), c.failed);
    EXPECT_FALSE(TakeErrors());  // went out at once
    EXPECT_OK(client->DeviceEnable());
    EXPECT_EQ(TakeStatuses(), c.succeeded);
  }
}

TEST_F(QmisQuorClientTest, ReportsEachFailedRegisterAccessOnce) {
  constexpr RegisterDescriptor kRegister{"any", "any", 0x10};
  for (const auto& [device, reports] : {std::pair("mcsc", 4), std::pair("top", 0)}) {
    SCOPED_TRACE(device);
    ASSERT_OK_AND_ASSIGN(const auto client, QmisQuorClient::Create(OpenDevice(device)));
    ASSERT_OK(client->DeviceEnable());
    // A successful read has to leave no error behind.
    if (client->GetDeviceType() == QmisDeviceType::kBlock) EXPECT_OK(client->RegisterRead(0, kRegister));
    EXPECT_FALSE(TakeErrors());

    // Enough failures for each of the four accesses below, whichever of the two commands it uses.
    for (const uint32_t command : {QMIS_CMD_ID_REGISTER_IO, QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR})
      machine().FailCommand(device, command, -EIO, /*times=*/4);
    EXPECT_FALSE(client->RegisterRead(0, kRegister).ok());
    EXPECT_FALSE(client->RegisterRead(0, kRegister.offset).ok());
    EXPECT_FALSE(client->RegisterWrite(0, kRegister, 1).ok());
    EXPECT_FALSE(client->RegisterWrite(0, kRegister.offset, 1).ok());
    const auto sent = telemetry_.TakeHardwareStatusReports();
    // The count is checked apart because Each() also accepts an empty list, which is what "top"
    // gives.
    EXPECT_THAT(sent, SizeIs(reports));
    EXPECT_THAT(sent, Each(FieldsAre(device, HardwareEventType::kRegisterAccess, kAccessFailed)));
    // Holds for "top" as well: its errors are recorded though it sends no status.
    EXPECT_TRUE(TakeErrors());
  }
}

TEST_F(QmisQuorClientTest, NeedsADeviceThatAnswers) {
  EXPECT_THAT(QmisQuorClient::Create(nullptr), StatusIs(StatusCode::kInvalidArgument, "Device is null"));
  // With the device's info refused, the constructor reports a failure, and Create() returns it
  // with its own text added.
  machine().FailCommand("mcsc", QMIS_CMD_ID_DEVICE_INFO, -EIO);
  EXPECT_THAT(QmisQuorClient::Create(OpenDevice("mcsc")),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("QmisQuorClient creation failed")));
}

}  // namespace
}  // namespace rezaz
