#include "rezaz/murlane/multicam_rendezvous.h"

#include <future>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

constexpr uint32_t kLead = 2;
constexpr uint32_t kFollower = 5;

class MulticamRendezvousTest : public testing::Test {
 protected:
  using Rendezvous = MulticamRendezvous<uint32_t, std::shared_ptr<int>>;

  auto Meet(uint32_t camera, uint32_t request_id, std::optional<Duration> wait_limit = Seconds(10),
            uint32_t num_active_cameras = 2, std::shared_ptr<int> input = nullptr) {
    if (input == nullptr) input = std::make_shared<int>(camera);
    const MulticamState state = {
        .current_camera_id = camera, .lead_camera_id = kLead, .num_active_cameras = num_active_cameras};
    return rendezvous_.Meet({.request_id = request_id, .state = state, .wait_limit = wait_limit}, camera,
                            std::move(input));
  }

  const platform::ScopedProperty nominal_time_{"vendor.camera.sim.timeout_scale", "1"};
  Rendezvous rendezvous_;
};

TEST_F(MulticamRendezvousTest, TheLeadGetsTheFollowersInputWhoeverComesFirst) {
  for (const uint32_t first : {kLead, kFollower}) {
    const uint32_t second = first == kLead ? kFollower : kLead;
    auto waiting = std::async(std::launch::async, [&] { return Meet(first, /*request_id=*/first); });
    const auto meeting = Meet(second, first);
    ASSERT_OK(meeting);
    const auto same_meeting = waiting.get();
    ASSERT_OK(same_meeting);
    EXPECT_EQ(*same_meeting, *meeting);
    EXPECT_EQ((*meeting)->size(), 2u);
    EXPECT_EQ(**(*meeting)->GetFollower(), kFollower);
  }
}

TEST_F(MulticamRendezvousTest, OnlyACameraThatMayWaitWaitsForAnother) {
  EXPECT_OK(Meet(kLead, 1, Seconds(10), /*num_active_cameras=*/1));
  EXPECT_OK(rendezvous_.Meet({.request_id = 1, .wait_limit = Seconds(10)}, kLead, nullptr));
  const auto lagging = Meet(kLead, 1, /*wait_limit=*/std::nullopt);
  ASSERT_OK(lagging);
  EXPECT_EQ((*lagging)->GetFollower(), nullptr);
  EXPECT_THAT(Meet(kLead, 2, Milliseconds(1)).status(),
              StatusIs(StatusCode::kDeadlineExceeded, "Multicam sync timeout while waiting. camera_id: 2"));
  // Both left their inputs for the one that is late.
  for (const uint32_t request_id : {1, 2}) {
    const auto late = Meet(kFollower, request_id);
    ASSERT_OK(late);
    EXPECT_EQ((*late)->size(), 2u);
  }
}

TEST_F(MulticamRendezvousTest, ARequestWhoseOtherCameraNeverComesIsForgotten) {
  const auto input = std::make_shared<int>();
  ASSERT_OK(Meet(kLead, 10, std::nullopt, 2, input));
  ASSERT_OK(Meet(kLead, 25, std::nullopt));
  EXPECT_EQ(input.use_count(), 2);
  ASSERT_OK(Meet(kLead, 26, std::nullopt));
  EXPECT_EQ(input.use_count(), 1);
}

TEST_F(MulticamRendezvousTest, AResetLetsThoseGoOnWhoWait) {
  auto waiting = std::async(std::launch::async, [&] { return Meet(kLead, 1); });
  while (waiting.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) rendezvous_.Reset();
  EXPECT_OK(waiting.get());
}

}  // namespace
}  // namespace rezaz
