/*
 * Checks how requests to a logical camera are shared out among its physical cameras and how their
 * answers become one result. Most cases send whole requests through a CoordinatorRig and read its
 * fields; the scheduler and the pacer are also driven on their own, without a rig. A rig keeps its
 * state from one request to the next, so the order of the runs is part of what a case tests.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <future>
#include <vector>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/core/multicam/coordinator/camera_scheduler.h"
#include "rezaz/core/multicam/coordinator/coordinator_rig_test_util.h"
#include "rezaz/core/multicam/coordinator/request_pacer.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

class CoordinatorTest : public testing::Test {
 protected:
  // Declared before the rig, so that it also covers the rig's construction and outlives it.
  LogCapture log_{android::base::WARNING};
  CoordinatorRig rig_;
};

TEST_F(CoordinatorTest, OnlyACameraWithAStreamOfItsOwnHasAPhysicalResult) {
  ASSERT_OK(rig_.Run(3));
  EXPECT_THAT(rig_.cameras, ElementsAre(2, 4));
  EXPECT_TRUE(rig_.physical_results.empty());
  // The zoom moves a little because at a fixed one the tele would rest and have no result to
  // report.
  ASSERT_OK(rig_.Run(3.1, {.streams = {rig_.kStream, rig_.kTeleStream}}));
  EXPECT_EQ(rig_.images.size(), 2u);
  ASSERT_EQ(rig_.physical_results.size(), 1u);
  EXPECT_EQ(NumberOf(rig_.physical_results.begin()->first), 4);
  EXPECT_EQ(log_.text(), "");
}

TEST(AlwaysOnCamera, GivesItsPicturesToAnApplicationThatAsksForThem) {
  // Set before the rig is built, and in force until the test ends. At zoom 1 the tele otherwise
  // goes to standby, so its picture and its physical result depend on this property.
  const platform::ScopedProperty always_on("vendor.camera.debug.multicam.always_on.follower_cam",
                                           std::to_string(FovBit(CameraFov::kTele)));
  CoordinatorRig rig;
  ASSERT_OK(rig.Run(1, {.streams = {rig.kStream, rig.kTeleStream}}));
  EXPECT_EQ(rig.images.size(), 2u);
  EXPECT_EQ(rig.physical_results.size(), 1u);
}

// The lead's stream of the group is filled; the one that was named has no picture, but must end too.
TEST(StreamGroup, ARequestForAStreamOfAnotherCameraEnds) {
  CoordinatorRig rig(/*with_group=*/true);
  ASSERT_OK(rig.Run(1, {.streams = {rig.kTeleStream}}));
  // The tele's stream comes first because Run starts `images` with the unserved streams and adds
  // the delivered ones after them.
  EXPECT_THAT(rig.images, ElementsAre(rig.kTeleStream, rig.kWideStream));
}

TEST_F(CoordinatorTest, TheLogSaysWhoStreamsAndWhyWheneverThatChanges) {
  // A capture for each request, so that the text of an earlier one cannot satisfy or spoil an
  // expectation.
  const auto log_of_request = [&](float zoom_ratio) {
    const LogCapture log;
    EXPECT_OK(rig_.Run(zoom_ratio));
    return log.text();
  };
  EXPECT_THAT(log_of_request(3), AllOf(HasSubstr("cam: 2, dpm_mode: Normal, activation_flags: None\n"),
                                       HasSubstr("cam: 4, dpm_mode: Normal, activation_flags: ST \n")));
  EXPECT_EQ(log_of_request(3.1), "");
  EXPECT_THAT(log_of_request(1), HasSubstr("cam: 4, dpm_mode: Standby, activation_flags: None\n"));
}

TEST_F(CoordinatorTest, SettingsThatAreMissingOrSenselessCountAsTheWholeView) {
  const auto set_ratio = [](float ratio) {
    return [=](CameraMetadata& settings) { UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, ratio, &settings); };
  };
  const auto without = [](const std::vector<uint32_t>& tags) {
    return [=](CameraMetadata& settings) {
      for (const uint32_t tag : tags) settings.Erase(tag);
    };
  };
  // The zoom ratio is 6 unless a case changes it, and then the tele leads; its whole view is 640
  // of the logical camera's 2560 pixels wide. Without a usable ratio the request counts as not
  // zoomed, so the wide leads with all 2560.
  const struct {
    std::function<void(CameraMetadata&)> change_settings;
    uint32_t lead;
    int32_t width;  // of its whole view, in pixels of the logical camera
  } kCases[] = {
      {without({ANDROID_SCALER_CROP_REGION}), 4, 640},
      {without({ANDROID_CONTROL_AF_MODE, ANDROID_CONTROL_AF_TRIGGER, ANDROID_CONTROL_AF_REGIONS}), 4, 640},
      {without({ANDROID_CONTROL_ZOOM_RATIO}), 2, 2560},
      {set_ratio(NAN), 2, 2560},
      {set_ratio(INFINITY), 2, 2560},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    ASSERT_OK(rig_.Run(6, {.change_settings = c.change_settings}));
    EXPECT_EQ(rig_.cameras.front(), c.lead);
    ASSERT_NE(rig_.result, nullptr);
    EXPECT_EQ(GetCropRegion(*rig_.result).value_or(Rect()).width(), c.width);
  }
}

// A ratio of 0.6 calls for the ultra-wide, which has no subgraph in the rig. The first request has
// no earlier choice to fall back on; the third keeps the tele that began to lead at 6.
TEST_F(CoordinatorTest, WhenNoOtherCameraCanBeChosenTheLastOnesGoOn) {
  ASSERT_OK(rig_.Run(0.6));
  EXPECT_THAT(rig_.cameras, ElementsAre(2)) << "at first it is the default one";
  ASSERT_OK(rig_.Run(6));
  ASSERT_OK(rig_.Run(0.6));
  EXPECT_THAT(rig_.cameras, ElementsAre(4, 2));
  EXPECT_NE(rig_.result, nullptr);
  // The rig counts its frames from 1, so this is the first request.
  EXPECT_THAT(log_.text(), HasSubstr("No cameras could be chosen for frame 1"));
}

TEST_F(CoordinatorTest, AResultThatCannotBeMadeIsToldAsLost) {
  const auto spoil_crop = [](CameraMetadata& result) {
    // One number where a crop region needs four, so that reading it back fails.
    UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, int32_t{1}, &result);
  };
  // At 6 the tele leads. The crop of a lead is read, and its failure passed on, only when the lead
  // is not the default camera, so with the wide in the lead this would not lose the result.
  ASSERT_OK(rig_.Run(6, {.change_result = spoil_crop}));
  EXPECT_EQ(rig_.results, 1);
  EXPECT_EQ(rig_.result, nullptr);
  EXPECT_EQ(rig_.images.size(), 1u);
  ASSERT_OK(rig_.Run(6));
  EXPECT_NE(rig_.result, nullptr);
}

TEST_F(CoordinatorTest, ARefusedRequestLeavesNothing) {
  // The refusal comes from Check, before the split, so the merger never hears of this frame.
  EXPECT_THAT(rig_.Run(1, {.streams = {77}}), StatusIs(StatusCode::kNotFound, HasSubstr("77")));
  ASSERT_OK(rig_.Run(1));
  EXPECT_EQ(rig_.results, 1);
  EXPECT_EQ(log_.text(), "");
}

TEST(CameraSchedulerTest, AFollowerThatSkipsRequestsStaysOnUntilNobodyWantsIt) {
  constexpr uint32_t kLead = 2, kFollower = 4;
  const SelectionPhone phone;
  const LogicalCamera logical = DescribeRearCamera(phone);
  CameraScheduler scheduler(logical, {}, 0);
  // With a factor of 2 that starts in request 1, the follower has requests in 1 and 3 and rests in
  // 2 and 4. In 5 nobody wants it, and a last request carries the standby. It wakes again in 7, so
  // the references become 7 and, before that, 1. A factor of 1 in request 8 gives it a request at
  // once, without another wake.
  const struct {
    uint32_t fps_decimation_factor;  // 0: not active
    std::optional<PowerMode> power_mode;
    bool has_request;
    int32_t woken_in = -1, woken_before_in = -1;
  } kRequests[] = {
      {0, std::nullopt, false},      {2, PowerMode::kNormal, true, 1, -1},
      {2, std::nullopt, false},      {2, std::nullopt, true, 1, -1},
      {2, std::nullopt, false},      {0, PowerMode::kStandby, true, 1, -1},
      {0, std::nullopt, false},      {2, PowerMode::kNormal, true, 7, 1},
      {1, std::nullopt, true, 7, 1},
  };
  for (const auto& request : kRequests) {
    const uint32_t index = &request - kRequests;
    SCOPED_TRACE(index);
    MulticamConsolidatedResult decision = {index, kLead, {{kLead, {}}}};
    if (request.fps_decimation_factor != 0) decision.active_cameras[kFollower] = {request.fps_decimation_factor};
    const RequestPlan plan = scheduler.Plan(decision, index);
    ASSERT_EQ(plan.turns.size(), request.has_request ? 2 : 1);
    // Active without a request means resting, and the lead's state then has the follower's bit, 1
    // << 4 = 16. In standby the bit is clear.
    const bool rests = request.fps_decimation_factor != 0 && !request.has_request;
    EXPECT_EQ(plan.lead().state.decimated_cameras, rests ? 1u << kFollower : 0);
    if (!request.has_request) continue;
    const CameraTurn& follower = plan.turns.back();
    EXPECT_EQ(follower.power_mode, request.power_mode);
    EXPECT_EQ(follower.update_ref, request.woken_in);
    EXPECT_EQ(follower.previous_update_ref, request.woken_before_in);
  }
}

TEST(RequestPacerTest, AStopReleasesWhoeverWaitsAndRefusesOnlyWhatIsNotSplit) {
  RequestPacer pacer([] { return false; }, std::nullopt);
  ASSERT_OK(pacer.Enter());
  pacer.OnSplit();
  std::future<Status> waits_for_room = std::async(std::launch::async, [&] { return pacer.WaitForRoom(); });
  pacer.BeginFlush(2);
  std::future<Status> waits_for_flush = std::async(std::launch::async, [&] { return pacer.Enter(); });
  // Still no answer after 20 ms: Enter is held back by the flush and has not been refused.
  EXPECT_EQ(waits_for_flush.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  pacer.Stop();
  // The first request was already split, so the stop lets it go on; the one still waiting in Enter
  // was not, and is cancelled.
  EXPECT_OK(waits_for_room.get());
  EXPECT_THAT(waits_for_flush.get(), StatusIs(StatusCode::kCancelled));

  pacer.Start();
  ASSERT_OK(pacer.Enter());
  pacer.Stop();
  pacer.Start();
  // This request entered before the stop and was never split. The new start does not revive it.
  EXPECT_THAT(pacer.WaitForRoom(), StatusIs(StatusCode::kCancelled));
}

}  // namespace
}  // namespace rezaz
