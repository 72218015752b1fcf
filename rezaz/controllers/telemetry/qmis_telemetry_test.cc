#include "rezaz/controllers/telemetry/qmis_telemetry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/camera_quor_client.h"
#include "rezaz/controllers/telemetry/atom_test_util.h"
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"

namespace rezaz {
namespace {

using ::testing::_;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;

QmisTelemetry MakeTelemetry(std::optional<int64_t> hal_id) {
  platform::ResetServices();
  camera_quor::CameraQuorClient::GetInstance().RecordCameraStage(0, camera_quor::CameraStage::kSubmitRequest);
  return QmisTelemetry(std::make_shared<TelemetryControllerImpl>(), hal_id, BlockDevice::kFlash);
}

void Dequeue(QmisTelemetry& telemetry, uint32_t flags, int32_t error,
             uint64_t payload_size = sizeof(qmis_transaction_response_header)) {
  const qmis_transaction_response_header payload = {.error_code = error};
  const qmis_cmd_event_dequeue packet = {.header = {QMIS_CMD_ID_EVENT_DEQUEUE},
                                         .buffer_size = payload_size,
                                         .buffer = reinterpret_cast<uintptr_t>(&payload),
                                         .event_id = qmis_event_id(flags, 1, 2),
                                         .payload_size = payload_size};
  telemetry.OnCommand(packet.header);
}

TEST(QmisTelemetryTest, ReportsEachErrorOfASessionFiveTimesAndCountsThemAll) {
  QmisTelemetry telemetry = MakeTelemetry(9);
  for (int i = 0; i < 7; ++i) telemetry.OnCommand({QMIS_CMD_ID_ECHO, -EIO});
  telemetry.OnCommand({QMIS_CMD_ID_ECHO, -EINVAL});
  telemetry.OnCommand({QMIS_CMD_ID_ECHO, 0});
  const std::string again = "100172: 9L 14 1 -5 false 4";
  EXPECT_THAT(TakeAtomTexts(),
              ElementsAre(again, again, again, again, "100172: 9L 14 1 -5 true 4", "100172: 9L 14 1 -22 false 4"));
  EXPECT_THAT(telemetry.GetCommandStats(), ElementsAre(FieldsAre(_, QMIS_CMD_ID_ECHO, 9, 8)));

  for (int i = 0; i < 7; ++i) Dequeue(telemetry, QMIS_EVENT_TX, -EIO);
  const std::vector<std::string> event_reports = TakeAtomTexts();
  ASSERT_THAT(event_reports, SizeIs(5));
  EXPECT_EQ(event_reports.back(), "100173: 9L 14 32768 -5 true 4");
}

TEST(QmisTelemetryTest, WithoutASessionReportsEveryErrorButTheExpectedAnswers) {
  QmisTelemetry telemetry = MakeTelemetry(std::nullopt);
  const struct {
    uint32_t command;
    int32_t result;
    bool is_error;
  } cases[] = {
      {0x40200, -11, false}, {0x40100, -11, true},  {0x40100, -77, false}, {0x50100, -2, false}, {0x50002, -2, true},
      {0x50003, -2, false},  {0x50007, -2, false},  {0x50000, -38, false}, {0x50100, -38, true}, {0x70104, -38, false},
      {0x70000, -38, true},  {0x30001, -38, false}, {0x80001, -38, false},
  };
  for (const auto& c : cases) {
    for (int i = 0; i < 7; ++i) telemetry.OnCommand({c.command, c.result});
    EXPECT_THAT(TakeAtomTexts(), SizeIs(c.is_error ? 7 : 0)) << "case " << &c - cases;
  }
  EXPECT_THAT(telemetry.GetCommandStats(), ElementsAre());
}

TEST(QmisTelemetryTest, CountsEventsWithAPayloadByTheirFlags) {
  QmisTelemetry telemetry = MakeTelemetry(9);
  Dequeue(telemetry, 0xC000, -ECANCELED);
  Dequeue(telemetry, 0x1000, -ECANCELED);
  Dequeue(telemetry, 0x4123, -ECANCELED);
  Dequeue(telemetry, 0x0123, -EIO, /*payload_size=*/8);
  Dequeue(telemetry, 0x2000, -EIO, /*payload_size=*/0);
  EXPECT_THAT(telemetry.GetEventStats(),
              UnorderedElementsAre(FieldsAre(_, 0x8000, 1, 0), FieldsAre(_, 0x1000, 1, 0), FieldsAre(_, 0x123, 2, 1)));
  EXPECT_THAT(TakeAtomTexts(), ElementsAre("100173: 9L 14 291 -125 false 4"));
}

}  // namespace
}  // namespace rezaz
