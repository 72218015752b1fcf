/*
 * Runs the controller against services registered in the test process and compares each atom that
 * arrives as a line of text: the atom id, then the values in order. A suffix L marks a long and f
 * a float, and brackets enclose a list. The first three tests check layouts and translations, the
 * last two how the connection behaves when the service is missing or refuses an atom.
 */
#include "rezaz/controllers/telemetry/telemetry_controller_impl.h"

#include <gtest/gtest.h>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/profiling/ml_bedrock_session_atom.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/telemetry/atom_test_util.h"

namespace rezaz {
namespace {

using aidl::android::frameworks::stats::IStats;
using aidl::android::frameworks::stats::VendorAtom;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;

// Must equal the name that Open() builds from IStats::descriptor, or the tests would remove or
// replace a service that the controller does not ask for.
constexpr char kInstance[] = "android.frameworks.stats.IStats/default";
constexpr ModuleDevice kRearSensor = {CameraPosition::kRear, LensType::kNormal, ModuleDeviceRole::kSensor};
constexpr ModuleDevice kFrontActuator = {CameraPosition::kFront, LensType::kNormal, ModuleDeviceRole::kActuator};

class TelemetryControllerImplTest : public testing::Test {
 protected:
  TelemetryControllerImplTest() {
    // A service that an earlier test removed or replaced must be restored first. The controller
    // connects at its first report and not when constructed, so a test can still change the
    // service.
    platform::ResetServices();
    controller_.SetSessionId(77);
    controller_.SetNodeFlag(1);
  }

  // Taking the texts also empties the store, so each call sees the atom of its own report. A
  // second atom would show up as a second line.
  static std::string Sent(const Status& status) {
    EXPECT_OK(status);
    return absl::StrJoin(TakeAtomTexts(), "\n");
  }

  TelemetryControllerImpl controller_;
};

// In these tests a field holds the number of its place in the atom, wherever it can.
TEST_F(TelemetryControllerImplTest, SendsTheSessionStatistics) {
  // Some values do not arrive as given: scene mode 2 is translated to 1, severity 7 exceeds the
  // limit of 6 and becomes 0, and a flag of false is sent as 1. The reserved values at places 6 to
  // 8 and 10 to 12 stay 0.
  const CameraSessionStats stats = {.scene_mode = 2,
                                    .frames = 2,
                                    .expected_frames = 3,
                                    .delivered_frames = 4,
                                    .average_frame_duration_ms = 5,
                                    .mean_request_to_response_ms = 9,
                                    .session_id = 13,
                                    .mean_sof_to_preview_ms = 14,
                                    .stddev_sof_to_preview_ms = 15,
                                    .mean_request_to_preview_ms = 16,
                                    .stddev_request_to_preview_ms = 17,
                                    .first_throttling_severity = 6,
                                    .last_throttling_severity = 7,
                                    .frames_by_throttling_severity = {20, 21, 22, 23, 24, 25, 26},
                                    .session_random_id = 27,
                                    .start_window_frames = 28,
                                    .tail_window_frames = 29,
                                    .start_window_drops = 30,
                                    .tail_window_drops = 31,
                                    .camera_flag = false,
                                    .first_temperature = 33,
                                    .last_temperature = 34,
                                    .request_to_response_count = 35,
                                    .sof_to_preview_count = 36,
                                    .request_to_preview_count = 37,
                                    .metric_samples_us = {{{38, 38}, {39}}},
                                    .sensor_duration = {{51, 52}},
                                    .warm_up_frames = 47,
                                    .rolling_frames = 48,
                                    .warm_up_drops = 49,
                                    .rolling_drops = 50};
  const LogCapture log;
  // Samples are given for two metrics. The other seven lists still arrive, empty, which keeps
  // warm_up_frames at place 47.
  EXPECT_EQ(
      Sent(controller_.ReportCameraSessionStats(stats)),
      "100144: 0 1 2 3 4 5 0 0 0 9 0 0 0 13L 14 15 16 17 6 0 20 21 22 23 24 25 26 27L 28 29 30 31 1 33f 34f 35 36 "
      "37 [38,38] [39] [] [] [] [] [] [] [] 47 48 49 50 51 52");
  EXPECT_EQ(log.text(), "Unexpected value for ThrottlingSeverity: 7\n");
  // Without a sensor duration the atom ends in duration 0 and frame number -1.
  EXPECT_THAT(Sent(controller_.ReportCameraSessionStats({})), EndsWith(" 0 -1"));

  EXPECT_EQ(Sent(controller_.ReportIspStats({0, 1, true, 3, 4, 5, 6, 7, 8, 9, 10, {11}, {12}, {13}, {14}})),
            "100163: 0 1L true 3L 4L 5 6L 7L 8L 9 10 [11] [12] [13] [14]");
  // Longs are signed, so the largest unsigned 64-bit id arrives as -1.
  EXPECT_EQ(Sent(controller_.ReportFmcStats({UINT64_MAX, 1, 2, 3, 4, 5, 6, 7})), "100251: -1L 1L 2 3 4 5 6 7");
  // The 18 is the fifth initializer but the last value of the atom, behind the node flag. Both
  // lists of bins arrive with eight entries, the unset ones as 0.
  EXPECT_EQ(Sent(controller_.ReportFmcLogicalStats(
                {0, 1, {2, 3, 4, 5, 6}, {7}, {18}, {8}, {9}, {10}, {11}, {12}, 13, {14}, {15}, 16})),
            "100279: 0L 1L 2 3 4 5 6 [7,0,0,0,0,0,0,0] [8] [9] [10] [11] [12]f 13 [14] [15]f 16 1 [18,0,0,0,0,0,0,0]");
  // A latency of -1 passes unchanged. The 77 and the final 1 come from the fixture, and 0L is the
  // reserved value.
  EXPECT_EQ(Sent(controller_.ReportCameraLatency({-1, 3, {4, 4.5}, 5})), "100168: 77L 0L -1f 3f [4,4.5]f 5 1");
}

TEST_F(TelemetryControllerImplTest, SendsTheAlgorithmsStatistics) {
  // The header of 99 must not appear in the atom. For AE the field a follows the second of three
  // lists, and the two lists that the record lacks arrive empty.
  AlgorithmStatsRecord record = {.header = 99, .a = 32, .b = 1, .c = 2, .d = 3, .lists = {{4}}};
  EXPECT_EQ(Sent(controller_.ReportAeStats(record)), "100234: 77L 1 2L 3 [4] [] 32L []");
  record.lists.resize(27);
  // After the resize these lists take indexes 27 to 30. AF sends indexes 0 to 29 and puts a before
  // index 28, so [31] precedes 32L, [33] and [34] follow it, and the surplus list with 99 is
  // dropped.
  record.lists.insert(record.lists.end(), {{31}, {33}, {34}, {99}});
  EXPECT_THAT(Sent(controller_.ReportAfStats(record)),
              testing::MatchesRegex(R"(100143: 77L 1 2L 3 \[4\]( \[\]){26} \[31\] 32L \[33\] \[34\])"));

  // The initializers follow the order of the struct, which differs from that of the atom: 8 and 9
  // stand before 7 here, and 23 before 21.
  const MLBedrockSessionAtom ml = {
      1,    0,   2,    {3}, {4}, {5}, {6}, {8}, {9}, {10, 11, 12, 13, 14, 15, 16, 17, 18, 19},
      {26}, {7}, {32}, 20,  23,  21,  24,  30,  31,  22,
      25,   27,  28,   29,  33,  34};
  // Gives the text of a fixed-size list with only its first element set: list(7, 3) is " [7,0,0]".
  const auto list = [](int first, int size) {
    std::vector<int> values(size);
    values[0] = first;
    return absl::StrCat(" [", absl::StrJoin(values, ","), "]");
  };
  EXPECT_EQ(Sent(controller_.ReportMlBedrockSessionAtom(ml)),
            "100420: 0L 1L 2" + list(3, 11) + list(4, 11) + list(5, 21) + list(6, 21) + list(7, 3) + list(8, 3) +
                list(9, 3) + " 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25" + list(26, 10) + " 27 28 29 30 31" +
                list(32, 10) + " 33f 34f");
}

TEST_F(TelemetryControllerImplTest, TranslatesModesDevicesCommandsAndStages) {
  const LogCapture log;
  // Camera mode 1 has the code 8. Mode 19 has none, so it gives 0 and a line in the log.
  EXPECT_EQ(Sent(controller_.LogSessionInfo({-5, 1, 2, 3})), "100170: -5L 8 2L 3");
  EXPECT_EQ(Sent(controller_.LogSessionInfo({-5, 19, 2, 3})), "100170: -5L 0 2L 3");
  // The two sensor entries add up to 3 + 2 = 5. 0x50001 and 0x50004 share the code 42, so they
  // merge into 1 + 1 = 2. The result is sorted by device code, and the fourth number of the first
  // entry is not sent.
  EXPECT_EQ(Sent(controller_.LogCommandTelemetry(9, {{kRearSensor, 0x20000, 3, 1},
                                                     {BlockDevice::kTimeOfFlight, 0x50001, 1},
                                                     {kRearSensor, 0x20000, 2},
                                                     {BlockDevice::kTimeOfFlight, 0x50004, 1},
                                                     {kFrontActuator, 0x100, 1}})),
            "100273: 9L [3,7,24] [1,11,42] [1,5,2] []");
  // Events keep their raw number, 0x8000 = 32768, and here the fourth number is sent. The entry
  // without a device gets the code 0.
  EXPECT_EQ(Sent(controller_.LogEventTelemetry(9, {{kRearSensor, 0x8000, 3, 1}, {{}, 1, 2, 0}})),
            "100274: 9L [7,0] [32768,1] [3,2] [1,0]");
  // A missing hal_id gives the lowest 32-bit number, and 0x50000 has no command code, so it gives
  // 0. Stage 5 is still accepted, while the 6 in the next report becomes 0.
  EXPECT_EQ(Sent(controller_.ReportCommandError({{}, BlockDevice::kFlash, 0x50000, -5, true, 5})),
            "100172: -2147483648L 14 0 -5 true 5");
  EXPECT_EQ(Sent(controller_.ReportEventError({9, kRearSensor, 0x100, -5, false, 6})), "100173: 9L 7 256 -5 false 0");
  EXPECT_EQ(log.text(), "Unexpected value for SceneMode: 19\nUnexpected value for CameraStage: 6\n");

  const ModuleDevice front_aperture = {CameraPosition::kFront, LensType::kNormal, ModuleDeviceRole::kAperture};
  // The atom is built before anything is handed on, so the check fails in the calling thread of
  // the death test's child process.
  EXPECT_DEATH(controller_.ReportCommandError({.device = front_aperture}).IgnoreError(), "");
  EXPECT_DEATH(controller_.LogSessionInfo({}).IgnoreError(), "");
}

TEST_F(TelemetryControllerImplTest, DoesNotAskAgainForAServiceThatWasMissing) {
  platform::RemoveService(kInstance);
  // The first failure sets the error state. Restoring the service does not clear it, so the second
  // report fails with a different code and nothing is sent.
  EXPECT_THAT(controller_.ReportFmcStats({}), StatusIs(StatusCode::kUnimplemented, "Stats service is not declared."));
  platform::ResetServices();
  EXPECT_THAT(controller_.ReportFmcStats({}),
              StatusIs(StatusCode::kUnavailable, "Stats service is in an error state."));
  EXPECT_THAT(TakeAtomTexts(), ElementsAre());
}

TEST_F(TelemetryControllerImplTest, StaysConnectedWhenAnAtomIsRefused) {
  struct RefusingStats : IStats {
    ndk::ScopedAStatus reportVendorAtom(const VendorAtom&) override {
      return refuses ? ndk::ScopedAStatus::fromExceptionCode(EX_ILLEGAL_STATE) : ndk::ScopedAStatus::ok();
    }
    bool refuses = true;
  };
  const auto service = std::make_shared<RefusingStats>();
  // The service must be in place before the first report, since the connection keeps the one it
  // finds then.
  ASSERT_EQ(AServiceManager_addService(service->asBinder().get(), kInstance), EX_NONE);
  // Each refusal carries the code and text chosen by its own method, here the defaults. None puts
  // the connection into its error state, so the last report gets through.
  EXPECT_THAT(controller_.ReportCameraLatency({}), StatusIs(StatusCode::kCancelled, ""));
  EXPECT_THAT(controller_.ReportIspStats({}), StatusIs(StatusCode::kCancelled, HasSubstr("vendor atom")));
  EXPECT_THAT(controller_.ReportMlBedrockSessionAtom({}), StatusIs(StatusCode::kUnavailable, HasSubstr("SessionAtom")));
  service->refuses = false;
  EXPECT_OK(controller_.ReportCameraLatency({}));
}

}  // namespace
}  // namespace rezaz
