/*
 * Casts votes of four clients for one logical camera and compares what the resolver settles with a
 * short text such as "2+4". Each test gets a resolver of its own from the fixture, so votes pile
 * up within a test only. The zoom ratio and the camera limit come with each settling, so one set
 * of votes can be tried at several of both.
 */
#include "rezaz/controllers/multicam/selection/multicam_activation_resolver.h"

#include <gtest/gtest.h>

#include <string>

namespace rezaz {
namespace {

using Client = ActivationVoteClientId;
using enum ActivationCameraRole;

constexpr Client kStrong = Client::kPlatformRestriction, kContext = Client::kMulticamContext,
                 kMiddle = Client::kFrameworkRequest, kWeak = Client::kFovTransition;

class Resolver : public testing::Test {
 protected:
  // One client can hold votes for several cameras, since a later call for another camera leaves
  // the earlier vote standing.
  Status Vote(Client client, uint32_t camera, ActivationCameraRole role,
              std::optional<std::pair<float, float>> zoom_range = {}) {
    const ActivationVote vote = {.camera_id = camera, .client_id = client, .role = role, .zoom_range = zoom_range};
    return resolver_.SetActivationVotes({&vote, 1}, logical_);
  }

  // "2+4": 2 leads and 4 follows.
  std::string Settle(float zoom = 1, uint32_t limit = 2) {
    const auto activations = resolver_.ConsolidateVotes(0, logical_, limit, zoom);
    std::string text;
    for (const ConsolidatedActivation& entry : activations.value()) {
      const std::string number = std::to_string(entry.camera_id);
      text = entry.is_follower ? text + "+" + number : number + text;
    }
    return text;
  }

  const CameraId logical_{nullptr, 0, 0, 0};
  // Cameras 2 and 5 exclude each other, and the pair is entered in both directions.
  MulticamActivationResolver resolver_{
      {{kStrong, 0}, {kContext, 1}, {kMiddle, 2}, {kWeak, 3}}, {{2, {5}}, {5, {2}}}, false};
};

TEST_F(Resolver, TheStrongerClientsLeadWinsAndTheOtherFollows) {
  ASSERT_EQ(Vote(kWeak, 2, kLead), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 4, kLead, std::pair(3, 8)), OkStatus());
  // The range 3 to 8 includes its start and excludes its end, so camera 4 leads at 3 but not at
  // 2.9 or 8.
  EXPECT_EQ(Settle(2.9), "2");
  EXPECT_EQ(Settle(3), "4+2");
  EXPECT_EQ(Settle(8), "2");
  ASSERT_EQ(Vote(kStrong, 4, kOff), OkStatus());
  EXPECT_EQ(Settle(3), "2");
  resolver_.RemoveClientVotes(logical_, kStrong);
  EXPECT_EQ(Settle(3), "4+2");
}

TEST_F(Resolver, TheWeakestFollowerGivesWayToTheLimit) {
  ASSERT_EQ(Vote(kWeak, 2, kLead), OkStatus());
  ASSERT_EQ(Vote(kWeak, 3, kFollower), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 4, kOn), OkStatus());
  EXPECT_EQ(Settle(1, 3), "2+3+4");
  // Two places leave one beside the lead, and kMiddle's camera 4 outranks kWeak's camera 3.
  EXPECT_EQ(Settle(1, 2), "2+4");
}

TEST_F(Resolver, ACameraThatWouldLeadAtThisZoomGivesWayWhileAnotherIsTheLead) {
  ASSERT_EQ(Vote(kStrong, 2, kLead), OkStatus());
  ASSERT_EQ(Vote(kContext, 4, kLead, std::pair(8, 16)), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 3, kOn), OkStatus());
  EXPECT_EQ(Settle(10, 3), "2+3+4");
  // Camera 4 loses its place although kContext outranks kMiddle, because ratio 10 lies in its own
  // lead range.
  EXPECT_EQ(Settle(10, 2), "2+3");
}

TEST_F(Resolver, OneOfTheCamerasThatAreOnLeadsWhenThereIsRoomForOne) {
  ASSERT_EQ(Vote(kMiddle, 3, kOn), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 4, kOn), OkStatus());
  EXPECT_EQ(Settle(1, 1), "3");
}

TEST_F(Resolver, AtFirstTheWeakestClientsLeadStaysWhereAStrongersFollowerHasNoRoom) {
  ASSERT_EQ(Vote(kWeak, 2, kLead), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 3, kFollower), OkStatus());
  EXPECT_EQ(Settle(1, 1), "2");
  EXPECT_EQ(Settle(1, 2), "2+3");
}

TEST_F(Resolver, CamerasOfOneSensorNeverStreamTogether) {
  ASSERT_EQ(Vote(kWeak, 5, kLead), OkStatus());
  ASSERT_EQ(Vote(kMiddle, 2, kLead), OkStatus());
  EXPECT_EQ(Settle(), "2");
}

TEST_F(Resolver, AFollowerRestsAfterSixtyRequestsAtOneZoomUntilItChanges) {
  ASSERT_EQ(Vote(kWeak, 2, kLead), OkStatus());
  ASSERT_EQ(Vote(kWeak, 4, kFollower), OkStatus());
  for (int request = 0; request < 60; ++request) ASSERT_EQ(Settle(3), "2+4");
  // The loop used up the 60 requests at ratio 3, so this is the 61st.
  EXPECT_EQ(Settle(3), "2");
  EXPECT_EQ(Settle(3.1), "2+4");
}

}  // namespace
}  // namespace rezaz
