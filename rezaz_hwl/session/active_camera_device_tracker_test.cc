/*
 * Exercises the tracker with fake session managers that record the calls they get in steps. The
 * tracker is one object for the whole process, so each test removes its cameras before its fakes
 * go. A loop in the last test plays the running session, whose calls let an addition proceed.
 */
#include "rezaz_hwl/session/active_camera_device_tracker.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "rezaz_hwl/test_support/fake_session_manager.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

class TrackerTest : public ::testing::Test {
 protected:
  // Runs before the fakes are destroyed, to which the tracker holds plain pointers. Ids that are
  // not tracked merely give -EINVAL.
  ~TrackerTest() override {
    for (const uint32_t id : {0, 1, 2}) tracker_.RemoveCamera(id);
  }

  ActiveCameraDeviceTracker& tracker_ = ActiveCameraDeviceTracker::GetInstance();
  FakeSessionManager first_, second_, third_;
};

TEST_F(TrackerTest, AdmitsTwoDifferentCameras) {
  EXPECT_EQ(tracker_.RemoveCamera(0), -EINVAL);
  EXPECT_EQ(tracker_.AddCamera(0, {&first_}), OK);
  EXPECT_EQ(tracker_.AddCamera(0, {&third_}), -EINVAL);
  EXPECT_EQ(tracker_.AddCamera(1, {&second_}), OK);
  EXPECT_EQ(tracker_.AddCamera(2, {&third_}), -EINVAL);
  EXPECT_EQ(tracker_.RemoveCamera(0), OK);
  EXPECT_EQ(tracker_.AddCamera(2, {&third_}), OK);
  // Two refusals, for a known id and for a full tracker, each released the resources before the
  // third addition succeeded.
  EXPECT_THAT(third_.steps, ElementsAre("release", "release", "build", "start"));
  EXPECT_THAT(second_.steps, ElementsAre("build", "start", "await")) << "the third takes what the second leaves free";
}

TEST_F(TrackerTest, OtherApplicationsGetNoSecondCameraBesideUngroupedPhysicalStreams) {
  // The refused pairs have a rear camera that is logical and ungrouped: first the one that joins,
  // then the one that runs. Grouped streams or is_1p_camera_app on the joining camera lift the
  // refusal.
  const struct {
    ActiveCameraDevice active, joining;
    status_t expected;
  } kCases[] = {
      {{&first_}, {&second_, true}, -EINVAL},
      {{&first_}, {.session_manager = &second_, .is_logical_camera = true, .physical_streams_grouped = true}, OK},
      {{&first_, true}, {.session_manager = &second_, .is_front_camera = true}, -EINVAL},
      {{&first_, true}, {.session_manager = &second_, .is_front_camera = true, .is_1p_camera_app = true}, OK},
  };
  for (const auto& c : kCases) {
    ASSERT_EQ(tracker_.AddCamera(0, c.active), OK);
    EXPECT_EQ(tracker_.AddCamera(1, c.joining), c.expected) << "case " << &c - kCases;
    for (const uint32_t id : {0, 1}) tracker_.RemoveCamera(id);
  }
}

TEST_F(TrackerTest, AFrontCameraRestartsARunningTeleCamera) {
  first_.physical_ids = {2, 3};
  first_.lens_type = LensType::kTele;
  ASSERT_EQ(tracker_.AddCamera(0, {&first_}), OK);
  const auto add_front_camera = [&] {
    auto addition = std::async(std::launch::async, [&] {
      return tracker_.AddCamera(1, {.session_manager = &second_, .is_front_camera = true});
    });
    // The running session's submissions.
    while (addition.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
      tracker_.WaitForCameraAddition();
    return addition.get();
  };
  // The failed stop counts against the addition, yet the restart goes through to the start.
  first_.failing_step = "stop";
  EXPECT_EQ(add_front_camera(), -EINVAL);
  EXPECT_THAT(first_.steps, ElementsAre("build", "start", "stop", "start")) << "it must run on";
  EXPECT_THAT(second_.steps, ElementsAre("release"));

  first_.failing_step = "";
  EXPECT_EQ(add_front_camera(), OK);
  EXPECT_THAT(first_.steps, ElementsAre("build", "start", "stop", "start", "stop", "start", "await"));
  EXPECT_THAT(second_.steps, ElementsAre("release", "build", "start"));
}

}  // namespace
}  // namespace rezaz
